/*
 * Resolves the names in a foot's settings to indices and measurements of the model, for the nodes
 * that move feet. CompileFoot goes from the target bone to the foot definition and then to the IK
 * chain, and returns what it has as soon as it can get no further.
 */
#include "footitem.h"

#include "animgraph/ik/ikchain.h"
#include "modeldata/model.h"

#include <algorithm>

// From the top of the leg to its end, in the bind pose.
static float GetChainLength(const IKChainData& chain, const CModel& model) {
    float length = 0;
    // Starts at 1 because each step measures back to the joint before. Joints at heights 40, 22
    // and 4 in a straight line give 18 + 18 = 36; a single joint gives 0.
    for (int joint = 1; joint < chain.m_Joints.Count(); ++joint) {
        const CTransform upper = model.GetBindModelTransform({}, chain.GetJointBoneIndex(model, joint - 1));
        const CTransform lower = model.GetBindModelTransform({}, chain.GetJointBoneIndex(model, joint));
        length += (lower.position - upper.position).Length();
    }
    return length;
}

FootFixedData_t CompileFoot(const FootItem_t& item, const CAnimGraphDoc_Node& node,
                            CAnimGraphDoc_CompileContext& context) {
    FootFixedData_t foot;
    foot.m_nTargetBoneIndex = FindBone(context, item.m_TargetBoneName);
    if (foot.m_nTargetBoneIndex < 0) context.Error(&node, "Invalid target bone for foot \"%s\"", item.m_FootName.Get());
    const CModel* model = context.GetModel();
    // The foot and the chain both come from the model, so without one only the target bone has
    // been dealt with.
    if (!model) return foot;

    const auto definition = std::ranges::find(model->m_Feet, item.m_FootName, &CFootDefinition::m_name);
    if (definition != model->m_Feet.end()) {
        // The index is the position in the model's m_Feet, so the third foot there gets 2,
        // wherever it stands in the node's own list.
        foot.m_nFootIndex = int32_t(definition - model->m_Feet.begin());
        foot.m_nAnkleBoneIndex = FindBone(context, definition->m_ankleBoneName);
        foot.m_vToeOffset = definition->m_vBallOffset;
        foot.m_vHeelOffset = definition->m_vHeelOffset;
        foot.m_flMaxRotationLeft = item.m_flMaxRotationLeft;
        foot.m_flMaxRotationRight = item.m_flMaxRotationRight;
        if (foot.m_nAnkleBoneIndex < 0)
            context.Error(&node,
                          "Failed to find ankle bone with name \"%s\".  Check the Feet settings of this model in "
                          "ModelDoc",
                          definition->m_ankleBoneName.Get());
    }

    foot.m_ikChainIndex = FindIKChain(item.m_IKChainName, node, context);
    if (foot.m_ikChainIndex < 0) return foot;
    const IKChainData* chain = &GetIKChains(*model)[foot.m_ikChainIndex];
    // The chain index is already set at this point, so a valid index does not imply that the
    // anchor bone and the length are filled in.
    if (chain->m_Joints.Count() < 3) return foot; // no leg
    foot.m_nIKAnchorBoneIndex = chain->GetJointBoneIndex(*model, 0);
    foot.m_flMaxIKLength = GetChainLength(*chain, *model);
    return foot;
}
