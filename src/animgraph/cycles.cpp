/*
 * Converts between time and position in an animation, splits what an update plays into loops, and
 * places a cycle within a foot's strides. Playback code can go from a start time to a cycle and
 * back, or advance a cycle by elapsed time. A step keeps its ends unwrapped, so its direction and
 * length survive until CountParts and GetPart cut it at the loop borders. The functions keep no
 * state, and several treat exactly 1 as the end of a loop and not as the next start.
 */
#include "animgraph/cycles.h"

#include <algorithm>
#include <cmath>

CLASS(CycleStep, void)

float WrapCycle(float cycle) {
    if (cycle > 1) return cycle - std::floor(cycle);
    // Truncation goes towards zero, so -1.25 leaves -0.25 and becomes 0.75, while -1 becomes 1.
    return cycle < 0 ? cycle - std::trunc(cycle) + 1 : cycle;
}

float BlendCycle(float t, float a, float b, bool wrap) {
    // From 0.9 to 0.1, b becomes 1.1, so t = 0.75 gives 1.05 and wraps to 0.05. Only one loop is
    // corrected, so a and b should come from the same loop.
    if (b - a > 0.5f)
        b -= 1;
    else if (b - a < -0.5f)
        b += 1;
    const float cycle = a + (b - a) * t;
    return wrap ? WrapCycle(cycle) : cycle;
}

// --- Cycles and time ------------------------------------------------------------------------------------

static float EndOf(float rate) { return rate >= 0 ? 1 : 0; } // where something without a duration is

float CalcCycleFromTimeUnwrapped(float startTime, float time, float rate, float duration, bool looping) {
    // Written as a negation so that a NaN duration is caught too.
    if (!(duration > 0)) return EndOf(rate);
    if (IsEndless(duration)) return startTime;
    // Backwards play starts at 1: one second into four at rate -1 gives 0.75. Times before the
    // start count as the start.
    const float cycle = std::max(time - startTime, 0.0f) * rate / duration + (rate < 0 ? 1 : 0);
    return looping ? cycle : std::clamp(cycle, 0.0f, 1.0f);
}

float CalcCycleFromTime(float startTime, float time, float rate, float duration, bool looping) {
    const float cycle = CalcCycleFromTimeUnwrapped(startTime, time, rate, duration, looping);
    // Unlike in WrapCycle, exactly 1 becomes 0 here. The test of the duration keeps the end
    // position 1 of an animation without one from becoming 0.
    return looping && duration > 0 ? cycle - std::floor(cycle) : cycle;
}

float CalcCycleFromTimeAndRate(float startTime, float time, float cyclesPerSecond, bool looping) {
    const float speed = std::abs(cyclesPerSecond);
    if (!(speed > FLT_MIN && speed < FLT_MAX)) return EndOf(cyclesPerSecond);
    const float cycle = (time - startTime) * cyclesPerSecond; // backwards, it will be 0 in the future
    if (!looping) return std::clamp(cycle, 0.0f, 1.0f);
    return cyclesPerSecond > 0 ? std::max(cycle, 0.0f) : std::min(cycle, 1.0f); // nothing played before its start
}

float CalcCycleRate(float rate, float duration) { return duration > 0 ? rate / duration : EndOf(rate); }

float CalcCycleZeroTime(float time, float cycle, float rate, float duration) {
    if (rate == 0 || IsEndless(duration)) return cycle;
    // Undoes the formula above: at time 11, cycle 0.75, rate -1 and duration 4 give the start time
    // 10.
    return time - duration * (rate < 0 ? cycle - 1 : cycle) / rate; // backwards it begins at 1
}

float GetSynchronousRate(float childDuration, float duration) {
    if (!(childDuration > 0) || !(duration > 0) || IsEndless(childDuration)) return 1;
    // A child of 2 seconds under a parent of 4 plays at 0.5 and so also takes 4.
    return IsEndless(duration) ? 0 : childDuration / duration;
}

AdvancedCycle AdvanceCycle(float cycle, float elapsed, float rate, float duration, bool looping) {
    if (!(duration > 0)) return {EndOf(rate), 0, EndOf(rate)};
    const float unwrapped = IsEndless(duration) ? cycle : cycle + elapsed * rate / duration;
    if (!looping) {
        const float limited = std::clamp(unwrapped, 0.0f, 1.0f);
        return {limited, 0, limited};
    }
    // Exactly 1 is still the end of a loop, and exactly 0 its start.
    const float loops = unwrapped > 1 || unwrapped < 0 ? std::floor(unwrapped) : 0;
    // From 0.9, a quarter loop more gives 1.15, so cycle 0.15 and one loop. The clamp is there
    // because converting a float outside the range of int is undefined.
    return {unwrapped - loops, int(std::clamp(loops, -1e9f, 1e9f)), unwrapped};
}

// --- Steps ----------------------------------------------------------------------------------------------

CycleStep MakeStep(float from, float to) {
    // The end of a loop stays its end.
    const float loops = from > 1 ? std::ceil(from) - 1 : from < 0 ? std::floor(from) : 0;
    // Both ends move by the same whole number, so the length stays: 1.3 to 1.5 becomes 0.3 to 0.5.
    return {from - loops, to - loops};
}

CycleStep MakeLoopingStep(float from, float wrappedTo, float expectedLength) {
    // Rounding picks the whole loops to add: from 0.9 to 0.1 with 0.25 expected, 1.05 rounds to 1
    // and the step ends at 1.1.
    return MakeStep(from, wrappedTo + std::round(expectedLength - (wrappedTo - from)));
}

// The loops that a step begins and ends in. An end that is only reached isn't crossed.
static float FirstLoop(const CycleStep& step) {
    if (step.to > step.from) return std::floor(step.from);
    // Backwards from exactly 1 the step plays loop 0, whereas forwards from 1 it plays loop 1.
    return step.to < step.from || step.from > 0 ? std::ceil(step.from) - 1 : std::floor(step.from);
}
static float LastLoop(const CycleStep& step) {
    if (step.to == step.from) return FirstLoop(step);
    return step.to > step.from ? std::ceil(step.to) - 1 : std::floor(step.to);
}

// A step from 0.9 to 1.1 has two parts, one without length still has one, and one of infinite or
// NaN length has none.
int CountParts(const CycleStep& step) {
    constexpr float kMost = 1000; // more are as good as endless
    return std::isfinite(step.GetLength()) ? int(std::min(std::abs(LastLoop(step) - FirstLoop(step)), kMost)) + 1 : 0;
}

// Parts come in the order of play, so backwards the loop number falls, yet low never exceeds high.
// For 0.9 to 1.1 they are 0.9 to 1 in loop 0 and 0 to 0.1 in loop 1.
CyclePart GetPart(const CycleStep& step, int index) {
    const float loop = FirstLoop(step) + float(step.to < step.from ? -index : index);
    const auto place = [&](float cycle) { return std::clamp(cycle - loop, 0.0f, 1.0f); };
    return {place(std::min(step.from, step.to)), place(std::max(step.from, step.to)), int(loop)};
}

// --- Strides --------------------------------------------------------------------------------------------

static float StanceOf(std::span<const CFootStride> strides, size_t stride) {
    // The remainder makes the first stride follow the last. Callers must rule out an empty list
    // first, as it would divide by zero.
    return strides[stride % strides.size()].m_definition.m_stanceCycle.m_flCycle;
}

int FindStrideIndex(std::span<const CFootStride> strides, float cycle) {
    if (strides.size() < 2) return int(strides.size()) - 1;
    for (size_t i = 0; i < strides.size(); ++i) {
        const float begin = StanceOf(strides, i), end = StanceOf(strides, i + 1);
        // A stride that begins after its end runs over the loop border: with stances at 0.3 and
        // 0.8, cycle 0.1 lies in stride 1.
        if (begin > end ? cycle >= begin || cycle <= end : cycle >= begin && cycle < end) return int(i);
    }
    return -1;
}

float CycleToStrideFraction(std::span<const CFootStride> strides, int stride, float cycle) {
    if (strides.empty() || !(cycle >= 0 && cycle <= 1) || StanceOf(strides, stride) == -1) return -1;
    const float begin = StanceOf(strides, stride);
    float end = StanceOf(strides, stride + 1);
    if (end <= begin) {
        // With those stances, stride 1 runs from 0.8 to 1.3 and cycle 0.1 counts as 1.1, which
        // gives 0.6. A single stride spans a whole loop.
        end += 1;
        if (cycle < begin) cycle += 1;
    }
    return end > begin ? WrapCycle((cycle - begin) / (end - begin)) : 1;
}

float StrideFractionToCycle(std::span<const CFootStride> strides, int stride, float fraction) {
    if (strides.empty() || !(fraction >= 0 && fraction <= 1)) return -1;
    const float begin = StanceOf(strides, stride), end = StanceOf(strides, stride + 1);
    // The way back: 0.6 of stride 1 is 0.8 + 0.5 * 0.6 = 1.1, wrapped to 0.1.
    return WrapCycle(begin + ((end > begin ? end : end + 1) - begin) * fraction);
}

// Tests run from the latest event to the earliest, so the cycles must ascend from lift through off
// and strike to land. Before lift and from land on, the foot is in stance.
int GetFootPhase(const CFootCycleDefinition& definition, float fraction) {
    if (fraction >= definition.m_footLandCycle.m_flCycle) return 0;
    if (fraction >= definition.m_footStrikeCycle.m_flCycle) return 3;
    if (fraction >= definition.m_footOffCycle.m_flCycle) return 2;
    return fraction >= definition.m_footLiftCycle.m_flCycle ? 1 : 0;
}

CFootTrajectory SampleFootTrajectory(const CFootTrajectories& keys, float t) {
    const CUtlVector<CFootTrajectory>& points = keys.m_trajectories;
    if (points.IsEmpty()) return {};
    const float place = std::clamp(t, 0.0f, 1.0f) * float(points.Count() - 1);
    // The keys are evenly spaced: with five, t = 0.6 gives place 2.4, so keys 2 and 3 with a share
    // of 0.4. At t = 1 the limit keeps the second index on the last key.
    const int before = int(place), after = std::min(before + 1, points.Count() - 1);
    const float share = place - float(before);
    const CFootTrajectory &a = points[before], &b = points[after];
    return {a.m_vOffset + (b.m_vOffset - a.m_vOffset) * share,
            a.m_flRotationOffset + (b.m_flRotationOffset - a.m_flRotationOffset) * share,
            a.m_flProgression + (b.m_flProgression - a.m_flProgression) * share};
}
