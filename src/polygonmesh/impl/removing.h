/*
 * Elements go in two stages: the links around them are closed, then the element is freed, and the
 * data store hears of it just before. Removal spreads: an edge inside or beside faces takes these
 * along, a face takes the edges that no other face holds, and, if asked for, an edge takes the
 * vertices it leaves alone. The functions call each other for this and rely on stale handles being
 * refused, so an element that went on the way is passed over. A vertex is cut out of its larger
 * faces where that works, so that they can stay.
 */
#pragma once
// Vertices, edges and faces leave a half-edge mesh.

#include "polygonmesh/halfedgemesh.h"

#include <array>

// --- What has been unlinked already ---

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::FreeVertex(VertexHandle_t v) {
    if (!m_Vertices.IsValid(v)) return;
    if (m_pDataStore) m_pDataStore->OnVertexRemoved(v);
    m_Vertices.RemoveElement(v);
    ++m_nChangeCounter;
}

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::FreeEdge(HalfEdgeHandle_t h) {
    if (!m_HalfEdges.IsValid(h)) return;
    if (m_pDataStore) m_pDataStore->OnEdgeRemoved(GetEdgeOfHalfEdge(h));
    // Read while h still exists, as both halves go together.
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
    m_HalfEdges.RemoveElement(h);
    m_HalfEdges.RemoveElement(opposite);
    ++m_nChangeCounter;
}

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::FreeFace(FaceHandle_t f) {
    if (!m_Faces.IsValid(f)) return;
    if (m_pDataStore) m_pDataStore->OnFaceRemoved(f);
    m_Faces.RemoveElement(f);
    ++m_nChangeCounter;
}

// --- Links ---

template <class V, class E, class F> bool CHalfEdgeMesh<V, E, F>::IsEdgeDangling(HalfEdgeHandle_t h) const {
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
    // At one end of the edge the loop turns straight back. An edge that stands alone meets both
    // conditions.
    return m_HalfEdges[h].next == opposite || m_HalfEdges[opposite].next == h;
}

// Leaves h out of the walk around the vertex where it begins.
template <class V, class E, class F>
void CHalfEdgeMesh<V, E, F>::DetachHalfEdgeFromVertex(HalfEdgeHandle_t h, bool removeIsolatedVertices) {
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
    const VertexHandle_t v = m_HalfEdges[opposite].vertex;
    if (!m_HalfEdges[h].vertex) return;
    const HalfEdgeHandle_t next = m_HalfEdges[opposite].next;
    // h is the only half-edge at v. The entry is cleared before RemoveVertex is called, which
    // would otherwise find h again and try to remove its edge.
    if (next == h) {
        m_Vertices[v].outgoing = {};
        if (removeIsolatedVertices) RemoveVertex(v, true);
        return;
    }
    const HalfEdgeHandle_t before = m_HalfEdges[GetPrevOutgoingHalfEdge(h)].opposite;
    m_HalfEdges[before].next = next;
    // h and opposite now form a walk of their own at this end, apart from the rest of the vertex.
    m_HalfEdges[opposite].next = h;
    m_Vertices[v].outgoing = next;
}

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::DetachFaceFromLoop(FaceHandle_t f) {
    for (HalfEdgeHandle_t h : Loop(f)) m_HalfEdges[h].face = {};
    m_Faces[f].firstHalfEdge = {};
}

// --- Edges and faces ---

template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::RemoveEdge(HalfEdgeHandle_t h, bool removeIsolatedVertices) {
    if (!m_HalfEdges.IsValid(h)) return false;
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
    const auto [face, otherFace] = GetFacesOfEdge(h);
    const bool isDangling = IsEdgeDangling(h);
    // The faces go first, and the edge with them as soon as neither side has one. The last call
    // then finds a stale handle, or an edge without faces, which the lower part unlinks.
    if ((m_Faces.IsValid(face) || m_Faces.IsValid(otherFace)) && !isDangling) {
        RemoveFace(face, removeIsolatedVertices);
        RemoveFace(otherFace, removeIsolatedVertices);
        RemoveEdge(h, removeIsolatedVertices); // mostly gone by now
        return true;
    }

    if (m_Faces.IsValid(face)) {
        // The edge ends inside this face, which stays unless there is nothing else to it.
        if (m_pDataStore) m_pDataStore->OnFaceChanged(face);
        HalfEdgeHandle_t survivor;
        for (HalfEdgeHandle_t other : Loop(face))
            if (other != h && other != opposite && !survivor) survivor = other;
        m_Faces[face].firstHalfEdge = survivor;
        if (!survivor) FreeFace(face);
    }
    DetachHalfEdgeFromVertex(h, removeIsolatedVertices);
    DetachHalfEdgeFromVertex(opposite, removeIsolatedVertices);
    FreeEdge(h);
    return true;
}

template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::RemoveFace(FaceHandle_t f, bool removeIsolatedVertices) {
    if (!m_Faces.IsValid(f)) return false;
    if (m_HalfEdges[m_Faces[f].firstHalfEdge].face == f) {
        // A copy of the loop, since RemoveEdge changes the links that the walk follows.
        for (HalfEdgeHandle_t h : Loop(f).ToVector()) {
            // Cleared before the edge is touched, or RemoveEdge would find this face again. Where
            // the loop runs along both sides of an edge, the first visit finds f itself as the
            // neighbour, and the second removes the edge.
            m_HalfEdges[h].face = {};
            const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
            const FaceHandle_t neighbour = m_HalfEdges[opposite].face;
            if (!neighbour) {
                RemoveEdge(opposite, removeIsolatedVertices);
            } else if (m_pDataStore) {
                m_pDataStore->OnFaceChanged(neighbour);
                m_pDataStore->RemoveFaceVertexData(h);
            }
        }
    }
    FreeFace(f);
    return true;
}

template <class V, class E, class F> void CHalfEdgeMesh<V, E, F>::RemoveDanglingEdgesOfFace(FaceHandle_t f) {
    // Each removal can bare the next tip, so the search starts afresh after it: two edges in a row
    // that end inside the face take two rounds.
    auto findTip = [&]() -> HalfEdgeHandle_t {
        for (HalfEdgeHandle_t h : Loop(f))
            if (m_HalfEdges[h].next == m_HalfEdges[h].opposite) return h;
        return {};
    };
    while (HalfEdgeHandle_t tip = findTip()) RemoveEdge(tip, true);
}

// --- Vertices ---

template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::RemoveVertex(VertexHandle_t v, bool removeIsolatedVertices) {
    if (!m_Vertices.IsValid(v)) return false;
    struct Corner {
        FaceHandle_t face;
        HalfEdgeHandle_t in, out;
    };
    CUtlVector<Corner> corners;
    // The half-edge that comes in before out is the opposite of the previous out in the walk; this
    // one starts the series.
    HalfEdgeHandle_t in = FindPrevHalfEdgeAroundVertex(v, m_Vertices[v].outgoing);
    for (HalfEdgeHandle_t out : Ring(v)) {
        if (m_HalfEdges[out].face) corners.push_back({m_HalfEdges[out].face, in, out});
        in = m_HalfEdges[out].opposite;
    }
    // Triangles go first. What they leave open around the vertex can then close the other faces.
    auto isTriangle = [this](const Corner& c) { return m_HalfEdges[m_HalfEdges[c.out].next].next == c.in; };
    for (const Corner& corner : corners)
        if (isTriangle(corner)) RemoveFace(corner.face, removeIsolatedVertices);
    // Faces that have gone by now are refused by both calls.
    for (const Corner& c : corners)
        if (!RemoveVertexFromFace(c.face, c.in, c.out, removeIsolatedVertices))
            RemoveFace(c.face, removeIsolatedVertices);
    // Edges without faces are left now, if any.
    for (HalfEdgeHandle_t h : Ring(v).ToVector()) RemoveEdge(h, removeIsolatedVertices);
    // Does nothing if the vertex already went with its last edge.
    FreeVertex(v);
    return true;
}

template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::RemoveVertexFromFace(FaceHandle_t f, HalfEdgeHandle_t in, HalfEdgeHandle_t out,
                                                  bool removeIsolatedVertices) {
    // The corner may have changed since it was noted. A triangle is refused, for without the
    // vertex only two corners would be left.
    if (!m_Faces.IsValid(f) || m_HalfEdges[in].face != f || m_HalfEdges[out].face != f || m_HalfEdges[in].next != out ||
        GetFaceVertexCount(f) < 4)
        return false;
    const VertexHandle_t a = GetHalfEdgeStart(in), b = m_HalfEdges[out].vertex;
    if (!m_Vertices.IsValid(a) || !m_Vertices.IsValid(b) || a == b) return false;

    const HalfEdgeHandle_t inOpposite = m_HalfEdges[in].opposite, outOpposite = m_HalfEdges[out].opposite;
    const HalfEdgeHandle_t before = GetPrevHalfEdge(in), after = m_HalfEdges[out].next;
    const HalfEdgeHandle_t afterOpposites = m_HalfEdges[inOpposite].next;
    const HalfEdgeHandle_t beforeOpposites = GetPrevHalfEdge(outOpposite);

    // An edge from a to b can only be taken when it closes a hole at the vertex.
    HalfEdgeHandle_t aToB = FindHalfEdgeBetweenVertices(a, b), bToA;
    const bool takesHole = bool(aToB);
    // The hole must run from the vertex to a, to b and back, as a removed triangle leaves it. Then
    // the open half-edge from a to b can replace in and out. Elsewhere that edge belongs to
    // another part of the mesh, and a second one between a and b is not made.
    if (takesHole && (m_HalfEdges[aToB].face || afterOpposites != aToB || m_HalfEdges[aToB].next != outOpposite))
        return false;
    if (!takesHole && !m_HalfEdges.HasRoomFor(2)) return false;

    if (m_pDataStore) m_pDataStore->OnFaceChanged(f);
    if (!takesHole) {
        AddEdgePair(aToB, bToA, out, inOpposite);
        if (m_pDataStore) m_pDataStore->RemoveFaceVertexData(bToA); // the open side; the edge's own data stay
        m_HalfEdges[aToB].vertex = b;
        m_HalfEdges[bToA].vertex = a;
    } else if (m_pDataStore) {
        m_pDataStore->CopyFaceVertexData(aToB, out);
    }
    m_Faces[f].firstHalfEdge = aToB;
    m_HalfEdges[in].face = m_HalfEdges[out].face = {};
    m_HalfEdges[aToB].face = f;
    for (HalfEdgeHandle_t h : {in, out}) {
        if (!m_HalfEdges[m_HalfEdges[h].opposite].face)
            RemoveEdge(h, removeIsolatedVertices); // joins what lay before and after it
        else if (m_pDataStore)
            m_pDataStore->RemoveFaceVertexData(h);
    }
    // For a hole the removals have done the linking: without in, before leads to aToB, and without
    // out, aToB leads to after. A new edge has to be linked here.
    if (!takesHole) {
        m_HalfEdges[aToB].next = after;
        m_HalfEdges[before].next = aToB;
        // The open side runs from b to a. It goes on with in where that stays as the border of a
        // neighbour, else with what followed its opposite. Out is treated likewise at the other
        // end.
        m_HalfEdges[bToA].next = m_HalfEdges.IsValid(in) ? in : afterOpposites;
        m_HalfEdges[m_HalfEdges.IsValid(out) ? out : beforeOpposites].next = bToA;
        m_Vertices[a].outgoing = aToB;
        m_Vertices[b].outgoing = bToA;
    }
    RemoveDanglingEdgesOfFace(f);
    return true;
}
