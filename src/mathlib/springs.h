#pragma once
// Values that follow a target without overshooting it.
//
// A step is exact: two short ones lead to the same place as a long one. omega tells how fast the target is reached;
// below 0.0001 nothing moves. The caller keeps the value and its velocity.

#include "mathlib/decl_types.h"
#include "mathlib/vector.h"
#include "schemalib/decl.h"

#include <cstdint>

// Towards 0.
void CriticallyDampedSpring(float& offset, float& velocity, float dt, float omega);
void CriticallyDampedSpringVector(Vector& offset, Vector& velocity, float dt, float omega);

void SmoothDampToTarget(const float& target, float& value, float& velocity, float dt, float omega);
void SmoothDampToTargetVector(const Vector& target, Vector& value, Vector& velocity, float dt, float omega);

// What a foot needs to stay locked to the ground smoothly. Its owner gives the other members their meaning.
struct SmoothedValue_t {
    explicit SmoothedValue_t(float rate) : rate(rate) {}
    Vector value;
    uint32_t state = 0;
    bool flag = true;
    float rate;
};

struct SmoothedDirection_t {
    explicit SmoothedDirection_t(float rate) : rate(rate) {}
    const Vector& Update(float dt); // moves `current` towards `target` and returns it

    FIELDS(SmoothedDirection_t)
    FIELD(Vector, input)
    FIELD(Vector, current, Vector(0, 0, 1)) // has length 1
    FIELD(Vector, velocity)
    FIELD(Vector, target)
    FIELD(bool, flag, true)
    FIELD(float, rate)
    END_FIELDS
};
