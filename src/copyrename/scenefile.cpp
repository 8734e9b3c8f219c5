/*
 * Collects which material each mesh of a scene names, and makes the materials children of the
 * scene. Derived classes fill the list with AddMaterial; TakeOverMaterials replaces names by the
 * files it finds, and FindMaterial looks a mesh up. Meshes count as the same when
 * GetMeshMaterialNames gives equal lists for them, even if their names differ.
 */
#include "copyrename/scenefile.h"

#include "common/meshmaterials.h"

#include <algorithm>

void CCopyRename_SceneFile::CopySettingsFrom(const CCopyRename_Base& other) {
    CCopyRename_Base::CopySettingsFrom(other);
    if (const auto* scene = dynamic_cast<const CCopyRename_SceneFile*>(&other)) m_Materials = scene->m_Materials;
}

void CCopyRename_SceneFile::TakeOverMaterials(TextView searchPath) {
    for (SceneMaterial_t& material : m_Materials) {
        const MeshMaterial found = FindMeshMaterial(
            material.meshName, searchPath, [&](const std::string& file) { return FindContentFile(file); });
        // Without a file the earlier name stays and is still added as required.
        if (found.hasFile) material.name = found.file;
        if (!material.name.empty()) AddChildReference(material.name, EReferenceKind::Required);
    }
    m_bMaterialsListed = true;
}

const CUtlString* CCopyRename_SceneFile::FindMaterial(TextView meshName) const {
    const std::vector<std::string> names = GetMeshMaterialNames(meshName);
    const auto found = std::ranges::find_if(
        m_Materials, [&](const SceneMaterial_t& known) { return GetMeshMaterialNames(known.meshName) == names; });
    // Points into m_Materials, so it is invalid once the list grows or is cleared.
    return found == m_Materials.end() ? nullptr : &found->name;
}

void CCopyRename_SceneFile::AddMaterial(TextView meshName, TextView name, TextView alternateName) {
    if (meshName.empty()) return;
    const std::vector<std::string> names = GetMeshMaterialNames(meshName);
    SceneMaterial_t material{name, alternateName, meshName};
    // Must come before the comparisons below, which work on the final name.
    if (name.empty() && !names.empty()) material.name = names.front();
    if (material.alternateName == material.name) material.alternateName.clear();
    const auto known = std::ranges::find_if(m_Materials, [&](const SceneMaterial_t& other) {
        return other.name == material.name && GetMeshMaterialNames(other.meshName) == names;
    });
    // A repeated material only fills in an alternate name that the known one lacks.
    if (known == m_Materials.end())
        m_Materials.push_back(std::move(material));
    else if (known->alternateName.empty())
        known->alternateName = material.alternateName;
}
