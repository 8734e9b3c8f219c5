/*
 * Collects the meshes below a document's render mesh list, one entry per node, and looks entries
 * up by name.
 */
#include "modeldoc/namedmeshes.h"

bool GetNamedMeshes(const CModelDoc& document, CUtlVector<ModelDocNamedMesh_t>& out) {
    if (!document.FindSingletonNode("RenderMeshList")) return false;
    int unnamed = 0;
    for (CModelDocNode* node : GetListedNodes(document, "RenderMeshList", "Node", ModelDocDepth::All)) {
        ModelDocNamedMesh_t mesh{node->GetName(), node, {}};
        if (node->GetMeshList(mesh.m_Meshes) < 1) continue;
        // Counts only nameless nodes that have meshes, so skipped ones leave no gap in the
        // numbers.
        if (mesh.m_Name.empty()) mesh.m_Name.Format("unnamed_%d", ++unnamed);
        out.push_back(std::move(mesh));
    }
    return true;
}

int FindNamedMesh(const CUtlVector<ModelDocNamedMesh_t>& meshes, const char* name) {
    for (int i = 0; i < meshes.Count(); ++i)
        if (K_stricmp_fast(meshes[i].m_Name, name) == 0) return i;
    return -1;
}
