/*
 * Turns directions into orientations; the direction to keep is normalized first, as
 * MakePerpendicular needs an axis of length 1.
 */
#include "smartprops/frames.h"

#include "mathlib/geometry.h"

#include <limits>

Vector MakePerpendicular(const Vector& v, const Vector& axis) {
    Vector result = v - axis * DotProduct(v, axis);
    // Almost nothing is left of a v along the axis, and normalizing that would give no usable
    // direction.
    if (result.Length() >= std::numeric_limits<float>::epsilon()) return VectorNormalized(result);
    TangentFromNormal(axis, result);
    return result;
}

Quaternion OrientationFromForwardUp(const Vector& forward, const Vector& up, bool prioritizeUp) {
    Vector x = VectorNormalized(forward), z = VectorNormalized(up);
    (prioritizeUp ? x : z) = prioritizeUp ? MakePerpendicular(x, z) : MakePerpendicular(z, x);
    // Left is up cross forward: (0, 0, 1) and (1, 0, 0) give (0, 1, 0).
    return AxesToQuaternion(x, CrossProduct(z, x), z);
}

CTransform TransformFromBasis(const Vector& forward, const Vector& left, const Vector& up, const Vector& position) {
    return {position, 1, AxesToQuaternion(VectorNormalized(forward), VectorNormalized(left), VectorNormalized(up))};
}
