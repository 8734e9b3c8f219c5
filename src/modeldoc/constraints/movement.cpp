/*
 * Registers the nodes for look-at chains and movement settings and writes their records into the
 * key values of the compiled model. Chains are filed by the name of their node, while the movement
 * settings have one fixed member.
 */
#include "modeldoc/constraints/movement.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/nameremap.h"
#include "schemalib/serialize.h"

MODEL_NODE(LookAtChain, CModelDocLookAtChain, CModelDocGameData, .names = NAMES_LOOK_AT_CHAIN,
           .features = FEATURE_ANIMGRAPH, .parents = {"AnimMarkupTarget"}, .icon = "lookat_chain",
           .traits = MODELDOC_TRAIT_1)
MODEL_NODE(MovementSettings, CModelDocMovementSettings, CModelDocGameData, .features = FEATURE_ANIMGRAPH,
           .icon = "movementsettings",
           .description = "Settings for the character's speeds in different situations and movement settings for the "
                          "nav system and animgraph")

void CModelDocLookAtChain::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New lookat chain name:", "name_prompt");
}

void CModelDocLookAtChain::WriteModelKeyValues(KeyValues3& keyValues) const {
    // A copy, because the method is const and the written record must bear the node's name,
    // whatever m_Chain.m_Name holds.
    ModelLookAtChain_t chain = m_Chain;
    chain.m_Name = GetName();
    SaveObject(chain, *keyValues.FindOrCreateMember("LookAtList")->FindOrCreateMember(GetName()));
}

bool CModelDocLookAtChain::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = CModelDocGameData::RemapReferences(table);
    // The |= calls RemapString for each bone, even after one has changed. A short-circuiting ||
    // would stop at the first.
    for (ModelLookAtBone_t& bone : m_Chain.m_Bones) any |= table.RemapString(bone.m_Name, this);
    return any;
}

void CModelDocMovementSettings::WriteModelKeyValues(KeyValues3& keyValues) const {
    SaveObject(m_Settings, *keyValues.FindOrCreateMember("MovementSettings"));
}
