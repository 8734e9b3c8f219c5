// Metrics of bones and feet.

#include "animgraphdoclib/compilecontext.h"
#include "feetofmodel.h"
#include "modeldata/model.h"
#include "motionmetrics.h"
#include "motionsample.h"

#include <algorithm>

// Registers a class as a motion metric under a label. The flag is fixed here, so a metric that
// needs other flags can't be registered through this macro.
#define METRIC(Class, label_)                                                                                          \
    REFLECTED_CLASS(Class, CAnimGraphDoc_MotionMetric, .label = label_, .flags = MOTION_METRIC_PRESENT)
METRIC(CAnimGraphDoc_BonePositionMetric, "Bone Position Metric")
METRIC(CAnimGraphDoc_BoneVelocityMetric, "Bone Velocity Metric")
METRIC(CAnimGraphDoc_FootCycleMetric, "Foot Cycle Metric")
METRIC(CAnimGraphDoc_FootPositionMetric, "Foot Position Metric")

static void SetVector(std::span<float> out, const Vector& value) {
    // Indexing a span isn't checked, so callers must pass at least three values.
    out[0] = value.x;
    out[1] = value.y;
    out[2] = value.z;
}

// --- Bones ----------------------------------------------------------------------------------------------

static Vector GetBonePosition(CMotionSampleContext& sample, int bone, float cycle) {
    // The index must be that of an existing bone, so both callers rule out a negative one first.
    // The pose is held by a temporary that ends with this statement, which is why the position is
    // returned by value.
    return sample.SamplePose(cycle)->GetModelSpaceTransform(bone).position;
}

CMotionMetricEvaluator* CAnimGraphDoc_BonePositionMetric::MakeEvaluator(const MotionMetricSource& source) const {
    auto* evaluator = new CBonePositionMetricEvaluator;
    evaluator->m_nBoneIndex = source.context.GetModel()->FindBoneIndex(m_boneName);
    return evaluator;
}

void CAnimGraphDoc_BonePositionMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                       std::span<float> out) const {
    const int bone = sample.GetSkeleton().FindBoneIndex(m_boneName);
    // A bone that the skeleton lacks gives the origin, so that the three columns are still
    // written.
    SetVector(out, bone < 0 ? Vector() : GetBonePosition(sample, bone, cycle));
}

CMotionMetricEvaluator* CAnimGraphDoc_BoneVelocityMetric::MakeEvaluator(const MotionMetricSource& source) const {
    auto* evaluator = new CBoneVelocityMetricEvaluator;
    evaluator->m_nBoneIndex = source.context.GetModel()->FindBoneIndex(m_boneName);
    return evaluator;
}

void CAnimGraphDoc_BoneVelocityMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                       std::span<float> out) const {
    constexpr float step = 1 / 120.0f;
    const int bone = sample.GetSkeleton().FindBoneIndex(m_boneName);
    const float duration = sample.GetDuration();
    // Written before the early return, so that a missing bone or a duration of zero, less or NaN
    // leaves zeros and not whatever the span held.
    SetVector(out, {});
    if (bone < 0 || !(duration > 0)) return;
    auto getPosition = [&](float time) {
        // The neighbouring times can lie outside the motion. Without a loop they stop at its ends;
        // in a loop they go on at the other end, so that with a duration of 2 the time -1/120 is
        // read at 2 - 1/120.
        if (!sample.IsLooping())
            time = std::clamp(time, 0.0f, duration);
        else if (time < 0)
            time += duration;
        else if (time > duration)
            time -= duration;
        return GetBonePosition(sample, bone, time / duration);
    };
    const float time = duration * cycle;
    // A central difference: the two positions are 2 * step = 1/60 of a second apart, and 0.5 /
    // step = 60 turns their difference into units per second.
    SetVector(out, (getPosition(time + step) - getPosition(time - step)) * (0.5f / step));
}

// --- Feet -----------------------------------------------------------------------------------------------

CMotionMetricEvaluator* CAnimGraphDoc_FootCycleMetric::MakeEvaluator(const MotionMetricSource& source) const {
    auto* evaluator = new CFootCycleMetricEvaluator;
    // Which foot wins when several share a name must be the same here and in ComputeFeatures, or
    // the evaluator and the sampled features would speak of different feet. The foot position
    // metric takes the last one instead.
    evaluator->m_footIndices = FindFeet(*source.context.GetModel(), m_feet, SameFootName::First);
    return evaluator;
}

void CAnimGraphDoc_FootCycleMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                    std::span<float> out) const {
    const CFootMotionArray feet = sample.SampleFootMotion(cycle);
    size_t next = 0;
    for (int foot : FindFeet(sample.GetModel(), m_feet, SameFootName::First)) {
        // A foot that the model or the sampled motion lacks counts as being at progress 0 and so
        // gives (1, 0).
        const float step = foot >= 0 && foot < feet.Count() ? feet[foot].m_flStrideProgress : 0;
        // Progress goes round, so it becomes a point on the unit circle, where 0.99 lies next to
        // 0.01. A progress of 0.25 is 90 degrees and gives (0, 1).
        const Vector direction = PositionAndYaw_t(0, 0, 0, 360 * step).GetHeading();
        out[next++] = direction.x;
        out[next++] = direction.y;
    }
}

CMotionMetricEvaluator* CAnimGraphDoc_FootPositionMetric::MakeEvaluator(const MotionMetricSource& source) const {
    auto* evaluator = new CFootPositionMetricEvaluator;
    evaluator->m_footIndices = FindFeet(*source.context.GetModel(), m_feet, SameFootName::Last);
    CopySettings(*this, *evaluator);
    return evaluator;
}

// Of a foot on its heel, where the ball will come down.
static Vector GetFootContactPoint(const Vector& ball, const Vector& heel) {
    // With the heel above the ball the foot stands on its toes, and the ball is already where it
    // touches.
    if (heel.z > ball.z) return ball;
    const Vector foot = ball - heel;
    // The foot is laid flat at the height of the heel without getting shorter. A heel at (-4, 0,
    // 0) and a ball at (8, 0, 5) are 13 apart, which gives (9, 0, 0).
    return heel + VectorNormalized(Vector(foot.x, foot.y, 0)) * foot.Length();
}

void CAnimGraphDoc_FootPositionMetric::ComputeFeatures(CMotionSampleContext& sample, float cycle,
                                                       std::span<float> out) const {
    std::ranges::fill(out, 0.0f);
    const CSmartPtr<CAnimPose> pose = sample.SamplePose(cycle);
    for (int index : FindFeet(sample.GetModel(), m_feet, SameFootName::Last)) {
        // Each name takes its three values before it is looked at, so a foot that is skipped below
        // keeps its zeros and the next one still lands in its own columns.
        const std::span<float> place = out.first(3);
        out = out.subspan(3);
        if (index < 0) continue;
        const CFootDefinition& foot = sample.GetModel().m_Feet[index];
        const int ankle = sample.GetSkeleton().FindBoneIndex(foot.m_ankleBoneName);
        if (ankle < 0) continue;
        const CTransform& transform = pose->GetModelSpaceTransform(ankle);
        // Both offsets are relative to the ankle bone, whose transform takes them to model space.
        SetVector(place,
                  GetFootContactPoint(transform.TransformPoint(foot.m_vBallOffset),
                                      transform.TransformPoint(foot.m_vHeelOffset)));
    }
}
