#pragma once
// The triangles that nodes have in a box, for all that is built from what a map shows.

#include "mathlib/aabb.h"
#include "mathlib/matrix.h"
#include "morv0/vector.h"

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
