/*
 * Implements nodes that own polygon meshes through shared pointers, so that copying a node is
 * cheap. Changes to the meshes here go through GetMeshForModify, which first gives the node a mesh
 * of its own if another holder still has it.
 */
#include "modeldoc/meshnodes/meshes.h"

#include "meshprocessing/meshtransform.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/nameremap.h"

CLASS(CModelDocMeshHolder, CModelDocNode)
MODEL_NODE(Mesh, CModelDocMesh, CModelDocMeshHolder, .parents = {"RootNode"}, .traits = MODELDOC_TRAIT_2)
MODEL_NODE(RenderMesh, CModelDocRenderMesh, CModelDocMesh, .names = NAMES_RENDER_MESH,
           .reference = REFERENCE_RENDER_MESH, .parents = {"RenderMeshList"}, .icon = "rendermesh",
           .traits = MODELDOC_TRAIT_2)
MODEL_NODE(AggregateRenderMesh, CModelDocAggregateRenderMesh, CModelDocMeshHolder, .names = NAMES_RENDER_MESH,
           .parents = {"RenderMeshList"}, .traits = MODELDOC_TRAIT_2)

CPolygonMeshData& CModelDocMeshHolder::GetMeshForModify(int index) {
    MarkModified(); // the history now shares the mesh
    std::shared_ptr<CPolygonMeshData>& mesh = m_Meshes[index];
    // This has to follow MarkModified: a count taken earlier would miss the history's share, and
    // the edit would then change the undo state too.
    if (mesh.use_count() != 1) mesh = std::make_shared<CPolygonMeshData>(*mesh);
    return *mesh;
}

// The pointers stay owned by the node. The result counts the meshes of this node, not what the
// list held before.
int CModelDocMeshHolder::AppendMeshes(CUtlVector<CPolygonMeshData*>& meshes) const {
    for (const std::shared_ptr<CPolygonMeshData>& mesh : m_Meshes) meshes.push_back(mesh.get());
    return m_Meshes.Count();
}

void CModelDocMeshHolder::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    CModelDocNode::CopyFrom(source, flags);
    const auto* other = dynamic_cast<const CModelDocMeshHolder*>(&source);
    const auto isSingle = [](const CModelDocMeshHolder* node) { return dynamic_cast<const CModelDocMesh*>(node); };
    // CModelDocMesh reads m_Meshes[0] without a check, so it mustn't take over the list of an
    // aggregate, which can be empty. Between nodes of the same kind the pointers are copied, not
    // the meshes.
    if (other && !isSingle(other) == !isSingle(this)) m_Meshes = other->m_Meshes;
}

void CModelDocMeshHolder::Translate(const Vector& delta) {
    matrix3x4_t matrix;
    matrix.SetColumn(3, delta);
    for (int i = 0; i < m_Meshes.Count(); ++i) TransformPolygonMeshData(GetMeshForModify(i), matrix);
}

void CModelDocMeshHolder::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    for (int i = 0; i < m_Meshes.Count(); ++i) ScalePolygonMeshData(GetMeshForModify(i), settings.GetScaleVector());
}

bool CModelDocMeshHolder::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = CModelDocNode::RemapReferences(table);
    for (int i = 0; i < m_Meshes.Count(); ++i) {
        // The names are remapped in a copy first, so a mesh without a matching bone is neither
        // cloned nor marked as modified.
        CUtlVector<CUtlString> bones = m_Meshes[i]->GetStringList();
        if (!table.RemapStringList(bones, nullptr)) continue;
        GetMeshForModify(i).SetStringList(bones);
        any = true;
    }
    return any;
}
