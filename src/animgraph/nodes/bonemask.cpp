/*
 * Mixes two children, with separate rules for the pose, the root motion and the feet. The pose is
 * only recorded here, as an operation on the handles of both children with a mask and a weight.
 * Root motion and feet look at neither of these but go by m_flRootMotionBlend, where 0 is child 1
 * and 1 is child 2.
 */
#include "animgraph/nodes/bonemask.h"

#include "animgraph/nodes/children.h"

UPDATE_NODE_CLASS(CBoneMaskUpdateNode, CBinaryUpdateNode)

void CBoneMaskUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    // Without the blend scale the weight is 1, and the parameter isn't read.
    const BoneMaskBlend blend{.mask = m_nWeightListIndex,
                              .weight =
                                  m_bUseBlendScale ? context.GetFloatValue(m_blendValueSource, m_hBlendParameter) : 1,
                              .space = m_blendSpace};
    SetPoseHandle(context,
                  context.AddPoseOperation<CBoneMaskPoseOperation>(
                      *this, GetPoseOf(m_pChild1, context), GetPoseOf(m_pChild2, context), blend));
}

PositionAndYaw_t CBoneMaskUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    const PositionAndYaw_t a = m_pChild1 ? m_pChild1->GetFullCycleMotion(context) : PositionAndYaw_t();
    const PositionAndYaw_t b = m_pChild2 ? m_pChild2->GetFullCycleMotion(context) : PositionAndYaw_t();
    // A missing child counts as standing still and slows the other down: 40 units from child 1, no
    // child 2 and a blend of 0.25 leave 30.
    return a + (b - a) * m_flRootMotionBlend;
}

PositionAndYaw_t CBoneMaskUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    const PositionAndYaw_t a = m_pChild1 ? m_pChild1->GetMotionToCycleEnd(context, fromCycle) : PositionAndYaw_t();
    const PositionAndYaw_t b = m_pChild2 ? m_pChild2->GetMotionToCycleEnd(context, fromCycle) : PositionAndYaw_t();
    return a + (b - a) * m_flRootMotionBlend;
}

CRootMotion CBoneMaskUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const CRootMotion a = GetMovementOf(m_pChild1, context), b = GetMovementOf(m_pChild2, context);
    return a + (b - a) * m_flRootMotionBlend;
}

void CBoneMaskUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                        CFootMotionArray& feet) const {
    feet = GetFeetOf(m_pChild1, context, root, feet.Count());
    // Without child 2 the feet stay as child 1 has them, not scaled down as the root motion is.
    if (!m_pChild2) return;
    const CFootMotionArray others = GetFeetOf(m_pChild2, context, root, feet.Count());
    for (int i = 0; i < feet.Count(); ++i) {
        CFootMotionState foot = BlendFootMotion(m_flRootMotionBlend, feet[i], others[i]);
        // The rotation offsets stay those of child 1, so they are put back after the blend.
        foot.m_trajectory.m_flRotationOffset = feet[i].m_trajectory.m_flRotationOffset;
        foot.m_nextTrajectory.m_flRotationOffset = feet[i].m_nextTrajectory.m_flRotationOffset;
        // Timing comes whole from one child, so that the foot steps just as it does there.
        CopyFootTiming(foot, m_footMotionTiming == BinaryNodeChildOption::Child2 ? others[i] : feet[i]);
        feet[i] = foot;
    }
}
