#include "mapdoc/entities/entity.h"
#include "mapdoc/lights/lighthelpers.h"
#include "mapdoc/mapbuild/bakedlighting.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/tests/testmap.h"
#include "pathtrace/sceneinfo.h"

#include <gmock/gmock.h>

namespace {

struct MapBuildTest : MapDocTest {
    CMapEntity* Make(const char* gameClass, std::vector<std::pair<const char*, const char*>> keys) {
        auto* entity = m_Map.CreateNode<CMapEntity>("");
        entity->SetGameClassName(gameClass);
        for (const auto& [key, value] : keys) entity->SetKeyValue(key, value);
        return entity;
    }
    // Flags, shadow and place in it, of each light.
    std::vector<std::string> DescribeLights() {
        KeyValues3 table(KV3BasicType::Table);
        WriteBakedLighting(*m_Map.GetWorld(), table);
        std::vector<std::string> texts;
        const KeyValues3& lights = *table.FindMember("lights");
        for (int i = 0; i < lights.GetArrayElementCount(); ++i) {
            const KeyValues3& light = *lights.GetArrayElement(i);
            EXPECT_TRUE(light.FindMember("barn"));
            texts.push_back(CUtlString::CreateFormatted("%d %d %d",
                                                        light.GetMemberInt("path_trace_light_flags"),
                                                        light.GetMemberInt("baked_shadow_index"),
                                                        light.GetMemberInt("baked_shadow_light_id", -1)));
        }
        return texts;
    }
    const CUndoScope m_Undo{"Test"};
};

TEST_F(MapBuildTest, LightsAreBakedAsTheySay) {
    Make("light_omni", {{"castshadows", "1"}, {"directlight", "1"}, {"bakedshadowindex", "2"}});
    Make("light_omni", {{"directlight", "3"}, {"bakedshadowindex", "2"}, {"bouncelight", "0"}});
    Make("light_omni", {{"castshadows", "1"}, {"bouncescale", "0.5"}, {"bakedshadowindex", "1"}});
    EXPECT_THAT(DescribeLights(), testing::ElementsAre("15 2 0", "6 2 1", "9 -1 -1", "8 1 0"));
    CPathTraceSceneInfoBase scene;
    BuildPathTraceScene(*m_Map.GetWorld(), scene, nullptr, true);
    EXPECT_EQ(scene.m_Lights.Count(), 3) << "one has nothing to bake";
}

TEST_F(MapBuildTest, AnEntityMayTurnTheSky) {
    CMapEntity* light = Make("light_environment", {{"skycolor", "255 0 0"}, {"skyintensity", "2"}});
    light->AttachHelper(std::make_unique<CBakeSkyLightHelper>());
    const auto getSky = [this] {
        KeyValues3 table(KV3BasicType::Table);
        WriteBakedLighting(*m_Map.GetWorld(), table);
        return *table.FindMember("ibl");
    };
    EXPECT_TRUE(getSky().FindMember("uniform_color"));
    EXPECT_FALSE(getSky().FindMember("material"));
    light->SetKeyValue("skytexture", "noon");
    EXPECT_STREQ(getSky().GetMemberString("material"), "noon");
    Make("env_sky", {{"targetname", "noon"}, {"skyname", "materials/noon.kmat"}})->SetOrigin({7, 0, 0});
    EXPECT_STREQ(getSky().GetMemberString("material"), "materials/noon.kmat");
    float transform[12];
    EXPECT_TRUE(getSky().FindMember("transform")->GetFloatArray(transform));
    EXPECT_EQ(transform[3], 7);
}

TEST_F(MapBuildTest, ProvidersAnswerForTheirNodes) {
    CMapEntity* lamp = Make("light_lamp", {{"lightgroup", "blue"}});
    CMapEntity* hidden = Make("light_omni", {});
    hidden->SetForceHidden(true);
    CMapNodeProviders providers;
    ITolmerMapNode* world = providers.Get(m_Map.GetWorld());
    EXPECT_EQ(world->GetChildCount(), 2);
    ITolmerMapNode* node = world->GetChild(0);
    EXPECT_EQ(node, providers.Get(lamp));
    EXPECT_EQ(world->GetChild(1), nullptr);
    EXPECT_STREQ(node->GetEntityClassName(), "light_lamp");
    EXPECT_EQ(node->GetLightGroup(), CUtlStringToken("blue"));
    KeyValues keys("entity");
    EXPECT_TRUE(node->GetEntityKeyValues(keys));
    EXPECT_STREQ(keys.GetString("radius"), "5");
    EXPECT_TRUE(providers.Get(hidden)->GetEntityLight());
    EXPECT_FALSE(node->GetEntityLight());
}

} // namespace
