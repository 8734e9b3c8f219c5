/*
 * Checks how entities of a map document behave when they are edited, copied, moved between maps,
 * saved, hit by rays and handed to the build. The fixture loads a small set of entity classes, and
 * the tests make entities of these by name, set keys on them and look at what follows. Much of it
 * is about references: keys that hold a name, a node's number or a resource must still lead to the
 * right thing after a clone, a move or a merge. Options, the tool service and asset classes are
 * global, so what a test changes there has to be put back.
 */
#include "fgdlib/parser.h"
#include "iface/assetsystem.h"
#include "iface/toolservice.h"
#include "mapdoc/connections/graphconnections.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapassetclasses.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/nodereference.h"
#include "mapdoc/nodestate.h"
#include "mapdoc/resources.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/transformoperation.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

namespace {

struct EntityTest : MapDocTest {
    // The static is initialized by the first fixture and keeps the result of the load. Later
    // fixtures load nothing again, but if the first load failed, the expectation below fails in
    // them too. A class that a new test needs goes into this text, not into the test.
    EntityTest() {
        static const bool isFirst = [this] {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses);
            m_Workspace.Write("game/village/more.fgd", R"(
                @SolidClass = func_door : "Door" [ targetname(target_source) : "Name" ]
                @SolidClass metadata { render_as_world_but_physics_as_entity = true } = func_wall : "Wall" [ ]
                @PointClass size(-4 -4 0, 4 4 72) color(0 200 0) = path_corner [ target(target_destination) : "Next" ]
                @PointClass = info_node : "Node" [ ]
                @PointClass = info_node_air : "Air" [ nodeid(integer) : "ID" ]
                @PointClass = npc_cart : "Cart" [
                    class_data(resource:kdata) { asset_specific_keys_destination = "data_keys" } : "Data" ]
                @NPCClass = npc_guard : "Guard" [ targetname(target_source) : "Name" ]
                @PointClass = npc_order : "Order" [ ability(npc_ability_name) : "Ability" ]
                @PointClass = point_pulse : "Graph" [
                    targetname(target_source) : "Name"
                    graph(resource:kpulse) { asset_specific_keys_destination = "graph_keys" } : "Graph" ]
                @PointClass = info_node_link : "Link" [ from(node_dest) : "From"  to(node_dest) : "To" ]
                @PointClass = info_mxvr_toner_path_node : "Toner" [ target(target_destination) : "Next" ]
                @PointClass = prop_static : "Prop" [ solid(boolean) : "Solid" : 1  count(integer) : "Count" : 3 ]
                @PointClass halfgridsnap = ceiling_fan : "Fan" [ angles(angle) : "Angles" : "0 90 0" ]
                @PointClass metadata { editor_only = 1 } = info_comment : "Comment" [ ])");
            FGDErrors_t errors;
            const CUtlString files[] = {"more.fgd"};
            return LoadFGDFiles(GetEditorOptions().GetGameDataForModify(), files, errors);
        }();
        EXPECT_TRUE(isFirst);
    }
    // GetMapAssetClasses() is reached without a map, so a class that one test fills by resource
    // name would otherwise be there for the next one.
    ~EntityTest() override { ForgetMapAssetClasses(); } // as the last disconnect does
    // The class is set before the name. Without a name no targetname is set, which matters to
    // tests that compare entities or look them up by name.
    CMapEntity* Make(const char* gameClass, const char* name = "") {
        auto* entity = m_Map.CreateNode<CMapEntity>("");
        entity->SetGameClassName(gameClass);
        if (*name) entity->SetTargetName(name);
        return entity;
    }
    // Gives back the copy of the last source alone. Tests that need the other copies call
    // CloneObjects themselves, whose result is in the order of the sources.
    CMapEntity* Clone(std::vector<CMapNode*> sources) {
        return ElementCast<CMapEntity>(m_Map.CloneObjects(sources).back());
    }
    // Open during the whole test body, so edits are made as a user's would be. Being a member of
    // the derived struct, it is closed before the base is destroyed.
    const CUndoScope m_Undo{"Test"};
};

// Of the classes asked here, ceiling_fan alone is declared with halfgridsnap. An entity without a
// class name must answer too, with false.
TEST_F(EntityTest, ClassesSayHowTheySnap) {
    EXPECT_TRUE(Make("ceiling_fan")->UsesHalfGridSnap());
    EXPECT_FALSE(Make("prop_static")->UsesHalfGridSnap());
    EXPECT_FALSE(Make("")->UsesHalfGridSnap());
}

// While the option is on, a prop is visible just when its visoccluder key is 1. The values go 0,
// 1, 0 so that both the change to visible and the change back are seen, each after a FrameUpdate.
TEST_F(EntityTest, PropsThatBecomeVisBlockersAreShownAsSuch) {
    CMapEntity* prop = Make("prop_static");
    GetEditorOptions().m_bShowVisBlockersOnly = true;
    for (const char* blocks : {"0", "1", "0"}) {
        prop->SetKeyValue("visoccluder", blocks);
        m_Map.FrameUpdate();
        EXPECT_EQ(prop->IsVisible(), *blocks == '1');
    }
    // The option outlives the test. A failed EXPECT does not return, so this line is reached even
    // when the loop above finds something wrong.
    GetEditorOptions().m_bShowVisBlockersOnly = false;
}

// The callback fills what would otherwise be empty: groups get a child and meshes get a grid,
// before the common checks run on the node.
TEST_F(EntityTest, AllTypesOfNodes) {
    TestAllMapNodeTypes([](CMapNode& node) {
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("", &node);
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
    });
}

// A solid entity lives as long as it has a mesh. Deleting the first of two leaves the door,
// deleting the second takes the door with it, and its other child, the lamp, moves up to the world
// instead of being lost.
TEST_F(EntityTest, GoesWithItsLastMesh) {
    CMapEntity* door = Make("func_door");
    CMapNode* meshes[2];
    for (CMapNode*& mesh : meshes) {
        mesh = m_Map.CreateNode<CMapMesh>("", door);
        static_cast<CMapMesh*>(mesh)->GetPolyMesh() = MakeGrid(1, 1);
    }
    auto* lamp = m_Map.CreateNode<CMapNode>("lamp", door);
    // The door is gone by the end, so its pointer can't be asked then. A handle can still be
    // looked up, and gives null once the element has been removed.
    const DmElementHandle_t handle = door->GetHandle();
    m_Map.DeleteNode(meshes[0]);
    EXPECT_TRUE(g_pDataModel->GetElement(handle));
    m_Map.DeleteNode(meshes[1]);
    EXPECT_FALSE(g_pDataModel->GetElement(handle));
    EXPECT_EQ(lamp->GetParent(), m_Map.GetWorld());
}

// The three keys are saved as plain text keys. Loading has to move them into the fields and take
// them out of the keys, or the place would be stored twice and the two could come to differ.
TEST_F(EntityTest, OldMapsHaveThePlaceAmongTheKeys) {
    CMapEntity* lamp = Make("light_lamp");
    lamp->SetKeyValue("origin", "10 20 30");
    lamp->SetKeyValue("angles", "0 90 0");
    lamp->SetKeyValue("scales", "2 2 2");
    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    const auto* same = ElementCast<CMapEntity>(loaded.GetWorld()->FindNodeByReferenceID(lamp->m_nReferenceID));
    ASSERT_TRUE(same);
    EXPECT_EQ(same->GetOrigin(), Vector(10, 20, 30));
    EXPECT_EQ(same->GetAngles(), (QAngle{0, 90, 0}));
    EXPECT_EQ(same->GetScales(), Vector(2, 2, 2));
    for (const char* key : {"origin", "angles", "scales"}) EXPECT_EQ(same->GetKeyValue(key), nullptr) << key;
    // The test never sets radius, so this shows that other keys remain when the three are taken
    // out.
    EXPECT_STREQ(same->GetKeyValue("radius"), "5");
}

// The class gives the fan a yaw of 90, and zero angles look the same as angles nobody has set. If
// loading filled in the default for zero angles, the fan would turn back to 90.
TEST_F(EntityTest, ATurnToZeroIsKept) {
    CMapEntity* fan = Make("ceiling_fan");
    EXPECT_EQ(fan->GetAngles(), (QAngle{0, 90, 0})) << "as its class says";
    fan->SetAngles({});
    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    EXPECT_EQ(loaded.GetWorld()->FindNodeByReferenceID(fan->m_nReferenceID)->GetAngles(), QAngle());
}

TEST_F(EntityTest, KeysSayWhatItLooksLike) {
    CMapEntity* prop = Make("prop_static", "crate");
    prop->SetKeyValue("model", "models/boxes/crate01.kmdl");
    EXPECT_EQ(prop->GetDisplayName(), "Entity: prop_static <crate> (crate01)");
    // A component beyond 255 wraps: 300 - 256 = 44. An alpha that is no number, or is empty,
    // counts as 255, and a color with two components instead of three is dropped for white.
    static constexpr struct {
        const char *color, *alpha;
        Color expected;
    } cases[] = {
        {"1 2 3", "128", {1, 2, 3, 128}}, {"300 0 0", "x", {44, 0, 0, 255}}, {"1 2", "", {255, 255, 255, 255}}};
    for (const auto& c : cases) {
        prop->SetKeyValue("rendercolor", c.color);
        prop->SetKeyValue("renderamt", c.alpha);
        EXPECT_EQ(prop->GetRenderColor(), c.expected) << c.color;
    }
    // The group named Default gives the same token as no group at all.
    prop->SetKeyValue("lightgroup", "Default");
    EXPECT_EQ(prop->GetLightGroupToken(), CUtlStringToken());
    // Without the key there is no lighting origin. With it, the value is looked up as the name of
    // an entity, whose origin is the answer.
    EXPECT_FALSE(FindLightingOrigin(*prop));
    Make("light_lamp", "lamp")->SetOrigin({1, 2, 3});
    prop->SetKeyValue("lightingorigin", "lamp");
    EXPECT_EQ(FindLightingOrigin(*prop), Vector(1, 2, 3));
    EXPECT_TRUE(prop->EvaluateEnableFunction("NotModelHasAnimgraph"));
    EXPECT_TRUE(prop->EnableFunctionUses("UsingAnimgraph", "USE_ANIMGRAPH"));
    // A copy is equivalent to its source, a bare prop of the same class is not, since it lacks the
    // keys set above.
    EXPECT_TRUE(prop->IsEquivalentTo(*Clone({prop})));
    EXPECT_FALSE(prop->IsEquivalentTo(*Make("prop_static")));
    // Nothing but the class name is set on these two, and that difference is enough.
    EXPECT_FALSE(Make("unknown")->IsEquivalentTo(*Make("also_unknown")));
}

// The answer contains the subclass that was asked for, so the choices tell which name the order
// has passed on.
TEST_F(EntityTest, TheGameKnowsWhatCharactersCanDo) {
    struct Game final : IToolService {
        const char* GetLinkedEntityClass(const char*) override { return nullptr; }
        void GetNPCAbilities(const char* subclass, CUtlVector<CUtlString>& names) override {
            names.push_back(*subclass ? std::string("jump of ") + subclass : "all");
        }
    } game;
    // game lives on the stack, so the global pointer must be put back before the test ends. The
    // checks up to there are EXPECTs, which don't return early; an ASSERT in between could leave
    // the pointer dangling.
    const auto before = std::exchange(g_pToolService, &game);
    CMapEntity* order = Make("npc_order");
    // Gives the text of the first choice, or an empty string when there is none, so that a missing
    // list fails the comparison instead of reading past the end.
    const auto getChoices = [order] {
        CUtlVector<ToolAttrStringChoice_t> choices;
        EXPECT_TRUE(order->GetPropertyChoices("ability", choices));
        return choices.empty() ? CUtlString() : choices[0].text;
    };
    EXPECT_EQ(getChoices(), "all");
    CMapEntity* guard = Make("npc_guard", "guard");
    // The order finds the guard by the name in this key. It then asks for the guard's class, until
    // the guard has a subclass_name, which takes precedence.
    order->SetKeyValue("m_iszNPC", "guard");
    EXPECT_EQ(getChoices(), "jump of npc_guard");
    guard->SetKeyValue("subclass_name", "archer");
    EXPECT_EQ(getChoices(), "jump of archer");
    g_pToolService = before;
}

// An entity with meshes keeps no scale of its own but hands it to them, while a point entity keeps
// it.
TEST_F(EntityTest, MeshesTakeTheScaleOfTheirEntity) {
    CMapEntity *door = Make("func_door"), *lamp = Make("light_lamp");
    auto* leaf = m_Map.CreateNode<CMapMesh>("leaf", door);
    leaf->GetPolyMesh() = MakeGrid(1, 1);
    leaf->SetOrigin({4, 0, 0});
    // The scale goes into the leaf: its x of 4 becomes 8, and the door's own scale reads 1 again.
    // Were it kept in both places, the mesh would be scaled twice.
    door->SetScales({2, 2, 2});
    EXPECT_EQ(door->GetScales(), Vector(1, 1, 1));
    EXPECT_EQ(leaf->GetOrigin(), Vector(8, 0, 0));
    EXPECT_FALSE(door->IsPointEntity());
    EXPECT_EQ(door->GetBuildInfo().entityMeshes, MapEntityMeshes::PartsOfEntity);
    EXPECT_EQ(lamp->GetBuildInfo().entityMeshes, MapEntityMeshes::None);

    // Scaling is about the origin of the map here, so the lamp's place is scaled as well: x goes
    // from 1 to 2. The scales themselves come out of a matrix, hence the tolerance.
    lamp->SetOrigin({1, 0, 0});
    const TransformOperation_t grow{.kind = TransformOperation_t::Scale, .scale = {2, 3, 4}};
    lamp->DoTransform(KMatrixFrom3x4(grow.GetMatrix()));
    EXPECT_LT((lamp->GetScales() - Vector(2, 3, 4)).Length(), 1e-4f);
    EXPECT_EQ(lamp->GetOrigin(), Vector(2, 0, 0));
    // A solid class has no scale of its own, so the change of class sets it back to 1.
    lamp->ChangeGameClass("func_door");
    EXPECT_EQ(lamp->GetScales(), Vector(1, 1, 1));
    // The leaf is at x = 8, which is 6 from the center at x = 2. A quarter turn brings that 6 onto
    // y, which gives (2, 6, 0).
    const TransformOperation_t turn{.kind = TransformOperation_t::Rotate, .degrees = 90, .center = {2, 0, 0}};
    door->DoTransform(KMatrixFrom3x4(turn.GetMatrix()));
    // func_wall has the metadata to be rendered as world, so its meshes are built another way than
    // the door's. The change of class must leave the turn as it is.
    door->ChangeGameClass("func_wall");
    EXPECT_EQ(door->GetBuildInfo().entityMeshes, MapEntityMeshes::DrawnAsWorld);
    EXPECT_LT((leaf->GetOrigin() - Vector(2, 6, 0)).Length(), 1e-4f);
    EXPECT_NEAR(door->GetAngles().y, 90, 1e-3f);
}

// A drag restores the first state and applies the whole move again each time. Three rounds of 10
// must therefore give 10, not 30, and the key goes from 1 to 11; had Restore left out the keys, it
// would be at 31.
TEST_F(EntityTest, PlacesInKeysMoveAlongOnce) {
    CMapEntity* lamp = Make("light_lamp");
    lamp->SetKeyValue("place", "1 2 3");
    const CMapNodeState before(std::array<CMapNode*, 1>{lamp});
    const TransformOperation_t move{.move = {10, 0, 0}};
    for (int i = 0; i < 3; ++i) {
        before.Restore();
        lamp->DoTransform(KMatrixFrom3x4(move.GetMatrix()));
    }
    EXPECT_EQ(lamp->GetOrigin(), Vector(10, 0, 0));
    EXPECT_STREQ(lamp->GetKeyValue("place"), "11 2 3");
}

// The corner's box comes from the size in its class, the lamp's reaches 8 to each side that is
// checked.
TEST_F(EntityTest, ABoxStandsForWhatShowsNothing) {
    CMapEntity *corner = Make("path_corner"), *lamp = Make("light_lamp");
    EXPECT_EQ(corner->GetOwnBox()->m_vMaxBounds, Vector(4, 4, 72));
    EXPECT_EQ(lamp->GetOwnBox()->m_vMaxBounds, Vector(8, 8, 8));
    lamp->SetOrigin({100, 0, 0});
    // The ray runs along x from -50 to 150, one unit above the ground. It meets the corner's box
    // at the origin first, then the lamp's at 100 - 8 = 92, so the lamp is the second result.
    CHitTestQuery query({.start = {{-50, 0, 1}}, .delta = {{200, 0, 0}}, .startOffset = {}, .extents = {}});
    HitTestTree(*m_Map.GetWorld(), query);
    ASSERT_EQ(query.GetResults().size(), 2u);
    EXPECT_EQ(query.GetResults()[1].owner, lamp);
    EXPECT_EQ(query.GetResults()[1].position, Vector(92, 0, 1));
}

// --- Rows of entities -----------------------------------------------------------------------------------

TEST_F(EntityTest, ACopiedCornerGoesIntoThePath) {
    // The copy is put between the corner and its next one: a1 -> b becomes a1 -> a2 -> b. The
    // number at the end of the name is counted up for the copy.
    CMapEntity *a = Make("path_corner", "a1"), *b = Make("path_corner", "b");
    a->SetKeyValue("target", "b");
    const CMapEntity* copy = Clone({a});
    EXPECT_STREQ(copy->GetTargetName(), "a2");
    EXPECT_STREQ(copy->GetKeyValue("target"), "b");
    EXPECT_STREQ(a->GetKeyValue("target"), "a2");
    // A corner that leads to itself has no next one to hand on, so its copy gets an empty target.
    b->SetKeyValue("target", "b");
    EXPECT_STREQ(Clone({b})->GetKeyValue("target"), "");
    Clone({a, b});
    EXPECT_STREQ(a->GetKeyValue("target"), "a2") << "several copies stand alone";
    CMapDoc other;
    ASSERT_TRUE(other.NewMap("maps/other.kmap"));
    CMapNode* const corner = a;
    EXPECT_EQ(other.CloneObjects(std::span(&corner, 1), other.GetWorld()).Count(), 1);
    EXPECT_STREQ(a->GetKeyValue("target"), "a2") << "nor does a copy in another map change this one";
}

// There are two kinds of numbers: m_nNodeID, which nodes have in the editor, and the nodeid key,
// which from and to of a link refer to. info_node gets such a key although its class declares
// none, a link gets none.
TEST_F(EntityTest, CopiedLinksLeadToCopiedNodes) {
    CMapEntity *from = Make("info_node"), *to = Make("info_node"), *link = Make("info_node_link");
    EXPECT_NE(from->GetKeyValueInt("nodeid"), to->GetKeyValueInt("nodeid"));
    EXPECT_EQ(link->GetKeyValue("nodeid"), nullptr);
    const int declared = Make("info_node_air")->GetKeyValueInt("nodeid");
    EXPECT_GT(declared, to->GetKeyValueInt("nodeid")) << "its default is no number";
    EXPECT_GT(Make("info_node_air")->GetKeyValueInt("nodeid"), declared);
    link->SetKeyValue("from", from->GetKeyValue("nodeid"));
    link->SetKeyValue("to", to->GetKeyValue("nodeid"));
    // The link and one of its two ends are copied. The copied end gets a new number, which the new
    // link must follow, while its other end still leads to the node that was not copied.
    CMapNode* const sources[] = {link, from};
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(sources);
    const auto *newLink = ElementCast<CMapEntity>(copies[0]), *newFrom = ElementCast<CMapEntity>(copies[1]);
    EXPECT_GT(newFrom->GetKeyValueInt("nodeid"), to->GetKeyValueInt("nodeid"));
    EXPECT_EQ(newLink->GetKeyValueInt("from"), newFrom->GetKeyValueInt("nodeid"));
    EXPECT_EQ(newLink->GetKeyValueInt("to"), to->GetKeyValueInt("nodeid"));

    // The same is done into another map, with and without references being kept. Kept numbers need
    // AvoidNodeIDsOf first, or a number from the old map might already belong to something in the
    // new one.
    for (const uint32_t flags : {uint32_t(0), uint32_t(CMapDoc::CLONE_KEEP_REFERENCES)}) {
        CMapDoc other; // whose numbers begin anew
        ASSERT_TRUE(other.NewMap("maps/other.kmap"));
        if (flags) other.GetWorld()->AvoidNodeIDsOf(*m_Map.GetWorld());
        CMapNode *const both[] = {to, link, from}, *const one[] = {to, link};
        // Tells where the copied link leads: the index of the copy with that nodeid, 100 if it
        // still has the number of the original from, or -1 for neither. The link has to be at
        // index 1 of the sources. The default of -2 keeps copies without a nodeid from matching.
        const auto follow = [&](std::span<CMapNode* const> copied, const char* key) {
            const CUtlVector<CMapNode*> made = other.CloneObjects(copied, other.GetWorld(), flags);
            const int number = ElementCast<CMapEntity>(made[1])->GetKeyValueInt(key);
            for (int i = 0; i < made.Count(); ++i)
                if (ElementCast<CMapEntity>(made[i])->GetKeyValueInt("nodeid", -2) == number) return i;
            return number == from->GetKeyValueInt("nodeid") ? 100 : -1;
        };
        // In both, to is at index 0 and from at index 2, so these are the answers of a link that
        // follows its copied ends.
        EXPECT_EQ(follow(both, "from"), 2);
        EXPECT_EQ(follow(both, "to"), 0);
        EXPECT_EQ(follow(one, "to"), 0);
        // from is not copied here. Its number stays if references are kept, otherwise the link
        // must not go on pointing to a number that means nothing in this map.
        EXPECT_EQ(follow(one, "from"), flags ? 100 : -1);
    }
}

// Nodes go over to the other map one at a time, so a link may come before or after its ends. Both
// orders must work.
TEST_F(EntityTest, DraggedLinksLeadToTheNodesThatAreDraggedAlong) {
    for (const bool isLinkFirst : {false, true}) {
        CMapEntity *from = Make("info_node"), *to = Make("info_node"), *link = Make("info_node_link");
        link->SetKeyValue("from", from->GetKeyValue("nodeid"));
        link->SetKeyValue("to", to->GetKeyValue("nodeid"));
        CMapEntity *lamp = Make("light_lamp"), *next = Make("light_lamp");
        // This key refers to m_nNodeID, not to a nodeid key, so both kinds of numbers are tested.
        // The lamp is moved before the one it leads to.
        lamp->SetKeyValueInt("nextlamp", next->m_nNodeID);
        CMapDoc other; // with nodes of the same numbers
        ASSERT_TRUE(other.NewMap("maps/other.kmap"));
        // These take the low numbers, so the moved nodes have to be renumbered, and the keys of
        // the link with them.
        for (int i = 0; i < 9; ++i) other.CreateNode<CMapEntity>("")->SetGameClassName("info_node");
        for (CMapNode* node :
             std::vector<CMapNode*>{isLinkFirst ? link : from, to, lamp, isLinkFirst ? from : link, next})
            ASSERT_TRUE(other.GetWorld()->AddChild(node));
        // Null unless exactly one entity has the number. A link whose number is shared with a node
        // of the other map fails as well as one that leads nowhere.
        const auto find = [&](const char* key) {
            const auto found = other.GetWorld()->FindEntitiesByKeyValue("nodeid", link->GetKeyValue(key));
            return found.Count() == 1 ? found[0] : nullptr;
        };
        EXPECT_EQ(find("from"), from);
        EXPECT_EQ(find("to"), to);
        EXPECT_EQ(other.GetWorld()->FindNodeByID(lamp->GetKeyValueInt("nextlamp")), next);
    }
}

TEST_F(EntityTest, LinksOfACollapsedPrefabLeadToItsNodes) {
    const CMapEntity *from = Make("info_node"), *to = Make("info_node");
    CMapEntity* link = Make("info_node_link");
    link->SetKeyValue("from", from->GetKeyValue("nodeid"));
    link->SetKeyValue("to", to->GetKeyValue("nodeid"));
    // The prefab below reads the map from its path, so it has to be saved first.
    ASSERT_TRUE(m_Map.SaveMapFile());
    CMapDoc town;
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    // The second round brings in the same numbers as the first. The nodes need new ones, as the
    // last check of the loop shows, and the link must go along with its own group, not with the
    // earlier one.
    for (int i = 0; i < 2; ++i) {
        auto* prefab = town.CreateNode<CMapPrefab>("prefab");
        prefab->SetTargetMapPath("maps/test.kmap");
        const auto nodes = prefab->CollapseToGroup()->GetAllChildrenOfType<CMapEntity>();
        ASSERT_EQ(nodes.Count(), 3);
        EXPECT_EQ(nodes[2]->GetKeyValueInt("from"), nodes[0]->GetKeyValueInt("nodeid"));
        EXPECT_EQ(nodes[2]->GetKeyValueInt("to"), nodes[1]->GetKeyValueInt("nodeid"));
        EXPECT_EQ(town.GetWorld()->FindEntitiesByKeyValue("nodeid", nodes[0]->GetKeyValue("nodeid")).Count(), 1);
    }
}

// Both have added nodes to a group of their own, beginning with the same numbers, and the second one more of them. So
// has somebody else, whose work was merged at the same time.
TEST_F(EntityTest, MergedMapsLeadToWhatEachOfTwoPeopleHasMeant) {
    // Writes a group whose entities are numbered from 5 on, so the groups made here clash with
    // each other. An item of the list starts with the value of classname and may go on with
    // further attributes, since it is put right behind "classname" "string".
    const auto makeGroup = [](const char* groupID, std::initializer_list<const char*> keysOfEntities) {
        std::string text =
            std::string(R"("MapNode" { "nodeID" "int" ")") + groupID + "\" \"children\" \"element_array\" [";
        int id = 5;
        for (const char* keys : keysOfEntities) {
            if (id > 5) text += ",";
            text += R"("CMapEntity" { "nodeID" "int" ")" + std::to_string(id++) +
                    R"(" "entity_properties" "EditGameClassProps" { "classname" "string" )" + keys + " } }";
        }
        return text + "] }";
    };
    // The link refers to nodeid 1 and 2. The 8 of nextlamp is the nodeID of the fourth entity, 5 +
    // 3, which is the first lamp in each of the groups below.
    constexpr const char *kNode1 = R"("info_node" "nodeid" "string" "1")",
                         *kNode2 = R"("info_node" "nodeid" "string" "2")",
                         *kLink = R"("info_node_link" "from" "string" "1" "to" "string" "2")",
                         *kLamp = "\"light_lamp\"", *kBeforeLamp = R"("light_lamp" "nextlamp" "string" "8")";
    m_Workspace.Write("content/village/maps/merged.kmap",
                      "<!-- dmx encoding keyvalues2_noids 4 format kmap 35 -->\n\"CMapRootElement\" { \"world\" "
                      "\"CMapWorld\" { \"children\" \"element_array\" [" +
                          makeGroup("2", {kNode1, kNode2, kLink, kLamp, kBeforeLamp}) + "," +
                          makeGroup("3", {kNode1, kNode2, kLink, kLamp, kLamp, kBeforeLamp}) + "," +
                          makeGroup("4", {kNode1, kNode2, kLink, kLamp, kBeforeLamp}) + "] } }");
    CMapDoc map;
    ASSERT_TRUE(map.LoadMapFile("maps/merged.kmap"));
    // One set for each kind of number, kept across the groups: a number that is given out twice
    // makes insert return false.
    std::set<int> numbers, infoNumbers;
    for (const CMapNode* group : map.GetWorld()->GetChildNodes()) {
        const auto nodes = group->GetAllChildrenOfType<CMapEntity>();
        for (const CMapEntity* node : nodes) EXPECT_TRUE(numbers.insert(node->m_nNodeID).second);
        EXPECT_EQ(nodes[2]->GetKeyValueInt("from"), nodes[0]->GetKeyValueInt("nodeid"));
        EXPECT_EQ(nodes[2]->GetKeyValueInt("to"), nodes[1]->GetKeyValueInt("nodeid"));
        EXPECT_TRUE(infoNumbers.insert(nodes[0]->GetKeyValueInt("nodeid")).second);
        // The lamp with the key is last in each group, at index 4 or 5, so back() finds it in the
        // longer one too.
        EXPECT_EQ(nodes.back()->GetKeyValueInt("nextlamp"), nodes[3]->m_nNodeID);
    }
}

// The row is a -> b -> c -> d. Removing b makes a lead to c, and removing c then makes it lead to
// d, so the second step rests on the first.
TEST_F(EntityTest, ARemovedNodeLeavesNoGap) {
    CMapEntity* row[4];
    for (int i = 0; i < 4; ++i) row[i] = Make("info_mxvr_toner_path_node", std::string(1, char('a' + i)).c_str());
    row[0]->SetKeyValue("target", "b");
    row[1]->SetKeyValue("target", "c");
    row[2]->SetKeyValue("target", "d");
    m_Map.DeleteNode(row[1]);
    EXPECT_STREQ(row[0]->GetKeyValue("target"), "c");
    // The row has to be closed without undo as well, not just when the deletion is recorded.
    const CDisableUndo disableUndo; // as tools edit
    m_Map.DeleteNode(row[2]);
    EXPECT_STREQ(row[0]->GetKeyValue("target"), "d");
}

// --- Instances ------------------------------------------------------------------------------------------

TEST_F(EntityTest, OnlyOpenInstancesLetOneIn) {
    // The lamp stands at the origin inside the group. The instance shows that group 100 further
    // along x and tinted red, so one lamp is seen in two places.
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    auto* lamp = Make("light_lamp", "lamp");
    group->AddChild(lamp);
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->SetOrigin({100, 0, 0});
    instance->m_TintColor = {255, 0, 0, 255};
    instance->ShowNode(*group);
    // The ray starts at x = 50, past the source lamp, and so meets just the one in the instance,
    // at 100 - 8 = 92. at() throws if there is no hit, where an index would read past the end.
    const auto hit = [&] {
        CHitTestQuery query({.start = {{50, 0, 1}}, .delta = {{200, 0, 0}}, .startOffset = {}, .extents = {}});
        HitTestTree(*m_Map.GetWorld(), query);
        EXPECT_EQ(query.GetResults().size(), 1u);
        EXPECT_EQ(query.GetResults().at(0).position, Vector(92, 0, 1));
        return query.GetResults().at(0);
    };
    // A closed instance answers for all that it shows. Once it is an edit scope, the lamp itself
    // is hit, and the path names the instance it was seen through, without which its place would
    // be unknown.
    EXPECT_EQ(hit().owner, instance);
    m_Map.GetEditScopes().SetScopes({instance});
    EXPECT_EQ(hit().owner, lamp);
    EXPECT_EQ(hit().path, std::vector<void*>{instance});
    m_Map.GetEditScopes().SetScopes({});
    // Collapsing turns what was shown into real nodes with the instance's offset and tint. The one
    // child left in the world is the new group: the instance and the source group are both gone.
    CMapNode* collapsed = instance->CollapseToGroup();
    ASSERT_TRUE(collapsed);
    EXPECT_EQ(m_Map.GetWorld()->GetChildNodes().Count(), 1) << "nobody shows the source any more";
    const auto* copy = ElementCast<CMapEntity>(collapsed->GetChildNodes().at(0));
    EXPECT_EQ(copy->GetOrigin(), Vector(100, 0, 0));
    EXPECT_EQ(copy->GetRenderColor(), (Color{255, 0, 0, 255}));
}

// Find takes a node to search from, and gives null if the target is of another type than asked
// for. Remap swaps the target by the table, here from b to a.
TEST_F(EntityTest, ReferencesFindTheirNode) {
    CMapEntity *a = Make("light_lamp"), *b = Make("light_lamp");
    CMapNodeReference reference;
    reference.SetTarget(b);
    EXPECT_EQ(reference.Find<CMapEntity>(*a), b);
    EXPECT_EQ(reference.Find<CMapGroup>(*a), nullptr);
    reference.Remap({{b, a}}, false);
    EXPECT_EQ(reference.Find(*b), a);
    reference.SetOwner(*a);
    reference.SetTargetNodeID(b->m_nNodeID);
    EXPECT_EQ(reference.GetTargetNodeID(), b->m_nNodeID);
    // No node has this ID. The reference becomes equal to an empty one instead of keeping the
    // number.
    reference.SetTargetNodeID(12345);
    EXPECT_EQ(reference, CMapNodeReference());
}

// A binding is an output of the graph's own entity, a handler listens to an output of another one.
// The graph is filled in by hand under its resource name, and the key of the gate leads to it.
TEST_F(EntityTest, GraphsAddToWhatOutputsDo) {
    CResourceName name;
    ASSERT_TRUE(name.Set("pulse/gate.kpulse"));
    CFGDClass& graph = GetMapAssetClasses().FindOrCreateClass(name);
    graph.m_Bindings = {{"", "OnOpened", "bell", "Ring", "3"}};
    graph.m_OutputHandlers = {{"button", "OnPressed", "", "Open", ""}, {"door", "OnPressed", "", "Close", ""}};
    CMapEntity* gate = Make("point_pulse", "gate");
    gate->SetKeyValue("graph", "pulse/gate.kpulse");
    // The entity is named button, so it gets the first handler and not the one for door. Its
    // connection leads back to the gate, with the handler's name as the input.
    const std::vector<GraphConnection_t> own = FindGraphConnections(*gate),
                                         others = FindGraphConnections(*Make("func_door", "button"));
    ASSERT_TRUE(own.size() == 1 && others.size() == 1);
    EXPECT_TRUE(own[0].connection.DoesTheSameAs(
        {.outputName = "OnOpened", .targetName = "bell", .inputName = "Ring", .overrideParam = "3"}));
    EXPECT_TRUE(
        others[0].connection.DoesTheSameAs({.outputName = "OnPressed", .targetName = "gate", .inputName = "Open"}));
    EXPECT_EQ(others[0].graphOwner, gate);
}

// The type of a declared key decides which edits touch its value: names for Actor, names or
// classes for Any, node IDs for Node, resources for Sign, while Text is left alone.
TEST_F(EntityTest, KeysThatAssetsDeclareFollowWhatTheyName) {
    CResourceName name;
    ASSERT_TRUE(name.Set("pulse/scene.kpulse"));
    CFGDClass& graph = GetMapAssetClasses().FindOrCreateClass(name);
    for (const auto& [key, type] : {std::pair("Actor", FGD_TARGET_DESTINATION),
                                    {"Any", FGD_TARGET_NAME_OR_CLASS},
                                    {"Text", FGD_STRING},
                                    {"Node", FGD_NODE_ID},
                                    {"Sign", FGD_RESOURCE}}) {
        CFGDVariable& variable = graph.m_Owner.CreateVariable();
        variable.m_Name = key;
        variable.m_Type.type = type;
        graph.AddVariable(variable);
    }
    CMapEntity* scene = Make("point_pulse");
    scene->SetKeyValue("graph", "pulse/scene.kpulse");
    // The class of point_pulse names graph_keys as the place for the keys of its asset, so they
    // lie there and not among the entity's plain keys.
    KeyValues3& keys = *scene->GetNestedKeysForModify().FindOrCreateMember("graph_keys");
    const auto expect = [](const CMapEntity& entity, const char* key, const char* value) {
        EXPECT_STREQ(entity.GetNestedKeys().FindMember("graph_keys")->GetMemberString(key), value) << key;
    };
    for (const char* key : {"Actor", "Text"}) keys.SetMemberString(key, "hero");
    keys.SetMemberString("Any", "func_door");
    keys.SetMemberString("Node", std::to_string(int(scene->m_nNodeID)).c_str());
    keys.SetMemberString("Sign", "models/sign.kmdl");
    scene->AddNamePrefix("3_");
    expect(*scene, "Actor", "3_hero");
    expect(*scene, "Text", "hero");
    // Names are compared without regard to case, so this finds 3_hero.
    scene->ReplaceTargetName({"3_HERO", "anna"});
    expect(*scene, "Actor", "anna");
    // The value of Any is also the name of a class. It is then taken as the class, so neither the
    // prefix above nor this new name may change it.
    scene->ReplaceTargetName({"func_door", "gate"});
    expect(*scene, "Any", "func_door"); // the class

    // Node holds the scene's own ID, so in the copy it must become the ID of the copy.
    auto* copy = static_cast<CMapEntity*>(m_Map.CloneObjects(std::array<CMapNode*, 1>{scene})[0]);
    expect(*copy, "Node", std::to_string(int(copy->m_nNodeID)).c_str());
    CMapResourceReplacementTable moved;
    moved.AddReplacement("models/sign.kmdl", "models/signs/old.kmdl");
    copy->ProcessResources(moved);
    expect(*copy, "Sign", "models/signs/old.kmdl");
}

constexpr const char* kDataHeader = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                                    "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n";
// The key's name is the one thing that varies, so finding the variable tells which text the class
// was made from.
static std::string Cart(const char* key) {
    return kDataHeader + std::string("{ generic_data_type = \"asset_fgd_example\" keys = { ") + key + " = { } } }";
}

// hasKey asks for the class anew on each call. A pointer to a variable kept from before the change
// would not show what the entity sees now.
TEST_F(EntityTest, KeysFollowTheirAssetWhenTheHostHasLoadedItAnew) {
    m_Workspace.Write("content/village/scripts/cart.kdata", Cart("second"));
    CMapEntity* cart = Make("npc_cart");
    cart->SetKeyValue("class_data", "scripts/cart.kdata");
    const auto hasKey = [&](const char* key) {
        return cart->GetAssetKeys()[0].FindAssetClass(*cart)->FindVariable(key) != nullptr;
    };
    EXPECT_TRUE(hasKey("second"));
    // Holds on to the resource across the rewrite, so the change is tested on an asset that is in
    // use.
    CResourceHandleList held;
    held.AddResource(g_pResourceSystem->FindResource("scripts/cart.kdata"));
    m_Workspace.Write("content/village/scripts/cart.kdata", Cart("third"));
    g_pAssetSystem->NotifyPathChanged("c:/content/village/scripts/cart.kdata");
    EXPECT_TRUE(hasKey("third"));
}

// Does without the fixture, since each round needs a workspace of its own with another text under
// the same path. The class must be the same object in both rounds: ForgetMapAssetClasses may drop
// what it holds, but pointers to it remain in use.
TEST(MapAssetClasses, FollowTheirHost) {
    CResourceName name;
    ASSERT_TRUE(name.Set("scripts/wagon.kdata"));
    const CFGDClass* wagon = nullptr;
    for (const char* key : {"first", "second"}) {
        const TestWorkspace workspace{{"content/village/scripts/wagon.kdata", Cart(key)}};
        const CFGDClass& found = GetMapAssetClasses().FindOrCreateClass(name);
        EXPECT_TRUE(found.FindVariable(key)) << key;
        EXPECT_TRUE(!wagon || wagon == &found) << "others point to it";
        wagon = &found;
        workspace.Write("content/village/scripts/wagon.kdata", Cart("changed"));
        g_pAssetSystem->NotifyPathChanged("c:/content/village/scripts/wagon.kdata");
        EXPECT_TRUE(GetMapAssetClasses().FindOrCreateClass(name).FindVariable("changed"));
        // Called while the workspace of this round still exists. The next round must then read the
        // file anew, or it would find "changed" and not its own key.
        ForgetMapAssetClasses();
    }
}

// --- The map's build ------------------------------------------------------------------------------------

TEST_F(EntityTest, TheBuildGetsKeysAndConnections) {
    // Values are put into the form of their declared type: true becomes 1 for a boolean, and 12abc
    // becomes 12 for an integer. Undeclared keys go through as they are, and a slash in a name
    // makes no nested key.
    CMapEntity* prop = Make("prop_static", "crate");
    prop->SetKeyValue("solid", "true");
    prop->SetKeyValue("count", "12abc");
    prop->SetKeyValue("custom", "a");
    prop->SetKeyValue("custom/inner", "b");
    prop->AddConnection({.outputName = "OnBreak", .targetName = "door", .inputName = "Open"});
    prop->AddConnection({.outputName = "OnBreak", .targetName = "alarm", .inputName = "Ring"});
    std::vector<MapEntityRecord_t> records;
    // Just the prop gives a record: info_comment is marked editor_only, and the last one's class
    // is not declared.
    for (const CMapEntity* entity : {prop, Make("info_comment"), Make("unknown")})
        entity->CollectEntityRecords(records);
    ASSERT_EQ(records.size(), 1u);
    const KeyValues3& keys = records[0].keyValues;
    EXPECT_EQ(records[0].className, "prop_static");
    EXPECT_STREQ(keys.GetMemberString("solid"), "1");
    EXPECT_STREQ(keys.GetMemberString("count"), "12");
    EXPECT_STREQ(keys.GetMemberString("custom"), "a");
    EXPECT_STREQ(keys.GetMemberString("custom/inner"), "b");
    // Connections are an array, since two may have the same output. Their order is that in which
    // they were added, so Ring is at index 1.
    const KeyValues3* connections = keys.FindMember("connections")->FindMember("ConnectionData");
    EXPECT_STREQ(connections->GetArrayElement(1)->GetMemberString("inputName"), "Ring");
}

TEST(TransformOperation, QuarterTurnsAreExact) {
    // These yaws are the same half turn. The sine of pi in floats is about 9e-8 in size and not 0,
    // so plain trigonometry would leave a small y here, and things would drift off the grid with
    // repeated turns.
    for (const float yaw : {180.0f, 540.0f, -180.0f})
        EXPECT_EQ(ExactPoseMatrix({0, yaw, 0}, {}).RotateVector({1, 0, 0}), Vector(-1, 0, 0)) << yaw;
    EXPECT_EQ(ExactPoseMatrix({0, 90, 0}, {}).RotateVector({1, 0, 0}), Vector(0, 1, 0));
    // A size of 0 has no ratio to 5, so its factor is 1. The others are limited: -1 is raised to
    // 0.001, which rules out mirroring and flattening, and 20000 is cut to 10000.
    EXPECT_EQ(ComputeScaleFactors({0, 1, 1}, {5, -1, 20000}), Vector(1, 0.001f, 10000));
}

} // namespace
