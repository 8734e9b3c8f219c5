#pragma once
// Rotations as quaternions: building, combining, blending and measuring them.
//
// p·q turns by q first, then by p. q and -q are the same rotation; whatever blends two quaternions takes the shorter
// way. Quaternions of length 0 count as no rotation.

#include "mathlib/angles.h"
#include "mathlib/matrix.h"
#include "mathlib/vector.h"

#include <span>

struct QuaternionStorage;

struct alignas(16) Quaternion {
    float x = 0, y = 0, z = 0, w = 1;

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
    constexpr bool operator==(const Quaternion&) const = default;
    constexpr Quaternion operator-() const { return {-x, -y, -z, -w}; }
    constexpr Vector XYZ() const { return {x, y, z}; }
    constexpr operator QuaternionStorage() const;
};

// The same four floats without the alignment: the form in files and packed records.
struct QuaternionStorage {
    float x = 0, y = 0, z = 0, w = 1;

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
    constexpr bool operator==(const QuaternionStorage&) const = default;
    constexpr operator Quaternion() const { return {x, y, z, w}; }
};

constexpr Quaternion::operator QuaternionStorage() const { return {x, y, z, w}; }

inline constexpr QuaternionStorage g_QuaternionIdentity;
inline constexpr Quaternion g_SimdQuaternionIdentity;

// The rotated vector. q has length 1.
constexpr Vector QuaternionRotate(const Quaternion& q, const Vector& v) {
    Vector t = 2.0f * CrossProduct(q.XYZ(), v);
    return v + q.w * t + CrossProduct(q.XYZ(), t);
}
// The images of the X, Y and Z axis.
Vector QuaternionForward(const Quaternion& q);
Vector QuaternionLeft(const Quaternion& q);
Vector QuaternionUp(const Quaternion& q);

Quaternion QuaternionMultiply(const Quaternion& p, const Quaternion& q); // not normalised
// Returns the length; for a length of 0, q becomes the identity and the result is 1.
float QuaternionNormalize(Quaternion& q);

// From other forms.
Quaternion AngleQuaternion(const QAngle& angles);
Quaternion MatrixQuaternion(const matrix3x4_t& rotation);
void MatrixQuaternion(const matrix3x4_t& rotation, Quaternion& out);
Quaternion AxesToQuaternion(const Vector& xAxis, const Vector& yAxis, const Vector& zAxis);
Quaternion AxisAngleQuaternion(float angleDegrees, const Vector& axis); // the axis has length 1
// X faces forward and Z faces up as far as forward allows.
Quaternion QuaternionFromForwardUp(const Vector& forward, const Vector& up);
// The shortest turn from one direction to another, both of length 1.
Quaternion RotationBetweenVectors(const Vector& from, const Vector& to);
void MatrixDecomposeQuaternion(const matrix3x4_t& matrix, Quaternion& rotation, Vector& position, Vector& scale);

// To other forms.
void QuaternionToRadianEuler(const Quaternion& q, RadianEulerAngles& out);
QAngle QuaternionAngles(const Quaternion& q);
matrix3x4_t QuaternionMatrix(const Quaternion& q, const Vector& position);
matrix3x4_t TransformMatrix(const Quaternion& q, const VectorAligned& position);
// Scales first, then turns.
matrix3x4_t QuaternionMatrixScale(const Quaternion& q, const Vector& position, const Vector& scale);
matrix3x4_t QuaternionMatrixUniformScale(const Quaternion& q, const Vector& position, float scale);

// Blends, all of length 1. t = 0 gives the first rotation, t = 1 the second.
Quaternion QuaternionNlerp(const Quaternion& p, const Quaternion& q, float t);
Quaternion QuaternionNlerpToIdentity(const Quaternion& p, float t);
// The mean of many. Without weights all count the same; none at all gives the identity.
Quaternion QuaternionLogAverage(std::span<const Quaternion> quaternions, const float* weights = nullptr);
void QuaternionLogAverage(std::span<const Quaternion> quaternions, const float* weights, Quaternion& out);

// The rotation by t times the angle, alone or after and before another rotation: q·(v·t) and (v·t)·q.
Quaternion QuaternionScale(const Quaternion& q, float t);
Quaternion QuaternionMultiplyScaledRight(const Quaternion& q, float t, const Quaternion& v);
Quaternion QuaternionMultiplyScaledLeft(float t, const Quaternion& v, const Quaternion& q);

// Measures.
float QuaternionAngleDiff(const Quaternion& p, const Quaternion& q);               // degrees from 0 to 180
float QuaternionAngleAboutAxis(const Quaternion& q, const Vector& axis);           // signed twist in degrees
float SignedAngleAroundAxis(const Vector& u, const Vector& v, const Vector& axis); // radians from -pi to pi
