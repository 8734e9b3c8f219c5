/*
 * Finds the materials that meshes show and builds the material groups of the model from them. Add
 * collects the files in m_Shown, and AddGroups writes one entry for each of them into each group,
 * so the meshes have to be added first.
 */
#include "modelload/materials.h"

#include "common/resourcename.h"
#include "iface/globals.h"
#include "modeldoc/gamedata/materialgroups.h"
#include "modelload/nodes.h"

#include <algorithm>

ResourceBinding_t* FindResource(uint64_t type, const CUtlString& name) {
    const auto resource = FixupResourceNameForType(type, name);
    if (!resource || resource->empty() || !g_pResourceSystem) return nullptr;
    return g_pResourceSystem->GetResourceBinding(resource->c_str());
}

CModel::Material ShownMaterials::Find(const CModelDocNode& user, const CUtlString& file) const {
    // A missing file brings a warning, but the lookup still goes ahead.
    if (g_pFullFileSystem && !file.empty() && !ResolveResourceFile(file, ResourceFile::Source) &&
        !ResolveResourceFile(file, ResourceFile::Compiled))
        WarnOfMissing(m_Errors, "material", file.c_str(), user);
    return FindResource(ResourceType("kmat"), file);
}

CModel::Material ShownMaterials::Add(const CModelDocNode& mesh, const CUtlString& name, const CUtlString& searchPath) {
    const auto [file, isNew] = m_Files.try_emplace({name, searchPath});
    if (isNew) {
        const MeshMaterial material = FindShownMaterial(m_Document, name.c_str(), searchPath);
        // Names that lead to the same file share one entry and gather there, where FindSkinRemap
        // can use them.
        auto shown = std::ranges::find(m_Shown, material.file, &MeshMaterial::file);
        if (shown == m_Shown.end()) shown = m_Shown.insert(shown, {.names = {}, .file = material.file});
        shown->names.insert(shown->names.end(), material.names.begin(), material.names.end());
        file->second = material.file;
    }
    return Find(mesh, file->second);
}

void ShownMaterials::AddGroups(CModel& model) const {
    // The reference is used up before further groups are added, which may move the elements.
    MaterialGroup_t& first = model.m_MaterialGroups.emplace_back();
    first.m_name = "default";
    for (const MeshMaterial& shown : m_Shown)
        first.m_materials.push_back(FindResource(ResourceType("kmat"), shown.file));
    for (const auto* node : GetNodes<CModelDocMaterialGroup>(m_Document)) {
        MaterialGroup_t& group = model.m_MaterialGroups.emplace_back();
        group.m_name = node->GetName();
        // Same order as the default group: with A and B shown, a remap of B to C gives A, C.
        for (const MeshMaterial& shown : m_Shown) {
            const MaterialRemap_t* remap = FindSkinRemap(node->m_Remaps, shown);
            group.m_materials.push_back(remap ? Find(*node, remap->m_To.GetName())
                                              : FindResource(ResourceType("kmat"), shown.file));
        }
    }
}
