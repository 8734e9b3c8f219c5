#pragma once
// Steps of growing, shrinking and inverting a selection of elements.
//
// Each gives the new selection, every element once. Compare the counts to see whether there was anything to do:
//
//   for (auto grown = GrowFaceSelection(mesh, faces); grown.Count() > faces.Count(); …)

#include "polygonmesh/polygonmeshdata.h"

// Vertices grow along edges, edges over their ends, faces over their edges. Vertices without edges drop out.
CUtlVector<VertexHandle_t> GrowVertexSelection(const CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices);
CUtlVector<EdgeHandle_t> GrowEdgeSelection(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges);
CUtlVector<FaceHandle_t> GrowFaceSelection(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces);

// Keep what has all its neighbours in the selection. One after the other: what has dropped out counts no longer.
CUtlVector<VertexHandle_t> ShrinkVertexSelection(const CPolygonMeshData& mesh,
                                                 std::span<const VertexHandle_t> vertices);
CUtlVector<EdgeHandle_t> ShrinkEdgeSelection(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges);
CUtlVector<FaceHandle_t> ShrinkFaceSelection(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces);

// Everything else, in the order of the mesh's table.
CUtlVector<VertexHandle_t> InvertVertexSelection(const CPolygonMeshData& mesh,
                                                 std::span<const VertexHandle_t> vertices);
CUtlVector<EdgeHandle_t> InvertEdgeSelection(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges);
CUtlVector<FaceHandle_t> InvertFaceSelection(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces);

// Adds the faces that touch the selection at a vertex where they have exactly its texture coordinate. Repeat it until
// nothing is added to find the whole piece of the texture. Empty when there is no such stream.
CUtlVector<FaceHandle_t> GrowFaceSelectionByTexcoords(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                                      int texcoordStream);
