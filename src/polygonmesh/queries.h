#pragma once
// Which elements of a polygon mesh lie at, beside or between others.
//
//   for (FaceHandle_t face : FindFacesOfVertices(mesh, selectedVertices)) Repaint(face);
//
// An edge may be given by either half-edge, and is returned as its canonical one. Elements that don't exist touch
// nothing. More such questions are members of CPolygonMesh.

#include "polygonmesh/polygonmesh.h"

#include <optional>

// --- Single elements; an invalid handle for none ---

HalfEdgeHandle_t FindEdgeBetweenVertices(const CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b);
FaceHandle_t FindFaceBetweenEdges(const CPolygonMesh& mesh, HalfEdgeHandle_t first, HalfEdgeHandle_t second);
FaceHandle_t FindFaceBetweenVertices(const CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b);
bool IsOpenEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge); // without a face on one side or both
// The edge's vertices in the order in which it runs around the face. The invalid face stands for the open side.
std::optional<std::pair<VertexHandle_t, VertexHandle_t>>
GetEdgeVerticesInFace(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, FaceHandle_t face);

// --- Lists. Each element once, in the order in which the given ones lead to it. ---

// `counts` tells how many of the given elements led to each: an edge between two of the given faces counts 2.
CUtlVector<HalfEdgeHandle_t> FindEdgesOfFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                              CUtlVector<int>* counts = nullptr);
CUtlVector<HalfEdgeHandle_t> FindEdgesOfVertices(const CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                                 CUtlVector<int>* counts = nullptr);
CUtlVector<FaceHandle_t> FindFacesOfEdges(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                                          CUtlVector<int>* counts = nullptr);
CUtlVector<FaceHandle_t> FindFacesOfVertices(const CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                             CUtlVector<int>* counts = nullptr);
// An edge that doesn't exist has the invalid vertex at its ends.
CUtlVector<VertexHandle_t> FindVerticesOfEdges(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                                               CUtlVector<int>* counts = nullptr);
CUtlVector<VertexHandle_t> FindVerticesOfFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                               CUtlVector<int>* counts = nullptr);

// The edges with both ends among the vertices.
CUtlVector<HalfEdgeHandle_t> FindEdgesBetweenVertices(const CPolygonMesh& mesh,
                                                      std::span<const VertexHandle_t> vertices);
// The faces across the edges of the given ones; with includeInput, behind those.
CUtlVector<FaceHandle_t> FindFacesAdjacentToFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                                  bool includeInput);

// --- Corners, which are half-edges. Elements given twice count twice. ---

CUtlVector<HalfEdgeHandle_t> FindHalfEdgesOfFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);
CUtlVector<HalfEdgeHandle_t> FindIncomingHalfEdgesOfVertices(const CPolygonMesh& mesh,
                                                             std::span<const VertexHandle_t> vertices);
