/*
 * Checks when a render world draws its objects again, where a ray finds them, and what happens as
 * views, objects and worlds come and go. The tests put TestObjects into the fixture's world with
 * Show, let UpdateRenderables draw them, and compare three things: how often Render ran, how many
 * scene objects the renderer holds, and which owners Hit returns. Drawing happens inside
 * UpdateRenderables, so changes made before it are counted after it. Later tests change the world
 * from callbacks, beside a second thread, or by destroying part of it early.
 */
#include "toolrender/renderworld.h"

#include "standin_render/renderer.h"
#include "toolrender/rendercontext.h"

#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <thread>

namespace {

// Draws a box at its place, once for each instance.
struct TestObject : IToolRenderCallbacks {
    explicit TestObject(uint32_t worlds = TOOLWORLDS_TOOLS, uint32_t flags = CToolRenderable::ENABLED)
        : renderable(worlds, flags) {}

    void GetRenderInstances(ToolRenderInstances& instances) override {
        for (const float x : instancesAt) {
            auto instance = std::make_unique<ToolRenderInstance_t>();
            instance->transform.SetColumn(3, {x, 0, 0});
            instances.push_back(std::move(instance));
        }
    }
    void Render(CToolRenderContext& context) override {
        ++renders;
        // The object's own address serves as the handle, and the finder casts it back, so a hit's
        // owner can be compared with the address of a TestObject.
        ToolObjectScope object(context, {reinterpret_cast<uint64_t>(this), [](uint64_t handle) {
                                             return reinterpret_cast<void*>(handle);
                                         }});
        context.DrawSolidBox(origin - Vector(1, 1, 1), origin + Vector(1, 1, 1));
        // Runs after the box is drawn but while the object scope is still open, so a callback that
        // changes the world does so in the middle of a drawing pass.
        if (onRender) onRender();
    }
    void UpdateFrame(float seconds) override {
        time += seconds;
        if (onFrame) onFrame();
    }

    Vector origin{};
    std::vector<float> instancesAt{0};
    int renders = 0;
    float time = 0;
    std::function<void()> onRender, onFrame;
    // Declared last and therefore destroyed first: the callbacks and the other state that Render
    // uses still exist while the renderable goes.
    CToolRenderable renderable;
};

struct ToolRenderWorld : testing::Test {
    // Outlives the world, as members are destroyed in reverse order. The world is optional so that
    // a test can destroy it early.
    StandInRenderer renderer;
    std::optional<CToolRenderWorld> world{"Test"};

    void Show(TestObject& object) {
        object.renderable.Register(&object, &*world);
        object.renderable.Invalidate();
    }
    std::vector<void*> Hit(float x, const CToolViewWorlds* view = nullptr) const { // whose upper side is there
        // The ray falls from z = 100 to z = -100, a little off the centre of a box at x. At (0.5,
        // 0.1) it misses both diagonals of the square top, so it doesn't run along the edge that
        // two triangles share.
        CHitTestQuery query(
            Ray_t{.start = {x + 0.5f, 0.1f, 100}, .delta = {0, 0, -200}, .startOffset = {}, .extents = {}});
        world->HitTest(query, view);
        std::vector<void*> owners;
        // A ray through a box hits its top at z = 1 and its underside at z = -1. Keeping the hits
        // above zero counts a box once.
        for (const HitTestResult_t& hit : query.GetResults())
            if (hit.position.z > 0) owners.push_back(hit.owner);
        return owners;
    }
};

} // namespace

TEST_F(ToolRenderWorld, OnlyWhatChangedIsDrawnAgain) {
    CToolViewWorlds view(*world, "View");
    // The world keeps the address of what is registered, so the objects must stay where they are
    // built.
    std::deque<TestObject> objects(10000);
    for (size_t i = 0; i < objects.size(); ++i) {
        objects[i].origin.x = float(i) * 10;
        Show(objects[i]);
    }
    const auto countRenders = [&] {
        int count = 0;
        // Reads and resets the counters, so each call tells of the draws since the last one.
        for (TestObject& object : objects) count += std::exchange(object.renders, 0);
        return count;
    };
    world->UpdateRenderables();
    EXPECT_EQ(countRenders(), 10000);
    EXPECT_EQ(renderer.GetObjects(SCENEWORLD_TOOLS).size(), 10000u);

    view.needsRedraw = false;
    world->UpdateRenderables();
    EXPECT_EQ(countRenders(), 0);
    EXPECT_FALSE(view.needsRedraw);

    objects[500].origin.x = -50;
    // Marking an object twice before an update must still cost one draw.
    objects[500].renderable.Invalidate();
    objects[500].renderable.Invalidate();
    EXPECT_TRUE(view.needsRedraw);
    world->UpdateRenderables();
    // Must come before countRenders, which sets this counter back to zero.
    EXPECT_EQ(objects[500].renders, 1);
    EXPECT_EQ(countRenders(), 1);
    EXPECT_EQ(renderer.GetObjects(SCENEWORLD_TOOLS).size(), 10000u);
    // The object went from x = 5000 to -50. Its neighbours at 4990 and 5010 are too far away for
    // the ray at 5000.5, so a hit there could only be its old box.
    EXPECT_EQ(Hit(-50), std::vector<void*>{&objects[500]});
    EXPECT_TRUE(Hit(5000).empty());
}

TEST_F(ToolRenderWorld, WhatLooksAtTheViewFollowsTheCamera) {
    struct Line final : TestObject {
        void Render(CToolRenderContext& context) override {
            ++renders;
            context.DrawThickLine({0, 0, 0}, {0, 0, 50}, 4, true, {255, 0, 0, 255});
        }
    } line;
    TestObject box;
    CToolViewWorlds view(*world, "Moving"), still(*world, "Still");
    for (TestObject* object : {static_cast<TestObject*>(&line), &box}) Show(*object);
    world->UpdateRenderables();
    view.camera = ToolView_t::Perspective({-200, 0, 0}, {}, 60, 640, 480);
    // The first update sees the moved camera and draws the line again for that view; the second
    // finds nothing changed. That makes 2 + 1 + 0 = 3 for the line, while the box stays at 2.
    world->UpdateRenderables();
    world->UpdateRenderables();
    EXPECT_EQ(line.renders, 3) << "once for each view, and once more for the one that moved";
    EXPECT_EQ(box.renders, 2);
    view.camera = ToolView_t::Orthographic({}, {0, 0, -1}, 10, 640, 480);
    world->UpdateRenderables();
    EXPECT_EQ(box.renders, 3) << "in a 2D view it may look different";
}

TEST_F(ToolRenderWorld, TransformsMoveWhatWasDrawnInEachInstance) {
    CToolViewWorlds view(*world, "View");
    TestObject object;
    object.instancesAt = {0, 100};
    Show(object);
    world->UpdateRenderables();
    matrix3x4_t moved;
    moved.SetColumn(3, {20, 0, 0});
    // The hits below are tested without another update, and the count stays at 2, one for each
    // instance: what was drawn is moved, not drawn anew. The transform adds to that of each
    // instance, so 0 becomes 20 and 100 becomes 120.
    object.renderable.SetTransform(moved);
    EXPECT_EQ(object.renders, 2);
    for (const auto& [x, isHit] : {std::pair(0, false), {20, true}, {100, false}, {120, true}})
        EXPECT_EQ(!Hit(float(x)).empty(), isHit) << x;
}

TEST_F(ToolRenderWorld, ObjectsAreInTheirWorldsOfEachView) {
    std::optional<CToolViewWorlds> first(std::in_place, *world, "First");
    // 0x60 sets two bits, so the highlight is drawn in two scene worlds, which is why it adds two
    // hits for a view.
    TestObject tool, particles(1 << SCENEWORLD_PARTICLES), highlight(0x60);
    for (TestObject* object : {&tool, &particles, &highlight}) Show(*object);
    world->UpdateRenderables();
    const auto count = [&](SceneWorldKind_t kind) { return renderer.GetObjects(kind).size(); };
    EXPECT_EQ(count(SCENEWORLD_TOOLS), 2u);
    EXPECT_EQ(count(SCENEWORLD_HIGHLIGHTS), 1u);
    EXPECT_EQ(count(SCENEWORLD_PARTICLES), 1u);

    CToolViewWorlds second(*world, "Second"); // gets what is there
    world->UpdateRenderables();
    EXPECT_EQ(count(SCENEWORLD_TOOLS), 4u);
    EXPECT_EQ(second.GetSceneWorlds().size(), 7u);
    // One view shows four boxes at this place: two among the tools, one highlight and one of the
    // particles. Over both views the particles' box is found once, hence 3 + 3 + 1 = 7 below.
    EXPECT_EQ(Hit(0, &second).size(), 4u);
    EXPECT_EQ(Hit(0).size(), 7u); // the particles once
    // Naming a view marks the object there and leaves it up to date in the other.
    tool.renderable.Invalidate(&second);
    EXPECT_FALSE(tool.renderable.IsDirty(first->GetWorld(SCENEWORLD_TOOLS)));
    EXPECT_TRUE(tool.renderable.IsDirty(second.GetWorld(SCENEWORLD_TOOLS)));

    first.reset(); // while objects are drawn in it
    tool.renderable.Invalidate();
    world->UpdateRenderables();
    EXPECT_EQ(count(SCENEWORLD_TOOLS), 2u);
    EXPECT_EQ(Hit(0).size(), 4u);

    // The second view and the three objects are destroyed at the end of the test, after their
    // world, and have to cope with that.
    world.reset(); // before its view and its objects
    EXPECT_FALSE(tool.renderable.IsRegistered());
    EXPECT_EQ(count(SCENEWORLD_TOOLS), 0u);
    EXPECT_EQ(renderer.GetWorlds().size(), 3u);
}

TEST_F(ToolRenderWorld, HiddenObjectsGoAndComeBackAsTheyAre) {
    CToolViewWorlds view(*world, "View");
    TestObject object;
    Show(object);
    world->UpdateRenderables();
    object.renderable.SetVisible(false);
    world->UpdateRenderables();
    EXPECT_TRUE(renderer.GetObjects(SCENEWORLD_TOOLS).empty());
    object.origin.x = 30;
    // A hidden object isn't marked as dirty. It is drawn afresh once it is visible again, and so
    // appears at 30, where it went in the meantime.
    object.renderable.Invalidate();
    EXPECT_FALSE(object.renderable.IsDirty(view.GetWorld(SCENEWORLD_TOOLS)));
    object.renderable.SetVisible(true);
    world->UpdateRenderables();
    EXPECT_EQ(Hit(30).size(), 1u);
}

TEST_F(ToolRenderWorld, ObjectsMoveOnOtherThreadsWhileOthersComeAndGo) {
    const CToolViewWorlds view(*world, "View");
    // Declared before the thread and destroyed after the join, so the thread's references stay
    // valid.
    TestObject moving[3];
    for (TestObject& object : moving) Show(object);
    world->UpdateRenderables();
    std::atomic<bool> isDone = false;
    std::thread mover([&] {
        while (!isDone)
            for (TestObject& object : moving) object.renderable.InvalidateHitBox();
    });
    for (int i = 0; i < 20000; ++i) {
        // Registered and destroyed within one turn of the loop, while the mover changes other
        // objects of the same world. No update runs in between, so none of these is drawn, and the
        // three moving ones are what is hit at the end.
        TestObject other;
        Show(other);
        other.renderable.InvalidateHitBox();
        if (i % 4 == 0) Hit(0);
    }
    isDone = true;
    mover.join();
    EXPECT_EQ(Hit(0).size(), 3u);
}

TEST_F(ToolRenderWorld, ObjectsMayChangeOthersWhileTheyAreDrawnOrUpdated) {
    CToolViewWorlds view(*world, "View");
    constexpr uint32_t kFlags = CToolRenderable::ENABLED | CToolRenderable::UPDATES_EACH_FRAME;
    std::optional<TestObject> gone[2];
    TestObject object(TOOLWORLDS_TOOLS, kFlags);
    // Whichever is drawn first, one of the two is left when the object in between is drawn.
    Show(gone[0].emplace(TOOLWORLDS_TOOLS, kFlags));
    Show(object);
    Show(gone[1].emplace(TOOLWORLDS_TOOLS, kFlags));
    object.onRender = [&] {
        // On the second update the optional is already empty and this does nothing.
        gone[0].reset();
        object.renderable.Invalidate(); // for the next time, or this would never end
    };
    world->UpdateRenderables();
    EXPECT_EQ(object.renders, 1);
    // What is left is the object itself and gone[1]; the box of gone[0] has to go whether or not
    // it was drawn before.
    EXPECT_EQ(renderer.GetObjects(SCENEWORLD_TOOLS).size(), 2u);
    world->UpdateRenderables();
    EXPECT_EQ(object.renders, 2);

    // Removes an object that has its own frame callback while the callbacks are being run.
    object.onFrame = [&] { gone[1].reset(); };
    world->RunFrameCallbacks(0.5f);
    EXPECT_EQ(object.time, 0.5f);
    EXPECT_EQ(world->GetRenderables(), std::vector<CToolRenderable*>{&object.renderable});
}
