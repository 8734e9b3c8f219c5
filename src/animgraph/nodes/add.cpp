/*
 * Records an operation that adds the pose of the second child to that of the first, and combines
 * their motions to match. Root motions are chained, so the second is turned by the yaw of the
 * first, while feet are merged value by value through AddFootMotion.
 */
#include "animgraph/nodes/add.h"

#include "animgraph/nodes/children.h"
#include "animgraph/poses/additive.h"

UPDATE_NODE_CLASS(CAddUpdateNode, CBinaryUpdateNode)

void CAddUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(
        context,
        context.AddPoseOperation<CAddPoseOperation>(*this,
                                                    GetPoseOf(m_pChild1, context),
                                                    GetPoseOf(m_pChild2, context),
                                                    GetAdditiveMode(m_bApplyChannelsSeparately, m_bUseModelSpace)));
}

// --- Motion: one after the other ------------------------------------------------------------------------

PositionAndYaw_t CAddUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    PositionAndYaw_t motion;
    // An absent child adds nothing. The order matters: 10 units forward with a turn of 90 degrees,
    // then 5 forward, ends 10 ahead and 5 to the side.
    for (const CAnimUpdateNodeRef* child : {&m_pChild1, &m_pChild2})
        if (*child) motion = ConcatPositionYaw(motion, (*child)->GetFullCycleMotion(context));
    return motion;
}

PositionAndYaw_t CAddUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    PositionAndYaw_t motion;
    for (const CAnimUpdateNodeRef* child : {&m_pChild1, &m_pChild2})
        if (*child) motion = ConcatPositionYaw(motion, (*child)->GetMotionToCycleEnd(context, fromCycle));
    return motion;
}

CRootMotion CAddUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    return GetMovementOf(m_pChild1, context).Then(GetMovementOf(m_pChild2, context));
}

// --- Feet -----------------------------------------------------------------------------------------------

// As long as both together, in the direction between them.
static Vector CombineMotions(const Vector& a, const Vector& b) {
    const float lengthA = a.Length(), lengthB = b.Length();
    // Too short to be divided by its length, a vector gives no direction, and the plain sum is
    // close enough.
    if (lengthA < 1e-5f || lengthB < 1e-5f) return a + b;
    // Unit vectors give both directions equal say: (3, 0, 0) and (0, 4, 0) make 7 units at 45
    // degrees, about (4.95, 4.95, 0), where a sum would be 5 long.
    return VectorNormalized(a / lengthA + b / lengthB) * (lengthA + lengthB);
}

static void AddFootMotion(CFootMotionState& foot, const CFootMotionState& added) {
    // Here the added motion comes first, so its yaw turns the foot's own.
    foot.m_toNextStance = ConcatPositionYaw(added.m_toNextStance, foot.m_toNextStance);
    // Only the offsets are added; the progression along the stride stays that of the foot.
    foot.m_trajectory.m_vOffset += added.m_trajectory.m_vOffset;
    foot.m_nextTrajectory.m_vOffset += added.m_nextTrajectory.m_vOffset;
    foot.m_vStancePosition += added.m_vStancePosition;
    foot.m_vMidpointPosition += added.m_vMidpointPosition;
    foot.m_vNextStancePosition += added.m_vNextStancePosition;
    foot.m_flStanceDirection += added.m_flStanceDirection;
    foot.m_flNextStanceDirection += added.m_flNextStanceDirection;
    foot.m_vToStrideStartPos = CombineMotions(foot.m_vToStrideStartPos, added.m_vToStrideStartPos);
}

void CAddUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                   CFootMotionArray& feet) const {
    feet = CombineFeet(*this, context, root, feet.Count(), &AddFootMotion);
}
