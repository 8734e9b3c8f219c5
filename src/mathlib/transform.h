#pragma once
// CTransform: position, one scale for all axes, and rotation. What skeletons are posed with.
//
// A point p maps to position + scale · (p turned by orientation). The product a·b applies b first.
// An output may be the same transform or array as an input everywhere.

#include "mathlib/quaternion.h"
#include "mathlib/vector.h"

#include <cstdint>

struct alignas(16) CTransform {
    Vector position;
    float scale = 1;
    Quaternion orientation;

    constexpr bool operator==(const CTransform&) const = default;
    constexpr Vector TransformPoint(const Vector& p) const {
        return position + scale * QuaternionRotate(orientation, p);
    }
};
static_assert(sizeof(CTransform) == 32); // two SIMD values, one after the other

CTransform ConcatCTransforms(const CTransform& a, const CTransform& b);
void ConcatCTransformArrays(CTransform* out, const CTransform* a, const CTransform* b, uint32_t count);
CTransform InvertCTransform(const CTransform& t);

// The longest of the three axes gives the scale.
void CTransformFromAxes(CTransform& out, const Vector& xAxis, const Vector& yAxis, const Vector& zAxis,
                        const Vector& origin);
void CTransformFromAxisAngle(CTransform& out, const Vector& axis, float angleDegrees); // the axis has length 1

// Moves the plane n·p = w with (n, w) in a Vector4D. The scale is not applied.
void CTransformPlane(Vector4D& out, const CTransform& transform, const Vector4D& plane);

// The position's tolerance counts for the scale as well; the rotation's is relative. q and -q are equal.
bool CTransformsAlmostEqual(const CTransform& a, const CTransform& b, float positionTolerance, float rotationTolerance);

// Blends from a (t = 0) to b (t = 1). The rotation of the first runs a little unevenly over t; that of the others
// follows the even turn closely, without trigonometry.
void CTransformNlerp(CTransform& out, const CTransform& a, const CTransform& b, float t);
void CTransformSlerpApprox(CTransform& out, const CTransform& a, const CTransform& b, float t);
void CTransformSlerpApproxArray(CTransform* out, const CTransform* a, const CTransform* b, int32_t count, float t);
void CTransformSlerpApproxArrayInPlace(CTransform* a, const CTransform* b, int32_t count, float t);
