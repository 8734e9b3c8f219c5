#pragma once
// Wraps a volume in quads. The rays through the lattice points tell which of them lie inside.
//
// An edge between a point inside and one outside gives a quad, and each of the four cells around the edge one of its
// vertices. Only cells along the surface are kept, so that memory grows with its area.

#include "isosurface_rays.h"
#include "meshutils/isosurface.h"

#include <array>
#include <cstdint>
#include <unordered_map>

class CIsosurfaceLattice {
public:
    CIsosurfaceLattice(std::span<const CIsosurfaceRayGrid> grids, int resolution, const Vector& mins,
                       const Vector& cellSize);

    IsosurfaceMesh BuildMesh(bool blocky) const;

    CUtlVector<CIsosurfaceBuilder::Line> GetCellBoxes() const;
    void GetPoints(CUtlVector<Vector>& inside, CUtlVector<Vector>& outside) const;

private:
    using Place = std::array<int, 3>;
    struct Point {
        Place place;
        bool isInside;
        bool hasCell = false;            // the one that begins here
        int crossings[3] = {-1, -1, -1}; // of the surface, on the edge to the next point along each axis
    };
    // Where a ray enters or leaves the volume, in turns, at most once between two lattice points.
    struct SignChange {
        int cell;
        float t; // within the cell
        Vector normal;
    };
    struct RaysAlongAxis {
        std::vector<SignChange> changes; // ray by ray
        std::vector<size_t> starts{0};
    };
    struct Crossing {
        Vector position, normal;
    };

    void FindSignChanges(const CIsosurfaceRayGrid& grid);
    std::span<const SignChange> GetRay(const Place& place, int axis) const;
    bool IsInside(const Place& place) const;

    int Find(const Place& place) const { return m_PointAtPlace.at(KeyOf(place)); }
    int FindOrAdd(const Place& place);
    void AddCell(const Place& place);
    void AddCellsAroundEdge(const Place& place, int axis);
    void AddCrossing(int point, int axis);
    void AddCellVertices(const Place& cell, bool blocky, IsosurfaceMesh& mesh) const;

    static uint32_t KeyOf(const Place& place);
    Vector GetPosition(const Place& place) const;

    int m_nResolution;
    Vector m_vMins, m_vCellSize;
    RaysAlongAxis m_Rays[3];
    std::vector<Point> m_Points;
    std::unordered_map<uint32_t, int> m_PointAtPlace;
    std::vector<Place> m_Cells;
    std::vector<Crossing> m_Crossings; // each gives a quad
};
