#pragma once
// Cloth that follows the bones of a model, set up in tables.

#include "modeldoc/cloth/clothtable.h"
#include "modeldoc/node.h"
#include "schemalib/platform_types.h"

class CModelDocClothTableNode : public CModelDocNode {
public:
    FIELDS(CModelDocClothTableNode)
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ClothChainAttrEditor"); }
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "ClothChain"); }
};

// Its joints hang on each other, from the root bone on.
class CModelDocClothChain final : public CModelDocClothTableNode {
public:
    FIELDS(CModelDocClothChain)
    FIELD(CUtlString, m_RootBone, {}, .key = "root_bone", .label = "Root Bone", .hidden = true, .editor = EDIT_BONE)
    FIELD(CAuthClothChain, m_Chain, {}, .key = "chain")
    END_FIELDS

    const char* GetTargetName() const override { return m_RootBone.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocClothChain::m_RootBone, name); }
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// Its joints keep away from each other.
class CModelDocClothSelfCollisionCluster final : public CModelDocClothTableNode {
public:
    static const ToolAttrHooks kAlgorithms;

    FIELDS(CModelDocClothSelfCollisionCluster)
    FIELD(int32_t, m_nAlgorithm, 0, .key = "algorithm", .label = "Algorithm", .editor = EDIT_CHOICES,
          .hooks = &kAlgorithms)
    FIELD(CAuthClothSelfCollisionCluster, m_Cluster, {}, .key = "chain")
    END_FIELDS

    bool RemapReferences(const CModelDocNameRemapTable& table) override;
};

// What an older cloth editor has saved, as it was.
class CModelDocImportedCloth final : public CModelDocClothTableNode {
public:
    FIELDS(CModelDocImportedCloth)
    FIELD(KeyValues3, m_Fx, KeyValues3(), .key = "fx")
    FIELD(KeyValues3, m_BoneAttributes, KeyValues3(), .key = "bone_attrs")
    FIELD(KeyValues3, m_RodAttributes, KeyValues3(), .key = "rod_attrs")
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};
