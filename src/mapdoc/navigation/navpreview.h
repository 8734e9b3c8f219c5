#pragma once
// Where characters can walk, as editors draw it: areas, their sides, and arrows for the ways between them.

#include "mathlib/aabb.h"
#include "mathlib/color.h"
#include "morv0/vector.h"

class CNavEditMesh;
class CNavMesh;
struct NavDebugStage_t;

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

NavPreview_t BuildNavPreview(const CNavMesh& mesh); // a generated one, with its ladders
NavPreview_t BuildNavPreview(const CNavEditMesh& mesh, const Color& areaColor);
NavPreview_t BuildNavPreview(const NavDebugStage_t& stage); // a step of the generator: polygons and their sides
