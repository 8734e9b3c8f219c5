#include "modeldoc/gamedata/materialgroups.h"

#include "modeldoc/editorsupport.h"
#include "polygonmesh/polygonmeshdata.h"

#include <algorithm>

MODEL_NODE(BaseMaterialRemap, CModelDocBaseMaterialRemap, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .names = NAMES_MATERIAL_GROUP)
MODEL_NODE(DefaultMaterialGroup, CModelDocDefaultMaterialGroup, CModelDocBaseMaterialRemap,
           .parents = {"MaterialGroupList"}, .icon = "default_material_group",
           .description = "Specifies the materials that the model will render with by default. (Allows overriding the "
                          "materials inferred from the source FBX/DMX file.)")
MODEL_NODE(MaterialGroup, CModelDocMaterialGroup, CModelDocBaseMaterialRemap, .reference = REFERENCE_MATERIAL_GROUP,
           .parents = {"MaterialGroupList"}, .icon = "material_group",
           .description = "A list of mutually-exclusive materials (skins) that the game can dynamically select "
                          "between.",
           .traits = MODELDOC_TRAIT_1)
MODEL_NODE(ReplaceMeshMaterials, CModelDocMeshModifier_MaterialReplace, CModelDocBaseMeshModifier,
           .icon = "material_group", .description = "Replace materials on an input mesh")

const MaterialRemap_t* FindMaterialRemap(std::span<const MaterialRemap_t> remaps, const char* material) {
    CResourceName name;
    if (!name.SetWithExtension(material, ResourceType("kmat")) || name.IsEmpty()) return nullptr;
    const auto found = std::ranges::find(remaps, name, &MaterialRemap_t::m_From);
    return found == remaps.end() ? nullptr : &*found;
}

void CModelDocMaterialGroup::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New material group name:", "name_prompt");
}

void CModelDocMeshModifier_MaterialReplace::Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList&) {
    for (int i = 0; i < mesh.GetMaterialCount(); ++i)
        if (const MaterialRemap_t* remap = FindMaterialRemap(m_Remaps, mesh.GetMaterialName(i)))
            mesh.SetMaterialName(i, remap->m_To.GetName());
}

// --- For editors ----------------------------------------------------------------------------------------

std::optional<CModelDocMaterialRemapList> CModelDocMaterialRemapList::Find(CModelDocNode& node) {
    if (auto* group = dynamic_cast<CModelDocBaseMaterialRemap*>(&node))
        return CModelDocMaterialRemapList(node, group->m_Remaps);
    if (auto* modifier = dynamic_cast<CModelDocMeshModifier_MaterialReplace*>(&node))
        return CModelDocMaterialRemapList(node, modifier->m_Remaps);
    return {};
}

int CModelDocMaterialRemapList::FindRemap(const char* material) const {
    const MaterialRemap_t* remap = FindMaterialRemap(m_Remaps, material);
    return remap ? int(remap - m_Remaps.data()) : -1;
}

int CModelDocMaterialRemapList::AddRemap(const char* from, const char* to) {
    SetCount(GetCount() + 1);
    SetRemapFrom(GetCount() - 1, from);
    SetRemapTo(GetCount() - 1, to);
    return GetCount() - 1;
}

void CModelDocMaterialRemapList::SetCount(int count) {
    if (count == GetCount() || count < 0) return;
    m_Owner.MarkModified();
    m_Remaps.resize(count);
}

void CModelDocMaterialRemapList::SetName(CResourceName& name, const char* material) {
    CResourceName wanted;
    wanted.SetForcingType(material, ResourceType("kmat"));
    if (wanted == name) return;
    m_Owner.MarkModified();
    name = wanted;
}
