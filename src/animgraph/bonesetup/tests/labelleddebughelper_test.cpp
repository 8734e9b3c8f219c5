/*
 * Checks what the debug helper draws by putting a recording scene where the engine's would be.
 * Each test builds a SceneSystem, or a Host that contains one, which makes itself the global the
 * drawing goes through, then draws and compares what Scene noted down. These objects must exist
 * before the first drawing call, and one of a kind must be gone before the next is made, since
 * their destructors clear the global.
 */
#include "animgraph/debug/labelleddebughelper.h"
#include "animgraph/debug/visualization.h"
#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "iface/sharedobjects.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {
// Line ends pile up, two entries a line, while boxes, spheres, texts and arrows keep just the
// latest, so a test checks those before it draws the next.
struct Scene final : IDebugVisualizer {
    void Line(const Vector& from, const Vector& to, Color, double) override {
        lines.push_back(from), lines.push_back(to);
    }
    void Box(const Vector& center, const Vector&, const Vector& maxs, const Quaternion&, Color, double) override {
        boxCenter = center, boxHalf = maxs;
    }
    void Sphere(const Vector&, float radius, Color, double) override { sphereRadius = radius; }
    void Text(const Vector& position, const char* text, Color, double) override { label = text, labelAt = position; }
    void Axis(const matrix3x4_t&, float, double) override {}
    void Arrow(const Vector&, const Vector&, const Vector&, float size, Color, double) override { arrowSize = size; }

    std::vector<Vector> lines;
    Vector boxCenter, boxHalf, labelAt;
    float sphereRadius = 0, arrowSize = 0;
    std::string label;
};

struct SceneSystem final : ISceneSystem { // is the host's while it lives
    SceneSystem() { g_pSceneSystem = this; }
    ~SceneSystem() { g_pSceneSystem = nullptr; }
    const ResourceBinding_t* GetLightCookieTexture(int32_t) override { return nullptr; }
    IDebugVisualizer* GetDebugVisualizer() override { return &scene; }
    Scene scene;
};
} // namespace

TEST(LabelledDebugHelper, ShapesAreSeenThroughTheTransformWithTheirLabels) {
    SceneSystem system;
    Scene& scene = system.scene;
    CLabelledDebugHelper helper;
    helper.PopTransform(); // there is none
    helper.DrawLine({}, {1, 0, 0}, {}, "");
    EXPECT_EQ(scene.label, "");
    helper.PushTransform({{5, 0, 0}, 2, {}});
    // The percent sign shows that a label is passed on as plain text and not read as a format.
    helper.DrawLine({}, {1, 0, 0}, {}, "100%s");
    // The first two points date from before the push. Then x = 1 becomes 5 + 2 * 1 = 7, and the
    // label sits at that end.
    EXPECT_EQ(scene.lines, (std::vector<Vector>{{}, {1, 0, 0}, {5, 0, 0}, {7, 0, 0}}));
    EXPECT_EQ(scene.label, "100%s");
    EXPECT_EQ(scene.labelAt, Vector(7, 0, 0));
    helper.DrawBox({0, 1, 0}, {}, {2, 4, 6}, {}, "");
    EXPECT_EQ(scene.boxCenter, Vector(5, 2, 0));
    EXPECT_EQ(scene.boxHalf, Vector(2, 4, 6));
    helper.PopTransform();
    helper.DrawSphere({}, 3, {}, "ball");
    EXPECT_EQ(scene.sphereRadius, 3);
    EXPECT_EQ(scene.labelAt, Vector(0, 0, 3));

    scene.lines.clear();
    helper.DrawArc({}, {2, 0, 0}, {0, 0, 1}, std::numbers::pi_v<float> / 2, 10, {}, "pie");
    EXPECT_EQ(scene.lines.size(), 2 * 22u) << "twenty pieces and two edges";
    // The last point is x turned a quarter about z, at radius 10: the length 2 of the start
    // direction doesn't count.
    EXPECT_LT((scene.lines.back() - Vector(0, 10, 0)).Length(), 0.001f);
    EXPECT_EQ(scene.arrowSize, 1);
    // Halfway between the arc's ends, (10, 0, 0) and (0, 10, 0).
    EXPECT_LT((scene.labelAt - Vector(5, 5, 0)).Length(), 0.001f);
}

TEST(LabelledDebugHelper, ShowsWhatGraphsDrawInTheHostsScene) {
    SceneSystem system;
    const CSmartPtr<CAnimationGraphVisualizationManager> graph(new CAnimationGraphVisualizationManager);
    graph->PushTransform({{0, 0, 10}, 1, {}});
    graph->DrawLine({1, 0, 0}, {2, 0, 0}, {255, 0, 0, 255}, "leg");
    graph->PopTransform();
    graph->AddText({3, 0, 0}, {255, 0, 0, 255}, "goal");
    ASSERT_EQ(system.scene.lines.size(), 2u);
    EXPECT_EQ(system.scene.lines[0], Vector(1, 0, 10));
    EXPECT_EQ(system.scene.labelAt, Vector(3, 0, 0));
}

TEST(LabelledDebugHelper, IsSharedByAllModulesOfAHost) {
    struct Host final : ISharedObjects {
        Host() { g_pSharedObjects = this; }
        ~Host() { g_pSharedObjects = nullptr; }
        void* FindSharedObject(uint32_t key) override { return key == DEBUG_RENDERER ? object : nullptr; }
        void RegisterSharedObject(uint32_t, void* added) override { object = added; }
        void WithdrawSharedObject(uint32_t) override { object = nullptr; }
        // As a member it is built before the body of Host's constructor and destroyed after that
        // of its destructor, so the scene outlasts the registry.
        SceneSystem system;
        void* object = nullptr;
    };
    const auto draw = [] { GetSharedDebugRenderer()->DrawLine({}, {1, 0, 0}, {}, ""); };
    // The second round shows that the renderer registers anew and draws into the new host's scene.
    for (int host = 0; host < 2; ++host) { // one after the other
        Host current;
        draw();
        EXPECT_EQ(current.system.scene.lines.size(), 2u);
        EXPECT_EQ(current.object, GetSharedDebugRenderer());
        WithdrawSharedDebugRenderer();
        EXPECT_FALSE(current.object);
    }
    Host host;
    CLabelledDebugHelper others;
    // A void pointer forgets its type, so it must be made from the interface that the finder
    // expects.
    host.object = static_cast<IAnimationDebugRenderer*>(&others);
    EXPECT_EQ(GetSharedDebugRenderer(), &others);
    WithdrawSharedDebugRenderer();
    EXPECT_TRUE(host.object) << "it isn't ours";
}
