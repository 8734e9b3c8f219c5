/*
 * Corrects the turn of a motion over a distance or a time, and answers where a selected motion
 * stands in its clip: its cycle, its latest step and the time left. The playback state in
 * m_playing supplies the seconds and speed for those answers.
 */
#include "animgraph/motionmatching/selection.h"

#include "animgraph/cycles.h"
#include "animgraph/updatecontext.h"

#include <algorithm>

CLASS(NetVarConfigIndex, void)
CLASS(RotationCorrection_t, void)
CLASS(MotionSelection, void)
CLASS(CachedMotionFeatures, void)
CLASS(MotionMatchingInstanceData, void, .name = "MotionMatchingNode")

// --- Rotation correction --------------------------------------------------------------------------------

// The share of the whole that has passed, up to all of it.
static float GetShare(float passed, float whole) { return std::min(passed / whole, 1.0f); }

float RotationCorrection_t::Apply(float yaw, float distance, float time) const {
    // Distance takes precedence over time. With 100 to cover, an offset of 30 and a scale of 1, a
    // yaw of 10 after 50 becomes 10 + 0.5 * 30 = 25.
    const float whole = m_flDistance > 0 ? m_flDistance : m_flTime;
    const float passed = m_flDistance > 0 ? distance : time;
    if (!(whole > 0)) return yaw;
    const float corrected = passed > whole ? whole / passed : 1; // of the motion's own turn
    return corrected * m_flScale * yaw + GetShare(passed, whole) * m_flOffset;
}

void RotationCorrection_t::Consume(float distance, float time) {
    float& whole = m_flDistance > 0 ? m_flDistance : m_flTime;
    if (!(whole > 0)) return;
    // The share is taken before either member changes. Using 25 of 100 with an offset of 30 leaves
    // 75 and 22.5, so the rest is still spread at 0.3 per unit.
    const float share = GetShare(m_flDistance > 0 ? distance : time, whole);
    whole -= whole * share;
    m_flOffset -= m_flOffset * share;
}

// --- Selection ------------------------------------------------------------------------------------------

void MotionSelection::Update(CAnimUpdateContext& context, bool decides) {
    // Read once before the updates, so that both get the same speed.
    const float speed = decides ? context.GetTimeScale() : m_playing.m_flSpeed.Get();
    m_playing.Update(context, decides, speed);
    m_blend.Update(context, decides, speed);
}

void MotionSelection::Resume(CAnimUpdateContext& context) {
    m_playing.Resume(context);
    m_blend.Resume(context);
}

// Not wrapped when the motion loops.
static float GetCycleAt(const MotionClip& clip, float seconds) {
    // A clip without duration counts as being at its end, which avoids dividing by zero.
    const float duration = clip.GetDuration(), cycle = duration > 0 ? seconds / duration : 1;
    return clip.IsLooping() ? cycle : std::clamp(cycle, 0.0f, 1.0f);
}

float MotionSelection::GetCycle(const MotionClip& clip) const {
    return clip ? WrapCycle(GetCycleAt(clip, m_playing.m_flSeconds)) : 0;
}

CycleStep MotionSelection::GetStep(const MotionClip& clip) const {
    // Left unwrapped, a looping clip of 2 seconds steps from 0.95 to 1.05 across its end, not back
    // to 0.05.
    return MakeStep(GetCycleAt(clip, m_playing.m_flPreviousSeconds), GetCycleAt(clip, m_playing.m_flSeconds));
}

float MotionSelection::GetTimeRemaining(const MotionClip& clip) const {
    const float speed = m_playing.m_flSpeed;
    // At a speed of zero or less the end is never reached.
    return speed > 0 ? (clip.GetDuration() - m_playing.m_flSeconds) / speed : FLT_MAX;
}

Vector MotionSelection::ScaleDistance(const Vector& way) const {
    // A weight of 0 keeps the way and 1 scales it fully: 10 with scale 1.5 and weight 0.5 gives
    // 12.5.
    return way + (way * m_flDistanceScale - way) * m_flDistanceScaleWeight;
}
