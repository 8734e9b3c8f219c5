#pragma once
// The rays along one axis of a volume, and where they cross the surface of what it holds.

#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <span>
#include <vector>

class RayTracingEnvironment;

// The axes beside each axis, in order.
inline constexpr int kSideAxes[3][2] = {{1, 2}, {0, 2}, {0, 1}};

struct IsosurfaceCrossing_t {
    float t; // from 0 to 1 along the ray
    Vector normal;

    bool IsExit(int axis) const { return normal[axis] > 0; }
};
using IsosurfaceCrossings = std::vector<IsosurfaceCrossing_t>; // of one ray, in order

// Crossings of one kind that lie as close as this are one; the outer one stays.
void MergeCloseCrossings(int axis, float tolerance, IsosurfaceCrossings& crossings);
// Where pieces overlap, only the outermost entry and exit stay. Changes nothing where entries and exits don't match.
void RemoveInteriorCrossings(int axis, IsosurfaceCrossings& crossings);
IsosurfaceCrossings UniteCrossings(int axis, std::span<const IsosurfaceCrossing_t> solid,
                                   std::span<const IsosurfaceCrossing_t> added);
IsosurfaceCrossings SubtractCrossings(int axis, std::span<const IsosurfaceCrossing_t> solid,
                                      std::span<const IsosurfaceCrossing_t> removed);

class CIsosurfaceRayGrid {
public:
    CIsosurfaceRayGrid(int axis, int resolution, const Vector& mins, const Vector& cellSize);

    int GetAxis() const { return m_nAxis; }
    void AddShape(const RayTracingEnvironment& shape, bool subtract);

    // The ray begins at the lattice point that lies u and v cells along the side axes.
    Vector GetRayStart(int u, int v) const;
    std::span<const IsosurfaceCrossing_t> GetRay(int u, int v) const {
        int ray = v * (m_nResolution + 1) + u;
        return std::span(m_Crossings).subspan(m_RayStarts[ray], m_RayStarts[ray + 1] - m_RayStarts[ray]);
    }

private:
    IsosurfaceCrossings TraceRay(const RayTracingEnvironment& shape, int u, int v) const;

    int m_nAxis, m_nResolution;
    Vector m_vMins, m_vCellSize;
    IsosurfaceCrossings m_Crossings; // ray by ray
    std::vector<size_t> m_RayStarts; // in them, and their end
};
