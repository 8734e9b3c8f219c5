/*
 * Compares calculations on polygons, textures, overlays and vertex attributes with results that
 * can be worked out by hand. The ExpectNear overloads all end in the one for four components, so
 * they share its tolerance. The overlay tests measure coverage by area: a gap between the cut
 * pieces lowers the sum and an overlap raises it. The random overlays use a fixed seed, so a
 * failing run can be repeated.
 */
#include "polygonmesh/facepolygon.h"

#include "polygonmesh/overlayprojection.h"
#include "polygonmesh/textureframes.h"
#include "polygonmesh/vertexattributes.h"

#include <gmock/gmock.h>
#include <random>

namespace {

const Vector kSquare[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
// Each corner has its own x and y as texture coordinates, so on kSquare the expected result at a
// point is the point itself.
const Vector2D kSquareUV[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

void ExpectNear(const Vector4D& a, const Vector4D& b, const char* what = "") {
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(a[i], b[i], 1e-4f) << what << " component " << i;
}
void ExpectNear(const Vector& a, const Vector& b, const char* what = "") {
    ExpectNear(Vector4D{a.x, a.y, a.z, 0}, Vector4D{b.x, b.y, b.z, 0}, what);
}
void ExpectNear(const Vector2D& a, const Vector2D& b, const char* what = "") {
    ExpectNear(Vector4D{a.x, a.y, 0, 0}, Vector4D{b.x, b.y, 0, 0}, what);
}

float AreaOf(std::span<const Vector> triangles) {
    float area = 0;
    for (size_t i = 0; i < triangles.size(); i += 3)
        area += CrossProduct(triangles[i + 1] - triangles[i], triangles[i + 2] - triangles[i]).Length() / 2;
    return area;
}

// Two triangles over a square of the side 2 x size around the middle.
std::vector<Vector> MakeGround(float size, float z = 0) {
    // Both triangles run counterclockwise seen from above, so the ground faces +z, towards a decal
    // that lies over it.
    const Vector a(-size, -size, z), b(size, -size, z), c(size, size, z), d(-size, size, z);
    return {a, b, c, a, c, d};
}

} // namespace

TEST(FacePolygon, KnowsItsTextureInsideAndBeside) {
    const CMeshFacePolygon square(kSquare, kSquareUV);
    EXPECT_TRUE(square.IsConvex());
    ExpectNear(square.GetNormal(), {0, 0, 1});
    ExpectNear(square.GetMaxs(), {1, 1, 0});
    ExpectNear(square.ComputeTexCoordAtPoint({0.25f, 0.75f, 0}), {0.25f, 0.75f});
    ExpectNear(square.ComputeTexCoordAtPoint({3, -2, 0}), {3, -2}, "beside the square");

    // An L, whose texture is half as large as it.
    const Vector corners[] = {{0, 0, 0}, {4, 0, 0}, {4, 1, 0}, {1, 1, 0}, {1, 4, 0}, {0, 4, 0}};
    Vector2D texCoords[6];
    for (int i = 0; i < 6; ++i) texCoords[i] = {corners[i].x / 2, corners[i].y / 2};
    const CMeshFacePolygon hook(corners, texCoords);
    EXPECT_FALSE(hook.IsConvex());
    EXPECT_EQ(hook.GetTriangles().Count(), 12);
    ExpectNear(hook.ComputeTexCoordAtPoint({3, 0.5f, 0}), {1.5f, 0.25f}, "on the L");
    ExpectNear(hook.ComputeTexCoordAtPoint({3, 3, 0}), {1.5f, 1.5f}, "in its notch");
    ExpectNear(CMeshFacePolygon(corners).ComputeTexCoordAtPoint({3, 3, 0}), {0, 0}, "without a texture");
}

TEST(FacePolygon, BlendsAttributesAndKeepsThemAtTheEdge) {
    const CMeshFacePolygon square(kSquare);
    const Vector4D values[] = {{0, 0, 0, 0}, {4, 0, 0, 0}, {4, 4, 0, 0}, {0, 4, 0, 0}};
    const Vector4D fallback(9, 9, 9, 9);
    ExpectNear(square.InterpolateAttributeAtPoint({0.5f, 0.25f, 0}, values, fallback), {2, 1, 0, 0}, "inside");
    // Attributes stop at the border: the nearest point is (0.25, 0), which gives 4 x 0.25 = 1 and
    // 0. Going on in a straight line, as texture coordinates do, would give -20 for the second
    // component.
    ExpectNear(square.InterpolateAttributeAtPoint({0.25f, -5, 0}, values, fallback), {1, 0, 0, 0}, "below");
    // Three values for four corners cannot be blended, so the fallback comes back even at a corner
    // that has a value.
    ExpectNear(square.InterpolateAttributeAtPoint({0, 0, 0}, std::span(values).first(3), fallback), fallback);
}

TEST(FacePolygon, SnapsAndRecenters) {
    const Vector corners[] = {{3.9f, 4, -4.1f}, {20, 0, 0}, {20, 20, 0}};
    const Vector2D texCoords[] = {{10.2f, -3.5f}, {11.8f, -2.1f}, {11, -3}};
    CMeshFacePolygon polygon(corners, texCoords);
    polygon.RecenterTexCoords();
    // The shift is by whole numbers, 11 and -2 here, so a repeating texture looks the same: 10.2 -
    // 11 = -0.8 and -3.5 + 2 = -1.5.
    ExpectNear(polygon.GetTexCoords()[0], {-0.8f, -1.5f});
    polygon.SnapPositions(8);
    // 4 lies halfway between 0 and 8 and goes up, while 3.9 goes down to 0 and -4.1 to -8. The
    // bounds have to follow, as the lowest z was -4.1 before.
    ExpectNear(polygon.GetPositions()[0], {0, 8, -8});
    ExpectNear(polygon.GetMins(), {0, 0, -8});
}

TEST(TextureFrames, FollowTheTextureOfATriangle) {
    const Vector positions[] = {{0, 0, 0}, {2, 0, 0}, {0, 4, 0}};
    const Vector2D texCoords[] = {{0.25f, 0.5f}, {1.25f, 0.5f}, {0.25f, 1.5f}}, same[3];
    const std::optional<TextureGradients> gradients = ComputeTriangleTextureGradients(positions, texCoords);
    ASSERT_TRUE(gradients);
    ExpectNear(gradients->u, {0.5f, 0, 0});
    ExpectNear(gradients->v, {0, 0.25f, 0});
    EXPECT_FALSE(ComputeTriangleTextureGradients(positions, same));
    const Vector2D line[] = {{0, 0}, {1, 1}, {2, 2}};
    EXPECT_FALSE(ComputeTriangleTextureGradients(positions, line));

    // A small piece of a large texture, seen from behind.
    const Vector sliver[] = {{0, 0, 0}, {3, 0, 0}, {0, -0.2f, 0}};
    // The edges span 0.003 x -0.0002 in the texture, a tiny negative product that must not be
    // taken for zero. Both gradients are 0.001 per unit, so they are scaled up below to stand well
    // clear of the tolerance.
    const Vector2D piece[] = {{0, 0}, {0.003f, 0}, {0, -0.0002f}};
    const TextureGradients small = ComputeTriangleTextureGradients(sliver, piece).value_or(TextureGradients{});
    ExpectNear(small.u * 1000, {1, 0, 0});
    ExpectNear(small.v * 1000, {0, 1, 0});

    const std::optional<TextureAxes> axes = ComputeTextureAxes(positions, texCoords, {512, 256});
    ASSERT_TRUE(axes);
    for (int i = 0; i < 3; ++i) {
        // A texel is the distance along the axis divided by the scale, plus the shift. For the
        // second corner u is 2 / (1 / 256) + 128 = 640, which is 1.25 x 512.
        const Vector2D texel(DotProduct(axes->u.direction, positions[i]) / axes->u.scale + axes->u.shift,
                             DotProduct(axes->v.direction, positions[i]) / axes->v.scale + axes->v.shift);
        ExpectNear(texel, {texCoords[i].x * 512, texCoords[i].y * 256});
    }
    EXPECT_FLOAT_EQ(axes->u.scale, 1 / 256.0f);

    ExpectNear(ComputeTangentAndFlip({1, 0, 0}, {0, 1, 0}, {0, 0, 1}), {1, 0, 0, 1});
    ExpectNear(ComputeTangentAndFlip({1, 0, 0}, {0, -1, 0}, {0, 0, 1}), {1, 0, 0, -1}, "mirrored");
    const Vector4D anyTangent = ComputeTangentAndFlip({}, {0, 1, 0}, {0, 0, 1});
    EXPECT_NEAR(Vector(anyTangent.x, anyTangent.y, anyTangent.z).Length(), 1, 1e-5f);
    // This function takes clockwise corners as the front, the reverse of CMeshFacePolygon, whose
    // counterclockwise square faces +z.
    ExpectNear(ComputeTriangleNormal(positions[0], positions[1], positions[2]), {0, 0, -1});
}

TEST(TextureFrames, TellWhetherPlacesOnARepeatingTextureAreTheSame) {
    EXPECT_TRUE(AreTexCoordsCongruent({0.1f, 0.2f}, {3.1f, 5.2f}));
    EXPECT_TRUE(AreTexCoordsCongruent({0.1f, 0.2f}, {0.1f, 0.2002f}));
    EXPECT_FALSE(AreTexCoordsCongruent({0.1f, 0.2f}, {0.1f, 0.21f}));
    EXPECT_FALSE(AreTexCoordsCongruent({0.25f, 0}, {-0.75f, 0}));
}

TEST(OverlayProjection, CutsTheSurfaceBelow) {
    const Vector decal[] = {{-1, -1, 2}, {1, -1, 2}, {1, 1, 2}, {-1, 1, 2}};
    const Vector4D tints[4] = {{1, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}, {1, 0, 0, 1}};
    const CMeshFacePolygon overlay[] = {CMeshFacePolygon(decal, kSquareUV, {}, tints)};
    struct Case {
        const char* name;
        std::vector<Vector> surface;
        OverlayProjection projection;
        float area;
    };
    std::vector<Vector> ceiling = MakeGround(8);
    // Reversing the whole list also reverses the corners within each triangle, so the ceiling
    // faces down.
    std::ranges::reverse(ceiling);
    // The decal lies at z = 2 and is 2 x 2 in size, so a full hit covers 4. A depth of 2.5 reaches
    // the ground at z = 0 and a depth of 1 does not. With a depth, a surface above at z = 3 is
    // left out; without one it is hit too.
    const Case cases[] = {
        {"small", MakeGround(0.5f), {}, 1},
        {"of its own size", MakeGround(1), {}, 4},
        {"large", MakeGround(8), {}, 4},
        {"too far below", MakeGround(8), {.depth = 1}, 0},
        {"within its depth", MakeGround(8), {.depth = 2.5f}, 4},
        {"above", MakeGround(8, 3), {.depth = 8}, 0},
        {"above, without depth", MakeGround(8, 3), {}, 4},
        {"turned away", ceiling, {}, 0},
        {"turned away, with backfaces", ceiling, {.projectOnBackfaces = true}, 4},
        {"level, at the smallest angle", MakeGround(8), {.maxAngleDegrees = 0}, 4},
    };
    for (const Case& c : cases) {
        const ProjectedOverlay out = ProjectOverlayOntoTriangles(overlay, c.surface, c.projection);
        EXPECT_NEAR(AreaOf(out.positions), c.area, 1e-4f) << c.name;
        EXPECT_EQ(out.texCoords.size(), out.positions.size());
        EXPECT_EQ(out.secondAttribute.size(), out.positions.size());
        EXPECT_TRUE(out.firstAttribute.empty());
        for (int i = 0; i < out.positions.Count(); ++i) {
            const Vector& p = out.positions[i];
            ExpectNear(out.texCoords[i], {(p.x + 1) / 2, (p.y + 1) / 2}, c.name);
            const auto& [triangle, weights] = out.sources[i];
            // The weights must rebuild the point from the corners of its source triangle, in the
            // order in which the surface lists them.
            const Vector* corners = &c.surface[triangle * 3];
            ExpectNear(corners[0] * weights.x + corners[1] * weights.y + corners[2] * weights.z, p, c.name);
        }
    }
}

TEST(OverlayProjection, LeavesNoHoles) {
    std::vector<Vector> surface; // whose edges and corners often meet those of the overlays
    for (float x = -4; x < 4; ++x)
        for (float y = -4; y < 4; ++y) {
            const Vector a(x, y, 0), b(x + 1, y, 0), c(x + 1, y + 1, 0), d(x, y + 1, 0);
            surface.insert(surface.end(), {a, b, c, a, c, d});
        }
    auto CoveredBy = [&](std::span<const Vector> corners) {
        const CMeshFacePolygon overlay[] = {CMeshFacePolygon(corners)};
        return AreaOf(ProjectOverlayOntoTriangles(overlay, surface, {}).positions);
    };
    const Vector hook[] = {{-3, -3, 1}, {1, -3, 1}, {1, -2, 1}, {-2, -2, 1}, {-2, 1, 1}, {-3, 1, 1}};
    EXPECT_NEAR(CoveredBy(hook), 7, 1e-4f);

    std::mt19937 random(3);
    // Moves a coordinate by -0.5 to 0.5 in steps of a quarter. The conversion to int comes before
    // the subtraction, since an unsigned 0 - 2 would wrap around.
    auto Near = [&](float x) { return x + float(int(random() % 5) - 2) / 4; };
    for (int run = 0; run < 500; ++run) {
        const Vector corners[] = {
            {Near(-2), Near(-2), 1}, {Near(2), Near(-2), 1}, {Near(2), Near(2), 1}, {Near(-2), Near(2), 1}};
        float area = 0;
        // Half the z of each cross product, summed around the outline, is its area. The corners
        // move too little to make the outline concave or to turn it around, so the sum stays
        // positive.
        for (int i = 0; i < 4; ++i) area += CrossProduct(corners[i], corners[(i + 1) % 4]).z / 2;
        ASSERT_NEAR(CoveredBy(corners), area, 1e-3f) << run;
    }
}

TEST(VertexAttributes, AreFoundInAnotherBuffer) {
    const VertexAttribute_t available[] = {{2, 0, 1, 0, 3}, {1, 0, 2, 3, 2}, {3, 0, 3, 5, 4}};
    // The entry in missing equals the first of wanted but for its second number, which is enough
    // for the match to fail.
    const VertexAttribute_t wanted[] = {{1, 0, 2, 0, 2}, {3, 0, 3, 2, 3}, {2, 0, 1, 5, 3}},
                            missing[] = {{1, 1, 2, 0, 2}};
    EXPECT_THAT(MatchVertexAttributes(available, wanted), testing::Optional(testing::ElementsAre(3, 4, 0, 1, 2)));
    EXPECT_FALSE(MatchVertexAttributes(available, missing));
    EXPECT_EQ(StreamDataTypeComponentCount(4), 1);
    EXPECT_EQ(StreamDataTypeFloatCount(4), 0);
    EXPECT_EQ(StreamDataTypeComponentCount(-1) + StreamDataTypeComponentCount(5), 0);
    EXPECT_EQ(StandardSourceComponentCount(3), 4);
}
