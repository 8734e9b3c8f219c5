/*
 * Builds convex hulls from points and from planes and checks their element counts, volume, width
 * and enclosure. BoxCorners and BoxPlanes describe a box in the two forms that a hull can be built
 * from, and ExpectBox compares a hull with the box it should be. The random generators have fixed
 * seeds, so a failure comes back on the next run.
 */
#include "meshprocessing/quickhull.h"

#include "hullvolume.h"

#include <cfloat>
#include <gtest/gtest.h>
#include <random>

namespace {

// The bits of the index choose the side on each axis: 5 is binary 101 and gives maxs.x, mins.y,
// maxs.z.
std::vector<Vector> BoxCorners(const Vector& mins, const Vector& maxs) {
    std::vector<Vector> corners;
    for (int i = 0; i < 8; ++i)
        corners.push_back({i & 1 ? maxs.x : mins.x, i & 2 ? maxs.y : mins.y, i & 4 ? maxs.z : mins.z});
    return corners;
}

// Normals point outwards: mins.x = 1 becomes the normal (-1, 0, 0) with the distance -1. The order
// +x, -x, +y, -y, +z, -z matters to PlanesEncloseAHull, which cuts the list short.
std::vector<Plane_t> BoxPlanes(const Vector& mins, const Vector& maxs) {
    std::vector<Plane_t> planes;
    for (int i = 0; i < 3; ++i) {
        Vector normal;
        normal[i] = 1;
        planes.push_back({normal, maxs[i]});
        planes.push_back({-normal, -mins[i]});
    }
    return planes;
}

void ExpectBox(const CQuickHull& hull, const Vector& mins, const Vector& maxs) {
    EXPECT_TRUE(hull.IsConsistent());
    EXPECT_EQ(hull.m_Vertices.Count(), 8);
    EXPECT_EQ(hull.m_Faces.Count(), 6);
    // Four for each of the six sides, as an edge counts once for either face beside it.
    EXPECT_EQ(hull.m_HalfEdges.Count(), 24);
    Vector size = maxs - mins;
    EXPECT_NEAR(Volume(hull), size.x * size.y * size.z, size.x * size.y * size.z * 1e-5);
    EXPECT_NEAR(hull.ComputeMinimumWidth(), std::min({size.x, size.y, size.z}), 1e-4f);
}

// All points lie within the hull, up to the size that it may leave out.
void ExpectInside(const CQuickHull& hull, std::span<const Vector> points, float tolerance) {
    for (const QuickHullFace_t& face : hull.m_Faces)
        for (const Vector& p : points) ASSERT_LT(face.plane.DistanceTo(p), tolerance);
}

} // namespace

TEST(QuickHull, FlatSidesAreOneFace) {
    Vector mins(1000, -20, 3), maxs(1010, -15, 23);
    std::vector<Vector> points = BoxCorners(mins, maxs);
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) { // inside, on the faces and on the edges
        Vector p;
        // Steps of 1/16 with both ends included, so about 3 in 10 points land on the surface.
        for (int axis = 0; axis < 3; ++axis)
            p[axis] = mins[axis] + (maxs[axis] - mins[axis]) * float(random() % 17) / 16;
        points.push_back(p);
    }
    CQuickHull hull;
    ASSERT_TRUE(hull.Construct(points));
    ExpectBox(hull, mins, maxs);

    // Scaling works from the origin, after the move: x = 1010 becomes 10 and then 20.
    hull.Translate({-1000, 0, 5});
    hull.Scale(2);
    ExpectBox(hull, {0, -40, 16}, {20, -30, 56});
}

TEST(QuickHull, ManyPointsOnASphere) {
    std::vector<Vector> points;
    std::mt19937 random(3);
    std::normal_distribution<float> normal;
    for (int i = 0; i < 60000; ++i)
        points.push_back(VectorNormalized({normal(random), normal(random), normal(random)}) * 100);
    CQuickHull hull;
    ASSERT_TRUE(hull.Construct(points));
    EXPECT_NEAR(Volume(hull) / (4.0 / 3 * M_PI * 1e6), 1, 2e-3);
    ExpectInside(hull, std::span(points).first(1000), 0.1f);
}

// Points that lie in planes but for a small error, which is where a hull falls apart when tolerances don't fit.
TEST(QuickHull, NearlyFlatPoints) {
    std::mt19937 random(5);
    for (float error : {1e-6f, 1e-5f, 1e-4f, 1e-3f, 1e-2f}) {
        std::uniform_real_distribution<float> noise(-error, error);
        std::vector<Vector> points;
        // A cube of 20 with 21 x 21 points a side. Points on its edges come up for several sides,
        // with another error each time.
        for (int x = 0; x <= 20; ++x)
            for (int y = 0; y <= 20; ++y)
                for (int side = 0; side < 6; ++side) {
                    Vector p;
                    p[side % 3] = side < 3 ? 0.0f : 20.0f, p[(side + 1) % 3] = float(x), p[(side + 2) % 3] = float(y);
                    points.push_back(p + Vector(noise(random), noise(random), noise(random)));
                }
        CQuickHull hull;
        ASSERT_TRUE(hull.Construct(points)) << error;
        EXPECT_NEAR(Volume(hull), 8000, 8000 * (1e-4 + error)) << error;
        ExpectInside(hull, points, 0.02f);
    }
}

TEST(QuickHull, ClosePointsAreWelded) {
    std::vector<Vector> points = BoxCorners({}, {10, 10, 10});
    // The bound stays at 8 because the list grows meanwhile. Each copy lies about 0.17 from its
    // corner.
    for (int i = 0; i < 8; ++i) points.push_back(points[i] + Vector(0.1f, 0.1f, 0.1f));
    CQuickHull hull;
    ASSERT_TRUE(hull.Construct(points, 0.02f));
    EXPECT_EQ(hull.m_Vertices.Count(), 8);
    ASSERT_TRUE(hull.Construct(points));
    EXPECT_GT(hull.m_Vertices.Count(), 8);
}

TEST(QuickHull, PointsWithoutVolumeHaveNoHull) {
    std::vector<Vector> plane;
    // x equals z, so all points share a plane; the first ten also have y = 0 and lie on one line.
    for (int i = 0; i < 100; ++i) plane.push_back({float(i % 10), float(i / 10), float(i % 10)});
    for (auto points : {std::span(plane), std::span(plane).first(10), std::span(plane).first(3), std::span<Vector>()}) {
        CQuickHull hull;
        EXPECT_FALSE(hull.Construct(points));
        EXPECT_EQ(hull.m_nError, QuickHullError::TooFlat);
        EXPECT_FALSE(hull.IsConsistent());
        EXPECT_EQ(hull.ComputeMinimumWidth(), FLT_MAX);
    }
}

TEST(QuickHull, PlanesEncloseAHull) {
    Vector mins(1, 2, 3), maxs(11, 22, 33);
    std::vector<Plane_t> planes = BoxPlanes(mins, maxs);
    planes.push_back({{1, 0, 0}, 12}); // cuts nothing off
    CQuickHull hull;
    ASSERT_TRUE(hull.ConstructFromPlanes(planes, 0, {5, 5, 5}));
    ExpectBox(hull, mins, maxs);

    // The last argument has to lie inside. z = 3 is on the bottom plane, which doesn't count.
    EXPECT_FALSE(hull.ConstructFromPlanes(planes, 0, {5, 5, 3}));
    EXPECT_EQ(hull.m_nError, QuickHullError::PointNotInside);
    EXPECT_TRUE(hull.m_Faces.IsEmpty());
    // Five planes lack the bottom, three leave y open downwards and z both ways.
    for (int count : {0, 3, 5}) { // one side is open
        EXPECT_FALSE(hull.ConstructFromPlanes(std::span(planes).first(count), 0, {5, 5, 5}));
        EXPECT_EQ(hull.m_nError, QuickHullError::TooFlat);
    }
}
