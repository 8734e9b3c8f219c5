/*
 * Tests the layered tile grid and the helpers around it: navigation cells, merged images, saving,
 * undo, base maps, stitching, grass and the selection of cells. The tests of layers work on a grid
 * of 4 x 4 cells, changing it through ChangeLayer and reading it back through the getters. The
 * base map tests use two documents: one owns the ground and saves it to a file, and the grid in
 * the other takes its ground from that file and adds its own paint. Where undo matters, the order
 * of PushUndo, PopUndo and Undo decides which changes are taken back together.
 */
#include "mapdoc/tilegrid/treltilegrid.h"

#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/resources.h"
#include "mapdoc/selection/selection.h"
#include "mapdoc/tilegrid/globalmaps.h"
#include "mapdoc/tilegrid/grasstile.h"
#include "mapdoc/tilegrid/seamstitching.h"
#include "mapdoc/worldraytrace.h"
#include "polygonmesh/tests/testmesh.h"
#include "testgrid.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

TEST_F(TileGridTest, AllTypesOfNodes) {
    TestAllMapNodeTypes([](CMapNode& node) {
        // Groups get a child and meshes a face, so that neither is tried while empty. A tile
        // object gets the index 0, since GetTileObject finds children by an index from 0 to 3.
        if (node.IsGroup()) node.GetMapDoc()->CreateNode<CMapNode>("", &node);
        if (auto* mesh = ElementCast<CMapMeshBase>(&node)) mesh->GetPolyMesh() = MakeGrid(1, 1);
        if (auto* object = ElementCast<CMapTileObject>(&node)) object->m_nTileSetMapIndex = 0;
    });
}

TEST_F(TileGridTest, NavigationTellsWhatHasChanged) {
    auto* owner = m_Map.CreateNode<CMapNode>("owner");
    std::vector<EventGridNavMarkupDataChanged_t> changes;
    CTrelGridNavData data;
    data.Init(owner, 64);
    data.SetDimensions(8, 8);
    CTrelGridNavData state;
    state.CopyFrom(data);
    std::vector<uint8_t> cells(64);
    // In rows of 8 cells these are 3, 1 at index 11 and 5, 4 at index 37.
    cells[8 + 3] = cells[4 * 8 + 5] = 1;
    // A list has to have exactly as many cells as the grid, here 8 * 8 = 64. One less is refused.
    EXPECT_FALSE(data.SetCells(std::vector<uint8_t>(63)));
    EXPECT_TRUE(data.SetCells(cells));
    data.SetDimensions(8, 8);
    EXPECT_EQ(data.GetCells()[11], 1) << "the same size keeps it";
    // The state was copied before SetCells, so restoring it brings back the empty cells.
    data.Restore(state);
    EXPECT_EQ(data.GetCells()[11], 0);
    data.SetCells(cells);
    // Another size drops the cells here. CMapTrelTileGrid::ResizeGrid is what moves them along, as
    // a later test shows.
    data.SetDimensions(9, 9);
    EXPECT_EQ(std::ranges::count(data.GetCells(), 1), 0);
}

TEST_F(TileGridTest, MergesTheImagesOfAllGrids) {
    auto* maps = m_Map.CreateNode<CMapGlobalTileGridMaps>("");
    EXPECT_FALSE(maps->GetGlobalMapImages());
    maps->MergeOpacity(2, 1, std::array<uint8_t, 2>{200, 50});
    maps->MergeOpacity(2, 1, std::array<uint8_t, 2>{100, 150});
    // The lower opacity wins for each pixel: min(200, 100) = 100 and min(50, 150) = 50.
    EXPECT_THAT(maps->m_Opacities.Get(), ElementsAre(100, 50));
    maps->MergeFlowMap(1, 1, std::array<uint8_t, 3>{60, 130, 20});
    maps->MergeFlowMap(1, 1, std::array<uint8_t, 3>{100, 200, 10});
    // Flow is merged channel by channel: 60 and 20 are from the first image and 200 is from the
    // second, so neither image replaces the other as a whole.
    EXPECT_THAT(maps->m_Flow.Get(), ElementsAre(60, 200, 20));
    // Three bytes are one pixel, but 3 x 1 pixels would take nine.
    maps->MergeFlowMap(3, 1, std::array<uint8_t, 3>{1, 2, 3});
    EXPECT_EQ(maps->m_nWidth, 1) << "that was no image of this size";
}

// --- Layers ---------------------------------------------------------------------------------------------

TEST_F(LayerTest, KnowsWhereItsVerticesAre) {
    grid->CenterOn({100, 50, 8});
    // The origin is a corner. Four cells of 256 are 1024 wide, so half of that is taken off: 100 -
    // 512 = -412 and 50 - 512 = -462.
    EXPECT_EQ(grid->GetOrigin(), Vector(-412, -462, 8));
    // Four cells have five vertices in a row, so vertex 6 is the second one of the second row, at
    // 256, 256 from the origin.
    grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[6].height = 2; });
    const int vertices[] = {6, -1}, edges[] = {grid->GetGrid().GetVertexEdges(6)[0]};
    EXPECT_THAT(grid->GetVertexPositions(vertices), ElementsAre(Vector(-156, -206, 8), Vector()));
    // A height of 2 is 2 * 128 = 256 units, on top of the origin's 8. The vertex -1 still gets an
    // entry, so that results stay in step with what was asked for.
    EXPECT_THAT(grid->GetVertexPositions(vertices, true), ElementsAre(Vector(-156, -206, 264), Vector()));
    // The edge goes from x = -156 to 100 and from z = 264 to 8, since only one of its ends is
    // raised. Halfway is -28 and 136.
    EXPECT_THAT(grid->GetEdgeMidpoints(edges, true), ElementsAre(Vector(-28, -206, 136)));
}

TEST_F(LayerTest, HasAnEvenSize) {
    // Odd sizes go down to the next even one, 7 to 6, but never below 4, and 1000 is cut to 128.
    for (const auto& [size, fitted] : {std::pair{7, 6}, {3, 4}, {1000, 128}, {-5, 4}}) {
        grid->SetGridWidth(size);
        EXPECT_EQ(grid->GetGridWidth(), fitted);
        // The layer has to change its size together with the grid, or its indices would mean other
        // places.
        EXPECT_EQ(grid->GetLayer(0).width, fitted);
    }
    EXPECT_EQ(grid->GetOrigin(), Vector(-512, -512, 128));
    // There are 4 navigation cells along each side of a tile cell: 4 * 4 = 16.
    EXPECT_EQ(grid->GetGridNavData().GetWidth(), 16);
    EXPECT_TRUE(grid->ResetPropertyToDefault("Grid Width"));
    EXPECT_EQ(grid->GetGridWidth(), 64);
}

TEST_F(TileGridTest, AGridWithoutLayersKeepsItsNavigationFlagsInAnotherSize) {
    auto* grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
    grid->ResizeGrid(4, 4);
    std::vector<uint8_t> cells(16 * 16);
    cells[5 * 16 + 6] = 7;
    grid->SetGridNavCells(cells);
    grid->ResizeGrid(6, 6);
    // One more cell on each side is 4 more navigation cells there, so the flag at 6, 5 goes to 10,
    // 9, in rows that are now 6 * 4 = 24 long.
    EXPECT_EQ(grid->GetGridNavData().GetCells()[(5 + 4) * 24 + 6 + 4], 7) << "the middle stays";
    EXPECT_EQ(std::ranges::count(grid->GetGridNavData().GetCells(), 7), 1);
    EXPECT_EQ(grid->GetLayerCount(), 0);
}

TEST_F(LayerTest, AreSavedUndoneAndCopied) {
    grid->SetTileSetMap(1, "maps/none.kmap");
    grid->SetSkyboxMap2("maps/sky.kmap");
    grid->SetBaseMap("maps/nobase.kmap");
    // Each kind of data gets values at an index of its own, so that anything lost or mixed up when
    // saving shows in the comparisons below.
    grid->ChangeLayer("Change", [](TileGridLayer_t& layer) {
        layer.vertices[3] = {-3, 1};
        layer.edges[5] = TILE_EDGE_PATH | TILE_EDGE_DESTRUCTION;
        layer.cells[2] = {1, 1, 2, 3, 4, 5};
        layer.objects[7] = {1, 2, 3, 4, 5, 6, 7, 8};
        layer.blend[9] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}, 13, 14, 15, 16, 17, 18, 19};
        layer.tileSetMaps[1].treeTypes = {"none", "oak"};
        layer.cellTiles[2].instances = {{.nodeID = 5}};
    });
    grid->SetGridNavCells(std::vector<uint8_t>(256, 7));
    // A layer without a name gets one from its index, which is checked after loading as "layer1".
    EXPECT_EQ(grid->AddLayer(nullptr), 1);
    // The two values of the vertex, -3 and 1, add up to four steps down: (-3 - 1) * 128 = -512.
    // The height is relative to the grid, so its origin has no part in it.
    EXPECT_EQ(grid->GetVertexHeight(3), -4 * 128);
    EXPECT_EQ(grid->GetVertexHeight(-1), 0);
    const uint64_t id = grid->m_nReferenceID;

    const std::string text = SaveText(m_Map, "maps/saved.kmap");
    EXPECT_NE(text.find("\"layerData\""), text.npos);
    // The attribute is there just for the file. Neither the saved grid nor the loaded one may keep
    // it, as it would be a second copy of the layers.
    EXPECT_FALSE(grid->HasAttribute("layerData"));
    CMapDoc loaded(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
    // The loaded document has nodes of its own, so the grid is found by the reference ID, which is
    // the same in both.
    const auto* same = ElementCast<CMapTrelTileGrid>(loaded.GetWorld()->FindNodeByReferenceID(id));
    ASSERT_TRUE(same);
    EXPECT_FALSE(same->HasAttribute("layerData"));
    ASSERT_EQ(same->GetLayerCount(), 2);
    EXPECT_STREQ(same->GetLayer(1).name.Get(), "layer1");
    const TileGridLayer_t &layer = grid->GetLayer(0), &other = same->GetLayer(0);
    EXPECT_EQ(other.cells, layer.cells);
    EXPECT_EQ(other.vertices, layer.vertices);
    EXPECT_EQ(other.edges, layer.edges);
    EXPECT_EQ(other.objects, layer.objects);
    EXPECT_EQ(other.blend, layer.blend);
    EXPECT_EQ(other.tileSetMaps, layer.tileSetMaps);
    EXPECT_EQ(other.cellTiles.at(2), layer.cellTiles.at(2));
    // GetGridNavData can't be called on a const grid, hence the cast. The grid is only read.
    EXPECT_EQ(const_cast<CMapTrelTileGrid*>(same)->GetGridNavData().GetCells()[3], 7);

    CMapResourceReplacementTable table;
    table.AddReplacement("maps/sky.kmap", "maps/night.kmap");
    table.AddReplacement("maps/none.kmap", "maps/some.kmap");
    grid->ProcessResources(table);
    EXPECT_STREQ(grid->GetSkyboxMap2().Get(), "maps/night.kmap");
    EXPECT_STREQ(grid->GetTileSetMap(1), "maps/some.kmap");
    // The table has no entry for this path, so it stays as it is.
    EXPECT_STREQ(grid->GetBaseMap().Get(), "maps/nobase.kmap");
}

TEST_F(MapDocTest, LayersAreUndone) {
    CMapTrelTileGrid* grid;
    {
        const CUndoScope undo("Create");
        grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
        grid->ResizeGrid(4, 4);
        grid->AddLayer("ground");
        grid->SetActiveLayer(0);
    }
    // Asks for the active layer each time instead of keeping a reference, since undo, resizing and
    // removal can put another layer, or none, in its place.
    const auto getHeight = [&] { return grid->GetActiveLayer()->vertices[0].height; };
    for (const int16_t height : {int16_t(1), int16_t(2)})
        grid->ChangeLayer("Raise", [&](TileGridLayer_t& layer) { layer.vertices[0].height = height; });
    // Each ChangeLayer is a step of its own here: the heights go 0, 1, 2, and back through 1 to 0.
    g_pDataModel->Undo();
    EXPECT_EQ(getHeight(), 1);
    g_pDataModel->Undo();
    EXPECT_EQ(getHeight(), 0);
    g_pDataModel->Redo();
    EXPECT_EQ(getHeight(), 1);
    grid->SetGridWidth(8);
    EXPECT_EQ(grid->GetActiveLayer()->width, 8);
    g_pDataModel->Undo();
    // The width of the grid and that of its layer come back in one step. If they differed, cell
    // indices would no longer fit.
    EXPECT_EQ(grid->GetActiveLayer()->width, 4);
    EXPECT_EQ(grid->GetGridWidth(), 4);
    {
        const CUndoScope undo("Remove");
        grid->RemoveLayer(0);
    }
    // Without layers there is no active one, so getHeight must not be called until undo has
    // brought the layer back.
    EXPECT_EQ(grid->GetActiveLayer(), nullptr);
    g_pDataModel->Undo();
    ASSERT_TRUE(grid->GetActiveLayer());
    EXPECT_EQ(getHeight(), 1);
}

TEST_F(LayerTest, OlderFilesHaveOneLayer) {
    auto* element = g_pDataModel->CreateElement<CDmeTrelTileGrid>("old", grid->GetFileId());
    element->m_nGridWidth = 2;
    element->m_nGridHeight = 3;
    // Older heights are wider than those of layers, which keep the low 16 bits: 70000 - 65536 =
    // 4464.
    element->m_VerticesHeight.AddToTail(70000);
    element->m_FlowMap.AddToTail(Color(1, 2, 3, 4));
    grid->SetValue("tileGridData", element->GetHandle());
    // Called by hand, as this grid doesn't come from a file. It turns the old element into a
    // layer, which takes the place of the one the grid had.
    grid->PostLoadFromFile();
    ASSERT_EQ(grid->GetLayerCount(), 1);
    const TileGridLayer_t& layer = grid->GetLayer(0);
    EXPECT_STREQ(layer.name.Get(), "old");
    EXPECT_EQ(layer.vertices[0].height, int16_t(70000));
    EXPECT_THAT(layer.blend[0].flow, ElementsAre(1, 2, 3));
    // Only one flow value was given, so the next vertex shows what missing entries are filled
    // with. The fourth component of the color isn't used.
    EXPECT_THAT(layer.blend[1].flow, ElementsAre(10, 20, 0));
    // Cell 5 is the last of 2 * 3, so all cells of the old size are there.
    EXPECT_EQ(layer.cells[5].variationId, 255);
    // Once converted, the old element is detached, or the next load would convert it again over
    // newer layers.
    EXPECT_FALSE(grid->HasAttribute("tileGridData"));
}

TEST_F(LayerTest, FollowTheBaseMapWhenItIsEdited) {
    CMapDoc base;
    ASSERT_TRUE(base.NewMap("maps/base.kmap"));
    auto* ground = base.CreateNode<CMapTrelTileGrid>("grid");
    ground->ResizeGrid(4, 4);
    ground->AddLayer("ground");
    ASSERT_TRUE(base.SaveMapFile());
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.blend[7].path = 3; });
    // From here on the test uses this document's grid, and no longer the fixture's.
    const FollowingDocument document(m_Map);
    grid = document.grid;
    grid->SetBaseMap("maps/base.kmap");
    // ChangeLayer works on the active layer, so one has to be chosen in the base map first.
    ground->SetActiveLayer(0);
    ground->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[6].height = 2; });
    ground->AddLayer("cave");
    ASSERT_TRUE(base.SaveMapFile());
    // Saving the base map is enough for the grid to take over its ground, 2 * 128 = 256, and the
    // new layer. The path painted here stays.
    EXPECT_EQ(grid->GetVertexHeight(6), 256);
    EXPECT_EQ(grid->GetLayerCount(), 2);
    EXPECT_EQ(grid->GetLayer(0).blend[7].path, 3);
    EXPECT_EQ(grid->AddLayer("own"), -1) << "it would be gone when the base map is saved next";
    // Layers and size belong to the base map, so both calls leave the grid as it was.
    grid->RemoveLayer(0);
    grid->SetGridWidth(8);
    EXPECT_EQ(grid->GetLayerCount(), 2);
    EXPECT_EQ(grid->GetGridWidth(), 4);
    EXPECT_EQ(grid->GetLayer(0).blend[7].path, 3);
    // Closes the open undo step, so that the next change is one of its own and Undo takes back
    // nothing else. PushUndo at the end opens one again, to keep the two in balance.
    g_pDataModel->PopUndo();
    grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.blend[7].path = 4; });
    g_pDataModel->Undo();
    EXPECT_EQ(grid->GetVertexHeight(6), 256) << "undo gives back what was painted, and no older ground";
    EXPECT_EQ(grid->GetLayer(0).blend[7].path, 3);
    g_pDataModel->PushUndo("Test");
}

TEST_F(LayerTest, KeepWhatIsPaintedWhenTheBaseMapGetsOthers) {
    CMapDoc base;
    ASSERT_TRUE(base.NewMap("maps/base.kmap"));
    auto* ground = base.CreateNode<CMapTrelTileGrid>("grid");
    ground->ResizeGrid(4, 4);
    for (const char* name : {"cave", "ground", "roof"}) ground->AddLayer(name);
    ASSERT_TRUE(base.SaveMapFile());
    const FollowingDocument document(m_Map);
    grid = document.grid;
    grid->SetBaseMap("maps/base.kmap");
    // Gives each layer another path value, 1 to 3, by which its paint can be told apart from here
    // on. The last one stays active.
    for (int i = 0; i < 3; ++i) {
        grid->SetActiveLayer(i);
        grid->ChangeLayer("Paint", [&](TileGridLayer_t& layer) { layer.blend[7].path = uint8_t(i + 1); });
    }
    // Lists the layers in order as name and painted value, with a star at the active one, so that
    // one comparison covers order, paint and active layer.
    const auto describe = [&] {
        std::string text;
        for (int i = 0; i < grid->GetLayerCount(); ++i)
            text += grid->GetLayer(i).name + (i == grid->GetActiveLayerIndex() ? "* " : " ") +
                    std::to_string(grid->GetLayer(i).blend[7].path) + ", ";
        return text;
    };
    EXPECT_EQ(describe(), "cave 1, ground 2, roof* 3, ");
    ground->RemoveLayer(0);
    ASSERT_TRUE(base.SaveMapFile());
    // Paint and active layer go by the name and not by the index: roof moves from 2 to 1 and keeps
    // both.
    EXPECT_EQ(describe(), "ground 2, roof* 3, ");
    ground->AddLayer("attic");
    ASSERT_TRUE(base.SaveMapFile());
    // A layer that nobody has painted yet shows 255.
    EXPECT_EQ(describe(), "ground 2, roof* 3, attic 255, ");
    ground->RemoveLayer(1);
    ASSERT_TRUE(base.SaveMapFile());
    // The active layer is gone, so another one that still exists becomes active.
    EXPECT_EQ(describe(), "ground* 2, attic 255, ");
    ground->AddLayer("roof");
    ASSERT_TRUE(base.SaveMapFile());
    EXPECT_EQ(describe(), "ground* 2, attic 255, roof 3, ") << "the base map has it again";
}

TEST_F(LayerTest, TheBaseMapCanBeTakenBack) {
    {
        // This document is closed at the end of the block, so the grid below can only use the
        // saved file.
        CMapDoc base;
        ASSERT_TRUE(base.NewMap("maps/base.kmap"));
        auto* ground = base.CreateNode<CMapTrelTileGrid>("grid");
        ground->ResizeGrid(6, 4);
        ground->AddLayer("plain");
        ASSERT_TRUE(base.SaveMapFile());
    }
    // Tries to raise a vertex and returns the height that is there afterwards, which tells whether
    // the change was accepted.
    const auto raise = [&] {
        grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[0].height = 3; });
        return grid->GetActiveLayer()->vertices[0].height;
    };
    EXPECT_EQ(raise(), 3);
    // Ends the step with the first raise, so that the undos below don't reach it.
    g_pDataModel->PopUndo();
    grid->SetBaseMap("maps/base.kmap");
    EXPECT_EQ(grid->GetGridWidth(), 6);
    EXPECT_STREQ(grid->GetLayer(0).name.Get(), "plain");
    EXPECT_EQ(raise(), 0) << "the ground is the base map's, also before this one is loaded again";
    // The first undo is for the raise that had no effect, the second for SetBaseMap. After that
    // the grid has its own size, layer and height of 3 again.
    g_pDataModel->Undo();
    g_pDataModel->Undo();
    EXPECT_EQ(grid->GetGridWidth(), 4);
    EXPECT_STREQ(grid->GetLayer(0).name.Get(), "ground");
    EXPECT_EQ(grid->GetLayer(0).vertices[0].height, 3);
    g_pDataModel->PushUndo("Test");
}

// --- Beside the grid ------------------------------------------------------------------------------------

TEST_F(TileGridTest, StitchesWhatLiesSideBySide) {
    CMapMesh* meshes[2];
    for (CMapMesh*& mesh : meshes) {
        mesh = m_Map.CreateNode<CMapMesh>("");
        mesh->GetPolyMesh() = MakeGrid(1, 1);
        EnsureStandardStreams(mesh->GetPolyMesh());
        AddExtraAttributeStream(mesh->GetPolyMesh(), ExtraMeshStream::TintColor);
    }
    // Counts vertices at an x in the mesh's own space, not in the world.
    const auto rightEdge = [&](const CMapMesh& mesh, float x) {
        return std::ranges::count_if(mesh.GetPolyMesh().GetPositions(),
                                     [&](const Vector& p) { return std::abs(p.x - x) < 0.001f; });
    };
    meshes[1]->SetOrigin({1.4f, 0, 0});
    // A mesh isn't stitched to itself, however large the distance.
    EXPECT_EQ(StitchMeshes(*meshes[0], *meshes[0], 0.5f), 0);
    // One mesh ends at x = 1 and the other begins at 1.4. The gap of 0.4 is too wide for 0.3 but
    // not for 0.5.
    EXPECT_EQ(StitchMeshes(*meshes[0], *meshes[1], 0.3f), 0);
    EXPECT_EQ(StitchMeshes(*meshes[0], *meshes[1], 0.5f), 2);
    // Both sides meet halfway, at 1.2 in the world. For the second mesh that is 1.2 - 1.4 = -0.2.
    EXPECT_EQ(rightEdge(*meshes[0], 1.2f), 2);
    EXPECT_EQ(rightEdge(*meshes[1], -0.2f), 2);
}

TEST_F(TileGridTest, GrassStandsOnTheGround) {
    auto* mesh = m_Map.CreateNode<CMapMesh>("");
    CPolygonMesh square = MakeGrid(1, 1);
    if (MeshStreamWriter<Vector> positions{square.m_VertexData, MeshSemantic::Position})
        for (Vector& position : positions.values)
            position = (position - Vector(0.5f, 0.5f, 0)) * 300 + Vector(0, 0, position.x * 40);
    mesh->GetPolyMesh() = square;
    EnsureStandardStreams(mesh->GetPolyMesh());
    AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "materials/ground.kmat");
    auto* tile = m_Map.CreateNode<CMapGrassTile>("");
    tile->UpdateHeights(m_Map.GetWorld()->GetRayTracing().Update(), true);
    ASSERT_TRUE(tile->m_bHasGround);
    // Over 240 of the 300 units the slope rises by 32. With a margin of 16 that makes 48.
    EXPECT_NEAR(tile->GetScales().z, 240 / 300.0f * 40 + 16, 0.1f);
    // Half of the margin lies below the lowest ground, so the first height is 8 and not 0.
    EXPECT_NEAR(tile->m_Heights[0], 8, 0.1f);
    std::vector<TerrainGrassTileData_t> tiles;
    tile->CollectGrass(tiles);
    EXPECT_TRUE(tiles.empty()) << "there is no grass yet";
    GrassRaster_t grass{};
    grass.densities.fill({0.5f, 0, 0, 0});
    tile->SetGrass(std::array<CUtlString, 4>{"materials/grass.kmat"}, grass);
    // Makes a hole in the ground by hand, to see what CollectGrass does with it.
    tile->m_Heights.Set(17, CMapGrassTile::NO_GROUND);
    tile->CollectGrass(tiles);
    ASSERT_EQ(tiles.size(), 1u);
    EXPECT_EQ(tiles[0].materials[0], "materials/grass.kmat");
    // 0.5 * 255 = 127.5, of which the fraction is dropped.
    EXPECT_EQ(tiles[0].densities[0], 127);
    // There are four densities for each height, one per material, so those of sample 17 begin at
    // 68. No grass grows over the hole.
    EXPECT_EQ(tiles[0].densities[17 * 4], 0);
    EXPECT_NE(tiles[0].heights[17], 0x7BFF) << "holes are filled";
    for (const bool fit : {false, true}) {
        tile->SetOrigin({0, 0, 9000});
        tile->UpdateHeights(m_Map.GetWorld()->GetRayTracing().Update(), fit);
        EXPECT_TRUE(tile->m_bHasGround) << "far below";
    }
    // The last pass was the one with fit, which moved the tile back to the ground, so the height
    // is 8 again.
    EXPECT_NEAR(tile->m_Heights[0], 8, 0.1f);
    tile->SetOrigin({5000, 0, 0});
    tile->UpdateHeights(m_Map.GetWorld()->GetRayTracing().Update(), false);
    EXPECT_FALSE(tile->m_bHasGround);
    tile->CollectGrass(tiles);
    // CollectGrass appends to the list, so the single entry is still the earlier one: a tile
    // without ground adds nothing.
    EXPECT_EQ(tiles.size(), 1u);
}

TEST_F(TileGridTest, CellsAreSelectedInAModeOfTheirOwn) {
    auto* grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
    grid->ResizeGrid(4, 4);
    CSelection& selection = m_Map.GetSelection();
    // Replaces the selection by one cell, or by an object of the grid, and returns whether that
    // worked.
    const auto select = [&](int cell, bool isObject = false) {
        return selection.Select(std::array{MapItem_t(*grid, isObject, cell)}, SELECT_REPLACE);
    };
    // Cells can't be selected before the mode is Tiles.
    EXPECT_FALSE(select(3));
    selection.SetMode(MapSelectionMode::Tiles);
    // Cells go from 0 to 15, and the grid has no objects.
    EXPECT_FALSE(select(16) || select(-1) || select(3, true)) << "there is nothing";
    EXPECT_TRUE(select(15));
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 1);
    EXPECT_EQ(DescribeItems(selection.GetItems()), "1 tile");
    selection.SetMode(MapSelectionMode::Groups);
    // Leaving the mode also has to take the selection off the tiles themselves, or they would
    // still be drawn as selected.
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 0);
    selection.SetMode(MapSelectionMode::Tiles);
    EXPECT_TRUE(select(2));
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 0);
    m_Map.DeleteNode(grid);
    // Items refer to their grid, so none may be left when it is deleted.
    EXPECT_TRUE(selection.GetItems().empty());
}

} // namespace
