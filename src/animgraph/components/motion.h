/*
 * Evaluates such motion at a given time and solves the same formulas for the jerk.
 */
#pragma once
// Motion whose acceleration changes evenly.

#include "mathlib/vector.h"

struct SmoothMotion {
    Vector velocity, acceleration, jerk;

    Vector DisplacementAt(float t) const { return velocity * t + acceleration * (t * t / 2) + jerk * (t * t * t / 6); }
    Vector VelocityAt(float t) const { return velocity + acceleration * t + jerk * (t * t / 2); }
    Vector AccelerationAt(float t) const { return acceleration + jerk * t; }
};
// The jerk that gets it there in that time.
inline Vector GetJerkToDisplacement(const SmoothMotion& now, const Vector& displacement, float time) {
    return (displacement - now.velocity * time - now.acceleration * (time * time / 2)) * (6 / (time * time * time));
}
// Solves VelocityAt for the jerk, so time must be above zero. From rest, reaching 10 in 2 seconds
// gives 5, and 5 * (4 / 2) is 10 again.
inline Vector GetJerkToVelocity(const SmoothMotion& now, const Vector& velocity, float time) {
    return (velocity - now.velocity - now.acceleration * time) * (2 / (time * time));
}
