#pragma once
// The materials of a model: those it usually has, and alternative ones that a game selects by their group's name.

#include "modeldoc/materialremap.h"
#include "modeldoc/meshmodifier.h"

#include <span>

// Of several remaps of a material the first one counts; null when there is none.
const MaterialRemap_t* FindMaterialRemap(std::span<const MaterialRemap_t> remaps, const char* material);

class CModelDocBaseMaterialRemap : public CModelDocNode {
public:
    FIELDS(CModelDocBaseMaterialRemap)
    FIELD(CUtlVector<MaterialRemap_t>, m_Remaps, {}, .key = "remaps")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("MaterialGroupEditor"); }
};

class CModelDocDefaultMaterialGroup final : public CModelDocBaseMaterialRemap {
public:
    FIELDS(CModelDocDefaultMaterialGroup)
    FIELD(bool, m_bUseGlobalDefault, false, .key = "use_global_default")
    FIELD(CUtlString, m_GlobalDefaultMaterial, {}, .key = "global_default_material")
    END_FIELDS
};

class CModelDocMaterialGroup final : public CModelDocBaseMaterialRemap {
public:
    FIELDS(CModelDocMaterialGroup)
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

class CModelDocMeshModifier_MaterialReplace final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_MaterialReplace)
    FIELD(CUtlVector<MaterialRemap_t>, m_Remaps, {}, .key = "remaps")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("MaterialGroupEditor"); }
    void Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) override;
};
