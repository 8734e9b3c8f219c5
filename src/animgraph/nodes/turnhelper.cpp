/*
 * Spreads a yaw correction over time on top of the child's motion. Reset fixes the size of the
 * turn and starts its clock, PreUpdate moves the clock, and PostUpdate works out how long the turn
 * lasts. The motion queries then take their part from GetTurn, so root and feet follow the same
 * plan.
 */
#include "animgraph/nodes/turnhelper.h"

#include "animgraph/updatecontext.h"
#include "mathlib/angles.h"

#include <algorithm>

CLASS(TurnHelperInstanceData, void, .name = "TurnHelperNode")
UPDATE_NODE_CLASS(CTurnHelperUpdateNode, CUnaryUpdateNode)

void CTurnHelperUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<TurnHelperInstanceData>();
}

void CTurnHelperUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CUnaryUpdateNode::Reset(context, startCycle);
    TurnHelperInstanceData& data = context.Get(m_data);
    // Asks the base class, since this class's own override would add the amount left from the
    // previous turn.
    const float animated =
        m_bUseManualTurnOffset ? m_manualTurnOffset : CUnaryUpdateNode::GetFullCycleMotion(context).yaw;
    // A target of 170 with an animation that turns by -100 gives 270, which wraps to -90.
    data.m_turnAmount = WrapYaw(context.GetFloatValue(m_facingTarget) - animated); // the shorter way
    // Starting below zero delays the turn: with an offset of 0.5 the clock starts at -0.5, and
    // GetShare gives 0 until it passes zero.
    data.m_turn.Start(context, -m_turnStartTimeOffset);
}

void CTurnHelperUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    context.Get(m_data).m_turn.Resume(context);
}

void CTurnHelperUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    context.Get(m_data).m_turn.Update(context, true, context.GetTimeScale());
}

void CTurnHelperUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    float& duration = context.Get(m_data).m_duration;
    duration = m_turnDuration;
    if (!m_pChildNode) return;
    const float childDuration = m_pChildNode->GetDuration(context);
    const float limit = m_bMatchChildDuration ? childDuration : m_turnDuration;
    // The turn has to fit in what the child has left after the offset: a child of 2 seconds with
    // an offset of 0.5 gives 1.5 when matching, or 1 with a turn duration of 1.
    duration = limit < 0 ? 0 : std::min(std::max(childDuration - m_turnStartTimeOffset, 0.0f), limit);
}

static float GetShare(float seconds, float duration) {
    return duration > 0 ? std::clamp(seconds / duration, 0.0f, 1.0f) : 0;
}

// Takes the difference of two shares, so consecutive steps add up to the whole amount. For 90
// degrees over 1.5 seconds, going from 0.5 to 0.75 gives 15.
float CTurnHelperUpdateNode::GetTurn(CAnimUpdateContext& context, float from, float to) const {
    const TurnHelperInstanceData& data = context.Get(m_data);
    return (GetShare(to, data.m_duration) - GetShare(from, data.m_duration)) * data.m_turnAmount;
}

float CTurnHelperUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    if (m_pChildNode) return m_pChildNode->GetCycle(context);
    return context.Get(m_data).m_turn.GetShareOf(context.Get(m_data).m_duration);
}
float CTurnHelperUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return m_pChildNode ? m_pChildNode->GetDuration(context) : m_turnDuration;
}
bool CTurnHelperUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    const TurnHelperInstanceData& data = context.Get(m_data);
    // Tests the previous share, so that the update which completes the turn can still deliver its
    // motion.
    return (!m_pChildNode || m_pChildNode->IsFinished(context)) && data.m_turn.GetPreviousShareOf(data.m_duration) >= 1;
}

// --- Motion ---------------------------------------------------------------------------------------------

PositionAndYaw_t CTurnHelperUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    PositionAndYaw_t motion = CUnaryUpdateNode::GetFullCycleMotion(context);
    motion.yaw += context.Get(m_data).m_turnAmount;
    return motion;
}
PositionAndYaw_t CTurnHelperUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    PositionAndYaw_t motion = CUnaryUpdateNode::GetMotionToCycleEnd(context, fromCycle);
    const TurnHelperInstanceData& data = context.Get(m_data);
    motion.yaw += data.m_turnAmount - GetTurn(context, 0, data.m_turn.m_flSeconds);
    return motion;
}
CRootMotion CTurnHelperUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CUnaryUpdateNode::GetMovementInfo(context);
    const CAnimProgress& turn = context.Get(m_data).m_turn;
    motion.m_deltaTransform.yaw += GetTurn(context, turn.m_flPreviousSeconds, turn.m_flSeconds);
    return motion;
}
void CTurnHelperUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                          CFootMotionArray& feet) const {
    if (!m_pChildNode) return;
    m_pChildNode->GetCachedFootMotion(context, root, feet);
    // Begins where GetMovementInfo begins this update's step, so that feet and root turn alike.
    const float start = context.Get(m_data).m_turn.m_flPreviousSeconds;
    for (CFootMotionState& foot : feet.Feet())
        foot.m_toNextStance.yaw += GetTurn(context, start, start + foot.GetTimeToStrideEnd());
}
