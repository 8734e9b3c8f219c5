/*
 * Moves an offset and its velocity one time step along the exact solution for a critically damped
 * spring. The variants with a target subtract it first and add it back afterwards. The direction
 * variant then restores unit length.
 */
#include "mathlib/springs.h"

#include "morv0/mathfn.h"

CLASS(SmoothedDirection_t, void)

// x'' = -2·omega·x' - omega²·x has a solution in closed form.
template <class T> static void Advance(T& offset, T& velocity, float dt, float omega) {
    // Written as negated comparisons so that a NaN also leaves both values as they were.
    if (!(dt > 0) || !(omega >= 0.0001f)) return;
    const float decay = K_expf(-dt * omega);
    const T drive = velocity + omega * offset;
    offset = (offset + dt * drive) * decay;
    // Needs the new offset: from offset 1, velocity 0, omega 1 and dt 1, offset becomes 2/e and
    // velocity 1/e - 2/e, about -0.37.
    velocity = drive * decay - omega * offset;
}

void CriticallyDampedSpring(float& offset, float& velocity, float dt, float omega) {
    Advance(offset, velocity, dt, omega);
}

void CriticallyDampedSpringVector(Vector& offset, Vector& velocity, float dt, float omega) {
    Advance(offset, velocity, dt, omega);
}

void SmoothDampToTarget(const float& target, float& value, float& velocity, float dt, float omega) {
    float offset = value - target;
    Advance(offset, velocity, dt, omega);
    value = target + offset;
}

void SmoothDampToTargetVector(const Vector& target, Vector& value, Vector& velocity, float dt, float omega) {
    Vector offset = value - target;
    Advance(offset, velocity, dt, omega);
    value = target + offset;
}

const Vector& SmoothedDirection_t::Update(float dt) {
    SmoothDampToTargetVector(target, current, velocity, dt, rate);
    VectorNormalize(current);
    return current;
}
