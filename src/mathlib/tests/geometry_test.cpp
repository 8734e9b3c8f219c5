/*
 * Checks the basic geometry on vectors: normalization, closest points, triangle coordinates,
 * frames around a normal, polygons, bounding boxes and float comparison. Most inputs lie on the
 * axes, so that results can be worked out by hand. Degenerate ones are mixed in, such as a segment
 * without length or a triangle without area, because callers get defined results for these as
 * well. Random directions are used where a frame must work all around the sphere.
 */
#include "mathlib/geometry.h"

#include "mathlib/aabb.h"
#include "mathlib/compare.h"
#include "mathlib/plane.h"
#include "morv0/random.h"
#include "near.h"

TEST(Geometry, NormalizesEveryLength) {
    struct Case {
        Vector vector;
        float length;
        Vector result;
    };
    // The square of 1e20 overflows a float and that of 1e-20 loses nearly all its precision, so a
    // plain square root of the sum wouldn't do. A zero vector and one with a NaN both give length
    // 0 and a zero vector.
    for (const Case& c : {Case{{3, 4, 0}, 5, {0.6f, 0.8f, 0}},
                          Case{{}, 0, {}},
                          Case{{1e-20f, 0, 0}, 1e-20f, {1, 0, 0}},
                          Case{{0, 1e20f, 0}, 1e20f, {0, 1, 0}},
                          Case{{NAN, 1, 0}, 0, {}}}) {
        Vector v = c.vector;
        EXPECT_FLOAT_EQ(VectorNormalize(v), c.length);
        EXPECT_TRUE(Near(v, c.result));
    }
}

TEST(Geometry, ClosestPointsOnLinesAndSegments) {
    struct Case {
        float x, onLine, onSegment;
    };
    const Vector a{0, 0, 0}, b{10, 0, 0};
    // The line runs along X for 10 units, so t is x / 10, and the segment clamps it to 0 to 1. The
    // offset (3, 4) across the line makes the squared distance 25.
    for (const Case& c : {Case{-5, -0.5f, 0}, Case{5, 0.5f, 0.5f}, Case{20, 2, 1}}) {
        const Vector p{c.x, 3, 4};
        Vector closest;
        float t;
        ClosestPointOnLine(p, a, b, closest, &t);
        EXPECT_FLOAT_EQ(t, c.onLine);
        EXPECT_TRUE(Near(closest, Vector{10 * c.onLine, 0, 0}));
        EXPECT_FLOAT_EQ(DistanceSqrToLine(p, a, b), 25);
        ClosestPointOnSegment(p, a, b, closest, &t);
        EXPECT_FLOAT_EQ(t, c.onSegment);
        EXPECT_TRUE(Near(NearestPointOnSegment(a, b, p), closest));
        EXPECT_FLOAT_EQ(DistanceToSegment(p, a, b), (p - closest).Length());
    }
    // A segment without length acts as a point, with no division by zero.
    EXPECT_FLOAT_EQ(DistanceToSegment({1, 0, 0}, a, a), 1);
}

TEST(Geometry, ClosestPointsBetweenSegments) {
    SegmentClosestPoints_t r;
    r = ClosestPointsBetweenSegments({0, 0, 0}, {10, 0, 0}, {5, -5, 1}, {5, 5, 1});
    EXPECT_TRUE(Near(r, SegmentClosestPoints_t{{5, 0, 0}, 0.5f, {5, 0, 1}, 0.5f}));
    // The lines meet at (10, 0, 0), but the second segment stops short at (12, 1, 0). Both
    // parameters are therefore clamped to 1.
    r = ClosestPointsBetweenSegments({0, 0, 0}, {10, 0, 0}, {20, 5, 0}, {12, 1, 0});
    EXPECT_TRUE(Near(r, SegmentClosestPoints_t{{10, 0, 0}, 1, {12, 1, 0}, 1}));
    // Two segments without length give parameter 0 for each.
    r = ClosestPointsBetweenSegments({1, 2, 3}, {1, 2, 3}, {4, 5, 6}, {4, 5, 6});
    EXPECT_TRUE(Near(r, SegmentClosestPoints_t{{1, 2, 3}, 0, {4, 5, 6}, 0}));
}

TEST(Geometry, ClosestPointOnTriangle) {
    const Vector a{0, 0, 0}, b{10, 0, 0}, c{0, 10, 0};
    // One case for each region: the face, the three corners and the three edges.
    const std::pair<Vector, Vector> cases[] = {{{2, 2, 5}, {2, 2, 0}},
                                               {{-1, -1, 0}, a},
                                               {{15, -1, 0}, b},
                                               {{-2, 20, 3}, c},
                                               {{4, -3, 0}, {4, 0, 0}},
                                               {{-3, 4, 0}, {0, 4, 0}},
                                               {{10, 10, 0}, {5, 5, 0}}};
    for (const auto& [p, expected] : cases) {
        EXPECT_TRUE(Near(ClosestPointOnTriangle(p, a, b, c), expected));
    }
}

TEST(Geometry, BarycentricCoordinates) {
    const Vector a{0, 0, 0}, b{4, 0, 0}, c{0, 4, 0};
    float u, v, w;
    EXPECT_TRUE(BarycentricCoordinates(a, b, c, {1, 1, 0}, u, v, w));
    EXPECT_TRUE(Near(Vector{u, v, w}, Vector{0.5f, 0.25f, 0.25f}));
    // At (4, 4, 0) the weights are -1, 1 and 1; a negative weight means outside.
    EXPECT_FALSE(BarycentricCoordinates(a, b, c, {4, 4, 0}, u, v, w));
    // Without area there are no weights to compute, which also returns false.
    EXPECT_FALSE(BarycentricCoordinates(a, a, a, a, u, v, w));
}

TEST(Geometry, TextureDirectionsOfATriangle) {
    Vector s, t;
    // The edge along X changes only the second texture coordinate and the edge along Y only the
    // first, so s points along Y and t along X. Both come out with length 1 although the edges
    // have lengths 2 and 3.
    TriangleTangentSpace({0, 0, 0}, {2, 0, 0}, {0, 3, 0}, {0, 0}, {0, 1}, {1, 0}, s, t);
    EXPECT_TRUE(Near(s, Vector{0, 1, 0}));
    EXPECT_TRUE(Near(t, Vector{1, 0, 0}));
    TriangleTangentSpace({}, {}, {}, {}, {}, {}, s, t);
    EXPECT_EQ(s, Vector());
}

TEST(Geometry, FramesArePerpendicular) {
    CUniformRandomStreamImpl stream(1);
    std::vector<Vector> directions = {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {0, -1, 0}};
    for (int i = 0; i < 100; ++i) {
        directions.push_back(RandomUnitVector(stream));
        ASSERT_NEAR(directions.back().Length(), 1, 0.001f);
        // The generator is held to a length within 0.001 only, while the checks below need 1e-5,
        // so the rest of the error is removed here.
        VectorNormalize(directions.back());
    }
    Vector sum;
    for (Vector n : directions) {
        Vector tangent, bitangent;
        VectorPerpendicularBasis(n, tangent, bitangent);
        // The order of the product matters: tangent, bitangent and normal form a right-handed
        // frame.
        EXPECT_TRUE(Near(CrossProduct(tangent, bitangent), n));
        EXPECT_NEAR(tangent.Length(), 1, 1e-5f);
        BasisFromUnitNormal(n, tangent, bitangent);
        EXPECT_TRUE(Near(CrossProduct(tangent, bitangent), n));
        TangentFromNormal(n, tangent);
        EXPECT_NEAR(DotProduct(tangent, n), 0, 1e-5f);
        EXPECT_NEAR(tangent.Length(), 1, 1e-5f);
        sum += n;
    }
    // A hundred independent unit vectors typically add up to a length of about 10, so 30 would
    // show a bias to one side.
    EXPECT_LT(sum.Length(), 30);
}

TEST(Geometry, PolygonPlaneFollowsTheWinding) {
    Vector square[] = {{0, 0, 2}, {1, 0, 2}, {1, 1, 2}, {0, 1, 2}}, normal;
    float d;
    ComputePolygonPlane(square, 4, normal, d);
    EXPECT_TRUE(Near(normal, Vector{0, 0, 1}));
    // The plane equation is dot(normal, p) + d = 0, so z = 2 gives d = -2.
    EXPECT_NEAR(d, -2, 1e-5f);
    std::reverse(square, square + 4);
    ComputePolygonPlane(square, 4, normal, d);
    EXPECT_TRUE(Near(normal, Vector{0, 0, -1}));
}

TEST(Geometry, ClippedPolygons) {
    const Vector square[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    struct Case {
        Vector normal;
        float distance;
        std::vector<Vector> kept;
    };
    // The side where dot(normal, p) is greater than the distance is kept. With normal -X and
    // distance -0.1 that is x < 0.1.
    const Case cases[] = {
        {{1, 0, 0}, 0.1f, {{0.1f, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0.1f, 1, 0}}},
        {{-1, 0, 0}, -0.1f, {{0, 0, 0}, {0.1f, 0, 0}, {0.1f, 1, 0}, {0, 1, 0}}},
        {{1, 0, 0}, -1, {square, square + 4}},
        {{1, 0, 0}, 2, {}},
        {{0, 0, 1}, 0, {}}, // all on the plane
        {{std::sqrt(0.5f), -std::sqrt(0.5f), 0}, 0, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}},
    };
    for (const Case& c : cases) {
        // Cutting a convex polygon adds at most one point, so four corners need room for five.
        Vector out[6];
        const int count = ClipPolyToPlane(square, 4, out, c.normal, c.distance, 0.001f);
        EXPECT_EQ(std::vector(out, out + count), c.kept);
    }
    std::vector<Vector> large(100000), out(100001);
    // A large circle cut through its middle keeps half its points plus the cuts, hence the margin
    // of 2.
    for (int i = 0; i < 100000; ++i)
        large[i] = {std::cos(i * 6.2831855f / 100000), std::sin(i * 6.2831855f / 100000), 0};
    EXPECT_NEAR(ClipPolyToPlane(large.data(), 100000, out.data(), {1, 0, 0}, 0, 0), 50000, 2);
}

TEST(Aabb, GrowsFromEmpty) {
    AABB_t box;
    // A new box contains nothing, so the first point added becomes both its corners.
    EXPECT_FALSE(box.IsValid());
    box.AddPoint({1, 2, 3});
    EXPECT_EQ(box, AABB_t({1, 2, 3}, {1, 2, 3}));
    box.AddBox({0, 0, 0}, {1, 1, 1});
    EXPECT_EQ(box, AABB_t({0, 0, 0}, {1, 2, 3}));
    EXPECT_TRUE(box.ContainsPoint({1, 1, 1}));
    EXPECT_FALSE(box.IntersectsBox({1, 0, 0}, {2, 2, 2})); // only touches
    EXPECT_TRUE(box.IsEqualWithinTolerance(AABB_t({0, 0, 0}, {1, 2, 3.1f}), 0.2f));
    // The point is 1 away in x, inside in y and 2 away in z: 1 + 0 + 4 = 5.
    EXPECT_FLOAT_EQ(DistanceSqrToAABB({0, 0, 0}, {1, 1, 1}, {-1, 0.5f, 3}), 5);
}

TEST(Compare, FloatsThatAreEqualButForRounding) {
    const float next = std::nextafter(1.0f, 2.0f);
    // The last argument counts steps between neighbouring floats; the two zeros have different
    // bits but are equal with 0 steps.
    EXPECT_TRUE(AlmostEqual(0.0f, -0.0f, 0));
    EXPECT_TRUE(AlmostEqual(1, next, 1));
    EXPECT_FALSE(AlmostEqual(1, next, 0));
    EXPECT_FALSE(AlmostEqual(NAN, NAN, 10));
    EXPECT_TRUE(AlmostEqual(INFINITY, INFINITY, 0));
    // The largest float and infinity have adjacent bit patterns, so counting steps alone would
    // call them equal.
    EXPECT_FALSE(AlmostEqual(INFINITY, std::numeric_limits<float>::max(), 1));

    EXPECT_TRUE(AlmostEqualRelative(1000, 1000.01f, 0.0001f));
    EXPECT_FALSE(AlmostEqualRelative(1, 1.1f, 0.0001f));
    EXPECT_FALSE(AlmostEqualRelative(1, 0x1p64f, 0.0001f));
    // This close to 0 values count as equal even with a relative tolerance of 0 and opposite
    // signs.
    EXPECT_TRUE(AlmostEqualRelative(0x1p-19f, -0x1p-20f, 0));
}
