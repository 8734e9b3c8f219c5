/*
 * Tests color gradients, single cubic curves and paths made of them. Gradients and path nodes are
 * also taken through KV3 text, so the order of the saved numbers is fixed here. The path tests use
 * points on straight lines or right angles, where lengths, tangents and frames can be worked out
 * by hand. Several tests reuse one path or one output array for a second call, which must replace
 * what the first one left.
 */
#include "mathlib/bezier.h"
#include "mathlib/bezierpath.h"
#include "mathlib/colorgradient.h"
#include "morv0/keyvalues3.h"
#include "morv0/kv3text.h"
#include "near.h"
#include "schemalib/serialize.h"

// The positions 1.7 and -0.2 are clamped to 1 and 0, and the stops come out sorted by position. A
// stop without a color is opaque black, and a color of three numbers gets alpha 255.
TEST(ColorGradient, LoadsInOrderAndInRange) {
    KeyValues3 value;
    CUtlString error;
    ASSERT_TRUE(LoadKV3Text_NoHeader(&value,
                                     &error,
                                     "{ m_Stops = [ { m_flPosition = 1.7 m_Color = [ 255, 255, 255 ] },"
                                     " { m_flPosition = -0.2 }, { m_flPosition = 0.5 m_Color = [ 1, 2, 3, 4 ] } ] }"))
        << error;
    CColorGradient gradient;
    ASSERT_TRUE(LoadObject(gradient, value, &error)) << error;
    const CUtlVector<ColorGradientStop_t> expected{
        {0, {0, 0, 0, 255}}, {0.5f, {1, 2, 3, 4}}, {1, {255, 255, 255, 255}}};
    EXPECT_EQ(gradient.m_Stops, expected);
}

TEST(ColorGradient, BlendsBetweenStops) {
    const Color black{0, 0, 0, 255}, white{255, 255, 255, 255}, red{255, 0, 0, 255};
    struct Case {
        CUtlVector<ColorGradientStop_t> stops;
        float t;
        Color color;
    };
    // No stops give white, and outside the stops the nearest one holds. Halfway from black to
    // white is 127.5, which is cut to 127. Two stops at 0.5 make a hard edge, so 0.51 is already
    // fully red.
    const Case cases[] = {
        {{}, 0.5f, white},
        {{{0.3f, red}}, 0, red},
        {{{0, black}, {1, white}}, 0.5f, {127, 127, 127, 255}},
        {{{0.2f, red}, {0.4f, white}}, 0.1f, red},
        {{{0.2f, red}, {0.4f, white}}, 0.9f, white},
        {{{0.2f, red}, {0.4f, white}}, 0.2f, red},
        {{{0, black}, {0.5f, black}, {0.5f, red}, {1, red}}, 0.51f, red},
    };
    for (const Case& c : cases) EXPECT_EQ(CColorGradient{c.stops}.GetColor(c.t), c.color) << &c - cases;
}

TEST(Bezier, QuarterCircle) {
    // With handles of this length a cubic curve follows a quarter of the unit circle closely, so
    // its length is nearly pi / 2.
    const float k = 0.5522848f;
    const Vector circle[] = {{1, 0, 0}, {1, k, 0}, {k, 1, 0}, {0, 1, 0}}, point[4];
    // The loop ends where it starts. A length taken from the distance between its ends would be 0,
    // so this shows that the curve in between is sampled.
    const Vector loop[] = {{0, 0, 0}, {1, 1, 0}, {-1, 1, 0}, {0, 0, 0}};
    EXPECT_NEAR(MeasureCubicBezierLength(circle, 0.1f), M_PI / 2, 1e-3f);
    EXPECT_NEAR(MeasureCubicBezierLength(loop, 0.1f), 2.037f, 1e-3f);
    int samples = 0;
    // Even a curve of length 0 takes 2 samples, and a second argument of 0 is held to 256 instead
    // of asking for endless ones.
    EXPECT_EQ(MeasureCubicBezierLength(point, 1, &samples), 0);
    EXPECT_EQ(samples, 2);
    MeasureCubicBezierLength(circle, 0, &samples);
    EXPECT_EQ(samples, 256);
    Vector positions[3], tangents[3];
    // Three samples lie at t = 0, 0.5 and 1. The tangents are derivatives and not unit vectors:
    // the first is 3 * (circle[1] - circle[0]) = (0, 3k, 0).
    SampleCubicBezier(circle, positions, 3, tangents);
    EXPECT_TRUE(Near(positions[1], Vector{0.70711f, 0.70711f, 0}));
    EXPECT_TRUE(Near(positions[2], circle[3]));
    EXPECT_TRUE(Near(tangents[0], Vector{0, 3 * k, 0}));
}

TEST(BezierPath, EvaluatesByLength) {
    const Vector points[] = {{0, 0, 0}, {10, 0, 0}, {10, 30, 0}};
    CBezierPath path;
    ASSERT_TRUE(path.BuildFromPoints(points, BezierTangent_t::Linear));
    EXPECT_NEAR(path.TotalLength(), 40, 1e-3f);
    struct Case {
        float t;
        bool found;
        Vector position, direction;
    };
    // t is a fraction of the length and not of the node count. The segments are 10 and 30 long, so
    // 0.625 is 25 along the path, 15 into the second one. NaN and values outside 0 to 1 are
    // refused, and the outputs are then expected to be zero.
    for (const Case& c : {Case{0, true, {0, 0, 0}, {1, 0, 0}},
                          Case{0.125f, true, {5, 0, 0}, {1, 0, 0}},
                          Case{0.625f, true, {10, 15, 0}, {0, 1, 0}},
                          Case{1, true, {10, 30, 0}, {0, 1, 0}},
                          Case{1.01f, false, {}, {}},
                          Case{-0.01f, false, {}, {}},
                          Case{NAN, false, {}, {}}}) {
        Vector position, direction;
        EXPECT_EQ(path.Evaluate(c.t, &position, &direction), c.found);
        EXPECT_TRUE(Near(position, c.position, 1e-3f));
        EXPECT_TRUE(Near(direction, c.direction, 1e-3f));
    }
    ASSERT_TRUE(path.BuildFromPoints(points, BezierTangent_t::Spline));
    // The direction runs from the point before to the point after, (10, 30, 0), and the length is
    // a third of the way to the next point, 30 / 3 = 10. That is 10 * (1, 3, 0) / sqrt(10).
    EXPECT_TRUE(Near(path.Nodes()[1].outTangent, Vector{1, 3, 0} * std::sqrt(10.0f)));
    // One point makes no path. The failed build must also drop the nodes of the last one, after
    // which Evaluate fails even without outputs to write.
    EXPECT_FALSE(path.BuildFromPoints({points, 1}, BezierTangent_t::Spline));
    EXPECT_TRUE(path.Nodes().IsEmpty());
    EXPECT_FALSE(path.Evaluate(0, nullptr, nullptr));
}

TEST(BezierPath, Tangents) {
    const Vector before{0, 0, 0}, node{3, 0, 0}, next{3, 6, 0}, given{0, 0, 5};
    // The order is that of the enum values 0 to 4. The next node is 6 away, so the first three
    // tangents have length 6 / 3 = 2: towards the next node, along the line from before to next,
    // and along the given tangent. The fourth is the given tangent unchanged and the last is zero.
    const Vector expected[] = {{0, 2, 0}, Vector{1, 2, 0} * (2 / std::sqrt(5.0f)), {0, 0, 2}, {0, 0, 5}, {}};
    for (int mode = 0; mode < 5; ++mode)
        EXPECT_TRUE(Near(ComputePathTangent(BezierTangent_t(mode), before, node, next, given), expected[mode]));
}

TEST(BezierPath, TessellatesWithSharedJoints) {
    const BezierPathNode_t nodes[] = {
        {{0, 0, 0}, {}, {3, 0, 0}}, {{9, 0, 0}, {-3, 0, 0}, {30, 0, 0}}, {{99, 0, 0}, {-30, 0, 0}, {}}};
    CUtlVector<Vector> points;
    CUtlVector<int> indices;
    struct Case {
        float spacing;
        CUtlVector<int> indices;
    };
    // indices tells where each node lies in points. At spacing 5 the segment of length 9 takes 3
    // steps and the one of length 90 takes 17, which puts the last node at 20. Spacings of 0 or
    // less leave 3 steps each. The last index is also the last point, as a joint is stored once
    // and not at the end of one segment and the start of the next.
    for (const Case& c : {Case{5, {0, 3, 20}}, Case{0, {0, 3, 6}}, Case{-1, {0, 3, 6}}}) {
        TessellateBezierPath(nodes, false, c.spacing, points, &indices);
        EXPECT_EQ(indices, c.indices);
        EXPECT_EQ(points.Count(), indices[2] + 1);
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(Near(points[indices[i]], nodes[i].position, 1e-4f));
    }
    TessellateBezierPath(nodes, true, 1, points, nullptr);
    EXPECT_GE(points.Count(), 3);
    TessellateBezierPath({nodes, 1}, false, 5, points, &indices);
    EXPECT_TRUE(points.IsEmpty() && indices.IsEmpty());
}

TEST(BezierPath, FramesFollowTheLineWithoutTwisting) {
    Vector normals[4], tangents[4];
    const Vector straight[] = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {5, 0, 0}};
    // The wished normal (1, 0, 1) loses its part along the path, which leaves (0, 0, 1).
    ComputePathFrames({1, 0, 1}, straight, normals, tangents);
    for (const Vector& normal : normals) EXPECT_TRUE(Near(normal, Vector{0, 0, 1}));
    // The path runs along x, then z, then y. Turning x into z carries the normal from z to -x, and
    // turning z into y goes around the x axis, so it stays -x to the end.
    const Vector bent[] = {{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {1, 1, 1}};
    ComputePathFrames({0, 0, 1}, bent, normals, tangents);
    EXPECT_TRUE(Near(normals[1], Vector{-1, 0, 0}));
    EXPECT_TRUE(Near(normals[3], Vector{-1, 0, 0}));
    // Here the wished normal lies along the path and nothing is left of it, so any unit vector
    // across the path will do.
    ComputePathFrames({1, 0, 0}, straight, normals, tangents);
    EXPECT_NEAR(DotProduct(normals[0], tangents[0]), 0, 1e-6f);
    EXPECT_NEAR(normals[0].Length(), 1, 1e-5f);
}

TEST(BezierPath, PointsInOnePlaceKeepTheFrame) {
    const std::vector<Vector> bent = {{0, 0, 0}, {4, 0, 0}, {4, 0, 4}, {4, 4, 4}};
    Vector normals[4], tangents[4];
    ComputePathFrames({0, 0, 1}, bent, normals, tangents);
    for (size_t twice = 0; twice < bent.size(); ++twice) {
        std::vector<Vector> points = bent;
        points.insert(points.begin() + long(twice), bent[twice]);
        Vector otherNormals[5], otherTangents[5];
        ComputePathFrames({0, 0, 1}, points, otherNormals, otherTangents);
        // With twice = 2 the five points match the frames 0, 1, 1, 2, 3 of the path without the
        // copy, and with twice = 0 they match 0, 0, 1, 2, 3.
        for (size_t i = 0; i < 5; ++i) {
            // The copy has the frame of what came before it, and the first that of the first step.
            const size_t same = i > twice || (i == twice && i > 0) ? i - 1 : i;
            EXPECT_TRUE(Near(otherNormals[i], normals[same])) << twice << ' ' << i;
            EXPECT_TRUE(Near(otherTangents[i], tangents[same])) << twice << ' ' << i;
        }
    }
}

TEST(BezierPath, SavesNodesAsText) {
    const BezierPathNode_t nodes[] = {{{1, 2, 3}, {-1, 0, 0}, {0.5f, 0, 0}}, {}};
    const CUtlString text = SaveBezierPathNodesText(nodes);
    KeyValues3 value;
    ASSERT_TRUE(LoadKV3Text_NoHeader(&value, nullptr, text));
    ASSERT_EQ(value.GetArrayElementCount(), 2);
    // A node is a flat list of 9 numbers: position, incoming tangent, outgoing tangent. Element 6
    // is therefore the x of the outgoing one.
    EXPECT_EQ(value.GetArrayElement(0)->GetArrayElementCount(), 9);
    EXPECT_EQ(value.GetArrayElement(0)->GetArrayElement(6)->GetFloat(), 0.5f);
}
