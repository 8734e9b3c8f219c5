/*
 * Answers questions about neighbours by following the links of the half-edges: next around a loop,
 * opposite across an edge, and vertex and face for what a half-edge ends at and borders. Searches
 * at a vertex go through Ring, those along a face through Loop, and a search for a single handle
 * gives the first match or a null handle. A null face marks an open half-edge. An edge is named by
 * one of its halves, the one that GetEdgeOfHalfEdge picks. Nothing here changes the mesh.
 */
#pragma once
// What lies where in a half-edge mesh.

#include "polygonmesh/halfedgemesh.h"

// No link leads backwards, so two walks take turns: one follows next around the loop, the other
// turns around the start of h through opposite and next. In a triangle the loop walk arrives in
// the third round, even if thousands of edges meet at the vertex.
template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::GetPrevHalfEdge(HalfEdgeHandle_t h) const {
    // Boundaries may be as long as the mesh, and some vertices have thousands of edges. The shorter way is over first.
    HalfEdgeHandle_t inLoop = h, incoming = m_HalfEdges[h].opposite;
    // The limit makes broken links that never lead back to h end in a null handle instead of an
    // endless loop.
    for (int left = m_HalfEdges.Count(); left > 0; --left) {
        const HalfEdgeHandle_t next = m_HalfEdges[inLoop].next, outgoing = m_HalfEdges[incoming].next;
        if (next == h) return inLoop;
        if (outgoing == h) return incoming;
        inLoop = next;
        incoming = m_HalfEdges[outgoing].opposite;
    }
    return {};
}

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::GetPrevOutgoingHalfEdge(HalfEdgeHandle_t h) const {
    for (HalfEdgeHandle_t other : Ring(h))
        if (GetNextOutgoingHalfEdge(other) == h) return other;
    return {};
}

// --- Edges ---

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::GetEdgeOfHalfEdge(HalfEdgeHandle_t h) const {
    if (!m_HalfEdges.IsValid(h)) return {};
    HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
    // The half with the lower index stands for the edge. Halves 6 and 7 both give 6, so edges can
    // be compared by handle.
    return h.Index() < opposite.Index() ? h : opposite;
}

template <class V, class E, class F> CUtlVector<HalfEdgeHandle_t> CHalfEdgeMesh<V, E, F>::GetAllEdges() const {
    CUtlVector<HalfEdgeHandle_t> edges;
    edges.reserve(m_HalfEdges.Count() / 2);
    for (int slot = 0; slot < m_HalfEdges.SlotCount(); ++slot) {
        HalfEdgeHandle_t h = m_HalfEdges.GetHandleBySlot(slot);
        // Slots may be empty. Of the two halves only the one that names the edge passes, so that
        // an edge is listed once.
        if (h && GetEdgeOfHalfEdge(h) == h) edges.push_back(h);
    }
    return edges;
}

// An open edge gives its only face, whichever half is passed. Between two faces, the passed half
// decides.
template <class V, class E, class F> FaceHandle_t CHalfEdgeMesh<V, E, F>::GetFaceOfEdge(HalfEdgeHandle_t h) const {
    auto [own, other] = GetFacesOfEdge(h);
    return own ? own : other;
}

template <class V, class E, class F>
FaceHandle_t CHalfEdgeMesh<V, E, F>::GetOtherFaceOfEdge(HalfEdgeHandle_t h, FaceHandle_t f) const {
    auto [own, other] = GetFacesOfEdge(h);
    // If f is on both sides the answer is f again. A face that isn't at the edge gives null.
    return own == f ? other : other == f ? own : FaceHandle_t{};
}

// --- Around a vertex ---

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::FindHalfEdgeBetweenVertices(VertexHandle_t from, VertexHandle_t to) const {
    for (HalfEdgeHandle_t h : Ring(from))
        if (m_HalfEdges[h].vertex == to) return h;
    return {};
}

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::FindParallelHalfEdge(HalfEdgeHandle_t h) const {
    for (HalfEdgeHandle_t other : Ring(GetHalfEdgeStart(h)))
        if (other != h && m_HalfEdges[other].vertex == m_HalfEdges[h].vertex) return other;
    return {};
}

// The result ends at v, and so stands for the corner of f there. If f has several corners at v,
// the first one in the ring is returned.
template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::FindHalfEdgeOfFaceAtVertex(VertexHandle_t v, FaceHandle_t f) const {
    for (HalfEdgeHandle_t h : Ring(v)) {
        HalfEdgeHandle_t incoming = m_HalfEdges[h].opposite;
        if (m_HalfEdges[incoming].face == f) return incoming;
    }
    return {};
}

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::FindOpenIncomingHalfEdgeOfVertex(VertexHandle_t v) const {
    return FindHalfEdgeOfFaceAtVertex(v, {});
}

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::FindOpenOutgoingHalfEdgeOfVertex(VertexHandle_t v) const {
    for (HalfEdgeHandle_t h : Ring(v))
        if (!m_HalfEdges[h].face) return h;
    return {};
}

template <class V, class E, class F> int CHalfEdgeMesh<V, E, F>::CountOpenOutgoingHalfEdges(VertexHandle_t v) const {
    int count = 0;
    for (HalfEdgeHandle_t h : Ring(v)) count += !m_HalfEdges[h].face;
    return count;
}

// The result ends at v and is found through the ring alone. IsEdgeValid relies on that to see
// whether the ring agrees with the next links.
template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::FindPrevHalfEdgeAroundVertex(VertexHandle_t v, HalfEdgeHandle_t h) const {
    for (HalfEdgeHandle_t outgoing : Ring(v))
        if (GetNextOutgoingHalfEdge(outgoing) == h) return m_HalfEdges[outgoing].opposite;
    return {};
}

// An edge between a and b is not enough, as b would then need an edge to itself.
template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::HaveCommonNeighbour(VertexHandle_t a, VertexHandle_t b) const {
    for (HalfEdgeHandle_t h : Ring(a))
        if (FindHalfEdgeBetweenVertices(b, m_HalfEdges[h].vertex)) return true;
    return false;
}

template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::HasEdgeInsideFaceAtVertex(VertexHandle_t v, FaceHandle_t f) const {
    for (HalfEdgeHandle_t h : Ring(v))
        if (GetFacesOfEdge(h) == std::pair(f, f)) return true;
    return false;
}

template <class V, class E, class F>
CUtlVector<FaceHandle_t> CHalfEdgeMesh<V, E, F>::GetFacesConnectedToVertex(VertexHandle_t v) const {
    CUtlVector<FaceHandle_t> faces;
    for (HalfEdgeHandle_t h : Ring(v)) {
        auto [own, other] = GetFacesOfEdge(h);
        // An edge with the same face on both sides splits the corner of that face in two. Skipping
        // it keeps the face from being listed again for it.
        if (own && own != other) faces.push_back(own);
    }
    // Only edges that end inside one face meet here.
    if (faces.IsEmpty())
        if (FaceHandle_t face = m_HalfEdges[m_Vertices[v].outgoing].face) faces.push_back(face);
    return faces;
}

// --- Between elements ---

template <class V, class E, class F>
VertexHandle_t CHalfEdgeMesh<V, E, F>::FindVertexSharedByEdges(HalfEdgeHandle_t a, HalfEdgeHandle_t b) const {
    auto [startA, endA] = GetEdgeVertices(a);
    auto [startB, endB] = GetEdgeVertices(b);
    // Parallel edges share both ends, and then the start of a wins.
    if (startA == startB || startA == endB) return startA;
    return endA == startB || endA == endB ? endA : VertexHandle_t{};
}

// A null b finds an open side of a, and passing the same face twice finds an edge inside it.
template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::FindEdgeBetweenFaces(FaceHandle_t a, FaceHandle_t b) const {
    for (HalfEdgeHandle_t h : Loop(a))
        if (m_HalfEdges[m_HalfEdges[h].opposite].face == b) return GetEdgeOfHalfEdge(h);
    return {};
}

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::GetHalfEdgeAcrossFace(HalfEdgeHandle_t h, int maxSides) const {
    int sides = GetFaceVertexCount(m_HalfEdges[h].face);
    // Only an even number of sides leaves one exactly across. A maxSides of 0 sets no limit.
    if (sides < 4 || sides % 2 != 0 || (maxSides > 0 && sides > maxSides)) return {};
    // Half the loop is walked: 2 steps in a quad, 3 in a hexagon.
    for (int i = 0; i < sides / 2; ++i) h = m_HalfEdges[h].next;
    return h;
}

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::GetEdgeAcrossFace(FaceHandle_t f, HalfEdgeHandle_t edge) const {
    // The walk has to begin on the half that lies in f. A null f is refused, since it would match
    // the open side of an edge.
    for (HalfEdgeHandle_t side : {edge, m_HalfEdges[edge].opposite})
        if (f && m_HalfEdges[side].face == f) return GetEdgeOfHalfEdge(GetHalfEdgeAcrossFace(side));
    return {};
}

template <class V, class E, class F> CUtlVector<HalfEdgeHandle_t> CHalfEdgeMesh<V, E, F>::GetOpenEdges() const {
    CUtlVector<HalfEdgeHandle_t> edges;
    // The edge can be named from the opposite of the record, because both halves give the same
    // one.
    for (const HalfEdge& record : m_HalfEdges.Records())
        if (!record.face) edges.push_back(GetEdgeOfHalfEdge(record.opposite));
    return edges;
}
