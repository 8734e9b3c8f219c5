/*
 * Tests a tile grid as part of a map: which tiles and objects it shows, and whether rays, clicks,
 * bounds, undo, prefabs and the build agree with that. The fixture saves a small tile set map and
 * gives it to the grid. The tests then change the layer through ChangeLayer, the tile sets or the
 * grid's place, and look at what is shown afterwards. Tests that call Undo themselves pop the open
 * undo step first and push a new one at the end, so changes made before the pop aren't part of the
 * steps they undo.
 */
#include "mapdoc/tilegrid/treltilegrid.h"

#include "iface/globals.h"
#include "iface/renderdevice.h"
#include "mapdoc/groups/groups.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/tests/testmaterials.h"
#include "mapdoc/proxies/proxy.h"
#include "mapdoc/selection/selection.h"
#include "mapdoc/tilegrid/globalmaps.h"
#include "mapdoc/tilegrid/grasstile.h"
#include "mapdoc/tiles/tests/testtileset.h"
#include "mapdoc/tiles/tile.h"
#include "mapdoc/worldraytrace.h"
#include "mathlib/kmatrix.h"
#include "polygonmesh/tests/testmesh.h"
#include "standin_render/renderer.h"
#include "testgrid.h"

#include <gmock/gmock.h>
#include <set>

namespace {

using testing::ElementsAre;

// A map with tiles for flat ground and for one kind of slope, and an oak.
struct GridTilesTest : LayerTest {
    // Builds the tile sets in a document of their own. The grid reads them by path, so the file
    // must be saved before SetTileSetMap.
    GridTilesTest() {
        CMapDoc tiles;
        EXPECT_TRUE(tiles.NewMap("maps/tiles.kmap"));
        auto* ground = tiles.CreateNode<CMapTileSet>("Ground");
        AddTileProperty(*ground, "height", {"0", "128"}, TILE_CORNERS);
        AddTileProperty(*ground, "path", {"no", "yes"}, TILE_CORNERS | TILE_EDGES);
        for (const char* name : {"flat", "slope"}) {
            auto* tile = tiles.CreateNode<CMapTile>(name, ground);
            auto* mesh = tiles.CreateNode<CMapMesh>("", tile);
            CPolygonMesh square = MakeGrid(1, 1);
            // Moves the unit square so that its middle is the origin and scales it to 256, the
            // size of a cell. The tile then reaches from -128 to 128, which lets it turn about its
            // middle.
            if (MeshStreamWriter<Vector> positions{square.m_VertexData, MeshSemantic::Position})
                for (Vector& position : positions.values) position = (position - Vector(0.5f, 0.5f, 0)) * 256;
            mesh->GetPolyMesh() = square;
            EnsureStandardStreams(mesh->GetPolyMesh());
            AddExtraAttributeStream(mesh->GetPolyMesh(), ExtraMeshStream::TintColor);
            AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "materials/ground.kmat");
            if (TextView(name) == "slope") {
                // Corners 1 and 2 are high and the others keep the default, so the slope rises
                // along one direction.
                tile->GetPropertyValues().SetValue("height", 1, "128");
                tile->GetPropertyValues().SetValue("height", 2, "128");
            }
        }
        auto* materials = g_pDataModel->CreateElement<CTileSetMaterialSet>("green", ground->GetFileId());
        auto* grass = g_pDataModel->CreateElement<CTileSetGrassParameters>("", ground->GetFileId());
        auto* slot = g_pDataModel->CreateElement<CGrassMaterialSlot>("", ground->GetFileId());
        auto* data = g_pDataModel->CreateElement<CPerLayerGrassData>("", ground->GetFileId());
        // The grass data hangs on a chain from data to slot, parameters and material set, and the
        // "green" set that ends it is set 0 of the ground.
        data->m_bEnabled = true;
        slot->m_LayerData0 = data; // where nothing else is painted
        grass->m_Slot0 = slot;
        grass->m_MaterialName0.Set("materials/grass.kmat");
        materials->m_GrassParams = grass;
        ground->m_MaterialSets.AddToTail(materials->GetHandle());
        auto* dry = g_pDataModel->CreateElement<CTileSetMaterialSet>("dry", ground->GetFileId());
        // Material sets match by position: entry 0 is the ground in "green" and sand in "dry", so
        // a cell with set 1 shows sand. The name is spelled with a capital and a backslash, unlike
        // the mesh's own, and must still be found.
        materials->m_MaterialNames.AddToTail(g_pDataModel->GetSymbol("Materials\\ground.kmat"));
        dry->m_MaterialNames.AddToTail(g_pDataModel->GetSymbol("materials/sand.kmat"));
        ground->m_MaterialSets.AddToTail(dry->GetHandle());
        auto* trees = tiles.CreateNode<CMapTileSet>("Trees");
        AddTileProperty(*trees, "type", {"oak", "elm"});
        AddTileProperty(*trees, "size", {"small", "large"});
        auto* wood = tiles.CreateNode<CMapMesh>("wood", tiles.CreateNode<CMapTile>("oak", trees));
        // The tree borrows the ground's square and is put 100 higher, so that bounds and heights
        // can tell the two apart.
        wood->GetPolyMesh() = ground->GetAllChildrenOfType<CMapMesh>()[0]->GetPolyMesh();
        wood->SetOrigin({0, 0, 100});
        EXPECT_TRUE(tiles.SaveMapFile());
        grid->SetTileSetMap(0, "maps/tiles.kmap");
    }
    // An empty name stands for no tile, so that the string comparisons don't get a null pointer.
    const char* GetTileName(int cell) {
        const CMapTile* tile = grid->GetCellTile(cell);
        return tile ? tile->GetName() : "";
    }
};

TEST_F(GridTilesTest, FollowTheGround) {
    EXPECT_STREQ(GetTileName(0), "flat");
    EXPECT_STREQ(GetTileName(15), "flat");
    EXPECT_THAT(grid->GetLayer(0).tileSetMaps[0].treeTypes, ElementsAre("none", "oak", "elm"));
    // The two vertices at the right of cell 0 rise: a quarter turn for the slope, whose bottom is high.
    grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) {
        // A row has five vertices, so 1 and 6 are the right side of cell 0, and 2 and 7 that of
        // cell 1. Cell 0 becomes a slope, while cell 1 has four raised corners and stays flat, one
        // step higher.
        for (const size_t vertex : {1, 6, 2, 7}) layer.vertices[vertex].height = 1;
    });
    EXPECT_STREQ(GetTileName(0), "slope");
    EXPECT_EQ(grid->GetLayer(0).cells[0].orientation, 1);
    EXPECT_EQ(grid->GetCell(0).yaw, 90);
    EXPECT_STREQ(GetTileName(1), "flat");
    EXPECT_EQ(grid->GetCell(1).height, 128);
    // Cell 1 reaches from 256 to 512, so its middle is at 384, and one step of height is 128.
    const Vector place = grid->GetCell(1).instances.GetNodes()[0]->GetOrigin();
    EXPECT_LT((place - (grid->GetOrigin() + Vector(384, 128, 128))).Length(), 0.01f);
    // Rays through the map meet the tiles.
    const Vector above = grid->GetOrigin() + Vector(384, 128, 1000);
    const auto traceHeight = [&] {
        const auto hit = m_Map.GetWorld()->GetRayTracing().TraceLine(above, {0, 0, -1}, 2000);
        // Heights are relative to the grid; a miss gives -1, which none of the expected heights is
        // close to.
        return hit ? hit->position.z - grid->GetOrigin().z : -1;
    };
    EXPECT_NEAR(traceHeight(), 128, 0.01f);
    // The second trace proves that ray tracing follows a change and doesn't keep the raised tiles.
    grid->ChangeLayer("Lower", [](TileGridLayer_t& layer) {
        for (const size_t vertex : {1, 6, 2, 7}) layer.vertices[vertex].height = 0;
    });
    EXPECT_NEAR(traceHeight(), 0, 0.01f);

    auto* group = m_Map.CreateNode<CMapGroup>("");
    group->AddChild(grid);
    // The instance at 5000 stands where no tile of the grid itself is, so a hit there must come
    // from the copy.
    for (const float x : {0, 5000}) {
        auto* instance = m_Map.CreateNode<CMapInstance>("");
        instance->SetTarget(group);
        instance->SetOrigin({x, 0, 0});
    }
    for (const float x : {0, 5000})
        EXPECT_TRUE(m_Map.GetWorld()->GetRayTracing().TraceLine(above + Vector(x, 0, 0), {0, 0, -1}, 2000)) << x;
}

// Asks three things that have to agree about a place: the ray tracing, a click and the bounds of
// the world. Pending updates are carried out first.
static void ExpectGround(CMapDoc& map, const Vector& place, bool isThere) {
    map.FrameUpdate();
    const Vector above = place + Vector(0, 0, 500);
    EXPECT_EQ(map.GetWorld()->GetRayTracing().TraceLine(above, {0, 0, -1}, 1000).has_value(), isThere);
    CHitTestQuery click(
        Ray_t{.start = VectorAligned{above}, .delta = {{0, 0, -1000}}, .startOffset = {}, .extents = {}});
    HitTestTree(*map.GetWorld(), click);
    EXPECT_EQ(click.GetResults().empty(), !isThere);
    const AABB_t& box = map.GetWorld()->GetSeenBounds();
    // The box isn't checked where nothing should be, as it can also cover empty places between
    // other nodes.
    EXPECT_TRUE(!isThere || (place.x < box.m_vMaxBounds.x && place.x > box.m_vMinBounds.x));
}

TEST_F(GridTilesTest, StandWhereTheirGridIs) {
    auto* group = m_Map.CreateNode<CMapGroup>("group");
    group->AddChild(grid);
    matrix3x4_t turned;
    AngleMatrixWithPosition({0, 90, 0}, {0, 5000, 0}, turned);
    const std::pair<const char*, std::function<void()>> moves[] = {
        {"dragged",
         [&] {
             // The transform alone is followed by the notice that the node has changed, unlike in
             // the other two moves.
             grid->DoTransform(KMatrixFrom3x4(turned));
             grid->OnNodeChanged(MAPNODE_TRANSFORMED);
         }},
        {"in a group",
         [&] {
             // Here the grid's own values aren't touched, just its parent's, and the tiles must
             // still come along.
             group->SetOriginAndAngles({3000, 0, 0}, {0, 30, 0});
         }},
        {"by numbers",
         [&] {
             grid->SetOriginAndAngles({-9000, 0, 64}, {0, 45, 0});
         }},
    };
    // A place in the grid's own space, inside its width of 4 * 256, so after each move it gives
    // the new spot in the world.
    const auto getPlace = [&] { return grid->GetTransformMatrix().TransformVector({900, 100, 0}); };
    for (const auto& [name, move] : moves) {
        SCOPED_TRACE(name);
        const Vector before = getPlace();
        ExpectGround(m_Map, before, true);
        move();
        // The old spot has to be empty, or tiles would have been left behind.
        ExpectGround(m_Map, before, false);
        ExpectGround(m_Map, getPlace(), true);
    }

    ASSERT_TRUE(m_Map.SaveMapFile("maps/field.kmap"));
    // The prefab is shifted but not turned, so the place in the outer map is the same one plus the
    // shift.
    const Vector place = Vector(5000, 0, 0) + getPlace();
    CMapDoc outer;
    ASSERT_TRUE(outer.NewMap("maps/outer.kmap"));
    auto* prefab = outer.CreateNode<CMapPrefab>("");
    prefab->SetTargetMapPath("maps/field.kmap");
    prefab->SetOrigin({5000, 0, 0});
    ASSERT_TRUE(outer.SaveMapFile());
    // Closed, open and closed again: opening the prefab for editing and leaving it must not move
    // or double its tiles.
    for (const bool isOpen : {false, true, false}) {
        SCOPED_TRACE(isOpen);
        outer.GetEditScopes().SetScopes(isOpen ? std::vector<IMapEditScope*>{prefab} : std::vector<IMapEditScope*>());
        ExpectGround(outer, place, true);
        // Without the shift nothing may be there, which would show tiles that ignore the prefab's
        // place.
        ExpectGround(outer, place - Vector(5000, 0, 0), false);
    }
    // The same place is checked in a map that was prepared for the build.
    CMapDoc built(MAPDOC_NOT_INTERACTIVE);
    ASSERT_TRUE(built.LoadMapFile("maps/outer.kmap") && PrepareMapForCompile(built));
    ExpectGround(built, place, true);
}

TEST_F(GridTilesTest, AreShownAgainAfterTheirGridCameBackHidden) {
    // The open step is closed first, so that Undo below takes back the deletion and nothing else.
    g_pDataModel->PopUndo();
    const Vector place = grid->GetOrigin() + Vector(100, 100, 0);
    CMapNode* const nodes[] = {grid};
    m_Map.SetNodesHidden(nodes, true);
    {
        // The scope has to end before Undo is called, hence the braces.
        const CUndoScope deleted("Delete");
        m_Map.DeleteNode(grid);
    }
    g_pDataModel->Undo();
    // The grid came back hidden, so its tiles must appear now, although they weren't visible when
    // it was restored.
    m_Map.SetNodesHidden(nodes, false);
    ExpectGround(m_Map, place, true);
    g_pDataModel->PushUndo("Test");
}

TEST_F(GridTilesTest, RaysReportTheirMaterialSets) {
    TestMaterials materials;
    // Looking up a name in the map is enough to create an entry for it.
    for (const char* name : {"materials/ground.kmat", "materials/sand.kmat"}) materials.materials[name];
    CTolmerPolyMesh& mesh = grid->GetCell(1).instances.GetMeshes()[0].mesh->GetPolyMesh();
    AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/sand.kmat");
    // The mesh ends with its first material again, which is what the trace before any painting
    // expects.
    AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/ground.kmat");
    const auto traceMaterial = [&](float x) {
        const Vector above = grid->GetOrigin() + Vector(x, 128, 1000);
        const auto hit = m_Map.GetWorld()->GetRayTracing().TraceLine(above, {0, 0, -1}, 2000);
        // The ray must report the mesh of the tile as the node it hit.
        EXPECT_TRUE(hit && ElementCast<CMapMesh>(hit->node));
        return std::string(hit && hit->material ? hit->material->name : "");
    };
    EXPECT_EQ(traceMaterial(384), "materials/ground.kmat");
    // Goes to the other set and back, so a result that is kept from before would be noticed.
    for (const uint8_t set : {1, 0}) {
        grid->ChangeLayer("Paint", [set](TileGridLayer_t& layer) { layer.cells[1].materialSet = set; });
        EXPECT_EQ(traceMaterial(384), set ? "materials/sand.kmat" : "materials/ground.kmat");
        // At 640 the ray meets cell 2, whose set wasn't changed.
        EXPECT_EQ(traceMaterial(640), "materials/ground.kmat") << "another cell with the same tile";
    }
    m_Map.ReleaseMapFile(); // which holds materials
    g_pDataModel->WipeUndo();
}

TEST_F(GridTilesTest, ShowNothingWhereNoTileBelongs) {
    // Changes just the tile set map of cell 0, so the test can take its tile away and give it
    // back.
    const auto setMap = [&](uint8_t map) {
        grid->ChangeLayer("Change", [map](TileGridLayer_t& layer) { layer.cells[0].tileSet = map; });
    };
    setMap(1); // which the grid doesn't have
    EXPECT_STREQ(GetTileName(0), "");
    setMap(0);
    EXPECT_STREQ(GetTileName(0), "flat");
    TileGridLayer_t peak;
    peak.Clear(4, 4);
    peak.vertices[0].height = 1; // no tile has a single high corner
    // The first layer still has "flat" in cell 0, so an empty name shows that the answer comes
    // from the layer that is active now. Vertex 0 touches no other cell, which is why cell 1 keeps
    // its tile.
    grid->SetActiveLayer(grid->AddLayer("peak", &peak));
    EXPECT_STREQ(GetTileName(0), "") << "that was the other layer's";
    EXPECT_STREQ(GetTileName(1), "flat");
}

TEST_F(GridTilesTest, KeepsItsCellsWhenAnotherMapIsTakenBack) {
    {
        CMapDoc other;
        ASSERT_TRUE(other.NewMap("maps/other.kmap"));
        auto* ground = other.CreateNode<CMapTileSet>("Ground");
        // This map has three tiles with other names and a single material set, so neither the
        // tiles nor set 1 of the painted cell have a match in it.
        for (const char* name : {"stones", "pebbles", "rocks"})
            other.CreateNode<CMapNode>("stone", other.CreateNode<CMapTile>(name, ground));
        ground->m_MaterialSets.AddToTail(
            g_pDataModel->CreateElement<CTileSetMaterialSet>("grey", ground->GetFileId())->GetHandle());
        ASSERT_TRUE(other.SaveMapFile());
    }
    // Painted before the step is closed, so the undo below goes back to a grid that still has set
    // 1.
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.cells[3].materialSet = 1; });
    g_pDataModel->PopUndo();
    // Joins the tile name and material set of all 16 cells, so one comparison finds a change in
    // any of them. A painted cell reads as "flat1".
    const auto describe = [&] {
        std::string text;
        for (int cell = 0; cell < 16; ++cell)
            text += GetTileName(cell) + std::to_string(grid->GetLayer(0).cells[size_t(cell)].materialSet) + " ";
        return text;
    };
    const std::string before = describe();
    EXPECT_NE(before.find("flat1"), std::string::npos) << before;
    grid->SetTileSetMap(0, "maps/other.kmap");
    const std::string after = describe();
    EXPECT_NE(after, before);
    // Runs twice, as a second undo or redo could start from a state that the first one left
    // incomplete.
    for (int i = 0; i < 2; ++i) {
        g_pDataModel->Undo();
        EXPECT_EQ(describe(), before);
        g_pDataModel->Redo();
        EXPECT_EQ(describe(), after);
    }
    g_pDataModel->PushUndo("Test");
}

TEST_F(GridTilesTest, FollowsItsTileSetsWhenTheyAreEdited) {
    // The tile set map is opened as a document and edited while the grid is using it.
    CMapDoc tiles;
    ASSERT_TRUE(tiles.LoadMapFile("maps/tiles.kmap"));
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.cells[3].materialSet = 1; });
    // The second layer is a copy of the first, painted cell included, so both have to be adapted
    // to the edited sets.
    grid->AddLayer("cave", grid->GetActiveLayer());
    const FollowingDocument document(m_Map);
    // From here on the test works with the grid of this document and not with the fixture's.
    grid = document.grid;
    g_pDataModel->PopUndo();
    // Compares names, since the number of the set changes while the set it means must not.
    const auto getMaterial = [&](int layer) {
        const TileGridLayer_t& shown = grid->GetLayer(layer);
        const std::vector<CUtlString>& names = shown.tileSetMaps[0].materialSets;
        return std::string(names[shown.cells[3].materialSet]);
    };
    grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[0].height = 1; });
    {
        const CUndoScope change("Edit Tiles");
        // Puts a set in front of the others, which moves "dry" from 1 to 2, and replaces the tile
        // "flat" by "meadow".
        CMapTileSet* ground = FindTileSetByName(tiles, "Ground");
        ground->m_MaterialSets.InsertBefore(
            0, g_pDataModel->CreateElement<CTileSetMaterialSet>("new", ground->GetFileId())->GetHandle());
        auto* meadow = tiles.CreateNode<CMapTile>("meadow", ground);
        tiles.CreateNode<CMapNode>("grass", meadow);
        tiles.DeleteNode(tiles.GetWorld()->FindNodeByName("flat"));
    }
    // The grid is expected to follow once the file is saved, not while the nodes are being edited.
    ASSERT_TRUE(tiles.SaveMapFile());
    EXPECT_STREQ(GetTileName(15), "meadow") << "no cell is left without a tile";
    EXPECT_EQ(grid->GetLayer(0).cells[3].materialSet, 2);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(getMaterial(0) + getMaterial(1), "drydry");
        // Undo first, then redo. After both, the two layers must still mean "dry", and cell 15
        // must have the new tile, as the saved map has no "flat" any more.
        i == 0 ? g_pDataModel->Undo() : g_pDataModel->Redo();
        EXPECT_STREQ(GetTileName(15), "meadow");
    }
    EXPECT_EQ(getMaterial(0) + getMaterial(1), "drydry");
    g_pDataModel->PushUndo("Test");
}

TEST_F(GridTilesTest, EachLayerKnowsAllTypesOfObjects) {
    std::vector<int> shown;
    // Notes the layer of each event. The callback gets the list as an untyped pointer, so the
    // casts must match what is registered here, and the list is declared first so that it outlives
    // the registration.
    const CToolEventRegistration heard(m_Map.GetEventDispatcher(),
                                       kTileGridActiveLayerChanged,
                                       {&shown, [](void* list, const void* event) {
                                            static_cast<std::vector<int>*>(list)->push_back(
                                                static_cast<const EventTileGridActiveLayerChanged_t*>(event)->layer);
                                        }});
    // A layer that is added later must know the types of the tile sets too, without having them
    // set again.
    grid->SetActiveLayer(grid->AddLayer("cave"));
    EXPECT_THAT(grid->GetActiveLayer()->tileSetMaps[0].treeTypes, ElementsAre("none", "oak", "elm"));
    grid->RemoveLayer(1);
    // Removing the active layer makes layer 0 active, which is reported as well.
    EXPECT_THAT(shown, ElementsAre(1, 0));
    grid->AddLayer("cave");
    grid->RemoveLayer(0);
    EXPECT_THAT(shown, ElementsAre(1, 0, 0)) << "another layer, though it has the number";
}

TEST_F(GridTilesTest, OnlyTheGridItselfCanBeSelected) {
    m_Map.FrameUpdate();
    CSelection& selection = m_Map.GetSelection();
    selection.SetMode(MapSelectionMode::Objects);
    selection.SelectAll();
    // The tiles are nodes of the map, but selecting everything must find the grid alone.
    EXPECT_THAT(selection.GetItems(), ElementsAre(MapItem_t(*grid)));
    // Choosing a tile directly has to leave nothing selected, not even the grid that was selected
    // before.
    selection.Select(std::array{MapItem_t(*grid->GetTileObject(0))}, SELECT_REPLACE);
    EXPECT_TRUE(selection.GetItems().empty());
}

TEST_F(GridTilesTest, BecomesAGroup) {
    const CMapNode* group = grid->CollapseToGroup();
    ASSERT_TRUE(group);
    // One mesh for each of the 4 by 4 cells.
    EXPECT_EQ(group->GetAllChildrenOfType<CMapMesh>().Count(), 16);
}

TEST_F(GridTilesTest, TreesNeedLevelGround) {
    const int point = 2 * grid->GetLayer(0).GetObjectWidth() + 2; // the middle of cell 0
    grid->ChangeLayer("Plant", [&](TileGridLayer_t& layer) { layer.objects[size_t(point)].treeType = 1; });
    ASSERT_TRUE(grid->GetObjectTiles(point));
    EXPECT_EQ(grid->GetObjectTiles(point)->GetNodes().Count(), 1);
    // With four steps in a cell of 256, step 2 is at 128 in both directions.
    EXPECT_EQ(grid->GetObjectTiles(point)->GetNodes()[0]->GetOrigin(), grid->GetOrigin() + Vector(128, 128, 0));
    const auto setHeight = [&](int16_t height) {
        // Raises the right side of cell 0. Its middle then has two corners at each height, with a
        // weight of 0.5 each, so no height counts as the level one.
        grid->ChangeLayer(
            "Raise", [&](TileGridLayer_t& layer) { layer.vertices[1].height = layer.vertices[6].height = height; });
    };
    setHeight(1);
    // The entry for the point remains but has no nodes. It goes away only when the tree itself is
    // removed, as the last check shows.
    EXPECT_TRUE(grid->GetObjectTiles(point)->IsEmpty());
    setHeight(0);
    EXPECT_FALSE(grid->GetObjectTiles(point)->IsEmpty());
    grid->SetShownObjects(true, false, true);
    // Hiding a kind of object keeps its nodes and just makes them invisible.
    EXPECT_FALSE(grid->GetObjectTiles(point)->IsVisible());
    grid->ChangeLayer("Fell", [&](TileGridLayer_t& layer) { layer.objects[size_t(point)].treeType = 0; });
    EXPECT_EQ(grid->GetObjectTiles(point), nullptr);
}

// A bench stands at a tree that has room beside it.
TEST_F(GridTilesTest, ObjectsNoticeWhatGrowsAroundThem) {
    {
        CMapDoc park;
        ASSERT_TRUE(park.NewMap("maps/park.kmap"));
        auto* trees = park.CreateNode<CMapTileSet>("Trees");
        AddTileProperty(*trees, "type", {"oak"});
        AddTileProperty(*trees, "openGround", {"yes", "no"}).m_nTargetTypeFlags = TILE_FACE_OF_MESH;
        auto* benches = park.CreateNode<CMapGroup>("benches");
        park.CreateNode<CMapNode>("bench", benches);
        // The tile holds a proxy for the bench, which is shown on the condition that the point has
        // "yes" for openGround.
        auto* proxy = park.CreateNode<CMapGroupProxy>("proxy", park.CreateNode<CMapTile>("oak", trees));
        proxy->SetShowPreview(false);
        proxy->SetTargetGroup(benches);
        proxy->m_bRemovable = false;
        proxy->SetConditional(true);
        proxy->GetShownTileProperties(0)->SetValue("openGround", 0, "yes");
        ASSERT_TRUE(park.SaveMapFile());
    }
    // The park is the second tile set map, so the objects planted below name tile set 1.
    grid->SetTileSetMap(1, "maps/park.kmap");
    // With 4 by 4 cells a row has 17 points, so this one is the centre of the grid, with room on
    // all sides.
    const int width = grid->GetActiveLayer()->GetObjectWidth(), middle = 8 * width + 8;
    // Tells whether a bench is there: more than one node at the middle means that something stands
    // beside the tree's own.
    const auto plant = [&](std::initializer_list<int> points, uint8_t type) {
        grid->ChangeLayer("Plant", [&](TileGridLayer_t& layer) {
            for (const int point : points) {
                layer.objects[size_t(point)].tileSet = 1;
                layer.objects[size_t(point)].treeType = type;
            }
        });
        return grid->GetObjectTiles(middle)->GetNodes().Count() > 1;
    };
    EXPECT_TRUE(plant({middle}, 1));
    // One tree in each of the three blocks that HasOpenGround tries: left, right and below. They
    // are at distance 3, the furthest that counts, so the middle must be chosen again although it
    // wasn't changed itself.
    EXPECT_FALSE(plant({middle - 3, middle + 3, middle - 3 * width}, 1));
    // Taking away the tree on the right frees one block, and one is enough.
    EXPECT_TRUE(plant({middle + 3}, 0));
}

TEST_F(GridTilesTest, WhatIsPaintedIsDrawnAgain) {
    struct View final : TestMapView {
        // Gathers each node whose drawing has changed.
        void OnRenderablesChanged(CMapNode* node) override { changed.insert(node); }
        std::set<CMapNode*> changed;
    } view;
    m_Map.SetView(&view);
    // The first colour brings new paint and the next two change what is there; each time the tile
    // must be reported, so the set is emptied in between.
    for (const uint8_t red : {10, 20, 30}) {
        view.changed.clear();
        grid->ChangeLayer("Paint", [&](TileGridLayer_t& layer) {
            layer.blend[0].flags = BLEND_COLOR;
            layer.blend[0].color = {red, 0, 0};
        });
        EXPECT_TRUE(view.changed.contains(grid->GetCell(0).instances.GetMeshes()[0].mesh)) << int(red);
    }
    // The view is a local object, so the map must let go of it before it ends.
    m_Map.SetView(nullptr);
}

TEST_F(GridTilesTest, MaterialsReadTexturesOfTheWholeGrid) {
    const StandInRenderer renderer;
    // Takes the place of the global render device and passes textures on to the real one, keeping
    // the last one of each name. The destructor puts the real device back, so this must be
    // destroyed before the renderer, which is declared first for that reason.
    struct Device final : IRenderDevice { // materials find textures by their names
        ~Device() { g_pRenderDevice = &real; }
        Vector GetTextureColor(const ResourceBinding_t*) override { return {}; }
        RenderTexturePtr CreateTexture(const RenderTextureDesc_t& desc, std::span<const std::byte> texels) override {
            return textures[desc.name] = real.CreateTexture(desc, texels);
        }
        IRenderDevice& real = *std::exchange(g_pRenderDevice, this);
        std::map<std::string, RenderTexturePtr> textures;
    } device;
    grid->ResizeGrid(4, 6);
    const auto getTexel = [&](const char* name, size_t texel) {
        Color color;
        // Reads the texture back as bytes and copies out one colour, since the bytes can't be used
        // as colours directly.
        const std::vector<std::byte> texels = device.textures.at(name)->Read();
        std::memcpy(&color, texels.data() + texel * sizeof color, sizeof color);
        return color;
    };
    const RenderTexturePtr water = device.textures["WaterFlowMap.ktex"];
    ASSERT_TRUE(water);
    // The grid is now 4 by 6, and the texture's width follows the longer side.
    EXPECT_EQ(water->GetDesc().width, 6 * 16);
    EXPECT_EQ(getTexel("FogFlowMap.ktex", 7), Color(10, 20, 0, 0));
    EXPECT_EQ(getTexel("FogOpacity.ktex", 7), Color(255, 255, 255, 255));
    grid->ResizeGrid(6, 6);
    // The same texture object has to be kept, which the comparison of pointers checks; the map
    // would hold a new one under this name otherwise.
    EXPECT_EQ(device.textures["WaterFlowMap.ktex"], water) << "its longer side is the same";
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.blend[0].flow = {1, 2, 3}; });
    EXPECT_EQ(getTexel("WaterFlowMap.ktex", 0).r, 4) << "a corner of 1 beside samples of 10";
    // The last texel of the first row is far from the painted sample and must not change.
    EXPECT_EQ(getTexel("WaterFlowMap.ktex", 95), Color(10, 20, 0, 0));
}

TEST_F(GridTilesTest, PaintIsDataOfTheTilesMeshes) {
    // Looks the data up anew each time, as painting can create or remove it.
    const auto findPaint = [&]() -> const MeshInstanceData_t* {
        const ShownMesh_t seen = grid->GetCell(0).instances.GetMeshes()[0];
        return seen.mesh->FindInstanceData(seen.id);
    };
    // A tile without paint has no data of its own.
    EXPECT_FALSE(findPaint());
    const auto paint = [&](uint8_t flags) {
        grid->ChangeLayer("Paint", [&](TileGridLayer_t& layer) {
            layer.blend[0].flags = flags;
            layer.blend[0].color = {0, 0, 0};
        });
    };
    paint(BLEND_COLOR);
    ASSERT_TRUE(findPaint());
    // A square has four half-edges inside and four outside.
    EXPECT_EQ(findPaint()->cornerStreams.GetElementCount(), 4 + 4) << "every half-edge has data";
    // Only the colour was painted, so there is one stream for it and none for the other kinds of
    // paint.
    EXPECT_EQ(findPaint()->cornerStreams.GetStreamsOfKey(0).Count(), 1);
    grid->ChangeLayer("Plant", [&](TileGridLayer_t& layer) { layer.objects[size_t(0)].treeType = 1; });
    EXPECT_EQ(grid->GetObjectTiles(0)->GetMeshes().size(), 1u);
    const auto grass = grid->GetTileWorld()->GetAllChildrenOfType<CMapGrassTile>();
    ASSERT_EQ(grass.Count(), 1);
    EXPECT_TRUE(grass[0]->m_bHasGround) << "which are the tiles, not the tree";
    // The oak's mesh is 100 above the ground, so grass that took its height from the tree would be
    // noticed.
    EXPECT_NEAR(grass[0]->GetOrigin().z, grid->GetOrigin().z, 0.1f);
    std::vector<TerrainGrassTileData_t> tiles;
    grass[0]->CollectGrass(tiles);
    EXPECT_EQ(tiles.size(), 1u);
    const auto countGrass = [&] { return grid->GetTileWorld()->GetAllChildrenOfType<CMapGrassTile>().Count(); };
    // Without flags the paint is gone, and with it the data of the mesh.
    paint(0);
    EXPECT_FALSE(findPaint());
    EXPECT_EQ(countGrass(), 0) << "as when the map is loaded now";
    paint(BLEND_COLOR);
    EXPECT_EQ(countGrass(), 1);
    // A hidden cell has no grass even though its paint is still there.
    grid->ChangeLayer("Hide", [](TileGridLayer_t& layer) { layer.cells[0].isHidden = 1; });
    EXPECT_EQ(countGrass(), 0);
}

TEST_F(GridTilesTest, ShowsNothingOfAMapThatIsGoneAndKeepsWhatWasChosen) {
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) {
        layer.blend[0].flags = BLEND_COLOR;
        layer.cells[3].materialSet = 1;
        layer.objects[size_t(0)].treeType = 1;
    });
    g_pDataModel->PopUndo();
    // Sums up what is shown in one text: grass, oak, the tile of cell 3 and the top of the bounds.
    // These are updated first, as the height is read from them.
    const auto describe = [&] {
        m_Map.GetWorld()->UpdateBounds();
        std::string text = std::to_string(grid->GetTileWorld()->GetAllChildrenOfType<CMapGrassTile>().Count()) +
                           " grass, " + (grid->GetObjectTiles(0) ? "oak, " : "") + GetTileName(3);
        return text + ", up to " + std::to_string(int(grid->GetLocalBounds().m_vMaxBounds.z));
    };
    const std::string before = describe();
    // The top at 100 comes from the oak, whose mesh is that much above the ground.
    EXPECT_EQ(before, "1 grass, oak, flat, up to 100");
    for (const char* path : {"", "maps/missing.kmap"}) {
        SCOPED_TRACE(path);
        // A copy, to compare with after the map has been taken away and nothing is shown.
        const TileInstanceList_t chosen = grid->GetLayer(0).cellTiles.at(3);
        grid->SetTileSetMap(0, path);
        // Nothing is shown, but the chosen material set and tile of cell 3 must survive, so that
        // the same picture comes back with the map.
        EXPECT_EQ(describe(), "0 grass, , up to 0");
        EXPECT_EQ(grid->GetLayer(0).cells[3].materialSet, 1);
        EXPECT_EQ(grid->GetLayer(0).cellTiles.at(3), chosen);
        grid->SetTileSetMap(0, "maps/tiles.kmap");
        EXPECT_EQ(describe(), before);
        // The first undo goes back to the map that isn't there, the second to the one before it.
        g_pDataModel->Undo();
        EXPECT_EQ(describe(), "0 grass, , up to 0");
        g_pDataModel->Undo();
        EXPECT_EQ(describe(), before);
    }
    g_pDataModel->PushUndo("Test");
}

TEST_F(GridTilesTest, BecomesOrdinaryNodesForTheBuild) {
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) {
        // Every sample has a height, but only sample 0 has a flag, so just the tile of cell 0
        // counts as painted.
        for (TileGridBlendSample_t& sample : layer.blend) sample.height = 138;
        layer.blend[0].flags = BLEND_COLOR;
        layer.cells[5].materialSet = 1;
    });
    grid->AddLayer("cave");
    // Turns the tiles of both layers into nodes of the map, which the checks below then count by
    // type.
    grid->PrepareForCompile();
    // One cell uses set 1, so exactly one mesh may have sand.
    int dry = 0;
    for (const CMapMesh* mesh : m_Map.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS))
        dry += TextView(mesh->GetPolyMesh().GetMaterialSlots()[0].name) == "materials/sand.kmat";
    EXPECT_EQ(dry, 1);
    // Counts corners that are 10 above the grid, the lift of height 138. The four are those of a
    // single square tile.
    int raised = 0;
    for (const CMapMesh* mesh : m_Map.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS))
        for (const Vector& corner : mesh->GetPolyMesh().GetPositions())
            raised += std::abs(mesh->GetTransformMatrix().TransformVector(corner).z - grid->GetOrigin().z - 10) < 0.01f;
    EXPECT_EQ(raised, 4) << "the painted tile";
    // Two layers with 16 tiles each, though a world layer is made for "cave" alone.
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS).Count(), 2 * 16);
    const auto layers = m_Map.GetWorld()->GetAllChildrenOfType<CMapWorldLayer>(MAPWALK_SKIP_WORLDS);
    ASSERT_EQ(layers.Count(), 1);
    EXPECT_STREQ(layers[0]->GetOwnLayerName().Get(), "cave");
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildrenOfType<CMapTrelGridnavMarkup>().Count(), 1);
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildrenOfType<CMapGlobalTileGridMaps>().Count(), 1);
    EXPECT_EQ(grid->GetActiveLayerIndex(), 0);
    EXPECT_STREQ(m_Map.GetWorld()->GetOverriddenMap().Get(), "");
    grid->SetBaseMap("maps/base.kmap");
    // The base map is used as the overridden one just after this is set; before, the name was
    // empty.
    grid->m_bCompileAsOverride = true;
    grid->PrepareForCompile();
    EXPECT_STREQ(m_Map.GetWorld()->GetOverriddenMap().Get(), "maps/base.kmap");
}

TEST_F(GridTilesTest, IsBuiltInsideOfPrefabsToo) {
    ASSERT_TRUE(m_Map.SaveMapFile("maps/field.kmap"));
    static constexpr const char* kMaps[] = {"maps/field.kmap", "maps/farm.kmap"}; // the farm has the field as a prefab
    // The order matters: the first round saves the outer map as the farm too, and the second round
    // uses that as its prefab. The grid is then two prefabs deep.
    for (const char* path : kMaps) {
        SCOPED_TRACE(path);
        CMapDoc outer;
        ASSERT_TRUE(outer.NewMap("maps/outer.kmap"));
        outer.CreateNode<CMapPrefab>("")->SetTargetMapPath(path);
        ASSERT_TRUE(outer.SaveMapFile() && outer.SaveMapFile(path == kMaps[0] ? kMaps[1] : "maps/other.kmap"));
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(built.LoadMapFile("maps/outer.kmap") && PrepareMapForCompile(built));
        const CMapWorld& world = *built.GetWorld();
        // The counts are those of a single grid, so tiles that were built twice at either depth
        // would show.
        EXPECT_EQ(world.GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS).Count(), 16);
        EXPECT_EQ(world.GetAllChildrenOfType<CMapTrelGridnavMarkup>().Count(), 1);
        const Vector above[] = {grid->GetOrigin() + Vector(100, 60, 1000)};
        const auto hits = TraceRaysAlongDirection(built.GetWorld()->GetRayTracing().Update(), {0, 0, -1}, above, 1);
        // A second set of tiles at the same place would add hits to these.
        EXPECT_EQ(hits[0].size(), 4u) << "one for each ray: only the copies are there";
    }
}

} // namespace
