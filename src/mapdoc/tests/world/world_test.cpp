/*
 * Checks a map's world through its public calls: unique names, lookup of entities, node numbers,
 * the keys it writes, and above all what rays meet after edits. The fixture keeps one undo step
 * open around a test body, and tests that undo something close it first and open another at the
 * end. Several ray tests edit and then trace with no call in between, which pins down that a trace
 * sees the latest state of the map. One of them compares a long run of random edits with ray
 * tracing built from scratch.
 */
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/worldraytrace.h"
#include "morv0/keyvalues.h"
#include "morv0/random.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

namespace {

struct WorldTest : MapDocTest {
    WorldTest() {
        // The static runs its initializer once per process, though the fixture is built anew for
        // each test, so the classes are added a single time. The comma makes a bool out of the
        // call.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    CMapWorld& World() { return *m_Map.GetWorld(); }
    CMapMesh* MakeFloor(const Vector& origin, CMapNode* parent = nullptr) { // 2 x 1, looking up
        auto* node = m_Map.CreateNode<CMapMesh>("floor", parent);
        node->GetPolyMesh() = MakeGrid(2, 1);
        EnsureStandardStreams(node->GetPolyMesh());
        AssignMaterialToFaces(node->GetPolyMesh(), node->GetPolyMesh().GetAllFaces(), "materials/a.kmat");
        node->SetOrigin(origin);
        return node;
    }
    // Goes down from height 100 along the middle of a floor's width, since a floor at y 0 is 1
    // wide. Gives null if nothing is met.
    CMapNode* TraceDown(float x) {
        const auto hit = World().GetRayTracing().TraceLine({x, 0.5f, 100}, {0, 0, -1}, 1000);
        return hit ? hit->node : nullptr;
    }
    // Lives as long as the fixture, so by default a whole test is one undo step. A test that calls
    // Undo has to pop this step first and push another before it ends, so that this scope still
    // has one to close.
    CUndoScope undo{"Edit"};
};

TEST_F(WorldTest, NamesOfNodesAreUnique) {
    const auto name = [&](const char* wanted) { return std::string(m_Map.CreateNode<CMapNode>(wanted)->GetName()); };
    EXPECT_EQ(name("Door"), "Door");
    // Names are compared without regard to case, so "door" clashes with "Door" and gets a number.
    // A name that already ends in a number counts on from it: "door1" is taken, so the next is
    // "door2".
    EXPECT_EQ(name("door"), "door1");
    EXPECT_EQ(name("door1"), "door2");
    EXPECT_EQ(name("lamp007"), "lamp007");
    // Counting on drops the leading zeros: 007 becomes 8.
    EXPECT_EQ(name("lamp007"), "lamp8");
    // An empty name is left as it is and gets no number.
    EXPECT_EQ(name(""), "");
    std::set<std::string> names;
    for (int i = 0; i < 500; ++i) names.insert(name("post"));
    EXPECT_EQ(names.size(), 500u);
    // The first one is plain "post", so 500 nodes end at 499.
    EXPECT_TRUE(names.contains("post499"));
    CMapNode* lamp = World().FindNodeByName("LAMP8");
    ASSERT_TRUE(lamp);
    // Door, door1 and door2 are taken by now, so the rename has to arrive at door3. It must also
    // give up the old name, and deleting the node must give up the new one.
    lamp->RenameNode("door");
    EXPECT_STREQ(lamp->GetName(), "door3");
    EXPECT_EQ(World().FindNodeByName("lamp8"), nullptr);
    m_Map.DeleteNode(lamp);
    EXPECT_EQ(World().FindNodeByName("door3"), nullptr);

    // Both copies start from names that are taken, and wall and wall1 would each count on to wall2
    // if the first copy's new name weren't taken into account for the second.
    CMapNode* house = m_Map.CreateNode<CMapNode>("house");
    for (const char* part : {"wall", "wall1"}) m_Map.CreateNode<CMapNode>(part, house);
    const auto copies = m_Map.CloneObjects({&house, 1})[0]->GetChildNodes();
    EXPECT_STRNE(copies[0]->GetName(), copies[1]->GetName());
}

TEST_F(WorldTest, FindsEntities) {
    auto* lamp = m_Map.CreateNode<CMapGameDataNode>("");
    lamp->SetGameClassName("light_lamp");
    lamp->SetKeyValue("targetname", "lamp9");
    // The new name keeps the case that was asked for, though the clash was found with "lamp9".
    EXPECT_STREQ(World().MakeUniqueEntityName("LAMP9").Get(), "LAMP10");
    EXPECT_STREQ(World().MakeUniqueEntityName("").Get(), "entity");
    const CUtlString reserved[] = {"entity", "Entity1"};
    // Reserved names count as taken, also without regard to case: "entity" and "Entity1" are both
    // gone, which leaves entity2.
    EXPECT_STREQ(World().MakeUniqueEntityName("", reserved).Get(), "entity2");
    EXPECT_EQ(World().FindEntitiesByKeyValue("TargetName", "LAMP9").Count(), 1);
    // A value has to match as a whole; "lamp" is only the start of "lamp9".
    EXPECT_EQ(World().FindEntitiesByKeyValue("targetname", "lamp").Count(), 0);
    EXPECT_EQ(World().FindNodeByID(lamp->m_nNodeID), lamp);
    EXPECT_EQ(World().FindEntitiesByName("Lamp9").Count(), 1);
    // Changing the key has to move the entity from the old name to the new one, or the lookups
    // below would find it under both.
    lamp->SetKeyValue("targetname", "light");
    EXPECT_EQ(World().FindEntitiesByName("lamp9").Count(), 0);
    EXPECT_EQ(World().FindEntitiesByName("light").Count(), 1);

    // The first one in the map comes first, as after opening it.
    CMapNode* copy = m_Map.CloneObjects(std::array<CMapNode*, 1>{lamp})[0];
    EXPECT_EQ(World().FindEntitiesByName("light")[0], lamp);
    // "later" was created after the copy, so as its child the lamp now comes behind the copy, and
    // the order of the results has to follow.
    ASSERT_TRUE(m_Map.CreateNode<CMapNode>("later")->AddChild(lamp));
    EXPECT_EQ(World().FindEntitiesByName("light")[0], copy);
    m_Map.DeleteNodes(std::array<CMapNode*, 2>{lamp, copy});
    EXPECT_EQ(World().FindEntitiesByName("light").Count(), 0);
}

TEST_F(WorldTest, NodesWithTheSameNumberGetAnother) {
    auto *a = m_Map.CreateNode<CMapNode>("a"), *b = m_Map.CreateNode<CMapNode>("b");
    // Forces the clash that loading has to resolve; the names still tell the two nodes apart
    // afterwards.
    b->m_nNodeID = a->m_nNodeID;
    ASSERT_TRUE(m_Map.SaveMapFile("maps/twice.kmap"));
    CMapDoc loaded;
    std::vector<int> stages;
    // Takes down each stage once when it is reported several times in a row, so 2, 2, 3 becomes 2,
    // 3. The test thus depends on the order of the stages and not on how often each one reports.
    loaded.GetEventDispatcher().AddListener(
        kMapLoadProgress, {&stages, [](void* out, const void* event) {
                               auto& reported = *static_cast<std::vector<int>*>(out);
                               const MapLoadStage_t stage = static_cast<const EventMapLoadProgress_t*>(event)->stage;
                               if (reported.empty() || reported.back() != stage) reported.push_back(stage);
                           }});
    ASSERT_TRUE(loaded.LoadMapFile("maps/twice.kmap"));
    EXPECT_THAT(stages, testing::ElementsAre(2, 3, 4, 6, 10, 12, 13));
    const CMapWorld& world = *loaded.GetWorld();
    EXPECT_NE(world.FindNodeByName("a")->m_nNodeID, world.FindNodeByName("b")->m_nNodeID);
}

TEST_F(WorldTest, HasATypeOfMap) {
    // An unknown type such as "garden" is accepted but stored as "standard". The background type
    // has to stay last, as the keys written below are checked for it.
    for (const auto& [type, stored] :
         {std::pair{"Skybox", "skybox"}, {"garden", "standard"}, {"background", "background"}}) {
        EXPECT_TRUE(World().SetPropertyValue("Map Type", type));
        EXPECT_STREQ(World().m_MapUsageType.Get().String(), stored);
    }
    World().SetKeyValue("skyname", "night");
    KeyValues keys("world");
    EXPECT_TRUE(World().WriteEntityKeyValues(keys));
    EXPECT_EQ(keys.GetInt("backgroundMap"), 1);
    EXPECT_STREQ(keys.GetString("skyname"), "night");
}

TEST_F(WorldTest, RaysHitWhatTheMapShows) {
    CMapMesh* floor = MakeFloor({0, 0, 0});
    EXPECT_EQ(TraceDown(0.5f), floor);
    EXPECT_EQ(TraceDown(10.5f), nullptr);
    // No frame update follows the move, so the trace itself has to notice that the floor has left
    // its old place.
    floor->SetOrigin({10, 0, 0});
    EXPECT_EQ(TraceDown(0.5f), nullptr);
    EXPECT_EQ(TraceDown(10.5f), floor);
    // The direction has a length of 8, yet only its heading counts: the ray is 8 long in all, from
    // height 4 to -4, and meets the floor halfway.
    const auto hit = World().GetRayTracing().TraceLine({10.5f, 0.5f, 4}, {0, 0, -8}, 8);
    ASSERT_TRUE(hit);
    EXPECT_FLOAT_EQ(hit->fraction, 0.5f);
    EXPECT_EQ(hit->normal, Vector(0, 0, 1));
    SetFaceFlags(floor->GetPolyMesh(), floor->GetPolyMesh().GetAllFaces(), MAPFACE_HIDDEN, true);
    EXPECT_EQ(TraceDown(10.5f), nullptr);
    SetFaceFlags(floor->GetPolyMesh(), floor->GetPolyMesh().GetAllFaces(), MAPFACE_HIDDEN, false);
    EXPECT_EQ(TraceDown(10.5f), floor);
    m_Map.DeleteNode(floor);
    EXPECT_EQ(TraceDown(10.5f), nullptr);
}

TEST_F(WorldTest, RaysHitWhatInstancesRepeat) {
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    CMapMesh* floor = MakeFloor({0, 0, 0}, group);
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    EXPECT_EQ(TraceDown(0.5f), floor);
    instance->SetTarget(group);
    instance->SetOrigin({20, 0, 0});
    // The hit names the floor inside the group, not the instance that shows it there.
    EXPECT_EQ(TraceDown(20.5f), floor);
    EXPECT_EQ(TraceDown(0.5f), nullptr) << "the content itself isn't shown";
    instance->SetOrigin({30, 0, 0});
    EXPECT_EQ(TraceDown(20.5f), nullptr);
    EXPECT_EQ(TraceDown(30.5f), floor);
}

TEST_F(WorldTest, WhatNoInstanceShowsAnyMoreIsThereAgain) {
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    CMapMesh* floor = MakeFloor({0, 0, 0}, group);
    m_Map.FrameUpdate();
    const float size = World().GetWorldBounds().m_vMaxBounds.x;
    EXPECT_EQ(TraceDown(0.5f), floor);
    // Closes the fixture's step, so that the Undo below takes back only the instance and not the
    // floor as well.
    g_pDataModel->PopUndo();
    {
        const CUndoScope undo("Show");
        auto* instance = m_Map.CreateNode<CMapInstance>("instance");
        instance->SetTarget(group);
        // The copy lies far to the left and the original is no longer shown, so the right end of
        // the bounds has to shrink.
        instance->SetOrigin({-50, 0, 0});
    }
    m_Map.FrameUpdate();
    EXPECT_LT(World().GetWorldBounds().m_vMaxBounds.x, size);
    EXPECT_EQ(TraceDown(0.5f), nullptr);
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_EQ(World().GetWorldBounds().m_vMaxBounds.x, size);
    EXPECT_EQ(TraceDown(0.5f), floor);
    g_pDataModel->PushUndo("Test");
}

// After each edit, only what has changed is prepared again.
TEST_F(WorldTest, RaysMeetTheSameAsInAMapThatIsPreparedAnew) {
    g_pDataModel->PopUndo();
    CUniformRandomStreamImpl random;
    // A fixed seed repeats the same run, so the step and the x printed on a failure can be found
    // again.
    random.SetSeed(1);
    const auto pick = [&](int count) { return random.RandomInt(0, count - 1); };
    const auto edit = [&] {
        const CUndoScope step("Edit");
        const CUtlVector<CMapNode*> nodes = World().GetAllChildren();
        CMapNode* node = nodes.empty() ? nullptr : nodes[pick(nodes.Count())];
        auto* instance = ElementCast<CMapInstance>(node);
        auto* group = ElementCast<CMapGroup>(node);
        // Places lie at x from 0 to 29 2/3 in steps of a third and at whole heights from 0 to 89.
        // With y at 0, floors moved only along these axes stay under the probing rays at y 0.5.
        const Vector place(float(pick(90)) / 3, 0, float(pick(90)));
        const int kind = pick(12);
        // An empty map always gets a floor, so the cases below can rely on a node. If the chosen
        // node is a group, the new floor goes into it, otherwise it gets no parent.
        if (!node || kind < 2) return void(MakeFloor(place, group));
        switch (kind) {
        case 2: return void(m_Map.CreateNode<CMapGroup>("group", group));
        case 3:
        case 4: return void(group && m_Map.CreateNode<CMapInstance>("instance")->SetTarget(group));
        case 5: return m_Map.DeleteNode(node);
        // The new parent may be the node itself or one of its own children; the result is ignored,
        // as a refused move is a valid step here too.
        case 6: return void(nodes[pick(nodes.Count())]->AddChild(node));
        case 7: return node->SetForceHidden(pick(2));
        case 8: return void(instance && instance->SetTarget(nodes[pick(nodes.Count())]));
        case 9: return void(instance && (instance->SetShowsContent(pick(2)), true));
        default: return node->SetOrigin(place);
        }
    };
    for (int i = 0; i < 2000; ++i) {
        const int kind = pick(8);
        // Of eight draws, 0 is a redo, 1 an undo and the other six are edits.
        kind > 1 ? edit() : kind ? g_pDataModel->Undo() : g_pDataModel->Redo();
        // Two times out of three nothing is compared, so several changes pile up before the next
        // update has to cope with them together.
        if (pick(3)) continue;
        m_Map.FrameUpdate();
        CMapWorldRayTracing anew(World());
        // Also finds leftover or lost entries that none of the rays below would meet.
        EXPECT_EQ(World().GetRayTracing().Update().Instances().Count(), anew.Update().Instances().Count());
        for (float x = 0.25f; x < 40; ++x) {
            const auto hit = World().GetRayTracing().TraceLine({x, 0.5f, 999}, {0, 0, -1}, 2000);
            const auto expected = anew.TraceLine({x, 0.5f, 999}, {0, 0, -1}, 2000);
            // Compares heights and not nodes, because floors may lie in the same place and either
            // may be hit. A miss counts as -1 on both sides.
            ASSERT_EQ(hit ? hit->position.z : -1, expected ? expected->position.z : -1) << i << " " << x;
        }
    }
    g_pDataModel->PushUndo("Test");
}

TEST_F(WorldTest, RaysMeetWhatAPrefabShowsAlsoWhileItIsOpen) {
    MakeFloor({0, 0, 0});
    // The prefab below reads this map from its file, so the floor has to be saved first.
    ASSERT_TRUE(m_Map.SaveMapFile());
    CMapDoc town;
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    auto* prefab = town.CreateNode<CMapPrefab>("");
    prefab->SetTargetMapPath("maps/test.kmap");
    prefab->SetOrigin({100, 0, 0});
    using Scopes = std::vector<IMapEditScope*>;
    // The last round closes the prefab again, so both changes of state are covered, not just the
    // two states.
    for (const Scopes& open : {Scopes{}, Scopes{prefab}, Scopes{}}) {
        town.GetEditScopes().SetScopes(open);
        EXPECT_TRUE(town.GetWorld()->GetRayTracing().TraceLine({100.5f, 0.5f, 100}, {0, 0, -1}, 1000)) << open.size();
    }
}

TEST_F(WorldTest, RaysBesideAPointFindTheFloor) {
    MakeFloor({0, 0, 0});
    MakeFloor({0, 0, 5});
    const Vector points[] = {{1, 0.5f, 10}, {9, 0, 10}};
    const auto hits = TraceRaysAlongDirection(World().GetRayTracing().Update(), {0, 0, -1}, points, 0.1f);
    ASSERT_EQ(hits.size(), 2u);
    // Each ray can meet both floors, so eight hits need at least four rays around the point. They
    // are sorted by distance: from height 10, the floor at 5 comes first and the one at 0 last.
    EXPECT_GE(hits[0].size(), 8u);
    EXPECT_FLOAT_EQ(hits[0].front().distance, 5);
    EXPECT_FLOAT_EQ(hits[0].back().distance, 10);
    // A point that meets nothing still has its own, empty list, so results keep the order of the
    // points.
    EXPECT_TRUE(hits[1].empty());

    // Without multisampling, packed and unpacked rays have to give the same answers.
    tolmer_world_trace_multisample.m_Default = false;
    for (const bool isPacked : {false, true}) {
        tolmer_world_trace_pack_rays.m_Default = isPacked;
        const auto single = TraceRaysAlongDirection(World().GetRayTracing().Update(), {0, 0, -1}, points, 0);
        ASSERT_FALSE(single[0].empty()) << isPacked;
        EXPECT_FLOAT_EQ(single[0].back().distance, 10) << isPacked;
        EXPECT_TRUE(single[1].empty()) << isPacked;
    }
    // These settings are global, so they are put back for the tests that run later.
    tolmer_world_trace_multisample.m_Default = true;
    tolmer_world_trace_pack_rays.m_Default = false;
}

TEST_F(WorldTest, ReadsWhatTheGameSaysAboutMaps) {
    KeyValues file("");
    ASSERT_TRUE(file.LoadFromBuffer("gameinfo",
                                    R"("GameInfo" { "Tolmer" { "DefaultTextureScale" "0" "DefaultGridTileSet" "\\/a\b"
        "UsesBakedLighting" "2" "GameFeatureSet" "lumbrik" "OverlayBoxSize" "4.5" }
        "ResourceCompiler" { "DefaultMapBuilders" { "nav" "1" "vis" "0" } } })"));
    // The buffer's top key is a child of the file's root, and it is this child that is read.
    const CEditorGameConfig config = CEditorGameConfig::Read(&file.SubKeys().front());
    // A scale of 0 is replaced by 0.25, while the box size above 0 is taken as it is.
    EXPECT_FLOAT_EQ(config.m_flDefaultTextureScale, 0.25f);
    EXPECT_FLOAT_EQ(config.m_flOverlayBoxSize, 4.5f);
    // Leading slashes are dropped and backslashes turned into slashes.
    EXPECT_STREQ(config.m_DefaultGridTileSet.Get(), "a/b");
    EXPECT_TRUE(config.m_bUsesBakedLightingPerVertex);
    std::string builders;
    for (const char* name : config.m_DefaultMapBuilders) builders += std::string(name) + " ";
    // The file adds to the default builders and takes away from them: "nav" is switched on, "vis"
    // is left out, and world and phys stay without being mentioned.
    EXPECT_EQ(builders, "world phys nav ");
    EXPECT_FALSE(config.IsFeatureAvailable(1 << 11));
    EXPECT_TRUE(config.IsFeatureAvailable(1 << 3));
    EXPECT_FALSE(config.IsFeatureAvailable(1 << 2));
    // A mask of 0 asks for no feature, so it passes with any set.
    EXPECT_TRUE(config.IsFeatureAvailable(0));
    EXPECT_EQ(CEditorGameConfig::Read(nullptr).m_DefaultMapBuilders.size(), 3u);
}

} // namespace
