/*
 * Computes new selections of vertices, edges or faces and leaves the mesh and the given selection
 * alone. Growing goes over to an adjacent kind of element and back, which reaches the neighbours.
 * Shrinking asks the same grow functions for the neighbours of one element at a time, and
 * inverting subtracts the selection from the mesh's whole table. Growing by texture coordinates
 * compares corners instead, because one vertex can have a different coordinate in each of its
 * faces.
 */
#include "meshprocessing/selection.h"

#include "mathlib/vector.h"
#include "meshprocessing/adjacency.h"
#include "morv0/containers.h"

#include <unordered_set>

CUtlVector<VertexHandle_t> GrowVertexSelection(const CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices) {
    return CollectVerticesOfEdges(mesh, CollectEdgesOfVertices(mesh, vertices));
}

CUtlVector<EdgeHandle_t> GrowEdgeSelection(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges) {
    return CollectEdgesOfVertices(mesh, CollectVerticesOfEdges(mesh, edges));
}

CUtlVector<FaceHandle_t> GrowFaceSelection(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    // Going over edges leaves out faces that touch the selection at a corner only.
    return CollectFacesOfEdges(mesh, CollectEdgesOfFaces(mesh, faces));
}

// An element's neighbours are what it grows to.
template <class Handle>
static CUtlVector<Handle> Shrink(const CPolygonMeshData& mesh, std::span<const Handle> elements,
                                 CUtlVector<Handle> (*grow)(const CPolygonMeshData&, std::span<const Handle>)) {
    // The order of the elements matters. In a row of vertices A-B-C-D with A, B and C selected,
    // the order A, B, C drops just C, but C, B, A drops C, then B for lack of C, then A for lack
    // of B. An element for which grow finds nothing stays, as there is no neighbour to miss.
    std::unordered_set<Handle> kept(elements.begin(), elements.end());
    for (const Handle& element : elements)
        if (!std::ranges::all_of(grow(mesh, {&element, 1}), [&](Handle neighbour) { return kept.contains(neighbour); }))
            kept.erase(element);
    CUtlVector<Handle> result;
    // Erasing succeeds once per handle, so the result keeps the order of the input and a handle
    // given twice comes out once.
    for (const Handle& element : elements)
        if (kept.erase(element)) result.push_back(element);
    return result;
}

CUtlVector<VertexHandle_t> ShrinkVertexSelection(const CPolygonMeshData& mesh,
                                                 std::span<const VertexHandle_t> vertices) {
    return Shrink(mesh, vertices, GrowVertexSelection);
}

CUtlVector<EdgeHandle_t> ShrinkEdgeSelection(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges) {
    return Shrink(mesh, edges, GrowEdgeSelection);
}

CUtlVector<FaceHandle_t> ShrinkFaceSelection(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    return Shrink(mesh, faces, GrowFaceSelection);
}

// Takes the whole table by value and filters that copy. Handles that aren't in the table have no
// effect.
template <class Handle> static CUtlVector<Handle> Without(CUtlVector<Handle> all, std::span<const Handle> elements) {
    const std::unordered_set<Handle> excluded(elements.begin(), elements.end());
    std::erase_if(all, [&](Handle element) { return excluded.contains(element); });
    return all;
}

CUtlVector<VertexHandle_t> InvertVertexSelection(const CPolygonMeshData& mesh,
                                                 std::span<const VertexHandle_t> vertices) {
    return Without(mesh.m_Vertices.GetAllHandles(), vertices);
}

CUtlVector<EdgeHandle_t> InvertEdgeSelection(const CPolygonMeshData& mesh, std::span<const EdgeHandle_t> edges) {
    return Without(mesh.m_Edges.GetAllHandles(), edges);
}

CUtlVector<FaceHandle_t> InvertFaceSelection(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces) {
    return Without(mesh.m_Faces.GetAllHandles(), faces);
}

CUtlVector<FaceHandle_t> GrowFaceSelectionByTexcoords(const CPolygonMeshData& mesh, std::span<const FaceHandle_t> faces,
                                                      int texcoordStream) {
    if (texcoordStream < 0) return {};
    CUtlOrderedSet<FaceHandle_t> grown;
    for (FaceHandle_t face : faces) grown.Add(face);
    // Stays as given while `grown` fills up, so one call goes one step: faces added here don't
    // pull in others.
    const std::unordered_set<FaceHandle_t> selected(faces.begin(), faces.end());
    auto texcoord = [&](HalfEdgeHandle_t corner) {
        return mesh.m_FaceVertices.GetValue<Vector2D>(texcoordStream, corner);
    };
    for (VertexHandle_t vertex : CollectVerticesOfFaces(mesh, faces)) {
        CUtlVector<HalfEdgeHandle_t> others = mesh.GetOutgoingHalfEdges(vertex);
        CUtlVector<Vector2D> selectedTexcoords;
        // Splits the corners at this vertex: those of selected faces leave the list and hand over
        // their coordinates, the others remain as candidates.
        std::erase_if(others, [&](HalfEdgeHandle_t corner) {
            const bool isSelected = selected.contains(mesh.GetHalfEdgeFace(corner));
            if (isSelected) selectedTexcoords.push_back(texcoord(corner));
            return isSelected;
        });
        // With (0.5, 0) at a selected corner, a face that also has (0.5, 0) here joins. One that
        // has (1, 0) lies across a seam and stays out, unless it matches at another vertex.
        for (HalfEdgeHandle_t corner : others)
            if (selectedTexcoords.HasElement(texcoord(corner))) grown.Add(mesh.GetHalfEdgeFace(corner));
    }
    return CUtlVector<FaceHandle_t>(grown.begin(), grown.end());
}
