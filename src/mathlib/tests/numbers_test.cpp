/*
 * Checks number helpers against answers worked out by hand, by a second formula or, for half
 * floats, by Imath. The tests share no state and can run in any order. Most walk a table or a loop
 * of inputs through one function, with edge cases such as zero coefficients, NaN and negative
 * steps among them. Where a function returns several results, their order is part of what is
 * checked.
 */
#include "mathlib/halton.h"
#include "mathlib/packed.h"
#include "mathlib/roots.h"
#include "mathlib/splines.h"
#include "mathlib/springs.h"
#include "morv0/random.h"
#include "near.h"

#include <algorithm>
#include <Imath/half.h>

TEST(Roots, Quadratics) {
    struct Case {
        float a, b, c;
        bool solved;
        float root1, root2;
    };
    // Two roots are expected with 2 before 1. With a = 0 the equation is linear, so 2x - 4 = 0
    // gives 4 / 2 = 2 in both outputs. All zeros count as solved with root 0, while 5 = 0 has no
    // solution.
    for (const Case& c : {Case{1, -3, 2, true, 2, 1},
                          Case{1, 0, 1, false, 0, 0},
                          Case{0, 2, -4, true, 2, 2},
                          Case{0, 0, 0, true, 0, 0},
                          Case{0, 0, 5, false, 0, 0}}) {
        float root1 = 0, root2 = 0;
        EXPECT_EQ(SolveQuadratic(c.a, c.b, c.c, root1, root2), c.solved);
        EXPECT_TRUE(Near(Vector2D{root1, root2}, Vector2D{c.root1, c.root2}));
    }
}

TEST(Roots, Cubics) {
    struct Case {
        float a, b, c, d;
        std::vector<float> roots;
    };
    // Roots are compared by index, so 3, 1, 2 is the required order and not just the required set.
    // The triple root of (x + 1)^3 is reported once. With a = 0 the answers are those of the
    // quadratic, including two zeros when every coefficient is 0.
    const Case cases[] = {
        {1, -6, 11, -6, {3, 1, 2}},
        {1, 0, 0, -8, {2}},
        {1, 3, 3, 1, {-1}},
        {0, 0, 0, 0, {0, 0}},
        {0, 0, 0, 5, {}},
        {0, 1, -3, 2, {2, 1}},
    };
    for (const Case& c : cases) {
        float roots[3] = {};
        const int count = SolveCubic(c.a, c.b, c.c, c.d, roots);
        // This has to be an ASSERT: with a larger count the loop below would read past the end of
        // c.roots.
        ASSERT_EQ(count, int(c.roots.size()));
        for (int i = 0; i < count; ++i) EXPECT_NEAR(roots[i], c.roots[i], 1e-5f);
    }
}

// Builds each cubic from its roots: 0.1, 0.5 and 0.9 give the coefficients -1.5, 0.59 and -0.045.
// Roots closer than 0.02 are drawn again, because rounding the coefficients to float moves close
// roots most and could even merge two of them. The fixed seed repeats the same 100000 cubics in
// every run.
TEST(Roots, CubicsFindAllOfThreeCloseRoots) {
    CUniformRandomStreamImpl random(3);
    for (int i = 0; i < 100000; ++i) {
        double r[3];
        do {
            for (double& root : r) root = random.RandomFloat(0, 1);
            std::ranges::sort(r);
        } while (r[1] - r[0] < 0.02 || r[2] - r[1] < 0.02);
        float found[3];
        ASSERT_EQ(SolveMonicCubic(float(-(r[0] + r[1] + r[2])),
                                  float(r[0] * r[1] + r[0] * r[2] + r[1] * r[2]),
                                  float(-r[0] * r[1] * r[2]),
                                  found),
                  3);
        std::ranges::sort(found);
        for (int j = 0; j < 3; ++j) ASSERT_NEAR(found[j], r[j], 0.001);
    }
}

TEST(Packed, HalfFloatsEqualImaths) {
    std::vector<uint16_t> halves(65536);
    for (int i = 0; i < 65536; ++i) halves[i] = uint16_t(i);
    std::vector<float> floats(65536);
    HalfToFloatArray(floats.data(), halves.data(), 65536);
    // Comparing bits instead of values tells -0 from 0 and lets NaNs be compared, which are never
    // equal as floats.
    for (int i = 0; i < 65536; ++i) {
        Imath::half half;
        half.setBits(uint16_t(i));
        ASSERT_EQ(std::bit_cast<uint32_t>(floats[i]), std::bit_cast<uint32_t>(float(half))) << i;
    }
    // 0x3C00 is the half float 1. Only three values are asked for, so the fourth must keep its 7.
    float some[4] = {7, 7, 7, 7};
    HalfToFloatArray(some, halves.data() + 0x3C00, 3);
    EXPECT_EQ(some[0], 1);
    EXPECT_EQ(some[3], 7);
}

TEST(Packed, Quaternions) {
    struct Case {
        uint16_t values[3];
        Quaternion result;
    };
    // The top bits of the first two values tell which component is left out: none means w, the
    // first y, the second x, both z. The top bit of the third makes that component negative. It is
    // found from the unit length: with 0.5, 0.5 and 0 stored, it is sqrt(1 - 0.25 - 0.25) =
    // 0.7071. In the last case the squares add up to about 1.5, so it has to become 0 and not the
    // root of a negative number.
    const uint16_t zero = 16384, half = 16384 + 11584, top = 0x8000; // 11584 steps are 0.5
    const Case cases[] = {
        {{zero, zero, zero}, {0, 0, 0, 1}},
        {{zero, zero, zero | top}, {0, 0, 0, -1}},
        {{zero | top, zero, zero}, {0, 1, 0, 0}},
        {{zero, zero | top, zero}, {1, 0, 0, 0}},
        {{zero | top, zero | top, zero}, {0, 0, 1, 0}},
        {{half | top, half, zero}, {0, 0.7071f, 0.5f, 0.5f}},    // z, w, x
        {{32767, 32767, 32767}, {0.7071f, 0.7071f, 0.7071f, 0}}, // more than a rotation can have
    };
    std::vector<uint16_t> triples;
    for (const Case& c : cases) triples.insert(triples.end(), c.values, c.values + 3);
    std::vector<Quaternion> decoded(std::size(cases));
    DecodeQuaternion48Array(decoded.data(), triples.data(), int(decoded.size()));
    for (size_t i = 0; i < decoded.size(); ++i) EXPECT_TRUE(Near(decoded[i], cases[i].result, 1e-3f));
}

TEST(Halton, FillsTheRangeEvenly) {
    HaltonSequence_t sequence;
    sequence.Init(2);
    // The digits of the index are mirrored behind the point: 1, 2, 3, 4 are 1, 10, 11, 100 in base
    // 2 and give 0.5, 0.25, 0.75, 0.125. Init has to leave the index at 1, also when called again
    // for base 3.
    for (float expected : {0.5f, 0.25f, 0.75f, 0.125f})
        EXPECT_FLOAT_EQ(sequence.RadicalInverse(sequence.index++), expected);
    sequence.Init(3);
    for (float expected : {1 / 3.0f, 2 / 3.0f, 1 / 9.0f})
        EXPECT_FLOAT_EQ(sequence.RadicalInverse(sequence.index++), expected);
    EXPECT_EQ(sequence.RadicalInverse(0), 0);
}

TEST(Springs, StepsAddUpAndDontOvershoot) {
    float offset = 1, velocity = 0;
    // The exact solution is (1 + t) * e^-t with velocity -t * e^-t, so at t = 1 they are 2 / e and
    // -1 / e.
    CriticallyDampedSpring(offset, velocity, 1, 1);
    EXPECT_FLOAT_EQ(offset, 0.7357589f);
    EXPECT_FLOAT_EQ(velocity, -0.3678794f);
    Vector value{11, 0, 0}, speed;
    // Ten steps of 0.1 must end where the single step of 1 above did, 0.7357589 from the target.
    // This works only because speed is carried from call to call.
    for (int i = 0; i < 10; ++i) SmoothDampToTargetVector({10, 0, 0}, value, speed, 0.1f, 1);
    EXPECT_TRUE(Near(value, Vector{10.7357589f, 0, 0}));
    const Vector before = value;
    SmoothDampToTargetVector({10, 0, 0}, value, speed, -1, 1);
    SmoothDampToTargetVector({10, 0, 0}, value, speed, 1, 0.00001f);
    EXPECT_TRUE(Near(value, before));
}

TEST(Splines, PassTheirPoints) {
    const Vector p1{0, 0, 0}, p2{1, 2, 0}, p3{3, 1, 5}, p4{7, 0, 0};
    for (auto* spline : {CatmullRomSplineNormalize, CatmullRomSplineNormalizeX, CubicSpline}) {
        Vector start, end;
        spline(p1, p2, p3, p4, 0, start);
        spline(p1, p2, p3, p4, 1, end);
        EXPECT_TRUE(Near(start, p2));
        EXPECT_TRUE(Near(end, p3));
    }
    Vector b, plain, tangent;
    UniformBSpline(p2, p2, p2, p2, 0.3f, b);
    EXPECT_TRUE(Near(b, p2));
    // With its three shape parameters at 0 this spline is the Catmull-Rom spline.
    KochanekBartelsSpline(0, 0, 0, p1, p2, p3, p4, 0.3f, plain);
    EXPECT_TRUE(Near(plain, CatmullRomSpline(p1, p2, p3, p4, 0.3f)));
    CatmullRomSplineTangent(p1, p2, p3, p4, 0.3f, tangent);
    // The slope measured over 0.01 around t = 0.3 stands in for the exact derivative, hence the
    // wider tolerance.
    const Vector difference = CatmullRomSpline(p1, p2, p3, p4, 0.305f) - CatmullRomSpline(p1, p2, p3, p4, 0.295f);
    EXPECT_TRUE(Near(tangent, difference / 0.01f, 0.01f));
    // Along x, points at even steps give even steps, whatever the outer spacing was.
    CatmullRomSplineNormalizeX({-100, 0, 0}, {0, 0, 0}, {1, 0, 0}, {50, 0, 0}, 0.25f, b);
    EXPECT_TRUE(Near(b, Vector{0.25f, 0, 0}));
}

TEST(Splines, Easing) {
    EXPECT_FLOAT_EQ(Bias(0.25f, 0.5f), 0.25f);
    EXPECT_FLOAT_EQ(Gain(0.5f, 0.9f), 0.5f);
    EXPECT_FLOAT_EQ(Gain(0.2f, 0.5f), 0.2f);
    EXPECT_EQ(Bias(NAN, 0.5f), 0);
    EXPECT_FLOAT_EQ(CosineEase(0.5f), 0.5f);
    EXPECT_NEAR(DecelerationCurve(0, 10, 5, 0), 0, 1e-5f);
    // The whole way takes sqrt(10 / 5) = 1.41, so at time 2 the curve has to rest at its target.
    // At time 1 in the next line, 5 * (1.41 - 1)^2 = 0.86 is still left.
    EXPECT_FLOAT_EQ(DecelerationCurve(0, 10, 5, 2), 10);
    EXPECT_FLOAT_EQ(DecelerationCurve(10, 0, 5, 1), 5 * (std::sqrt(2.0f) - 1) * (std::sqrt(2.0f) - 1));
    EXPECT_FLOAT_EQ(DecelerationRemaining(-10, 5, 0), -10);
}
