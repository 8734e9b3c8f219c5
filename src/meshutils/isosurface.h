#pragma once
// Turns shapes into one closed surface: adds them up, cuts them out of one another, and wraps what is left in quads.
//
//   CIsosurfaceBuilder volume(64, mins, maxs);
//   volume.AddShape(rock);
//   volume.AddShape(tunnel, true);
//   IsosurfaceMesh surface = volume.BuildMesh();
//
// The box is divided into cells, and rays through their corners find where they enter and leave the shapes, which
// should be closed and lie inside the box. Details smaller than a cell may get lost.

#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <memory>
#include <span>
#include <utility>

class CIsosurfaceLattice;
class CIsosurfaceRayGrid;
class RayTracingEnvironment;

struct IsosurfaceVertex_t {
    Vector position, normal;
    // For the owner: a vertex has the form that the renderer takes.
    Vector4D tangent;
    Vector2D texcoord;
    int color = -1;
};
static_assert(sizeof(IsosurfaceVertex_t) == 52);

struct IsosurfaceQuad_t {
    int vertices[4] = {-1, -1, -1, -1}; // counter-clockwise seen from outside
    int vertexCount = 0;                // less than 4 where the surface ends at the border of the box
};

struct IsosurfaceMesh {
    CUtlVector<IsosurfaceVertex_t> vertices;
    CUtlVector<IsosurfaceQuad_t> quads;
};

class CIsosurfaceBuilder {
public:
    static constexpr int kMaxResolution = 1024;

    // The number of cells along each side of the box. Out of range, the volume stays empty, with a warning.
    CIsosurfaceBuilder(int resolution, const Vector& mins, const Vector& maxs);
    ~CIsosurfaceBuilder();

    // The environment's acceleration structure must be up to date.
    void AddShape(const RayTracingEnvironment& shape, bool subtract = false);

    // With `blocky`, vertices stay in the middle of their cells.
    IsosurfaceMesh BuildMesh(bool blocky = false);

    // To see how a surface came about: the parts inside of the rays along an axis, from and to, and of the last
    // BuildMesh the cells along the surface, as boxes, and their corners.
    using Line = std::pair<Vector, Vector>;
    CUtlVector<Line> GetSolidSegments(int axis) const;
    CUtlVector<Line> GetActiveCellBoxes() const;
    void GetLatticePoints(CUtlVector<Vector>& inside, CUtlVector<Vector>& outside) const;

private:
    Vector m_vMins, m_vCellSize;
    int m_nResolution;
    CUtlVector<CIsosurfaceRayGrid> m_Grids; // the rays along each axis
    std::unique_ptr<CIsosurfaceLattice> m_pLattice;
};
