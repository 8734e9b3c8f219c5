/*
 * Moves a number or a vector towards a target by a limited distance per step, and evaluates the
 * curve by which blends gain weight. The overloads for vectors share one template, and they and
 * the one for numbers turn the step into a distance with the same function. That function works on
 * lengths, so its callers put the direction back and land exactly on the target once the whole
 * distance is covered.
 */
#include "animgraph/movement/damping.h"

#include "reflection/typeinfo.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

ENUM_ROWS(DampingSpeedFunction, DAMPING_SPEED_FUNCTIONS)
REFLECTED_CLASS(CAnimInputDamping, void, .label = "Damping", .storesClassName = true)
CLASS(CBlendCurve, void)

namespace {

// At this difference or less a value counts as arrived and takes the target exactly. For vectors
// each component has to be this close.
constexpr float kClose = 1e-5f;

// How far the value goes in the step. Counted from the value: of a small step on a long way, nothing would be left.
float CoveredDistance(const CAnimInputDamping& damping, float distance, float step) {
    switch (damping.m_speedFunction) {
    case DampingSpeedFunction::Constant: return std::min(step * damping.m_fSpeedScale, distance);
    case DampingSpeedFunction::Spring: {
        // Slows down evenly, and would arrive after `duration`.
        const float strength = std::max(damping.m_fSpeedScale, FLT_MIN), duration = std::sqrt(distance / strength);
        if (step >= duration) return distance;
        return strength * step * (2 * duration - step);
    }
    default: return distance;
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
    const float covered = CoveredDistance(damping, distance, step);
    // Scaling the whole vector keeps the path straight, where damping each component by itself
    // would bend it.
    return covered >= distance ? target : current - way * (covered / distance);
}

} // namespace

float CAnimInputDamping::GetDampedValue(float current, float target, float timeStep, float timeScale) const {
    const float step = timeStep * timeScale, distance = target - current;
    if ((step == 0 || std::isnan(step)) && m_speedFunction != DampingSpeedFunction::NoDamping) return current;
    if (std::abs(distance) <= kClose) return target;
    const float covered = CoveredDistance(*this, std::abs(distance), step);
    return covered >= std::abs(distance) ? target : current + std::copysign(covered, distance);
}

Vector CAnimInputDamping::GetDampedValue(const Vector& current, const Vector& target, float timeStep,
                                         float timeScale) const {
    return DampVector<Vector, 3>(*this, current, target, timeStep * timeScale);
}
Vector2D CAnimInputDamping::GetDampedValue(const Vector2D& current, const Vector2D& target, float timeStep,
                                           float timeScale) const {
    return DampVector<Vector2D, 2>(*this, current, target, timeStep * timeScale);
}

// --- Blends ---------------------------------------------------------------------------------------------

float CBlendCurve::GetWeight(float t) const {
    // A cubic Bézier curve with its ends fixed at 0 and 1. With the default control points, 0.25
    // gives about 0.16 and 0.5 gives 0.5.
    const float rest = 1 - t;
    return 3 * rest * rest * t * m_flControlPoint1 + 3 * rest * t * t * m_flControlPoint2 + t * t * t;
}

// The curve runs from 0 to 1, so halving the range always finds a place.
float CBlendCurve::FindShare(float weight) const {
    // Written this way round so that NaN also gives 0.
    if (!(weight > 0)) return 0;
    float low = 0, high = 1;
    // 24 halvings leave a range of about 6e-8, as fine as a float near 1. For a weight that the
    // curve doesn't reach, `high` stays 1.
    for (int i = 0; i < 24; ++i) {
        const float middle = 0.5f * (low + high);
        (GetWeight(middle) < weight ? low : high) = middle;
    }
    return high;
}
