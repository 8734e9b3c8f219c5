/*
 * Finds which material a model shows for a name in a mesh, and edits the remaps that decide this.
 * FindShownMaterial starts with what FindMeshMaterial gives and lets an enabled default group
 * replace the file; FindSkinRemap then looks up a skin's remap for that result. The mesh modifier
 * uses the same lookup but writes the replacement into the mesh. Editors reach the remaps of
 * either kind of node through CModelDocMaterialRemapList, which marks the owner as modified before
 * it changes them.
 */
#include "modeldoc/gamedata/materialgroups.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/meshnodes/meshfiles.h"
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

const MaterialRemap_t* FindMaterialRemap(std::span<const MaterialRemap_t> remaps, std::span<const std::string> names) {
    // The names are the outer loop, so their order counts before that of the remaps. With names
    // {a, b} and remaps {b to x, a to y}, the result is a to y. It points into the caller's remaps
    // and is invalid once they are resized.
    for (const std::string& name : names) {
        const auto found = std::ranges::find(
            remaps, name, [](const MaterialRemap_t& remap) -> const std::string& { return remap.m_From.GetName(); });
        if (found != remaps.end()) return &*found;
    }
    return nullptr;
}

MeshMaterial FindShownMaterial(const CModelDoc& document, const char* name, const CUtlString& searchPath) {
    MeshMaterial material = FindMeshMaterial(name, searchPath);
    const auto groups =
        document.GetRootNode()->GetChildrenOfType<CModelDocDefaultMaterialGroup>(ModelDocDepth::All, FIND_ENABLED);
    for (const CModelDocDefaultMaterialGroup* group : groups) {
        // A global default ends the search before the remaps of this group or any later group are
        // looked at. The names stay, so a skin can still match by them.
        if (group->m_bUseGlobalDefault) {
            material.file = ToMaterialResource(group->m_GlobalDefaultMaterial).GetName();
            break;
        }
        const auto find = [&](const std::string& known) { return FindMaterialRemap(group->m_Remaps, {&known, 1}); };
        // This works on the names in place, so a later group goes on with what an earlier one
        // left. Only the last name that remains is looked up, and the file is tried after it.
        EndAtReplacedName(material.names, find);
        const MaterialRemap_t* remap = material.names.empty() ? nullptr : find(material.names.back());
        if (!remap) remap = find(material.file);
        // A group without a match passes the material on to the next group; the first one with a
        // match ends the loop.
        if (!remap) continue;
        material.file = remap->m_To.GetName();
        break;
    }
    return material;
}

const MaterialRemap_t* FindSkinRemap(std::span<const MaterialRemap_t> remaps, const MeshMaterial& shown) {
    // If a mesh names a, the default group shows b for it and the skin has remaps for both, the
    // one for b is taken.
    const MaterialRemap_t* remap = FindMaterialRemap(remaps, {&shown.file, 1});
    return remap ? remap : FindMaterialRemap(remaps, shown.names);
}

void CModelDocMaterialGroup::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New material group name:", "name_prompt");
}

void CModelDocMeshModifier_MaterialReplace::ApplyTo(const CModelDocNode& source, CPolygonMeshData& mesh, CBoneList&,
                                                    CModelDocErrorList&) {
    // The source node supplies the folder in which names are searched; Apply knows no source and
    // passes an empty one.
    Replace(mesh, GetMaterialSearchPath(source));
}

void CModelDocMeshModifier_MaterialReplace::Replace(CPolygonMeshData& mesh, const CUtlString& searchPath) const {
    // Each material is looked up once, by the name it has when its turn comes. Remaps a to b and b
    // to c therefore turn a into b, not c. The modifier must be in a document, because the lookup
    // needs its default groups.
    for (int i = 0; i < mesh.GetMaterialCount(); ++i)
        if (const MaterialRemap_t* remap = FindMaterialRemap(
                m_Remaps, FindShownMaterial(*GetDocument(), mesh.GetFullMaterialName(i), searchPath).names))
            mesh.SetMaterialName(i, remap->m_To.GetName());
}

// --- For editors ----------------------------------------------------------------------------------------

std::optional<CModelDocMaterialRemapList> CModelDocMaterialRemapList::Find(CModelDocNode& node) {
    // The two kinds of node share no base that holds m_Remaps, so each needs its own cast. The
    // result refers to the node and its vector and must not outlive them.
    if (auto* group = dynamic_cast<CModelDocBaseMaterialRemap*>(&node))
        return CModelDocMaterialRemapList(node, group->m_Remaps);
    if (auto* modifier = dynamic_cast<CModelDocMeshModifier_MaterialReplace*>(&node))
        return CModelDocMaterialRemapList(node, modifier->m_Remaps);
    return {};
}

int CModelDocMaterialRemapList::FindRemap(const char* material) const {
    const CResourceName from = ToMaterialResource(material);
    const auto found = std::ranges::find(m_Remaps, from, &MaterialRemap_t::m_From);
    // An empty name would match the empty remaps that SetCount adds, so it counts as not found.
    return from.IsEmpty() || found == m_Remaps.end() ? -1 : int(found - m_Remaps.begin());
}

int CModelDocMaterialRemapList::AddRemap(const char* from, const char* to) {
    // The setters index an existing element, so the list has to grow first.
    SetCount(GetCount() + 1);
    SetRemapFrom(GetCount() - 1, from);
    SetRemapTo(GetCount() - 1, to);
    return GetCount() - 1;
}

void CModelDocMaterialRemapList::SetCount(int count) {
    // A negative or unchanged count leaves the node unmodified. A smaller one drops remaps from
    // the end.
    if (count == GetCount() || count < 0) return;
    m_Owner.MarkModified();
    m_Remaps.resize(count);
}

void CModelDocMaterialRemapList::SetName(CResourceName& name, const char* material) {
    const CResourceName wanted = ToMaterialResource(material);
    // The comparison comes after the conversion, so text that gives the same resource doesn't mark
    // the node as modified.
    if (wanted == name) return;
    m_Owner.MarkModified();
    name = wanted;
}
