#include "animgraph/nodes/jumphelper.h"

#include "animgraph/nodes/directions.h"

ENUM_ROWS(JumpCorrectionMethod, JUMP_CORRECTION_METHODS)
REFLECTED_CLASS(CJumpHelperUpdateNode, CSequenceUpdateNode)

Vector CJumpHelperUpdateNode::GetRemainingMotion(CAnimUpdateContext& context) const {
    const ISequence* sequence = FindSequence(context, m_hSequence);
    const float from = std::max(m_flJumpStartCycle, GetPreviousCycle(context));
    return sequence ? sequence->GetMovement(from, m_flJumpEndCycle).Position() : Vector();
}

Vector CJumpHelperUpdateNode::GetTarget(CAnimUpdateContext& context) const {
    const Vector target = context.GetVectorValue(AnimVectorSource::VectorParameter, m_hTargetParam);
    return DirectionToModel(context, target - context.GetSettings().m_startingLocalToWorld.position);
}

CRootMotion CJumpHelperUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CSequenceUpdateNode::GetMovementInfo(context);
    const float now = GetCycle(context), previous = GetPreviousCycle(context), step = now - previous;
    if (!m_hTargetParam.IsValid() || now < m_flJumpStartCycle || previous > m_flJumpEndCycle) return motion;

    // The part of this update's way that belongs to the jump.
    const float inside = std::min(now, m_flJumpEndCycle) - std::max(previous, m_flJumpStartCycle);
    const Vector way = motion.m_deltaTransform.Position();
    Vector jump = inside == step ? way : way * (inside / step);
    const Vector rest = way - jump;
    const Vector remaining = GetRemainingMotion(context), target = GetTarget(context);
    float share = step / (m_flJumpEndCycle - previous);
    share = share > 0 ? std::min(share, 1.0f) : 0; // also for no number
    for (int axis = 0; axis < 3; ++axis) {
        if (!m_bTranslationAxis[axis]) continue;
        if (m_eCorrectionMethod == JumpCorrectionMethod::ScaleMotion && std::abs(remaining[axis]) > 0.5f)
            jump[axis] *= target[axis] / remaining[axis];
        else
            jump[axis] += share * (target[axis] - remaining[axis]);
    }
    motion.m_deltaTransform = {rest + jump, motion.m_deltaTransform.yaw};
    return motion;
}

float CJumpHelperUpdateNode::GetPlaybackSpeed(CAnimUpdateContext& context) const {
    const float cycle = GetCycle(context);
    if (!m_bScaleSpeed || !m_hTargetParam.IsValid() || cycle < m_flJumpStartCycle || cycle > m_flJumpEndCycle)
        return m_playbackSpeed;
    Vector remaining = GetRemainingMotion(context), target = GetTarget(context);
    for (int axis = 0; axis < 3; ++axis)
        if (!m_bTranslationAxis[axis]) remaining[axis] = target[axis] = 0;
    const float animated = remaining.Length(), wanted = target.Length();
    return animated > 0.001f && wanted > 0.001f ? m_playbackSpeed * animated / wanted : m_playbackSpeed;
}
