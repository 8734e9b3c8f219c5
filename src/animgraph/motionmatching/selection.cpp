#include "animgraph/motionmatching/selection.h"

#include "animgraph/cycles.h"
#include "animgraph/updatecontext.h"

#include <algorithm>

CLASS(NetVarConfigIndex, void)
CLASS(RotationCorrection_t, void)
CLASS(MotionSelection, void)
CLASS(MotionMatchingInstanceData, void, .name = "MotionMatchingNode")

// --- Rotation correction --------------------------------------------------------------------------------

// The share of the whole that has passed, up to all of it.
static float GetShare(float passed, float whole) { return std::min(passed / whole, 1.0f); }

float RotationCorrection_t::Apply(float yaw, float distance, float time) const {
    const float whole = m_flDistance > 0 ? m_flDistance : m_flTime;
    const float passed = m_flDistance > 0 ? distance : time;
    if (!(whole > 0)) return yaw;
    const float corrected = passed > whole ? whole / passed : 1; // of the motion's own turn
    return corrected * m_flScale * yaw + GetShare(passed, whole) * m_flOffset;
}

void RotationCorrection_t::Consume(float distance, float time) {
    float& whole = m_flDistance > 0 ? m_flDistance : m_flTime;
    if (!(whole > 0)) return;
    const float share = GetShare(m_flDistance > 0 ? distance : time, whole);
    whole -= whole * share;
    m_flOffset -= m_flOffset * share;
}

// --- Selection ------------------------------------------------------------------------------------------

void MotionSelection::Assign(CAnimUpdateContext& context, const MotionSelection& from) {
    context.Set(m_nConfigIndex.m_index, from.m_nConfigIndex.m_index);
    context.Set(m_flCycleZeroTime, from.m_flCycleZeroTime);
    context.Set(m_flPlaybackSpeed, from.m_flPlaybackSpeed);
    context.Set(m_flStartTime, from.m_flStartTime);
    m_nSample = from.m_nSample;
    m_flDistanceScale = from.m_flDistanceScale;
    m_flDistanceScaleWeight = from.m_flDistanceScaleWeight;
    m_correction = from.m_correction;
    m_vecVelocityCorrection = from.m_vecVelocityCorrection;
}

void MotionSelection::Resume(CAnimUpdateContext& context) {
    if (m_flPlaybackSpeed == 0) return; // then they are no times
    float zero = m_flCycleZeroTime, start = m_flStartTime;
    context.MoveToThisClock(zero);
    context.MoveToThisClock(start);
    context.Set(m_flCycleZeroTime, zero);
    context.Set(m_flStartTime, start);
}

float MotionSelection::GetCycle(const MotionClip& clip, float time) const {
    if (!clip) return 0;
    if (m_flPlaybackSpeed == 0) return m_flCycleZeroTime;
    return CalcCycleFromTime(m_flCycleZeroTime, time, m_flPlaybackSpeed, clip.GetDuration(), clip.IsLooping());
}

float MotionSelection::GetUnwrappedCycle(const MotionClip& clip, float time) const {
    if (!clip) return 0;
    if (m_flPlaybackSpeed == 0) return m_flCycleZeroTime;
    return CalcCycleFromTimeUnwrapped(m_flCycleZeroTime, time, m_flPlaybackSpeed, clip.GetDuration(), clip.IsLooping());
}

float MotionSelection::GetBlendProgress(const MotionClip& clip, float blendTime, float time) const {
    if (!clip) return 1;
    if (m_flPlaybackSpeed == 0) return m_flStartTime;
    return std::max(0.0f, CalcCycleFromTime(m_flStartTime, time, 1, blendTime, false));
}

float MotionSelection::GetTimeRemaining(const MotionClip& clip, float time) const {
    if (m_flPlaybackSpeed == 0) return FLT_MAX;
    return clip.GetDuration() / m_flPlaybackSpeed - (time - m_flCycleZeroTime);
}

Vector MotionSelection::ScaleDistance(const Vector& way) const {
    return way + (way * m_flDistanceScale - way) * m_flDistanceScaleWeight;
}
