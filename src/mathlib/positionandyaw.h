#pragma once
// Where a character stands and which way it faces: what animations move it by.
//
// Used as a transform it turns by the yaw about Z and then moves. Yaws add up without being wrapped to one turn.

#include "mathlib/transform.h"
#include "mathlib/vector.h"

struct PositionAndYaw_t {
    float x = 0, y = 0, z = 0, yaw = 0; // yaw in degrees

    constexpr PositionAndYaw_t() = default;
    constexpr PositionAndYaw_t(float x, float y, float z, float yaw) : x(x), y(y), z(z), yaw(yaw) {}
    constexpr PositionAndYaw_t(const Vector& position, float yaw)
        : x(position.x), y(position.y), z(position.z), yaw(yaw) {}
    constexpr bool operator==(const PositionAndYaw_t&) const = default;

    constexpr Vector Position() const { return {x, y, z}; }
    CTransform ToTransform() const;
    PositionAndYaw_t Inverse() const;
    PositionAndYaw_t WithYawNearReference(const PositionAndYaw_t& reference) const; // the same, within half a turn

    Vector GetHeading() const;
    Vector RotateVector(const Vector& v) const;
    Vector InverseRotateVector(const Vector& v) const;
    Vector TransformPoint(const Vector& p) const;
    Vector InverseTransformPoint(const Vector& p) const;
};

// Component by component; to apply one after the other, use ConcatPositionYaw.
constexpr PositionAndYaw_t operator+(const PositionAndYaw_t& a, const PositionAndYaw_t& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z, a.yaw + b.yaw};
}
constexpr PositionAndYaw_t operator-(const PositionAndYaw_t& a, const PositionAndYaw_t& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z, a.yaw - b.yaw};
}
constexpr PositionAndYaw_t operator*(const PositionAndYaw_t& a, float s) {
    return {a.x * s, a.y * s, a.z * s, a.yaw * s};
}
constexpr PositionAndYaw_t& operator+=(PositionAndYaw_t& a, const PositionAndYaw_t& b) { return a = a + b; }
constexpr PositionAndYaw_t& operator-=(PositionAndYaw_t& a, const PositionAndYaw_t& b) { return a = a - b; }
constexpr PositionAndYaw_t& operator*=(PositionAndYaw_t& a, float s) { return a = a * s; }

PositionAndYaw_t ConcatPositionYaw(const PositionAndYaw_t& a, const PositionAndYaw_t& b);
PositionAndYaw_t TransformToPositionYaw(const CTransform& transform);
