#pragma once
// Splits a selection of mesh elements into its connected pieces.
//
// Only what is selected connects. Elements that don't exist are left out, and none is listed twice.

#include "polygonmesh/polygonmesh.h"

// Edges and vertices are connected through vertices and edges, faces across edges.
CUtlVector<CUtlVector<HalfEdgeHandle_t>> FindEdgeIslands(const CPolygonMesh& mesh,
                                                         std::span<const HalfEdgeHandle_t> edges);
CUtlVector<CUtlVector<FaceHandle_t>> FindFaceIslands(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);
CUtlVector<CUtlVector<VertexHandle_t>> FindVertexIslands(const CPolygonMesh& mesh,
                                                         std::span<const VertexHandle_t> vertices);
// Edge islands, with the edges of lines and loops in the order in which one walks along them.
CUtlVector<CUtlVector<HalfEdgeHandle_t>> GroupEdgesIntoChains(const CPolygonMesh& mesh,
                                                              std::span<const HalfEdgeHandle_t> edges);
