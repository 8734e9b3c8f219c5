#pragma once
// Bullet counts in metres and is made for things of about that size; maps count in inches.

#include "mathlib/transform.h"

#include <LinearMath/btTransform.h>

constexpr float kMetersPerUnit = 0.0254f;

inline btVector3 ToBullet(const Vector& v) { return btVector3(v.x, v.y, v.z) * kMetersPerUnit; }
inline Vector FromBullet(const btVector3& v) { return Vector(v.x(), v.y(), v.z()) / kMetersPerUnit; }
inline btTransform ToBullet(const CTransform& t) {
    const Quaternion& q = t.orientation;
    return btTransform(btQuaternion(q.x, q.y, q.z, q.w), ToBullet(t.position));
}
inline CTransform FromBullet(const btTransform& t) {
    const btQuaternion q = t.getRotation();
    return {.position = FromBullet(t.getOrigin()), .orientation = {q.x(), q.y(), q.z(), q.w()}};
}
