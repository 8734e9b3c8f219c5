/*
 * Empties a mesh, turns all its faces around, or removes what is wrongly linked. Turning swaps the
 * ends of each edge and then reverses each cycle of next links, while opposites and faces stay as
 * they are. The repair first gives vertices a usable outgoing half-edge, then removes bad faces,
 * then bad edges, and starts again until a pass changes nothing. That order matters, because the
 * edge checks walk around vertices and faces.
 */
#pragma once
// What is done with a half-edge mesh as a whole.

#include "polygonmesh/halfedgemesh.h"

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::Clear() {
    ++m_nChangeCounter;
    m_Vertices.RemoveAll();
    m_HalfEdges.RemoveAll();
    m_Faces.RemoveAll();
}

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::FlipAllFaces() {
    if (m_pDataStore)
        for (FaceHandle_t face : m_Faces.GetAllHandles()) m_pDataStore->OnFaceChanged(face);

    // Turning every half-edge around makes the opposite ones leave the vertices.
    for (VertexHandle_t v : m_Vertices.GetAllHandles()) m_Vertices[v].outgoing = GetIncomingHalfEdgeOfVertex(v);
    // Going by edges swaps each pair once. Going by half-edges would swap it back.
    for (HalfEdgeHandle_t h : GetAllEdges())
        std::swap(m_HalfEdges[h].vertex, m_HalfEdges[m_HalfEdges[h].opposite].vertex);

    // Cycles are reversed from any of their half-edges, and a second reversal would restore the
    // old order, so the finished ones are marked. Open borders are turned too, as all half-edges
    // are visited and not just those of faces.
    CUtlVector<bool> isTurned(m_HalfEdges.Count());
    for (int i = 0; i < m_HalfEdges.Count(); ++i) {
        if (isTurned[i]) continue;
        // The cycle is copied first, since the loop below overwrites the links that lead along it.
        const CUtlVector<HalfEdgeHandle_t> cycle = Cycle(m_HalfEdges.GetHandleByDataIndex(i)).ToVector();
        HalfEdgeHandle_t previous = cycle.back();
        for (HalfEdgeHandle_t h : cycle) {
            // Each half-edge now leads to the one before it: a, b, c becomes a to c, b to a, c to
            // b.
            m_HalfEdges[h].next = std::exchange(previous, h);
            isTurned[m_HalfEdges.GetElementDataIndex(h)] = true;
        }
    }
    ++m_nChangeCounter;
}

// --- Broken links, which may come from files ---

template <class V, class E, class F> bool CHalfEdgeMesh<V, E, F>::IsFaceValid(FaceHandle_t f) const {
    const HalfEdgeHandle_t first = m_Faces[f].firstHalfEdge;
    HalfEdgeHandle_t h = first;
    // The count limits the walk, as broken links may run into a circle that misses the first
    // half-edge.
    for (int i = 0; i < m_HalfEdges.Count(); ++i) {
        if (!m_HalfEdges.IsValid(h) || m_HalfEdges[h].face != f) return false;
        h = m_HalfEdges[h].next;
        if (h == first) return m_Faces.IsValid(f);
    }
    return false;
}

// Looks at the side of h only. RemoveInvalidComponents goes through all half-edges, and so gets to
// the opposite side as well.
template <class V, class E, class F> bool CHalfEdgeMesh<V, E, F>::IsEdgeValid(HalfEdgeHandle_t h) const {
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite, next = m_HalfEdges[h].next;
    const VertexHandle_t start = GetHalfEdgeStart(h), end = m_HalfEdges[h].vertex;
    if (!m_HalfEdges.IsValid(h) || !m_HalfEdges.IsValid(opposite) || m_HalfEdges[opposite].opposite != h) return false;
    if (start == end || !m_Vertices.IsValid(end)) return false;

    const FaceHandle_t face = m_HalfEdges[h].face;
    if (!face && !m_HalfEdges[opposite].face) return false;
    auto isInLoop = [&] {
        for (HalfEdgeHandle_t other : Loop(face))
            if (other == h) return true;
        return false;
    };
    // Naming a face is not enough; the loop of that face must also reach h.
    if (face && !isInLoop()) return false;
    // The next half-edge has to start where h ends and border the same face. Turning straight back
    // means that the edge ends inside the face, which is refused here.
    if (GetHalfEdgeStart(next) != end || m_HalfEdges[next].face != face || next == opposite) return false;
    return FindPrevHalfEdgeAroundVertex(end, next) == h && !FindParallelHalfEdge(h);
}

// For vertices that name a half-edge which begins elsewhere.
template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::FindOutgoingHalfEdges() {
    for (VertexHandle_t v : m_Vertices.GetAllHandles())
        if (GetHalfEdgeStart(m_Vertices[v].outgoing) != v) m_Vertices[v].outgoing = {};
    // The first half-edge found that starts at a vertex fills its gap. Vertices without any stay
    // null.
    for (HalfEdgeHandle_t h : m_HalfEdges.GetAllHandles()) {
        Vertex& start = m_Vertices[GetHalfEdgeStart(h)];
        if (!start.outgoing) start.outgoing = h;
    }
}

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::RemoveInvalidComponents() {
    // Two edges between the same vertices, with nothing in between, can become one.
    auto dissolve = [this](HalfEdgeHandle_t h, HalfEdgeHandle_t parallel) {
        if (!parallel) return false;
        // The opposite of one edge and the parallel half of the other run in a circle, so that
        // they can bound a face with two sides. It may lie on either side, so both are tried.
        return DissolveTwoEdgeFace(m_HalfEdges[h].opposite, parallel) ||
               DissolveTwoEdgeFace(h, m_HalfEdges[parallel].opposite);
    };
    // Removing something can make its neighbours invalid, hence the repeated passes. Only
    // successful removals count, so that an element that can't be removed doesn't keep the loop
    // going.
    for (bool hasChanged = true; hasChanged;) {
        hasChanged = false;
        FindOutgoingHalfEdges();
        for (FaceHandle_t face : m_Faces.GetAllHandles())
            if (!IsFaceValid(face)) hasChanged |= RemoveFace(face, true);
        for (HalfEdgeHandle_t h : m_HalfEdges.GetAllHandles()) {
            // Handles were collected before the loop, and an earlier removal may have taken this
            // one along.
            if (!m_HalfEdges.IsValid(h) || IsEdgeValid(h)) continue;
            hasChanged |= dissolve(h, FindParallelHalfEdge(h)) || RemoveEdge(GetEdgeOfHalfEdge(h), true);
        }
    }
}
