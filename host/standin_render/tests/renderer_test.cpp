#include "standin_render/renderer.h"

#include "iface/animationhelper.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/meshsystem.h"
#include "iface/particlesystem.h"
#include "iface/physics.h"
#include "iface/worldrenderer.h"

#include <gtest/gtest.h>

namespace {

TEST(Renderer, BuffersLastAsLongAsSomebodyHoldsThem) {
    RenderBufferPtr kept;
    {
        StandInRenderer renderer;
        const std::byte data[] = {std::byte{1}, std::byte{2}};
        kept = g_pRenderDevice->CreateBuffer({.count = 2, .stride = 4, .name = "test"}, data);
        ASSERT_TRUE(kept);
        RenderBufferPtr other = g_pRenderDevice->CreateBuffer({.count = 1, .stride = 56, .name = "other"});
        EXPECT_EQ(renderer.GetMemory().buffers, 2);
        // 2 * 4 bytes for the first buffer and 1 * 56 for the other.
        EXPECT_EQ(renderer.GetMemory().bytes, 64u);
        other.reset();
        EXPECT_EQ(renderer.GetMemory().buffers, 1);
        // The buffer has 8 bytes and data has 2: from 7 they would end at 9, from 6 they end
        // exactly at 8. The refused write must leave the buffer as it was, which the comparison at
        // the end shows.
        EXPECT_FALSE(kept->Write(7, data)) << "beyond the end";
        EXPECT_TRUE(kept->Write(6, data));
    }
    EXPECT_EQ(g_pRenderDevice, nullptr);
    const std::byte expected[] = {std::byte{1}, std::byte{2}, {}, {}, {}, {}, std::byte{1}, std::byte{2}};
    EXPECT_TRUE(std::ranges::equal(kept->GetBytes(), expected));
}

TEST(Renderer, WorldsOwnTheirObjects) {
    StandInRenderer renderer;
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    // The pointer is moved into the world below, so the world is the sole owner and the weak
    // pointer tells when the object is really destroyed. A copy kept here would hold it alive.
    auto watched = std::make_shared<CSceneObject>();
    const std::weak_ptr<CSceneObject> first = watched;
    CSceneObject* object = g_pSceneSystem->AddObject(std::move(watched), world);
    CSceneObject* other = g_pSceneSystem->AddObject(std::make_unique<CSceneObject>(), world);
    g_pSceneSystem->DeleteObject(object);
    EXPECT_TRUE(first.expired());
    EXPECT_EQ(renderer.GetObjects(SCENEWORLD_TOOLS), std::vector{other});

    std::vector<CSceneObject*> objects{other};
    const auto add = [&] { objects.push_back(g_pSceneSystem->AddObject(std::make_unique<CSceneObject>(), world)); };
    for (int i = 0; i < 9; ++i) add();
    // There are ten objects before each step, since one is added for each that leaves. The places
    // are one near the end, the first, and one in the middle twice, where the second 3 hits the
    // object that had followed the first.
    for (const int place : {8, 0, 3, 3}) { // they leave at once, and the others stay in their order
        g_pSceneSystem->DeleteObject(objects[size_t(place)]);
        objects.erase(objects.begin() + place);
        add();
    }
    EXPECT_EQ(renderer.GetObjects(SCENEWORLD_TOOLS), objects);
    g_pSceneSystem->ReleaseSceneWorld(world);
    EXPECT_TRUE(renderer.GetWorlds().empty());
    EXPECT_EQ(g_pSceneSystem->AddObject(std::make_unique<CSceneObject>(), world), nullptr) << "it has gone";
}

TEST(Renderer, ParentsAnswerForAttributesThatAreMissing) {
    auto parent = std::make_shared<CRenderAttributes>();
    parent->Set(RenderAttribute::NO_DEPTH_TEST, 1);
    parent->Set(RenderAttribute::TINT, Vector4D(1, 0, 0, 1));
    CRenderAttributes attributes;
    attributes.SetParent(std::move(parent));
    attributes.Set(RenderAttribute::TINT, Vector4D(0, 1, 0, 1));
    EXPECT_EQ(attributes.GetInt(RenderAttribute::NO_DEPTH_TEST), 1);
    // Both hold a tint, and the object's own wins over that of its parent.
    EXPECT_EQ(*attributes.Find<Vector4D>(RenderAttribute::TINT), Vector4D(0, 1, 0, 1));
    // The type is part of the question: a tint stored as a Vector4D isn't found as an integer.
    EXPECT_EQ(attributes.Find<int32_t>(RenderAttribute::TINT), nullptr);
}

} // namespace
