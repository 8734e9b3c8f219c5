/*
 * Turns a target and an up direction into a bone's rotation. The aim is taken in the parent's
 * space, while UpInWorld finds the up direction in the world; that one is then brought into the
 * parent's space too, where QuaternionFromAimAndUp joins the two.
 */
#include "mathlib/aimconstraint.h"

#include <cfloat>

Quaternion QuaternionFromAimAndUp(const Vector& aim, const Vector& up) {
    const Vector y = VectorNormalized(aim);
    // Without its part along y, up is perpendicular to the aim, so that the three axes form a
    // rotation.
    const Vector z = VectorNormalized(up - y * DotProduct(y, up));
    const Vector x = VectorNormalized(CrossProduct(y, z));
    // This is the quaternion times 4w, read from the matrix with columns x, y and z, so it shrinks
    // to nothing as w nears 0.
    Quaternion q{y.z - z.y, z.x - x.z, x.y - y.x, 1 + x.x + y.y + z.z};
    // Near half a turn nothing is left of these, but the axes still tell the rotation.
    if (q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w <= FLT_EPSILON) return AxesToQuaternion(x, y, z);
    QuaternionNormalize(q);
    return q;
}

static Vector UpInWorld(const CTransform& parent, const Vector& bonePosition, const Vector& up,
                        const CTransform* upObject, int upType) {
    // Comes before the check for an up object, as it needs none.
    if (upType == AIM_UP_PARENT_ROTATION) return QuaternionRotate(parent.orientation, up);
    if (upType == AIM_UP_VECTOR || !upObject) return up;
    if (upType == AIM_UP_OBJECT) return VectorNormalized(upObject->position - parent.TransformPoint(bonePosition));
    return QuaternionRotate(upObject->orientation, up);
}

Quaternion ComputeAimConstraintRotation(const Vector& target, const CTransform& parent, const Vector& bonePosition,
                                        const Vector& up, const CTransform* upObject, int upType) {
    const CTransform toParent = InvertCTransform(parent);
    const Vector aim = toParent.TransformPoint(target) - bonePosition;
    const Vector worldUp = UpInWorld(parent, bonePosition, up, upObject, upType);
    return QuaternionFromAimAndUp(aim, QuaternionRotate(toParent.orientation, worldUp));
}
