/*
 * Turns motions into the numbers that metrics compare by, and passes a metric's settings to the
 * evaluator that the game runs. ComputeFeatures asks the sample context about the root's movement
 * around or after a cycle and fills a span that must hold GetDimensionCount numbers. The evaluator
 * has to use the same order and meaning, so a change to one side needs the same change on the
 * other. Work stays in locals, because several threads run ComputeFeatures at once.
 */
#include "motionmetrics.h"

#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/motionmatching/motionmatchingnode.h"
#include "mathlib/angles.h"
#include "modeldata/model.h"
#include "motionsample.h"

#include <algorithm>

// The category goes into the class flags, where GetCategory reads it back.
#define METRIC(Class, label_, category)                                                                                \
    REFLECTED_CLASS(Class, CAnimGraphDoc_MotionMetric, .label = label_, .flags = category)
METRIC(CAnimGraphDoc_CurrentVelocityMetric, "Current Velocity Metric", MOTION_METRIC_PRESENT)
METRIC(CAnimGraphDoc_CurrentRotationVelocityMetric, "Current Rotation Velocity Metric", MOTION_METRIC_PRESENT)
METRIC(CAnimGraphDoc_PathMetric, "Path Metric", MOTION_METRIC_FUTURE)
METRIC(CAnimGraphDoc_FutureFacingMetric, "Future Facing Metric", MOTION_METRIC_FUTURE)
METRIC(CAnimGraphDoc_FutureVelocityMetric, "Future Velocity Metric", MOTION_METRIC_FUTURE)
METRIC(CAnimGraphDoc_DistanceRemainingMetric, "Distance Remaining Metric", MOTION_METRIC_FUTURE)

static void SetVector2D(std::span<float> out, const Vector& value) {
    out[0] = value.x;
    out[1] = value.y;
}

// --- How it moves now -----------------------------------------------------------------------------------

CMotionMetricEvaluator* CAnimGraphDoc_CurrentVelocityMetric::MakeEvaluator(const MotionMetricSource&) const {
    return new CCurrentVelocityMetricEvaluator;
}

void CAnimGraphDoc_CurrentVelocityMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                          std::span<float> out) const {
    SetVector2D(out, sample.GetRootMotion(0, cycle).m_vVelocityMS);
}

CMotionMetricEvaluator* CAnimGraphDoc_CurrentRotationVelocityMetric::MakeEvaluator(const MotionMetricSource&) const {
    return new CCurrentRotationVelocityMetricEvaluator;
}

void CAnimGraphDoc_CurrentRotationVelocityMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                                  std::span<float> out) const {
    // Measures the turn over 1/120 s on each side of the cycle. Motions shorter than 0.025 s give
    // 0, so the window fits into a loop and the divisions below don't meet a duration of 0 or NaN.
    const float duration = sample.GetDuration(), step = 1 / 120.0f;
    out[0] = 0;
    if (!(duration >= 0.025f)) return;
    const float time = duration * cycle;
    float from = time - step, to = time + step;
    // At an end of a motion that doesn't loop the window becomes one-sided. In a loop it moves on
    // by one duration and keeps its width: at cycle 0 of a 1 s loop, -0.008 to 0.008 becomes 0.992
    // to 1.008.
    if (!sample.IsLooping()) {
        from = std::max(from, 0.0f);
        to = std::min(to, duration);
    } else if (from < 0) {
        from += duration;
        to += duration;
    }
    const float turn = sample.GetRootMotion(0, to / duration).m_deltaTransform.yaw -
                       sample.GetRootMotion(0, from / duration).m_deltaTransform.yaw;
    if (to > from) out[0] = turn / (to - from); // they are the same in a motion that stands still
}

// --- Where it is going ----------------------------------------------------------------------------------

CMotionMetricEvaluator* CAnimGraphDoc_PathMetric::MakeEvaluator(const MotionMetricSource&) const {
    auto* evaluator = new CPathMetricEvaluator(m_pathSamples);
    CopySettings(*this, *evaluator);
    return evaluator;
}

void CAnimGraphDoc_PathMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle, std::span<float> out) const {
    // Sorts a copy, as the method is const and shared between threads. With a distance of 100, the
    // shares 1, -0.5 and 0.5 give the points at -50, 50 and 100, in that order.
    std::vector<float> shares(m_pathSamples.begin(), m_pathSamples.end());
    std::ranges::sort(shares); // as the evaluator has them
    for (size_t i = 0; i < shares.size(); ++i) {
        const float distance = m_flDistance * shares[i];
        const float end = sample.GetDistanceHelper().GetCycleAtDistance(cycle, distance, sample.IsLooping());
        const CRootMotion motion = sample.GetRootMotion(cycle, end);
        Vector point = motion.m_deltaTransform.Position();
        // A motion that ends too early yields exactly 0 or 1 as `end`, so comparing with == works.
        // A straight motion with 60 left of a wanted 100 has 40 missing, and the point goes on by
        // 40.
        const float missing = std::abs(distance) - point.Length();
        if (m_bExtrapolateMovement && !sample.IsLooping() && end == (distance < 0 ? 0 : 1) && missing > 0) {
            Vector direction = motion.m_vVelocityMS;
            // VectorNormalize returns the former length, here the speed. The floor keeps a motion
            // that stands still from being extended when the setting is 0 or less. The yaw turns
            // the direction from the root's frame at `end` into that at `cycle`.
            if (VectorNormalize(direction) >= std::max(m_flMinExtrapolationSpeed, 0.00001f))
                point += VectorYawRotate(direction, motion.m_deltaTransform.yaw) * (distance < 0 ? -missing : missing);
        }
        SetVector2D(out.subspan(2 * i), point);
    }
}

CMotionMetricEvaluator* CAnimGraphDoc_FutureFacingMetric::MakeEvaluator(const MotionMetricSource&) const {
    auto* evaluator = new CFutureFacingMetricEvaluator;
    CopySettings(*this, *evaluator);
    return evaluator;
}

void CAnimGraphDoc_FutureFacingMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                       std::span<float> out) const {
    // Judges by net movement, so a motion that returns to within 0.01 of its start counts as in
    // place. Time decides then: 1 s ahead in a 4 s motion takes cycle 0.5 to 0.75.
    const bool travels = sample.GetRootMotion(0, 1).m_deltaTransform.Position().Length() > 0.01f;
    float end = cycle;
    if (travels)
        end = sample.GetDistanceHelper().GetCycleAtDistance(cycle, m_flDistance, sample.IsLooping());
    else if (sample.GetDuration() > 0.00001f)
        end += m_flTime / sample.GetDuration();
    if (!sample.IsLooping()) end = std::clamp(end, 0.0f, 1.0f);
    const float turn = end == cycle ? 0 : sample.GetRootMotion(cycle, end).m_deltaTransform.yaw;
    // Unlike an angle, a heading vector has no jump where a full turn wraps round.
    SetVector2D(out, PositionAndYaw_t(0, 0, 0, turn).GetHeading());
}

// The highest speed that an animation keeps for a while.
static float GetTopSpeed(const ISequence& sequence) {
    // Averages five steps, 0.15 s, so that one fast step can't set the top speed: 300 in a single
    // step between still ones counts as 60.
    constexpr float step = 0.03f;
    const float duration = sequence.GetDuration();
    if (!(duration > 0 && duration <= step * kMaxMotionSamples)) return 0;
    if (sequence.GetMovement(0, 1).Position().Length() == 0) return 0;
    float speeds[5] = {}, top = 0, previous = 0;
    for (int i = 0; float(i) * step < duration; ++i) {
        const float cycle = float(i) * step / duration;
        speeds[i % 5] = sequence.GetMovement(previous, cycle).Position().Length() / step;
        top = std::max(top, (speeds[0] + speeds[1] + speeds[2] + speeds[3] + speeds[4]) / 5);
        previous = cycle;
    }
    return top;
}

// Takes the fastest of the sequences that the node uses. Those that the context doesn't find are
// skipped, and with none left the result is 0.
static float GetTopSpeed(const MotionMetricSource& source) {
    AnimGraphDocSequenceUses uses;
    source.node.CollectSequences(uses);
    float top = 0;
    for (int slot = 0; slot < uses.m_Counts.SlotCount(); ++slot) {
        if (!uses.m_Counts.IsOccupied(slot)) continue;
        const int index = source.context.FindSequenceIndex(uses.m_Counts.Key(slot));
        if (const ISequence* sequence = source.context.GetSequence(index)) top = std::max(top, GetTopSpeed(*sequence));
    }
    return top;
}

CMotionMetricEvaluator* CAnimGraphDoc_FutureVelocityMetric::MakeEvaluator(const MotionMetricSource& source) const {
    auto* evaluator = new CFutureVelocityMetricEvaluator;
    CopySettings(*this, *evaluator);
    evaluator->m_flTargetSpeed = m_bAutoTargetSpeed ? GetTopSpeed(source) : m_flManualTargetSpeed;
    return evaluator;
}

void CAnimGraphDoc_FutureVelocityMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                         std::span<float> out) const {
    const float end = sample.GetDistanceHelper().GetCycleAtDistance(cycle, m_flDistance, sample.IsLooping());
    const CRootMotion motion = sample.GetRootMotion(cycle, end);
    const Vector velocity = VectorYawRotate(motion.m_vVelocityMS, motion.m_deltaTransform.yaw);
    // What is written has to match GetDimensionCount: one number for MagnitudeOnly, two otherwise.
    // An unknown mode falls out of the switch and gets two zeros.
    switch (m_eMode) {
    case VelocityMetricMode::DirectionOnly: return SetVector2D(out, VectorNormalized(velocity));
    case VelocityMetricMode::MagnitudeOnly: out[0] = velocity.Length(); return;
    case VelocityMetricMode::DirectionAndMagnitude: return SetVector2D(out, velocity);
    }
    SetVector2D(out, {}); // a file may hold anything
}

// --- What is left of the motion -------------------------------------------------------------------------

CMotionMetricEvaluator* CAnimGraphDoc_DistanceRemainingMetric::MakeEvaluator(const MotionMetricSource&) const {
    auto* evaluator = new CDistanceRemainingMetricEvaluator;
    CopySettings(*this, *evaluator);
    // Comes after CopySettings so that the limit stands: 0.5 becomes 1.
    evaluator->m_flMaxGoalOvershootScale = std::max(m_flMaxGoalOvershootScale, 1.0f);
    return evaluator;
}

void CAnimGraphDoc_DistanceRemainingMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                            std::span<float> out) const {
    // The cap is also the answer for loops that travel. With a cap of 300, a motion with 800 left
    // gives 300 and one with 120 left gives 120.
    out[0] = m_flMaxDistance;
    const bool travels = sample.GetRootMotion(0, 1).m_deltaTransform.Position().LengthSqr() > 0;
    if (sample.IsLooping() && travels) return; // there is no end
    const float end = sample.IsLooping() ? cycle + 1 : 1;
    out[0] = std::min(m_flMaxDistance, sample.GetDistanceHelper().GetDistanceBetweenCycles(cycle, end));
}
