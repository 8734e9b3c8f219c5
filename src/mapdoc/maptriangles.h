#pragma once
// The triangles that nodes have in a box, for all that is built from what a map shows.

#include "mathlib/aabb.h"
#include "mathlib/matrix.h"
#include "morv0/vector.h"

class CMapInstance;
class CMapNode;

struct MapTriangleQuery_t {
    AABB_t box{};
    matrix3x4_t toSpace;            // from the node's own space to that of the box and the result
    bool ignoreBox = false;         // all triangles
    bool skipToolMaterials = false; // what players never see
    bool skipUntracedMaterials = false;
    bool wantsNormals = false;
};

struct MapTriangles_t { // three entries for each
    CUtlVector<Vector> positions, normals;
};

// The triangle of the node's own space, when it touches the box. Its normals may be missing.
void AddTriangle(const MapTriangleQuery_t& query, const Vector (&corners)[3], const Vector* normals,
                 MapTriangles_t& triangles);
// Those of a mesh that instances on the path bend. Here, `toSpace` leads from the node's world. False: they don't.
bool AddBentTriangles(const MapTriangleQuery_t& query, CMapNode& node, const std::vector<CMapInstance*>& path,
                      MapTriangles_t& triangles);
