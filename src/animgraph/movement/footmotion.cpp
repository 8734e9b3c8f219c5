/*
 * Works out what a foot is doing at a point of a motion's cycle, mixes two such states, and
 * resizes one for a character of another scale. A state is first made from the strides of a
 * motion; blending then takes two states and gives one of the same kind, so results can be blended
 * again. States are passed and returned by value, so the inputs stay as they were. The last part
 * gives the way that a character still covers while it comes to a halt.
 */
#include "animgraph/movement/footmotion.h"

#include "animgraph/cycles.h"

#include <cmath>

ENUM_ROWS(FootPhase, FOOT_PHASES)

CFootMotionState MakeFootMotion(std::span<const CFootStride> strides, float cycle) {
    CFootMotionState foot;
    const int index = FindStrideIndex(strides, cycle);
    // Without a stride for this cycle the caller gets the default state.
    if (index < 0) return foot;
    const CFootCycleDefinition& stride = strides[index].m_definition;
    // A stride that covers everything without lifting the foot is the last one.
    const bool staysPut = stride.m_stanceCycle.m_flCycle == 1 && stride.m_footLiftCycle.m_flCycle == -1;
    // Normally the stride after the last one is the first: of three, 2 leads to 0. A foot that
    // stays put keeps to the last stride instead of turning back to the first.
    const size_t next = staysPut ? std::min(size_t(index) + 1, strides.size() - 1) : (index + 1) % strides.size();
    const CFootCycleDefinition& nextStride = strides[next].m_definition;

    foot.m_vStancePosition = stride.m_vStancePositionMS;
    foot.m_vMidpointPosition = stride.m_vMidpointPositionMS;
    foot.m_flStanceDirection = stride.m_flStanceDirectionMS;
    foot.m_vToStrideStartPos = stride.m_vToStrideStartPos;
    foot.m_vNextStancePosition = nextStride.m_vStancePositionMS;
    foot.m_flNextStanceDirection = nextStride.m_flStanceDirectionMS;
    foot.m_nPhase = FootPhase::Stance;
    // No stance in this stride: the foot stays in the stance phase with its trajectory at the end,
    // and nothing is sampled.
    if (stride.m_stanceCycle.m_flCycle < 0) {
        foot.m_trajectory.m_flProgression = 1;
        return foot;
    }
    // Has to come first, since the trajectory and the phase are both looked up by this fraction.
    foot.m_flStrideProgress = CycleToStrideFraction(strides, index, cycle);
    foot.m_trajectory = SampleFootTrajectory(strides[index].m_trajectories, foot.m_flStrideProgress);
    foot.m_nPhase = FootPhase(GetFootPhase(stride, foot.m_flStrideProgress));
    return foot;
}

namespace {

template <class T> T Lerp(float t, const T& a, const T& b) { return a + (b - a) * t; }

// The length goes evenly from one to the other while the direction turns the shorter way.
Vector BlendDirection(float t, const Vector& a, const Vector& b) {
    const float lengthA = a.Length(), lengthB = b.Length();
    // A vector without length has no direction to turn from and would divide by zero below. The
    // other one is then returned whole, whatever `t` is.
    if (lengthA == 0) return b;
    if (lengthB == 0) return a;
    CTransform turn;
    CTransformSlerpApprox(turn, {}, {{}, 1, RotationBetweenVectors(a / lengthA, b / lengthB)}, t);
    // Halfway between lengths 2 and 4 at a right angle, the result is 3 long at 45 degrees.
    // Blending the components would cut the corner and come out shorter.
    return QuaternionRotate(turn.orientation, a / lengthA) * Lerp(t, lengthA, lengthB);
}

// Takes the phase that lies between the two: Stance and Off give Lift, Off and Stance give Strike.
// The order of the arguments counts, and a pair that runs backwards, such as Lift and Stance,
// gives `b`.
FootPhase BlendPhase(FootPhase a, FootPhase b) {
    using enum FootPhase;
    if (a == b) return b;
    if ((a == Stance || a == Lift) && (b == Lift || b == Off)) return Lift;
    if ((a == Off || a == Strike) && (b == Strike || b == Stance)) return Strike;
    return b;
}

} // namespace

CFootMotionState BlendFootMotion(float t, const CFootMotionState& a, const CFootMotionState& b) {
    // A foot that isn't near the ground has no places to blend with.
    if ((a.m_nPhase == FootPhase::None) != (b.m_nPhase == FootPhase::None)) return t > 0.5f ? b : a;
    const bool bothValid = a.IsValid() && b.IsValid();
    // Starts from a valid state if there is one, because what isn't blended below keeps the values
    // of this copy.
    CFootMotionState blend = a.IsValid() ? a : b;
    auto lerp = [&](auto CFootMotionState::*member) { blend.*member = Lerp(t, a.*member, b.*member); };
    lerp(&CFootMotionState::m_toNextStance);
    lerp(&CFootMotionState::m_rootAtNextStance);
    lerp(&CFootMotionState::m_rootAtStrideStart);
    lerp(&CFootMotionState::m_vStancePosition);
    lerp(&CFootMotionState::m_vMidpointPosition);
    lerp(&CFootMotionState::m_vNextStancePosition);
    lerp(&CFootMotionState::m_flStanceDirection);
    lerp(&CFootMotionState::m_flNextStanceDirection);
    blend.m_vToStrideStartPos = BlendDirection(t, a.m_vToStrideStartPos, b.m_vToStrideStartPos);
    for (auto sample : {&CFootMotionState::m_trajectory, &CFootMotionState::m_nextTrajectory}) {
        auto lerpSample = [&](auto CFootTrajectory::*member) {
            blend.*sample.*member = Lerp(t, a.*sample.*member, b.*sample.*member);
        };
        lerpSample(&CFootTrajectory::m_vOffset);
        // The offset is blended even with an invalid state, but rotation and progression stay
        // those of the copy.
        if (!bothValid) continue;
        lerpSample(&CFootTrajectory::m_flRotationOffset);
        lerpSample(&CFootTrajectory::m_flProgression);
    }
    if (!bothValid) return blend;
    lerp(&CFootMotionState::m_flStrideRate);
    // Blended as a cycle: a plain Lerp would put 0.9 and 0.1 at 0.5, half a stride away from both.
    blend.m_flStrideProgress = BlendCycle(t, a.m_flStrideProgress, b.m_flStrideProgress);
    blend.m_nPhase = BlendPhase(a.m_nPhase, b.m_nPhase);
    blend.m_bFlag = a.m_bFlag || b.m_bFlag;
    return blend;
}

// Blends as above, then replaces the progressions, which were mixed as plain numbers, by ones
// mixed as cycles. If either state is invalid they are left alone.
CFootMotionState BlendFootMotionCyclic(float t, const CFootMotionState& a, const CFootMotionState& b) {
    CFootMotionState blend = BlendFootMotion(t, a, b);
    if (!a.IsValid() || !b.IsValid()) return blend;
    for (auto sample : {&CFootMotionState::m_trajectory, &CFootMotionState::m_nextTrajectory})
        (blend.*sample).m_flProgression = BlendCycle(t, (a.*sample).m_flProgression, (b.*sample).m_flProgression);
    return blend;
}

CFootMotionState ResizeFootMotion(CFootMotionState foot, float scale, const Vector& root) {
    // Scales the distance from `center` and keeps the yaw. With scale 2 and a root at 10, a place
    // at 13 moves to 16.
    const auto resize = [&](PositionAndYaw_t& place, const Vector& center) {
        place = {center + (place.Position() - center) * scale, place.yaw};
    };
    resize(foot.m_toNextStance, {});
    resize(foot.m_rootAtNextStance, root);
    resize(foot.m_rootAtStrideStart, root);
    // These are scaled about the origin, not about the root.
    for (Vector* way : {&foot.m_vStancePosition,
                        &foot.m_vMidpointPosition,
                        &foot.m_vNextStancePosition,
                        &foot.m_vToStrideStartPos,
                        &foot.m_trajectory.m_vOffset,
                        &foot.m_nextTrajectory.m_vOffset})
        *way *= scale;
    return foot;
}

// --- Stopping -------------------------------------------------------------------------------------------

static Vector StoppingWay(float t0, float t1, float duration, const Vector& velocity) {
    // The speed falls evenly from full to 0 at `duration`. With a duration of 2 and a speed of
    // 100, the first second covers 75 and the second one 25.
    const auto way = [&](float t) { return t - 0.5f * t * t / duration; };
    return velocity * (way(t1) - way(t0));
}

// The halt ends at `t1` itself, so that is also the duration, and a `t1` of 0 has to be kept from
// the division.
Vector GetStoppingDisplacement(float t0, float t1, const Vector& velocity) {
    return t0 < t1 && t1 != 0 && velocity.LengthSqr() > 0 ? StoppingWay(t0, t1, t1, velocity) : Vector();
}

Vector GetStoppingDisplacementOver(float t0, float t1, float duration, const Vector& velocity) {
    // The speed is compared squared: at 0.1 or less the character counts as standing. After
    // `duration` there is no way left.
    const bool moves = t0 < duration && t0 < t1 && duration != 0 && velocity.LengthSqr() > 0.01f;
    return moves ? StoppingWay(t0, t1, duration, velocity) : Vector();
}
