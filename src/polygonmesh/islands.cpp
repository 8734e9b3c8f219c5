/*
 * Splits selected edges, faces or vertices into connected groups. Each kind supplies a function
 * that visits the neighbours of an element, and FindIslands takes one group after another out of
 * the remaining elements until none are left. Edges go through their canonical handles on the way
 * in and when visited, or the two halves would count as different elements. Chains are edge
 * islands that are sorted afterwards where possible.
 */
#include "polygonmesh/islands.h"

#include "polygonmesh/edgechains.h"
#include "remaining.h"

template <class Handle, class ForEachNeighbour>
static CUtlVector<CUtlVector<Handle>> FindIslands(const CPolygonMesh& mesh, std::span<const Handle> elements,
                                                  ForEachNeighbour forEachNeighbour) {
    // Null handles are dropped here too, so a neighbour function may visit them without harm: they
    // are never among the remaining elements.
    CUtlVector<Handle> valid;
    std::ranges::copy_if(elements, std::back_inserter(valid), [&](Handle element) { return mesh.IsValid(element); });
    RemainingElements<Handle> remaining(valid);
    CUtlVector<CUtlVector<Handle>> islands;
    while (!remaining.IsEmpty()) islands.push_back(TakeIsland(remaining, remaining.First(), forEachNeighbour));
    return islands;
}

CUtlVector<CUtlVector<HalfEdgeHandle_t>> FindEdgeIslands(const CPolygonMesh& mesh,
                                                         std::span<const HalfEdgeHandle_t> edges) {
    CUtlVector<HalfEdgeHandle_t> canonical;
    for (HalfEdgeHandle_t edge : edges) canonical.push_back(mesh.GetEdgeOfHalfEdge(edge));
    // The handle type is spelled out because it can't be deduced from a vector where a span is
    // expected.
    return FindIslands<HalfEdgeHandle_t>(mesh, canonical, [&mesh](HalfEdgeHandle_t edge, auto visit) {
        for (VertexHandle_t end : {mesh.GetHalfEdgeStart(edge), mesh.GetHalfEdgeVertex(edge)})
            for (HalfEdgeHandle_t h : mesh.Ring(end)) visit(mesh.GetEdgeOfHalfEdge(h));
    });
}

CUtlVector<CUtlVector<FaceHandle_t>> FindFaceIslands(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    return FindIslands(mesh, faces, [&mesh](FaceHandle_t face, auto visit) {
        // Faces that only touch at a corner stay apart. An open side visits a null face, which was
        // never selected.
        for (HalfEdgeHandle_t h : mesh.Loop(face)) visit(mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(h)));
    });
}

CUtlVector<CUtlVector<VertexHandle_t>> FindVertexIslands(const CPolygonMesh& mesh,
                                                         std::span<const VertexHandle_t> vertices) {
    return FindIslands(mesh, vertices, [&mesh](VertexHandle_t vertex, auto visit) {
        for (HalfEdgeHandle_t h : mesh.Ring(vertex)) visit(mesh.GetHalfEdgeVertex(h));
    });
}

CUtlVector<CUtlVector<HalfEdgeHandle_t>> GroupEdgesIntoChains(const CPolygonMesh& mesh,
                                                              std::span<const HalfEdgeHandle_t> edges) {
    CUtlVector<CUtlVector<HalfEdgeHandle_t>> chains = FindEdgeIslands(mesh, edges);
    for (CUtlVector<HalfEdgeHandle_t>& chain : chains) {
        CUtlVector<HalfEdgeHandle_t> ordered;
        OrderEdgesIntoChain(mesh, chain, &ordered);
        // An island that gives no order, such as one that isn't a line or loop, keeps its edges as
        // they were found.
        if (!ordered.IsEmpty()) chain = std::move(ordered);
    }
    return chains;
}
