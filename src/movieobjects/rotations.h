#pragma once
// Rotations as scenes and constraints combine them.

#include "mathlib/transform.h"

// q or -q, whichever is nearer to the reference. Both are the same rotation.
inline Quaternion AlignQuaternion(const Quaternion& reference, const Quaternion& q) {
    const float dot = reference.x * q.x + reference.y * q.y + reference.z * q.z + reference.w * q.w;
    return dot < 0 ? -q : q;
}

inline Quaternion MultiplyAligned(const Quaternion& a, const Quaternion& b) {
    return QuaternionMultiply(a, AlignQuaternion(a, b));
}

inline Quaternion InvertRotation(const Quaternion& q) {
    const float lengthSqr = q.XYZ().LengthSqr() + q.w * q.w;
    if (lengthSqr == 0) return {};
    return {-q.x / lengthSqr, -q.y / lengthSqr, -q.z / lengthSqr, q.w / lengthSqr};
}

// Of a matrix that may be scaled, also one whose axes aren't at right angles, as below a node that is squashed.
inline Quaternion RotationOf(const matrix3x4_t& matrix) {
    matrix3x4_t unscaled;
    MatrixDecomposeScale(matrix, unscaled);
    Quaternion rotation = MatrixQuaternion(unscaled);
    QuaternionNormalize(rotation); // any other length would be a scale
    return rotation;
}

inline matrix3x4_t Concat(const matrix3x4_t& a, const matrix3x4_t& b) {
    matrix3x4_t product;
    ConcatTransforms(a, b, product);
    return product;
}

inline matrix3x4_t Inverse(const matrix3x4_t& matrix) {
    matrix3x4_t inverse;
    MatrixInverseGeneral(matrix, inverse);
    return inverse;
}
