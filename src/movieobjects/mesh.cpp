/*
 * Looks after a mesh's states, materials and bounds. Base states are found by name, and the one
 * made current is what the bounds are computed from unless the caller names another. The weight
 * arrays are adjusted when the list of delta states changes. Destroying the mesh takes along its
 * states and face sets, as far as nothing else holds them.
 */
#include "movieobjects/mesh.h"

#include "morv0/text.h"
#include "movieobjects/component.h"
#include "movieobjects/elementlinks.h"

#include <algorithm>
#include <numeric>

ELEMENT_CLASS(CDmeShape, CDmElement)
ELEMENT_CLASS(CDmeMaterial, CDmElement)
ELEMENT_CLASS(CDmeFaceSet, CDmElement)
ELEMENT_CLASS(CDmeMesh, CDmeShape)

int CDmeFaceSet::GetNextPolygonVertexCount(int first) const {
    // Counts up to the next -1, or to the end of the array if none follows. For {0, 1, 2, -1, 3,
    // 4, 5, 6, -1}, place 0 gives 3, place 4 gives 4, and place 3, a separator, gives 0.
    if (first < 0 || first >= m_Faces.Count()) return 0;
    return int(std::find(m_Faces.begin() + first, m_Faces.end(), -1) - m_Faces.begin()) - first;
}

// --- States ---------------------------------------------------------------------------------------------

CDmeVertexData* CDmeMesh::FindBaseState(TextView name) const {
    for (int i = 0; i < m_BaseStates.Count(); ++i)
        if (CDmeVertexData* state = m_BaseStates.GetElement(i); state && K_stricmp_fast(state->GetName(), name) == 0)
            return state;
    return nullptr;
}

CDmeVertexData* CDmeMesh::FindOrCreateBaseState(TextView name) {
    if (CDmeVertexData* found = FindBaseState(name)) return found;
    auto* state = g_pDataModel->CreateElement<CDmeVertexData>(name, GetFileId());
    // A new state belongs to the mesh's file. If it can't be created, the list stays as it was and
    // the caller gets null.
    if (state) m_BaseStates.AddToTail(state->GetHandle());
    return state;
}

void CDmeMesh::SetCurrentBaseState(TextView name) { m_CurrentState = FindBaseState(name); }

void CDmeMesh::OnAttributeChanged(CDmAttribute* attribute) {
    if (attribute != m_DeltaStates.GetAttribute() || g_pDataModel->IsUndoing())
        return; // which restores the weights too
    // Weights belong to delta states by index, so both arrays need an entry for each state.
    m_DeltaStateWeights.EnsureCount(m_DeltaStates.Count());
    m_DeltaStateWeightsLagged.EnsureCount(m_DeltaStates.Count());
}

void CDmeMesh::OnDestruction() {
    // The mesh's own references don't keep a state alive, so a base state goes even while it is
    // the current or bind state. Materials aren't listed, as face sets may share them.
    DestroyOwnedElements({m_BaseStates.GetAttribute(), m_DeltaStates.GetAttribute(), m_FaceSets.GetAttribute()});
}

// --- Materials ------------------------------------------------------------------------------------------

static std::string NormalizeMaterialPath(TextView path) {
    std::string normal(path);
    FixupPathName(normal, '/');
    return normal;
}

void CDmeMesh::ReplaceMaterial(const char* oldPath, TextView newPath) {
    const std::string oldName = NormalizeMaterialPath(oldPath);
    CDmeMaterial* replacement = nullptr;
    for (int i = 0; i < m_FaceSets.Count(); ++i) {
        CDmeFaceSet* faceSet = m_FaceSets.GetElement(i);
        const CDmeMaterial* material = faceSet ? faceSet->m_Material.Get() : nullptr;
        if (!material) continue;
        // Both paths are normalized and case is ignored. A null old path skips the comparison.
        if (oldPath && K_stricmp_fast(NormalizeMaterialPath(material->GetMaterialName()), oldName) != 0) continue;
        // Made at the first match, with that material's name and file, so nothing is created when
        // no face set matches. The old material itself isn't changed, and whoever else refers to
        // it keeps it.
        if (!replacement) {
            replacement = g_pDataModel->CreateElement<CDmeMaterial>(material->GetName(), material->GetFileId());
            if (!replacement) return;
            replacement->m_MaterialName.Set(NormalizeMaterialPath(newPath).c_str());
        }
        faceSet->m_Material = replacement;
    }
}

// --- Bounds ---------------------------------------------------------------------------------------------

CUtlVector<Vector> CDmeMesh::GetPositions(const CDmeVertexData* state,
                                          const CDmeSingleIndexedComponent* selection) const {
    if (!state) state = m_CurrentState;
    if (!state) return {};
    const CUtlVector<Vector>& positions = state->GetPositions();
    if (!selection) return positions;
    CUtlVector<Vector> selected;
    // Selected indices without a position are left out, so the result may be shorter than the
    // selection, or empty.
    for (int i = 0; i < selection->Count(); ++i)
        if (const auto component = selection->GetComponent(i); positions.IsValidIndex(component->index))
            selected.push_back(positions[component->index]);
    return selected;
}

AABB_t CDmeMesh::ComputeBoundingBox(const CDmeVertexData* state, const CDmeSingleIndexedComponent* selection) const {
    const CUtlVector<Vector> positions = GetPositions(state, selection);
    if (positions.empty()) return {{}, {}};
    // Starts at a position and not at zero, or the origin would always be inside: x values of 5
    // and 8 must give 5 to 8, not 0 to 8.
    AABB_t box{positions.front(), positions.front()};
    for (const Vector& position : positions) box.AddPoint(position);
    return box;
}

BoundingSphere_t CDmeMesh::ComputeBoundingSphere(const CDmeVertexData* state,
                                                 const CDmeSingleIndexedComponent* selection) const {
    const CUtlVector<Vector> positions = GetPositions(state, selection);
    if (positions.empty()) return {};
    // The center is the mean of the positions, so the sphere holds them all but needn't be the
    // smallest. For x values of 0, 0 and 3 the center is 1 and the radius 2, though 1.5 would do
    // around 1.5.
    const Vector center = std::accumulate(positions.begin(), positions.end(), Vector()) / float(positions.size());
    // Squares are compared, so that one root at the end is enough.
    float radiusSqr = 0;
    for (const Vector& position : positions) radiusSqr = std::max(radiusSqr, (position - center).LengthSqr());
    return {center, std::sqrt(radiusSqr)};
}
