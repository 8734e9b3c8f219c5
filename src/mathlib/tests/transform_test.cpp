/*
 * Compares transforms with points sent through them, with their own inverses and with blends whose
 * middle is known. Each combines a uniform scale, a rotation and a position, and a product applies
 * its right side first. Array versions are held to the exact results of the single calls, also
 * when they write over their input. The form with only a position and a yaw has to agree with the
 * full transform.
 */
#include "mathlib/transform.h"

#include "mathlib/positionandyaw.h"
#include "near.h"

static std::vector<CTransform> MakeTransforms(int count, float seed) {
    std::vector<CTransform> transforms;
    for (int i = 0; i < count; ++i) {
        const float x = seed + float(i);
        transforms.push_back({{x, -x, 2 * x}, 1 + 0.1f * x, AngleQuaternion({20 * x, 50 * x, 70 * x})});
        // Every second orientation gets the other sign. The rotation stays the same, but blends
        // now have to take the short way themselves.
        if (i % 2) transforms.back().orientation = -transforms.back().orientation;
    }
    return transforms;
}

TEST(Transform, ArraysGiveWhatSingleCallsGive) {
    // 13 is no multiple of 2, 4 or 8, so a loop that takes several transforms at a time is left
    // with a rest.
    const std::vector<CTransform> a = MakeTransforms(13, 0.3f), b = MakeTransforms(13, 1.7f);
    std::vector<CTransform> product(13), inPlace = a, blend(13), blendInPlace = a;
    ConcatCTransformArrays(product.data(), a.data(), b.data(), 13);
    ConcatCTransformArrays(inPlace.data(), inPlace.data(), b.data(), 13);
    CTransformSlerpApproxArray(blend.data(), a.data(), b.data(), 13, 0.3f);
    CTransformSlerpApproxArrayInPlace(blendInPlace.data(), b.data(), 13, 0.3f);
    for (int i = 0; i < 13; ++i) {
        const Vector p{1, 2, 3};
        EXPECT_TRUE(Near(product[i].TransformPoint(p), a[i].TransformPoint(b[i].TransformPoint(p)), 1e-4f));
        // Equal without tolerance: the array versions must do the same arithmetic as the single
        // calls, in place or not.
        EXPECT_EQ(product[i], ConcatCTransforms(a[i], b[i]));
        EXPECT_EQ(inPlace[i], product[i]);
        CTransform single;
        CTransformSlerpApprox(single, a[i], b[i], 0.3f);
        EXPECT_EQ(blend[i], single);
        EXPECT_EQ(blendInPlace[i], single);
    }
}

TEST(Transform, InversesUndo) {
    for (const CTransform& t : MakeTransforms(4, 0)) {
        const CTransform product = ConcatCTransforms(t, InvertCTransform(t));
        EXPECT_TRUE(CTransformsAlmostEqual(product, CTransform(), 1e-4f, 1e-4f));
    }
    // A scale of 0 has no inverse. The result is 2 to the power of 23, large but finite.
    EXPECT_EQ(InvertCTransform({{}, 0, {}}).scale, 8388608);
}

TEST(Transform, BlendsTurnEvenly) {
    const CTransform a, b{{10, 0, 0}, 3, -AngleQuaternion({0, 120, 0})};
    // A plain blend of quaternions would turn unevenly, so the angle is checked at several places:
    // at 0.25 it must be 30 of the 120 degrees, within 0.1.
    for (float t : {0.0f, 0.1f, 0.25f, 0.5f, 0.9f, 1.0f}) {
        CTransform blend;
        CTransformSlerpApprox(blend, a, b, t);
        EXPECT_NEAR(QuaternionAngleDiff(blend.orientation, AngleQuaternion({0, 120 * t, 0})), 0, 0.1f) << t;
        EXPECT_TRUE(Near(blend.position, Vector{10 * t, 0, 0}));
        EXPECT_NEAR(blend.scale, 1 + 2 * t, 1e-5f);
    }
    CTransform middle, none;
    // Halfway, a normalized linear blend is exact too, because both ends weigh the same.
    CTransformNlerp(middle, a, b, 0.5f);
    EXPECT_TRUE(Near(middle, CTransform{{5, 0, 0}, 2, AngleQuaternion({0, 60, 0})}));
    const CTransform zero{{}, 1, {0, 0, 0, 0}};
    CTransformSlerpApprox(none, zero, zero, 0.5f);
    EXPECT_EQ(none.orientation, g_SimdQuaternionIdentity);
}

TEST(Transform, FromAxes) {
    CTransform t;
    // The axes have lengths 1, 2 and 3, and the one scale of the result is 3. The rotation comes
    // from their directions alone.
    CTransformFromAxes(t, {0, 1, 0}, {-2, 0, 0}, {0, 0, 3}, {4, 5, 6});
    EXPECT_TRUE(Near(t, CTransform{{4, 5, 6}, 3, AngleQuaternion({0, 90, 0})}));
    // t still holds the values from above, so this also checks that position and scale are reset.
    CTransformFromAxisAngle(t, {0, 0, 1}, 90);
    EXPECT_TRUE(Near(t, CTransform{{}, 1, AngleQuaternion({0, 90, 0})}));
}

TEST(Transform, PlanesMoveWithTheirPoints) {
    const CTransform t{{1, 2, 3}, 1, AngleQuaternion({10, 20, 30})};
    Vector4D moved;
    // The plane holds a normal and its distance from the origin. (7, 8, 5) lies on z = 5, so once
    // moved it must lie on the moved plane.
    CTransformPlane(moved, t, {0, 0, 1, 5});
    EXPECT_NEAR(DotProduct(moved.XYZ(), t.TransformPoint({7, 8, 5})), moved.w, 1e-4f);
}

TEST(Transform, EqualWithinTolerances) {
    const CTransform t{{1, 2, 3}, 1, AngleQuaternion({10, 20, 30})};
    CTransform other = t;
    // The flipped sign is still the same rotation and must not count as a difference.
    other.orientation = -t.orientation;
    other.position.x += 0.01f;
    EXPECT_TRUE(CTransformsAlmostEqual(t, other, 0.02f, 1e-6f));
    EXPECT_FALSE(CTransformsAlmostEqual(t, other, 0.001f, 1e-6f));
    other.orientation.z += 0.01f;
    EXPECT_FALSE(CTransformsAlmostEqual(t, other, 0.02f, 1e-4f));
}

TEST(PositionAndYaw, WorksLikeATransform) {
    EXPECT_TRUE(Near(ConcatPositionYaw({1, 0, 0, 90}, {1, 0, 0, 0}), PositionAndYaw_t(1, 1, 0, 90)));
    // Yaws are added without wrapping: 340 and not -20.
    EXPECT_EQ(ConcatPositionYaw({0, 0, 0, 170}, {0, 0, 0, 170}).yaw, 340);
    const PositionAndYaw_t a(1, 2, 3, 40);
    EXPECT_TRUE(Near(ConcatPositionYaw(a, a.Inverse()), PositionAndYaw_t()));
    const Vector p{4, 5, 6};
    EXPECT_TRUE(Near(a.InverseTransformPoint(a.TransformPoint(p)), p));
    EXPECT_TRUE(Near(a.ToTransform().TransformPoint(p), a.TransformPoint(p)));
    EXPECT_TRUE(Near(TransformToPositionYaw(a.ToTransform()), a, 1e-4f));
}
