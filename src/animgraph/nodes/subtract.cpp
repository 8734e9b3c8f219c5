/*
 * Gives the difference between two children, child 1 minus child 2, for the pose, the root motion
 * and the feet. The pose is left to an operation in the recipe, while motions are subtracted here
 * at once. A child that isn't there counts as one that doesn't move.
 */
#include "animgraph/nodes/subtract.h"

#include "animgraph/nodes/children.h"
#include "animgraph/poses/additive.h"

UPDATE_NODE_CLASS(CSubtractUpdateNode, CBinaryUpdateNode)

void CSubtractUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    // The order of the two poses matters: the second is taken away from the first.
    SetPoseHandle(context,
                  context.AddPoseOperation<CSubtractPoseOperation>(
                      *this,
                      GetPoseOf(m_pChild1, context),
                      GetPoseOf(m_pChild2, context),
                      GetAdditiveMode(m_bApplyChannelsSeparately, m_bUseModelSpace)));
}

// --- Motion ---------------------------------------------------------------------------------------------

PositionAndYaw_t CSubtractUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    // If only child 2 is there, the result is its motion taken from zero, so it points backwards.
    const auto of = [&](const CAnimUpdateNodeRef& child) {
        return child ? child->GetFullCycleMotion(context) : PositionAndYaw_t();
    };
    return of(m_pChild1) - of(m_pChild2);
}
PositionAndYaw_t CSubtractUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    const auto of = [&](const CAnimUpdateNodeRef& child) {
        return child ? child->GetMotionToCycleEnd(context, fromCycle) : PositionAndYaw_t();
    };
    return of(m_pChild1) - of(m_pChild2);
}
CRootMotion CSubtractUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    return GetMovementOf(m_pChild1, context) - GetMovementOf(m_pChild2, context);
}

// --- Feet -----------------------------------------------------------------------------------------------

// As long as the lengths differ, in the direction of what one has over the other.
static Vector SubtractDirectionAndLength(const Vector& a, const Vector& b) {
    const float lengthA = a.Length(), lengthB = b.Length();
    // Too short a vector has no usable direction, and dividing by its length would blow up, so the
    // plain difference is taken.
    if (lengthA < 1e-5f || lengthB < 1e-5f) return a - b;
    // For (3, 0, 0) and (0, 1, 0) the directions differ by (1, -1, 0) and the lengths by 2, which
    // gives about (1.41, -1.41, 0). If b is the longer one, the factor is negative and the result
    // turns round.
    return VectorNormalized(a / lengthA - b / lengthB) * (lengthA - lengthB);
}

static void SubtractFootMotion(CFootMotionState& foot, const CFootMotionState& other) {
    // This one has a position and a yaw, so it is joined with the inverse; two equal steps cancel
    // out to no step at all.
    foot.m_toNextStance = ConcatPositionYaw(foot.m_toNextStance, other.m_toNextStance.Inverse());
    foot.m_trajectory.m_vOffset -= other.m_trajectory.m_vOffset;
    foot.m_nextTrajectory.m_vOffset -= other.m_nextTrajectory.m_vOffset;
    foot.m_vStancePosition -= other.m_vStancePosition;
    foot.m_vMidpointPosition -= other.m_vMidpointPosition;
    foot.m_vNextStancePosition -= other.m_vNextStancePosition;
    foot.m_flStanceDirection -= other.m_flStanceDirection;
    foot.m_flNextStanceDirection -= other.m_flNextStanceDirection;
    foot.m_vToStrideStartPos = SubtractDirectionAndLength(foot.m_vToStrideStartPos, other.m_vToStrideStartPos);
}

void CSubtractUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                        CFootMotionArray& feet) const {
    // CombineFeet gets the count from the old array before its result replaces that array.
    feet = CombineFeet(*this, context, root, feet.Count(), &SubtractFootMotion);
}
