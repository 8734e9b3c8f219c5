#include "animgraph/nodes/turnhelper.h"

#include "animgraph/cycles.h"
#include "animgraph/updatecontext.h"

CLASS(TurnHelperInstanceData, void, .name = "TurnHelperNode")
REFLECTED_CLASS(CTurnHelperUpdateNode, CUnaryUpdateNode)

void CTurnHelperUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<TurnHelperInstanceData>();
}

void CTurnHelperUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CUnaryUpdateNode::Reset(context, startCycle);
    TurnHelperInstanceData& data = context.Get(m_data);
    const float animated =
        m_bUseManualTurnOffset ? m_manualTurnOffset : CUnaryUpdateNode::GetFullCycleMotion(context).yaw;
    data.m_turnAmount = context.GetFloatValue(m_facingTarget) - animated;
    data.m_turnStartTime = context.GetTime() + m_turnStartTimeOffset;
}

void CTurnHelperUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    float& duration = context.Get(m_data).m_duration;
    duration = m_turnDuration;
    if (!m_pChildNode) return;
    const float childDuration = m_pChildNode->GetDuration(context);
    const float limit = m_bMatchChildDuration ? childDuration : m_turnDuration;
    duration = limit < 0 ? 0 : std::min(std::max(childDuration - m_turnStartTimeOffset, 0.0f), limit);
}

float CTurnHelperUpdateNode::GetProgress(CAnimUpdateContext& context, float time) const {
    const TurnHelperInstanceData& data = context.Get(m_data);
    return CalcCycleFromTime(data.m_turnStartTime, time, context.GetTimeScale(), data.m_duration, false);
}
float CTurnHelperUpdateNode::GetTurn(CAnimUpdateContext& context, float from, float to) const {
    const TurnHelperInstanceData& data = context.Get(m_data);
    return data.m_duration > 0 ? (GetProgress(context, to) - GetProgress(context, from)) * data.m_turnAmount : 0;
}

float CTurnHelperUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    if (m_pChildNode) return m_pChildNode->GetCycle(context);
    const bool isUpdated = GetLastUpdateId(context) == context.GetUpdateId();
    return GetProgress(context, isUpdated ? context.GetTime() : context.GetPreviousTime());
}
float CTurnHelperUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return m_pChildNode ? m_pChildNode->GetDuration(context) : m_turnDuration;
}
bool CTurnHelperUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    return (!m_pChildNode || m_pChildNode->IsFinished(context)) && GetProgress(context, context.GetPreviousTime()) >= 1;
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
    motion.yaw += data.m_turnAmount - GetTurn(context, data.m_turnStartTime, context.GetTime());
    return motion;
}
CRootMotion CTurnHelperUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CUnaryUpdateNode::GetMovementInfo(context);
    motion.m_deltaTransform.yaw += GetTurn(context, context.GetPreviousTime(), context.GetTime());
    return motion;
}
void CTurnHelperUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                          CFootMotionArray& feet) const {
    if (!m_pChildNode) return;
    m_pChildNode->GetCachedFootMotion(context, root, feet);
    const float start = context.GetPreviousTime();
    for (CFootMotionState& foot : feet.Feet())
        foot.m_toNextStance.yaw += GetTurn(context, start, start + foot.GetTimeToStrideEnd());
}
