/*
 * Shoots rays and moving boxes at spheres, boxes, triangles, planes and other rays placed where
 * the answer is a simple fraction. Results are mostly fractions of the delta, from 0 at the start
 * to 1 at its end. The functions don't agree on whether a touch is a hit or on what they return
 * for a miss, so each table holds such cases.
 */
#include "mathlib/ray.h"

#include "near.h"

TEST(Ray, Spheres) {
    struct Case {
        Vector origin, delta;
        bool ray, segment;
        float t1, t2; // of the segment
    };
    // The sphere has radius 2. From -4 with a delta of 8 it is entered after 2 / 8 and left after
    // 6 / 8. From the center the entry is held to 0. With a delta of 1 the endless ray hits but
    // the segment ends too early. A delta of 0 hits only from inside.
    const Case cases[] = {
        {{-4, 0, 0}, {8, 0, 0}, true, true, 0.25f, 0.75f},
        {{0, 0, 0}, {8, 0, 0}, true, true, 0, 0.25f},
        {{-4, 0, 0}, {1, 0, 0}, true, false, 0, 0},
        {{-4, 3, 0}, {8, 0, 0}, false, false, 0, 0},
        {{1, 0, 0}, {0, 0, 0}, true, true, 0, 0},
        {{3, 0, 0}, {0, 0, 0}, false, false, 0, 0},
    };
    for (const Case& c : cases) {
        float t1 = 0, t2 = 0;
        EXPECT_EQ(IntersectRayWithSphere(c.origin, c.delta, {}, 2, t1, t2), c.ray);
        // This call writes over the t1 and t2 of the one above, so the values checked below are
        // those of the segment.
        EXPECT_EQ(IntersectSegmentWithSphere(c.origin, c.delta, {}, 2, t1, t2), c.segment);
        if (!c.segment) continue;
        EXPECT_TRUE(Near(Vector2D{t1, t2}, Vector2D{c.t1, c.t2}));
    }
    Vector entry;
    EXPECT_TRUE(IntersectMovingPointWithSphere({-5, 0, 0}, {10, 0, 0}, {}, 2, &entry));
    EXPECT_TRUE(Near(entry, Vector{-2, 0, 0}));
    // A point that starts inside has entered already, so the entry is its start.
    EXPECT_TRUE(IntersectMovingPointWithSphere({1, 0, 0}, {10, 0, 0}, {}, 2, &entry));
    EXPECT_TRUE(Near(entry, Vector{1, 0, 0}));
    EXPECT_FALSE(IntersectMovingPointWithSphere({-5, 0, 0}, {-1, 0, 0}, {}, 2));
}

TEST(Ray, Boxes) {
    struct Case {
        Vector start, delta;
        float tolerance;
        bool hit;
        float fraction;
        Vector normal;
    };
    // From -3 with a delta of 4 the face at -1 is met after 2 / 4. A tolerance of 0.4 stops that
    // far ahead of it, at 1.6 / 4 = 0.4. The diagonal one reaches x = -1 only when y is 2, beyond
    // the box. A miss has fraction 1, so the trace ends at the end of the ray.
    const Case cases[] = {
        {{-3, 0, 0}, {4, 0, 0}, 0, true, 0.5f, {-1, 0, 0}},
        {{-3, 0, 0}, {4, 0, 0}, 0.4f, true, 0.4f, {-1, 0, 0}},
        {{0, 5, 0}, {0, -8, 0}, 0, true, 0.5f, {0, 1, 0}},
        {{-3, 0, 0}, {2, 0, 0}, 0, false, 1, {}}, // only touches
        {{-3, 2, 0}, {8, 0, 0}, 0, false, 1, {}},
        {{-3, 0, 0}, {4, 4, 0}, 0, false, 1, {}},
        {{0.5f, 0, 0}, {1, 0, 0}, 0, true, 0, {1, 0, 0}},
    };
    for (const Case& c : cases) {
        RayBoxTrace_t trace;
        EXPECT_EQ(IntersectRayWithBox(c.start, c.delta, {-1, -1, -1}, {1, 1, 1}, c.tolerance, trace), c.hit);
        EXPECT_FLOAT_EQ(trace.fraction, c.fraction);
        EXPECT_EQ(trace.planeNormal, c.normal);
        if (trace.startSolid) continue;
        EXPECT_TRUE(Near(trace.end, c.start + c.fraction * c.delta));
    }
    RayBoxTrace_t trace;
    float leftSolid = 0;
    // A start inside the box is a hit at once. leftSolid tells when the ray gets out, 1 / 4 of the
    // way, and trace.start moves to that place.
    EXPECT_TRUE(IntersectRayWithBox({0, 0, 0}, {4, 0, 0}, {-1, -1, -1}, {1, 1, 1}, 0, trace, &leftSolid));
    EXPECT_TRUE(trace.startSolid);
    EXPECT_FLOAT_EQ(leftSolid, 0.25f);
    EXPECT_EQ(trace.start, Vector(1, 0, 0));

    // A box of half size 1 meets the target when its center is at -2, as if the target had grown
    // by 1. The offset (0, 0, -1) is then added to the end.
    Ray_t swept{{{-4, 0, 0}}, {{8, 0, 0}}, {{0, 0, -1}}, {{1, 1, 1}}, false, true};
    EXPECT_TRUE(IntersectRayWithBox(swept, {-1, -1, -1}, {1, 1, 1}, 0, trace));
    EXPECT_TRUE(Near(trace.end, Vector{-2, 0, -1}));
}

TEST(Ray, RaysAlongTheAxesMeetBoxes) {
    const BoxBounds_t box{{0, 0, 0}, {2, 2, 2}};
    struct Case {
        Vector origin, delta;
        bool hit;
    };
    // Here touching counts, unlike in the test above. On an axis where the delta is 0 there is no
    // time of crossing, and a start on a face, as in the third case, would make it 0 / 0. The
    // diagonal from y = 1 just touches the edge at (0, 2), the one from 1.5 passes it.
    const Case cases[] = {
        {{-1, 1, 1}, {4, 0, 0}, true},
        {{3, 1, 1}, {-4, 0, 0}, true},
        {{-1, 0, 2}, {4, 0, 0}, true}, // along an edge
        {{-1, 3, 1}, {4, 0, 0}, false},
        {{-1, 1, 1}, {0.5f, 0, 0}, false},
        {{1, 1, 1}, {0, 0, 0}, true},
        {{2, 2, 2}, {0, 0, 0}, true},
        {{-1, 1, 1}, {4, 4, 0}, true},
        {{-1, 1.5f, 1}, {4, 4, 0}, false},
    };
    for (const Case& c : cases) EXPECT_EQ(IsBoxIntersectingRay(box, c.origin, c.delta), c.hit) << &c - cases;
}

TEST(Ray, Triangles) {
    const Vector a{0, 0, 0}, b{4, 0, 0}, c{0, 4, 0};
    auto hit = [&](const Vector& start, const Vector& delta, bool oneSided) {
        return IntersectRayWithTriangle({{start}, {delta}, {}, {}}, a, b, c, oneSided);
    };
    // Seen from above, a, b, c run counterclockwise. One-sided tests accept only rays that go up
    // through the triangle, and -1 means a miss.
    EXPECT_FLOAT_EQ(hit({1, 1, -1}, {0, 0, 4}, true), 0.25f);
    EXPECT_FLOAT_EQ(hit({1, 1, 1}, {0, 0, -4}, true), -1);
    EXPECT_FLOAT_EQ(hit({1, 1, -1}, {0, 0, 4}, false), 0.25f);
    EXPECT_FLOAT_EQ(hit({3, 3, 1}, {0, 0, -4}, false), -1);
    EXPECT_FLOAT_EQ(hit({1, 1, 1}, {0, 0, -0.5f}, false), -1);
    const Ray_t box{{{1, 1, 5}}, {{0, 0, -4}}, {}, {{1, 1, 2}}, false, true}; // its underside passes the triangle
    // Swapping b and c turns the triangle to face the ray. The center would reach the plane at 5 /
    // 4, past the end, and the result is 1, not the 3 / 4 at which the underside gets there.
    EXPECT_FLOAT_EQ(IntersectRayWithTriangle(box, a, c, b, true), 1);
}

TEST(Ray, OtherRaysAndPlanes) {
    // (4 - 10) / -2 = 3, so the result isn't limited to 1. A ray along the plane gives 0.
    EXPECT_FLOAT_EQ(IntersectRayWithPlane({0, 0, 10}, {0, 0, -2}, {0, 0, 1}, 4), 3);
    EXPECT_EQ(IntersectRayWithPlane({0, 0, 10}, {1, 0, 0}, {0, 0, 1}, 4), 0);
    float t0, t1;
    // These distances are real lengths: t0 is 2 although the direction has length 5. In the 2D
    // version below they are fractions of the delta, so x = 3 of 4 is 0.75.
    EXPECT_TRUE(IntersectRayWithRay({{0, 0, 0}, {5, 0, 0}}, {{2, -3, 0}, {0, 1, 0}}, t0, t1));
    EXPECT_TRUE(Near(Vector2D{t0, t1}, Vector2D{2, 3}));
    // The rays pass each other at a height of 1. The call fails but still gives the distances to
    // the closest points.
    EXPECT_FALSE(IntersectRayWithRay({{0, 0, 0}, {5, 0, 0}}, {{2, -3, 1}, {0, 1, 0}}, t0, t1));
    EXPECT_TRUE(Near(Vector2D{t0, t1}, Vector2D{2, 3}));
    EXPECT_TRUE(IntersectRayWithRay2D({{0, 0}, {4, 0}}, {{2, -3}, {1, 3}}, t0, t1));
    EXPECT_TRUE(Near(Vector2D{t0, t1}, Vector2D{0.75f, 1}));
    EXPECT_FALSE(IntersectRayWithRay2D({{0, 0}, {4, 0}}, {{2, -3}, {1, 0}}, t0, t1));
}
