/*
 * Scales the child's root motion and the feet's way to their next stance by one factor, so that
 * steps and speed stay matched.
 */
#include "animgraph/nodes/slowdownonslopes.h"

#include "animgraph/convars.h"
#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CSlowDownOnSlopesUpdateNode, CUnaryUpdateNode)

float CSlowDownOnSlopesUpdateNode::GetSpeedFactor(CAnimUpdateContext& context) const {
    if (!animgraph_slowdownonslopes_enabled.GetOrDefault()) return 1;
    const float cosine = context.GetVectorValue(AnimVectorSource::SlopeNormal).z;
    // With a unit normal, a slope of 60 degrees has cosine 0.5, and at strength 1 the factor is
    // 0.25. A greater strength slows more.
    const float factor = cosine * cosine / m_flSlowDownStrength;
    return factor >= 0 ? std::min(factor, 1.0f) : 0; // also for no number
}

CRootMotion CSlowDownOnSlopesUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CUnaryUpdateNode::GetMovementInfo(context);
    // Kept aside because the scaling below would slow the turning too.
    const float yaw = motion.m_deltaTransform.yaw;
    motion *= GetSpeedFactor(context);
    motion.m_deltaTransform.yaw = yaw;
    return motion;
}

void CSlowDownOnSlopesUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                                CFootMotionArray& feet) const {
    if (!m_pChildNode) return;
    m_pChildNode->GetCachedFootMotion(context, root, feet);
    const float factor = GetSpeedFactor(context);
    // Runs after the child has filled the array; only the distance shrinks, not the yaw.
    for (CFootMotionState& foot : feet.Feet())
        foot.m_toNextStance = {foot.m_toNextStance.Position() * factor, foot.m_toNextStance.yaw};
}
