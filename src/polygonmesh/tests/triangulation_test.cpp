/*
 * Tests the cutting of polygons into triangles, the triangle counts of faces and the welding of
 * equal positions. Small cases compare exact corner numbers. Larger outlines, mostly random ones,
 * go through ExpectCovered, which compares areas instead, so that any valid way of cutting passes.
 */
#include "polygonmesh/subdivision.h"
#include "polygonmesh/triangulation.h"
#include "testmesh.h"

#include "mathlib/plane.h"

#include <gmock/gmock.h>
#include <random>

namespace {

// The room limits how many corner numbers may be written. The returned count cuts the vector to
// what was filled in, so a refused polygon gives an empty one.
std::vector<int> Triangulate(std::span<const Vector> points, const Vector& normal, size_t room = 100) {
    std::vector<int> corners(room);
    corners.resize(TriangulatePolygon(points, normal, corners));
    return corners;
}

// Positive when a, b, c run counter-clockwise seen from +Z; z is ignored.
float SignedArea(const Vector& a, const Vector& b, const Vector& c) { return CrossProduct(b - a, c - a).z / 2; }

// The points must run counter-clockwise in the XY plane, since the tolerances are fractions of a
// positive area.
void ExpectCovered(std::span<const Vector> points) {
    float area = 0, covered = 0;
    // A fan from the first point also gives the right area for outlines with notches, because
    // triangles that reach outside count as negative.
    for (size_t i = 1; i + 1 < points.size(); ++i) area += SignedArea(points[0], points[i], points[i + 1]);
    const std::vector<int> corners = Triangulate(points, {0, 0, 1}, MaxTriangulationSize(points.size()));
    EXPECT_EQ(corners.size(), MaxTriangulationSize(points.size()));
    for (size_t i = 0; i < corners.size(); i += 3) {
        const float part = SignedArea(points[corners[i]], points[corners[i + 1]], points[corners[i + 2]]);
        // Rounding may turn a sliver over slightly: with an area of 100, a part may be as low as
        // -0.01. Larger inverted parts could hide an overlap in the sum.
        EXPECT_GT(part, -1e-4f * area);
        covered += part;
    }
    EXPECT_NEAR(covered, area, 1e-3f * area);
}

} // namespace

TEST(Triangulation, CutsQuadsAlongTheBetterDiagonal) {
    // The first cuts from corner 0 to 2, the second from 1 to 3.
    const std::vector<int> kFirst = {0, 1, 2, 0, 2, 3}, kSecond = {0, 1, 3, 1, 2, 3};
    const Vector kUp(0, 0, 1);
    struct Case {
        const char* name;
        std::vector<Vector> points;
        Vector normal;
        std::vector<int> corners;
    };
    // The shorter diagonal wins, 1.41 against 2.83 in the third case, but a lead of about 0.003 is
    // not enough to leave the first. In the notch, corner 2 lies inside the line from 1 to 3, so
    // that shorter diagonal would run outside the polygon. With corner 0 on that line, one
    // triangle would have no area. Quads with a collapsed corner or without area give nothing.
    const Case cases[] = {
        {"square", {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, kUp, kFirst},
        {"square from behind", {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, -kUp, kFirst},
        {"shorter second diagonal", {{-1, -1, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, kUp, kSecond},
        {"second diagonal shorter by a hair", {{0, 0, 0}, {1, 0, 0}, {1.004f, 1, 0}, {0, 1, 0}}, kUp, kFirst},
        {"notch", {{-5, -5, 0}, {1, 0, 0}, {0.4f, 0.4f, 0}, {0, 1, 0}}, kUp, kFirst},
        {"corner on the second diagonal", {{0.5f, 0.5f, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, kUp, kFirst},
        {"collapsed corner", {{0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {0, 1, 0}}, kUp, {}},
        {"no area", {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}}, kUp, {}},
    };
    for (const Case& c : cases) EXPECT_EQ(Triangulate(c.points, c.normal), c.corners) << c.name;
}

// Beside finely sculpted faces one side has many corners, which rounding puts a little off the line.
TEST(Triangulation, CoversFacesWithManyCornersOnOneSide) {
    std::mt19937 random(3);
    // Near 2000 neighbouring floats are about 0.00012 apart, so these offsets either vanish or
    // move a point by one step.
    std::uniform_real_distribution<float> place(-2000, 2000), size(5, 200), off(-1e-4f, 1e-4f);
    for (int run = 0; run < 700; ++run) {
        const Vector origin(place(random), place(random), 0);
        const float width = size(random), height = size(random);
        // Two upper corners, then 33 points from left to right along the bottom, make a
        // counter-clockwise outline of 35 corners.
        std::vector<Vector> points = {origin + Vector(width, height, 0), origin + Vector(0, height, 0)};
        for (int i = 0; i <= 32; ++i) points.push_back(origin + Vector(width * float(i) / 32, off(random), 0));
        ExpectCovered(points);
    }
}

TEST(Triangulation, CoversStarsExactly) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> radius(0.1f, 10);
    for (int run = 0; run < 300; ++run) {
        // Goes from 3 to 42 corners.
        const int count = 3 + run % 40;
        std::vector<Vector> points;
        for (int i = 0; i < count; ++i) {
            // Growing angles keep the outline from crossing itself whatever the radii are.
            // Triangles and squares are regular with radius 3; from five corners on, differing
            // radii can cut notches.
            const float angle = float(i) * 6.2831853f / float(count), r = count < 5 ? 3 : radius(random);
            points.emplace_back(r * std::cos(angle), r * std::sin(angle), 0.0f);
        }
        ExpectCovered(points);
    }
}

TEST(Triangulation, CoversWallsWithCornersAlongTheirEdges) {
    std::mt19937 random(3);
    // An L with its inward corner at (16, 16).
    const Vector hook[] = {{0, 0, 0}, {64, 0, 0}, {64, 16, 0}, {16, 16, 0}, {16, 64, 0}, {0, 64, 0}};
    for (int run = 0; run < 5000; ++run) {
        // Turned by any angle, these corners lie on their edges only nearly.
        const float c = std::cos(float(run) * 0.2f), s = std::sin(float(run) * 0.2f);
        std::vector<Vector> points;
        for (int i = 0; i < 6; ++i) {
            const int pieces = 1 + int(random() % 4);
            // Stops short of the side's end, which the next side adds as its own start, so no
            // point comes twice. Four pieces on the first side give x = 0, 16, 32 and 48.
            for (int k = 0; k < pieces; ++k) {
                const Vector p = VectorLerp(hook[i], hook[(i + 1) % 6], float(k) / float(pieces));
                points.emplace_back(p.x * c - p.y * s, p.x * s + p.y * c, 0.0f);
            }
        }
        ExpectCovered(points);
        // One failing outline is enough; the rest could repeat the message thousands of times.
        if (HasFailure()) return;
    }
}

TEST(Triangulation, CoversDiscsFarFromTheOrigin) {
    // With 256 corners neighbours are about 1.57 apart, while floats near 8000 come in steps of
    // about 0.0005.
    for (int count : {16, 64, 256}) {
        std::vector<Vector> points;
        for (int i = 0; i < count; ++i) {
            const float angle = float(i) * 6.2831853f / float(count);
            points.emplace_back(8000 + 64 * std::cos(angle), 64 * std::sin(angle) - 8000, 0.0f);
        }
        ExpectCovered(points);
    }
}

TEST(Triangulation, RefusesWhatIsNoPolygon) {
    const Vector triangle[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    // A lone triangle starts with its last corner, which keeps the winding.
    EXPECT_THAT(Triangulate(triangle, {0, 0, 1}), testing::ElementsAre(2, 0, 1));
    EXPECT_TRUE(Triangulate(triangle, {0, 0, -1}).empty());
    EXPECT_TRUE(Triangulate(std::span(triangle).first(2), {0, 0, 1}).empty());
    const Vector pentagon[] = {{0, 0, 0}, {2, 0, 0}, {3, 2, 0}, {1, 3, 0}, {-1, 2, 0}};
    // With room for one triangle a pentagon is cut only in part, but a quad, which needs six
    // entries, is refused whole.
    EXPECT_EQ(Triangulate(pentagon, {0, 0, 1}, 3).size(), 3);
    EXPECT_TRUE(Triangulate(std::span(pentagon).first(4), {0, 0, 1}, 3).empty());
}

TEST(Triangulation, CountsWhatFacesWillGive) {
    CPolygonMesh mesh = MakeGrid(2, 1);
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    MeshTriangleCount count = CountTriangles(mesh, faces);
    EXPECT_EQ(std::pair(count.triangles, count.largestPolygon), std::pair(4, 4));

    // The flat face takes the points of its neighbour's two corners along their edge.
    SetFaceSubdivisionLevel(mesh, faces[0], 2);
    count = CountTriangles(mesh, faces);
    // Four corners of 8 triangles each, and the flat face with 4 + 3 corners, which takes 7 - 2 =
    // 5 triangles.
    EXPECT_EQ(std::pair(count.triangles, count.largestPolygon), std::pair(4 * 8 + 5, 7));
    // With the last argument set, the subdivision is left out of the count.
    count = CountTriangles(mesh, faces, true);
    EXPECT_EQ(std::pair(count.triangles, count.largestPolygon), std::pair(4, 4));
}

TEST(Triangulation, WeldsEqualPositions) {
    const float kNoNumber = NAN;
    // Indices are given in order of first appearance. Negative zero joins zero, and the two
    // corners with NaN share index 4 although NaN never equals itself under ==.
    const Vector corners[] = {{0, 0, 0},
                              {1, 0, 0},
                              {0, 1, 0},
                              {0, 1, 0},
                              {1, 0, 0},
                              {1, 1, 0},
                              {-0.0f, 0, 0},
                              {kNoNumber, 0, 0},
                              {kNoNumber, 0, 0}};
    const WeldedPositions welded = WeldIdenticalPositions(corners);
    EXPECT_THAT(welded.indices, testing::ElementsAre(0, 1, 2, 2, 1, 3, 0, 4, 4));
    EXPECT_EQ(welded.positions.Count(), 5);
    EXPECT_EQ(welded.positions[3], Vector(1, 1, 0));
    EXPECT_TRUE(WeldIdenticalPositions({}).positions.empty());
}
