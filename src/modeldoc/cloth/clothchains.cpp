/*
 * Registers the cloth nodes that keep their setup in tables, and keeps the bone names inside those
 * tables in step when names are remapped. The shared part is RemapJoints, which the chain and the
 * self-collision cluster run after the remapping of their base class. The creation wizard steps of
 * the chain and of imported cloth are set up here as well.
 */
#include "modeldoc/cloth/clothchains.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/nameremap.h"

#define CLOTH_CHAIN_IMAGE "game:tools/images/modeldoc_editor/outliner_icon_cloth_chain.png"
CLASS(CModelDocClothTableNode, CModelDocNode)
MODEL_NODE(ClothChain, CModelDocClothChain, CModelDocClothTableNode,
           .parents = {"Softbody", "ClothChain", "ClothVertexMap", "ClothCollisionGroup"}, .icon = CLOTH_CHAIN_IMAGE,
           .description = "Complex Cloth Chain", .traits = MODELDOC_TRAIT_6)
MODEL_NODE(ClothSelfCollisionCluster, CModelDocClothSelfCollisionCluster, CModelDocClothTableNode,
           .parents = {"Softbody"}, .icon = CLOTH_CHAIN_IMAGE, .description = "Cloth Fake Self-Collision Cluster")
MODEL_NODE(ImportedCloth, CModelDocImportedCloth, CModelDocClothTableNode, .parents = {"Softbody"},
           .icon = CLOTH_CHAIN_IMAGE, .description = "Imported Tessaline Cloth")

void CModelDocClothChain::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    KeyValues3& parameters = AddWizardStep(steps, "Pick the root of the chain", "cloth_chain_picker");
    // This is the key of m_RootBone, and the two must stay the same for the picked bone to reach
    // that attribute.
    parameters.SetMemberString("target_attribute", "root_bone");
    parameters.SetMemberInt("pick_type", REFERENCE_BONE);
}

// Needs static storage, because ListChoices takes it as a template argument.
static constexpr const char* kAlgorithmTexts[] = {"Joint to Joint Simple"};
const ToolAttrHooks CModelDocClothSelfCollisionCluster::kAlgorithms{.choices = ListChoices<kAlgorithmTexts>};

// Joints are bones.
static bool RemapJoints(CAuthClothDataTable& cloth, const CModelDocNameRemapTable& table, CModelDocNode* node) {
    bool any = false;
    for (int i = 0; i < cloth.m_Joints.GetArrayElementCount(); ++i) {
        KeyValues3& joint = *cloth.m_Joints.GetArrayElement(i);
        // Both columns hold bone names. If spine_1 becomes spine_2, the joint of that name
        // changes, and so does the parent entry of each joint that hangs on it.
        for (const CKV3MemberName column : {"joint_name", "joint_parent"}) {
            CUtlString name = joint.GetMemberString(column);
            // The name is a local copy, so the table is written, and the change reported, only
            // when the remapping has applied.
            if (!table.RemapString(name, node)) continue;
            joint.SetMemberString(column, name);
            any = true;
        }
    }
    return any;
}

bool CModelDocClothChain::RemapReferences(const CModelDocNameRemapTable& table) {
    const bool any = CModelDocNode::RemapReferences(table);
    // RemapJoints stands first on purpose: behind `any ||` it would be skipped whenever the base
    // class had changed something, and the joints would keep their old names.
    return RemapJoints(m_Chain, table, this) || any;
}

bool CModelDocClothSelfCollisionCluster::RemapReferences(const CModelDocNameRemapTable& table) {
    const bool any = CModelDocNode::RemapReferences(table);
    // The order matters as in the chain: the joints must be remapped whatever the base class
    // returned.
    return RemapJoints(m_Cluster, table, this) || any;
}

void CModelDocImportedCloth::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Only the kind is set, and the step's other members keep their defaults.
    steps.emplace_back().m_Kind = "wizard_import_legacy_cloth";
}
