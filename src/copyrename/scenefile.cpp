#include "copyrename/scenefile.h"

#include "copyrename/names.h"

#include <algorithm>

void CCopyRename_SceneFile::CopySettingsFrom(const CCopyRename_Base& other) {
    CCopyRename_Base::CopySettingsFrom(other);
    if (const auto* scene = dynamic_cast<const CCopyRename_SceneFile*>(&other)) m_Materials = scene->m_Materials;
}

void CCopyRename_SceneFile::AddMaterial(TextView path, TextView alternateName) {
    SceneMaterial_t material{NormalizeFileName(path), alternateName};
    if (material.name.empty()) return;
    material.name = SetExtension(material.name, "kmat");
    if (material.alternateName == material.name) material.alternateName.clear();
    const auto known = std::ranges::find(m_Materials, material.name, &SceneMaterial_t::name);
    if (known == m_Materials.end())
        m_Materials.push_back(std::move(material));
    else if (known->alternateName.empty())
        known->alternateName = material.alternateName;
}
