/*
 * Checks box overlap, separation and closest points, together with the distance between convex
 * point sets. Small cases have answers that can be worked out by hand. A large random test then
 * compares two overlap tests with the distance algorithm, which gets the same boxes as corner
 * sets. The last tests cover the distance algorithm itself: its result points, its reusable cache
 * and what it returns when it is stopped early.
 */
#include "mathlib/boxes.h"

#include "mathlib/geometry.h"
#include "mathlib/gjk.h"
#include "morv0/random.h"
#include "near.h"

namespace {

// A box as a set of corners.
struct Corners {
    Vector points[8];
    // The corners are centred on the origin; rotation and position come from the matrix passed
    // along with the set.
    explicit Corners(const Vector& halfExtents) { BoxCorners(-halfExtents, halfExtents, points); }
    ConvexPointSet_t Set() const { return {8, points}; }
};

GJKResult_t Distance(const OrientedBox_t& a, const OrientedBox_t& b) {
    GJKResult_t result;
    const Corners cornersA(a.halfExtents), cornersB(b.halfExtents);
    GJKDistance(result,
                QuaternionMatrix(a.orientation, a.center),
                cornersA.Set(),
                QuaternionMatrix(b.orientation, b.center),
                cornersB.Set(),
                32);
    return result;
}

} // namespace

TEST(Boxes, ClosestPointAndSpheres) {
    // Yaw 90 swings the long side onto Y, so the box spans x 9 to 11, y -3 to 3 and z -1 to 1. A
    // point inside is its own closest point; (14, 0, 0) is 3 away from the face at x = 11.
    const OrientedBox_t box{AngleQuaternion({0, 90, 0}), {10, 0, 0}, {3, 1, 1}};
    EXPECT_TRUE(Near(OrientedBoxClosestPoint(box, {10.5f, 2, 0}), Vector{10.5f, 2, 0}));
    EXPECT_TRUE(Near(OrientedBoxClosestPoint(box, {20, 20, 20}), Vector{11, 3, 1}));
    EXPECT_TRUE(OrientedBoxIntersectsSphere(box, {14, 0, 0}, 3.0001f));
    EXPECT_FALSE(OrientedBoxIntersectsSphere(box, {14, 0, 0}, 2.99f));
}

TEST(Boxes, TouchingCounts) {
    const OrientedBox_t box{{}, {}, {1, 1, 1}};
    EXPECT_TRUE(OrientedBoxesIntersect(box, {{}, {2, 0, 0}, {1, 1, 1}}));
    EXPECT_FALSE(OrientedBoxesIntersect(box, {{}, {2.001f, 0, 0}, {1, 1, 1}}));
    EXPECT_TRUE(IsBoxIntersectingBox({0, 0, 0}, {1, 1, 1}, {1, 0, 0}, {2, 1, 1}));
    EXPECT_FALSE(IsBoxIntersectingBox({0, 0, 0}, {1, 1, 1}, {1.1f, 0, 0}, {2, 1, 1}));
}

// Three algorithms that share no code must agree on whether boxes overlap, unless they barely touch.
TEST(Boxes, SeparatingAxesAgreeWithTheDistance) {
    CUniformRandomStreamImpl random(7);
    auto vector = [&](float from, float to) {
        // Braces evaluate their arguments from left to right, so a seed gives the same boxes with
        // any compiler. A call with parentheses would leave the order open.
        return Vector{random.RandomFloat(from, to), random.RandomFloat(from, to), random.RandomFloat(from, to)};
    };
    auto angles = [&] {
        return QAngle{random.RandomFloat(-90, 90), random.RandomFloat(0, 360), random.RandomFloat(0, 360)};
    };
    int apart = 0, together = 0;
    for (int i = 0; i < 100000; ++i) {
        const QAngle angles1 = angles(), angles2 = angles();
        const OrientedBox_t a{AngleQuaternion(angles1), vector(-3, 3), vector(0.1f, 2)};
        const OrientedBox_t b{AngleQuaternion(angles2), vector(-3, 3), vector(0.1f, 2)};
        const float distance = Distance(a, b).distance;
        // Rounding may decide these near misses either way, so they are left out.
        if (distance > 0 && distance < 1e-3f) continue;
        OrientedBox_t smaller = a;
        smaller.halfExtents *= 0.999f;
        // Shallow overlaps are left out too: if shrinking one box by a thousandth separates them,
        // they hardly touched.
        if (distance == 0 && Distance(smaller, b).distance > 0) continue;

        const bool overlap = distance == 0;
        ++(overlap ? together : apart);
        ASSERT_EQ(OrientedBoxesIntersect(a, b), overlap) << i << ": " << distance;
        ASSERT_EQ(
            IsOBBIntersectingOBB(
                a.center, angles1, -a.halfExtents, a.halfExtents, b.center, angles2, -b.halfExtents, b.halfExtents),
            overlap)
            << i;
    }
    // Shows that the loop compared plenty of both kinds and didn't skip its way to success.
    EXPECT_GT(apart, 10000);
    EXPECT_GT(together, 10000);
}

TEST(Boxes, SeparatingPlane) {
    Vector axis;
    const Vector mins{0, 0, 0}, maxs{2, 2, 2};
    // Yaw 90 turns the second box to reach from its origin towards -X, so it spans x 3 to 5
    // against 0 to 2 for the first.
    EXPECT_TRUE(ComputeSeparatingPlane({}, {}, mins, maxs, {5, 0, 0}, {0, 90, 0}, mins, maxs, 0, axis));
    EXPECT_TRUE(Near(axis, Vector{1, 0, 0}));
    EXPECT_FALSE(ComputeSeparatingPlane({}, {}, mins, maxs, {3.9f, 0, 0}, {0, 90, 0}, mins, maxs, 0, axis));
    // At 3.9 the boxes overlap by 0.1 along x, which a tolerance of 0.2 still accepts as
    // separated.
    EXPECT_TRUE(ComputeSeparatingPlane({}, {}, mins, maxs, {3.9f, 0, 0}, {0, 90, 0}, mins, maxs, 0.2f, axis));
    // The turned box spans x -2 to 0, so the sign of x decides.
    EXPECT_TRUE(IsPointInBox({-1, 1, 1}, {}, {0, 90, 0}, mins, maxs));
    EXPECT_FALSE(IsPointInBox({1, 1, 1}, {}, {0, 90, 0}, mins, maxs));
}

TEST(Boxes, Triangles) {
    const Vector extents{1, 1, 1};
    EXPECT_TRUE(TriangleIntersectsAABB({}, extents, {-9, -9, 0}, {9, -9, 0}, {0, 9, 0}, 0)); // cuts it in two
    EXPECT_TRUE(TriangleIntersectsAABB({}, extents, {0, 0, 1}, {1, 0, 1}, {0, 1, 1}, 0));    // lies on a face
    EXPECT_FALSE(TriangleIntersectsAABB({}, extents, {0, 0, 1.1f}, {1, 0, 1.1f}, {0, 1, 1.1f}, 0));
    // The gap of 0.1 is within the tolerance of 0.2.
    EXPECT_TRUE(TriangleIntersectsAABB({}, extents, {0, 0, 1.1f}, {1, 0, 1.1f}, {0, 1, 1.1f}, 0.2f));
    // The triangle's bounds overlap the box and its plane cuts it, yet x + y is at least 2.1 in
    // the triangle and at most 2 in the box. Only an axis made from an edge of each finds this.
    EXPECT_FALSE(TriangleIntersectsAABB({}, extents, {2.1f, 0, 0}, {0, 2.1f, 0}, {2, 2, 5}, 0)); // passes an edge
}

TEST(Gjk, ClosestPoints) {
    const OrientedBox_t cube{{}, {}, {0.5f, 0.5f, 0.5f}};
    // The facing sides are at x = 0.5 and x = 2.5.
    const GJKResult_t apart = Distance(cube, {{}, {3, 0, 0}, {0.5f, 0.5f, 0.5f}});
    EXPECT_FLOAT_EQ(apart.distance, 2);
    EXPECT_FLOAT_EQ(apart.pointA.x, 0.5f);
    EXPECT_FLOAT_EQ(apart.pointB.x, 2.5f);
    const GJKResult_t overlap = Distance(cube, {AngleQuaternion({10, 20, 30}), {0.3f, 0.2f, 0.1f}, {0.5f, 0.5f, 0.5f}});
    EXPECT_EQ(overlap.distance, 0);
    EXPECT_EQ(overlap.pointA, overlap.pointB);
}

TEST(Gjk, CacheAndScaleDontChangeTheAnswer) {
    const Corners box({1, 1, 1});
    const Vector point{5, 0.5f, 0.25f};
    // Scale 2 makes this a cube that reaches from -2 to 2.
    const ConvexPointSet_t large{8, box.points, 2}, single{1, &point};
    GJKCache_t cache;
    GJKResult_t result;
    // One cache serves all steps, so each starts from the previous answer. The jump from x = 35 to
    // x = -25 makes the opposite face the closest one.
    for (float x : {0.0f, 0.1f, 30.0f, -30.0f}) {
        GJKDistance(result, g_MatrixIdentity, large, QuaternionMatrix({}, {x, 0, 0}), single, cache, 32);
        EXPECT_TRUE(Near(result.pointA, Vector{x + 5 > 0 ? 2.0f : -2.0f, 0.5f, 0.25f})) << x;
    }
    // A cache of another pair of shapes, and a single step, still give points of the shapes.
    GJKDistance(result, g_MatrixIdentity, single, g_MatrixIdentity, single, cache, 1);
    EXPECT_EQ(result.distance, 0);
}

TEST(Gjk, FewStepsGiveAnUpperBound) {
    const Corners box({1, 1, 1});
    const matrix3x4_t turned = QuaternionMatrix(AngleQuaternion({20, 30, 40}), {4, 3, 2});
    float before = std::numeric_limits<float>::max();
    for (int steps = 0; steps < 8; ++steps) {
        GJKResult_t result;
        GJKDistance(result, g_MatrixIdentity, box.Set(), turned, box.Set(), steps);
        // More steps may only improve the answer; the first round compares with the largest float,
        // so it accepts any finite distance.
        EXPECT_LE(result.distance, before);
        EXPECT_LE(std::abs(result.pointA.x), 1.0001f);
        // The points must belong to the shapes even when the search stopped early; the slack of
        // 0.001 is for rounding.
        EXPECT_TRUE(IsPointInBox(
            result.pointB, {4, 3, 2}, {20, 30, 40}, {-1.001f, -1.001f, -1.001f}, {1.001f, 1.001f, 1.001f}));
        before = result.distance;
    }
    EXPECT_GT(before, 1);
}
