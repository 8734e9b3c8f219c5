/*
 * Tests what a render context leaves in a scene world: how many primitives each shape has, which
 * way solids face, when draws share one scene object, and who owns what a ray hits. Each context
 * draws into the fixture's binding, and the tests then look at the vertex lists in the world or
 * send rays through the binding. The last tests need no context and check the layer tokens and the
 * conversion between pixels and rays.
 */
#include "toolrender/rendercontext.h"

#include "iface/globals.h"
#include "standin_render/renderer.h"
#include "toolrender/vertexlist.h"

#include <gtest/gtest.h>

namespace {

constexpr Color kRed{255, 0, 0, 255};

struct ToolRenderContext : testing::Test {
    StandInRenderer renderer;
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    CRenderableBinding binding;

    CToolRenderContext::Target_t Target() { return {.world = world, .binding = &binding}; }
    std::vector<const CVertexListSceneObject*> GetBatches(RenderPrimitive_t primitive) const {
        std::vector<const CVertexListSceneObject*> batches;
        for (const CSceneObject* object : world->GetObjects())
            if (const auto* batch = dynamic_cast<const CVertexListSceneObject*>(object);
                batch && batch->GetParams().primitive == primitive)
                batches.push_back(batch);
        return batches;
    }
    // Twenty vertices of lines count as ten.
    size_t Count(RenderPrimitive_t primitive) const { // of the primitives
        size_t count = 0;
        for (const auto* batch : GetBatches(primitive)) count += batch->GetVertices().size();
        return count / GetVerticesPerPrimitive(primitive);
    }
    // Whatever a test has drawn must go with the binding; an object that stays fails the test.
    void TearDown() override {
        binding.Clear();
        EXPECT_TRUE(world->GetObjects().empty());
    }
};

TEST_F(ToolRenderContext, ShapesHaveTheirPrimitives) {
    const Vector mins(-1, -1, -1), maxs(1, 1, 1), path[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}};
    const ToolView_t view = ToolView_t::Perspective({-100, 0, 0}, {}, 60, 640, 480);
    using Context = CToolRenderContext;
    // Expected counts follow from the shapes. A box has 12 edges and 6 faces of two triangles,
    // twice that if two-sided. A cone of 3 sides has 3 triangles and one for its base. The tube
    // has 2 sections of 6 sides with two triangles each, 24 in all. Shapes with too few points or
    // sides, or without height, must draw nothing.
    const struct {
        const char* name;
        std::function<void(Context&)> draw;
        size_t lines, triangles;
    } kCases[] = {
        {"box", [&](Context& c) { c.DrawWireBox(mins, maxs); }, 12, 0},
        {"solid box", [&](Context& c) { c.DrawSolidBox(mins, maxs); }, 0, 12},
        {"solid box, two-sided", [&](Context& c) { c.DrawSolidBox(mins, maxs, true); }, 0, 24},
        {"one point", [&](Context& c) { c.DrawPolyLine(std::span(path, 1), true); }, 0, 0},
        {"open", [&](Context& c) { c.DrawPolyLine(path); }, 2, 0},
        {"closed", [&](Context& c) { c.DrawPolyLine(path, true); }, 3, 0},
        {"no vertices", [](Context& c) { c.DrawVertexBatch({}); }, 0, 0},
        {"disc without segments", [](Context& c) { c.DrawDisc({.segments = 0}, kRed); }, 0, 1},
        {"outlined disc", [](Context& c) { c.DrawDisc({.segments = 8, .isOutline = true}, kRed); }, 10, 0},
        {"cone",
         [](Context& c) {
             c.DrawSolidCone({}, {0, 0, 5}, 1, 3, kRed, kRed);
         },
         0,
         4},
        {"cone of two sides",
         [](Context& c) {
             c.DrawSolidCone({}, {0, 0, 5}, 1, 2, kRed, kRed);
         },
         0,
         0},
        {"flat cone", [](Context& c) { c.DrawSolidCone({}, {}, 1, 8, kRed, kRed); }, 0, 0},
        {"sphere", [](Context& c) { c.DrawSolidSphere({}, 1, 9, 5, kRed); }, 0, 64},
        {"sphere of one ring", [](Context& c) { c.DrawSolidSphere({}, 1, 8, 1, kRed); }, 0, 0},
        {"wire sphere", [](Context& c) { c.DrawWireSphere({}, 1, 8, 5); }, 64, 0},
        {"tube", [&](Context& c) { c.DrawSolidTube(path, 1, 2, 6); }, 0, 24},
        {"tube of one point", [&](Context& c) { c.DrawSolidTube(std::span(path, 1), 1, 2, 6); }, 0, 0},
        {"thick line",
         [&](Context& c) {
             c.DrawThickLine({}, {0, 10, 0}, 2, false, kRed);
         },
         0,
         26},
        {"thick line without width",
         [&](Context& c) {
             c.DrawThickLine({}, {0, 10, 0}, 0, true, kRed);
         },
         0,
         2},
        {"thick line behind the viewer",
         [&](Context& c) {
             c.DrawThickLine({-200, 0, 0}, {-200, 1, 0}, 2, true, kRed);
         },
         0,
         0},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.name);
        auto target = Target();
        // The thick lines need a view. It stands at x = -100, so the line at x = -200 lies behind
        // it.
        target.view = &view;
        {
            CToolRenderContext context(target);
            test.draw(context);
        }
        EXPECT_EQ(Count(RENDER_LINES), test.lines);
        EXPECT_EQ(Count(RENDER_TRIANGLES), test.triangles);
        // A shape with hardly any extent must not yield positions that aren't numbers.
        for (const auto* batch : GetBatches(RENDER_TRIANGLES))
            for (const ToolVertex_t& vertex : batch->GetVertices()) EXPECT_TRUE(vertex.position.IsValid());
        // Otherwise the next case would count these primitives, too.
        binding.Clear();
    }
}

TEST_F(ToolRenderContext, SolidsFaceOutwards) {
    {
        CToolRenderContext context(Target());
        context.DrawSolidBox({-1, -1, -1}, {1, 1, 1});
        context.DrawSolidSphere({}, 1, 9, 5, kRed);
        context.DrawSolidTube(std::array{Vector(0, 0, -1), Vector(0, 0, 1)}, 1, 1, 6);
    }
    for (const auto* batch : GetBatches(RENDER_TRIANGLES)) {
        const auto& vertices = batch->GetVertices();
        for (size_t i = 0; i < vertices.size(); i += 3) {
            const Vector a = vertices[i].position, b = vertices[i + 1].position, c = vertices[i + 2].position;
            // All three solids are convex and surround the origin, so an outward normal points the
            // same way as the sum of the corners. For the box's side at x = 1 both have a positive
            // x. The small tolerance allows for rounding and for triangles without area.
            EXPECT_GE(DotProduct(CrossProduct(b - a, c - a), a + b + c), -1e-5f) << "triangle " << i / 3;
        }
    }
}

TEST_F(ToolRenderContext, StacksRefuseWhatIsTooMuch) {
    CToolRenderContext context(Target());
    EXPECT_TRUE(context.PushRenderMode(TOOLMODE_WIRE));
    // TOOLMODE_KEEP takes up a level as well but leaves the mode as it was.
    EXPECT_TRUE(context.PushRenderMode(TOOLMODE_KEEP));
    EXPECT_EQ(context.GetRenderMode(), TOOLMODE_WIRE);
    matrix3x4_t moved;
    moved.SetColumn(3, {1, 0, 0});
    // The mode that is there from the start counts as one level. With the two pushes above that
    // makes three, so the loop starts at 3, while the one for transforms starts at 1.
    for (int i = 3; i < CToolRenderContext::MAX_DEPTH; ++i) EXPECT_TRUE(context.PushRenderMode(TOOLMODE_SHADED));
    for (int i = 1; i < CToolRenderContext::MAX_DEPTH; ++i) EXPECT_TRUE(context.PushConcatenatedTransform(moved));
    // Both stacks are full now. A refused push must leave the top as it is: the transform still
    // holds the seven steps of 1 along x.
    EXPECT_FALSE(context.PushRenderMode(TOOLMODE_WIRE));
    EXPECT_FALSE(context.PushTransform(moved));
    EXPECT_EQ(context.GetRenderMode(), TOOLMODE_SHADED);
    EXPECT_EQ(context.GetTransform().Position(), Vector(7, 0, 0));
    // More pops than there were pushes; the first entry of each stack has to remain.
    for (int i = 0; i < 20; ++i) context.PopRenderMode(), context.PopTransform(), context.EndObject();
    EXPECT_EQ(context.GetRenderMode(), TOOLMODE_FILL);
    EXPECT_EQ(context.GetTransform(), g_MatrixIdentity);
}

TEST_F(ToolRenderContext, OneStateIsOneObject) {
    {
        CToolRenderContext context(Target());
        for (int i = 0; i < 10; ++i) context.DrawLine({}, {float(i), 0, 0});
        context.DrawSolidBox({}, {1, 1, 1});
        context.SetDepthBias(2);
        context.DrawLine({}, {1, 0, 0});
        // Setting the same value again must not begin a new object, so the two lines with this
        // bias share one, with 4 vertices.
        context.SetDepthBias(2);
        context.DrawLine({}, {2, 0, 0});
        // Another mode means another object. That makes three for the lines: the ten plain ones,
        // the two with a bias, and this one.
        ToolModeScope mode(context, TOOLMODE_WIRE_ON_TOP);
        context.DrawLine({}, {3, 0, 0});
    }
    const auto lines = GetBatches(RENDER_LINES);
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0]->GetVertices().size(), 20u);
    EXPECT_EQ(lines[1]->GetVertices().size(), 4u);
    EXPECT_EQ(lines[1]->attributes->Find<Vector4D>(RenderAttribute::DEPTH_BIAS)->x, 2);
    EXPECT_EQ(lines[2]->layer, GetToolLayerToken(TOOLLAYER_OPAQUE_ON_TOP));
    EXPECT_EQ(lines[2]->attributes->GetInt(RenderAttribute::NO_DEPTH_TEST), 1);
}

// Two things that can be hit, and the second may go.
int s_Things[2];
bool s_bSecondIsGone;
// Called when something is hit, not when it is drawn. Null says that the owner has gone, though
// its triangles are still there.
void* FindThing(uint64_t handle) { return handle == 1 && s_bSecondIsGone ? nullptr : &s_Things[handle]; }

TEST_F(ToolRenderContext, RaysHitWhoWasDrawnAndIsStillThere) {
    {
        CToolRenderContext context(Target());
        // Drawn outside any object scope, so a ray through it must report nothing for it.
        context.DrawSolidBox({0, -1, -1}, {1, 1, 1}); // nobody's
        // Moves the boxes below by 10 along x; they end up at 10 to 11 and 20 to 21.
        ToolTransformScope transform(context, [] {
            matrix3x4_t moved;
            moved.SetColumn(3, {10, 0, 0});
            return moved;
        }());
        for (uint64_t i = 0; i < 2; ++i) {
            ToolObjectScope object(context, {.handle = i, .find = FindThing, .part = 7 + i});
            // The outer object counts: the results name its owner and part, not handle 5.
            ToolObjectScope inner(context, {.handle = 5});
            context.DrawSolidBox({10 * float(i), -1, -1}, {10 * float(i) + 1, 1, 1});
        }
    }
    const auto hit = [&](const Vector& start, const Vector& delta) {
        CHitTestQuery query(Ray_t{.start = {start}, .delta = {delta}, .startOffset = {}, .extents = {}});
        binding.HitTest(query);
        // A ray may meet one box several times, and in no order that matters here. A set leaves
        // each owner and part once.
        std::set<std::pair<void*, uint64_t>> owners;
        for (const HitTestResult_t& result : query.GetResults()) owners.emplace(result.owner, result.part);
        return owners;
    };
    using Owners = std::set<std::pair<void*, uint64_t>>;
    s_bSecondIsGone = false;
    EXPECT_EQ(hit({-10, 0.1f, 0.2f}, {100, 0, 0}), (Owners{{&s_Things[0], 7}, {&s_Things[1], 8}}));
    // This ray ends at x = 15, between the two boxes. The longer one above goes on to 90 and meets
    // both, and the one below passes at y = 5, beside them.
    EXPECT_EQ(hit({-10, 0.1f, 0.2f}, {25, 0, 0}), (Owners{{&s_Things[0], 7}}));
    EXPECT_EQ(hit({-10, 5, 0}, {100, 0, 0}), Owners{});
    s_bSecondIsGone = true;
    EXPECT_EQ(hit({-10, 0.1f, 0.2f}, {100, 0, 0}), (Owners{{&s_Things[0], 7}}));
}

TEST_F(ToolRenderContext, HandlesAreAsLargeAsTheyLook) {
    const ToolView_t view = ToolView_t::Perspective({-100, 20, 30}, {}, 60, 640, 480);
    auto target = Target();
    target.view = &view;
    {
        CToolRenderContext context(target);
        ToolObjectScope object(context, {.find = FindThing});
        context.DrawHandle({.size = 8, .position = {10, 10, 0}, .screenOffset = {50, 20}});
        // Must add nothing, which is why one point is expected below.
        context.DrawHandle({.shape = ToolHandleShape::None});
    }
    ASSERT_EQ(Count(RENDER_POINTS), 1u);
    Vector2D center, drawn;
    ASSERT_TRUE(view.Project({10, 10, 0}, &center));
    ASSERT_TRUE(view.Project(GetBatches(RENDER_POINTS)[0]->GetVertices()[0].position, &drawn));
    EXPECT_NEAR(drawn.x, center.x + 50, 0.1f);
    // An offset of 20 goes up, and pixel rows count downwards, so y gets smaller.
    EXPECT_NEAR(drawn.y, center.y - 20, 0.1f);
    // The handle reaches 8 pixels from its centre to each side. At 7.5 across and 3 up the
    // distance is about 8.08, which still has to hit: the area is a square, not a circle.
    for (const auto& [offset, isHit] : {std::pair(7.5f, true), {8.5f, false}}) {
        Vector start, delta;
        view.GetRay({drawn.x + offset, drawn.y - 3}, 1000, &start, &delta);
        CHitTestQuery query(Ray_t{.start = {start}, .delta = {delta}, .startOffset = {}, .extents = {}});
        binding.HitTest(query);
        EXPECT_EQ(!query.GetResults().empty(), isHit) << offset;
    }
}

struct Recorder final : IRenderContext {
    std::vector<size_t> batches; // their triangles
    // Bytes divided by the stride give vertices, and three of those make a triangle.
    void Draw(const RenderBatch_t& batch) override { batches.push_back(batch.vertices.size() / batch.stride / 3); }
};

TEST_F(ToolRenderContext, RenderersGetLargeBatches) {
    const std::vector<ToolVertex_t> vertices(3000);
    // Each context makes an object of its own, even for equal states, so there are three objects
    // of 1000 triangles.
    for (float bias : {0.0f, 0.0f, 1.0f}) {
        CToolRenderContext context(Target());
        context.SetDepthBias(bias);
        context.DrawVertexBatch(vertices);
    }
    const auto objects = world->GetObjects();
    ASSERT_EQ(objects.size(), 3u);
    Recorder recorder;
    objects[0]->GetDesc()->RenderObjects(recorder, std::vector<const CSceneObject*>(objects.begin(), objects.end()));
    // The first two objects have the same bias and are drawn together: 2000 triangles are five
    // batches of 390 and one of 50. The third differs and starts anew, with 390, 390 and 220.
    EXPECT_EQ(recorder.batches, (std::vector<size_t>{390, 390, 390, 390, 390, 50, 390, 390, 220}));
}

// Goes there and back for each layer. A token that no layer has gives TOOLLAYER_NONE, and a number
// past the last layer gives the empty token.
TEST(ToolLayers, EachTokenHasItsLayer) {
    for (int layer = 0; layer < TOOLLAYER_COUNT; ++layer) EXPECT_EQ(FindToolLayer(GetToolLayerToken(layer)), layer);
    EXPECT_EQ(FindToolLayer(CUtlStringToken("unknown")), TOOLLAYER_NONE);
    EXPECT_EQ(GetToolLayerToken(TOOLLAYER_COUNT), CUtlStringToken());
}

TEST(ToolView, PixelsAndRaysAgree) {
    for (const ToolView_t& view : {ToolView_t::Perspective({-100, 20, 30}, {5, 0, 0}, 60, 640, 480),
                                   ToolView_t::Orthographic({5, 0, 0}, {0, 0, -1}, 0.5f, 640, 480)}) {
        const Vector point(8, -6, 4);
        Vector2D pixel;
        ASSERT_TRUE(view.Project(point, &pixel));
        Vector start, delta;
        // With a length of 1, delta is a unit vector, which the dot products below rely on.
        view.GetRay(pixel, 1, &start, &delta);
        // Rays start 4 units in front of a perspective camera, but in the plane of the origin in
        // 2D.
        EXPECT_NEAR(DotProduct(start - view.origin, view.forward), view.is2D ? 0 : 4, 0.01f)
            << "where one sees something";
        const Vector toPoint = point - start;
        // Takes away the part of the way that runs along the ray; what is left is the distance of
        // the point from it.
        EXPECT_NEAR((toPoint - delta * DotProduct(toPoint, delta)).Length(), 0, 0.01f);
        EXPECT_GT(DotProduct(toPoint, delta), 0);
        Vector2D moved;
        ASSERT_TRUE(view.Project(point + view.PixelOffsetToWorld(point, {3, 4}), &moved));
        EXPECT_NEAR(moved.x, pixel.x + 3, 0.01f);
        // As with handles, a positive y offset goes up, to a smaller pixel row.
        EXPECT_NEAR(moved.y, pixel.y - 4, 0.01f);
    }
}

} // namespace
