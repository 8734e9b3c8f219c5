#pragma once
// Values that follow a target at a limited speed.

#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

#define DAMPING_SPEED_FUNCTIONS(ROW) ROW(NoDamping, 0) ROW(Constant, 1) ROW(Spring, 2)
ENUM(DampingSpeedFunction, int32_t, DAMPING_SPEED_FUNCTIONS)

struct CAnimInputDamping {
    FIELDS(CAnimInputDamping)
    FIELD(DampingSpeedFunction, m_speedFunction, {}, .label = "Speed Function", .published = "speedFunction")
    FIELD(float, m_fSpeedScale, 1, .label = "Speed Scale",
          .published = "fSpeedScale") // units a second, or the spring's
    END_FIELDS

    // The value after a step. Vectors go straight towards the target. Without a time step a value stays, except for a
    // single number without damping.
    float GetDampedValue(float current, float target, float timeStep, float timeScale = 1) const;
    Vector GetDampedValue(const Vector& current, const Vector& target, float timeStep, float timeScale = 1) const;
    Vector2D GetDampedValue(const Vector2D& current, const Vector2D& target, float timeStep, float timeScale = 1) const;
};

// How a blend runs over its time.
struct CBlendCurve {
    FIELDS(CBlendCurve)
    FIELD(float, m_flControlPoint1, 0)
    FIELD(float, m_flControlPoint2, 1)
    END_FIELDS

    // The weight of what is blended in, after that share of the time.
    float GetWeight(float share) const;
    float FindShare(float weight) const;
};
