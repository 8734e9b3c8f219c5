/*
 * Reads the movement and foot strides of a sequence for one update's step of the cycle. SampleFeet
 * asks SampleFootMotion for one foot at a time, and that builds on GetRootMotionToNextStride for
 * the way still ahead. Cycles are wrapped to look something up, but movement is measured between
 * unwrapped ends, so that a step or stride across the loop keeps its full length. GetPointOfStride
 * and GetOffsetFromStride turn an offset into a point and back, and must use the same orientation
 * to match.
 */
#include "animgraph/movement/sequencemotion.h"

#include "animgraph/updatecontext.h"

#include <cmath>

// The speed scales the velocity alone, because the two ends of the step already determine the
// movement.
CRootMotion GetSequenceRootMotion(const ISequence& sequence, const CycleStep& step, float speed) {
    return {sequence.GetMovement(step.from, step.to), sequence.GetVelocity(WrapCycle(step.to)) * speed};
}

// --- Feet -----------------------------------------------------------------------------------------------

// Where the foot of that stride touches the ground; -1 without times.
static float StanceOf(std::span<const CFootStride> strides, int stride) {
    // The index wraps, so callers may ask for stride + 1 after the last: of 3 strides, 3 gives the
    // first. A negative index returns before the modulo, which would divide by zero without
    // strides.
    return stride < 0 ? -1 : strides[stride % strides.size()].m_definition.m_stanceCycle.m_flCycle;
}

PositionAndYaw_t GetRootMotionToNextStride(const ISequence& sequence, std::span<const CFootStride> strides,
                                           const CycleStep& step, bool looping) {
    const int stride = FindStrideIndex(strides, WrapCycle(step.to));
    if (StanceOf(strides, stride) == -1) return {};
    // On a backward step begin equals now, so the interval tested below isn't inverted.
    const float now = step.to, begin = std::min(step.from, now);
    float next = StanceOf(strides, stride + 1);
    // Moves a stance of the following loop ahead of the step: from 0.85 to 0.9, a stance at 0.2
    // counts as 1.2.
    if (next < begin) next += 1;
    // From 0.15 to 0.25, a stance at 0.2 has just been passed, so the way leads to 1.2.
    if (next >= begin && next <= now) next += 1; // this update was there already
    return sequence.GetMovement(now, looping ? next : std::min(next, 1.0f));
}

CFootMotionState SampleFootMotion(const ISequence& sequence, int index, const PositionAndYaw_t& root,
                                  const CycleStep& step, float duration, bool looping) {
    const float cycle = WrapCycle(step.to);
    const std::span<const CFootMotion> feet = sequence.GetFootMotions();
    if (index < 0 || size_t(index) >= feet.size() || feet[index].m_strides.IsEmpty()) return {};
    const std::span<const CFootStride> strides = feet[index].m_strides;
    CFootMotionState foot = MakeFootMotion(strides, cycle);

    // One more step of the same length.
    const float next = step.to + step.GetLength(), ahead = looping ? WrapCycle(next) : std::clamp(next, 0.0f, 1.0f);
    // With step.to at 0.95 and a length of 0.1, this looks at 0.05 when looping and at 1
    // otherwise.
    const int strideAhead = FindStrideIndex(strides, ahead);
    const float progress = strideAhead < 0 ? -1 : CycleToStrideFraction(strides, strideAhead, ahead);
    foot.m_nextTrajectory =
        progress == -1 ? foot.m_trajectory : SampleFootTrajectory(strides[strideAhead].m_trajectories, progress);

    foot.m_toNextStance = GetRootMotionToNextStride(sequence, strides, step, looping);
    foot.m_rootAtNextStance = ConcatPositionYaw(root, foot.m_toNextStance);
    // Stands for a foot without stance times, which returns before the start is worked out.
    foot.m_rootAtStrideStart = root;
    foot.m_flStrideRate = duration;
    const int stride = FindStrideIndex(strides, cycle);
    const float start = StanceOf(strides, stride);
    if (start == -1) return foot;
    // A stride may begin before the loop point: from a start of 0.8, a cycle of 0.1 is measured to
    // 1.1.
    const PositionAndYaw_t sinceStart = sequence.GetMovement(start, cycle < start ? cycle + 1 : cycle);
    foot.m_rootAtStrideStart = ConcatPositionYaw(root, sinceStart.Inverse());
    float end = StanceOf(strides, stride + 1);
    // Equal stances, as with a single stride, make a whole cycle. From 0.8 to 0.3 is 0.5 of a
    // cycle, which in an animation of 2 seconds gives a rate of 1.
    if (end <= start) end += 1;
    if (const float seconds = (end - start) * duration; seconds != 0) foot.m_flStrideRate = 1 / seconds;
    return foot;
}

void SampleFeet(const ISequence& sequence, CFootMotionArray& feet, const PositionAndYaw_t& root, const CycleStep& step,
                float duration, bool looping) {
    const std::span<const CFootMotion> motions = sequence.GetFootMotions();
    // With another number of feet the array stays as the caller passed it.
    if (int(motions.size()) != feet.Count()) return;
    for (int i = 0; i < feet.Count(); ++i)
        feet[i] =
            motions[i].m_bAdditive ? CFootMotionState() : SampleFootMotion(sequence, i, root, step, duration, looping);
}

// Of the way from one stance to the next, or of the character when there is none.
static Quaternion GetOrientationOfStride(const PositionAndYaw_t& facing, const Vector& way) {
    Vector direction = way;
    // A way that is very short or almost vertical has no usable yaw, so the heading stands in.
    if (VectorNormalize(direction) <= 0.001f || std::abs(direction.z) >= 0.999f) direction = facing.GetHeading();
    // Angles are in degrees, and a way that rises has a negative pitch. The clamp keeps rounding
    // from leaving the domain of asin.
    return AngleQuaternion({-std::asin(std::clamp(direction.z, -1.0f, 1.0f)) * 57.29578f,
                            std::atan2(direction.y, direction.x) * 57.29578f,
                            0});
}

PositionAndYaw_t GetPointOfStride(const PositionAndYaw_t& facing, const CFootTrajectory& trajectory,
                                  const PositionAndYaw_t& start, const PositionAndYaw_t& end) {
    // A difference by component, yaw included: at progression 0.25, a way of 40 units puts the
    // foot 10 along it before the offset is added.
    const PositionAndYaw_t way = end - start;
    const Vector offset = QuaternionRotate(GetOrientationOfStride(facing, way.Position()), trajectory.m_vOffset);
    return start + way * trajectory.m_flProgression + PositionAndYaw_t(offset, 0);
}

Vector GetOffsetFromStride(const PositionAndYaw_t& facing, float progress, const Vector& start, const Vector& end,
                           const Vector& point) {
    const Vector way = end - start;
    // The frame sits where the foot would be without an offset, so a point exactly there yields
    // zero.
    CTransform stride{start + way * progress, 1, GetOrientationOfStride(facing, way)};
    return InvertCTransform(stride).TransformPoint(point);
}

PositionAndYaw_t GetRootAfterMovement(CAnimUpdateContext& context, const CAnimUpdateNodeBase* node) {
    if (!node) return {};
    const PerTickSettings_t& settings = context.GetSettings();
    const PositionAndYaw_t root = TransformToPositionYaw(settings.m_startingLocalToWorld);
    if (settings.m_bIsClient && !settings.m_bIsPredicted) return root; // the server moves it
    const PositionAndYaw_t movement = node->GetCachedMovementInfo(context).m_deltaTransform;
    // Only the distance grows with the model's scale; an angle doesn't.
    return ConcatPositionYaw(root, {movement.Position() * context.GetScale(), movement.yaw});
}
