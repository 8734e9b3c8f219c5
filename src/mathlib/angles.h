#pragma once
// Euler angles, and their way to and from directions and matrices.
//
// A QAngle turns about X by its roll, then about Y by its pitch, then about Z by its yaw. Positive pitch looks down,
// positive yaw turns left: (0, 90, 0) faces +Y and (90, 0, 0) faces straight down. The axes of an orientation are
// forward, left and up, the images of X, Y and Z.

#include "mathlib/matrix.h"
#include "mathlib/vector.h"

inline constexpr float kDegreesToRadians = 0.0174532924f;
inline constexpr float kRadiansToDegrees = 57.2957764f;
inline constexpr float kDegreesToHalfRadians = 0.00872664619f; // quaternions hold half angles

// Degrees.
struct QAngle {
    float x = 0, y = 0, z = 0; // pitch, yaw, roll

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
    constexpr bool operator==(const QAngle&) const = default;
    bool IsValid() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }
};

constexpr QAngle operator-(const QAngle& a) { return {-a.x, -a.y, -a.z}; }
constexpr QAngle operator+(const QAngle& a, const QAngle& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr QAngle operator-(const QAngle& a, const QAngle& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr QAngle operator*(const QAngle& a, float s) { return {a.x * s, a.y * s, a.z * s}; }
constexpr QAngle operator*(float s, const QAngle& a) { return a * s; }
constexpr QAngle& operator+=(QAngle& a, const QAngle& b) { return a = a + b; }
constexpr QAngle& operator-=(QAngle& a, const QAngle& b) { return a = a - b; }
constexpr QAngle& operator*=(QAngle& a, float s) { return a = a * s; }

// Radians, and in another order than a QAngle.
struct RadianEulerAngles {
    float x = 0, y = 0, z = 0; // roll, pitch, yaw

    float& operator[](int i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](int i) const { return reinterpret_cast<const float*>(this)[i]; }
    constexpr bool operator==(const RadianEulerAngles&) const = default;
    constexpr QAngle ToQAngle() const { return QAngle{y, z, x} * kRadiansToDegrees; }
};

// The signed way from src to dest in degrees, from -180 to 180.
float AngleDiff(float destAngle, float srcAngle);
// The same direction as an angle above -180 and up to 180, or within half a turn of the reference.
float WrapYaw(float angle);
float YawNearReference(float angle, float reference);

void AngleMatrix(const QAngle& angles, matrix3x4_t& out);
void AngleMatrixWithPosition(const QAngle& angles, const Vector& position, matrix3x4_t& out);
void RadianEulerMatrixWithPosition(const RadianEulerAngles& angles, const Vector& position, matrix3x4_t& out);
// The inverses of what AngleMatrix and AngleMatrixWithPosition build.
void AngleMatrixInverse(const QAngle& angles, matrix3x4_t& out);
void AngleMatrixInverseWithPosition(const QAngle& angles, const Vector& position, matrix3x4_t& out);

// The forward axis.
Vector AngleVectors(const QAngle& angles);
// Null outputs are skipped.
void AngleBasisVectors(const QAngle& angles, Vector* forward, Vector* left, Vector* up);

// Pitch and yaw of a direction, both from 0 up to 360, without roll.
QAngle VectorAngles(const Vector& forward);
// As well the roll that brings the up axis closest to pseudoUp; angles from -180 to 180.
QAngle VectorAnglesWithUp(const Vector& forward, const Vector& pseudoUp);

// Yaw and roll from -180 to 180; looking straight up or down has no roll.
QAngle MatrixAngles(const matrix3x4_t& matrix);
void MatrixAngles(const matrix3x4_t& matrix, QAngle& out);
// The angles are those of the matrix with its scale in place: they are exact for a uniform scale only.
void MatrixDecomposeAngles(const matrix3x4_t& matrix, QAngle& angles, Vector& position, Vector& scale);

// Counter-clockwise when the axis, of length 1, points at the viewer.
void MatrixBuildRotationAboutAxis(const Vector& axis, float angleDegrees, matrix3x4_t& out);
Vector VectorYawRotate(const Vector& v, float yawDegrees);
// A left and an up axis, level as far as possible, for a direction.
void ForwardToLeftUp(const Vector& forward, Vector& left, Vector& up);
