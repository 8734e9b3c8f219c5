#include "toolrender/meshcontainer.h"

#include "iface/globals.h"
#include "standin/testworkspace.h"
#include "standin_render/renderer.h"
#include "toolrender/tagcolors.h"

#include <gtest/gtest.h>

namespace {

struct Pass : IToolRenderPass {
    CTagVisualization* GetTagVisualization() const override { return tags; }
    CTagVisualization* tags = nullptr;
};

constexpr Color kWall{255, 0, 0, 255}, kStone{0, 255, 0, 255}, kNoTag{0, 0, 255, 255};

// Brick has both tags, plaster just wall, and grass none. Members are set up in this order, and
// the world needs the scene system, so it comes after the renderer.
struct MeshSceneObjects : testing::Test {
    TestWorkspace workspace{{"content/village/materials/plaster.kmat", ""},
                            {"content/village/materials/brick.kmat", ""},
                            {"content/village/materials/grass.kmat", ""},
                            {"content/village/asset_tags.txt",
                             "\"wall\" { \"materials/plaster.kmat\" \"\" \"materials/brick.kmat\" \"\" }\n"
                             "\"stone\" { \"materials/brick.kmat\" \"\" }\n"}};
    StandInRenderer renderer;
    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    CRenderableBinding binding;
    Pass pass;

    MeshSceneObjectDesc_t MakeDesc(const char* material = nullptr) const {
        MeshSceneObjectDesc_t desc{.draw = {}, .bounds = {{0, 0, 0}, {1, 1, 1}}};
        desc.draw.vertices = g_pRenderDevice->CreateBuffer({.count = 3, .stride = 12, .name = "Test"}, {});
        desc.draw.count = 3;
        if (material) desc.draw.material = g_pResourceSystem->GetResourceBinding(material);
        return desc;
    }
};

} // namespace

TEST_F(MeshSceneObjects, StandBelowTheContextAndGoWithTheirOwner) {
    matrix3x4_t place, instance;
    place.SetColumn(3, {10, 0, 0});
    instance.SetColumn(3, {0, 5, 0});
    binding.SetTransform(instance);
    {
        // Both transforms count: the context's (10, 0, 0) and the binding's (0, 5, 0) move the
        // lower corner of the box to (10, 5, 0).
        CToolRenderContext context({.world = world, .binding = &binding, .transform = place});
        context.SetColor({255, 0, 0, 255});
        context.SetDepthBias(2);
        EXPECT_TRUE(CMeshSceneObjectContainer::Draw(context, MakeDesc()));
        // An empty description is refused and must leave no object behind, hence the one object
        // below.
        EXPECT_FALSE(CMeshSceneObjectContainer::Draw(context, {}));
    }
    ASSERT_EQ(world->GetObjects().size(), 1u);
    const CSceneObject& object = *world->GetObjects()[0];
    EXPECT_EQ(object.bounds.m_vMinBounds, Vector(10, 5, 0));
    EXPECT_EQ(*object.attributes->Find<Vector4D>(RenderAttribute::TINT), Vector4D(1, 0, 0, 1));
    EXPECT_EQ(*object.attributes->Find<Vector4D>(RenderAttribute::DEPTH_BIAS), Vector4D(2, 2, 2, 2));
    binding.Clear();
    EXPECT_TRUE(world->GetObjects().empty());
    // The mesh held the last reference to its vertex buffer.
    EXPECT_EQ(renderer.GetMemory().buffers, 0);

    // Without a binding nobody would own the object, so none is made.
    CToolRenderContext nowhere({.world = world});
    EXPECT_FALSE(CMeshSceneObjectContainer::Draw(nowhere, MakeDesc()));
    EXPECT_TRUE(world->GetObjects().empty());
}

TEST_F(MeshSceneObjects, FadeBetweenTwoDistances) {
    CToolRenderContext context({.world = world, .binding = &binding});
    CMeshSceneObjectContainer* mesh = CMeshSceneObjectContainer::Draw(context, MakeDesc());
    ASSERT_TRUE(mesh);
    constexpr float kNever = CSceneObject::NO_FADE;
    // Distances are stored squared: 100 gives 1e4. A negative start counts back from the end, so
    // -100 with 500 means 400, or 16e4, and -600 stops at 0. An end of 0 turns fading off, and a
    // very far end is stored as never.
    const struct {
        float start, end, storedStart, storedEnd;
    } kCases[] = {{100, 500, 1e4f, 25e4f},
                  {-100, 500, 16e4f, 25e4f},
                  {-600, 500, 0, 25e4f},
                  {100, 0, kNever, kNever},
                  {100, 1e10f, 1e4f, kNever}};
    for (const auto& test : kCases) {
        mesh->SetFadeDistances(test.start, test.end);
        EXPECT_EQ(world->GetObjects()[0]->fadeStart, test.storedStart) << test.start << ' ' << test.end;
        EXPECT_EQ(world->GetObjects()[0]->fadeEnd, test.storedEnd) << test.start << ' ' << test.end;
    }
}

TEST_F(MeshSceneObjects, HaveTheColourOfTheLastTagThatTheirMaterialHas) {
    const AssetTag_t wall = g_pAssetSystem->FindTag("wall"), stone = g_pAssetSystem->FindTag("stone");
    const std::vector<TagVisualizationGroup_t> groups{{{{wall, kWall}, {stone, kStone}}, kNoTag}, {{}, kNoTag}};
    CTagVisualization tags;
    pass.tags = &tags;
    CToolRenderContext context({.world = world, .binding = &binding, .pass = &pass});
    const auto draw = [&](const char* material) -> std::optional<Vector4D> {
        // Makes the new object the only one, so index 0 is the one just drawn.
        binding.Clear();
        CMeshSceneObjectContainer::Draw(context, MakeDesc(material));
        const Vector4D* color = world->GetObjects()[0]->attributes->Find<Vector4D>(RenderAttribute::OVERLAY_COLOR);
        return color ? std::optional(*color) : std::nullopt;
    };
    tags.SetGroups(groups, 0);
    // Until the visualization is enabled, the attribute isn't set at all.
    EXPECT_EQ(draw("materials/brick.kmat"), std::nullopt);
    tags.isEnabled = true;
    EXPECT_EQ(draw("materials/plaster.kmat"), Vector4D(1, 0, 0, 0));
    EXPECT_EQ(draw("materials/brick.kmat"), Vector4D(0, 1, 0, 0));
    EXPECT_EQ(draw("materials/grass.kmat"), Vector4D(0, 0, 1, 0));
    // No group, a group without tags, and an index past the two groups all give NO_GROUP.
    for (const int group : {-1, 1, 2}) {
        tags.SetGroups(groups, group);
        EXPECT_EQ(draw("materials/brick.kmat"), Vector4D(1, 0, 1, 0)) << group;
    }
}
