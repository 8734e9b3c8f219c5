/*
 * New elements come in bare and are linked afterwards. Each is taken from its list, the data store
 * hears of it, and the change counter grows. A new edge is a pair of half-edges that know only
 * each other; the splits and faces give it vertices and successors. Validity and room are tested
 * before the first change, so a refusal leaves the mesh as it was. A face reuses the edges that
 * exist, makes the others and links its loop into the open boundary; a loop that runs both ways
 * along a new edge is built in pieces.
 */
#pragma once
// Vertices, edges and faces come into a half-edge mesh, also when others are split.

#include "polygonmesh/halfedgemesh.h"

#include <memory_resource>

template <class V, class E, class F> VertexHandle_t CHalfEdgeMesh<V, E, F>::AddVertex(VertexHandle_t source) {
    const VertexHandle_t v = m_Vertices.AddElement();
    if (!v) return {};
    if (m_pDataStore) m_pDataStore->OnVertexAdded(v, source);
    ++m_nChangeCounter;
    return v;
}

template <class V, class E, class F> bool CHalfEdgeMesh<V, E, F>::AddVertices(int count) {
    const int first = m_Vertices.Count();
    if (count < 0 || !m_Vertices.AddElements(count)) return false;
    if (m_pDataStore)
        for (int i = first; i < first + count; ++i) m_pDataStore->OnVertexAdded(m_Vertices.GetHandleByDataIndex(i), {});
    ++m_nChangeCounter;
    return true;
}

// The pair leads into itself and has no vertices: the caller puts it in its place.
template <class V, class E, class F>
bool CHalfEdgeMesh<V, E, F>::AddEdgePair(HalfEdgeHandle_t& a, HalfEdgeHandle_t& b, HalfEdgeHandle_t sourceA,
                                         HalfEdgeHandle_t sourceB) {
    a = b = {};
    // Room for both is asked at once, so that half an edge cannot come into being. The handles are
    // already cleared, and a refusal leaves both invalid.
    if (!m_HalfEdges.HasRoomFor(2)) return false;
    a = m_HalfEdges.AddElement();
    b = m_HalfEdges.AddElement();
    m_HalfEdges[a].opposite = m_HalfEdges[a].next = b;
    m_HalfEdges[b].opposite = m_HalfEdges[b].next = a;
    if (m_pDataStore) m_pDataStore->OnEdgeAdded(a, b, sourceA, sourceB);
    ++m_nChangeCounter;
    return true;
}

// The face has no first half-edge yet. The caller sets that, and the face entry of the half-edges
// in the loop.
template <class V, class E, class F> FaceHandle_t CHalfEdgeMesh<V, E, F>::CreateFace(FaceHandle_t source) {
    const FaceHandle_t f = m_Faces.AddElement();
    if (!f) return {};
    if (m_pDataStore) m_pDataStore->OnFaceAdded(f, source);
    ++m_nChangeCounter;
    return f;
}

template <class V, class E, class F> VertexHandle_t CHalfEdgeMesh<V, E, F>::SplitEdge(HalfEdgeHandle_t h) {
    // Room for the edge and the vertex is tested here, since neither call below is checked for
    // failure.
    if (!m_HalfEdges.IsValid(h) || !m_HalfEdges.HasRoomFor(2) || !m_Vertices.HasRoomFor(1)) return {};
    // Read before anything is linked anew: beforeOpposite is found through the old links and must
    // later lead into fromEnd instead of opposite.
    const HalfEdgeHandle_t opposite = m_HalfEdges[h].opposite, beforeOpposite = GetPrevHalfEdge(opposite);
    const VertexHandle_t end = m_HalfEdges[h].vertex;
    if (m_pDataStore) {
        m_pDataStore->OnFaceChanged(m_HalfEdges[h].face);
        m_pDataStore->OnFaceChanged(m_HalfEdges[opposite].face);
    }
    HalfEdgeHandle_t toEnd, fromEnd;
    // With h from S to E and the new vertex M, h becomes S to M, toEnd runs from M to E, fromEnd
    // from E to M, and opposite from M to S. So h and opposite keep the half at S, and each new
    // half-edge has the old one on its own side as source.
    AddEdgePair(toEnd, fromEnd, h, opposite);
    const VertexHandle_t middle = AddVertex();

    m_HalfEdges[toEnd].vertex = end;
    m_HalfEdges[toEnd].face = m_HalfEdges[h].face;
    m_HalfEdges[fromEnd].vertex = middle;
    m_HalfEdges[fromEnd].face = m_HalfEdges[opposite].face;
    m_HalfEdges[fromEnd].next = opposite;
    if (beforeOpposite != h) { // else the edge ends inside a face, and the new pair leads into itself there
        m_HalfEdges[toEnd].next = m_HalfEdges[h].next;
        m_HalfEdges[beforeOpposite].next = fromEnd;
    }
    m_HalfEdges[h].vertex = middle;
    m_HalfEdges[h].next = toEnd;
    m_Vertices[middle].outgoing = toEnd;
    // The vertex may have named opposite, which now begins in the middle. The start needs no such
    // care, as h still begins there.
    m_Vertices[end].outgoing = fromEnd;
    return middle;
}

template <class V, class E, class F>
HalfEdgeHandle_t CHalfEdgeMesh<V, E, F>::SplitFace(HalfEdgeHandle_t h1, HalfEdgeHandle_t h2) {
    const FaceHandle_t face = m_HalfEdges[h1].face;
    const VertexHandle_t a = m_HalfEdges[h1].vertex, b = m_HalfEdges[h2].vertex;
    // An edge that already joins the two vertices would get a double. This also rules out
    // neighbouring corners.
    if (!m_Faces.IsValid(face) || m_HalfEdges[h2].face != face || a == b || FindHalfEdgeBetweenVertices(a, b) ||
        !m_Faces.HasRoomFor(1))
        return {};
    HalfEdgeHandle_t toB, toA;
    if (!AddEdgePair(toB, toA, h2, h1)) return {};
    if (m_pDataStore) m_pDataStore->OnFaceChanged(face);

    m_HalfEdges[toB].vertex = b;
    m_HalfEdges[toA].vertex = a;
    // In a square with the corners 0 to 3, let h1 end at 0 and h2 at 2. Then toB runs from 0 to 2
    // and goes on to 3, and toA runs from 2 to 0 and goes on to 1: the old face keeps 0, 2, 3 and
    // the new one gets 2, 0, 1.
    m_HalfEdges[toB].next = std::exchange(m_HalfEdges[h2].next, toA);
    m_HalfEdges[toA].next = std::exchange(m_HalfEdges[h1].next, toB);
    m_HalfEdges[toB].face = face;
    // The old first half-edge may have passed to the new face.
    m_Faces[face].firstHalfEdge = toB;

    const FaceHandle_t newFace = CreateFace(face);
    m_Faces[newFace].firstHalfEdge = toA;
    for (HalfEdgeHandle_t h : Cycle(toA)) m_HalfEdges[h].face = newFace;
    return GetEdgeOfHalfEdge(toB);
}

// --- Faces ----------------------------------------------------------------------------------------------

// The half-edges along the vertices, as far as they exist. False, with the reason, when no face can lie there.
template <class Mesh>
bool FindRingForFace(const Mesh& mesh, std::span<const VertexHandle_t> vertices, bool comesBack,
                     std::span<HalfEdgeHandle_t> ring, PolygonMeshAddFaceResult_t& result) {
    auto refuse = [&result](AddFaceResult code,
                            VertexHandle_t vertex = {},
                            HalfEdgeHandle_t edge = {},
                            HalfEdgeHandle_t secondEdge = {}) {
        result = {code, {}, vertex, edge, secondEdge};
        return false;
    };
    const int count = int(vertices.size());
    auto vertex = [&](int i) { return vertices[i % count]; };
    // ring[i] runs from vertex i to vertex i + 1, the last one back to vertex 0. It stays invalid
    // where the edge has to be made.
    for (int i = 0; i < count; ++i) ring[i] = mesh.FindHalfEdgeBetweenVertices(vertex(i), vertex(i + 1));
    for (int i = 0; i < count; ++i) {
        const VertexHandle_t end = vertex(i + 1);
        const HalfEdgeHandle_t next = ring[(i + 1) % count];
        if (ring[i]) {
            if (mesh.m_HalfEdges[ring[i]].face)
                return refuse(AddFaceResult::EdgeIsTaken, {}, mesh.GetEdgeOfHalfEdge(ring[i]));
        } else if (mesh.m_HalfEdges.IsValid(mesh.m_Vertices[end].outgoing) && (!next || mesh.m_HalfEdges[next].face)) {
            // No edge tells which gap between the vertex's faces to take: there must be exactly one.
            const int gaps = mesh.CountOpenOutgoingHalfEdges(end);
            if (gaps == 0) return refuse(AddFaceResult::VertexIsClosed, end);
            // If the next edge exists but is taken, the case is left to the test of that edge,
            // which gives the more exact reason.
            if (gaps > 1 && !next) return refuse(AddFaceResult::VertexIsAmbiguous, {}, mesh.GetEdgeOfVertex(end));
        }
    }
    for (int i = 0; i < count; ++i) {
        const HalfEdgeHandle_t next = ring[(i + 1) % count];
        // Two existing edges must already follow each other on the open boundary. Otherwise
        // something else hangs between them at the vertex, and linking the loop does not move
        // that.
        if (ring[i] && next && mesh.m_HalfEdges[ring[i]].next != next)
            return refuse(
                AddFaceResult::EdgesAreSeparated, {}, mesh.GetEdgeOfHalfEdge(ring[i]), mesh.GetEdgeOfHalfEdge(next));
    }

    // Where the loop comes by again, only the edges that are there can tell which corner lies beside which.
    for (int i = 0; i < count && comesBack; ++i) {
        if (std::ranges::count(vertices, vertex(i + 1)) == 1) continue;
        if (!ring[i] || !ring[(i + 1) % count])
            return refuse(AddFaceResult::VertexIsAmbiguous, {}, mesh.GetEdgeOfVertex(vertex(i + 1)));
        if (std::ranges::count(ring, ring[i]) > 1)
            return refuse(AddFaceResult::EdgeIsTaken, {}, mesh.GetEdgeOfHalfEdge(ring[i]));
    }
    return true;
}

// An edge that nothing has yet, and that the loop of a new face goes along and, after `length` vertices, comes back on.
struct FaceBridge {
    int end = 0;    // the number of the vertex that it leads to
    int length = 0; // 0: there is none
};
// Of several the one that comes back soonest.
template <class Mesh> FaceBridge FindFaceBridge(const Mesh& mesh, std::span<const VertexHandle_t> vertices) {
    const int count = int(vertices.size());
    auto vertex = [&](int i) { return vertices[i % count]; };
    // Lengths are tried in rising order, so the first match is the shortest way back.
    for (int length = 1; length + 2 < count; ++length)
        for (int i = 0; i < count; ++i)
            if (vertex(i) == vertex(i + length + 1) && vertex(i + 1) == vertex(i + length) &&
                !mesh.FindHalfEdgeBetweenVertices(vertex(i), vertex(i + 1)) &&
                (length > 1 || !mesh.m_Vertices[vertex(i + 1)].outgoing))
                return {(i + 1) % count, length};
    return {};
}

template <class V, class E, class F>
FaceHandle_t CHalfEdgeMesh<V, E, F>::AddFace(std::span<const VertexHandle_t> vertices,
                                             PolygonMeshAddFaceResult_t* resultOut) {
    PolygonMeshAddFaceResult_t scratch;
    PolygonMeshAddFaceResult_t& result = resultOut ? *resultOut : scratch;
    // Also the answer when a handle is stale or two neighbours in the loop are equal, the last and
    // the first included.
    result = {AddFaceResult::TooFewVertices, {}, {}, {}, {}};
    const int count = int(vertices.size());
    if (count < 3) return {};
    for (int i = 0; i < count; ++i)
        if (!m_Vertices.IsValid(vertices[i]) || vertices[i] == vertices[(i + 1) % count]) return {};

    std::byte buffer[256]; // few faces need more memory
    std::pmr::monotonic_buffer_resource memory(buffer, sizeof(buffer));
    bool comesBack = false;
    if (count <= 8) { // quicker in pairs
        for (int i = 0; i < count; ++i)
            for (int k = i + 1; k < count; ++k) comesBack |= vertices[i] == vertices[k];
    } else {
        std::pmr::vector<VertexHandle_t> sorted(vertices.begin(), vertices.end(), &memory);
        std::ranges::sort(sorted, {}, &VertexHandle_t::id);
        comesBack = std::ranges::adjacent_find(sorted) != sorted.end();
    }
    // Looked for before the ring is, since FindRingForFace refuses a repeated vertex where an edge
    // is missing.
    if (comesBack)
        if (const FaceBridge bridge = FindFaceBridge(*this, vertices); bridge.length > 0)
            return AddFaceWithDeadEnd(vertices, bridge.end, result);

    std::pmr::vector<HalfEdgeHandle_t> ring(count, &memory);
    if (!FindRingForFace(*this, vertices, comesBack, ring, result)) return {};
    // Room is asked for as if all edges were new; 64 bits keep the doubling from overflowing.
    if (!m_Faces.HasRoomFor(1) || !m_HalfEdges.HasRoomFor(2 * int64_t(count))) {
        result = {AddFaceResult::TooManyElements, {}, {}, {}, {}};
        return {};
    }
    if (m_pDataStore)
        for (HalfEdgeHandle_t h : ring)
            if (h) m_pDataStore->CopyFaceVertexDataAcrossEdge(h);
    const FaceHandle_t face = CreateFace({});
    for (int i = 0; i < count; ++i) {
        if (ring[i]) continue;
        HalfEdgeHandle_t back;
        AddEdgePair(ring[i], back, {}, {});
        m_HalfEdges[ring[i]].vertex = vertices[(i + 1) % count];
        m_HalfEdges[back].vertex = vertices[i];
    }
    SetFaceLoop(face, ring);
    result = {AddFaceResult::Success, face, {}, {}, {}};
    return face;
}

// The edge to the vertex with the number `tip` has the new face on both sides: it ends inside, or leads to the rim of a
// hole. The face is made without them first, and the rim as a face of its own, which then becomes part of the other.
template <class V, class E, class F>
FaceHandle_t CHalfEdgeMesh<V, E, F>::AddFaceWithDeadEnd(std::span<const VertexHandle_t> vertices, int tip,
                                                        PolygonMeshAddFaceResult_t& result) {
    // The mesh is as it was when AddFace searched, so the search gives the same edge again. For
    // the loop A C B R S T R B, with the tip at number 3 and length 4, the rim is R, S, T and the
    // others are A, C, B.
    const int count = int(vertices.size()), length = FindFaceBridge(*this, vertices).length;
    CUtlVector<VertexHandle_t> rim, others; // the others up to the one that the edge begins at
    for (int i = 0; i + 1 < length; ++i) rim.push_back(vertices[(tip + i) % count]);
    for (int i = length + 1; i < count; ++i) others.push_back(vertices[(tip + i) % count]);

    std::vector<HalfEdgeHandle_t> ring(rim.size());
    const auto isOther = [&](VertexHandle_t v) { return others.HasElement(v); };
    if (isOther(vertices[tip]) || std::ranges::any_of(rim, isOther) || rim.Count() == 2) {
        result = {AddFaceResult::VertexIsAmbiguous, {}, {}, GetEdgeOfVertex(vertices[tip]), {}};
        return {};
    }
    // The rim is tested before the outer face is made, because nothing below takes that face back.
    if (!rim.IsEmpty() && !FindRingForFace(*this, rim, true, ring, result)) return {};
    if (!m_HalfEdges.HasRoomFor(2 * int64_t(count)) || !m_Faces.HasRoomFor(2)) {
        result = {AddFaceResult::TooManyElements, {}, {}, {}, {}};
        return {};
    }
    const FaceHandle_t face = AddFace(others, &result);
    if (!face) return {};

    // The first half-edge ends at others[0], so it begins at others.back(), where the new edge has
    // to go in.
    const HalfEdgeHandle_t after = m_Faces[face].firstHalfEdge, before = GetPrevHalfEdge(after);
    HalfEdgeHandle_t there, back;
    AddEdgePair(there, back, {}, {});
    m_HalfEdges[there].vertex = vertices[tip];
    m_HalfEdges[back].vertex = others.back();
    m_HalfEdges[there].face = m_HalfEdges[back].face = face;
    if (rim.IsEmpty()) {
        m_Vertices[vertices[tip]].outgoing = back;
    } else {
        const FaceHandle_t inner = AddFace(rim);
        const HalfEdgeHandle_t last = m_Faces[inner].firstHalfEdge; // ends at the tip
        for (HalfEdgeHandle_t h : Cycle(last)) m_HalfEdges[h].face = face;
        m_HalfEdges[there].next = std::exchange(m_HalfEdges[last].next, back);
        FreeFace(inner);
    }
    m_HalfEdges[before].next = there;
    m_HalfEdges[back].next = after;

    // The half-edge called there ends at vertex number tip; count - tip steps further one ends at
    // vertex 0, as SetFaceLoop has it. With tip 3 of 8 these are five steps, to the numbers 4, 5,
    // 6, 7 and 0.
    HalfEdgeHandle_t first = there;
    for (int i = tip; i < count; ++i) first = m_HalfEdges[first].next;
    m_Faces[face].firstHalfEdge = first;
    return face;
}

// Links the ring into the open boundary at each of its vertices. Half-edge i ends where half-edge i + 1 begins.
template <class V, class E, class F>
void CHalfEdgeMesh<V, E, F>::SetFaceLoop(FaceHandle_t f, std::span<const HalfEdgeHandle_t> ring) {
    auto isOpen = [this](HalfEdgeHandle_t h) { return !m_HalfEdges[h].face; };
    HalfEdgeHandle_t in = ring.back();
    for (HalfEdgeHandle_t out : ring) {
        const VertexHandle_t v = m_HalfEdges[in].vertex;
        const HalfEdgeHandle_t inOpposite = m_HalfEdges[in].opposite, outOpposite = m_HalfEdges[out].opposite;
        m_HalfEdges[in].face = f;
        if (isOpen(inOpposite)) {
            const HalfEdgeHandle_t before =
                isOpen(outOpposite) ? FindOpenIncomingHalfEdgeOfVertex(v) : FindPrevHalfEdgeAroundVertex(v, out);
            // The edge is put in behind an open half-edge that comes in here: that one now leads
            // to inOpposite, and in takes over what followed it. If out already has a face beside
            // it, the half-edge before out is used, so that the right gap is taken.
            if (before) m_HalfEdges[in].next = std::exchange(m_HalfEdges[before].next, inOpposite);
        }
        if (!m_HalfEdges.IsValid(m_Vertices[v].outgoing)) m_Vertices[v].outgoing = out;
        // On the outside, outOpposite goes on to what in led to, while in turns into the face.
        if (isOpen(outOpposite)) m_HalfEdges[outOpposite].next = std::exchange(m_HalfEdges[in].next, out);
        in = out;
    }
    // Ends at vertex 0, so a walk from here meets the vertices in the order given.
    // AddFaceWithDeadEnd counts on this.
    m_Faces[f].firstHalfEdge = ring.back();
}
