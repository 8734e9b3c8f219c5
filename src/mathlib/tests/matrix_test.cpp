/*
 * Checks the 3x4 and 4x4 matrices: products, inverses, scale, transformed boxes, points with a
 * perspective divide and clip planes. Test matrices are built from angles, a position and a scale
 * by one helper. Two themes recur: an output may be the same object as an input, and matrices
 * without an inverse have a defined outcome, which differs between the two matrix types.
 */
#include "mathlib/matrix.h"

#include "mathlib/angles.h"
#include "mathlib/kmatrix.h"
#include "near.h"

static matrix3x4_t Placed(const QAngle& angles, const Vector& position, const Vector& scale = {1, 1, 1}) {
    matrix3x4_t matrix;
    AngleMatrixWithPosition(angles, position, matrix);
    // Scales the columns, so the scale acts along the object's own axes before the rotation.
    MatrixScaleByVector(scale, matrix);
    return matrix;
}

TEST(Matrix, ProductsApplyTheSecondFirstAndMayOverwriteTheirInputs) {
    const matrix3x4_t a = Placed({10, 20, 30}, {1, 2, 3}, {1, 2, 3}), b = Placed({-40, 50, 60}, {4, 5, 6});
    const Vector p{7, 8, 9};
    matrix3x4_t product, overA = a, overB = b;
    ConcatTransforms(a, b, product);
    EXPECT_TRUE(Near(product.TransformVector(p), a.TransformVector(b.TransformVector(p)), 1e-4f));
    // Output and input are one object here; writing elements before all inputs are read would
    // spoil the product, and the comparison below is exact.
    ConcatTransforms(overA, b, overA);
    ConcatTransforms(a, overB, overB);
    EXPECT_EQ(overA, product);
    EXPECT_EQ(overB, product);
}

TEST(Matrix, InversesUndoWhatTheyAreMadeFor) {
    struct Case {
        Vector scale;
        bool rigid, uniform;
    };
    // Each scale suits fewer inverses: the general one handles all three, MatrixInvert needs a
    // uniform scale and MatrixInvertRigid needs scale 1.
    for (const Case& c : {Case{{1, 1, 1}, true, true}, Case{{2, 2, 2}, false, true}, Case{{2, 3, 4}, false, false}}) {
        const matrix3x4_t matrix = Placed({10, 20, 30}, {1, 2, 3}, c.scale);
        matrix3x4_t inverse, product;
        // The comma operator refreshes the product before it is compared, so each call judges the
        // current inverse.
        auto undoes = [&] { return ConcatTransforms(inverse, matrix, product), bool(Near(product, g_MatrixIdentity)); };
        EXPECT_TRUE(MatrixInverseGeneral(matrix, inverse));
        EXPECT_TRUE(undoes());
        MatrixInvert(matrix, inverse);
        EXPECT_EQ(undoes(), c.uniform);
        inverse = matrix;
        MatrixInvertRigid(inverse, inverse);
        EXPECT_EQ(undoes(), c.rigid);
    }
    // Starts as something other than the identity, so that the identity found below must come from
    // the failed call.
    matrix3x4_t flat, inverse = Placed({1, 2, 3}, {});
    SetScaleMatrix(1, 0, 1, flat);
    EXPECT_FALSE(MatrixInverseGeneral(flat, inverse));
    EXPECT_EQ(inverse, g_MatrixIdentity);
}

TEST(Matrix, ScaleComesApart) {
    // A scale of 0 wipes out the Y column. Its direction can't be recovered, so the unscaled
    // column stays zero instead of being divided by 0.
    const matrix3x4_t matrix = Placed({10, 20, 30}, {1, 2, 3}, {2, 0, 4});
    matrix3x4_t unscaled;
    EXPECT_TRUE(Near(MatrixDecomposeScale(matrix, unscaled), Vector{2, 0, 4}));
    const matrix3x4_t rotation = Placed({10, 20, 30}, {1, 2, 3});
    EXPECT_TRUE(Near(unscaled.Column(2), rotation.Column(2)));
    EXPECT_EQ(unscaled.Column(1), Vector());
    // Half a percent of scale is tolerated, two percent is not.
    EXPECT_TRUE(MatrixIsOrthonormal(Placed({10, 20, 30}, {}, {1.005f, 1.005f, 1.005f})));
    EXPECT_FALSE(MatrixIsOrthonormal(Placed({10, 20, 30}, {}, {1.02f, 1.02f, 1.02f})));
}

TEST(Matrix, BoxesStayInsideTheirTransformedBox) {
    Vector mins, maxs;
    TransformAABB(Placed({0, 45, 0}, {10, 0, 0}), {-1, -1, -1}, {1, 1, 1}, mins, maxs);
    // Turned by 45 degrees, a corner of the unit box points along the axis, at a distance of the
    // square root of 2.
    const float half = std::sqrt(2.0f);
    EXPECT_TRUE(Near(mins, Vector{10 - half, -half, -1}));
    EXPECT_TRUE(Near(maxs, Vector{10 + half, half, 1}));
}

TEST(KMatrix, InvertsWhatCanBeInverted) {
    // The first diagonal element is 0, so elimination has to exchange rows before it can divide.
    KMatrix rowExchange{{{0, 1, 0, 2}, {1, 0, 0, 3}, {0, 0, 2, 4}, {0, 0, 1, 1}}}, inverse;
    ASSERT_TRUE(KMatrixInvert(rowExchange, inverse));
    EXPECT_TRUE(Near(inverse * rowExchange, KMatrix()));
    KMatrixMultiply(inverse, rowExchange, inverse);
    EXPECT_TRUE(Near(inverse, KMatrix()));

    KMatrix singular, untouched;
    singular.BuildScale(1, 0, 1);
    untouched.BuildScale(5, 5, 5);
    const KMatrix before = untouched;
    // Unlike MatrixInverseGeneral, a failure here leaves the output as it was.
    EXPECT_FALSE(KMatrixInvert(singular, untouched));
    EXPECT_EQ(untouched, before);
}

TEST(KMatrix, ComparesBytes) {
    KMatrix zero, minusZero;
    // As floats 0 and -0 are equal, but their sign bits differ, and this comparison sees that.
    minusZero[0][1] = -0.0f;
    EXPECT_EQ(zero, KMatrix());
    EXPECT_FALSE(zero == minusZero);
}

TEST(KMatrix, TransformsPoints) {
    KMatrix matrix, rotation;
    matrix.BuildTranslation(1, 2, 3);
    rotation.BuildRotationAboutAxis({0, 0, 1}, 90);
    KMatrix aboutZ;
    aboutZ.BuildRotationZ(90);
    EXPECT_TRUE(Near(rotation, aboutZ));
    Vector v{1, 0, 0};
    KMatrixRotateVector(rotation, v, v);
    EXPECT_TRUE(Near(v, Vector{0, 1, 0}));
    // The divisor becomes the point's own x. (2, 0, 0) moves to (3, 2, 3), which divided by 2 is
    // (1.5, 1, 1.5); with x = 0 the result is a zero vector.
    matrix[3][0] = 1;
    matrix[3][3] = 0;
    KMatrixTransformPointProjective(matrix, {2, 0, 0}, v);
    EXPECT_TRUE(Near(v, Vector{1.5f, 1, 1.5f}));
    KMatrixTransformPointProjective(matrix, {0, 1, 1}, v);
    EXPECT_EQ(v, Vector());
}

TEST(KMatrix, NormalsStayPerpendicular) {
    const matrix3x4_t matrix = Placed({10, 20, 30}, {1, 2, 3}, {1, 2, 5});
    matrix3x4_t forNormals;
    ASSERT_TRUE(MatrixInverseTranspose(matrix, forNormals));
    const Vector along{1, 2, 0}, normal{2, -1, 3};
    // The two vectors are perpendicular: 2 - 2 + 0 = 0. Using the matrix itself for both would
    // give 2 - 8 = -6, because the scale isn't uniform.
    EXPECT_NEAR(DotProduct(matrix.RotateVector(along), forNormals.RotateVector(normal)), 0, 1e-5f);
    EXPECT_EQ(forNormals.Position(), Vector());
}

TEST(KMatrix, ClipPlanes) {
    Plane_t planes[6];
    ExtractClipPlanes({}, planes, false);
    const Vector inside[] = {{-1, 0, 0}, {1, 0, 0}, {0, -1, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -1}};
    // A point is inside where dot(normal, p) is at least the distance, so normal -X with -1 means
    // x up to 1.
    for (int i = 0; i < 6; ++i) EXPECT_EQ(planes[i], (Plane_t{inside[i], -1})) << i;
    ExtractClipPlanes({}, planes, true);
    // With the flag set, depth runs from 0 instead of -1, which moves this plane to z = 0.
    EXPECT_EQ(planes[4], (Plane_t{{0, 0, 1}, 0}));

    KMatrix infinite; // depth near / distance
    infinite[2][2] = 0, infinite[2][3] = 1, infinite[3][2] = 1, infinite[3][3] = 0;
    infinite[2][2] = 1, infinite[2][3] = -1;
    ExtractClipPlanes(infinite, planes, true);
    // The far plane is the last row minus the depth row: (0, 0, 1, 0) - (0, 0, 1, -1) = (0, 0, 0,
    // 1). It has no normal, so the near plane takes its place.
    EXPECT_EQ(planes[5], planes[4]);
}
