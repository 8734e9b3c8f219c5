/*
 * Scales the way that the child's animation covers, so that its end meets the goal of the path.
 * PostUpdate compares the rest of the animated way with the distance to the goal and stores a
 * scale and a weight; GetMovementInfo and GetFootMotion then apply both through ScaleWay, so that
 * body and feet cover matching ways.
 */
#include "animgraph/nodes/stopatgoal.h"

#include "animgraph/graph.h"
#include "animgraph/movement/movement.h"
#include "animgraph/updatecontext.h"

CLASS(StopAtGoalInstanceData, void, .name = "StopAtGoalNode")
UPDATE_NODE_CLASS(CStopAtGoalUpdateNode, CUnaryUpdateNode)

void CStopAtGoalUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<StopAtGoalInstanceData>();
}

void CStopAtGoalUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CUnaryUpdateNode::Reset(context, startCycle);
    context.Get(m_data) = {};
}

void CStopAtGoalUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    StopAtGoalInstanceData& data = context.Get(m_data);
    const CMovementComponentUpdater* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    // Without a goal the scale glides back to 1 from its last value, while the weight is kept, so
    // the speed doesn't jump.
    if (!movement || movement->GetPath(context).IsEmpty() || !m_pChildNode) {
        data.m_flScale = m_damping.GetDampedValue(data.m_flScale, 1, context.GetDeltaTime(), context.GetTimeScale());
        return;
    }
    data.m_flScale = 1;
    const float animated = m_pChildNode->GetMotionToCycleEnd(context).Position().Length();
    const float wanted = movement->GetGoalDistanceInModel(context);
    // Also keeps the division below from an animated way of almost nothing, or NaN.
    if (wanted > m_flOuterRadius || !(animated > 0.001f)) return;
    // With radii of 100 and 20, a goal 60 away and 50 still animated, the scale is 1.2 and the
    // weight 1 - 40 / 80 = 0.5, so ScaleWay multiplies by 1.1. Equal radii never divide by zero,
    // since whatever passes the test above is then within the inner one.
    data.m_flScale = std::max(std::min(wanted / animated, m_flMaxScale), m_flMinScale);
    data.m_flWeight =
        wanted <= m_flInnerRadius ? 1 : 1 - (wanted - m_flInnerRadius) / (m_flOuterRadius - m_flInnerRadius);
}

void CStopAtGoalUpdateNode::ScaleWay(CAnimUpdateContext& context, PositionAndYaw_t& motion) const {
    const StopAtGoalInstanceData& data = context.Get(m_data);
    motion = {motion.Position() * (1 + (data.m_flScale - 1) * data.m_flWeight), motion.yaw};
}

CRootMotion CStopAtGoalUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CUnaryUpdateNode::GetMovementInfo(context);
    ScaleWay(context, motion.m_deltaTransform);
    return motion;
}

void CStopAtGoalUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                          CFootMotionArray& feet) const {
    CUnaryUpdateNode::GetFootMotion(context, root, feet);
    for (CFootMotionState& foot : feet.Feet()) ScaleWay(context, foot.m_toNextStance);
}
