/*
 * Checks pictures pixel by pixel against geometry worked out by hand. A test fills the world
 * through a tool context or with objects of its own, paints it from a camera 100 units in front of
 * the origin and looks at chosen pixels or counts them. Contexts end with their block, before
 * anything is painted. What was drawn stays in the fixture's binding until that is cleared, so a
 * second context adds to the first.
 */
#include "standin_render/painter/painter.h"

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mathlib/tiledeform.h"
#include "standin/testworkspace.h"
#include "standin_render/materials.h"
#include "standin_render/renderer.h"
#include "toolrender/meshcontainer.h"
#include "toolrender/rendercontext.h"

#include <gtest/gtest.h>

namespace {

// Members are made from top to bottom, and the order matters: the renderer sets g_pSceneSystem,
// through which world is created. They go in reverse, so the renderer outlives the painter and the
// binding.
struct Painter : testing::Test {
    const TestWorkspace workspace{
        {"content/village/materials/glass.kmat", R"("Layer0" { "Color" "[0 1 0 0.5]" "Translucent" "1" })"}};
    StandInRenderer renderer;
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    CRenderableBinding binding;
    std::string error;
    std::unique_ptr<ScenePainter> painter = ScenePainter::Create(&error);
    // At 90 degrees half the picture, 32 pixels, spans 100 units at the origin. y grows to the
    // left and z upwards, so (0, 50, 50) lands at 32 - 16 = 16 in both directions.
    const ToolView_t view = ToolView_t::Perspective({-100, 0, 0}, {}, 90, 64, 64); // 0.32 pixels a unit at the origin

    // A failed assertion here keeps the test's body from running, which would otherwise use a null
    // painter.
    void SetUp() override { ASSERT_TRUE(painter) << error; }
    Picture_t Paint() { return painter->Paint(view, std::array{world}, {0, 0, 0, 255}); }
};

constexpr Color kBlack{0, 0, 0, 255}, kRed{255, 0, 0, 255}, kGreen{0, 255, 0, 255};

TEST_F(Painter, NearThingsHideFarOnesUnlessTheseAreOnTop) {
    {
        CToolRenderContext context({.world = world, .binding = &binding, .view = &view});
        // Covers columns and rows 16 to 48.
        context.DrawQuad({{0, -50, -50}, {0, 50, -50}, {0, 50, 50}, {0, -50, 50}}, kRed);
        // At 150 units from the camera a unit is only 0.21 pixels, so this one reaches from about
        // 28 to 36 and lies wholly behind the red one.
        context.DrawQuad({{50, -20, -20}, {50, 20, -20}, {50, 20, 20}, {50, -20, 20}}, kGreen); // behind
        // Lies in the plane of the red square and must be seen all the same. Its middle is at
        // column 32 - 0.32 * 40 = 19.2.
        context.DrawHandle({.size = 3, .color = kGreen, .position = {0, 40, 0}});
    }
    Picture_t picture = Paint();
    EXPECT_EQ(picture.At(32, 32), kRed);
    EXPECT_EQ(picture.At(4, 32), kBlack);
    for (int x : {17, 21}) EXPECT_EQ(picture.At(x, 32), kGreen) << "left of the middle, where y is greater";
    // The handle would be here, around 44.8, if the picture were mirrored.
    EXPECT_EQ(picture.At(44, 32), kRed);

    {
        // The binding is not cleared, so the red square is still there for the green one to shine
        // through.
        CToolRenderContext context({.world = world, .binding = &binding, .view = &view});
        ToolModeScope mode(context, TOOLMODE_SHADED_ON_TOP);
        context.DrawQuad({{50, -20, -20}, {50, 20, -20}, {50, 20, 20}, {50, -20, 20}}, kGreen);
    }
    picture = Paint();
    EXPECT_EQ(picture.At(32, 32), kGreen);
    // Beyond the green square, which ends near column 36.
    EXPECT_EQ(picture.At(40, 32), kRed);
}

TEST_F(Painter, WiresAndTextsLeaveWhatIsBehindThem) {
    const auto countGreen = [&](auto&& draw) {
        // Otherwise the green pixels of the previous call would be counted again.
        binding.Clear();
        {
            CToolRenderContext context({.world = world, .binding = &binding, .view = &view});
            draw(context);
        }
        return std::ranges::count(Paint().pixels, kGreen);
    };
    const auto drawSquare = [](int mode) {
        return [mode](CToolRenderContext& context) {
            const ToolModeScope scope(context, mode);
            context.DrawQuad({{0, -50, -50}, {0, 50, -50}, {0, 50, 50}, {0, -50, 50}}, kGreen);
        };
    };
    // 100 units at 0.32 pixels are 32 pixels a side, and no pixel on the border may be lost or
    // added.
    EXPECT_EQ(countGreen(drawSquare(TOOLMODE_FILL)), 32 * 32);
    const auto edges = countGreen(drawSquare(TOOLMODE_WIRE));
    // Four sides of about 32 pixels, a little less for shared corners. The diagonal makes it five
    // lines, about 160 pixels, below the limit of 204.
    EXPECT_GT(edges, 4 * 30);
    EXPECT_LT(edges, 6 * 34) << "with one between its triangles";

    const auto countText = [&](const char* text, const Vector& place) {
        return countGreen([&](CToolRenderContext& context) { context.DrawText(text, place, {2, 0}, kGreen); });
    };
    EXPECT_GT(countText("Door", {}), 30);
    // The two bytes are one character in UTF-8, so one question mark is expected and not two.
    EXPECT_EQ(countText("\xc3\xbc", {}), countText("?", {})) << "the font has no umlauts";
    EXPECT_EQ(countText("Door", {-200, 0, 0}), 0) << "behind the camera";
}

int s_Things[16];
// Turns the handle of a hit back into an address, which serves only as an identity. Handles must
// be below 16.
void* FindThing(uint64_t handle) { return &s_Things[handle]; }

TEST_F(Painter, WhatOneClicksIsWhatOneSees) {
    {
        CToolRenderContext context({.world = world, .binding = &binding, .view = &view});
        for (uint64_t i = 0; i < std::size(s_Things); ++i) {
            ToolObjectScope object(context, {.handle = i, .find = FindThing});
            // Scatters the boxes so that many overlap, the same way in each run: box 3 has its
            // centre at (21, -21, 33). They all stay in front of the camera.
            const Vector center(float(i * 37 % 90), float(i * 53 % 120) - 60, float(i * 71 % 120) - 60),
                half(9, 17, 13);
            // Red tells which box a pixel shows, from 1 to 16, so that 0 is left for the
            // background.
            context.SetColor({uint8_t(i + 1), 200, 0, 255});
            context.DrawSolidBox(center - half, center + half);
        }
    }
    const Picture_t picture = Paint();
    int compared = 0;
    // The outermost pixels are left out, as the comparison below needs all eight neighbours.
    for (int y = 1; y < 63; ++y)
        for (int x = 1; x < 63; ++x) {
            const Color seen = picture.At(x, y);
            bool isAtEdge = false;
            // Goes through the 3 by 3 pixels around this one: i = 5 is the one to the right. At
            // the border between two boxes, rounding may let the ray and the picture choose
            // differently, so such pixels are skipped.
            for (int i = 0; i < 9; ++i) isAtEdge |= picture.At(x + i % 3 - 1, y + i / 3 - 1) != seen;
            if (isAtEdge) continue;
            Vector start, delta;
            // Goes through the middle of the pixel, where its colour is taken, too. The boxes end
            // less than 200 units in front of the camera, well within the ray.
            view.GetRay({float(x) + 0.5f, float(y) + 0.5f}, 1000, &start, &delta);
            CHitTestQuery query(Ray_t{.start = {start}, .delta = {delta}, .startOffset = {}, .extents = {}});
            binding.HitTest(query);
            // The smallest fraction is the nearest hit; without hits this is the end, which must
            // go with a black pixel.
            const auto hit = std::ranges::min_element(query.GetResults(), {}, &HitTestResult_t::fraction);
            const void* expected = seen == kBlack ? nullptr : &s_Things[seen.r - 1];
            EXPECT_EQ(hit == query.GetResults().end() ? nullptr : hit->owner, expected) << x << ", " << y;
            compared += expected != nullptr;
        }
    // Without this the test would also pass if nothing were drawn and nothing hit.
    EXPECT_GT(compared, 300);
}

TEST_F(Painter, MeshesStandWhereTheirTransformSays) {
    const ToolVertex_t corners[] = {{.position = {0, -10, -10}}, {.position = {0, 10, -10}}, {.position = {0, 0, 10}}};
    const int32_t order[] = {0, 2, 1}; // one sees only fronts
    auto object = std::make_shared<CSceneObject>();
    // Column 3 is the translation. The triangle's middle moves to column 32 - 0.32 * 30 = 22.4, so
    // the middle of the picture must be empty.
    object->transform.SetColumn(3, {0, 30, 0});
    object->tint = kRed;
    object->draws.push_back(
        {.layout = GetColoredVertexLayout(),
         .vertices = g_pRenderDevice->CreateBuffer({.count = 3, .stride = sizeof(ToolVertex_t), .name = "corners"},
                                                   std::as_bytes(std::span(corners))),
         .indices = g_pRenderDevice->CreateBuffer(
             {.kind = RenderBufferKind::Indices, .count = 3, .stride = 4, .name = "order"},
             std::as_bytes(std::span(order))),
         .count = 3,
         .material = {}});
    g_pSceneSystem->AddObject(std::move(object), world);
    const Color unlit = Paint().At(22, 33);
    EXPECT_EQ(Paint().At(32, 32), kBlack);
    EXPECT_GT(unlit.r, 100);
    EXPECT_EQ(unlit.g, 0);

    auto lamp = std::make_shared<CLightSceneObject>();
    lamp->color = {100, 100, 100};
    lamp->attenuation = {0, 0, 1};
    lamp->transform.SetColumn(3, {-5, 30, 0});
    // The world takes over the lamp and keeps it alive, so the plain pointer stays good for
    // changing it below.
    CLightSceneObject* const light = lamp.get();
    g_pSceneSystem->AddObject(std::move(lamp), world);
    EXPECT_GT(Paint().At(22, 33).r, unlit.r);
    // The triangle is 5 units away and gets nothing from the lamp now. The lamp still counts,
    // though, so the shader uses the dimmer shade * 0.6.
    light->range = 2;
    EXPECT_LT(Paint().At(22, 33).r, unlit.r) << "lamps are seen in a darker surrounding";
}

TEST_F(Painter, OneSeesThroughGlass) {
    const StandInMaterials materials;
    const ToolVertex_t corners[] = {{.position = {0, -50, -50}}, {.position = {0, 0, 50}}, {.position = {0, 50, -50}}};
    const RenderBufferPtr vertices = g_pRenderDevice->CreateBuffer(
        {.count = 3, .stride = sizeof(ToolVertex_t), .name = "corners"}, std::as_bytes(std::span(corners)));
    const auto add = [&](float x, const char* material, const Color& tint) { // the nearest comes first
        auto object = std::make_shared<CSceneObject>();
        object->transform.SetColumn(3, {x, 0, 0});
        object->localBounds = {{0, -50, -50}, {0, 50, 50}};
        object->tint = tint;
        object->draws = {{.layout = GetColoredVertexLayout(),
                          .vertices = vertices,
                          .count = 3,
                          .material = g_pResourceSystem->GetResourceBinding(material)}};
        g_pSceneSystem->AddObject(std::move(object), world);
    };
    // The glass stands 40 units nearer and is added first. Blended in that order, it would mix
    // with the black background instead of the red behind it, so the painter must draw it last.
    add(-20, "materials/glass.kmat", {255, 255, 255, 255});
    add(20, "materials/none.kmat", kRed);
    const Color seen = Paint().At(32, 32);
    EXPECT_GT(seen.r, 50);
    EXPECT_GT(seen.g, 50);
    EXPECT_EQ(seen.b, 0);
}

TEST_F(Painter, MeshesAreBentToTiles) {
    // The half of a 20 by 20 tile below its diagonal, in the plane x = 0.
    const ToolVertex_t corners[] = {{.position = {0, -10, -10}, .normal = {-1, 0, 0}},
                                    {.position = {0, 10, -10}, .normal = {-1, 0, 0}},
                                    {.position = {0, 10, 10}, .normal = {-1, 0, 0}}};
    TileDeformation_t bend;
    bend.frame.size = {20, 20};
    // Takes the world's y to the tile's x, z to its y and x to its height.
    const matrix3x4_t yzAsXY = {{{0, 1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 0}}};
    // Bottom left, bottom right, top right, top left, as the shader numbers them. The two on the
    // right move out to 80, so the vertex (0, 10, 10) ends up at (0, 80, 80).
    const Vector places[] = {{-10, -10, 0}, {80, -10, 0}, {80, 80, 0}, {-10, 10, 0}};
    for (int i = 0; i < 4; ++i) bend.frame.corners[i].origin = places[i];
    bend.intoTile = yzAsXY;
    ASSERT_TRUE(MatrixInverseGeneral(yzAsXY, bend.back));
    {
        CToolRenderContext context({.world = world, .binding = &binding, .view = &view});
        context.SetColor(kRed);
        auto* mesh = CMeshSceneObjectContainer::Draw(
            context,
            {.draw = {.layout = GetColoredVertexLayout(),
                      .vertices =
                          g_pRenderDevice->CreateBuffer({.count = 3, .stride = sizeof(ToolVertex_t), .name = "corners"},
                                                        std::as_bytes(std::span(corners))),
                      .count = 3,
                      .material = {}},
             .bounds = {{0, -10, -10}, {0, 10, 10}}});
        ASSERT_TRUE(mesh);
        mesh->SetControlFrames(bend);
    }
    const Picture_t picture = Paint();
    // This pixel looks at about y = 67, z = 36. Unbent, the triangle would end near column 29.
    EXPECT_GT(picture.At(10, 20).r, 100) << "between (80, -10) and (80, 80)";
    // Here y is about 1.6 and z about 4.7, just above the diagonal from (-10, -10) to (80, 80).
    EXPECT_EQ(picture.At(31, 30), kBlack);
}

} // namespace
