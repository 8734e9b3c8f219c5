/*
 * Corrects the child's remaining motion toward a point on the path. PreUpdate stores the target
 * and works out a movement and a yaw, and GetMovementInfo adds them to the child's motion, so
 * PreUpdate has to run first. The target is kept in world space between updates, until Reset drops
 * it.
 */
#include "animgraph/nodes/waypointhelper.h"

#include "animgraph/graph.h"
#include "animgraph/headings.h"
#include "animgraph/movement/movement.h"
#include "animgraph/updatecontext.h"

#include <cmath>

CLASS(WayPointHelperInstanceData, void, .name = "BlendNode")
UPDATE_NODE_CLASS(CWayPointHelperUpdateNode, CUnaryUpdateNode)

void CWayPointHelperUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<WayPointHelperInstanceData>();
}

void CWayPointHelperUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    WayPointHelperInstanceData& data = context.Get(m_data);
    data.m_bStopUpdatingWaypointPos = data.m_bHasWaypointPos = false;
    CUnaryUpdateNode::Reset(context, startCycle);
}

void CWayPointHelperUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    const CMovementComponentUpdater* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    if (!ShouldEvaluateLogic(context) || !movement) return;
    WayPointHelperInstanceData& data = context.Get(m_data);
    // Cleared here so that the returns below leave no correction from an earlier update.
    data.m_vMovement = {};
    data.m_vRotation = {};
    data.m_bStopUpdatingWaypointPos |= movement->GetData(context).m_bGoalChanged;
    if (!m_pChildNode) return;
    const float cycle = m_pChildNode->GetCycle(context);
    if (cycle < m_flStartCycle) return;

    // After a goal change a stored target stays as it is, but if there is none yet, one is still
    // taken.
    const bool isFollowing = !data.m_bStopUpdatingWaypointPos || !data.m_bHasWaypointPos;
    if (isFollowing && !movement->GetPath(context).IsEmpty()) {
        data.m_vWaypointPosWS =
            m_bOnlyGoals ? movement->GetPath(context).GetGoal() : movement->GetNextWayPointPosition(context);
        data.m_bHasWaypointPos = true;
    }
    if (!data.m_bHasWaypointPos) return; // once found, a target also counts without a path
    const Vector animated = m_pChildNode->GetMotionToCycleEnd(context).Position();
    // Brought from world space into the local space of the start, to be compared with the child's
    // motion.
    const Vector target =
        InvertCTransform(context.GetSettings().m_startingLocalToWorld).TransformPoint(data.m_vWaypointPosWS);
    const float missing = target.Length() - animated.Length();
    if ((missing > 0 && !m_bPreventUndershoot) || (missing < 0 && !m_bPreventOvershoot)) return;
    // From 0.2 to 0.7, a cycle of 0.45 gives 0.5. Equal start and end cycles give 0/0 at that very
    // cycle, which fails the comparison below and becomes 0.
    const float progress = (cycle - m_flStartCycle) / (m_flEndCycle - m_flStartCycle);
    const float weight = progress >= 0 ? std::min(progress, 1.0f) : 0; // also for no number
    // With a target 120 away and 100 animated, half the weight adds 10 towards the target; a
    // negative difference pulls back.
    data.m_vMovement = VectorNormalized(target) * (weight * missing);
    constexpr float kShortest = 0.1f; // shorter ways have no direction
    if (std::hypot(target.x, target.y) >= kShortest && std::hypot(animated.x, animated.y) >= kShortest)
        data.m_vRotation.y = AngleDiff(GetHeading(target), GetHeading(animated));
}

CRootMotion CWayPointHelperUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const WayPointHelperInstanceData& data = context.Get(m_data);
    CRootMotion motion = CUnaryUpdateNode::GetMovementInfo(context);
    motion.m_deltaTransform += PositionAndYaw_t(data.m_vMovement, data.m_vRotation.y);
    return motion;
}
