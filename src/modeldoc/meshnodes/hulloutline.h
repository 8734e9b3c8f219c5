#pragma once
// Convex hulls and meshes as triangles and edges, for drawing them and for building meshes of hulls.

#include "mathlib/vector.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

class CPolygonMeshData;
class CQuickHull;

enum HullEdgeFlags_t : uint32_t {
    HULLEDGE_SHORT = 2,
    HULLEDGE_SILHOUETTE = 4, // only one triangle uses it
};

class CHullTriangleList {
public:
    struct Triangle_t {
        Vector corners[3];
        uint32_t flags = 0;
    };
    struct Edge_t {
        Vector start, end;
        Vector normalA, normalB; // of the faces on both sides
        uint32_t flags = 0;
        float crease = 3.14159274f; // between two faces of a hull: the sine of the angle between them
    };

    CUtlVector<Triangle_t> m_Triangles;
    CUtlVector<Edge_t> m_Edges;
    CUtlVector<Vector> m_Vertices; // of hulls
    bool m_bOverLimit = false;     // the last hull is more than games can collide with
    CUtlString m_Name;

    void Clear(); // keeps the name
    void AddHull(const CQuickHull& hull);
    void AddMesh(const CPolygonMeshData& mesh);
};

// Games number the vertices, face edges and faces of a hull with a byte each.
constexpr int kMaxHullElements = 256;
bool IsTooComplexForRuntime(const CQuickHull& hull);
