/*
 * Finds mesh elements from other elements by walking the loop of half-edges around a face or the
 * ring at a vertex. Most list queries feed what they meet into a Tally, which drops repeats, keeps
 * the order of arrival and counts the hits. Edges go in as their canonical half-edge, because the
 * two halves of one edge would otherwise pass for two elements. The queries for corners skip the
 * Tally and keep each half-edge as it comes.
 */
#include "polygonmesh/queries.h"

#include "morv0/containers.h"

#include <unordered_set>

// --- Single elements ---

HalfEdgeHandle_t FindEdgeBetweenVertices(const CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b) {
    return mesh.GetEdgeOfHalfEdge(mesh.FindHalfEdgeBetweenVertices(a, b));
}

// The first of the faces on both sides of one edge that lies at the other edge as well.
FaceHandle_t FindFaceBetweenEdges(const CPolygonMesh& mesh, HalfEdgeHandle_t first, HalfEdgeHandle_t second) {
    const auto [own, across] = mesh.GetFacesOfEdge(first);
    const auto [a, b] = mesh.GetFacesOfEdge(second);
    // The null test keeps two open edges from matching through the missing face that they have in
    // common.
    for (FaceHandle_t face : {own, across})
        if (face && (face == a || face == b)) return face;
    return {};
}

// Pairs each edge at a with each edge at b until two share a face, so four edges at each vertex
// mean up to sixteen pairs.
FaceHandle_t FindFaceBetweenVertices(const CPolygonMesh& mesh, VertexHandle_t a, VertexHandle_t b) {
    for (HalfEdgeHandle_t edgeOfA : mesh.Ring(a))
        for (HalfEdgeHandle_t edgeOfB : mesh.Ring(b))
            if (FaceHandle_t face = FindFaceBetweenEdges(mesh, edgeOfA, edgeOfB)) return face;
    return {};
}

bool IsOpenEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    const auto [own, across] = mesh.GetFacesOfEdge(edge);
    // An edge that doesn't exist has no faces either; the validity test tells it from an edge that
    // is open on both sides.
    return mesh.IsValid(edge) && (!own || !across);
}

std::optional<std::pair<VertexHandle_t, VertexHandle_t>>
GetEdgeVerticesInFace(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, FaceHandle_t face) {
    // The two halves run in opposite directions, so the half that belongs to the face decides the
    // order of the vertices. The validity test matters when the invalid face is asked for, since a
    // half-edge that doesn't exist could match it.
    for (HalfEdgeHandle_t h : {edge, mesh.GetOppositeHalfEdge(edge)})
        if (mesh.IsValid(h) && mesh.GetHalfEdgeFace(h) == face) return mesh.GetEdgeVertices(h);
    return {};
}

// --- Lists ---

namespace {

// The two lists are parallel: counts[i] belongs to the i-th element. Adding A, B, A leaves the
// elements A, B and the counts 2, 1.
template <class Handle> struct Tally {
    CUtlOrderedSet<Handle> elements;
    CUtlVector<int> counts;

    void Add(Handle element) {
        const int index = elements.Find(element);
        if (index >= 0) {
            ++counts[index];
            return;
        }
        elements.Add(element);
        counts.push_back(1);
    }
    CUtlVector<Handle> Finish(CUtlVector<int>* outCounts) {
        // The counts are moved out, so a Tally can be finished once.
        if (outCounts) *outCounts = std::move(counts);
        CUtlVector<Handle> result;
        result.assign(elements.begin(), elements.end());
        return result;
    }
};

} // namespace

CUtlVector<HalfEdgeHandle_t> FindEdgesOfFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                              CUtlVector<int>* counts) {
    // Two quads with a common edge send in eight half-edges and get back seven edges, the common
    // one with a count of 2.
    Tally<HalfEdgeHandle_t> edges;
    for (FaceHandle_t face : faces)
        for (HalfEdgeHandle_t h : mesh.Loop(face)) edges.Add(mesh.GetEdgeOfHalfEdge(h));
    return edges.Finish(counts);
}

CUtlVector<HalfEdgeHandle_t> FindEdgesOfVertices(const CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                                 CUtlVector<int>* counts) {
    Tally<HalfEdgeHandle_t> edges;
    for (VertexHandle_t vertex : vertices)
        for (HalfEdgeHandle_t h : mesh.Ring(vertex)) edges.Add(mesh.GetEdgeOfHalfEdge(h));
    return edges.Finish(counts);
}

CUtlVector<FaceHandle_t> FindFacesOfEdges(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                                          CUtlVector<int>* counts) {
    Tally<FaceHandle_t> faces;
    for (HalfEdgeHandle_t edge : edges)
        for (HalfEdgeHandle_t h : {edge, mesh.GetOppositeHalfEdge(edge)})
            if (FaceHandle_t face = mesh.GetHalfEdgeFace(h)) faces.Add(face);
    return faces.Finish(counts);
}

CUtlVector<FaceHandle_t> FindFacesOfVertices(const CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                             CUtlVector<int>* counts) {
    Tally<FaceHandle_t> faces;
    for (VertexHandle_t vertex : vertices)
        for (FaceHandle_t face : mesh.GetFacesConnectedToVertex(vertex)) faces.Add(face);
    return faces.Finish(counts);
}

CUtlVector<VertexHandle_t> FindVerticesOfEdges(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                                               CUtlVector<int>* counts) {
    Tally<VertexHandle_t> vertices;
    for (HalfEdgeHandle_t edge : edges) {
        const auto [start, end] = mesh.GetEdgeVertices(edge);
        vertices.Add(start);
        vertices.Add(end);
    }
    return vertices.Finish(counts);
}

CUtlVector<VertexHandle_t> FindVerticesOfFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                               CUtlVector<int>* counts) {
    Tally<VertexHandle_t> vertices;
    for (FaceHandle_t face : faces)
        for (HalfEdgeHandle_t h : mesh.Loop(face)) vertices.Add(mesh.GetHalfEdgeVertex(h));
    return vertices.Finish(counts);
}

CUtlVector<HalfEdgeHandle_t> FindEdgesBetweenVertices(const CPolygonMesh& mesh,
                                                      std::span<const VertexHandle_t> vertices) {
    const std::unordered_set<VertexHandle_t> given(vertices.begin(), vertices.end());
    // These edges have at least one end among the given vertices; the filter then drops those that
    // lead out of the set.
    CUtlVector<HalfEdgeHandle_t> edges = FindEdgesOfVertices(mesh, vertices);
    std::erase_if(edges, [&](HalfEdgeHandle_t edge) {
        const auto [start, end] = mesh.GetEdgeVertices(edge);
        return !given.contains(start) || !given.contains(end);
    });
    return edges;
}

CUtlVector<FaceHandle_t> FindFacesAdjacentToFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                                  bool includeInput) {
    CUtlOrderedSet<FaceHandle_t> found;
    for (FaceHandle_t face : faces) found.Add(face);
    // The input went in first, so it fills the front of the set and new neighbours follow. The
    // count comes from the set because a face given twice takes one place. With faces 1, 2, 2
    // given and 3 beside them, found is 1, 2, 3 and given is 2, so the result is 3 alone unless
    // the input is wanted.
    const int given = found.Count();
    for (FaceHandle_t face : faces)
        for (HalfEdgeHandle_t h : mesh.Loop(face))
            if (FaceHandle_t neighbour = mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(h))) found.Add(neighbour);
    CUtlVector<FaceHandle_t> result;
    result.assign(found.begin() + (includeInput ? 0 : given), found.end());
    return result;
}

// --- Corners ---

CUtlVector<HalfEdgeHandle_t> FindHalfEdgesOfFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    CUtlVector<HalfEdgeHandle_t> halfEdges;
    for (FaceHandle_t face : faces)
        for (HalfEdgeHandle_t h : mesh.Loop(face)) halfEdges.push_back(h);
    return halfEdges;
}

CUtlVector<HalfEdgeHandle_t> FindIncomingHalfEdgesOfVertices(const CPolygonMesh& mesh,
                                                             std::span<const VertexHandle_t> vertices) {
    // Half-edges are not tested for a face here, so those on an open side are listed too.
    CUtlVector<HalfEdgeHandle_t> halfEdges;
    for (VertexHandle_t vertex : vertices)
        for (HalfEdgeHandle_t h : mesh.Ring(vertex)) halfEdges.push_back(mesh.GetOppositeHalfEdge(h));
    return halfEdges;
}
