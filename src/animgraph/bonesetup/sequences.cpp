/*
 * Works out how far a sequence moves its character and turns sequences into bone transforms.
 * Movement comes from the root motion frames: GetRoot places the root at any cycle, counting whole
 * loops, and GetMovement takes the difference between two such places. For poses,
 * CClipSequence::Record only notes operations in buckets, and SampleSequence runs them through a
 * setup when the sequence can't sample itself.
 */
#include "animgraph/bonesetup/bonesetup.h"

#include <algorithm>
#include <cmath>

// --- Root motion ----------------------------------------------------------------------------------------

// The same motion so many times, one after the other.
static PositionAndYaw_t Repeat(PositionAndYaw_t motion, int count) {
    if (count < 0) {
        motion = motion.Inverse();
        count = -count;
    }
    // Doubles the motion for each binary digit of the count: 5 is 101, so the result takes the
    // motion once and then four times. The order doesn't matter, since all parts repeat one
    // motion.
    PositionAndYaw_t result;
    for (; count; count >>= 1, motion = ConcatPositionYaw(motion, motion))
        if (count & 1) result = ConcatPositionYaw(result, motion);
    return result;
}

PositionAndYaw_t CModelSequence::GetRoot(float cycle) const {
    const CUtlVector<PositionAndYaw_t>& frames = m_Info.m_RootMotion;
    constexpr float kMostLoops = 1 << 20;
    // The limit keeps the conversion to int and the negation in Repeat within range.
    const float loops = std::clamp(std::floor(cycle), -kMostLoops, kMostLoops);
    const float position = std::clamp(cycle - loops, 0.0f, 1.0f) * float(frames.Count() - 1);
    // A tiny negative cycle such as -1e-9 has floor -1, and the difference rounds to exactly 1.
    // Stopping at the last but one frame keeps frame + 1 valid then. At least two frames are
    // required.
    const int frame = std::min(int(position), frames.Count() - 2);
    const PositionAndYaw_t root = frames[frame] + (frames[frame + 1] - frames[frame]) * (position - float(frame));
    return loops == 0 ? root : ConcatPositionYaw(Repeat(frames.back(), int(loops)), root);
}

PositionAndYaw_t CModelSequence::GetMovement(float from, float to) const {
    if (m_Info.m_RootMotion.Count() < 2 || !std::isfinite(from) || !std::isfinite(to)) return {};
    // The result is seen from where the character stands at the first cycle, so going from 1 to 0
    // gives the inverse of a whole loop.
    return ConcatPositionYaw(GetRoot(from).Inverse(), GetRoot(to));
}

Vector CModelSequence::GetVelocity(float cycle) const {
    const CUtlVector<PositionAndYaw_t>& frames = m_Info.m_RootMotion;
    if (frames.Count() < 2 || m_Info.m_flDuration <= 0 || !std::isfinite(cycle)) return {};
    const int last = frames.Count() - 1;
    const int frame = std::min(int(std::clamp(cycle, 0.0f, 1.0f) * float(last)), last - 1);
    // The step is in the direction faced at its first frame. Cycles outside 0 to 1 use the first
    // or last step and don't loop.
    const PositionAndYaw_t step = ConcatPositionYaw(frames[frame].Inverse(), frames[frame + 1]);
    // Three frames over 2 seconds make one step a second, so a step of 2 units gives 2 units a
    // second.
    return step.Position() * (float(last) / m_Info.m_flDuration);
}

// --- Poses ----------------------------------------------------------------------------------------------

void CClipSequence::Record(CAnimationBucket& bucket, float cycle, float weight) const {
    // The clip goes into a bucket of its own, so what the target already holds is there to be
    // blended with. The bucket is free again on return.
    CAnimationBucket fetched(bucket.GetOwner());
    fetched.FetchCycle(m_nClip, cycle);
    bucket.Slerp(fetched, 0, weight);
}

void SampleSequence(const CModel& model, int sequence, float cycle, std::span<CTransform> transforms,
                    std::span<float> morphs) {
    const auto setToBindPose = [&] {
        for (size_t bone = 0; bone < transforms.size(); ++bone)
            transforms[bone] = model.GetBindLocalTransform(int(bone));
        std::ranges::fill(morphs, 0.0f);
    };
    // Done first so that a sequence that doesn't exist still leaves a complete pose, with morphs
    // at 0.
    setToBindPose();
    if (!model.IsValidSequence(sequence)) return;
    if (model.GetSequence(sequence).Sample(model, cycle, transforms, morphs)) return;
    setToBindPose(); // it may have begun
    const CBoneSetupHandle setup(&model);
    setup->BeginSetup();
    if (!setup->AccumulateSequence(sequence, cycle, 1)) return;
    setup->Evaluate({}, 3);
    setup->GetResultPose().GetBoneTransforms(transforms);
    // Morphs without a present value keep the 0 from setToBindPose.
    setup->GetResultPose().ReadFloatControllers(morphs);
}
