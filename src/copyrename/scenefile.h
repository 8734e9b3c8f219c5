#pragma once

#include "copyrename/handler.h"

// A file of a modelling application. Models take over the materials that it names.
class CCopyRename_SceneFile : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    const CUtlVector<SceneMaterial_t>* GetMaterialList() const override { return &m_Materials; }
    void CopySettingsFrom(const CCopyRename_Base& other) override;

protected:
    // Each material once, by the name that it has as a file. Empty names are left out.
    void AddMaterial(TextView path, TextView alternateName = {});

    CUtlVector<SceneMaterial_t> m_Materials;
};
