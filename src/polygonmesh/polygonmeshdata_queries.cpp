/*
 * Answers which corners, edges and faces touch a given face, vertex or edge by walking two linked
 * lists kept in the corners. `next` runs around a face and comes back to its first corner, while
 * `nextAtVertex` runs through the corners at a vertex until a null handle. The other queries are
 * built on these walks, and nothing is cached, so each call reads the mesh as it stands.
 */
#include "polygonmesh/polygonmeshdata.h"

#include <algorithm>
#include <unordered_set>

int CPolygonMeshData::GetFaceVertexCount(FaceHandle_t face) const { return GetFaceVertices(face).Count(); }

CUtlVector<HalfEdgeHandle_t> CPolygonMeshData::GetFaceVertices(FaceHandle_t face) const {
    CUtlVector<HalfEdgeHandle_t> corners;
    const HalfEdgeHandle_t first = m_Faces[face].firstFaceVertex;
    // A face without a first corner gives an empty list. The test against `first` comes after the
    // step, so a face with a single corner still yields it once.
    for (HalfEdgeHandle_t corner = first; corner;) {
        corners.push_back(corner);
        corner = m_FaceVertices[corner].next;
        if (corner == first) break;
    }
    return corners;
}

CUtlVector<VertexHandle_t> CPolygonMeshData::GetVerticesOfFace(FaceHandle_t face) const {
    CUtlVector<VertexHandle_t> vertices;
    for (HalfEdgeHandle_t corner : GetFaceVertices(face)) vertices.push_back(m_FaceVertices[corner].vertex);
    return vertices;
}

CUtlVector<EdgeHandle_t> CPolygonMeshData::GetEdgesOfFace(FaceHandle_t face) const {
    CUtlVector<EdgeHandle_t> edges;
    for (HalfEdgeHandle_t corner : GetFaceVertices(face)) edges.push_back(m_FaceVertices[corner].edge);
    return edges;
}

CUtlVector<HalfEdgeHandle_t> CPolygonMeshData::GetOutgoingHalfEdges(VertexHandle_t vertex) const {
    CUtlVector<HalfEdgeHandle_t> corners;
    for (HalfEdgeHandle_t corner = m_Vertices[vertex].firstFaceVertex; corner;
         corner = m_FaceVertices[corner].nextAtVertex)
        corners.push_back(corner);
    return corners;
}

CUtlVector<FaceHandle_t> CPolygonMeshData::GetFacesOfVertex(VertexHandle_t vertex) const {
    CUtlVector<FaceHandle_t> faces;
    for (HalfEdgeHandle_t corner : GetOutgoingHalfEdges(vertex)) faces.push_back(m_FaceVertices[corner].face);
    return faces;
}

// Each value once, where it occurred first.
template <class T> static CUtlVector<T> Distinct(const CUtlVector<T>& values) {
    CUtlVector<T> distinct;
    if (values.size() <= 32) { // as around almost every vertex: no set is as fast
        for (const T& value : values)
            if (!distinct.HasElement(value)) distinct.push_back(value);
    } else {
        std::unordered_set<T> seen;
        // insert reports true for a value not seen before, so the order of first occurrence is
        // kept, as in the linear search above.
        std::ranges::copy_if(values, std::back_inserter(distinct), [&](const T& v) { return seen.insert(v).second; });
    }
    return distinct;
}

CUtlVector<EdgeHandle_t> CPolygonMeshData::GetEdgesOfVertex(VertexHandle_t vertex) const {
    CUtlVector<EdgeHandle_t> edges;
    for (HalfEdgeHandle_t corner : GetOutgoingHalfEdges(vertex)) {
        // The corner's own edge leads on to the next corner and the previous corner's edge leads
        // here. Neighbouring faces name the same edge: four quads closed around a vertex push
        // eight edges, of which four remain.
        edges.push_back(m_FaceVertices[corner].edge);
        edges.push_back(m_FaceVertices[m_FaceVertices[corner].previous].edge);
    }
    return Distinct(edges);
}

bool CPolygonMeshData::IsOpenVertex(VertexHandle_t vertex) const {
    const CUtlVector<EdgeHandle_t> edges = GetEdgesOfVertex(vertex);
    // A vertex without any edge counts as open too.
    return edges.IsEmpty() || std::ranges::any_of(edges, [this](EdgeHandle_t edge) { return IsOpenEdge(edge); });
}

CUtlVector<FaceHandle_t> CPolygonMeshData::GetFacesOfEdge(EdgeHandle_t edge) const {
    CUtlVector<FaceHandle_t> faces;
    const auto [vertexA, vertexB, handle] = m_Edges[edge];
    // A corner names the edge that starts at it, so a face shows up at one end or the other
    // depending on the way it runs, and both ends are searched. An edge with the same vertex at
    // both ends is searched once, or its faces would be listed twice.
    auto collect = [&](VertexHandle_t vertex) {
        for (HalfEdgeHandle_t h = m_Vertices[vertex].firstFaceVertex; h; h = m_FaceVertices[h].nextAtVertex)
            if (m_FaceVertices[h].edge == edge) faces.push_back(m_FaceVertices[h].face);
    };
    collect(vertexA);
    if (vertexB != vertexA) collect(vertexB);
    return faces;
}

bool CPolygonMeshData::IsOpenEdge(EdgeHandle_t edge) const { return GetFacesOfEdge(edge).Count() == 1; }

EdgeHandle_t CPolygonMeshData::FindEdge(VertexHandle_t a, VertexHandle_t b) const {
    // Whichever way the faces beside it run, a corner at one end leads to the other.
    auto find = [this](VertexHandle_t from, VertexHandle_t to) -> EdgeHandle_t {
        for (HalfEdgeHandle_t h = m_Vertices[from].firstFaceVertex; h; h = m_FaceVertices[h].nextAtVertex)
            if (m_FaceVertices[h].edge && m_FaceVertices[m_FaceVertices[h].next].vertex == to)
                return m_FaceVertices[h].edge;
        return {};
    };
    if (!m_Vertices.IsValid(a) || !m_Vertices.IsValid(b)) return {};
    EdgeHandle_t edge = find(a, b);
    return edge ? edge : find(b, a);
}

HalfEdgeHandle_t CPolygonMeshData::FindFaceVertex(FaceHandle_t face, VertexHandle_t vertex) const {
    // Corners without a face would otherwise match a null handle.
    if (!face) return {};
    for (HalfEdgeHandle_t h = m_Vertices[vertex].firstFaceVertex; h; h = m_FaceVertices[h].nextAtVertex)
        if (m_FaceVertices[h].face == face) return h;
    return {};
}

CUtlVector<FaceHandle_t> CPolygonMeshData::GetFacesSharedByVertices(VertexHandle_t a, VertexHandle_t b) const {
    CUtlVector<FaceHandle_t> facesOfA = GetFacesOfVertex(a), shared = GetFacesOfVertex(b);
    // binary_search needs facesOfA in order of id. Only that list is sorted, so the result keeps
    // the order of b's corners.
    std::ranges::sort(facesOfA, {}, &FaceHandle_t::id);
    std::erase_if(shared,
                  [&](FaceHandle_t f) { return !std::ranges::binary_search(facesOfA, f.id, {}, &FaceHandle_t::id); });
    return shared;
}

bool CPolygonMeshData::DoVerticesShareFace(VertexHandle_t a, VertexHandle_t b) const {
    return !GetFacesSharedByVertices(a, b).IsEmpty();
}
