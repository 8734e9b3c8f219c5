#pragma once
// Quaternions as four numbers, which blending needs and other code should not.

#include "mathlib/quaternion.h"

inline Quaternion operator+(const Quaternion& a, const Quaternion& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
}
inline Quaternion operator-(const Quaternion& a, const Quaternion& b) { return a + -b; }
inline Quaternion operator*(const Quaternion& a, float s) { return {a.x * s, a.y * s, a.z * s, a.w * s}; }
inline float LengthSqr(const Quaternion& q) { return q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w; }
inline Quaternion Conjugate(const Quaternion& q) { return {-q.x, -q.y, -q.z, q.w}; }

// Of q and -q, which are the same rotation, the one nearer to the reference.
inline Quaternion Nearer(const Quaternion& reference, const Quaternion& q) {
    return LengthSqr(reference + q) < LengthSqr(reference - q) ? -q : q;
}

inline Quaternion Normalized(const Quaternion& q) {
    const float length = std::sqrt(LengthSqr(q));
    if (length == 0) return g_SimdQuaternionIdentity;
    return {q.x / length, q.y / length, q.z / length, q.w / length};
}
