#pragma once
// The surface of collision shapes as triangles, to show it.

#include "modeldata/physicsshapes.h"

#include <span>

// What RnHull_t::m_Edges consists of. Each edge of the hull is two of these, one for each of its faces.
struct RnHalfEdge_t {
    uint8_t next; // of the same face
    uint8_t twin, origin, face;
};

template <class T> std::vector<T> ReadRecords(const CUtlBinaryBlock& bytes) {
    std::vector<T> records(bytes.size() / sizeof(T));
    for (size_t i = 0; i < records.size(); ++i) std::memcpy(&records[i], &bytes[i * sizeof(T)], sizeof(T));
    return records;
}

// Three positions for each triangle, each with the normal of its face, which may have any length.
struct ShapeTriangles_t {
    std::vector<Vector> positions, normals;
};
// Faces that point to what the shape doesn't have are left out.
void AppendTriangles(ShapeTriangles_t& triangles, const RnHull_t& hull);
void AppendTriangles(ShapeTriangles_t& triangles, const RnMesh_t& mesh);
// Both ends of each edge of the triangles, once.
void AppendEdges(std::vector<Vector>& ends, const RnMesh_t& mesh);
