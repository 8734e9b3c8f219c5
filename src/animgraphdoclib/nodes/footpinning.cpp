/*
 * Compiles a node that pins feet in place, with a timing source that says when. CompileItem builds
 * the data of one foot on top of CompileFoot, and Compile gathers these along with the parameters
 * if they are the source. CollectUsedIDs follows the same choice, so that a tag or parameter the
 * source does not read is not counted as used. Most problems are reported and compiling goes on,
 * but an invalid parameter ends it without a node.
 */
#include "animgraph/nodes/footpinning.h"

#include "footitem.h"

// One foot, with both a tag and a parameter. Which of them matters is up to m_eTimingSource on the
// node, so an item may carry an ID that has no effect at present.
struct CFootPinningItem {
    FIELDS(CFootPinningItem)
    FIELD(CUtlString, m_footName, {}, .label = "Foot", .metadata = {ChoiceOf("Foot")})
    FIELD(CUtlString, m_targetBoneName, {}, .label = "Target Bone", .metadata = {ChoiceOf("Bone")})
    FIELD(CUtlString, m_ikChainName, {}, .label = "IK Chain", .metadata = {ChoiceOf("IKChain")})
    FIELD(AnimTagID, m_tag, {}, .label = "Tag", .metadata = {ChoiceOf("Tag")})
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("BoolParameter")})
    FIELD(float, m_flMaxRotationLeft, 90, .label = "Max Left Rotation", .max = 180)
    FIELD(float, m_flMaxRotationRight, 90, .label = "Max Right Rotation", .max = 180)
    END_FIELDS

    void GetLabel(CUtlString& label) const { label = m_footName; }
};
CLASS(CFootPinningItem, void, .label = "Item", .elementLabel = CALL(CFootPinningItem::GetLabel))

// Keeps feet where they stand while something says so: the animation, a tag or a parameter.
class CAnimGraphDoc_FootPinningNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_FootPinningNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(CUtlVector<CFootPinningItem>, m_items, {}, .label = "Feet", .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(FootPinningTimingSource, m_eTimingSource, {}, .label = "Lock Timing Source")
    FIELD(float, m_flBlendTime, 0.2f, .label = "Blend Time")
    FIELD(float, m_flLockBreakDistance, 24, .label = "Lock Break Distance")
    FIELD(float, m_flMaxLegStraightAmount, 0.98f, .label = "Max Leg Straight Amount", .max = 1)
    FIELD(bool, m_bApplyFootRotationLimits, false, .label = "Limit Foot Rotation", .group = "Foot Rotation Limits")
    FIELD(CUtlString, m_hipBoneName, {}, .label = "Hip Bone", .group = "Foot Rotation Limits",
          .metadata = {ChoiceOf("Bone")})
    FIELD(bool, m_bApplyLegTwistLimits, false, .label = "Limit Leg Twist", .group = "Knee Twist Limits")
    FIELD(float, m_flMaxLegTwist, 25, .label = "Max Leg Twist Angle", .group = "Knee Twist Limits")
    FIELD(bool, m_bResetChild, true, .label = "Reset Child")
    END_FIELDS

    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    // Reports problems itself and returns a value in any case, so that each item gets its entry in
    // m_footInfo.
    FootFixedData_t CompileItem(const CFootPinningItem& item, CAnimGraphDoc_CompileContext& context) const;
};
REFLECTED_CLASS(CAnimGraphDoc_FootPinningNode, CAnimGraphDoc_Node, .label = "Foot Pinning",
                .metadata = {{"Color", 0x4e7b30ff}})

void CAnimGraphDoc_FootPinningNode::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    for (const CFootPinningItem& item : m_items) {
        // With Tag as the source only the parameters are ignored, with Parameter only the tags,
        // and with any other source both.
        if (m_eTimingSource != FootPinningTimingSource::Tag) used.Ignore(item.m_tag);
        if (m_eTimingSource != FootPinningTimingSource::Parameter) used.Ignore(item.m_param);
    }
    // Comes last, so that the exclusions are in place before the base class collects the IDs.
    CAnimGraphDoc_Node::CollectUsedIDs(used);
}

FootFixedData_t CAnimGraphDoc_FootPinningNode::CompileItem(const CFootPinningItem& item,
                                                           CAnimGraphDoc_CompileContext& context) const {
    FootFixedData_t foot = CompileFoot({item.m_footName,
                                        item.m_targetBoneName,
                                        item.m_ikChainName,
                                        item.m_flMaxRotationLeft,
                                        item.m_flMaxRotationRight},
                                       *this,
                                       context);
    // Looked up for every timing source and not checked, so a foot without a tag raises no message
    // here.
    foot.m_nTagIndex = context.GetTagIndex(item.m_tag);
    // Keeps the leg short of fully straight: a measured length of 36 with the default 0.98 gives
    // 35.28. Only a positive length is scaled, so a marker such as -1 for a leg that was not found
    // stays as it is.
    if (foot.m_flMaxIKLength > 0) foot.m_flMaxIKLength *= m_flMaxLegStraightAmount;
    if (foot.m_nFootIndex < 0) context.Error(this, "Failed to find foot with name \"%s\"", item.m_footName.Get());
    return foot;
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_FootPinningNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    if (m_items.IsEmpty()) context.Warning(this, "No feet defined; node will do nothing");
    CSmartPtr<CFootPinningUpdateNode> node(new CFootPinningUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    // A reference into the node, so the copy, the hip bone and the feet below are all written to
    // the node's own data.
    FootPinningPoseOpFixedData_t& settings = node->m_poseOpFixedData;
    CopySettings(*this, settings);
    settings.m_nHipBoneIndex = FindBone(context, m_hipBoneName);

    for (const CFootPinningItem& item : m_items) {
        if (m_eTimingSource == FootPinningTimingSource::Parameter) {
            const CAnimParamHandle parameter = context.GetParamHandle(item.m_param);
            // One bad parameter gives up the whole node, including the feet already done, and the
            // caller gets null. Skipping just this item's parameter would shift the later ones
            // against their feet.
            if (!parameter.IsValid()) return context.Error(this, "Invalid parameter"), nullptr;
            // Filled only for this timing source. Each pass then adds one parameter and one foot,
            // so m_params[i] belongs to m_footInfo[i]; for other sources m_params gets no entries
            // here.
            node->m_params.push_back(parameter);
            // Left out for nodes in ClientSimulate mode. It follows the validity test, so it is
            // asked only about parameters that were found.
            if (m_networkMode != AnimNodeNetworkMode::ClientSimulate) context.CheckParameterNetworked(item.m_param);
        }
        settings.m_footInfo.push_back(CompileItem(item, context));
    }
    return node;
}
