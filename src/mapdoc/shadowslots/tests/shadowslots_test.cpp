/*
 * Checks the shapes by counts and angles, the slots on lights made by hand, and the whole way from
 * map entities to slots. MakeLights fills in what FindOverlaps reads, so those tests need no map;
 * the ones on ShadowAssignmentTest change entities and look at what Update returns and FindLight
 * finds.
 */
#include "mapdoc/tests/nodes/nodestest.h"

#include "mapdoc/shadowslots/shadowslots.h"
#include "mathlib/quaternion.h"

namespace {

TEST(LightShapes, SurroundTheLight) {
    // 12 corners and 30 edge middles, 20 faces split in four, and 80 * 3 / 2 edges, none of them
    // between flat neighbours.
    EXPECT_EQ(GetSphereShape()->points.size(), 42u);
    EXPECT_EQ(GetSphereShape()->triangles.size(), 80u);
    EXPECT_EQ(GetShapeEdges(*GetSphereShape()).size(), 120u);
    EXPECT_EQ(GetConeShape(-1.1f), GetSphereShape());
    // The degrees are the next step of 3 that is wide enough: 0.999 is 2.6 degrees and gets 3, 0.9
    // is 25.8 and gets 27.
    const struct { float cosine, degrees; } cones[] = {{-1, 180}, {0, 90}, {0.999f, 3}, {0.9f, 27}};
    for (const auto& c : cones) {
        float widest = 1; // cosine
        // Leaves out the tip at the origin, whose x of 0 would pass for a right angle.
        for (const Vector& point : GetConeShape(c.cosine)->points)
            if (point.Length() > 0.5f) widest = std::min(widest, point.x);
        EXPECT_NEAR(widest, std::cos(c.degrees * kDegreesToRadians), 1e-4f) << c.cosine;
    }
    // Just under 15 degrees the end is flat: the tip, the middle and 32 corners.
    EXPECT_EQ(MakeSpotShape(14.9f * kDegreesToRadians, 10).points.size(), 34u);
}

TEST(LightShapes, AreClippedToWhereTheLightReaches) {
    // The ball stands at x = 5. The first box spans 3 to 7 and holds all of it, the second starts
    // at 5 and cuts it in half, and the third begins at 48, beyond it.
    const OrientedBox_t around{{}, {5, 0, 0}, {2, 2, 2}}, half{{}, {7, 0, 0}, {2, 2, 2}},
        beside{{}, {50, 0, 0}, {2, 2, 2}};
    matrix3x4_t place;
    place.SetColumn(3, {5, 0, 0});
    EXPECT_EQ(ClipShape(*GetSphereShape(), place, around)->triangles.size(), 80u);
    const LightShapePtr clipped = ClipShape(*GetSphereShape(), place, half);
    ASSERT_TRUE(clipped);
    for (const Vector& point : clipped->points) EXPECT_GE(point.x, -0.02f);
    EXPECT_FALSE(ClipShape(*GetSphereShape(), place, beside));
}

// Lights with a radius of 10 along a line, so that only neighbours touch.
std::vector<ShadowLight_t> MakeLights(std::initializer_list<float> places) {
    std::vector<ShadowLight_t> lights;
    for (const float x : places) {
        ShadowLight_t& light = lights.emplace_back();
        light.shape = GetSphereShape();
        SetScaleMatrix(10, 10, 10, light.toWorld);
        light.toWorld.SetColumn(3, {x, 0, 0});
        light.sphereCenter = {x, 0, 0};
        light.sphereRadius = 10;
    }
    return lights;
}

TEST(ShadowSlots, LightsThatTouchShareNone) {
    // Centres up to 20 apart touch: 15 has 0, 30 and 5 as neighbours, 0 and 5 also touch, and 100
    // is alone and so gets slot 0.
    std::vector<ShadowLight_t> lights = MakeLights({0, 15, 30, 100, 5});
    FindOverlaps(lights);
    EXPECT_TRUE(lights[3].overlaps.empty());
    EXPECT_EQ(AssignShadowSlots(lights).failed, 0);
    for (const ShadowLight_t& light : lights) {
        EXPECT_GE(light.slot, 0);
        for (const int i : light.overlaps) EXPECT_NE(lights[size_t(i)].slot, light.slot);
    }
    EXPECT_EQ(lights[3].slot, 0);

    lights = MakeLights({0, 1, 2, 3, 4});
    FindOverlaps(lights);
    EXPECT_EQ(AssignShadowSlots(lights).failed, 1) << "there are four slots";
    // The sphere and shape of this light still touch the others; its box alone rules the pairs
    // out, which leaves four lights for four slots.
    lights[1].reach = OrientedBox_t{{}, {500, 0, 0}, {1, 1, 1}}; // behind a wall
    FindOverlaps(lights);
    EXPECT_EQ(AssignShadowSlots(lights).failed, 0);
    // Three get their slots up front, and the fourth takes the one left over, so the slots follow
    // the list.
    for (ShadowLight_t& light : lights) light.isDirectional = true;
    lights.pop_back();
    FindOverlaps(lights);
    AssignShadowSlots(lights);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(lights[size_t(i)].slot, i);
}

struct ShadowAssignmentTest : MapNodesTest {
    CMapGameDataNode* MakeLight(const char* gameClass, float x, const char* directLight = "3") {
        auto* light = Make<CMapGameDataNode>();
        light->SetGameClassName(gameClass);
        light->SetOrigin({x, 0, 0});
        // Shadows and mode 3 are what MakeShadowLight asks for; a light with another directlight
        // shows that it is left out.
        for (const auto& [key, value] :
             {std::pair("color", "255 255 255"), {"range", "100"}, {"castshadows", "1"}, {"directlight", directLight}})
            light->SetKeyValue(key, value);
        return light;
    }
};

TEST_F(ShadowAssignmentTest, FollowsTheLightsOfTheMap) {
    CMapGameDataNode *spot = MakeLight("light_omni2", 0), *omni = MakeLight("light_barn", 50);
    MakeLight("light_barn", 0, "2"); // dynamic
    CComputeBakedShadowAssignment assignment(*m_Map.GetWorld());
    EXPECT_TRUE(assignment.Update());
    ASSERT_EQ(assignment.GetLights().size(), 2u);
    EXPECT_FALSE(assignment.Update());
    ASSERT_TRUE(assignment.FindLight(spot) && assignment.FindLight(omni));
    EXPECT_FALSE(assignment.FindLight(spot)->isReachPending);
    spot->SetKeyValue("color", "255 0 0");
    EXPECT_FALSE(assignment.Update()) << "it reaches as far";
    // No key changes here, so the pending flag alone has to make the next Update do its work.
    assignment.InvalidateLight(spot);
    EXPECT_TRUE(assignment.Update());
    omni->SetOrigin({5000, 0, 0});
    EXPECT_TRUE(assignment.Update());
    EXPECT_EQ(assignment.FindLight(omni)->slot, 0);
    m_Map.DeleteNode(omni);
    EXPECT_TRUE(assignment.Update());
    EXPECT_EQ(assignment.GetLights().size(), 1u);
}

TEST_F(ShadowAssignmentTest, KnowsWhichLightsTouchAfterTheyWereGrouped) {
    CMapGameDataNode *first = MakeLight("light_omni2", 0), *near = MakeLight("light_omni2", 50);
    MakeLight("light_omni2", 5000);
    CComputeBakedShadowAssignment assignment(*m_Map.GetWorld());
    assignment.Update();
    // No light changes, just their order: near moves from index 1 to 0, and 1 now means the light
    // at 5000. Overlaps kept from before would name that one.
    Make<CMapGameDataNode>()->AddChild(first); // comes last now
    assignment.Update();
    ASSERT_EQ(assignment.FindLight(first)->overlaps.size(), 1u);
    EXPECT_EQ(assignment.GetLights()[size_t(assignment.FindLight(first)->overlaps[0])].light.entity, near);
}

// Lights with a baked index are in mode 3, whichever of the two their key says.
TEST_F(ShadowAssignmentTest, TakesTheModeThatTheKeysAmountTo) {
    for (const char* mode : {"1", "3"})
        for (const bool isIndexed : {true, false}) {
            CMapGameDataNode* light = MakeLight("light_omni", 0, mode);
            if (!isIndexed) light->SetKeyValue("baked_light_indexing", "0");
            CComputeBakedShadowAssignment assignment(*m_Map.GetWorld());
            assignment.Update();
            // Lights from earlier rounds don't matter, as the search is for this round's entity.
            EXPECT_EQ(assignment.FindLight(light) != nullptr, isIndexed) << mode;
        }
}

} // namespace
