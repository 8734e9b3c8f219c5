#pragma once
// What an editor draws of a physics shape.

#include "mathlib/vector.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

class CPolygonMeshData;
class CQuickHull;

struct PhysicsShapePreview_t {
    CUtlVector<Vector> m_Triangles; // three corners each
    CUtlVector<Vector> m_Edges;     // two ends each, once for each face
    CUtlVector<Vector> m_Vertices;
    bool m_bTooComplex = false; // the last hull is more than a game can collide with
    CUtlString m_SourceFile;

    void AddHull(const CQuickHull& hull);
    void AddMesh(const CPolygonMeshData& mesh);
};

// Games number the vertices, face edges and faces of a hull with a byte each.
constexpr int kMaxHullElements = 256;
bool IsTooComplexForRuntime(const CQuickHull& hull);
