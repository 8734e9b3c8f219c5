/*
 * Checks the rotation that turns a bone's local +Y at a target and its local +Z as near as
 * possible to an up direction. The first test compares each way of choosing that up direction with
 * one worked out by hand, with and without a helper object. The second covers directions for which
 * a rotation is hard to derive.
 */
#include "mathlib/aimconstraint.h"

#include "near.h"

TEST(AimConstraint, PointsAtTheTargetWithItsTopUp) {
    const CTransform identity, turned{{1, 2, 3}, 2, AngleQuaternion({20, 30, 40})};
    const CTransform above{{0, 0, 100}, 1, AngleQuaternion({0, 0, 90})};
    const Vector up(0, 0, 1);
    // The target already lies on +Y and up is +Z, so no turn is needed.
    EXPECT_EQ(ComputeAimConstraintRotation({0, 10, 0}, identity, {}, up, nullptr, AIM_UP_VECTOR), Quaternion());

    const Vector target(7, -8, 9), bone(0.5f, 0, -1);
    for (const CTransform* object : {static_cast<const CTransform*>(nullptr), &above})
        for (const int upType : {AIM_UP_OBJECT_ROTATION, AIM_UP_VECTOR, AIM_UP_OBJECT, AIM_UP_PARENT_ROTATION}) {
            const Quaternion q = ComputeAimConstraintRotation(target, turned, bone, up, object, upType);
            const Quaternion inWorld = QuaternionMultiply(turned.orientation, q);
            const Vector aim = VectorNormalized(target - turned.TransformPoint(bone));
            EXPECT_TRUE(Near(QuaternionRotate(inWorld, {0, 1, 0}), aim));

            // Without an object, the two object modes fall back to the plain up vector.
            Vector wanted = up;
            if (upType == AIM_UP_PARENT_ROTATION) wanted = QuaternionRotate(turned.orientation, up);
            if (object && upType == AIM_UP_OBJECT_ROTATION) wanted = QuaternionRotate(above.orientation, up);
            if (object && upType == AIM_UP_OBJECT) wanted = above.position - turned.TransformPoint(bone);
            // The top can't leave the plane perpendicular to the aim, so the part of the wanted
            // direction along the aim is removed first.
            EXPECT_TRUE(
                Near(QuaternionRotate(inWorld, {0, 0, 1}), VectorNormalized(wanted - aim * DotProduct(aim, wanted))));
        }
}

TEST(AimConstraint, HalfTurnsAndParallelDirectionsGiveRotations) {
    // From +Y to -Y about +Z is a half turn, which also flips +X.
    const Quaternion back = QuaternionFromAimAndUp({0, -10, 0}, {0, 0, 1});
    EXPECT_TRUE(Near(QuaternionRotate(back, {1, 0, 0}), Vector(-1, 0, 0)));
    EXPECT_EQ(QuaternionFromAimAndUp({0, 1, 0}, {0, 1, 0}), Quaternion());
}
