/*
 * Pins down the angle convention: x is pitch, y is yaw, z is roll, in degrees, with +X forward, +Y
 * left and +Z up. The first test states the convention with quarter turns, and the later ones rely
 * on it to check conversions to and from matrices, wrapping and axis rotations. Exact comparisons
 * are used for the wrapping, and tolerances where trigonometry rounds.
 */
#include "mathlib/angles.h"

#include "near.h"

TEST(Angles, DirectionsFollowTheConvention) {
    struct Case {
        QAngle angles;
        Vector forward, left, up;
    };
    // One quarter turn per angle: yaw 90 looks left, pitch 90 looks down, and roll 90 brings the
    // left side up.
    const Case cases[] = {
        {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}},
        {{0, 90, 0}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 1}},
        {{90, 0, 0}, {0, 0, -1}, {0, 1, 0}, {1, 0, 0}},
        {{0, 0, 90}, {1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
    };
    for (const Case& c : cases) {
        matrix3x4_t matrix;
        AngleMatrix(c.angles, matrix);
        EXPECT_TRUE(Near(matrix.Column(0), c.forward));
        EXPECT_TRUE(Near(matrix.Column(1), c.left));
        EXPECT_TRUE(Near(matrix.Column(2), c.up));
        EXPECT_TRUE(Near(AngleVectors(c.angles), c.forward));
    }
}

TEST(Angles, DifferencesAndWrapping) {
    EXPECT_EQ(AngleDiff(10, 350), 20);
    EXPECT_EQ(AngleDiff(350, 10), -20);
    // An exact half turn keeps its size but changes sign: 180 - 0 gives -180, and 0 - 180 gives
    // 180.
    EXPECT_EQ(AngleDiff(180, 0), -180);
    EXPECT_EQ(AngleDiff(0, 180), 180);
    // Here a half turn comes out positive: -180 becomes 180, and 540 - 360 is 180 too.
    EXPECT_EQ(WrapYaw(-180), 180);
    EXPECT_EQ(WrapYaw(540), 180);
    EXPECT_EQ(WrapYaw(-190), 170);
    EXPECT_EQ(YawNearReference(350, 10), -10);
    // The result may leave the usual range to stay near the reference: -170 + 360 = 190 is 20 from
    // 170.
    EXPECT_EQ(YawNearReference(-170, 170), 190);
}

TEST(Angles, AnglesOfDirections) {
    // Upwards is pitch 270, not -90.
    EXPECT_TRUE(Near(VectorAngles({0, 0, 1}), QAngle{270, 0, 0}));
    EXPECT_TRUE(Near(VectorAngles({0, 0, -1}), QAngle{90, 0, 0}));
    EXPECT_TRUE(Near(VectorAngles({0, -1, 0}), QAngle{0, 270, 0}));
    // Yaw 90 puts left at -X; roll 90 then tips the top to the right, which is +X.
    EXPECT_TRUE(Near(VectorAnglesWithUp({0, 1, 0}, {1, 0, 0}), QAngle{0, 90, 90}, 1e-4f));
}

TEST(Angles, MatricesAndAnglesConvertBothWays) {
    for (const QAngle& angles : {QAngle{10, 20, 30}, QAngle{-80, 170, -100}, QAngle{45, -90, 0}}) {
        const Vector position{1, 2, 3};
        matrix3x4_t matrix, inverse, product, radians;
        AngleMatrixWithPosition(angles, position, matrix);
        EXPECT_TRUE(Near(MatrixAngles(matrix), angles, 1e-3f));

        AngleMatrixInverseWithPosition(angles, position, inverse);
        ConcatTransforms(inverse, matrix, product);
        EXPECT_TRUE(Near(product, g_MatrixIdentity));

        // This function takes radians in the order roll, pitch, yaw, hence z, x, y.
        RadianEulerMatrixWithPosition(
            {angles.z * kDegreesToRadians, angles.x * kDegreesToRadians, angles.y * kDegreesToRadians},
            position,
            radians);
        EXPECT_TRUE(Near(radians, matrix));
    }
    // Looking straight down, yaw comes from the left axis.
    matrix3x4_t down;
    AngleMatrix({90, 30, 0}, down);
    EXPECT_TRUE(Near(MatrixAngles(down), QAngle{90, 30, 0}, 1e-3f));
}

TEST(Angles, RotationAboutAnAxis) {
    matrix3x4_t matrix, yaw;
    MatrixBuildRotationAboutAxis({0, 0, 1}, 30, matrix);
    AngleMatrix({0, 30, 0}, yaw);
    EXPECT_TRUE(Near(matrix, yaw));
    // A third of a turn about the diagonal moves X to Y, Y to Z and Z to X, so (1, 2, 3) becomes
    // (3, 1, 2).
    MatrixBuildRotationAboutAxis(Vector{1, 1, 1} / std::sqrt(3.0f), 120, matrix);
    EXPECT_TRUE(Near(matrix.RotateVector({1, 2, 3}), Vector{3, 1, 2}));
    EXPECT_TRUE(Near(VectorYawRotate({1, 0, 5}, 90), Vector{0, 1, 5}));
}

TEST(Angles, LevelAxesForADirection) {
    Vector left, up;
    // A vertical direction has no unique level left axis; +Y is the expected choice, and up
    // follows as forward × left = -X.
    ForwardToLeftUp({0, 0, 1}, left, up);
    EXPECT_TRUE(Near(left, Vector{0, 1, 0}));
    EXPECT_TRUE(Near(up, Vector{-1, 0, 0}));
    ForwardToLeftUp({0, 5, 0}, left, up);
    EXPECT_TRUE(Near(left, Vector{-1, 0, 0}));
    EXPECT_TRUE(Near(up, Vector{0, 0, 1}));
}
