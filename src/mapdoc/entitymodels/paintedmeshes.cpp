// The map remembers the vertices of painted models, for the day when their files change.

#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/snapshots/meshsnapshot.h"

// Draw calls are grouped by mesh because a snapshot holds a whole mesh. A node without extra
// vertex data stops here unless its model has changed; a changed model goes on, so that snapshots
// which exist for its meshes are told.
void CModelHelper::UpdateMeshSnapshots(bool hasModelChanged) {
    CMapRootElement* root = GetOwnerNode() && m_pInstance ? GetOwnerNode()->GetRootElement() : nullptr;
    if (!root || (!GetExtraVertexData(*GetOwnerNode()) && !hasModelChanged)) return;
    std::map<int, std::vector<MapModelDrawCall_t>> meshes;
    for (const MapModelDrawCall_t& call : m_pInstance->GetDrawCalls()) meshes[call.mesh].push_back(call);

    const CDisableUndo disableUndo; // it follows from the model
    for (const auto& [mesh, calls] : meshes) {
        std::vector<int> painted;
        for (const MapModelDrawCall_t& call : calls)
            if (GetExtraVertexField(*GetOwnerNode(), mesh, call.drawCall, "VertexPaintBlendParams"))
                painted.push_back(call.drawCall);
        const CUtlString name = m_pInstance->GetMeshName(mesh);
        CDmeReferencedMeshSnapshot* snapshot = painted.empty()
                                                   ? FindMeshSnapshot(*root, m_pInstance->GetModelName(), name)
                                                   : FindOrCreateMeshSnapshot(*root, m_pInstance->GetModelName(), name);
        // The order counts: SetUser runs for each snapshot that was found, with an empty list too
        // when the mesh has no paint. A mesh is then skipped if it has no paint, or if SetUser
        // returned false while the model stayed the same.
        if (!snapshot || (!snapshot->SetUser(this, painted) && !hasModelChanged) || painted.empty()) continue;
        std::vector<MeshDrawCallVertices_t> vertices;
        // Draw calls without paint go in as well, in the order of GetDrawCalls. The bytes are only
        // a view of what the loaded model has, so Update has to run while the instance lives.
        for (const MapModelDrawCall_t& call : calls) {
            MapModelVertices_t source = m_pInstance->GetVertices(mesh, call.drawCall);
            vertices.push_back({std::move(source.positions),
                                std::move(source.normals),
                                std::move(source.texcoords),
                                call.material.GetName(),
                                source.bytes});
        }
        snapshot->Update(vertices, root->GetMapDoc());
    }
}

// Of a node in a prefab, that is the root of the prefab's map.
void CModelHelper::OnRemovedFromMapDoc(CMapDoc*) {
    if (CMapRootElement* root = GetOwnerNode()->GetRootElement()) RemoveMeshSnapshotUser(*root, this);
}
