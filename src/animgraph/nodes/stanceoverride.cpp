/*
 * Moves the next stance of each foot towards a stance from stored data or from a second child, by
 * a weight that a parameter can give. Both children are updated, but the second one only lends its
 * feet, never its pose.
 */
#include "animgraph/nodes/stanceoverride.h"

#include "animgraph/nodes/children.h"

ENUM_ROWS(StanceOverrideMode, STANCE_OVERRIDE_MODES)
CLASS(StanceInfo_t, void)
UPDATE_NODE_CLASS(CStanceOverrideUpdateNode, CUnaryUpdateNode)

void CStanceOverrideUpdateNode::Update(CAnimUpdateContext& context) const {
    context.UpdateChild(m_pChildNode);
    context.UpdateChild(m_pStanceSourceNode);
}

void CStanceOverrideUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                              CFootMotionArray& feet) const {
    CUnaryUpdateNode::GetFootMotion(context, root, feet);
    const float value = m_hParameter.IsValid() ? context.GetParameterValue(m_hParameter).Get<float>() : 1;
    // Written so that NaN also ends up as 0. With a weight of 0.25, a foot that would step to 10
    // and has a stance of 30 to go to steps to 15.
    const float weight = value > 0 ? std::min(value, 1.0f) : 0;
    const auto stepInto = [&](CFootMotionState& foot, const Vector& position, float direction) {
        if (position == Vector()) return; // the other animation doesn't have it on the ground
        foot.m_vNextStancePosition += (position - foot.m_vNextStancePosition) * weight;
        foot.m_flNextStanceDirection += (direction - foot.m_flNextStanceDirection) * weight;
    };
    if (m_eMode == StanceOverrideMode::Sequence) {
        // Stored stances belong to feet by index, so with another number of feet none of them is
        // applied.
        if (m_footStanceInfo.Count() != feet.Count()) return;
        for (int i = 0; i < feet.Count(); ++i)
            stepInto(feet[i], m_footStanceInfo[i].m_vPosition, m_footStanceInfo[i].m_flDirection);
    } else if (m_pStanceSourceNode) {
        // The source gets the same root and number of feet, so its results can be matched by
        // index.
        const CFootMotionArray source = GetFeetOf(m_pStanceSourceNode, context, root, feet.Count());
        for (int i = 0; i < feet.Count(); ++i)
            stepInto(feet[i], source[i].m_vNextStancePosition, source[i].m_flNextStanceDirection);
    }
}
