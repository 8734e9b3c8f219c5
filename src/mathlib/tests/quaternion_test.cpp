/*
 * Checks quaternions against the matrices and angles that describe the same turn. Since q and -q
 * are the same rotation, some tests compare matrices or rotated vectors, where the sign drops out.
 * Others compare the quaternions themselves and so fix which of the two signs a function returns.
 * Angles are given as pitch, yaw and roll in degrees, which turn around y, z and x.
 */
#include "mathlib/quaternion.h"

#include "near.h"

// Sine and cosine of 45 degrees, the components of a 90 degree turn, as a quaternion holds half
// the angle.
static const float kHalf = std::sqrt(0.5f);

TEST(Quaternion, AllFormsDescribeTheSameRotation) {
    // The last three are close to or exactly half turns around z, x and y. There w is near 0, so a
    // conversion from a matrix can't divide by it and has to start from another component.
    for (const QAngle& angles : {QAngle{0, 0, 0},
                                 QAngle{10, 20, 30},
                                 QAngle{-80, 170, -100},
                                 QAngle{5, 175, 3},
                                 QAngle{3, 2, 178},
                                 QAngle{0, 180, 180}}) {
        matrix3x4_t matrix;
        AngleMatrix(angles, matrix);
        const Quaternion q = AngleQuaternion(angles);
        EXPECT_TRUE(Near(QuaternionMatrix(q, {}), matrix));
        EXPECT_TRUE(Near(QuaternionMatrix(MatrixQuaternion(matrix), {}), matrix));
        EXPECT_TRUE(Near(QuaternionRotate(q, {1, 2, 3}), matrix.RotateVector({1, 2, 3})));
        EXPECT_TRUE(Near(QuaternionUp(q), matrix.Column(2)));
        // The up vector is tilted towards forward on purpose. Forward must be kept and up
        // straightened to get the same matrix back.
        EXPECT_TRUE(
            Near(QuaternionMatrix(QuaternionFromForwardUp(matrix.Column(0), matrix.Column(2) + matrix.Column(0)), {}),
                 matrix));
        RadianEulerAngles radians;
        QuaternionToRadianEuler(q, radians);
        matrix3x4_t fromRadians;
        RadianEulerMatrixWithPosition(radians, {}, fromRadians);
        EXPECT_TRUE(Near(fromRadians, matrix));
    }
    EXPECT_TRUE(Near(AngleQuaternion({0, 90, 0}), Quaternion{0, 0, kHalf, kHalf}));
    // 540 degrees must first be reduced to 180. Half of 540 is 270, whose sine would give z = -1.
    EXPECT_TRUE(Near(AxisAngleQuaternion(540, {0, 0, 1}), Quaternion{0, 0, 1, 0}));
}

TEST(Quaternion, ProductsApplyTheSecondFirst) {
    const Quaternion p = AngleQuaternion({10, 20, 30}), q = AngleQuaternion({-40, 50, 60});
    const Vector v{1, 2, 3};
    EXPECT_TRUE(Near(QuaternionRotate(QuaternionMultiply(p, q), v), QuaternionRotate(p, QuaternionRotate(q, v))));
}

TEST(Quaternion, LengthZeroIsNoRotation) {
    Quaternion zero{0, 0, 0, 0};
    // A quaternion of length 0 or NaN can't be divided by its length. The blend then gives the
    // identity, and QuaternionNormalize returns 1 as if nothing had been wrong, after setting the
    // zero one to the identity.
    EXPECT_EQ(QuaternionNlerp(zero, zero, 0.5f), g_SimdQuaternionIdentity);
    EXPECT_EQ(QuaternionNormalize(zero), 1);
    EXPECT_EQ(zero, g_SimdQuaternionIdentity);
    Quaternion nan{NAN, 0, 0, 1};
    EXPECT_EQ(QuaternionNormalize(nan), 1);
}

TEST(Quaternion, BlendsTakeTheShortWay) {
    const Quaternion q = AngleQuaternion({10, 20, 30}), turned = AngleQuaternion({0, 90, 0});
    // The second input is flipped when it lies on the far side of the first. Blending q with -q
    // directly would give 0 halfway.
    EXPECT_TRUE(Near(QuaternionNlerp(q, -q, 0.5f), q));
    EXPECT_TRUE(Near(QuaternionNlerp({}, -turned, 0.5f), AngleQuaternion({0, 45, 0})));
    // The result keeps the sign of the input and not that of the identity, hence the minus.
    EXPECT_TRUE(Near(QuaternionNlerpToIdentity(-turned, 0.5f), -AngleQuaternion({0, 45, 0})));
    EXPECT_TRUE(Near(QuaternionLogAverage(std::vector<Quaternion>{q, -q}), q));
    // The average angle is (0 + 90 + 90) / 3 = 60. With the weights 3 and 1 below it is 90 / 4 =
    // 22.5.
    EXPECT_TRUE(Near(QuaternionLogAverage(std::vector<Quaternion>{{}, turned, turned}), AngleQuaternion({0, 60, 0})));
    const float weights[] = {3, 1};
    EXPECT_TRUE(
        Near(QuaternionLogAverage(std::vector<Quaternion>{{}, turned}, weights), AngleQuaternion({0, 22.5f, 0})));
    EXPECT_EQ(QuaternionLogAverage({}), g_SimdQuaternionIdentity);

    // With turns around different axes, the sign of the average follows the first input, whatever
    // the sign of the second.
    const Quaternion tilts[] = {AngleQuaternion({10, 0, 0}), AngleQuaternion({0, 0, 10})};
    const Quaternion tilt = QuaternionLogAverage(tilts);
    EXPECT_TRUE(Near(QuaternionLogAverage(std::vector<Quaternion>{-tilts[0], tilts[1]}), -tilt));
    EXPECT_TRUE(Near(QuaternionLogAverage(std::vector<Quaternion>{-tilts[0], -tilts[1]}), -tilt));
}

TEST(Quaternion, ScalesTheAngle) {
    const Quaternion q = AngleQuaternion({0, 60, 0}), v = AngleQuaternion({0, 0, 80});
    EXPECT_TRUE(Near(QuaternionScale(q, 0.5f), AngleQuaternion({0, 30, 0})));
    // Scaling to no turn at all still keeps the sign of the input, which is why w is -1.
    EXPECT_TRUE(Near(QuaternionScale(-q, 0), Quaternion{0, 0, 0, -1}));
    // A quarter of the 80 degree roll in v. The two functions differ in the side on which the
    // scaled turn is multiplied.
    const Quaternion quarter = AngleQuaternion({0, 0, 20});
    EXPECT_TRUE(Near(QuaternionMultiplyScaledRight(q, 0.25f, v), QuaternionMultiply(q, quarter)));
    EXPECT_TRUE(Near(QuaternionMultiplyScaledLeft(0.25f, v, q), QuaternionMultiply(quarter, q)));
}

TEST(Quaternion, ShortestTurnBetweenDirections) {
    // Opposite directions are the hard case, since any axis across them would do and their cross
    // product is 0.
    for (const Vector& from : {Vector{1, 0, 0}, Vector{0, 0, 1}, Vector{0.6f, 0, -0.8f}})
        for (const Vector& to : {from, -from, Vector{0, 1, 0}})
            EXPECT_TRUE(Near(QuaternionRotate(RotationBetweenVectors(from, to), from), to));
    EXPECT_TRUE(Near(RotationBetweenVectors({1, 0, 0}, {-1, 0, 0}), Quaternion{0, -1, 0, 0}));
}

TEST(Quaternion, MeasuresAngles) {
    const Quaternion yaw30 = AngleQuaternion({0, 30, 0});
    // The tolerance is wide because a cosine only 6e-8 short of 1 already means 0.02 degrees.
    EXPECT_NEAR(QuaternionAngleDiff(yaw30, -yaw30), 0, 0.05f);
    EXPECT_NEAR(QuaternionAngleDiff(yaw30, AngleQuaternion({0, 120, 0})), 90, 1e-3f);
    // Unlike the difference above, this angle is in radians. It is positive from x to y around z,
    // and swapping the directions turns the sign.
    EXPECT_NEAR(SignedAngleAroundAxis({1, 0, 0}, {0, 1, 0}, {0, 0, 1}), 1.5707964f, 1e-5f);
    EXPECT_NEAR(SignedAngleAroundAxis({0, 1, 0}, {1, 0, 0}, {0, 0, 1}), -1.5707964f, 1e-5f);
    struct Case {
        QAngle rotation;
        Vector axis;
        float twist;
    };
    for (const Case& c : {Case{{0, 30, 0}, {0, 0, 1}, 30},
                          Case{{0, 30, 0}, {0, 0, -1}, -30},
                          Case{{0, 0, 30}, {1, 0, 0}, 30},
                          Case{{0, 0, 30}, {-1, 0, 0}, -30}})
        EXPECT_NEAR(QuaternionAngleAboutAxis(AngleQuaternion(c.rotation), c.axis), c.twist, 1e-3f);
}

TEST(Quaternion, MatrixScaleComesApart) {
    // Three different scales make mixed up axes show.
    const matrix3x4_t matrix = QuaternionMatrixScale(AngleQuaternion({10, 20, 30}), {1, 2, 3}, {2, 3, 4});
    Quaternion rotation;
    Vector position, scale;
    MatrixDecomposeQuaternion(matrix, rotation, position, scale);
    EXPECT_TRUE(Near(rotation, AngleQuaternion({10, 20, 30})));
    EXPECT_EQ(position, Vector(1, 2, 3));
    EXPECT_TRUE(Near(scale, Vector{2, 3, 4}));
}
