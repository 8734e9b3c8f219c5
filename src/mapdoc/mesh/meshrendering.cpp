#include "mapdoc/mesh/meshrendering.h"

bool CMapMeshRenderData::Update(const CMapMeshBase& node, bool showsSubdivision) {
    const CTolmerPolyMesh& mesh = node.GetPolyMesh();
    std::vector<MeshRenderMaterial_t> materials;
    for (const CTolmerPolyMesh::MaterialSlot& slot : mesh.GetMaterialSlots()) {
        constexpr uint32_t kHidden = 1; // by the user's choice
        const uint32_t flags = mesh.GetMaterialFlags(int(materials.size()));
        materials.push_back({flags & kHidden ? CResourceHandle() : CResourceHandle(slot.material), flags});
    }
    return m_RenderData.Update(mesh, materials, {.useSubdivision = showsSubdivision}) > 0;
}

const CPolygonMeshInstanceRenderData* CMapMeshRenderData::UpdateInstance(const CMapMeshBase& node,
                                                                         const CMapMeshBase::InstanceIDs& instances) {
    const MeshInstanceData_t* data = node.FindInstanceData(instances);
    if (!data) {
        m_Instances.erase(instances);
        return nullptr;
    }
    Instance& instance = m_Instances[instances];
    if (instance.materials != data->materials) {
        instance.materials = data->materials;
        instance.renderData.ClearMaterialOverrides();
        for (int i = 0; i < data->materials.Count(); ++i)
            if (!data->materials[i].IsEmpty())
                instance.renderData.SetMaterialOverride(i, LoadMaterial(data->materials[i]));
    }
    instance.renderData.UpdateRenderData(node.GetPolyMesh(), m_RenderData, data->cornerStreams);
    return &instance.renderData;
}
