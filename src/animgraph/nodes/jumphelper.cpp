/*
 * Bends the motion of a sequence during its jump so that it ends at a target, and can change the
 * playback speed to suit the distance. Both GetMovementInfo and GetPlaybackSpeed compare the
 * motion that the animation has left with the target as seen now, so a target that moves is
 * followed on the way. For backward play the helpers mirror the cycles, which lets their callers
 * count upward from start to end.
 */
#include "animgraph/nodes/jumphelper.h"

#include "animgraph/nodes/directions.h"

ENUM_ROWS(JumpCorrectionMethod, JUMP_CORRECTION_METHODS)
REFLECTED_CLASS(CJumpHelperUpdateNode, CSequenceUpdateNode)

CJumpHelperUpdateNode::Range CJumpHelperUpdateNode::GetJump() const {
    // Played backward, a jump from 0.2 to 0.7 of the sequence runs from 0.3 to 0.8 of the play.
    if (m_playbackSpeed < 0) return {1 - m_flJumpEndCycle, 1 - m_flJumpStartCycle};
    return {m_flJumpStartCycle, m_flJumpEndCycle};
}
float CJumpHelperUpdateNode::GetPreviousCycleOfPlay(CAnimUpdateContext& context) const {
    return m_playbackSpeed < 0 ? 1 - GetPreviousCycle(context) : GetPreviousCycle(context);
}

Vector CJumpHelperUpdateNode::GetRemainingMotion(CAnimUpdateContext& context) const {
    const ISequence* sequence = FindSequence(context, m_hSequence);
    const Range jump = GetJump();
    // Motion before the jump is not corrected, so it does not count as part of what is left.
    const float from = std::max(jump.start, GetPreviousCycleOfPlay(context));
    if (!sequence) return {};
    // Mirrored cycles are turned back into those of the sequence: from 0.4 to 0.8 of a backward
    // play is its movement from 0.6 to 0.2.
    return (m_playbackSpeed < 0 ? sequence->GetMovement(1 - from, 1 - jump.end) : sequence->GetMovement(from, jump.end))
        .Position();
}

// Whether the animation turns round on its way along the axis, as a jump does in its height.
bool CJumpHelperUpdateNode::GoesBack(CAnimUpdateContext& context, int axis) const {
    const ISequence* sequence = FindSequence(context, m_hSequence);
    if (!sequence) return false;
    const auto getWay = [&](float share) {
        const float cycle = m_flJumpStartCycle + (m_flJumpEndCycle - m_flJumpStartCycle) * share;
        return sequence->GetMovement(m_flJumpStartCycle, cycle).Position()[axis];
    };
    constexpr int kSamples = 32;
    constexpr float kNothing = 0.5f;
    // The sign makes the whole way count as positive, so that one test serves both directions.
    const float direction = getWay(1) < 0 ? -1 : 1;
    float farthest = 0;
    for (int i = 1; i <= kSamples; ++i) {
        const float way = getWay(float(i) / kSamples) * direction;
        // Heights of 0, 20, 40 and 20 turn round at the last one, 20 below the farthest. Dips of
        // up to kNothing are ignored.
        if (way < farthest - kNothing) return true;
        farthest = std::max(farthest, way);
    }
    return false;
}

Vector CJumpHelperUpdateNode::GetTarget(CAnimUpdateContext& context) const {
    return PointToModel(context, context.GetVectorValue(AnimVectorSource::VectorParameter, m_hTargetParam));
}

CRootMotion CJumpHelperUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion motion = CSequenceUpdateNode::GetMovementInfo(context);
    const float now = GetCycle(context), previous = GetPreviousCycleOfPlay(context), step = now - previous;
    const Range range = GetJump();
    if (!m_hTargetParam.IsValid() || now < range.start || previous > range.end) return motion;

    // The part of this update's way that belongs to the jump.
    const float inside = std::min(now, range.end) - std::max(previous, range.start);
    const Vector way = motion.m_deltaTransform.Position();
    // The comparison also covers a step of zero, which would otherwise divide zero by zero.
    Vector jump = inside == step ? way : way * (inside / step);
    const Vector rest = way - jump;
    const Vector remaining = GetRemainingMotion(context), target = GetTarget(context);
    // From 0.3 to 0.4 with the end at 0.7 the share is a quarter of what is missing. The next
    // equal step takes a third of what is then left, and the step that reaches the end takes all
    // of it.
    float share = step / (range.end - previous);
    share = share > 0 ? std::min(share, 1.0f) : 0; // also for no number
    // A cycle that fell back, or a step of a whole cycle or more, has passed the end of the jump,
    // so the target is reached at once instead of by a share.
    const bool isInNextLoop = m_bLoop && (step < 0 || std::abs(GetStep(context).GetLength()) >= 1);
    // When scaling, 50 units left in the animation and 100 to the target double this update's
    // part. The lower bound on what is left keeps the factor from growing without measure.
    for (int axis = 0; axis < 3; ++axis) {
        if (!m_bTranslationAxis[axis]) continue;
        // What is left of a way up and down again says nothing of how far it leads.
        if (isInNextLoop)
            jump[axis] = target[axis];
        else if (m_eCorrectionMethod == JumpCorrectionMethod::ScaleMotion && std::abs(remaining[axis]) > 0.5f &&
                 !GoesBack(context, axis))
            jump[axis] *= target[axis] / remaining[axis];
        else
            jump[axis] += share * (target[axis] - remaining[axis]);
    }
    motion.m_deltaTransform = {rest + jump, motion.m_deltaTransform.yaw};
    return motion;
}

float CJumpHelperUpdateNode::GetPlaybackSpeed(CAnimUpdateContext& context) const {
    const float cycle = GetCycle(context);
    const Range range = GetJump();
    if (!m_bScaleSpeed || !m_hTargetParam.IsValid() || cycle < range.start || cycle > range.end) return m_playbackSpeed;
    Vector remaining = GetRemainingMotion(context), target = GetTarget(context);
    // Axes that are not corrected count in neither length, so they have no influence on the speed.
    for (int axis = 0; axis < 3; ++axis)
        if (!m_bTranslationAxis[axis]) remaining[axis] = target[axis] = 0;
    const float animated = remaining.Length(), wanted = target.Length();
    // With 200 units animated and 300 wanted, the speed falls to two thirds. The bounds prevent a
    // division by zero and a jump that almost stands still.
    return animated > 0.001f && wanted > 0.001f ? m_playbackSpeed * animated / wanted : m_playbackSpeed;
}
