/*
 * Moves a value one step of time closer to its target, for single numbers and for vectors of two
 * or three components. GetDampedValue turns the time into a scaled step, measures the distance,
 * and lets RemainingDistance say how much of it is left; the result lies that far from the target.
 * Nothing is kept between calls, so progress lies only in the current value that is passed in.
 */
#include "animgraph/damping.h"

#include "reflection/typeinfo.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

ENUM_ROWS(DampingSpeedFunction, DAMPING_SPEED_FUNCTIONS)
REFLECTED_CLASS(CAnimInputDamping, void, .label = "Damping", .storesClassName = true)
CLASS(CBlendCurve, void)

namespace {

constexpr float kClose = 1e-5f;

// How far the value still is from its target after the step.
float RemainingDistance(const CAnimInputDamping& damping, float distance, float step) {
    switch (damping.m_speedFunction) {
    case DampingSpeedFunction::Constant: return distance - std::min(step * damping.m_fSpeedScale, distance);
    case DampingSpeedFunction::Spring: {
        // Slows down evenly, and would arrive after `duration`.
        const float strength = std::max(damping.m_fSpeedScale, FLT_MIN), duration = std::sqrt(distance / strength);
        // With distance 4 and speed 1 the duration is 2: a step of 0.5 leaves 1.5 * 1.5 = 2.25,
        // and a step of 2 or more leaves 0.
        const float timeLeft = std::min(step, duration) - duration;
        return strength * timeLeft * timeLeft;
    }
    default: return 0;
    }
}

template <class V, size_t N>
V DampVector(const CAnimInputDamping& damping, const V& current, const V& target, float step) {
    if (step == 0 || std::isnan(step)) return current;
    bool isClose = true;
    for (size_t i = 0; i < N; ++i) isClose = isClose && std::abs(target[int(i)] - current[int(i)]) <= kClose;
    const V way = current - target;
    const float distance = way.Length();
    if (isClose || distance == 0) return target;
    // One factor for all components keeps the direction: from (3, 4) to the origin the distance is
    // 5, and a rest of 3 gives (1.8, 2.4).
    return target + way * (RemainingDistance(damping, distance, step) / distance);
}

} // namespace

float CAnimInputDamping::GetDampedValue(float current, float target, float timeStep, float timeScale) const {
    const float step = timeStep * timeScale, distance = target - current;
    // NoDamping needs no time, so it goes on to the target even with an empty step.
    if ((step == 0 || std::isnan(step)) && m_speedFunction != DampingSpeedFunction::NoDamping) return current;
    if (std::abs(distance) <= kClose) return target;
    // The rest lies on the side that the value comes from: 10 on its way to 4, with a rest of 4,
    // becomes 8.
    return target - std::copysign(RemainingDistance(*this, std::abs(distance), step), distance);
}

Vector CAnimInputDamping::GetDampedValue(const Vector& current, const Vector& target, float timeStep,
                                         float timeScale) const {
    return DampVector<Vector, 3>(*this, current, target, timeStep * timeScale);
}
Vector2D CAnimInputDamping::GetDampedValue(const Vector2D& current, const Vector2D& target, float timeStep,
                                           float timeScale) const {
    return DampVector<Vector2D, 2>(*this, current, target, timeStep * timeScale);
}
