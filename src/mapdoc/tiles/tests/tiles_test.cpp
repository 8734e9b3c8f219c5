/*
 * Checks tiles from single property values up to placed instances: storing and matching values,
 * turning instance lists into numbers and back, showing tiles through a tile object, and bending
 * points to four corners. TileTest offers a tile set with the property "ground" and one tile in
 * it. TilePlacingTest adds a second map that goes through a saved file, because a tile object gets
 * its tiles by path; node IDs noted before saving identify the parts afterwards. Which lamp a
 * proxy shows is left to chance, so tests of the choice compare with what was chosen first.
 */
#include "mapdoc/groups/groups.h"
#include "mapdoc/hittest.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/tests/testmaterials.h"
#include "mapdoc/properties.h"
#include "mapdoc/proxies/proxy.h"
#include "mapdoc/resources.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tileinstances/tileinstanceset.h"
#include "mapdoc/tiles/tests/testtileset.h"
#include "mapdoc/tiles/tile.h"
#include "morv0/stringtoken.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Components in these tests are 0 for the whole tile, 1 to 4 for corners 0 to 3, and 5 to 8 for
// edges 0 to 3. "grass" is listed first, so it is the value wherever a test has set nothing.
struct TileTest : MapDocTest {
    TileTest() {
        // The fixture is built anew for each test, but the initializer of a static runs once in
        // the process, so the classes are added a single time.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
        AddTileProperty(*set, "ground", {"grass", "sand", "rock"}, TILE_WHOLE | TILE_CORNERS | TILE_EDGES);
    }

    // Members are initialized in this order: the undo scope is open when the nodes are made, and
    // the set exists before the tile that goes into it.
    const CUndoScope undo{"Test"};
    CMapTileSet* const set = m_Map.CreateNode<CMapTileSet>("base");
    CMapTile* const tile = m_Map.CreateNode<CMapTile>("tile", set);
};

TEST_F(TileTest, AllTypesOfNodes) {
    TestAllMapNodeTypes([](CMapNode& node) {
        // A group gets a child, a tile object an index and a mesh one face, so that these types
        // aren't tried in their bare state. The casts give null for other types.
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("", &node);
        if (auto* object = ElementCast<CMapTileObject>(&node)) object->m_nTileSetMapIndex = 0;
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
    });
}

TEST_F(TileTest, HasTheFirstValueUntilItGetsAnother) {
    CTilePropertyValues& values = tile->GetPropertyValues();
    // Names of properties are found whatever their case.
    EXPECT_STREQ(values.GetValue("GROUND", 3), "grass");
    EXPECT_EQ(values.GetValue("height", 0), nullptr);
    EXPECT_FALSE(values.SetValue("ground", 1, "snow"));
    // "*" fits any declared property, but doesn't make up for one that the set lacks.
    EXPECT_FALSE(values.SetValue("height", 1, "*"));
    EXPECT_TRUE(values.SetValue("ground", 1, "~sand"));
    EXPECT_STREQ(values.GetValue("ground", 1), "~sand");
    // Setting one corner stores an entry for all nine places, and the others have to be filled
    // with the default.
    EXPECT_STREQ(values.GetValue("ground", 0), "grass");
    // A tile that leaves its set keeps what it has said.
    m_Map.AddNode(tile, m_Map.GetWorld());
    // Reading looks at the stored values before it needs a tile set.
    EXPECT_STREQ(values.GetValue("ground", 1), "~sand");
    // "sand" was valid in the set; it is refused now because there is no set to check it against.
    EXPECT_FALSE(values.SetValue("ground", 1, "sand"));
}

TEST_F(TileTest, ShowsItsValuesAsProperties) {
    CUtlString value;
    // The ending is compared without case, so this is component 7 as well.
    EXPECT_TRUE(tile->SetPropertyValue("ground#Edge2", "sand"));
    EXPECT_TRUE(tile->GetPropertyValue("ground#edge2", value));
    EXPECT_STREQ(value.Get(), "sand");
    // An unknown ending falls back to component 0, which still has the default although the top
    // edge is "sand".
    EXPECT_TRUE(tile->GetPropertyValue("ground#nowhere", value));
    EXPECT_STREQ(value.Get(), "grass") << "of the whole tile";
    EXPECT_FALSE(tile->HasProperty("height#edge2"));

    MapPropertyInfo_t info;
    ASSERT_TRUE(tile->GetPropertyInfo("ground#edge2", info));
    EXPECT_STREQ(info.displayName.Get(), "Top Edge");
    // The property has corners and edges, so it forms a group of its own name and the entry is
    // named after the place.
    EXPECT_STREQ(info.group.Get(), "ground");
    EXPECT_FALSE(info.isDefault);
    CUtlVector<ToolAttrStringChoice_t> choices;
    ASSERT_TRUE(tile->GetPropertyChoices("ground#edge2", choices));
    EXPECT_EQ(choices.Count(), 7); // each, not each, and any
    EXPECT_TRUE(tile->ResetPropertyToDefault("ground#edge2"));
    // 7 is the top edge: 5 for the first edge, plus 2.
    EXPECT_STREQ(tile->GetPropertyValues().GetValue("ground", 7), "grass");
}

// Setting succeeds for all of these, even out of range; the limits show in what is read back. A
// variation of 300 turns into -1 and not into the nearest allowed number, while a weight of -2 is
// raised to 0.
TEST_F(TileTest, KeepsItsLimits) {
    const struct {
        const char *property, *value, *shown;
    } cases[] = {
        {"Variation Id", "300", "-1"},
        {"Variation Id", "254", "254"},
        {"Variation Id", "-1", "-1"},
        {"Probability Weight", "-2", "0"},
        {"Base Width", "64", "64"},
        {"Align To Axis", "X", "x"},
        {"Align To Axis", "sideways", "none"},
    };
    for (const auto& [property, value, shown] : cases) {
        CUtlString text;
        EXPECT_TRUE(tile->SetPropertyValue(property, value));
        EXPECT_TRUE(tile->GetPropertyValue(property, text));
        EXPECT_STREQ(text.Get(), shown) << property << " " << value;
    }
    // The width of 64 set above leaves the height alone.
    EXPECT_EQ(tile->GetBaseHeight(), 256);
}

// Where each part of a tile goes: a quarter turn moves corner 0 to corner 1, and a mirrored tile swaps left and right.
TEST_F(TileTest, MatchesAfterTurningAndMirroring) {
    CTilePropertyValues& values = tile->GetPropertyValues();
    values.SetValue("ground", 1, "sand"); // corner 0
    values.SetValue("ground", 6, "rock"); // edge 1
    // Builds a place that wants "sand" at one corner, "rock" at one edge and "grass" at the other
    // corners and edges. The capitals check that case is ignored. The whole tile isn't among the
    // flags, so component 0 isn't compared.
    const auto fits = [&](int corner, int edge, int rotation, bool mirrored) {
        TilePropertyRecord_t place{"ground", {}, TILE_CORNERS | TILE_EDGES, TILE_OF_GRID};
        place.values.fill("grass");
        place.values[size_t(1 + corner)] = "SAND";
        place.values[size_t(5 + edge)] = "rock";
        return tile->Matches({&place, 1}, rotation, mirrored);
    };
    // The corner alone would not tell the cases apart: corner 0 gets to corner 1 by one turn and
    // also by mirroring. The edge decides, as edge 1 gets to edge 2 in the first case and to edge
    // 3 in the second.
    const struct {
        int corner, edge, rotation;
        bool mirrored;
    } cases[] = {{0, 1, 0, false},
                 {1, 2, 1, false},
                 {2, 3, 2, false},
                 {3, 0, 3, false},
                 {1, 3, 0, true},
                 {2, 0, 1, true},
                 {3, 1, 2, true},
                 {0, 2, 3, true}};
    // Each of the eight places is tried with all eight ways to lay the tile, and only its own may
    // fit. For corner 1 and edge 3, mirrored without turns, FindSource leads component 2 back to
    // 1, the "sand", and component 8 back to 6, the "rock".
    for (const auto& wanted : cases)
        for (int rotation = 0; rotation < 4; ++rotation)
            for (const bool mirrored : {false, true})
                EXPECT_EQ(fits(wanted.corner, wanted.edge, rotation, mirrored),
                          rotation == wanted.rotation && mirrored == wanted.mirrored)
                    << wanted.corner << " " << rotation << " " << mirrored;
    // Four turns would bring the tile back to where it began, but the count has to be 0 to 3.
    EXPECT_FALSE(fits(0, 1, 4, false));
}

TEST_F(TileTest, ValuesMayLeaveTheChoiceOpen) {
    // '~' and '*' stand on the tile's side here, and "*any" shows that a place may be open too and
    // that only its first character counts.
    const struct {
        const char *own, *wanted;
        bool fits;
    } cases[] = {{"~sand", "sand", false},
                 {"~sand", "rock", true},
                 {"*", "rock", true},
                 {"sand", "*any", true},
                 {"sand", "rock", false}};
    for (const auto& [own, wanted, fits] : cases) {
        tile->GetPropertyValues().SetValue("ground", 0, own);
        // Only the first of the nine values is given; the flag for whole tiles keeps the empty
        // rest out of the comparison.
        const TilePropertyRecord_t place{"ground", {CUtlString(wanted)}, TILE_WHOLE, TILE_OF_GRID};
        EXPECT_EQ(tile->Matches({&place, 1}, 0, false), fits) << own << " " << wanted;
    }
}

TEST_F(TileTest, CanBePickedByItsBase) {
    tile->SetOrigin({1000, 0, 0});
    const auto picks = [&](float x, float y) {
        Ray_t ray;
        // The ray goes straight down from 50 to -50, so it crosses the height of the tile's origin
        // halfway.
        ray.start = VectorAligned{Vector(x, y, 50)};
        ray.delta = VectorAligned{Vector(0, 0, -100)};
        CHitTestQuery query(ray, HITTEST_TILE_BASES);
        HitTestTree(*tile, query);
        return query.GetResults().size();
    };
    // Points 100 away from the origin on opposite sides both hit, so the base reaches out around
    // the origin; 200 away is beyond it.
    EXPECT_EQ(picks(1100, -100), 1u);
    EXPECT_EQ(picks(900, 100), 1u);
    EXPECT_EQ(picks(1200, 0), 0u);
}

TEST_F(TileTest, GetsAnotherValueWhenItsOwnIsGone) {
    // The value has to be set while it is still valid. Index 2 is "rock", and after its removal
    // the tile would go on answering "rock" until the reset.
    tile->GetPropertyValues().SetValue("ground", 2, "rock");
    set->FindProperty("ground")->m_Values.Remove(2);
    tile->GetPropertyValues().ResetInvalidValues();
    EXPECT_STREQ(tile->GetPropertyValues().GetValue("ground", 2), "grass");
}

// --- What is placed of a tile ---------------------------------------------------------------------------

TEST(TileInstanceList, SurvivesItsWayThroughTheFile) {
    TileInstanceList_t list;
    list.instances = {{.nodeID = 5}, {.path = {1, 2}, .nodeID = 7}};
    list.nameChoices = {{{10, 11}, 12}, {{13}, TileNameChoice_t::NOTHING}};
    // An instance is written as its node ID, then its path, then -1: the first has no path and
    // gives 5, -1.
    EXPECT_THAT(list.WriteInstancePaths(), ElementsAre(5, -1, 7, 1, 2, -1));
    TileInstanceList_t read;
    read.ReadInstancePaths(list.WriteInstancePaths());
    read.ReadNameChoices(list.WriteNameChoices());
    EXPECT_EQ(read, list);

    // Lists with lengths that don't add up have to be survived. The object still holds two choices
    // from above, so a limit of one also shows that reading replaces what was there.
    const std::vector<int> damaged[] = {{3, 2}, {1, 1000000, 5, 6}, {-1}, {2, 1, 12, 10, -5, 0}};
    for (const std::vector<int>& words : damaged) {
        read.ReadNameChoices(words);
        EXPECT_LE(read.nameChoices.size(), 1u);
    }
    // A run is its length followed by that many numbers: 2, 5, 6, 0 holds the run 5, 6 and an
    // empty one. A third can't be found, and a length of 9 with three numbers left is refused;
    // both give nothing at all.
    EXPECT_TRUE(SplitRuns(std::vector{2, 5, 6, 0}, 3).empty()) << "too few";
    EXPECT_TRUE(SplitRuns(std::vector{9, 5, 6, 0}, 1).empty()) << "too short";
    EXPECT_EQ(SplitRuns(std::vector{2, 5, 6, 0}, 2)[0].size(), 2u);
}

// A map with a tile whose proxy shows one of two lamps.
struct TilePlacingTest : TileTest {
    TilePlacingTest() {
        CMapDoc tiles;
        EXPECT_TRUE(tiles.NewMap("maps/tiles.kmap"));
        auto* tileSet = tiles.CreateNode<CMapTileSet>("base");
        auto* made = tiles.CreateNode<CMapTile>("meadow", tileSet);
        auto* lamps = tiles.CreateNode<CMapGroup>("lamps");
        // The lamps stand far off at 1000, so a lamp that is found near the proxy's place must
        // have been moved there.
        for (const char* name : {"red", "blue"}) tiles.CreateNode<CMapNode>(name, lamps)->SetOrigin({1000, 0, 0});
        auto* proxy = tiles.CreateNode<CMapGroupProxy>("proxy", made);
        proxy->SetProxyName("lamp");
        proxy->SetShowPreview(false);
        // The proxy may not be left empty, so the tests can count on a lamp being there.
        proxy->m_bRemovable = false;
        proxy->m_bContentsDeform = false;
        proxy->SetTargetGroup(lamps);
        proxy->SetOrigin({10, 0, 5});
        // This map ends with the constructor, so the IDs are noted now; the tests look for the
        // same nodes in what is loaded from the file.
        tileID = made->m_nNodeID;
        for (int i = 0; i < 2; ++i) lampIDs[i] = lamps->GetChildNodes()[i]->m_nNodeID;
        EXPECT_TRUE(tiles.SaveMapFile());
        object = m_Map.CreateNode<CMapTileObject>("");
        object->m_nTileSetMapIndex = 2;
        object->SetTargetMapPath("maps/tiles.kmap");
        placed.Init(m_Map.GetWorld(), *owner, 0);
    }
    // Takes the shown nodes away while the map and the undo scope, which belong to the base
    // classes, still exist.
    ~TilePlacingTest() override { placed.Clear(); }
    // The list names just the tile, which leaves the choice for its proxy to ShowList.
    bool ShowTile(int id) { return placed.ShowList({.instances = {{.nodeID = id}}}, object, {}); }

    CMapTileObject* object;
    CMapNode* const owner = m_Map.CreateNode<CMapNode>("owner");
    int tileID = 0, lampIDs[2];
    CTileInstanceSet placed;
};

TEST_F(TilePlacingTest, ATileObjectIsNothingByItself) {
    ASSERT_TRUE(object->FindTileSet("BASE"));
    EXPECT_EQ(object->FindTileSet("stones"), nullptr);
    // A tile object has no place of its own: what is set here is dropped and the origin stays
    // zero.
    object->SetOriginAndAngles({5, 5, 5}, {0, 90, 0});
    EXPECT_EQ(object->GetOrigin(), Vector());
    EXPECT_TRUE(object->IsNodeValid());
    CMapResourceRegistrationTable table;
    object->ProcessResources(table);
    EXPECT_EQ(table.GetResources().size(), 1u);
    // Once it is managed, the object is no longer written with the map.
    object->m_bManaged = true;
    EXPECT_FALSE(object->ShouldSaveToFile());
    EXPECT_FALSE(object->FindTileSet("base")->GetChildNodes().empty());
    // Tiles under a tile object are only the source for what gets placed, so they aren't shown
    // themselves.
    EXPECT_FALSE(static_cast<CMapTile*>(object->FindTileSet("base")->GetChildNodes()[0])->IsShownAsTile());
}

TEST_F(TileTest, AreShownWithoutFacesThatAreOnlyForTools) {
    TestMaterials materials;
    // The material is marked before a mesh uses it or the map with it is loaded.
    materials.materials["materials/clip.kmat"].ints[kMaterialIsForTools] = 1;
    const CDisableUndo disableUndo;
    CMapDoc tiles, house;
    ASSERT_TRUE(tiles.NewMap("maps/clipped.kmap"));
    auto* mesh = tiles.CreateNode<CMapMesh>("mesh");
    mesh->GetPolyMesh() = MakeGrid(1, 1);
    AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "materials/clip.kmat");
    ASSERT_TRUE(tiles.SaveMapFile());
    ASSERT_TRUE(house.NewMap("maps/house.kmap"));
    auto* object = house.CreateNode<CMapTileObject>("");
    object->SetTargetMapPath("maps/clipped.kmap");
    const auto shown = object->GetTargetWorld()->GetAllChildrenOfType<CMapMesh>();
    ASSERT_EQ(shown.Count(), 1);
    // The flag is set on the mesh loaded for the tile object; the one in the map it came from has
    // to stay as it was.
    EXPECT_TRUE(shown[0]->GetPolyMesh().GetMaterialFlags(0) & 1);
    EXPECT_FALSE(mesh->GetPolyMesh().GetMaterialFlags(0) & 1);
}

TEST_F(TilePlacingTest, ShowsTheTileAndWhatItsProxiesChoose) {
    EXPECT_FALSE(ShowTile(12345));
    ASSERT_TRUE(ShowTile(tileID));
    // Entry 0 is the tile and entry 1 the lamp that its proxy chose.
    ASSERT_EQ(placed.GetNodes().Count(), 2);
    EXPECT_STREQ(placed.GetTile()->GetName(), "meadow");
    EXPECT_EQ(placed.GetList().tileSetMapIndex, 2);
    const TileInstance_t lamp = placed.GetList().instances[1];
    EXPECT_TRUE(lamp.nodeID == lampIDs[0] || lamp.nodeID == lampIDs[1]);
    EXPECT_FALSE(lamp.bends);

    matrix3x4_t place;
    AngleMatrixWithPosition({0, 90, 0}, {100, 0, 0}, place);
    placed.Place(place, place);
    // The proxy's place (10, 0, 5) turned by 90 degrees is (0, 10, 5), and moving it by 100 along
    // x gives (100, 10, 5).
    EXPECT_LT((placed.GetNodes()[1]->GetOrigin() - Vector(100, 10, 5)).Length(), 0.001f);

    // The choice stays, whatever chance says, and it can be made again by its name.
    for (int i = 0; i < 10; ++i) {
        placed.ShowList(placed.GetList(), object, {});
        EXPECT_EQ(placed.GetList().instances[1].nodeID, lamp.nodeID);
        // This list leaves out the lamp and keeps only the choice by name. If each call drew one
        // of the two lamps with even odds, the twenty checks of this loop would pass about once in
        // a million runs.
        const TileInstanceList_t names{.instances = {{.nodeID = tileID}}, .nameChoices = placed.GetList().nameChoices};
        placed.ShowList(names, object, {});
        EXPECT_EQ(placed.GetList().instances[1].nodeID, lamp.nodeID);
    }
    // Highlighting the tile covers its lamp too, and the setting has to survive the nodes being
    // taken away and made again. Highlighting entry 1 covers the lamp alone.
    placed.SetHighlightedInstance(0);
    placed.SetSuppressed(true, object);
    EXPECT_TRUE(placed.IsEmpty());
    placed.SetSuppressed(false, object);
    ASSERT_EQ(placed.GetNodes().Count(), 2);
    EXPECT_TRUE(placed.GetNodes()[1]->IsHighlighted());
    placed.SetHighlightedInstance(1);
    EXPECT_FALSE(placed.GetNodes()[0]->IsHighlighted());
    EXPECT_TRUE(placed.GetNodes()[1]->IsHighlighted());
}

TEST_F(TilePlacingTest, ProxiesOfTheSameNameKeepWhatEachHasChosen) {
    CMapDoc tiles;
    ASSERT_TRUE(tiles.LoadMapFile("maps/tiles.kmap"));
    auto* tile = ElementCast<CMapTile>(tiles.GetWorld()->FindNodeByID(tileID));
    auto* proxy = ElementCast<CMapGroupProxy>(tile->GetChildNodes()[0]);
    // A copy in the same tile has the same proxy name, so the name alone can't tell which of the
    // two made a choice.
    auto* copy = ElementCast<CMapGroupProxy>(tiles.CloneObjects(std::array<CMapNode*, 1>{proxy})[0]);
    ASSERT_EQ(copy->GetProxyName(), proxy->GetProxyName());
    for (CMapGroupProxy* each : {proxy, copy}) each->m_bRemovable = true;
    const TileInstanceList_t begin = BuildTileInstanceList(*tile, {});
    ASSERT_EQ(begin.instances.size(), 3u);
    // Nine pairs: either lamp or nothing, which is 0, for each proxy. Both were made removable
    // above so that nothing is allowed.
    for (const int first : {lampIDs[0], lampIDs[1], 0})
        for (const int second : {lampIDs[0], lampIDs[1], 0}) {
            TileInstanceList_t chosen = begin;
            chosen.instances[1].nodeID = first;
            chosen.instances[2].nodeID = second;
            // Without the old names, the next call has to work them out from the node IDs; the
            // call after it must then keep both IDs apart.
            chosen.nameChoices.clear();
            chosen = BuildTileInstanceList(*tile, {}, chosen); // with the names
            const TileInstanceList_t again = BuildTileInstanceList(*tile, {}, chosen);
            EXPECT_EQ(again.instances[1].nodeID, first);
            EXPECT_EQ(again.instances[2].nodeID, second);
        }
}

TEST_F(TilePlacingTest, BecomesOrdinaryNodes) {
    ShowTile(tileID);
    placed.Place(g_MatrixIdentity, g_MatrixIdentity);
    placed.GetNodes()[1]->GetTarget()->BindVariable("Transform Locked", "fixed");
    // If the lamp kept its binding, it would now find this variable of the same name and be locked
    // by its 1.
    m_Map.GetRootElement()->m_Variables->AddVariable("fixed", "boolean", "1"); // another one than the tile set's
    CUtlVector<CMapNode*> parts;
    const CMapNode* group = placed.CollapseToGroup(*owner, &parts);
    ASSERT_TRUE(group);
    ASSERT_EQ(parts.Count(), 1) << "of the tile itself there is only the proxy";
    // The proxy has turned into a node that holds the lamp it had chosen.
    const CMapNode& lamp = *parts[0]->GetChildNodes()[0];
    EXPECT_LT((lamp.GetOrigin() - Vector(10, 0, 5)).Length(), 0.001f);
    EXPECT_FALSE(lamp.IsTransformLocked());
    EXPECT_FALSE(lamp.IsVariableBound("fixed"));
}

TEST(TileDeformation, FollowsTheCorners) {
    TileDeformFrame_t frame;
    frame.size = {2, 2};
    // The points span -1 to 1, half the size of 2 to each side, so (-1, -1) belongs to corner 0
    // and (1, 1) to corner 2, which is raised by 2.
    const Vector corners[] = {{0, 0, 0}, {4, 0, 0}, {4, 4, 2}, {0, 4, 0}};
    for (int i = 0; i < 4; ++i) frame.corners[i].origin = corners[i], frame.corners[i].edgeScale = 2;
    Vector points[] = {{-1, -1, 0}, {1, 1, 0}, {1, -1, 3}, {0, 0, 0}};
    DeformPoints(frame, g_MatrixIdentity, g_MatrixIdentity, points);
    EXPECT_EQ(points[0], corners[0]);
    EXPECT_EQ(points[1], corners[2]);
    // The height of a point is added to that of the surface: corner 1 lies at 0, so 3 remains.
    EXPECT_EQ(points[2], Vector(4, 0, 3));
    // The middle is the mean of the corners: (8 / 4, 8 / 4, 2 / 4).
    EXPECT_EQ(points[3], Vector(2, 2, 0.5f));
}

} // namespace
