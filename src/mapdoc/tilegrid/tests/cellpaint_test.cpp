/*
 * Checks how paths are drawn into a mask and how painted samples become images, mesh corners and
 * cells. The inputs are a few points or samples with results that can be worked out by hand.
 */
#include "mapdoc/tilegrid/cellpaint.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

TEST(PathMask, DrawsOnFlatGround) {
    // Distances to the band's line are 0, 0, 5, 5 and 11. The fourth point lies past the end and
    // higher up, neither of which matters; the last is outside the radius of 10.
    const Vector positions[] = {{0, 0, 0}, {5, 0, 0}, {5, 5, 0}, {20, 5, 9}, {0, 11, 0}};
    Vector normals[5];
    std::ranges::fill(normals, Vector(0, 0, 1));
    uint8_t mask[5]{};
    const PathMaskPoints_t points{positions, normals, mask};
    const PathBand_t band{{0, 0}, {10, 0}, 10};
    DrawMaskBands(points, {&band, 1}, {.falloff = 1, .opacity = 1});
    EXPECT_THAT(mask, ElementsAre(255, 255, 127, 127, 0)) << "also beyond its end";
    DrawMaskBands(points, {&band, 1}, {.falloff = 0, .opacity = 1.5f});
    EXPECT_THAT(mask, ElementsAre(255, 255, 255, 255, 0));
    // This would give 25, which must not replace the 255 that is there.
    DrawMaskBands(points, {&band, 1}, {.falloff = 0, .opacity = 0.1f});
    EXPECT_EQ(mask[2], 255) << "the strongest counts";

    std::ranges::fill(mask, uint8_t(0));
    // A z of 0.6 is below the limit of 0.707, so the first point is now too steep for both shapes.
    normals[0] = {0, 0.8f, 0.6f};
    DrawMaskDiamond(points, {0, 0}, 5, {.opacity = 0.5f});
    // The second point is at exactly the radius and still counts; 0.5 * 255 is cut to 127.
    EXPECT_THAT(mask, ElementsAre(0, 127, 0, 0, 0));
    // The point (5, 5) lies on the side between (10, 0) and (0, 10), where u + v is 1.
    DrawMaskTriangle(points, {0, 0}, {10, 0}, {0, 10}, {.opacity = 1});
    EXPECT_THAT(mask, ElementsAre(0, 255, 0, 0, 0)) << "not on the far edge";
}

TEST(CellPaint, MakesImages) {
    CellBlend_t blend;
    for (TileGridBlendSample_t& sample : blend.samples) sample.flow = {128, 64, 0};
    for (const Color& texel : MakeFlowTexels(blend)) EXPECT_EQ(texel, Color(128, 64, 0, 255));
    blend.samples[0].fogOpacity = 0;
    // Sample 0 alone has changed: texel 0 shows it, while texel 2 stays white.
    EXPECT_EQ(MakeFogOpacityTexels(blend)[0], Color(255, 111, 255, 255));
    EXPECT_EQ(MakeFogOpacityTexels(blend)[2], Color(255, 255, 255, 255));
}

TEST(CellPaint, PaintsTheCornersOfMeshes) {
    CellBlend_t blend;
    // A height of 138 lifts the corner at the sample by 10, from 5 to 15. The corner at 16 gets
    // half of that, and the one in the middle of the cell nothing.
    blend.samples[0] = {
        .opacity = {255, 0, 51}, .color = {0, 255, 255}, .flags = BLEND_OPACITY_R | BLEND_COLOR, .height = 138};
    const CellCorners_t cell{{0, 0, 0}, {256, 0, 0}, {0, 256, 0}};
    const auto paint = [&](bool transitions, bool reversed) {
        PaintedCorners_t corners{.positions = {{0, 0, 5}, {16, 0, 5}, {128, 128, 5}}};
        corners.tints.assign(3, {1, 1, 1, 1});
        corners.blendParams.assign(3, {0, 0.5f, 0, 0.25f});
        corners.blendParams1.assign(3, {0, 0, 0, 0});
        PaintCorners(corners, g_MatrixIdentity, cell, blend, {}, transitions, reversed);
        return corners;
    };
    const PaintedCorners_t corners = paint(false, false);
    EXPECT_EQ(corners.positions[0].z, 15);
    EXPECT_EQ(corners.positions[1].z, 10);
    EXPECT_EQ(corners.positions[2].z, 5);
    EXPECT_EQ(corners.blendParams[0], Vector4D(1, 0.5f, 0, 0.25f));
    EXPECT_EQ(corners.blendParams[2], Vector4D(0, 0.5f, 0, 0.25f));
    EXPECT_EQ(corners.tints[0], Vector4D(0, 1, 1, 1));
    // Reversed, the same paint goes to the third parameter.
    EXPECT_EQ(paint(false, true).blendParams[0].z, 1);
    EXPECT_EQ(paint(true, false).blendParams[0], Vector4D(0, 0.5f, 0.0f, 0.25f)) << "without a transition";
}

TEST(CellPaint, ASampleBelongsToAllCellsAroundIt) {
    TileGridLayer_t layer;
    layer.Clear(2, 2);
    const int width = layer.GetBlendWidth();
    // With 2 by 2 cells a row has 17 samples, so this one is the centre, where all cells meet. The
    // next one to the right lies between cells 1 and 3.
    EXPECT_THAT(GetCellsOfBlendSamples(layer, std::array{8 * width + 8}), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(GetCellsOfBlendSamples(layer, std::array{8 * width + 9}), ElementsAre(1, 3));
    // The last index is one past the end and has to be ignored.
    EXPECT_THAT(GetCellsOfBlendSamples(layer, std::array{0, 1, width * width}), ElementsAre(0));
    layer.blend[size_t(8 * width + 9)].path = 7;
    EXPECT_EQ(GetCellBlend(layer, 3).samples[1].path, 7);
    // The same sample is in the first row of cell 3 and in the last row of cell 1, with 9 samples
    // to a row.
    EXPECT_EQ(GetCellBlend(layer, 1).samples[8 * 9 + 1].path, 7);
}

} // namespace
