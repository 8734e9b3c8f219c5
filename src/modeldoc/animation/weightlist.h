/*
 * Holds weights by name and the node that keeps one set for bones and one for morphs, each with a
 * number for what isn't listed or for morphs as a whole.
 */
#pragma once
// Lists that say how much of an animation counts for each bone and morph.

#include "modeldoc/namednumbers.h"
#include "modeldoc/node.h"

struct ModelDocWeights_t {
    ModelDocNamedNumbers m_Weights;
    // Compares names and numbers, so an unchanged list can be told from an edited one.
    bool operator==(const ModelDocWeights_t&) const = default;
};
// Bones and morphs have the same data but separate types, so that overloads can pick the right key
// for the name when saving and loading.
struct ModelDocBoneWeights_t : ModelDocWeights_t {};
struct ModelDocMorphWeights_t : ModelDocWeights_t {};
// Takes the base, so one function serves both types.
void ChangeValue(ModelDocWeights_t& weights);
CUSTOM_TYPE(ModelDocBoneWeights_t)
CUSTOM_TYPE(ModelDocMorphWeights_t)

class CModelDocWeightList final : public CModelDocNode {
public:
    // The -1 below is for new nodes only; LoadKV3 turns a missing key into 0.
    FIELDS(CModelDocWeightList)
    FIELD(float, m_flDefaultWeight, 0, .key = "default_weight") // of bones that aren't listed
    FIELD(ModelDocBoneWeights_t, m_BoneWeights, {}, .key = "weights")
    FIELD(float, m_flMasterMorphWeight, -1, .key = "master_morph_weight")
    FIELD(ModelDocMorphWeights_t, m_MorphWeights, {}, .key = "morph_weights")
    END_FIELDS

    void LoadKV3(CKV3TransferLoadContext& context) override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("WeightListEditor"); }
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "weightlist"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
};
