/*
 * Treats a position with a yaw as a small rigid transform, with points turned about Z before they
 * are moved.
 */
#include "mathlib/positionandyaw.h"

#include "mathlib/angles.h"

CTransform PositionAndYaw_t::ToTransform() const { return {Position(), 1, AxisAngleQuaternion(yaw, {0, 0, 1})}; }

// Undoing the move comes after undoing the turn, so the position itself has to be turned back
// before it is negated.
PositionAndYaw_t PositionAndYaw_t::Inverse() const { return {-InverseRotateVector(Position()), -yaw}; }

PositionAndYaw_t PositionAndYaw_t::WithYawNearReference(const PositionAndYaw_t& reference) const {
    return {Position(), YawNearReference(yaw, reference.yaw)};
}

Vector PositionAndYaw_t::GetHeading() const { return RotateVector({1, 0, 0}); }
Vector PositionAndYaw_t::RotateVector(const Vector& v) const { return VectorYawRotate(v, yaw); }
Vector PositionAndYaw_t::InverseRotateVector(const Vector& v) const { return VectorYawRotate(v, -yaw); }
Vector PositionAndYaw_t::TransformPoint(const Vector& p) const { return Position() + RotateVector(p); }
Vector PositionAndYaw_t::InverseTransformPoint(const Vector& p) const { return InverseRotateVector(p - Position()); }

PositionAndYaw_t ConcatPositionYaw(const PositionAndYaw_t& a, const PositionAndYaw_t& b) {
    return {a.TransformPoint(b.Position()), a.yaw + b.yaw};
}

// Any tilt is lost: only the part of the rotation about Z survives, as an angle from -180 to 180
// degrees.
PositionAndYaw_t TransformToPositionYaw(const CTransform& transform) {
    return {transform.position, QuaternionAngleAboutAxis(transform.orientation, {0, 0, 1})};
}
