#pragma once
// What the feet of a character are doing: where they stand, where they will step next, how far the step has got.

#include "animgraph/movement/rootmotion.h"
#include "modeldata/feet.h"

#include <span>

#define FOOT_PHASES(ROW) ROW(None, -1) ROW(Stance, 0) ROW(Lift, 1) ROW(Off, 2) ROW(Strike, 3)
ENUM(FootPhase, int32_t, FOOT_PHASES)

struct CFootMotionState {
    PositionAndYaw_t m_toNextStance;     // how the root moves until the foot plants again
    PositionAndYaw_t m_rootAtNextStance; // where the root is then
    PositionAndYaw_t m_rootAtStrideStart;
    CFootTrajectory m_trajectory;     // now
    CFootTrajectory m_nextTrajectory; // one update ahead
    Vector m_vStancePosition, m_vMidpointPosition, m_vNextStancePosition;
    float m_flStanceDirection = 0, m_flNextStanceDirection = 0; // degrees
    Vector m_vToStrideStartPos;
    float m_flStrideRate = 0;             // strides a second
    float m_flStrideProgress = -1;        // from 0 to 1; below 0 the foot isn't valid
    FootPhase m_nPhase = FootPhase::None; // a foot that the animation doesn't have near the ground; it has no places
    bool m_bFlag = false;

    bool IsValid() const { return m_flStrideProgress >= 0; }
    float GetTimeToStrideEnd() const { return m_flStrideRate > 0 ? (1 - m_flStrideProgress) / m_flStrideRate : 0; }
};

// What an animation's strides say at a point of its cycle.
CFootMotionState MakeFootMotion(std::span<const CFootStride> strides, float cycle);

// From a (weight 0) to b (weight 1). Of an invalid foot only the places count. When only one of them has a phase, the
// result is the one with more weight.
CFootMotionState BlendFootMotion(float weight, const CFootMotionState& a, const CFootMotionState& b);
// For trajectories that repeat: their progress takes the shorter way round.
CFootMotionState BlendFootMotionCyclic(float weight, const CFootMotionState& a, const CFootMotionState& b);

// The same steps of a character at `root` that is so many times as large.
CFootMotionState ResizeFootMotion(CFootMotionState foot, float scale, const Vector& root);

// The feet of one character, none beyond the eighth.
struct CFootMotionArray {
    static constexpr int kMaxFeet = 8;

    explicit CFootMotionArray(int count = 0) : m_nCount(count < 0 ? 0 : count > kMaxFeet ? kMaxFeet : count) {}
    int Count() const { return m_nCount; }
    CFootMotionState& operator[](int foot) { return m_Feet[foot]; }
    const CFootMotionState& operator[](int foot) const { return m_Feet[foot]; }
    std::span<CFootMotionState> Feet() { return {m_Feet, size_t(m_nCount)}; }

private:
    CFootMotionState m_Feet[kMaxFeet];
    int m_nCount;
};

// How far something still moves from time t0 to t1 whose speed falls evenly to 0, at t1 or after `duration`.
Vector GetStoppingDisplacement(float t0, float t1, const Vector& velocity);
Vector GetStoppingDisplacementOver(float t0, float t1, float duration, const Vector& velocity);
