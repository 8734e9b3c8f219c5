#pragma once
// Rotations, for what moves single bones of a pose.

#include "mathlib/transform.h"

inline Quaternion InverseRotation(const Quaternion& q) {
    Quaternion inverse(-q.x, -q.y, -q.z, q.w);
    QuaternionNormalize(inverse);
    return inverse;
}
// Follows the even turn closely.
inline Quaternion BlendRotations(const Quaternion& a, const Quaternion& b, float t) {
    CTransform result;
    CTransformSlerpApprox(result, {{}, 1, a}, {{}, 1, b}, t);
    return result.orientation;
}
