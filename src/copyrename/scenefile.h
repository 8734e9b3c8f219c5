#pragma once

#include "copyrename/handler.h"

// A file of a modelling application. Models take over the materials that it names.
class CCopyRename_SceneFile : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    const CUtlVector<SceneMaterial_t>* GetMaterialList() const override { return &m_Materials; }
    void CopySettingsFrom(const CCopyRename_Base& other) override;

    // Makes its materials its children. The folder is that of FindMeshMaterial.
    void TakeOverMaterials(TextView searchPath);

    const CUtlString* FindMaterial(TextView meshName) const; // its file, or null

protected:
    // Each material once. Without a file's name it gets the best one that its own leads to. Empty names are left out.
    void AddMaterial(TextView meshName, TextView name = {}, TextView alternateName = {});

    CUtlVector<SceneMaterial_t> m_Materials;
};
