// How a character moves while its state machine blends from one state to another.
//
// Each state has a speed of its own. What a transition would lose or gain at once is kept as a velocity in the world
// that falls evenly to 0 while the blend lasts, and is added to the motion of the new state. It counts in the time of
// the node, as the blend does: what slows down the states slows it down, too.

#include "animgraph/nodes/children.h"
#include "animgraph/nodes/directions.h"
#include "animgraph/statemachine/statemachinenode.h"

static void AddVelocity(CAnimUpdateContext& context, CRootMotion& motion, const Vector& worldVelocity) {
    const Vector velocity = DirectionToModel(context, worldVelocity);
    const Vector way = velocity * context.GetDeltaTime();
    motion.m_deltaTransform += PositionAndYaw_t(way, 0);
    motion.m_vVelocityMS += velocity;
}

// In the node's time.
static Vector GetVelocityOf(CAnimUpdateContext& context, const CAnimUpdateNodeBase& child, float speed) {
    if (speed == 0) return {};
    return DirectionToWorld(context, child.GetCachedMovementInfo(context).m_vVelocityMS) / speed;
}

// Never more than was there at the transition: what the game moves doesn't get faster when slow motion ends.
static float GetSpeedOfKeptVelocity(const StateNodeInstanceData& data) {
    return std::min(data.m_flSpeed, data.m_flTransitionSpeed);
}
// In the time of the blend, which isn't that of clips that are kept in step with others.
static Vector GetVelocityInBlend(const StateNodeInstanceData& data) {
    const float speed = data.m_blend.m_flSpeed;
    return speed > 0 ? data.m_vTransitionVelocityDeltaWS * (GetSpeedOfKeptVelocity(data) / speed)
                     : data.m_vTransitionVelocityDeltaWS; // nothing jumps in a pause
}

bool CStateMachineUpdateNode::IsTransitionNew(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_transitionStartUpdateId == context.GetUpdateId();
}
float CStateMachineUpdateNode::GetVelocityProgress(CAnimUpdateContext& context,
                                                   const CStateNodeTransitionData& transition) const {
    return context.Get(m_data).m_blend.GetShareOf(transition.m_blendDuration.GetValue(context));
}

void CStateMachineUpdateNode::KeepRestOfVelocity(CAnimUpdateContext& context) const {
    const CStateNodeTransitionData* transition = GetCurrentTransition(context);
    context.Get(m_data).m_vTransitionVelocityDeltaWS *= transition ? 1 - GetVelocityProgress(context, *transition) : 0;
}

void CStateMachineUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    if (!IsTransitionNew(context)) return;
    StateNodeInstanceData& data = context.Get(m_data);
    const int from = data.m_sourceStateIndex, to = m_stateMachine.GetCurrentStateIndex(context);
    if (!m_stateData.IsValidIndex(from) || !m_stateData.IsValidIndex(to) || m_stateData[to].m_bExclusiveRootMotion ||
        HasNothingToShow(from)) {
        data.m_vTransitionVelocityDeltaWS = {};
        return;
    }
    const float speed = data.m_flTransitionSpeed = data.m_flSpeed;
    Vector velocity;
    if (const CAnimUpdateNodeBase* child = GetChildOf(from)) {
        data.m_vPrevTransitionVelocityDeltaWS = data.m_vTransitionVelocityDeltaWS;
        velocity = GetVelocityOf(context, *child, speed) + data.m_vTransitionVelocityDeltaWS;
    }
    if (const CAnimUpdateNodeBase* child = GetChildOf(to)) velocity -= GetVelocityOf(context, *child, speed);
    data.m_vTransitionVelocityDeltaWS = velocity;
}

CRootMotion CStateMachineUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const StateNodeInstanceData& data = context.Get(m_data);
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    CRootMotion motion = child ? child->GetCachedMovementInfo(context) : CRootMotion();
    const CStateNodeTransitionData* transition = GetCurrentTransition(context);
    if (!transition) return motion;
    const float progress = GetVelocityProgress(context, *transition);
    const float speed = GetSpeedOfKeptVelocity(data);
    const CAnimUpdateNodeBase* source = GetChildOf(data.m_sourceStateIndex);
    if (source && (progress == 0 || IsTransitionNew(context))) {
        motion = source->GetCachedMovementInfo(context);
        if (source->WasResetThisUpdate(context)) // it didn't move yet, but goes on as fast
            motion.m_deltaTransform = PositionAndYaw_t(motion.m_vVelocityMS * context.GetDeltaTime(), 0);
        AddVelocity(context, motion, data.m_vPrevTransitionVelocityDeltaWS * speed);
    } else if (progress < 1) {
        AddVelocity(context, motion, data.m_vTransitionVelocityDeltaWS * (speed * (1 - progress)));
    }
    return motion;
}

PositionAndYaw_t CStateMachineUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    PositionAndYaw_t motion = CSwitchUpdateNode::GetMotionToCycleEnd(context, fromCycle);
    if (!GetCurrentTransition(context)) return motion;
    const StateNodeInstanceData& data = context.Get(m_data);
    const float elapsed = data.m_blend.m_flSeconds;
    const Vector way = GetStoppingDisplacement(elapsed, GetBlendDuration(context), GetVelocityInBlend(data));
    return motion + PositionAndYaw_t(DirectionToModel(context, way), 0);
}

void CStateMachineUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                            CFootMotionArray& feet) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    if (!child) return;
    child->GetCachedFootMotion(context, root, feet);
    if (!GetCurrentTransition(context)) return;
    const StateNodeInstanceData& data = context.Get(m_data);
    const float elapsed = data.m_blend.m_flSeconds;
    const float duration = GetBlendDuration(context);
    const Vector velocity = GetVelocityInBlend(data);
    for (CFootMotionState& foot : feet.Feet()) {
        const float end = std::min(elapsed + foot.GetTimeToStrideEnd(), duration);
        const Vector way = GetStoppingDisplacementOver(elapsed, end, duration, velocity);
        foot.m_toNextStance += PositionAndYaw_t(root.InverseRotateVector(way), 0);
        if (IsTransitionNew(context)) foot.m_bFlag = true;
    }
}
