#pragma once
// The rotation of a bone that points at something.

#include "mathlib/transform.h"

// Y is the aim direction, and Z the up direction as far as Y allows.
Quaternion QuaternionFromAimAndUp(const Vector& aim, const Vector& up);

// Where the up direction of an aim constraint comes from. Model files hold these numbers. Without an up object, the
// types that need one take the vector as it is.
enum AimUpType : int {
    AIM_UP_OBJECT_ROTATION = 0, // the vector turns with the up object; so it does for unknown numbers
    AIM_UP_VECTOR = 1,
    AIM_UP_OBJECT = 2,          // from the bone to the up object
    AIM_UP_PARENT_ROTATION = 3, // the vector turns with the parent
};

// The bone's rotation within its parent. The bone's position is in the parent's space too, all else in the world's.
Quaternion ComputeAimConstraintRotation(const Vector& target, const CTransform& parent, const Vector& bonePosition,
                                        const Vector& up, const CTransform* upObject, int upType);
