#pragma once
// Where characters can walk, as editors draw it: areas, their sides, and arrows for the ways between them.

#include "mathlib/aabb.h"
#include "mathlib/color.h"
#include "morv0/vector.h"

class CNavEditMesh;
class CNavMeshHolder;
struct NavDebugMesh_t;

struct NavPreviewLayer_t {
    struct Vertex {
        Vector position;
        Color color;
    };
    CUtlVector<Vertex> vertices;
    CUtlVector<int> triangles, lines; // three and two vertices each
    AABB_t bounds;

    void AddLine(const Vector& from, const Vector& to, const Color& color);
    void AddPolygon(std::span<const Vector> corners, const Color& color); // a convex one
};

struct NavPreview_t {
    NavPreviewLayer_t areas;
    NavPreviewLayer_t innerEdges, outerEdges;             // where one gets to a neighbour and back; and all others
    NavPreviewLayer_t innerConnections, outerConnections; // both ways and close by; and all others
};

// A step of the generator: polygons and their sides. Without one of that number, the generated mesh with its ladders.
NavPreview_t BuildNavPreview(const CNavMeshHolder& holder, int stage = -1);
NavPreview_t BuildNavPreview(const NavDebugMesh_t& mesh); // its triangles; those without a vertex are left out
NavPreview_t BuildNavPreview(const CNavEditMesh& mesh, const Color& areaColor);
