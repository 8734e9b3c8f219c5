/*
 * Lets callers treat vertices, edges and faces alike. Functions for the same job share a name and
 * differ in the type of handle they take, so one generic lambda compiles for the three kinds.
 * ForEachIsland builds on this: it takes the lists from ForEachKind, splits them with FindIslands
 * and hands out each piece with its ComputeFrame.
 */
#pragma once
// Runs over the parts of meshes, whatever their kind.

#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/selection/mapitem.h"
#include "polygonmesh/islands.h"
#include "polygonmesh/queries.h"

#include <unordered_set>

// Faces under tiles stay selectable, though their own surface isn't drawn.
inline constexpr uint32_t kHidesParts = MAPFACE_HIDDEN | MAPFACE_HIDDEN_TOO;

// Calls `visit(parts)` with the selected vertices, edges and faces, as far as there are any.
template <class Visit> void ForEachKind(const MeshParts_t& parts, const Visit& visit) {
    if (!parts.vertices.empty()) visit(parts.vertices);
    if (!parts.edges.empty()) visit(parts.edges);
    if (!parts.faces.empty()) visit(parts.faces);
}

// The type of the handle picks the constructor of MapItem_t, which also turns a half-edge into the
// canonical one of its edge.
template <class Parts> void AppendItems(MapItems_t& items, const CMapMesh& mesh, const Parts& parts) {
    for (const auto part : parts) items.emplace_back(mesh, part);
}

inline auto FindIslands(const CPolygonMesh& mesh, const std::vector<VertexHandle_t>& parts) {
    return FindVertexIslands(mesh, parts);
}
inline auto FindIslands(const CPolygonMesh& mesh, const std::vector<HalfEdgeHandle_t>& parts) {
    return FindEdgeIslands(mesh, parts);
}
inline auto FindIslands(const CPolygonMesh& mesh, const std::vector<FaceHandle_t>& parts) {
    return FindFaceIslands(mesh, parts);
}

inline matrix3x4_t ComputeFrame(const CMapMesh& mesh, std::span<const VertexHandle_t> parts) {
    return ComputeVerticesFrame(mesh.GetPolyMesh(), parts, mesh.GetTransformMatrix());
}
inline matrix3x4_t ComputeFrame(const CMapMesh& mesh, std::span<const HalfEdgeHandle_t> parts) {
    return ComputeEdgesFrame(mesh.GetPolyMesh(), parts, mesh.GetTransformMatrix());
}
inline matrix3x4_t ComputeFrame(const CMapMesh& mesh, std::span<const FaceHandle_t> parts) {
    return ComputeFacesFrame(mesh.GetPolyMesh(), parts, mesh.GetTransformMatrix());
}

// Vertices stand for themselves. The unused mesh keeps the call the same as for edges and faces.
inline CUtlVector<VertexHandle_t> FindVerticesOf(const CPolygonMesh&, std::span<const VertexHandle_t> parts) {
    return {parts.begin(), parts.end()};
}
inline CUtlVector<VertexHandle_t> FindVerticesOf(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> parts) {
    return FindVerticesOfEdges(mesh, parts);
}
inline CUtlVector<VertexHandle_t> FindVerticesOf(const CPolygonMesh& mesh, std::span<const FaceHandle_t> parts) {
    return FindVerticesOfFaces(mesh, parts);
}

// Calls `visit(part list, frame in the world)` for each connected piece, until it returns false.
template <class Visit> void ForEachIsland(const MeshParts_t& parts, const Visit& visit) {
    // ForEachKind can't be stopped, so this flag makes it pass over the kinds that follow once
    // `visit` has returned false.
    bool goesOn = true;
    ForEachKind(parts, [&](const auto& ofKind) {
        if (!goesOn) return;
        // Pieces are of one kind: a selected face and a selected edge that touch are visited
        // apart.
        for (const auto& island : FindIslands(parts.mesh->GetPolyMesh(), ofKind))
            if (!(goesOn = visit(island, ComputeFrame(*parts.mesh, island)))) return;
    });
}
