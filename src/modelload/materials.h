#pragma once
// What a loaded model shows for the materials that its meshes name, by default and in each of its skins.

#include "common/meshmaterials.h"
#include "modeldata/model.h"

class CModelDoc;

// The resource of that name; null without a host, and for no name.
ResourceBinding_t* FindResource(uint64_t type, const CUtlString& name);

class ShownMaterials {
public:
    explicit ShownMaterials(const CModelDoc& document) : m_Document(document) {}

    // By default, for a material of a mesh. The folder is that of GetMaterialSearchPath.
    CModel::Material Add(const CUtlString& name, const CUtlString& searchPath);
    // The default materials and the skins, for all that were added.
    void AddGroups(CModel& model) const;

private:
    const CModelDoc& m_Document;
    // Models tell materials apart by their files, so a skin replaces all alike that share one.
    std::vector<MeshMaterial> m_Shown;
};
