/*
 * Registers the node for lists of bone and morph weights and moves those weights between documents
 * and memory. Loading and saving go through the LoadValue and SaveValue overloads, which differ
 * only in the key that holds the name, "bone" or "morph". Renamed bones reach the node through
 * RemapReferences.
 */
#include "modeldoc/animation/weightlist.h"

#include "modeldoc/editorsupport.h"
#include "schemalib/transfer.h"

MODEL_NODE(WeightList, CModelDocWeightList, CModelDocNode, .names = NAMES_WEIGHT_LIST,
           .reference = REFERENCE_WEIGHT_LIST, .parents = {"WeightListList"}, .icon = "weightlist",
           .description = "A list of masking weights for bones in the skeleton. Used to specify portions of a skeleton "
                          "for blending or other animation operations.",
           .traits = MODELDOC_TRAIT_1)

void CModelDocWeightList::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New weightlist name:", "name_prompt");
}

void CModelDocWeightList::LoadKV3(CKV3TransferLoadContext& context) {
    // The base has to load first, since it leaves -1 in the member if the key is missing, and that
    // is then replaced. A new node, which never loads, keeps -1.
    CModelDocNode::LoadKV3(context);
    // Files from before there were weights of morphs mean 0.
    if (!context.CurrentObject()->FindMember("master_morph_weight")) m_flMasterMorphWeight = 0;
}

bool CModelDocWeightList::RemapReferences(const CModelDocNameRemapTable& table) {
    // Works on a copy, so the member changes only through Set, and only if a name was found. Morph
    // weights stay out of it because the table holds bones.
    ModelDocBoneWeights_t weights = m_BoneWeights;
    const bool any = RemapNames(weights.m_Weights, table);
    if (any) Set(&CModelDocWeightList::m_BoneWeights, weights);
    // The base is called first in the expression; behind "any" it would be skipped whenever a bone
    // matched.
    return CModelDocNode::RemapReferences(table) || any;
}

// --- Weights in documents: the first of several with one name counts --------------------------------------

static void LoadWeights(ModelDocWeights_t& weights, const char* nameKey, const KeyValues3& stored) {
    const auto loaded = LoadNamedNumbers(stored, nameKey, "weight");
    // Replaces the old weights as a whole. Building from a range keeps the entry that came first
    // for a name.
    weights.m_Weights = {loaded.begin(), loaded.end()};
}

void SaveValue(const ModelDocBoneWeights_t& weights, KeyValues3& stored, CKV3TransferSaveContext&) {
    SaveNamedNumbers(weights.m_Weights, "bone", "weight", stored);
}
void LoadValue(ModelDocBoneWeights_t& weights, const KeyValues3& stored, CKV3TransferLoadContext&) {
    LoadWeights(weights, "bone", stored);
}
void SaveValue(const ModelDocMorphWeights_t& weights, KeyValues3& stored, CKV3TransferSaveContext&) {
    SaveNamedNumbers(weights.m_Weights, "morph", "weight", stored);
}
void LoadValue(ModelDocMorphWeights_t& weights, const KeyValues3& stored, CKV3TransferLoadContext&) {
    LoadWeights(weights, "morph", stored);
}

// Makes the value differ from before on every call: the entry starts at 0, then holds 0.5, 1 and
// so on.
void ChangeValue(ModelDocWeights_t& weights) { weights.m_Weights["changed"] += 0.5f; }
