/*
 * Keeps a scale for each bone name in a node, saves and loads these pairs, and follows bones that
 * are renamed.
 */
#include "modeldoc/gamedata/scalesets.h"

#include "modeldoc/editorsupport.h"

MODEL_NODE(ScaleSet, CModelDocScaleSet, CModelDocNode, .names = NAMES_SCALE_SET, .reference = REFERENCE_SCALE_SET,
           .parents = {"ScaleSetList"}, .icon = "bone",
           .description = "A set of bone scale multipliers. Used to create alternate proportions for skeletal meshes.",
           .traits = MODELDOC_TRAIT_1)

void CModelDocScaleSet::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New scaleset name:", "name_prompt");
}

bool CModelDocScaleSet::RemapReferences(const CModelDocNameRemapTable& table) {
    // The names are changed in a copy, which goes through Set only if one of them was affected.
    ModelDocBoneScales_t scales = m_BoneScales;
    const bool any = RemapNames(scales.m_Scales, table);
    if (any) Set(&CModelDocScaleSet::m_BoneScales, scales);
    // The base call stands left of || so that it runs even when a scale was renamed.
    return CModelDocNode::RemapReferences(table) || any;
}

void SaveValue(const ModelDocBoneScales_t& scales, KeyValues3& stored, CKV3TransferSaveContext&) {
    SaveNamedNumbers(scales.m_Scales, "bone", "scale", stored);
}

void LoadValue(ModelDocBoneScales_t& scales, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // Cleared first, so that no earlier scales remain among the loaded ones. If a bone is stored
    // twice, the later scale wins.
    scales.m_Scales.clear();
    for (const auto& [bone, scale] : LoadNamedNumbers(stored, "bone", "scale")) scales.m_Scales[bone] = scale;
}

void ChangeValue(ModelDocBoneScales_t& scales) { scales.m_Scales["changed"] += 0.5f; }
