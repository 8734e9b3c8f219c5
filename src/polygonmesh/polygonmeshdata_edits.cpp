/*
 * Builds, cuts, removes and merges faces while keeping three kinds of links in step: the loop of
 * corners around a face, the list of corners at each vertex, and the edge that each corner runs
 * along. Edges are found through the corners at their ends, so corners have to be linked before
 * their edges are looked up, and the edges of something about to go are collected beforehand. The
 * larger edits are made of the smaller ones: MergeVertices may cut faces, then MergeVertexInto
 * blends data, moves corners and leaves the remaining ones to RemoveVertex.
 */
#include "polygonmesh/polygonmeshdata.h"

// --- Adding ---

CUtlVector<VertexHandle_t> CPolygonMeshData::AddVertices(int count) {
    // New records go to the end of the table, so the old count is the position of the first new
    // vertex.
    int first = m_Vertices.Count();
    CUtlVector<VertexHandle_t> vertices;
    if (count < 1 || !m_Vertices.AddElements(count)) return vertices;
    vertices.reserve(count);
    for (int i = first; i < m_Vertices.Count(); ++i) vertices.push_back(m_Vertices.GetHandleByDataIndex(i));
    return vertices;
}

void CPolygonMeshData::SetEdgeVertices(EdgeHandle_t edge, VertexHandle_t a, VertexHandle_t b) {
    // Keeps A the end with the lower handle index, whichever way round the caller names them: 7
    // and 3 are stored as A = 3, B = 7.
    if (b.Index() < a.Index()) std::swap(a, b);
    MeshEdgeRecord_t& record = m_Edges[edge];
    record.vertexA = a;
    record.vertexB = b;
}

EdgeHandle_t CPolygonMeshData::FindOrCreateEdge(VertexHandle_t a, VertexHandle_t b) {
    // An edge is found only once a corner uses it. The caller has to store the result in a corner
    // before asking for the same pair again, or a second edge is made.
    EdgeHandle_t edge = FindEdge(a, b);
    if (!edge) {
        edge = m_Edges.AddElement();
        SetEdgeVertices(edge, a, b);
    }
    return edge;
}

void CPolygonMeshData::LinkFaceVertexToVertex(HalfEdgeHandle_t corner, VertexHandle_t vertex) {
    // Puts the corner at the head of the vertex's list, with the former head behind it. The corner
    // must not be in a list at this point, since its nextAtVertex is overwritten and whatever
    // followed it there would be lost.
    m_FaceVertices[corner].vertex = vertex;
    m_FaceVertices[corner].nextAtVertex = std::exchange(m_Vertices[vertex].firstFaceVertex, corner);
}

FaceHandle_t CPolygonMeshData::AddFace(std::span<const VertexHandle_t> vertices, int material,
                                       CUtlVector<HalfEdgeHandle_t>* cornersOut) {
    // Everything is checked before the first change, so a refused face leaves the mesh as it was.
    // Room is asked for as many edges as corners, the case in which none of them exists yet.
    const int count = int(vertices.size());
    bool areValid = std::ranges::all_of(vertices, [this](VertexHandle_t v) { return m_Vertices.IsValid(v); });
    if (count < 1 || !areValid || !m_Faces.HasRoomFor(1) || !m_FaceVertices.HasRoomFor(count) ||
        !m_Edges.HasRoomFor(count))
        return {};

    const FaceHandle_t face = m_Faces.AddElement();
    const int first = m_FaceVertices.Count();
    m_FaceVertices.AddElements(count);
    // The new corners lie next to each other from `first` on, so they can be addressed by
    // position. The remainder closes the loop: with 4 corners, corner(4) is corner 0.
    auto corner = [&](int i) { return m_FaceVertices.GetHandleByDataIndex(first + i % count); };
    m_Faces[face].material = material;
    m_Faces[face].firstFaceVertex = corner(0);
    for (int i = 0; i < count; ++i) {
        MeshFaceVertexRecord_t& record = m_FaceVertices[corner(i)];
        record.face = face;
        record.next = corner(i + 1);
        // Adding count - 1 instead of subtracting 1 keeps the number from going negative: for i =
        // 0 of 4 it gives corner 3.
        record.previous = corner(i + count - 1);
        LinkFaceVertexToVertex(corner(i), vertices[i]);
        if (cornersOut) cornersOut->push_back(corner(i));
    }
    // Only now, since the loop may come back along one of its own edges.
    for (int i = 0; i < count; ++i) {
        // Each edge is stored in its corner before the next lookup, so a later side between the
        // same two vertices finds it.
        const EdgeHandle_t edge = FindOrCreateEdge(vertices[i], vertices[(i + 1) % count]);
        m_FaceVertices[corner(i)].edge = edge;
    }
    return face;
}

// --- Cutting ---

EdgeHandle_t CPolygonMeshData::SplitFace(FaceHandle_t face, VertexHandle_t a, VertexHandle_t b,
                                         FaceHandle_t* newFaceOut) {
    // Cutting the loop 0, 1, 2, 3 from a = 0 to b = 2 gives the new face 0, 1, 2 and leaves 2, 3,
    // 0 to the old one. The old corners at a and b stay with the old face, and the new face gets
    // corners of its own there.
    const HalfEdgeHandle_t cornerA = FindFaceVertex(face, a), cornerB = FindFaceVertex(face, b);
    if (!m_Faces.IsValid(face) || a == b || !cornerA || !cornerB) return {};
    const HalfEdgeHandle_t afterA = m_FaceVertices[cornerA].next, beforeB = m_FaceVertices[cornerB].previous;
    // Neighbours are refused in both directions, as one of the two parts would have only two
    // corners.
    if (afterA == cornerB || m_FaceVertices[cornerA].previous == cornerB) return {};
    if (!m_FaceVertices.HasRoomFor(2) || !m_Faces.HasRoomFor(1) || !m_Edges.HasRoomFor(1)) return {};

    const HalfEdgeHandle_t newA = m_FaceVertices.AddElement(), newB = m_FaceVertices.AddElement();
    const FaceHandle_t newFace = m_Faces.AddElement();
    // Looked up while the new corners are not yet in any vertex's list. If another face already
    // has an edge from a to b, the cut shares it.
    const EdgeHandle_t edge = FindOrCreateEdge(a, b);

    // The new face runs from a to b as the old one did, and back along the cut.
    LinkFaceVertexToVertex(newA, a);
    // Has to come before cornerA gets the cut as its edge further down, because the old edge now
    // belongs to the new face.
    m_FaceVertices[newA].edge = m_FaceVertices[cornerA].edge;
    m_FaceVertices[newA].next = afterA;
    m_FaceVertices[newA].previous = newB;
    m_FaceVertices[afterA].previous = newA;
    LinkFaceVertexToVertex(newB, b);
    m_FaceVertices[newB].edge = edge;
    m_FaceVertices[newB].next = newA;
    m_FaceVertices[newB].previous = beforeB;
    m_FaceVertices[beforeB].next = newB;
    m_Faces[newFace].firstFaceVertex = newA;
    m_Faces[newFace].material = m_Faces[face].material;
    // The loop is closed by now, so the corners taken over from the old face are reached through
    // it and told their new face.
    for (HalfEdgeHandle_t corner : GetFaceVertices(newFace)) m_FaceVertices[corner].face = newFace;

    m_FaceVertices[cornerA].edge = edge;
    m_FaceVertices[cornerA].next = cornerB;
    m_FaceVertices[cornerB].previous = cornerA;
    // The former first corner may have gone to the new face; cornerA is sure to have stayed.
    m_Faces[face].firstFaceVertex = cornerA;

    // Each new corner starts with the data of the old corner at the same vertex, and the new face
    // with that of the old face.
    m_FaceVertices.CopyElementData(newA, cornerA);
    m_FaceVertices.CopyElementData(newB, cornerB);
    m_Faces.CopyElementData(newFace, face);
    if (newFaceOut) *newFaceOut = newFace;
    return edge;
}

VertexHandle_t CPolygonMeshData::SplitEdge(EdgeHandle_t edge) {
    const CUtlVector<FaceHandle_t> faces = GetFacesOfEdge(edge);
    // Room for both halves is needed because the old edge is removed only at the end.
    if (!m_Edges.IsValid(edge) || !m_Edges.HasRoomFor(2) || !m_FaceVertices.HasRoomFor(faces.Count())) return {};
    const VertexHandle_t vertex = AddVertex();
    if (!vertex) return {};

    const VertexHandle_t a = m_Edges[edge].vertexA, b = m_Edges[edge].vertexB;
    EdgeHandle_t halfAtA, halfAtB;
    for (FaceHandle_t face : faces) {
        const CUtlVector<HalfEdgeHandle_t> corners = GetFaceVertices(face);
        // A face that uses the edge on two sides is listed twice. The first pass gives its corner
        // a half as edge, so the second pass finds the other corner.
        auto found = std::ranges::find_if(corners, [&](HalfEdgeHandle_t h) { return m_FaceVertices[h].edge == edge; });
        if (found == corners.end()) continue;
        // The halves are made once, at the first face, and shared by all the others.
        if (!halfAtA) {
            halfAtA = m_Edges.AddElement();
            halfAtB = m_Edges.AddElement();
            SetEdgeVertices(halfAtA, a, vertex);
            SetEdgeVertices(halfAtB, vertex, b);
        }
        const HalfEdgeHandle_t corner = *found, middle = m_FaceVertices.AddElement();
        const HalfEdgeHandle_t next = m_FaceVertices[corner].next;
        // Faces can run along the edge either way. From a to b, the existing corner gets the half
        // at a and the middle one the half at b; from b to a it is the reverse.
        const bool beginsAtA = m_FaceVertices[corner].vertex == a;
        LinkFaceVertexToVertex(middle, vertex);
        m_FaceVertices[middle].face = face;
        m_FaceVertices[middle].previous = corner;
        m_FaceVertices[middle].next = next;
        m_FaceVertices[middle].edge = beginsAtA ? halfAtB : halfAtA;
        m_FaceVertices[next].previous = middle;
        m_FaceVertices[corner].next = middle;
        m_FaceVertices[corner].edge = beginsAtA ? halfAtA : halfAtB;
    }
    // Comes after the loop because it blends the corners too, and finds them through the new
    // vertex.
    InterpolateVertex(vertex, a, b, 0.5f);
    m_Edges.RemoveElement(edge);
    return vertex;
}

void CPolygonMeshData::FlipAllFaces() {
    for (const MeshFaceRecord_t& face : m_Faces.Records()) {
        const HalfEdgeHandle_t first = face.firstFaceVertex;
        // Each corner's edge becomes that to its old previous corner.
        EdgeHandle_t edge = m_FaceVertices[m_FaceVertices[first].previous].edge;
        for (HalfEdgeHandle_t h = first; h;) {
            MeshFaceVertexRecord_t& corner = m_FaceVertices[h];
            // The old next corner is read before the swap below turns the links round.
            h = corner.next;
            std::swap(edge, corner.edge);
            std::swap(corner.next, corner.previous);
            if (h == first) break;
        }
    }
}

// --- Removing ---

void CPolygonMeshData::UnlinkFaceVertexFromVertex(HalfEdgeHandle_t corner) {
    // Walks along the links themselves, so that the head of the list needs no case of its own. The
    // vertex is read from the corner, which must therefore still name its old vertex when this is
    // called.
    HalfEdgeHandle_t* link = &m_Vertices[m_FaceVertices[corner].vertex].firstFaceVertex;
    while (*link && *link != corner) link = &m_FaceVertices[*link].nextAtVertex;
    if (*link) *link = m_FaceVertices[corner].nextAtVertex;
}

void CPolygonMeshData::RemoveFace(FaceHandle_t face, bool keepIsolatedVertices) {
    // Corners and edges are collected first, as they can't be reached through the face once it is
    // gone.
    const CUtlVector<HalfEdgeHandle_t> corners = GetFaceVertices(face);
    const CUtlVector<EdgeHandle_t> edges = GetEdgesOfFace(face);
    m_Faces.RemoveElement(face);
    for (HalfEdgeHandle_t corner : corners) {
        const VertexHandle_t vertex = m_FaceVertices[corner].vertex;
        UnlinkFaceVertexFromVertex(corner);
        // A vertex that the face visits twice still has its second corner in the list at the first
        // visit, so it goes only with the last one.
        if (!keepIsolatedVertices && !m_Vertices[vertex].firstFaceVertex) m_Vertices.RemoveElement(vertex);
        m_FaceVertices.RemoveElement(corner);
    }
    // Only after all corners are gone does the question whether a face still uses an edge leave
    // this face out.
    for (EdgeHandle_t edge : edges)
        if (GetFacesOfEdge(edge).IsEmpty()) m_Edges.RemoveElement(edge);
}

void CPolygonMeshData::RemoveFaces(std::span<const FaceHandle_t> faces, bool keepIsolatedVertices) {
    for (FaceHandle_t face : faces) RemoveFace(face, keepIsolatedVertices);
}

void CPolygonMeshData::RemoveVertex(VertexHandle_t vertex, bool keepIsolatedVertices) {
    // Taken before the corners go, since they are the way to the edges. Without any corner at the
    // vertex, none of these edges is in use any more.
    const CUtlVector<EdgeHandle_t> edges = GetEdgesOfVertex(vertex);
    // Removing a face can take along a later corner of this list, if the face visits the vertex
    // twice; hence the check for validity. The flag concerns the other vertices of removed faces,
    // as this vertex goes in any case.
    for (HalfEdgeHandle_t corner : GetOutgoingHalfEdges(vertex))
        if (m_FaceVertices.IsValid(corner) && !DissolveFaceVertex(corner))
            RemoveFace(m_FaceVertices[corner].face, keepIsolatedVertices);
    for (EdgeHandle_t edge : edges) m_Edges.RemoveElement(edge);
    m_Vertices.RemoveElement(vertex);
}

void CPolygonMeshData::RemoveVertices(std::span<const VertexHandle_t> vertices, bool keepIsolatedVertices) {
    for (VertexHandle_t vertex : vertices) RemoveVertex(vertex, keepIsolatedVertices);
}

bool CPolygonMeshData::DissolveFaceVertex(HalfEdgeHandle_t corner) {
    const MeshFaceVertexRecord_t old = m_FaceVertices[corner];
    // In a triangle the corner after the next is the previous one. In a loop of two, next and
    // previous are the same. From four corners on, neither holds.
    const bool isTriangle = m_FaceVertices[old.next].next == old.previous || old.next == old.previous; // or less
    if (!m_FaceVertices.IsValid(corner) || isTriangle) return false;
    // The neighbours are joined directly: dissolving vertex 1 in 0, 1, 2, 3 leaves 0, 2, 3 with an
    // edge from 0 to 2. The edges to vertex 1 are not removed here; RemoveVertex does that itself.
    const EdgeHandle_t edge = FindOrCreateEdge(m_FaceVertices[old.previous].vertex, m_FaceVertices[old.next].vertex);
    if (!edge) return false;
    m_FaceVertices[old.previous].edge = edge;
    m_FaceVertices[old.previous].next = old.next;
    m_FaceVertices[old.next].previous = old.previous;
    if (m_Faces[old.face].firstFaceVertex == corner) m_Faces[old.face].firstFaceVertex = old.next;
    UnlinkFaceVertexFromVertex(corner);
    return m_FaceVertices.RemoveElement(corner);
}

// --- Merging ---

MeshCornerMove CPolygonMeshData::MoveFaceCornerToVertex(FaceHandle_t face, VertexHandle_t from, VertexHandle_t to) {
    const HalfEdgeHandle_t corner = FindFaceVertex(face, from);
    if (!corner) return MeshCornerMove::NoCorner;
    if (!m_Vertices.IsValid(to)) return MeshCornerMove::NoTarget;
    const HalfEdgeHandle_t next = m_FaceVertices[corner].next, previous = m_FaceVertices[corner].previous;
    // A face that has the target already is left unchanged, since the move would make it visit
    // that vertex twice.
    if (HalfEdgeHandle_t there = FindFaceVertex(face, to))
        return there == next || there == previous ? MeshCornerMove::TargetIsNeighbour : MeshCornerMove::TargetIsInFace;

    const EdgeHandle_t out = FindOrCreateEdge(to, m_FaceVertices[next].vertex);
    const EdgeHandle_t in = FindOrCreateEdge(m_FaceVertices[previous].vertex, to);
    m_FaceVertices[corner].edge = out;
    m_FaceVertices[previous].edge = in;
    // Unlinking needs the old vertex and the old place in its list, both of which linking
    // overwrites.
    UnlinkFaceVertexFromVertex(corner);
    LinkFaceVertexToVertex(corner, to);
    return MeshCornerMove::Moved;
}

void CPolygonMeshData::MergeVertexInto(VertexHandle_t removed, VertexHandle_t kept, float t) {
    if (removed == kept) return;
    t = t > 0 ? std::min(t, 1.0f) : 0; // 0 for what is no number
    // Has to come before corners move, because it looks for the corners of both vertices in each
    // face of the kept one. At t = 1 the kept data is the result already.
    if (t < 1) InterpolateVertex(kept, removed, kept, t);
    // Once the corners have moved, these edges can't be found from the removed vertex any more.
    const CUtlVector<EdgeHandle_t> edges = GetEdgesOfVertex(removed);
    for (FaceHandle_t face : GetFacesOfVertex(removed)) MoveFaceCornerToVertex(face, removed, kept);
    // What is left are corners in faces that have the other vertex too.
    RemoveVertex(removed, false);
    for (EdgeHandle_t edge : edges) m_Edges.RemoveElement(edge);
}

bool CPolygonMeshData::MergeVertices(VertexHandle_t a, VertexHandle_t b, uint32_t flags, float t) {
    if (a == b || !m_Vertices.IsValid(a) || !m_Vertices.IsValid(b)) return false;
    if ((flags & MESH_MERGE_OPEN_ONLY) && !(IsOpenVertex(a) && IsOpenVertex(b))) return false;
    if (flags & MESH_MERGE_NOT_IN_ONE_FACE) {
        if (DoVerticesShareFace(a, b)) return false;
    } else if (!FindEdge(a, b)) {
        // Merging 0 into 3 in the loop 0 to 5 first cuts it into 0, 1, 2, 3 and 3, 4, 5, 0. Each
        // part then loses corner 0, which leaves the triangles 1, 2, 3 and 3, 4, 5. Without the
        // cut, one face with five corners would remain.
        for (FaceHandle_t face : GetFacesSharedByVertices(a, b))
            if (!SplitFace(face, a, b)) return false;
    }
    MergeVertexInto(a, b, t);
    return true;
}

void CPolygonMeshData::InterpolateVertex(VertexHandle_t to, VertexHandle_t a, VertexHandle_t b, float t) {
    m_Vertices.InterpolateElementData(to, a, b, t);
    // Each corner is blended from the corners of a and b in its own face, so faces that meet at
    // the vertex keep separate corner data.
    for (HalfEdgeHandle_t corner : GetOutgoingHalfEdges(to)) {
        const FaceHandle_t face = m_FaceVertices[corner].face;
        m_FaceVertices.InterpolateElementData(corner, FindFaceVertex(face, a), FindFaceVertex(face, b), t);
    }
}
