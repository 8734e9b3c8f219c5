// Keeps the data of a mesh in step with its elements: each has exactly one entry in the table of its kind, and the
// entry names it as its owner.

#include "polygonmesh/polygonmesh.h"
#include "polygonmesh/subdivision.h"

namespace {

// Removes the entry that `index` names and returns the element whose data moved into its place, if any.
template <class Handle, class Table> Handle RemoveElementData(Table& table, int index) {
    table.RemoveElement(index);
    // When the removed entry was the last one, nothing is at `index` any more and the handle is
    // invalid.
    return table.IsElement(index) ? table.template GetOwner<Handle>(index) : Handle{};
}

} // namespace

void CPolygonMesh::OnVertexAdded(VertexHandle_t vertex, VertexHandle_t source) {
    // The entry and the vertex must name each other before anything else moves entries, as removal
    // finds the element to correct through the owner.
    const int index = m_VertexData.AddElement(vertex);
    m_Vertices[vertex].data = index;
    m_VertexData.CopyElement(index, GetVertexDataIndex(source));
}

void CPolygonMesh::OnVertexRemoved(VertexHandle_t vertex) {
    const int index = std::exchange(m_Vertices[vertex].data, -1);
    const VertexHandle_t moved = RemoveElementData<VertexHandle_t>(m_VertexData, index);
    // The vertex whose data moved still has its old index and would read another's data without
    // this. `moved` may be invalid, so the table has to accept such a handle here.
    m_Vertices[moved].data = index;
}

void CPolygonMesh::OnEdgeAdded(HalfEdgeHandle_t a, HalfEdgeHandle_t b, HalfEdgeHandle_t sourceA,
                               HalfEdgeHandle_t sourceB) {
    const int edge = m_EdgeData.AddElement(GetEdgeOfHalfEdge(a));
    // Both sides share the edge entry, but each has a corner entry of its own. The indices must be
    // stored before the loop, where CopyFaceVertexData looks them up.
    m_HalfEdges[a].data = {edge, m_FaceVertexData.AddElement(a)};
    m_HalfEdges[b].data = {edge, m_FaceVertexData.AddElement(b)};
    for (auto [h, source] : {std::pair(a, sourceA), std::pair(b, sourceB)}) {
        CopyFaceVertexData(h, source);
        // Runs for both sources, that of `b` last.
        m_EdgeData.CopyElement(edge, GetSharedEdgeDataIndex(source));
    }
}

void CPolygonMesh::OnEdgeRemoved(HalfEdgeHandle_t edge) {
    const int index = GetSharedEdgeDataIndex(edge);
    const HalfEdgeHandle_t movedEdge = RemoveElementData<HalfEdgeHandle_t>(m_EdgeData, index);
    m_HalfEdges[movedEdge].data.edge = index;
    // An edge entry names one half-edge as its owner, so the other side has to be corrected as
    // well.
    m_HalfEdges[GetOppositeHalfEdge(movedEdge)].data.edge = index;
    for (HalfEdgeHandle_t h : {edge, GetOppositeHalfEdge(edge)}) {
        // Read anew for each side: removing the first corner entry may move that of the opposite
        // side, and the line at the end of the loop then changes its index.
        const int corner = std::exchange(m_HalfEdges[h].data, {}).faceVertex;
        const HalfEdgeHandle_t moved = RemoveElementData<HalfEdgeHandle_t>(m_FaceVertexData, corner);
        m_HalfEdges[moved].data.faceVertex = corner;
    }
}

void CPolygonMesh::OnFaceAdded(FaceHandle_t face, FaceHandle_t source) {
    const int index = m_FaceData.AddElement(face);
    m_Faces[face].data = index;
    m_FaceData.CopyElement(index, GetFaceDataIndex(source));
    if (!m_pActiveChangeScope) return;
    // As the new face already has the reshaped bits, OnFaceChanged won't capture its subdivision
    // later in the same change.
    m_pActiveChangeScope->MarkFace(face, MESH_FACE_ADDED | MESH_FACE_RESHAPED);
    m_pActiveChangeScope->SetFaceOrigin(face, source);
}

void CPolygonMesh::OnFaceRemoved(FaceHandle_t face) {
    if (m_pActiveChangeScope) m_pActiveChangeScope->NoteRemovedFace(face);
    const int index = std::exchange(m_Faces[face].data, -1);
    const FaceHandle_t moved = RemoveElementData<FaceHandle_t>(m_FaceData, index);
    m_Faces[moved].data = index;
}

void CPolygonMesh::OnFaceChanged(FaceHandle_t face) {
    if (!m_pActiveChangeScope || !m_Faces.IsValid(face)) return;
    // Only the first change finds the face as it was.
    CPolygonMeshChangeScope& scope = *m_pActiveChangeScope;
    // MarkFace comes first because it must note the face in any case. The rest decides only
    // whether the old subdivided surface is worth keeping.
    if (!scope.MarkFace(face, MESH_FACE_RESHAPED) || !scope.m_bKeepSubdivision || GetFaceSubdivisionLevel(face) == 0)
        return;
    // Made for the first face that needs it, so changes without subdivided faces do without.
    if (!scope.m_pSubdivision) scope.m_pSubdivision = CreateSubdivisionRemapContext(*this);
    CaptureSubdivisionFace(*this, face, *scope.m_pSubdivision);
}

void CPolygonMesh::CopyFaceVertexData(HalfEdgeHandle_t to, HalfEdgeHandle_t from) {
    m_FaceVertexData.CopyElement(GetFaceVertexDataIndex(to), GetFaceVertexDataIndex(from));
}

void CPolygonMesh::CopyFaceVertexDataAcrossEdge(HalfEdgeHandle_t to) {
    CopyFaceVertexData(to, GetOppositeHalfEdge(to));
    // The copy may bring along the level of the neighbouring face.
    m_FaceVertexData.SetSubdivisionLevel(GetFaceVertexDataIndex(to), 0); // all corners of a face have one level
}

void CPolygonMesh::RemoveFaceVertexData(HalfEdgeHandle_t halfEdge) {
    // The entry stays in the table, since a half-edge keeps one until its edge is removed.
    m_FaceVertexData.ResetElement(GetFaceVertexDataIndex(halfEdge));
}
