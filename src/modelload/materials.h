#pragma once
// What a loaded model shows for the materials that its meshes name, by default and in each of its skins.

#include "common/meshmaterials.h"
#include "modeldata/model.h"

#include <map>

class CModelDoc;
class CModelDocErrorList;
class CModelDocNode;

// The resource of that name; null without a host, and for no name.
ResourceBinding_t* FindResource(uint64_t type, const CUtlString& name);

class ShownMaterials {
public:
    ShownMaterials(const CModelDoc& document, CModelDocErrorList& errors) : m_Document(document), m_Errors(errors) {}

    // By default, for a material of this node's mesh. The folder is that of GetMaterialSearchPath.
    CModel::Material Add(const CModelDocNode& mesh, const CUtlString& name, const CUtlString& searchPath);
    // The default materials and the skins, for all that were added.
    void AddGroups(CModel& model) const;

private:
    CModel::Material Find(const CModelDocNode& user, const CUtlString& file) const; // warns when there is no such file

    const CModelDoc& m_Document;
    CModelDocErrorList& m_Errors;
    std::map<std::pair<std::string, std::string>, std::string> m_Files; // by name and search path
    // Models tell materials apart by their files, so a skin replaces all alike that share one.
    std::vector<MeshMaterial> m_Shown;
};
