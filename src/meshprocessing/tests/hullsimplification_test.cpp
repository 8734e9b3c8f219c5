/*
 * Puts three ways of simplifying a convex hull through one set of checks, and tests the
 * straightening of face islands separately. The fixture's parameter is a function pointer, so
 * GetParam()(params, hull) runs whichever algorithm is under test. The tests build a hull from
 * points, simplify it, and compare its counts, volume or extent with values known from the shape.
 * Comparing GetParam() with CreateAgglomeratedHull picks out the places where that algorithm needs
 * other bounds.
 */
#include "meshprocessing/hullsimplification.h"

#include "hullvolume.h"
#include "meshprocessing/hullislands.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

namespace {

using Simplify = std::optional<CQuickHull> (*)(const HullSimplificationParams_t&, const CQuickHull&);

// Bits 0, 1 and 2 of i choose the x, y and z of a corner, so i = 5 gives (size.x, 0, size.z). The
// added offset keeps the origin outside the box, so a simplifier that relies on the origin being
// inside fails here.
CQuickHull MakeBox(const Vector& size) {
    std::vector<Vector> corners;
    for (int i = 0; i < 8; ++i)
        corners.push_back(Vector(i & 1 ? size.x : 0, i & 2 ? size.y : 0, i & 4 ? size.z : 0) + Vector(500, 0, -30));
    CQuickHull hull;
    hull.Construct(corners);
    return hull;
}

// Three normally distributed coordinates, normalized, give directions without a preferred axis.
// The radius is 50, and the fixed seed makes a failure repeatable.
CQuickHull MakeSphere(int points) {
    std::mt19937 random(2);
    std::normal_distribution<float> normal;
    std::vector<Vector> corners;
    for (int i = 0; i < points; ++i)
        corners.push_back(VectorNormalized({normal(random), normal(random), normal(random)}) * 50 + Vector(0, 200, 0));
    CQuickHull hull;
    hull.Construct(corners);
    return hull;
}

} // namespace

class WaysToSimplify : public testing::TestWithParam<Simplify> {};

TEST_P(WaysToSimplify, BoxesStayBoxes) {
    CQuickHull box = MakeBox({10, 20, 30});
    std::optional<CQuickHull> result = GetParam()({}, box);
    ASSERT_TRUE(result);
    EXPECT_TRUE(result->IsConsistent());
    EXPECT_EQ(result->m_Faces.Count(), 6);
    EXPECT_EQ(result->m_Vertices.Count(), 8);
    EXPECT_NEAR(Volume(*result), 6000, 1);
}

TEST_P(WaysToSimplify, LimitsHoldAndTheShapeStays) {
    CQuickHull sphere = MakeSphere(1000);
    struct {
        int faces, halfEdges, vertices;
        double volume; // at least this part of the sphere's, and as little more
    } cases[] = {{0, 0, 0, 0.85}, {60, 0, 0, 0.75}, {0, 100, 0, 0.5}, {0, 0, 20, 0.5}, {20, 0, 0, 0.5}};
    for (auto& limits : cases) {
        HullSimplificationParams_t params{
            .m_nMaxFaces = limits.faces, .m_nMaxHalfEdges = limits.halfEdges, .m_nMaxVertices = limits.vertices};
        std::optional<CQuickHull> result = GetParam()(params, sphere);
        ASSERT_TRUE(result) << limits.faces << " " << limits.halfEdges << " " << limits.vertices;
        EXPECT_TRUE(result->IsConsistent());
        // A 0 in a row stands for no limit of its own, and the result must then still stay within
        // 256.
        EXPECT_LE(result->m_Faces.Count(), limits.faces ? limits.faces : 256);
        // For the row {0, 100, 0} this allows 200 half-edges from agglomeration and 100 from the
        // others.
        const int each = GetParam() == CreateAgglomeratedHull ? 2 : 1; // it counts half-edges in pairs
        EXPECT_LE(result->m_HalfEdges.Count(), limits.halfEdges ? limits.halfEdges * each : 256);
        EXPECT_LE(result->m_Vertices.Count(), limits.vertices ? limits.vertices : 256);
        // The last column becomes a band around 1: 0.85 lets the ratio lie between 0.85 and 1.15.
        EXPECT_NEAR(Volume(*result) / Volume(sphere), 1, 1 - limits.volume);
    }
}

// The sides of a blade lie back to back, which is not the same as side by side.
TEST_P(WaysToSimplify, SharpEdgesStay) {
    std::vector<Vector> corners;
    // Each end is a triangle 100 high and 4 wide at the back, with an area of 200. Over the length
    // of 50 that makes the volume 10000, and two ends, two sides and the back make 5 faces.
    for (float x : {0.0f, 50.0f}) corners.insert(corners.end(), {{x, 0, 0}, {x, 100, -2}, {x, 100, 2}});
    CQuickHull blade;
    blade.Construct(corners);
    std::optional<CQuickHull> result = GetParam()({}, blade);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->m_Faces.Count(), 5);
    EXPECT_NEAR(Volume(*result), 10000, 10);
}

// Its upper and lower side meet at so small an angle that tilting one moves their edge far away.
TEST_P(WaysToSimplify, ThinLeavesDontGrow) {
    // The leaf is widest at x = 5, where its rim lies at z = 0.125 and its middle at 0.25. At x =
    // 0 the three points coincide, so Construct has to cope with duplicates.
    std::vector<Vector> corners;
    for (int x = 0; x <= 10; ++x)
        for (int y : {-1, 0, 1})
            corners.push_back({float(x), float(y) * 1.5f * std::sin(x * 0.314f), x * (10 - x) * (y ? 0.005f : 0.01f)});
    CQuickHull leaf;
    ASSERT_TRUE(leaf.Construct(corners));
    std::optional<CQuickHull> result = GetParam()({}, leaf);
    ASSERT_TRUE(result);
    // This allows x from -2.5 to 12.5, a quarter of the leaf's length beyond either end.
    for (const Vector& p : result->Positions()) EXPECT_NEAR(p.x, 5, 7.5f);
}

// A lamp that leans over, and a coin: few planes around them meet far away.
TEST_P(WaysToSimplify, FewVerticesStayCloseToTheShape) {
    std::vector<Vector> lamp, coin;
    for (int corner = 0; corner < 16; ++corner) {
        const float x = std::cos(float(corner) * 0.3927f), y = std::sin(float(corner) * 0.3927f);
        for (int z = 0; z <= 160; z += 8) {
            // The radius shrinks from 5 at the foot to 1.8 at the top. The lean starts above z =
            // 130 and reaches 24 at z = 160.
            const float radius = 5 - float(z) * 0.02f, lean = std::max(0, z - 130) * 0.8f;
            lamp.push_back({x * radius + lean, y * radius, float(z)});
        }
        for (const float z : {0.0f, 1.0f}) coin.push_back({x * 12, y * 12, z});
    }
    // The first pair spells out the type of the list, and the braces around the coin take it over.
    // The sizes are the lamp's height and the coin's diameter.
    for (const auto& [points, size] : {std::pair(lamp, 160), {coin, 24}})
        for (const int most : {24, 12, 8, 6, 4}) {
            CQuickHull hull;
            ASSERT_TRUE(hull.Construct(points));
            std::optional<CQuickHull> result = GetParam()({.m_flMergeAngle = 20, .m_nMaxVertices = most}, hull);
            ASSERT_TRUE(result) << size << " " << most;
            EXPECT_LE(result->m_Vertices.Count(), most);
            for (const Vector& p : result->Positions())
                EXPECT_LT((p - hull.m_vInteriorPoint).Length(), 0.95f * float(size)) << most;
        }
}

// Every side has a low tip in its middle.
TEST_P(WaysToSimplify, WhatHardlyStandsOutGoes) {
    CQuickHull box = MakeBox({10, 20, 30}), withTips;
    CUtlVector<Vector> points = box.Positions();
    for (const QuickHullFace_t& face : box.m_Faces) {
        Vector middle;
        for (int edge : box.EdgesOf(face)) middle += box.m_Vertices[box.m_HalfEdges[edge].origin].position / 4;
        // The normal points out of the box, so the tip stands 0.2 above its side.
        points.push_back(middle + face.plane.normal * 0.2f);
    }
    withTips.Construct(points);
    // Each of the 6 sides has turned into 4 triangles around its tip.
    ASSERT_EQ(withTips.m_Faces.Count(), 24);
    const float tolerance = GetParam() == CreateAgglomeratedHull ? 10 : 0.5f; // where areas count as well
    std::optional<CQuickHull> result = GetParam()({.m_flMergeAngle = 10, .m_flDistanceTolerance = tolerance}, withTips);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->m_Faces.Count(), 6);
    // The tips add about 147 to the volume of 6000. Moving the sides out to the tips would give
    // 10.4 x 20.4 x 30.4, about 6450, and fail.
    EXPECT_NEAR(Volume(*result), 6000, 300);
}

// With a suite for each algorithm, the prefix in a test's name tells which one failed.
INSTANTIATE_TEST_SUITE_P(FaceMerging, WaysToSimplify, testing::Values(CreateFaceMergedHull));
INSTANTIATE_TEST_SUITE_P(Agglomeration, WaysToSimplify, testing::Values(CreateAgglomeratedHull));
INSTANTIATE_TEST_SUITE_P(VertexReduction, WaysToSimplify, testing::Values(CreateVertexReducedHull));

TEST(HullSimplification, IslandsOfFacesBecomeFlat) {
    std::vector<Vector> points;
    for (int x = 0; x < 3; ++x)
        for (int y = 0; y < 2; ++y)
            for (int z = 0; z < 2; ++z) points.push_back({x * 10.0f, y * 10.0f, z * (x == 1 ? 10.1f : 10.0f)});
    CQuickHull hull;
    hull.Construct(points);
    // The top counts as two faces, next to the bottom and four sides.
    ASSERT_EQ(hull.m_Faces.Count(), 7) << "the top is bent";
    auto heights = [&](float maxDisplacement, float tangent) {
        std::set<float> found;
        // Points above 5 belong to the top. Rounding to three decimals lets the set merge nearly
        // equal heights and makes them comparable with the literals below.
        for (const Vector& p : StraightenFaceIslands(hull, maxDisplacement, tangent))
            if (p.z > 5) found.insert(std::round(p.z * 1000) / 1000);
        return found;
    };
    // The flat height is the mean, (10 + 10.1 + 10) / 3 = 10.033. The middle points move by 0.067,
    // which is within 0.1 but not within the 0.01 of the next call. Both halves of the top slope
    // by 0.01, which is too much for the tangent of 0.005 in the last one.
    EXPECT_EQ(heights(0.1f, 0.04f), std::set{10.033f});
    EXPECT_EQ(heights(0.01f, 0.04f), (std::set{10.0f, 10.1f})) << "moves too far";
    EXPECT_EQ(heights(0.1f, 0.005f), (std::set{10.0f, 10.1f})) << "bends too much";
}
