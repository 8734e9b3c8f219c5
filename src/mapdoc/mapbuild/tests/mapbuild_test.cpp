/*
 * Small maps are made in m_Map, written to disk, loaded into a second CMapDoc that is not
 * interactive and put through PrepareMapForCompile; the result is then walked and compared with
 * expected texts or counts. The tests of baked lighting ask WriteBakedLighting about the open
 * document instead, and one of them compares that answer with the prepared map's. A file must be
 * written before it is loaded, and m_Map serves for several maps in turn, with NewMap between
 * them. Several tests repeat their checks on a town that shows the map as a prefab, because
 * copying must not change the outcome.
 */
#include "mapdoc/groups/groups.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/lights/lighthelpers.h"
#include "mapdoc/mapbuild/bakedlighting.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/paintablelayer.h"
#include "mapdoc/terrain/prefab.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"
#include "pathtrace/sceneinfo.h"

#include <gmock/gmock.h>

namespace {

struct MapBuildTest : MapDocTest {
    // The entity is made without naming a parent; tests that want it in a layer or group move it
    // there afterwards with AddNode.
    CMapEntity* Make(const char* gameClass, std::vector<std::pair<const char*, const char*>> keys) {
        auto* entity = m_Map.CreateNode<CMapEntity>("");
        entity->SetGameClassName(gameClass);
        for (const auto& [key, value] : keys) entity->SetKeyValue(key, value);
        return entity;
    }
    // Flags, shadow and place in it, of each light.
    std::vector<std::string> DescribeLights() {
        // The records are read from the written table and not from the entities, so one light can
        // give several texts. A record without a place in a shadow shows -1, which can't be
        // mistaken for the first place, 0.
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
    // Edits are recorded in this one step for the whole test. As a member of the derived fixture
    // it is constructed after the base and destroyed before it, so the step is closed while m_Map
    // still exists.
    const CUndoScope m_Undo{"Test"};
};

TEST_F(MapBuildTest, LightsAreBakedAsTheySay) {
    Make("light_omni", {{"castshadows", "1"}, {"directlight", "1"}, {"bakedshadowindex", "2"}});
    Make("light_omni", {{"directlight", "3"}, {"bakedshadowindex", "2"}, {"bouncelight", "0"}});
    Make("light_omni", {{"castshadows", "1"}, {"bouncescale", "0.5"}, {"bakedshadowindex", "1"}});
    // Three entities give four records. The two that ask for shadow 2 share it and get places 0
    // and 1, while shadow 1 has its own count and starts at 0 again.
    EXPECT_THAT(DescribeLights(), testing::ElementsAre("15 2 0", "6 2 1", "9 -1 -1", "8 1 0"));
    CPathTraceSceneInfoBase scene;
    BuildPathTraceScene(*m_Map.GetWorld(), scene, nullptr, true);
    EXPECT_EQ(scene.m_Lights.Count(), 3) << "one has nothing to bake";
}

TEST_F(MapBuildTest, AnEntityMayTurnTheSky) {
    CMapEntity* light = Make("light_environment", {{"skycolor", "255 0 0"}, {"skyintensity", "2"}});
    light->AttachHelper(std::make_unique<CBakeSkyLightHelper>());
    // Everything is written anew on each call, so the lambda sees what was changed since the last
    // one. The member is returned as a copy because the table dies with the call.
    const auto getSky = [this] {
        KeyValues3 table(KV3BasicType::Table);
        WriteBakedLighting(*m_Map.GetWorld(), table);
        return *table.FindMember("ibl");
    };
    EXPECT_TRUE(getSky().FindMember("uniform_color"));
    EXPECT_FALSE(getSky().FindMember("material"));
    // No entity is called "noon" yet, so the text itself is taken as the material. Once the
    // env_sky below has that name, the same key leads to the entity and its skyname.
    light->SetKeyValue("skytexture", "noon");
    EXPECT_STREQ(getSky().GetMemberString("material"), "noon");
    CMapEntity* sky = Make("env_sky", {{"targetname", "noon"}, {"skyname", "materials/noon.kmat"}});
    sky->SetOrigin({7, 0, 0});
    auto tint = std::make_unique<CSkyboxHelper>();
    tint->m_vTint = {1, 0.5f, 0};
    tint->m_flTintScale = 2;
    sky->AttachHelper(std::move(tint));
    EXPECT_STREQ(getSky().GetMemberString("material"), "materials/noon.kmat");
    // Three rows of four numbers, each row ending with the translation: index 3 is the x of the
    // origin, here 7.
    float transform[12];
    EXPECT_TRUE(getSky().FindMember("transform")->GetFloatArray(transform));
    EXPECT_EQ(transform[3], 7);
    float scale[3];
    EXPECT_TRUE(getSky().FindMember("scale")->GetFloatArray(scale));
    // The tint times its scale: 1 * 2, 0.5 * 2 and 0 * 2.
    EXPECT_THAT(scale, testing::ElementsAre(2, 1, 0));
}

TEST_F(MapBuildTest, ThePrefabThatKeepsTheSunHasTheSkyToo) {
    Make("light_environment", {{"skycolor", "255 0 0"}, {"skytexture", "noon"}});
    Make("env_sky", {{"targetname", "noon"}, {"skyname", "materials/noon.kmat"}})->SetOrigin({7, 0, 0});
    SaveText(m_Map, "maps/sky.kmap");
    ASSERT_TRUE(m_Map.NewMap("maps/level.kmap"));
    auto* prefab = m_Map.CreateNode<CMapPrefab>("");
    prefab->SetTargetMapPath("maps/sky.kmap");
    prefab->SetOrigin({100, 0, 0});
    // The prefab's own map is needed right below, so the document is brought up to date first.
    // Helpers aren't in the saved text, which is why the entities found there get theirs by hand.
    m_Map.FrameUpdate();
    for (CMapEntity* entity : prefab->GetTarget()->GetAllChildrenOfType<CMapEntity>())
        if (entity->GetKeyValue("skycolor")) entity->AttachHelper(std::make_unique<CBakeSkyLightHelper>());
    for (const bool isVisible : {true, false}) {
        // Hiding the prefab must take away the sky along with the sun: no material and no
        // transform may be left over from the first pass.
        prefab->SetForceHidden(!isVisible);
        KeyValues3 table(KV3BasicType::Table);
        WriteBakedLighting(*m_Map.GetWorld(), table);
        const KeyValues3& sky = *table.FindMember("ibl");
        EXPECT_STREQ(sky.GetMemberString("material"), isVisible ? "materials/noon.kmat" : "");
        // Zeroed because a hidden sky has no transform to fill it; the last check then reads 0 and
        // not garbage.
        float transform[12] = {};
        EXPECT_EQ(sky.FindMember("transform") && sky.FindMember("transform")->GetFloatArray(transform), isVisible);
        // Both origins add up: the prefab stands at 100 and the sky at 7 within it.
        EXPECT_EQ(transform[3], isVisible ? 107 : 0);
    }
}

// As the game finds it: names that can have no prefix are the same everywhere.
TEST_F(MapBuildTest, TheSkyOfTheSunMayBeInAnotherPrefab) {
    for (const char* name : {"@noon", "noon"})
        for (const bool isInPrefab : {true, false}) {
            SCOPED_TRACE(std::string(name) + (isInPrefab ? " in a prefab" : " in the map"));
            // Gives 0a, 1a, 0b and 1b, so that the four passes write and load different files and
            // none meets a map of an earlier pass.
            const std::string id = std::to_string(int(isInPrefab)) + (*name == '@' ? "a" : "b");
            // Makes the sky in whichever map is open when it is called: in the sky's own map
            // first, and later, if no prefab brings it, in the level.
            const auto makeSky = [&] { Make("env_sky", {{"targetname", name}, {"skyname", "materials/noon.kmat"}}); };
            const auto place = [&](const std::string& path) {
                auto* prefab = m_Map.CreateNode<CMapPrefab>("");
                prefab->SetTargetMapPath(path.c_str());
                return prefab;
            };
            ASSERT_TRUE(m_Map.NewMap(("maps/sky" + id + ".kmap").c_str()));
            makeSky();
            ASSERT_TRUE(m_Map.SaveMapFile() && m_Map.NewMap(("maps/sun" + id + ".kmap").c_str()));
            Make("light_environment", {{"skycolor", "255 0 0"}, {"skytexture", name}});
            ASSERT_TRUE(m_Map.SaveMapFile() && m_Map.NewMap(("maps/level" + id + ".kmap").c_str()));
            CMapPrefab* sun = place("maps/sun" + id + ".kmap");
            // Both branches must have the same type, hence the cast of the prefab that place
            // returns.
            isInPrefab ? void(place("maps/sky" + id + ".kmap")) : makeSky();
            m_Map.FrameUpdate();
            // Takes the node with the sun separately, because in the open map that entity is in
            // the world that the prefab shows, while in the prepared one its copy is below the
            // main world.
            const auto getMaterial = [&](const CMapWorld& map, const CMapNode& withSun) {
                for (CMapEntity* entity : withSun.GetAllChildrenOfType<CMapEntity>())
                    if (entity->GetKeyValue("skycolor")) entity->AttachHelper(std::make_unique<CBakeSkyLightHelper>());
                KeyValues3 table(KV3BasicType::Table);
                WriteBakedLighting(map, table);
                return std::string(table.FindMember("ibl")->GetMemberString("material"));
            };
            const std::string open = getMaterial(*m_Map.GetWorld(), *sun->GetTarget());
            ASSERT_TRUE(m_Map.SaveMapFile());
            CMapDoc built(MAPDOC_NOT_INTERACTIVE);
            ASSERT_TRUE(built.LoadMapFile(("maps/level" + id + ".kmap").c_str()) && PrepareMapForCompile(built));
            // For "noon" the test demands just that the editor and the prepared map agree. What
            // they find is fixed only for "@noon", which must reach the sky across prefabs.
            EXPECT_EQ(open, getMaterial(*built.GetWorld(), *built.GetWorld()));
            if (*name == '@') {
                EXPECT_EQ(open, "materials/noon.kmat");
            }
        }
}

TEST_F(MapBuildTest, ProvidersAnswerForTheirNodes) {
    CMapEntity* lamp = Make("light_lamp", {{"lightgroup", "blue"}});
    CMapEntity* hidden = Make("light_omni", {});
    hidden->SetForceHidden(true);
    CMapNodeProviders providers;
    ITolmerMapNode* world = providers.Get(m_Map.GetWorld());
    // Hidden children count too, so indices don't shift when something is hidden; GetChild answers
    // null in their place.
    EXPECT_EQ(world->GetChildCount(), 2);
    ITolmerMapNode* node = world->GetChild(0);
    EXPECT_EQ(node, providers.Get(lamp));
    EXPECT_EQ(world->GetChild(1), nullptr);
    EXPECT_STREQ(node->GetEntityClassName(), "light_lamp");
    EXPECT_EQ(node->GetLightGroup(), CUtlStringToken("blue"));
    KeyValues keys("entity");
    EXPECT_TRUE(node->GetEntityKeyValues(keys));
    // The test gave this lamp no radius, so the keys hold more than what was set on the entity.
    EXPECT_STREQ(keys.GetString("radius"), "5");
    // A hidden node is left out by its parent, but still answers when it is asked directly. The
    // lamp below has no light to build although its class name sounds like one.
    EXPECT_TRUE(providers.Get(hidden)->BuildEntityLight());
    EXPECT_FALSE(node->BuildEntityLight());
    m_Map.CreateNode<CMapWorldLayer>("unnamed");
    // The layer is the third child. The switch is thrown through the world's provider but decides
    // what the document shows, and it must work in both directions on providers that exist
    // already.
    for (const bool shown : {false, true}) {
        EXPECT_TRUE(world->SetShowFlaggedWorldLayers(shown));
        EXPECT_EQ(world->GetChild(2) != nullptr, shown);
    }
}

// What was loaded a moment ago, and never shown.
TEST_F(MapBuildTest, AMapIsBuiltAsTheEditorShowsIt) {
    // Must come before the terrains and meshes below are created, which need these element
    // classes.
    g_pDataModel->AddElementClasses(g_MovieObjectClasses); // of meshes
    CMapWorld& room = *m_Map.GetWorld();
    room.SetKeyValue("skyname", "sky_night");
    room.SetMapUsageType("background");
    Make("light_lamp", {{"targetname", "lamp"}});
    // From here on m_Map is both the content of room.kmap and the map that shows it: the lamp at 0
    // stays, and two prefabs bring the same room in again.
    SaveText(m_Map, "maps/room.kmap");
    for (const bool loadsAtRuntime : {false, true}) {
        auto* prefab = m_Map.CreateNode<CMapPrefab>("");
        prefab->SetTargetMapPath("maps/room.kmap");
        prefab->SetLoadAtRuntime(loadsAtRuntime);
        // The places tell the two apart in the result: 7 for the one that is copied in, 9 for the
        // one that the game loads.
        prefab->SetOrigin({loadsAtRuntime ? 9.0f : 7.0f, 0, 0});
    }
    auto* group = m_Map.CreateNode<CMapSpawnGroup>("west");
    auto* path = m_Map.CreateNode<CMapPath>("", group);
    path->SetKeyValue("static_collision", "1");
    path->SetKeyValue("radius", "8");
    for (const float x : {0.0f, 100.0f}) path->AddPathNode()->SetOrigin({x, 0, 0});
    auto* terrain = m_Map.CreateNode<CMapTerrain>("");
    terrain->SetScales({64, 64, 100});
    auto* layer = m_Map.CreateNode<CMapTerrainLayerPaintable>("", terrain);
    // One sample of full strength at the corner where the ground's first vertex is. With a z scale
    // of 100 that vertex ends up at 50, whereas the unconnected ground of field.kmap stays at 0.
    layer->SetSamplesAtPositions({{Vector(-32, -32, 0)}}, {{1.0f}});
    auto* ground = m_Map.CreateNode<CMapTerrainGround>("", terrain);
    ground->m_DisplacementInput.Connect(*layer);
    {
        CMapDoc field;
        ASSERT_TRUE(field.NewMap("maps/field.kmap"));
        // The inner call runs first and makes the terrain that becomes the ground's parent.
        field.CreateNode<CMapTerrainGround>("", field.CreateNode<CMapTerrain>(""));
        SaveText(field, "maps/field.kmap");
    }
    m_Map.CreateNode<CMapTerrainPrefab>("", terrain)->m_TargetMapPath = "maps/field.kmap";
    // The refusal must also leave m_Map as it was, since it is saved right after this.
    EXPECT_FALSE(PrepareMapForCompile(m_Map)) << "somebody edits it";
    SaveText(m_Map, "maps/all.kmap");

    CMapDoc built(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(built.LoadMapFile("maps/all.kmap"));
    // The undo history belongs to the data model and is shared by the documents, so preparing one
    // map could add steps to the history of another.
    const int steps = g_pDataModel->GetUndoRecordCount();
    ASSERT_TRUE(PrepareMapForCompile(built));
    EXPECT_EQ(g_pDataModel->GetUndoRecordCount(), steps) << "the user works in another map";
    CMapNodeProviders providers;
    std::string found;
    // A lambda can't name itself, so it is handed to itself as an argument. The return type is
    // spelled out because the body calls it before one could be deduced.
    const auto visit = [&](auto& self, ITolmerMapNode& node) -> void {
        for (const MapEntityRecord_t& record : node.GetEntityRecords())
            found += CUtlString::CreateFormatted("%s at %g, ", record.className.Get(), double(record.origin.x)).Get();
        if (const MapBuildInfo_t info = node.GetBuildInfo(); !info.layerName.IsEmpty()) found += info.layerName + ", ";
        if (node.GetMesh(MapMeshPart::Collision, false)) found += "collision, ";
        if (const auto mesh = node.GetMesh(MapMeshPart::Rendered, false); mesh && mesh->triangles)
            found += CUtlString::CreateFormatted("ground at %g, ", double(mesh->triangles->Position(0).z)).Get();
        for (int i = 0; i < node.GetChildCount(); ++i)
            if (ITolmerMapNode* child = node.GetChild(i)) self(self, *child);
    };
    ITolmerMapNode* world = providers.Get(built.GetWorld());
    visit(visit, *world);
    // The order is that of the walk, parents before children. The copied lamp at 7 comes last
    // although its prefab was made before the one at 9, because copies are added behind what the
    // world had.
    EXPECT_EQ(
        found,
        "light_lamp at 0, point_prefab at 9, map_sg_west, collision, ground at 50, ground at 0, light_lamp at 7, ");
    KeyValues keys("world");
    EXPECT_TRUE(world->GetEntityKeyValues(keys));
    EXPECT_STREQ(keys.GetString("classname"), "worldspawn");
    EXPECT_STREQ(keys.GetString("skyname"), "sky_night");
    EXPECT_EQ(keys.GetInt("backgroundMap"), 1);
}

// The layer comes before the entity that shows it, and the group that is tinted is shown by an instance.
TEST_F(MapBuildTest, APrefabLooksAsTheMapDoesByItself) {
    auto* layer = m_Map.CreateNode<CMapWorldLayer>("");
    layer->SetOwnLayerName("roof");
    // AddNode moves the lamp from where Make put it into the layer.
    m_Map.AddNode(Make("light_lamp", {{"rendercolor", "255 255 255"}}), layer);
    auto* group = m_Map.CreateNode<CMapGroup>("");
    m_Map.AddNode(Make("light_lamp", {{"rendercolor", "255 255 255"}}), group);
    // Once an instance shows the group, its own lamp no longer counts as built; the instance's
    // copy does.
    m_Map.CreateNode<CMapInstance>("")->SetTarget(group);
    Make("light_lamp", {{"rendercolor", "0 0 0"}, {"layerName", "roof"}, {"spawnflags", "1"}});
    SaveText(m_Map, "maps/room.kmap");
    CMapDoc town;
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    auto* prefab = town.CreateNode<CMapPrefab>("");
    prefab->SetTargetMapPath("maps/room.kmap");
    prefab->Set(&CMapPrefab::m_TintColor, {128, 255, 255, 255});
    ASSERT_TRUE(town.SaveMapFile());
    const auto getColors = [](const char* path) {
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        EXPECT_TRUE(built.LoadMapFile(path) && PrepareMapForCompile(built));
        std::vector<std::string> colors;
        // Takes what would be built: visible entities without the originals inside the targets of
        // instances, whose copies are in the list as well.
        for (const auto* lamp : built.GetWorld()->GetAllChildrenOfType<CMapEntity>())
            if (lamp->IsVisible() && !lamp->IsInsideInstanceTarget())
                colors.push_back(lamp->GetKeyValue("rendercolor"));
        return colors;
    };
    EXPECT_THAT(getColors("maps/room.kmap"), testing::ElementsAre("255 255 255", "0 0 0", "255 255 255"));
    // The tint multiplies each channel: 255 * 128 / 255 is 128, and black stays black. The lamps
    // are the same three as in the room, so neither the layer nor the instance may drop the tint
    // or apply it twice.
    EXPECT_THAT(getColors("maps/town.kmap"), testing::UnorderedElementsAre("128 255 255", "0 0 0", "128 255 255"));
}

// Instances show a tent whose camp is hidden.
TEST_F(MapBuildTest, WhatIsHiddenWithItsSurroundingsIsNotShownByInstances) {
    auto *camp = m_Map.CreateNode<CMapGroup>("camp"), *tent = m_Map.CreateNode<CMapGroup>("tent", camp);
    m_Map.AddNode(Make("light_lamp", {}), tent);
    for (int i = 0; i < 2; ++i) m_Map.CreateNode<CMapInstance>("")->SetTarget(tent);
    for (const bool isHidden : {false, true}) {
        // SetNodesHidden takes a range of CMapNode pointers, so a variable of just that type is
        // needed to take the address of.
        CMapNode* node = camp;
        m_Map.SetNodesHidden({&node, 1}, isHidden);
        SaveText(m_Map, "maps/room.kmap");
        // Made again in every pass, after the room was saved in its new state.
        CMapDoc town;
        ASSERT_TRUE(town.NewMap("maps/town.kmap"));
        town.CreateNode<CMapPrefab>("")->SetTargetMapPath("maps/room.kmap");
        ASSERT_TRUE(town.SaveMapFile());
        for (const char* path : {"maps/room.kmap", "maps/town.kmap"}) {
            CMapDoc built(MAPDOC_NOT_INTERACTIVE);
            ASSERT_TRUE(built.LoadMapFile(path) && PrepareMapForCompile(built));
            const CUtlVector<CMapEntity*> lamps = built.GetWorld()->GetAllChildrenOfType<CMapEntity>();
            const auto isBuilt = [](const CMapEntity* lamp) {
                return lamp->IsVisible() && !lamp->IsInsideInstanceTarget();
            };
            // Two lamps come from the two instances; the original in the tent is not counted. With
            // the camp hidden, the instances outside it must show nothing either.
            EXPECT_EQ(std::ranges::count_if(lamps, isBuilt), isHidden ? 0 : 2) << path;
            CMapNodeProviders providers;
            ITolmerMapNode* world = providers.Get(built.GetWorld());
            int nodes = 0;
            for (int i = 0; i < world->GetChildCount(); ++i) nodes += world->GetChild(i) != nullptr;
            // A hidden room has no child left to give. The town still has one, as what replaces
            // the prefab is visible even if everything in it is hidden.
            EXPECT_EQ(nodes > 0, !isHidden || TextView(path) == "maps/town.kmap") << path;
        }
    }
}

TEST_F(MapBuildTest, MapsThatShowEachOtherAreBuiltOnce) {
    // ASSERT returns from the function it is in, so a failure here ends the lambda and not the
    // test.
    const auto write = [this](const char* map, std::initializer_list<const char*> shown) {
        ASSERT_TRUE(m_Map.NewMap(map));
        Make("light_lamp", {});
        for (const char* path : shown) m_Map.CreateNode<CMapPrefab>("")->SetTargetMapPath(path);
        ASSERT_TRUE(m_Map.SaveMapFile());
    };
    // The house is written after the room that shows it; a circle can't be made in any other
    // order.
    write("maps/room.kmap", {"maps/house.kmap"});
    write("maps/house.kmap", {"maps/room.kmap"});
    write("maps/town.kmap", {"maps/room.kmap", "maps/room.kmap"}); // side by side, which is no circle
    CMapDoc built(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(built.LoadMapFile("maps/town.kmap") && PrepareMapForCompile(built));
    // One lamp in the town, plus two rooms with one lamp each and a house with one lamp in each: 1
    // + 2 * (1 + 1). The room within the house is where the circle is cut.
    EXPECT_EQ(built.GetWorld()->GetAllChildrenOfType<CMapEntity>().Count(), 5) << "with two rooms, and a house in each";
}

TEST_F(MapBuildTest, WhatGoesThroughRelayPlugsArrives) {
    CMapEntity* relay = Make("light_lamp", {{"targetname", "relay"}});
    relay->AddRelayPlug("go");
    relay->AddRelayPlug("TurnOn"); // which lamps have themselves
    for (const char* plug : {"go", "TurnOn"})
        relay->AddConnection({.outputName = plug, .targetName = "lamp*", .inputName = "TurnOn", .delay = 1});
    for (const char* name : {"lamp1", "lamp2"}) Make("light_lamp", {{"targetname", name}});
    CMapEntity* button = Make("light_lamp", {{"targetname", "button"}});
    // The first goes through the plug "go" and must be replaced by direct connections; the second
    // names an input that the relay has itself, so it must stay with the relay.
    for (const char* input : {"go", "TurnOn"})
        button->AddConnection({.outputName = "OnTurnedOn", .targetName = "relay", .inputName = input, .delay = 2});
    SaveText(m_Map, "maps/room.kmap");
    ASSERT_TRUE(m_Map.NewMap("maps/town.kmap"));
    m_Map.CreateNode<CMapPrefab>("")->SetTargetMapPath("maps/room.kmap");
    ASSERT_TRUE(m_Map.SaveMapFile());
    for (const char* path : {"maps/room.kmap", "maps/town.kmap"}) {
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(built.LoadMapFile(path) && PrepareMapForCompile(built));
        std::vector<std::string> fired;
        for (const auto* entity : built.GetWorld()->GetAllChildrenOfType<CMapEntity>())
            if (TextView(entity->GetTargetName()).ends_with("button"))
                for (const CDmeConnectionData* connection : entity->GetConnections()) {
                    const MapEntityConnection_t c = connection->Get();
                    const auto targets = built.GetWorld()->FindEntitiesByName(c.targetName.c_str());
                    // Exactly one, so "lamp*" must have been resolved into a connection for each
                    // lamp.
                    ASSERT_EQ(targets.Count(), 1) << c.targetName;
                    const std::string name = targets[0]->GetTargetName();
                    // Cuts off the prefix up to the underscore. In the room there is none: find
                    // gives npos, adding 1 wraps to 0, and the whole name is kept.
                    fired.push_back(name.substr(name.find('_') + 1) + "." + c.inputName +
                                    CUtlString::CreateFormatted(" %g", double(c.delay)).Get());
                }
        // Delays add up along the way, 2 to the relay and 1 from it on. The plug "TurnOn" forwards
        // nothing, or the lamps would appear twice.
        EXPECT_THAT(fired, testing::UnorderedElementsAre("lamp1.TurnOn 3", "lamp2.TurnOn 3", "relay.TurnOn 2")) << path;
    }
}

// Else an editor in the same program would save groups of copies in the place of prefabs.
TEST_F(MapBuildTest, NobodyElseGetsAPreparedMap) {
    Make("light_lamp", {});
    SaveText(m_Map, "maps/room.kmap");
    m_Map.CreateNode<CMapPrefab>("")->SetTargetMapPath("maps/room.kmap");
    SaveText(m_Map, "maps/hall.kmap");
    CMapDoc open, built(MAPDOC_NOT_INTERACTIVE);
    // Both documents hold the same file at the same time, which is the case where preparing one
    // could reach the other.
    ASSERT_TRUE(open.LoadMapFile("maps/hall.kmap") && built.LoadMapFile("maps/hall.kmap"));
    ASSERT_TRUE(PrepareMapForCompile(built));
    EXPECT_FALSE(open.HasUnsavedChanges()) << "it was no edit";
    // Without a path it would overwrite the map it came from, so this is refused; another path is
    // fine.
    EXPECT_FALSE(built.SaveMapFile());
    EXPECT_TRUE(built.SaveMapFile("maps/prepared.kmap"));
    // The reload happens while the prepared document is still alive, and must give the prefab from
    // the file and not the copies that replaced it there.
    open.ReleaseMapFile();
    ASSERT_TRUE(open.LoadMapFile("maps/hall.kmap"));
    EXPECT_EQ(open.GetWorld()->GetAllChildrenOfType<CMapPrefab>().Count(), 1);
}

} // namespace
