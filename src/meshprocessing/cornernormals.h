#pragma once
// The normals at the corners of faces. Hard edges are where the corners of a vertex have different ones.

#include "polygonmesh/polygonmeshdata.h"

// Gives all corners of each face its own normal. False without positions.
bool SetFlatFaceNormals(CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces);
// Gives all corners of each vertex the mean of their normals. False when the mesh has no normals.
bool SmoothVertexNormals(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices);
// From the positions, smooth everywhere.
void RecomputeMeshNormals(CPolygonMeshData& mesh);

// Numbers the corners so that those of one vertex whose normals differ by less than a degree have the same number.
struct NormalGroups {
    CUtlVector<int> groupOfCorner; // for each corner given; -1 for stale ones, and for all without normals
    int count = 0;
};
NormalGroups GroupFaceVertexNormals(const CPolygonMeshData& mesh, std::span<const HalfEdgeHandle_t> corners);
