/*
 * Copies and clears the mesh, looks after its materials and smoothing angle, and brackets edits as
 * changes. One scope at a time is active: BeginChange notes the change stamps, edits mark faces in
 * the scope, and EndChange brings subdivided surfaces up to date, compares the stamps and tells
 * the listeners. The stamps are sums of counters, so an edit shows in them through the counters it
 * raises.
 */
#include "polygonmesh/polygonmesh.h"

#include "polygonmesh/subdivision.h"

#include "mathlib/angles.h"
#include "morv0/mathfn.h"

#include <utility>

// The 32-bit ids of owners say nothing of the mesh that they belong to, so that tables and elements copy as they are.

CPolygonMesh::CPolygonMesh() : CPolygonMeshTopology(-1, {}, -1) { m_pDataStore = this; }

// Copies member by member, as m_pDataStore must go on naming this mesh: with the other's pointer,
// edits here would reach the other's tables. The active change stays too. m_nChangeCounter goes
// into all four stamps.
CPolygonMesh& CPolygonMesh::operator=(const CPolygonMesh& other) {
    m_Vertices = other.m_Vertices;
    m_HalfEdges = other.m_HalfEdges;
    m_Faces = other.m_Faces;
    ++m_nChangeCounter;
    m_VertexData = other.m_VertexData;
    m_FaceVertexData = other.m_FaceVertexData;
    m_EdgeData = other.m_EdgeData;
    m_FaceData = other.m_FaceData;
    m_Materials = other.m_Materials;
    m_flSmoothingCosine = other.m_flSmoothingCosine;
    return *this;
}

void CPolygonMesh::Clear() {
    CPolygonMeshTopology::Clear();
    m_VertexData.ClearElements();
    m_FaceVertexData.ClearElements();
    m_EdgeData.ClearElements();
    m_FaceData.ClearElements();
    m_Materials.RemoveAll();
}

// --- Data ---

Vector CPolygonMesh::GetPosition(VertexHandle_t v) const {
    const std::span<const Vector> positions = GetPositions();
    const int index = GetVertexDataIndex(v);
    return index >= 0 && index < int(positions.size()) ? positions[index] : Vector();
}

bool CPolygonMesh::HasTexcoordStream(int set) const {
    if (set != 0 && set != 1) return false;
    const MeshSemantic semantic = set == 0 ? MeshSemantic::Texcoord : MeshSemantic::Texcoord1;
    return m_FaceVertexData.GetLayout().GetStreamBySemantic(semantic).IsValid();
}

int CPolygonMesh::GetFaceSubdivisionLevel(FaceHandle_t f) const {
    // The first corner speaks for the face, which holds as long as all its corners have the same
    // level.
    return m_FaceVertexData.GetSubdivisionLevel(GetFaceVertexDataIndex(GetFirstHalfEdgeOfFace(f)));
}

// --- Materials ---

void CPolygonMesh::SetMaterialCount(int count) { m_Materials.resize(std::max(count, 0)); }

int CPolygonMesh::FindOrAddMaterial(TextView name) {
    ++m_nMaterialChangeCounter;
    for (int i = 0; i < m_Materials.Count(); ++i)
        if (m_Materials[i].name == name) return i;
    return m_Materials.AddToTail({name});
}

bool CPolygonMesh::RemoveMaterial(int index) {
    if (!m_Materials.IsValidIndex(index)) return false;
    // Of four materials, removing 1 gives number 1 to the one that was 3, and faces that name 3
    // must follow.
    m_Materials.FastRemove(index);
    ++m_nMaterialChangeCounter;
    return true;
}

const char* CPolygonMesh::GetMaterialName(int index) const {
    return m_Materials.IsValidIndex(index) ? m_Materials[index].name.Get() : nullptr;
}

bool CPolygonMesh::SetMaterialName(int index, const char* name) {
    if (!m_Materials.IsValidIndex(index)) return false;
    m_Materials[index].name = name;
    // An emptied slot must not pass its flags on to the next name. A plain renaming keeps them.
    if (!name) m_Materials[index].flags = 0;
    ++m_nMaterialChangeCounter;
    return true;
}

uint32_t CPolygonMesh::GetMaterialFlags(int index) const {
    return m_Materials.IsValidIndex(index) ? m_Materials[index].flags : 0;
}

void CPolygonMesh::SetMaterialFlags(int index, uint32_t bits) {
    if (!m_Materials.IsValidIndex(index)) return;
    m_Materials[index].flags |= bits;
    ++m_nMaterialChangeCounter;
}

void CPolygonMesh::ClearMaterialFlags(int index, uint32_t bits) {
    if (!m_Materials.IsValidIndex(index)) return;
    m_Materials[index].flags &= ~bits;
    ++m_nMaterialChangeCounter;
}

void CPolygonMesh::SetSmoothingAngle(float degrees, bool markFaces) {
    CPolygonMeshChangeGuard change(*this, "SetSmoothingAngle");
    const float cosine = K_cosf((degrees < 180 ? degrees : 180) * kDegreesToRadians); // 180 for what is no number
    if (cosine == m_flSmoothingCosine) return;
    ++m_nSmoothingChangeCounter;
    m_flSmoothingCosine = cosine;
    if (markFaces) MarkAllFacesChanged(MESH_FACE_SMOOTHING);
}

// --- Changes ---

std::array<uint64_t, 4> CPolygonMesh::GetChangeStamps() const {
    auto sum = [this](MeshChangeClass changeClass) {
        uint64_t changes = m_nChangeCounter;
        for (const CPolygonMeshStreamTable* table : std::initializer_list<const CPolygonMeshStreamTable*>{
                 &m_VertexData, &m_FaceVertexData, &m_EdgeData, &m_FaceData})
            changes += table->GetLayout().GetChangeCounter() + table->GetChangeCounter(changeClass);
        return changes;
    };
    // The place in the array is the bit that EndChange sets. A new smoothing angle raises the
    // first sum alone and gives 1; a renamed material raises the first and the last and gives 1 +
    // 8 = 9.
    return {sum(MESH_CHANGES_RENDERING) + m_nMaterialChangeCounter + m_nSmoothingChangeCounter,
            sum(MESH_CHANGES_SHAPE),
            m_nChangeCounter,
            sum(MESH_CHANGES_CLASS8) + m_nMaterialChangeCounter};
}

bool CPolygonMesh::BeginChange(CPolygonMeshChangeScope* scope) {
    // Changes do not nest: an inner one is refused, and its edits count towards the outer.
    if (!scope || m_pActiveChangeScope) return false;
    if (scope->m_bRecord) {
        OnBeginChange(*scope);
        // Read after the listener, so that what it does in OnBeginChange is not taken for part of
        // the change.
        scope->m_Stamps = GetChangeStamps();
        scope->m_nChangeFlags = 0; // of an earlier change
        scope->m_bOpen = true;
    }
    m_pActiveChangeScope = scope;
    return true;
}

bool CPolygonMesh::EndChange(CPolygonMeshChangeScope* scope) {
    if (!scope || scope != m_pActiveChangeScope) return false;
    if (scope->m_bRecord) {
        // Taken out of the scope first, so that RecaptureSubdivision does nothing while the
        // patches are put back.
        if (const auto subdivision = std::exchange(scope->m_pSubdivision, nullptr)) {
            // Faces that only moved took their surface along.
            const CUtlVector<FaceHandle_t> faces =
                scope->CollectChangedFaces((MESH_FACE_ADDED | MESH_FACE_RESHAPED) & ~MESH_FACE_MOVED);
            RemapSubdivisionFaces(*this, faces, *subdivision);
            AdaptFacesToDisplacement(*this, faces); // which also moves their neighbours' corners
        }
        scope->m_bOpen = false;
        // Read after the subdivision is dealt with, so that data written there counts as well.
        const std::array<uint64_t, 4> stamps = GetChangeStamps();
        for (int i = 0; i < 4; ++i)
            if (stamps[i] != scope->m_Stamps[i]) scope->m_nChangeFlags |= 1u << i;
        // The scope is still active, so a change that a listener begins now is refused.
        OnChangeComplete(*scope);
    }
    m_pActiveChangeScope = nullptr;
    return scope->m_bRecord;
}

void CPolygonMesh::MarkFacesChanged(std::span<const FaceHandle_t> faces, int32_t bits) {
    if (!m_pActiveChangeScope) return;
    for (FaceHandle_t face : faces) m_pActiveChangeScope->MarkFace(face, bits);
}

void CPolygonMesh::RecaptureSubdivision(std::span<const FaceHandle_t> faces) {
    // Without captured patches there is nothing to renew. Call it after the vertices have moved,
    // as EndChange works from what is captured here.
    if (!m_pActiveChangeScope || !m_pActiveChangeScope->m_pSubdivision) return;
    for (FaceHandle_t face : faces) CaptureSubdivisionFace(*this, face, *m_pActiveChangeScope->m_pSubdivision);
}

void CPolygonMesh::MarkAllFacesChanged(int32_t bits) { MarkFacesChanged(GetAllFaces(), bits); }

// Half-edges on an open border have no face and are skipped. A face is marked once for each of its
// vertices in the list.
void CPolygonMesh::MarkFacesOfVerticesChanged(std::span<const VertexHandle_t> vertices, int32_t bits) {
    for (VertexHandle_t vertex : vertices)
        for (HalfEdgeHandle_t h : Ring(vertex))
            if (FaceHandle_t face = GetHalfEdgeFace(h)) MarkFacesChanged({&face, 1}, bits);
}
