#pragma once
// From elements of a mesh to those next to them: from faces to their edges, from edges to their vertices and so on.
//
// Unless it says otherwise, a function gives each element once, in the order of first appearance. Stale handles give
// nothing.

#include "polygonmesh/polygonmeshdata.h"

// Face by face in loop order.
CUtlVector<HalfEdgeHandle_t> CollectFaceVertices(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces);

// useCounts tells how many of the faces' corners are at each vertex, or how many of the faces use each edge.
CUtlVector<VertexHandle_t> CollectVerticesOfFaces(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                                  CUtlVector<int>* useCounts = nullptr);
CUtlVector<EdgeHandle_t> CollectEdgesOfFaces(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                             CUtlVector<int>* useCounts = nullptr);
CUtlVector<int> CollectMaterialsOfFaces(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces);

CUtlVector<FaceHandle_t> CollectFacesOfEdges(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges);
CUtlVector<VertexHandle_t> CollectVerticesOfEdges(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges);

CUtlVector<FaceHandle_t> CollectFacesOfVertices(const CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices);
CUtlVector<EdgeHandle_t> CollectEdgesOfVertices(const CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices);
CUtlVector<VertexHandle_t> CollectVertexNeighbours(const CPolygonMeshData& mesh, VertexHandle_t vertex);

CUtlVector<VertexHandle_t> CollectVerticesOfFaceVertices(const CPolygonMeshData& mesh,
                                                         std::span<const HalfEdgeHandle_t> corners);

// Pieces of faces that hang together, at least by a vertex.
CUtlVector<CUtlVector<FaceHandle_t>> FindFaceIslands(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces);
CUtlVector<CUtlVector<FaceHandle_t>> FindAllFaceIslands(const CPolygonMeshData& mesh);
