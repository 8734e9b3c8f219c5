/*
 * Vertices and edges are united by making a new one and handing it the links of the old ones. A
 * collapse moves the half-edges of both ends to a fresh vertex, takes the edge out of its loops
 * and then dissolves triangles that have shrunk to two edges. Vertices without an edge between
 * them are merged by a plan, which settles the way and most refusals without changing the mesh,
 * and which also answers whether a merge is possible. Once two vertices have become one their old
 * handles are stale, so callers go on with the handle that is returned.
 */
#pragma once
// Edges collapse, and vertices, edges and faces become one.

#include "polygonmesh/halfedgemesh.h"

#include <algorithm>
#include <memory_resource>
#include <vector>

// --- Edges ---

template <class V, class E, class F> bool CHalfEdgeMesh<V, E, F>::CanCollapseEdge(HalfEdgeHandle_t h) const {
    if (!m_HalfEdges.IsValid(h)) return false;
    // Triangles beside the edge become edges. Any other way from one end to the other over a single vertex would leave
    // two edges between the same vertices.
    auto isBesideTriangle = [this](HalfEdgeHandle_t side, HalfEdgeHandle_t first, HalfEdgeHandle_t second) {
        // True for a loop of three. Its face is not asked for, so an open hole of three edges
        // counts as well.
        const HalfEdgeHandle_t next = m_HalfEdges[side].next;
        return first == next && second == m_HalfEdges[next].next && m_HalfEdges[second].next == side;
    };
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
    const auto [start, end] = GetEdgeVertices(h);
    std::byte buffer[512]; // enough for most vertices
    std::pmr::monotonic_buffer_resource memory(buffer, sizeof buffer);
    std::pmr::vector<std::pair<VertexHandle_t, HalfEdgeHandle_t>> aroundEnd(&memory);
    aroundEnd.reserve(24);
    for (HalfEdgeHandle_t outgoing : Ring(end)) aroundEnd.emplace_back(m_HalfEdges[outgoing].vertex, outgoing);
    for (HalfEdgeHandle_t first : Ring(start)) {
        const auto common =
            std::ranges::find(aroundEnd, m_HalfEdges[first].vertex, &decltype(aroundEnd)::value_type::first);
        if (common == aroundEnd.end()) continue;
        const HalfEdgeHandle_t second = m_HalfEdges[common->second].opposite;
        // first runs from start to the common neighbour and second from there to end. With
        // opposite they close a loop; on the side of h the triangle runs the other way, hence the
        // opposites. A common neighbour outside both triangles forbids the collapse, as on a tube
        // that is three edges around.
        if (!isBesideTriangle(opposite, first, second) &&
            !isBesideTriangle(h, m_HalfEdges[second].opposite, m_HalfEdges[first].opposite))
            return false;
    }
    return true;
}

// All half-edges that touch one vertex touch the other. The first one still names its half-edges after that.
template <class V, class E, class F>
void CHalfEdgeMesh<V, E, F>::MoveIncomingHalfEdges(VertexHandle_t from, VertexHandle_t to) {
    if (m_pDataStore)
        for (FaceHandle_t face : GetFacesConnectedToVertex(from)) m_pDataStore->OnFaceChanged(face);
    for (HalfEdgeHandle_t h : Ring(from)) {
        // Only the vertex entries change. The next links still form a separate walk around each
        // old vertex, and the caller has to join them into one.
        m_HalfEdges[m_HalfEdges[h].opposite].vertex = to;
        m_Vertices[to].outgoing = h;
    }
}

template <class V, class E, class F>
VertexHandle_t CHalfEdgeMesh<V, E, F>::CollapseEdge(HalfEdgeHandle_t h, CUtlVector<CollapsedHalfEdgePair_t>* replaced) {
    if (!CanCollapseEdge(h)) return {};
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite;
    const std::array sides{h, opposite};
    const std::array ends{GetHalfEdgeStart(h), m_HalfEdges[h].vertex};
    std::array<FaceHandle_t, 2> faces;
    std::array<std::array<HalfEdgeHandle_t, 2>, 2> triangles; // their other half-edges
    // Noted while the loops are whole, since the length of a loop changes with the collapse. Where
    // there is no triangle the handles stay invalid, and DissolveTwoEdgeFace refuses them below.
    for (int i : {0, 1}) {
        faces[i] = m_HalfEdges[sides[i]].face;
        const HalfEdgeHandle_t first = m_HalfEdges[sides[i]].next, second = m_HalfEdges[first].next;
        if (m_HalfEdges[second].next == sides[i]) triangles[i] = {first, second};
    }

    const VertexHandle_t merged = AddVertex();
    if (!merged) return {};
    for (VertexHandle_t end : ends) MoveIncomingHalfEdges(end, merged);

    // What follows each half-edge once the edge is gone; nothing when it was all there is. An edge that ends inside a
    // face leads into its own other side.
    auto follow = [&](HalfEdgeHandle_t side) {
        // Two steps are enough to pass both half-edges. If h leads into opposite and that leads to
        // x, the result for h is x; if they lead only into each other, there is none.
        for (int i = 0; i < 2 && (side == h || side == opposite); ++i) side = m_HalfEdges[side].next;
        return side == h || side == opposite ? HalfEdgeHandle_t{} : side;
    };
    const std::array before{GetPrevHalfEdge(h), GetPrevHalfEdge(opposite)};
    const std::array after{follow(h), follow(opposite)};
    for (int i : {0, 1}) {
        m_HalfEdges[before[i]].next = after[i]; // also for the edge's own half-edges, which go
        if (!after[i])
            FreeFace(faces[i]);
        else if (m_Faces.IsValid(faces[i]))
            m_Faces[faces[i]].firstHalfEdge = after[i];
    }
    // MoveIncomingHalfEdges may have left h or opposite here, which are about to go. Without a
    // successor on either side the merged vertex stands alone.
    m_Vertices[merged].outgoing = after[0] ? after[0] : after[1];
    // Freed, not removed: RemoveVertex would take along the half-edges that now belong to the
    // merged vertex.
    for (VertexHandle_t end : ends) FreeVertex(end);
    FreeEdge(h);

    for (const auto& [first, second] : triangles) {
        HalfEdgeHandle_t edge;
        if (DissolveTwoEdgeFace(first, second, &edge) && replaced) {
            // edge is invalid here if the face was dissolved but the edge in its place had to go
            // too.
            replaced->push_back({first, edge});
            replaced->push_back({second, edge});
        }
    }
    for (FaceHandle_t face : faces) RemoveDanglingEdgesOfFace(face);
    // The clean-up may have removed the merged vertex along with its last edge.
    return m_Vertices.IsValid(merged) ? merged : VertexHandle_t{};
}

template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::DissolveTwoEdgeFace(HalfEdgeHandle_t h1, HalfEdgeHandle_t h2, HalfEdgeHandle_t* edgeOut) {
    if (edgeOut) *edgeOut = {};
    if (!m_HalfEdges.IsValid(h1) || m_HalfEdges[h1].next != h2 || m_HalfEdges[h2].next != h1 ||
        m_HalfEdges[h1].face != m_HalfEdges[h2].face)
        return false;
    const HalfEdgeHandle_t outer1 = m_HalfEdges[h1].opposite, outer2 = m_HalfEdges[h2].opposite;
    // If outer1 is h2, the two are sides of one edge and there is nothing to unite. Room is needed
    // for a new pair because the old edges are freed only afterwards.
    if (outer1 == h2 || m_HalfEdges[outer1].vertex != m_HalfEdges[h2].vertex ||
        m_HalfEdges[outer2].vertex != m_HalfEdges[h1].vertex || !m_HalfEdges.HasRoomFor(2))
        return false;

    const FaceHandle_t face = m_HalfEdges[h1].face;
    DetachFaceFromLoop(face);
    FreeFace(face);
    const std::array outers{outer1, outer2}, before{GetPrevHalfEdge(outer1), GetPrevHalfEdge(outer2)};
    std::array<HalfEdgeHandle_t, 2> edge;
    AddEdgePair(edge[0], edge[1], outer1, outer2);
    // The outer half-edges may lead to each other.
    auto replace = [&](HalfEdgeHandle_t h) { return h == outer1 ? edge[0] : h == outer2 ? edge[1] : h; };
    for (int i : {0, 1}) {
        const HalfEdge old = m_HalfEdges[outers[i]];
        m_HalfEdges[edge[i]].vertex = old.vertex;
        m_HalfEdges[edge[i]].next = replace(old.next);
        m_HalfEdges[edge[i]].face = old.face;
        m_HalfEdges[replace(before[i])].next = edge[i];
        // edge[1 - i] is the other side of edge[i] and so begins where the old half-edge ended.
        // The entry may have named a half-edge that is about to go.
        m_Vertices[old.vertex].outgoing = edge[1 - i];
        if (m_Faces[old.face].firstHalfEdge == outers[i]) m_Faces[old.face].firstHalfEdge = edge[i];
    }
    FreeEdge(h1);
    FreeEdge(h2);
    const FaceHandle_t outerFace = GetFaceOfEdge(edge[0]);
    // An edge without a face, or one that ends inside a face, is not kept. edgeOut then stays
    // invalid although the result is true.
    if (!outerFace || IsEdgeDangling(edge[0])) {
        RemoveEdge(edge[0], true);
        RemoveDanglingEdgesOfFace(outerFace); // which may be all that is left of it
    } else if (edgeOut) {
        *edgeOut = edge[0];
    }
    return true;
}

// --- Faces ---

template <class V, class E, class F> VertexHandle_t CHalfEdgeMesh<V, E, F>::CollapseFace(FaceHandle_t f) {
    CUtlVector<VertexHandle_t> vertices;
    for (HalfEdgeHandle_t h : Loop(f)) vertices.push_back(m_HalfEdges[h].vertex);
    if (vertices.Count() < 2) return {};
    VertexHandle_t survivor = vertices[0], merged;
    for (VertexHandle_t vertex : vertices) {
        // A vertex without an edge to the survivor is passed over. In a square 0 1 2 3 the
        // survivor takes in 1, then 2, then 3, if each collapse is allowed, and has a new handle
        // after each.
        const HalfEdgeHandle_t edge = FindHalfEdgeBetweenVertices(survivor, vertex);
        if (!edge) continue;
        const VertexHandle_t next = CollapseEdge(edge);
        // What has been merged so far stays, and its handle is returned.
        if (!next) break;
        survivor = merged = next;
    }
    return m_Vertices.IsValid(merged) ? merged : VertexHandle_t{};
}

// --- Vertices ---

template <class V, class E, class F>
typename CHalfEdgeMesh<V, E, F>::VertexMerge CHalfEdgeMesh<V, E, F>::PlanVertexMerge(VertexHandle_t a, VertexHandle_t b,
                                                                                     HalfEdgeHandle_t boundaryA,
                                                                                     HalfEdgeHandle_t boundaryB) const {
    // An early return hands this back with its kind unchanged, which means that the merge is
    // impossible.
    VertexMerge plan;
    if (!m_Vertices.IsValid(a) || !m_Vertices.IsValid(b)) return plan;
    if (a == b) {
        plan.kind = VertexMerge::SameVertex;
        return plan;
    }
    if (!m_Vertices.HasRoomFor(1)) return plan;
    plan.edge = FindHalfEdgeBetweenVertices(a, b);
    if (plan.edge) {
        if (CanCollapseEdge(plan.edge)) plan.kind = VertexMerge::Collapse;
        return plan;
    }

    // A gap is chosen for the caller only if the vertex has exactly one. With none or several, the
    // caller has to name it.
    auto findGap = [this](VertexHandle_t v) {
        return CountOpenOutgoingHalfEdges(v) == 1 ? FindOpenOutgoingHalfEdgeOfVertex(v) : HalfEdgeHandle_t{};
    };
    if (!boundaryA) boundaryA = findGap(a);
    if (!boundaryB) boundaryB = findGap(b);
    for (auto [v, boundary] : {std::pair(a, boundaryA), std::pair(b, boundaryB)})
        if (GetHalfEdgeStart(boundary) != v || m_HalfEdges[boundary].face) return plan;

    // The vertices lie two steps apart on one boundary: a triangle over the notch between them gives them an edge. It
    // can be collapsed when the corner of the notch is their only common neighbour, or when the way back along the
    // boundary is as short, as in the last place of a seam: then the hole of three edges closes with the collapse.
    for (auto [from, to, boundary] : {std::tuple(a, b, boundaryA), std::tuple(b, a, boundaryB)}) {
        const VertexHandle_t corner = m_HalfEdges[boundary].vertex;
        const HalfEdgeHandle_t second = FindHalfEdgeBetweenVertices(corner, to);
        if (!second) continue;
        if (m_HalfEdges[second].face || m_HalfEdges[boundary].next != second) return plan;
        // If the hole has four edges, third and fourth lead back to boundary, and the vertex
        // between them is the second common neighbour that is allowed. For a longer hole
        // otherCorner stays invalid.
        const HalfEdgeHandle_t third = m_HalfEdges[second].next, fourth = m_HalfEdges[third].next;
        const VertexHandle_t otherCorner =
            m_HalfEdges[fourth].next == boundary ? m_HalfEdges[third].vertex : VertexHandle_t{};
        for (HalfEdgeHandle_t h : Ring(from)) {
            const VertexHandle_t neighbour = m_HalfEdges[h].vertex;
            // Such a neighbour would make CanCollapseEdge refuse when the triangle has already
            // been added.
            if (neighbour != corner && neighbour != otherCorner && FindHalfEdgeBetweenVertices(neighbour, to))
                return plan;
        }
        plan.kind = VertexMerge::FillNotch;
        plan.triangle = {from, corner, to};
        return plan;
    }

    const FaceHandle_t faceA = m_HalfEdges[m_HalfEdges[boundaryA].opposite].face;
    const FaceHandle_t faceB = m_HalfEdges[m_HalfEdges[boundaryB].opposite].face;
    // A common neighbour would end up with two edges to the merged vertex, and a face beside both
    // gaps would meet that vertex twice.
    if (faceA == faceB || HaveCommonNeighbour(a, b)) return plan;
    plan.kind = VertexMerge::JoinBoundaries;
    plan.boundaryA = boundaryA;
    plan.boundaryB = boundaryB;
    return plan;
}

template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::CanMergeVertices(VertexHandle_t a, VertexHandle_t b, HalfEdgeHandle_t boundaryA,
                                              HalfEdgeHandle_t boundaryB) const {
    return PlanVertexMerge(a, b, boundaryA, boundaryB).kind != VertexMerge::Impossible;
}

template <class V, class E, class F>
VertexHandle_t CHalfEdgeMesh<V, E, F>::MergeVertices(VertexHandle_t a, VertexHandle_t b, HalfEdgeHandle_t boundaryA,
                                                     HalfEdgeHandle_t boundaryB) {
    const VertexMerge plan = PlanVertexMerge(a, b, boundaryA, boundaryB);
    switch (plan.kind) {
    case VertexMerge::Impossible: return {};
    case VertexMerge::SameVertex: return a;
    case VertexMerge::Collapse: return CollapseEdge(plan.edge);
    case VertexMerge::FillNotch:
        return AddFace(plan.triangle) ? CollapseEdge(FindHalfEdgeBetweenVertices(a, b)) : VertexHandle_t{};
    case VertexMerge::JoinBoundaries: break;
    }

    const HalfEdgeHandle_t beforeA = GetPrevHalfEdge(plan.boundaryA), beforeB = GetPrevHalfEdge(plan.boundaryB);
    const VertexHandle_t merged = AddVertex();
    if (!merged) return {};
    for (VertexHandle_t old : {a, b}) {
        MoveIncomingHalfEdges(old, merged);
        m_Vertices[old].outgoing = {};
        FreeVertex(old);
    }
    // Until now each fan was a walk of its own. With beforeA leading to boundaryB and beforeB to
    // boundaryA, one walk goes through both, with an open gap on either side between them.
    std::swap(m_HalfEdges[beforeA].next, m_HalfEdges[beforeB].next);
    return merged;
}
