#pragma once
// Positions in an animation: 0 is its start, 1 its end.

#include "modeldata/feet.h"

#include <cfloat>
#include <span>

// Into 0 to 1. Exactly 1 stays, larger whole numbers become 0.
float WrapCycle(float cycle);
// The shorter way round from a (t = 0) to b (t = 1).
float BlendCycle(float t, float a, float b, bool wrap = true);

// How long something takes that stands still, and how long something goes on that never ends.
inline constexpr float kEndless = FLT_MAX;
// Also for what was computed from it: a share of an endless time is as endless.
constexpr bool IsEndless(float seconds) { return !(seconds < 1e30f); }

// What is even slower stands still: it began before all times that a number can have.
constexpr float GetPlayableRate(float rate) { return rate > 1e-30f || rate < -1e-30f ? rate : 0; }

// --- Cycles and time. Without a duration, an animation is at its end, or at its start when played backwards. ---
// --- One with an endless duration stands still, and its start time is the cycle.

// When looping, the cycle is wrapped; else it stays from 0 to 1.
float CalcCycleFromTime(float startTime, float time, float rate, float duration, bool looping);
float CalcCycleFromTimeUnwrapped(float startTime, float time, float rate, float duration, bool looping);
float CalcCycleFromTimeAndRate(float startTime, float time, float cyclesPerSecond,
                               bool looping); // the cycle was 0 then
float CalcCycleRate(float rate, float duration);
// The start time with which the first of these gives the cycle now. For a rate of 0, the cycle itself.
float CalcCycleZeroTime(float time, float cycle, float rate, float duration);

// The rate at which a child's cycle takes as long as that of its parent. What stands still or has no duration, whether
// it is the child or a parent that follows it, has nothing to keep step with: the child goes on by itself.
float GetSynchronousRate(float childDuration, float duration);

struct AdvancedCycle {
    float cycle = 0;
    int loops = 0;       // how often it went past the end; negative past the start
    float unwrapped = 0; // not even limited when looping
};
AdvancedCycle AdvanceCycle(float cycle, float elapsed, float rate, float duration, bool looping);

// --- What an animation plays in an update ----------------------------------------------------------------------

// Not wrapped: beyond 1 lies the next loop, below 0 the one before. Backwards, `to` is below `from`.
struct CycleStep {
    FIELDS(CycleStep)
    FIELD(float, from)
    FIELD(float, to)
    END_FIELDS
    float GetLength() const { return to - from; }
};
CycleStep MakeStep(float from, float to); // the same step, beginning in the first loop
// To a cycle that is known only by its place in a loop, by the way that is as long as expected.
CycleStep MakeLoopingStep(float from, float wrappedTo, float expectedLength);

// The step in one of its loops: from `low` to `high`, which lie from 0 to 1.
struct CyclePart {
    float low = 0, high = 0;
    int loop = 0; // to be added for a place on the step
};
int CountParts(const CycleStep& step);
CyclePart GetPart(const CycleStep& step, int index);

// --- Strides: the steps of a foot in an animation ------------------------------------------------------------

int FindStrideIndex(std::span<const CFootStride> strides, float cycle); // -1 when none is there
// How far the cycle is in the stride, from 0 to 1; -1 when the stride has no times.
float CycleToStrideFraction(std::span<const CFootStride> strides, int stride, float cycle);
float StrideFractionToCycle(std::span<const CFootStride> strides, int stride, float fraction);
int GetFootPhase(const CFootCycleDefinition& definition, float fraction); // 0 stance, 1 lift, 2 off, 3 strike
CFootTrajectory SampleFootTrajectory(const CFootTrajectories& keys, float t);
