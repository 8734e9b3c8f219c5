#pragma once
// Blends and means of rotations that turn nearly evenly without any trigonometric function.

#include "common/dmetime.h"
#include "mathlib/quaternion.h"

#include <span>

// From p (t = 0) to q (t = 1) along the shorter way. Two that cancel each other give the identity.
Quaternion QuaternionFastSlerp(const Quaternion& p, const Quaternion& q, float t);
QAngle QAngleFastSlerp(const QAngle& a, const QAngle& b, float t);

// The mean of many, which depends a little on their order; the identity for none.
Quaternion QuaternionAverage(std::span<const Quaternion> rotations);

// Goes on turning from `base` on as the rotation turned from `from` to `to`, for `time` over `step`.
Quaternion ExtrapolateQuaternion(const Quaternion& base, const Quaternion& from, const Quaternion& to, DmeTime_t step,
                                 DmeTime_t time);

// The Euler angles of `target` where the mask has their bit (1 pitch, 2 yaw, 4 roll), else those of `base`.
Quaternion MaskQuaternionAxes(const Quaternion& base, const Quaternion& target, int axisMask);
