#include "mapdoc/lights/lighthelpers.h"
#include "mapdoc/rayflags.h"
#include "mapdoc/tests/testmap.h"
#include "raytrace/raytrace.h"
#include "standin_render/renderer.h"
#include "toolrender/rendercontext.h"

namespace {

struct LightTest : MapDocTest {
    // Makes a white light. The given keys are set after the colour, so a test can replace it.
    CMapGameDataNode* Make(const char* gameClass, std::vector<std::pair<const char*, const char*>> keys = {}) {
        auto* light = m_Map.CreateNode<CMapGameDataNode>("");
        light->SetGameClassName(gameClass);
        light->SetKeyValue("color", "255 255 255");
        for (const auto& [key, value] : keys) light->SetKeyValue(key, value);
        return light;
    }
    // Lives as long as the fixture, so the changes a test body makes to the map fall within one
    // undo scope.
    const CUndoScope m_Undo{"Test"};
};

TEST_F(LightTest, KeysBecomeLights) {
    EXPECT_FALSE(ReadMapLight(*Make("light_lamp")));
    // The default number of cascades depends on the class, 3 here and 1 for light_directional, and
    // an empty key leaves it alone.
    EXPECT_EQ(ReadMapLight(*Make("light_environment", {{"numcascades", ""}}))->render.m_nCascades, 3);
    EXPECT_EQ(ReadMapLight(*Make("light_directional"))->render.m_nCascades, 1);
    // A range of 0 is raised to 1, a huge one is cut to the upper limit, and an empty one takes
    // the default of 1024.
    for (const auto& [text, range] : {std::pair("0", 1.0f), std::pair("100000", 56755.84f), std::pair("", 1024.0f)})
        EXPECT_EQ(ReadMapLight(*Make("light_omni", {{"range", text}}))->light.m_flRange, range);

    CMapGameDataNode* spot = Make("light_spot", {{"brightness", "2"}, {"castshadows", "1"}, {"directlight", "1"}});
    spot->SetOriginAndAngles({1, 2, 3}, {0, 90, 0});
    const MapLight_t light = *ReadMapLight(*spot);
    EXPECT_EQ(light.light.m_vPosition, Vector(1, 2, 3));
    // A yaw of 90 turns the forward direction from x to y. The tolerance allows for rounding in
    // the rotation.
    EXPECT_LT((light.light.m_vDirection - Vector(0, 1, 0)).Length(), 1e-5f);
    EXPECT_TRUE(light.castsShadows && light.usesBakedLightIndex);
    // The key says 1, but a baked light with shadows is known by an index, which makes it 3.
    EXPECT_EQ(light.bake.m_nDirectLight, 3);

    // The shadow texture follows the shape of the light: 2048 * 256 / 1024 = 512 texels. A light 1
    // wide and 100000 high would need far more than is allowed and stops at 16384.
    const struct {
        const char *width, *height;
        int texels;
    } cases[] = {{"1024", "256", 512}, {"1", "100000", 16384}};
    for (const auto& c : cases) {
        const auto ortho =
            ReadMapLight(*Make("light_ortho", {{"ortholightwidth", c.width}, {"ortholightheight", c.height}}));
        EXPECT_EQ(ortho->render.m_nShadowTextureWidth, 2048);
        EXPECT_EQ(ortho->render.m_nShadowTextureHeight, c.texels);
    }
}

TEST_F(LightTest, LightsWithAnAreaStandInTheWorld) {
    // Point and spot lights can be built as barn lights too, each as a single one unless cube
    // faces are asked for.
    for (const char* gameClass : {"light_barn", "light_rect", "light_omni2", "light_omni", "light_spot"}) {
        CMapGameDataNode* entity = Make(gameClass, {{"range", "100"}});
        entity->SetOrigin({1000, 0, 0});
        const std::vector<BarnLightDesc_t> lights = BuildBarnLights(*entity);
        ASSERT_EQ(lights.size(), 1u) << gameClass;
        EXPECT_GT(lights[0].m_vColor.x, 0) << gameClass;
        // The light may stand somewhat off the entity's origin, so this just checks that it was
        // moved into the world and not left near 0.
        EXPECT_NEAR(lights[0].m_vLightPosition.x, 1000, 40) << gameClass;
    }
    EXPECT_EQ(BuildBarnLights(*Make("light_omni2"), {}, true).size(), 6u);
    EXPECT_TRUE(BuildBarnLights(*Make("light_lamp")).empty());
    // With brightness_units at 4 the light comes out black, although brightness_candelas is set.
    const auto dark = BuildBarnLights(*Make("light_barn", {{"brightness_units", "4"}, {"brightness_candelas", "5"}}));
    EXPECT_EQ(dark[0].m_vColor, Vector());
    // Class names match in any case, and an empty shape keeps its default of 1.
    EXPECT_EQ(BuildBarnLights(*Make("Light_Barn", {{"shape", ""}}))[0].m_flShape, 1);
    // At 6600 kelvin all three channels are full, while 1000 kelvin has no blue at all.
    EXPECT_EQ(ColorTemperatureToLinear(6600), Vector(1, 1, 1));
    EXPECT_EQ(ColorTemperatureToLinear(1000).z, 0);
}

TEST_F(LightTest, EachPlaceHasItsLight) {
    CMapGameDataNode* light = Make("light_omni");
    Make("light_lamp");
    // The lamp isn't a light and doesn't count.
    EXPECT_EQ(CollectLightInstances(*m_Map.GetWorld()).size(), 1u);
    for (int i = 0; i < 3; ++i) m_Map.CreateNode<CMapInstance>("")->ShowNode(*light);
    // Three instances show the light, so there are three places; where the original stands isn't a
    // fourth.
    EXPECT_EQ(CollectLightInstances(*m_Map.GetWorld()).size(), 3u);
}

TEST_F(LightTest, AWallEndsTheVolume) {
    RayTracingEnvironment scene;
    // A wall in the plane x = 50, wide and high enough that no ray of 100 units gets around it.
    scene.AddTriangle(1, {50, -5000, -5000}, {50, 5000, -5000}, {50, 0, 9000}, {});
    scene.SetupAccelerationStructure();
    CMapGameDataNode* light = Make("light_omni", {{"range", "100"}, {"castshadows", "1"}});
    const std::optional<LightVolume_t> volume = ComputeLightVolume({light, {}}, scene);
    ASSERT_TRUE(volume);
    // The wall at 50 plus the margin of 0.0625. The other side is open, so the light reaches its
    // full range there.
    EXPECT_NEAR(volume->bounds.m_vMaxBounds.x, 50.06f, 0.1f);
    // No ray need run exactly along the axis, hence the wider tolerance.
    EXPECT_NEAR(volume->bounds.m_vMinBounds.x, -100, 0.5f);
    EXPECT_NEAR(volume->minRange, 50, 0.5f);
    EXPECT_NEAR(volume->maxRange, 100.06f, 0.1f);
    // Either flag alone makes the wall let rays through, so the shortest lit length is the whole
    // range again.
    for (const uint32_t flags : {MAPRAY_HIDDEN, MAPRAY_NO_BAKED_SHADOWS}) {
        scene.m_nFlags = flags;
        EXPECT_NEAR(ComputeLightVolume({light, {}}, scene)->minRange, 100, 0.5f) << "a wall without shadows";
    }
    // Restored, because the barn light below needs the wall to stop its rays.
    scene.m_nFlags = 0;
    light->SetKeyValue("castshadows", "0");
    EXPECT_FALSE(ComputeLightVolume({light, {}}, scene));

    CMapGameDataNode* barn = Make("light_barn", {{"range", "100"}, {"castshadows", "1"}});
    const std::optional<LightVolume_t> ofWindow = ComputeLightVolume({barn, {}}, scene);
    ASSERT_TRUE(ofWindow);
    EXPECT_NEAR(ofWindow->bounds.m_vMaxBounds.x, 50.06f, 0.5f);
    // The wall bounds the barn light too, but a light with an area reports no ranges.
    EXPECT_EQ(ofWindow->maxRange, 0);
    // Turns fog on while fogshadows isn't set, which alone is enough to give no volume.
    barn->SetKeyValue("fog", "1");
    EXPECT_FALSE(ComputeLightVolume({barn, {}}, scene)) << "shines through fog without shadows";
}

TEST(LightVolume, BoxesAreTurnedWithTheirPoints) {
    std::vector<Vector> points;
    // The turn of 30 degrees is a multiple of the first search's 5 degree step, so the fitter
    // meets this orientation itself.
    const Quaternion turned = AngleQuaternion({0, 30, 0});
    for (int i = 0; i < 1000; ++i)
        points.push_back(QuaternionRotate(turned, Vector(float(i % 10), float(i / 10 % 10) * 3, float(i / 100) * 5)));
    const OrientedBox_t box = FitOrientedBox(points);
    // The points span 9, 27 and 45 units before they are turned, and half of each is expected.
    // Comparing the sum leaves open which axis of the box holds which side.
    EXPECT_NEAR(box.halfExtents.x + box.halfExtents.y + box.halfExtents.z, 4.5f + 13.5f + 22.5f, 0.01f);
}

// --- Helpers --------------------------------------------------------------------------------------------

TEST(LightHelper, LightsFlickerAndFade) {
    // The pattern begins with "ab". At 0.05 seconds the light is halfway between 0 and 1/12, which
    // is 0.0417.
    EXPECT_NEAR(GetLightPatternBrightness(GetLightStylePattern(2), 0.05f), 0.0417f, 1e-4f);
    // A single letter blends into itself, so the time doesn't matter.
    EXPECT_EQ(GetLightPatternBrightness("m", 123), 1);
    // Both characters sort before "a" and count as dark.
    EXPECT_EQ(GetLightPatternBrightness("M ", 0.05f), 0);
    EXPECT_EQ(GetLightFade(-1, 1000), (LightFade_t{999, 1000}));
    // Without an end there is no fade, whatever the start says.
    EXPECT_EQ(GetLightFade(5, 0), LightFade_t());
}

TEST_F(LightTest, ReachTheWholeMap) {
    CMapGameDataNode* light = Make("light_omni");
    light->SetOrigin({100, 0, 0});
    CMapInstance* instance = m_Map.CreateNode<CMapInstance>("");
    // The first pass has no helper and serves as the comparison. With one, the full bounds reach
    // the edge of the map while the world bounds stay at the origin, for the light and for the
    // instance that shows it.
    for (const bool isLit : {false, true}) {
        if (isLit) light->AttachHelper(std::make_unique<CLightHelper>());
        instance->ShowNode(*light);
        m_Map.FrameUpdate();
        for (const CMapNode* node : {static_cast<CMapNode*>(light), static_cast<CMapNode*>(instance)}) {
            EXPECT_EQ(node->GetFullBounds().m_vMaxBounds.y, isLit ? GetEditorOptions().GetGameData().m_nMapMax : 0);
            EXPECT_EQ(node->GetWorldBounds().m_vMaxBounds.y, 0);
        }
    }
}

TEST_F(LightTest, RangesCutOffWhatCanBeSeen) {
    const CMapGameDataNode* light = Make("light_omni", {{"range", "10"}, {"brightness", "5"}});
    const std::optional<LightTruncation_t> truncation = FindLightTruncation(ReadMapLight(*light)->light);
    ASSERT_TRUE(truncation);
    // Light that can still be seen at 10 units calls for a longer range.
    EXPECT_GT(truncation->idealRange, 10);
    EXPECT_FALSE(FindLightTruncation(ReadMapLight(*Make("light_directional"))->light));
}

TEST_F(LightTest, ViewportsShowTheLightAndItsFlicker) {
    const StandInRenderer renderer;
    CMapGameDataNode* light = Make("light_spot", {{"range", "300"}, {"brightness", "2"}, {"outerconeangle", "30"}});
    light->SetOriginAndAngles({10, 20, 30}, {90, 0, 0});
    light->AttachHelper(std::make_unique<CLightHelper>());
    CBaseHelper& helper = *light->GetHelpers()[0];
    CRenderableBinding drawn;
    const auto draw = [&]() -> const CLightSceneObject* {
        // Lets go of the previous drawing first, so that the first object found afterwards belongs
        // to this one.
        drawn.Clear();
        CToolRenderContext context({.world = g_pSceneSystem->CreateSceneWorld("Light", SCENEWORLD_DIRECT_LIGHT),
                                    .binding = &drawn,
                                    .kind = SCENEWORLD_DIRECT_LIGHT});
        helper.Render(context);
        const std::vector<CSceneObject*> objects = renderer.GetObjects(SCENEWORLD_DIRECT_LIGHT);
        return objects.empty() ? nullptr : dynamic_cast<const CLightSceneObject*>(objects[0]);
    };
    const CLightSceneObject* shown = draw();
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->kind, SceneLightKind::Spot);
    EXPECT_EQ(shown->transform.Position(), Vector(10, 20, 30));
    EXPECT_NEAR(shown->transform.Column(0).z, -1, 1e-5f) << "it looks down";
    EXPECT_LT((shown->transform.Column(2) - Vector(1, 0, 0)).Length(), 1e-5f) << "and its cookie isn't turned";
    EXPECT_EQ(shown->outerAngle, 30);
    const float bright = shown->color.x;
    EXPECT_GT(bright, 0);

    // Indexed by the key's value: 1 and 3 move up to the dynamic ways 2 and 4, and the others
    // stay.
    constexpr int kFogOfPreview[] = {0, 2, 2, 4, 4};
    for (int fog = 0; fog < 5; ++fog) {
        light->SetKeyValue("fog_lighting", std::to_string(fog).c_str());
        EXPECT_EQ(draw()->fogLighting, kFogOfPreview[fog]) << fog;
    }
    // Each draw replaces the object, so the pointer from before the loop can't be used any longer.
    shown = draw();

    // The letter "g" is 6/12, half as bright as the light. All letters are the same, so any time
    // gives that.
    light->SetKeyValue("pattern", "ggg");
    helper.UpdateFrame(0.1f);
    // Nothing was drawn since the pattern was set, so UpdateFrame has dimmed the object that was
    // already shown.
    EXPECT_NEAR(shown->color.x, bright / 2, bright * 1e-3f);
    EXPECT_NEAR(draw()->color.x, bright / 2, bright * 1e-3f) << "drawn again while it is dim";
    light->SetKeyValue("enabled", "0");
    EXPECT_FALSE(draw());
    // A frame has to pass without trouble when no light is shown.
    helper.UpdateFrame(1);

    light->SetKeyValue("enabled", "1");
    light->SetGameClassName("light_ortho");
    light->SetAngles({0, 0, 45});
    for (const auto& [key, value] : {std::pair("ortholightwidth", "64"),
                                     {"ortholightheight", "32"},
                                     {"directlight", "1"},
                                     {"shadowtexturewidth", "4096"},
                                     {"renderdiffuse", "2"},
                                     {"renderspecular", "2"}})
        light->SetKeyValue(key, value);
    shown = draw();
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->kind, SceneLightKind::Orthographic);
    EXPECT_EQ(shown->width, 64);
    EXPECT_EQ(shown->height, 32);
    // A roll of 45 degrees tips the up axis from z towards negative y.
    EXPECT_LT((shown->transform.Column(2) - Vector(0, -0.70711f, 0.70711f)).Length(), 1e-4f);
    // The light is baked, so its preview halves 4096 three times.
    EXPECT_EQ(shown->shadowWidth, 512);
    // A value of 2 leaves diffuse light on but turns specular light off, where just 1 counts.
    EXPECT_TRUE(shown->isDiffuse && !shown->isSpecular);
}

TEST_F(LightTest, HelpersKnowWhatTheirEntitySays) {
    CMapGameDataNode* light =
        Make("light_omni",
             {{"directlight", "1"}, {"shadowtexturewidth", "4096"}, {"shadowtextureheight", "1024"}, {"style", "1"}});
    light->AttachHelper(std::make_unique<CLightHelper>());
    const auto* helper = light->FindHelper<CLightHelper>();
    EXPECT_EQ(helper->GetPreview()->render.m_nShadowTextureWidth, 512);
    EXPECT_EQ(helper->GetPreview()->render.m_nShadowTextureHeight, 128);
    // Style 1 has a flickering pattern, yet stays steady until the pattern key is set.
    EXPECT_EQ(helper->GetBrightness(1.23f), 1);
    light->SetKeyValue("pattern", "az");
    // The pattern takes the place of the style, and its first letter is dark.
    EXPECT_EQ(helper->GetBrightness(0), 0);
    light->SetKeyValue("enabled", "0");
    EXPECT_FALSE(helper->GetPreview());
    // A removed key has to bring back the default, which is on.
    light->RemoveKey("enabled"); // as undo does
    EXPECT_TRUE(helper->GetPreview());

    CMapGameDataNode* sky = Make("light_environment",
                                 {{"skycolor", "255 0 0"},
                                  {"skyintensity", "2"},
                                  {"brightnessscale", "3"},
                                  {"skyambientbounce", "10 20 30 51"},
                                  {"skybouncelight", "0"}});
    // The entity alone isn't enough: the search finds helpers, and none is attached yet.
    EXPECT_EQ(FindHelperInTree<CBakeSkyLightHelper>(*m_Map.GetWorld()), nullptr);
    sky->AttachHelper(std::make_unique<CBakeSkyLightHelper>());
    const CBakeSkyLightHelper* found = FindHelperInTree<CBakeSkyLightHelper>(*m_Map.GetWorld());
    ASSERT_TRUE(found);
    // Full red is 1 in linear light, times the intensity of 2 and the scale of 3.
    EXPECT_EQ(found->GetAmbientColor(), Vector(6, 0, 0));
    EXPECT_NEAR(found->GetAmbientBounceColor().w, 0.2f, 1e-5f);
    // Bounce light is switched off by its key, while direct light keeps its default of on and
    // gives the brightness scale.
    EXPECT_EQ(found->GetBounceScale(), 0);
    EXPECT_EQ(found->GetDirectScale(), 3);
}

} // namespace
