/*
 * Declares a node with an offset for root bones and a table of scales by bone name. The table is
 * wrapped in a struct of its own so that it can be a field with its own functions for saving,
 * loading and changing.
 */
#pragma once
// Sets of scales for a model's bones, which give it other proportions.

#include "mathlib/decl_types.h"
#include "modeldoc/namednumbers.h"
#include "modeldoc/node.h"

struct ModelDocBoneScales_t {
    ModelDocNamedNumbers m_Scales;
    // Being defaulted, this also compares members that are added later.
    bool operator==(const ModelDocBoneScales_t&) const = default;
};
void ChangeValue(ModelDocBoneScales_t& scales);
CUSTOM_TYPE(ModelDocBoneScales_t)

class CModelDocScaleSet final : public CModelDocNode {
public:
    FIELDS(CModelDocScaleSet)
    FIELD(Vector, m_vRootOffset, {}, .key = "root_offset", .label = "Root Offset",
          .help = "Root offset vector will be added to the position of all root bones")
    FIELD(ModelDocBoneScales_t, m_BoneScales, {}, .key = "scales")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ScaleSetEditor"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
};
