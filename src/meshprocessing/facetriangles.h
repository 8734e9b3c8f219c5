#pragma once
// Polygon faces as triangles.

#include "mathlib/vector.h"
#include "polygonmesh/polygonmeshdata.h"

// Three indices for each triangle, both into the vertices and into the corners that the triangles use.
struct FaceTriangles_t {
    CUtlVector<VertexHandle_t> vertices;
    CUtlVector<int> vertexIndices;
    CUtlVector<HalfEdgeHandle_t> corners;
    CUtlVector<int> cornerIndices;
    CUtlVector<int> trianglesOfFace; // for each face given; 0 for one that can't be cut
};
// Nothing without a stream of 3D values under that number.
std::optional<FaceTriangles_t> TriangulatePolygonMeshFaces(const CPolygonMeshData& mesh,
                                                           std::span<const FaceHandle_t> faces, int positionStream);

// These append to positions and indices, and leave both alone when they return false.
bool AppendFaceTrianglesFromStream(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                   int positionStream, CUtlVector<Vector>& positions, CUtlVector<int>& indices);
// For meshes with exactly one stream of positions.
bool AppendFaceTriangles(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                         CUtlVector<Vector>& positions, CUtlVector<int>& indices);
bool AppendMeshTriangles(const CPolygonMeshData& mesh, CUtlVector<Vector>& positions, CUtlVector<int>& indices);
