#include "mapdoc/tilegrid/treltilegrid.h"

#include "iface/globals.h"
#include "iface/renderdevice.h"
#include "mapdoc/groups/groups.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/tests/testmaterials.h"
#include "mapdoc/proxies/proxy.h"
#include "mapdoc/resources.h"
#include "mapdoc/selection/selection.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tilegrid/globalmaps.h"
#include "mapdoc/tilegrid/grasstile.h"
#include "mapdoc/tilegrid/seamstitching.h"
#include "mapdoc/tiles/tile.h"
#include "mapdoc/worldraytrace.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"
#include "standin_render/renderer.h"

#include <gmock/gmock.h>
#include <set>

namespace {

using testing::ElementsAre;

struct TileGridTest : MapDocTest {
    TileGridTest() {
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    const CUndoScope undo{"Test"};
};

TEST_F(TileGridTest, AllTypesOfNodes) {
    TestAllMapNodeTypes([](CMapNode& node) {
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
    cells[8 + 3] = cells[4 * 8 + 5] = 1;
    EXPECT_FALSE(data.SetCells(std::vector<uint8_t>(63)));
    EXPECT_TRUE(data.SetCells(cells));
    data.SetDimensions(8, 8);
    EXPECT_EQ(data.GetCells()[11], 1) << "the same size keeps it";
    data.Restore(state);
    EXPECT_EQ(data.GetCells()[11], 0);
    data.SetCells(cells);
    data.SetDimensions(9, 9);
    EXPECT_EQ(std::ranges::count(data.GetCells(), 1), 0);
}

TEST_F(TileGridTest, MergesTheImagesOfAllGrids) {
    auto* maps = m_Map.CreateNode<CMapGlobalTileGridMaps>("");
    EXPECT_FALSE(maps->GetGlobalMapImages());
    maps->MergeOpacity(2, 1, std::array<uint8_t, 2>{200, 50});
    maps->MergeOpacity(2, 1, std::array<uint8_t, 2>{100, 150});
    EXPECT_THAT(maps->m_Opacities.Get(), ElementsAre(100, 50));
    maps->MergeFlowMap(1, 1, std::array<uint8_t, 3>{60, 130, 20});
    maps->MergeFlowMap(1, 1, std::array<uint8_t, 3>{100, 200, 10});
    EXPECT_THAT(maps->m_Flow.Get(), ElementsAre(60, 200, 20));
    maps->MergeFlowMap(3, 1, std::array<uint8_t, 3>{1, 2, 3});
    EXPECT_EQ(maps->m_nWidth, 1) << "that was no image of this size";
}

// The map once more, in a document that follows what is edited elsewhere.
struct FollowingDocument final : IMapDocHost {
    explicit FollowingDocument(CMapDoc& source) {
        EXPECT_TRUE(source.SaveMapFile("maps/follows.kmap"));
        EXPECT_TRUE(map.LoadMapFile("maps/follows.kmap"));
        grid = map.GetWorld()->GetAllChildrenOfType<CMapTrelTileGrid>(MAPWALK_SKIP_WORLDS)[0];
    }
    void OnDocumentModified(CMapDoc&) override {}
    bool AcceptsReferenceUpdates(const CMapDoc&) override { return true; }

    CMapDoc map{0, this};
    CMapTrelTileGrid* grid;
};

// --- Layers ---------------------------------------------------------------------------------------------

struct LayerTest : TileGridTest {
    CMapTrelTileGrid* grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
    LayerTest() {
        grid->SetGridWidth(4);
        grid->SetGridHeight(4);
        grid->AddLayer("ground");
        grid->SetActiveLayer(0);
    }
};

TEST_F(LayerTest, KnowsWhereItsVerticesAre) {
    grid->CenterOn({100, 50, 8});
    EXPECT_EQ(grid->GetOrigin(), Vector(-412, -462, 8));
    grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[6].height = 2; });
    const int vertices[] = {6, -1}, edges[] = {grid->GetGrid().GetVertexEdges(6)[0]};
    EXPECT_THAT(grid->GetVertexPositions(vertices), ElementsAre(Vector(-156, -206, 8), Vector()));
    EXPECT_THAT(grid->GetVertexPositions(vertices, true), ElementsAre(Vector(-156, -206, 264), Vector()));
    EXPECT_THAT(grid->GetEdgeMidpoints(edges, true), ElementsAre(Vector(-28, -206, 136)));
}

TEST_F(LayerTest, HasAnEvenSize) {
    for (const auto& [size, fitted] : {std::pair{7, 6}, {3, 4}, {1000, 128}, {-5, 4}}) {
        grid->SetGridWidth(size);
        EXPECT_EQ(grid->GetGridWidth(), fitted);
        EXPECT_EQ(grid->GetLayer(0).width, fitted);
    }
    EXPECT_EQ(grid->GetOrigin(), Vector(-512, -512, 128));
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
    EXPECT_EQ(grid->GetGridNavData().GetCells()[(5 + 4) * 24 + 6 + 4], 7) << "the middle stays";
    EXPECT_EQ(std::ranges::count(grid->GetGridNavData().GetCells(), 7), 1);
    EXPECT_EQ(grid->GetLayerCount(), 0);
}

TEST_F(LayerTest, AreSavedUndoneAndCopied) {
    grid->SetTileSetMap(1, "maps/none.kmap");
    grid->SetSkyboxMap2("maps/sky.kmap");
    grid->SetBaseMap("maps/nobase.kmap");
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
    EXPECT_EQ(grid->AddLayer(nullptr), 1);
    EXPECT_EQ(grid->GetVertexHeight(3), -4 * 128);
    EXPECT_EQ(grid->GetVertexHeight(-1), 0);
    const uint64_t id = grid->m_nReferenceID;

    const std::string text = SaveText(m_Map, "maps/saved.kmap");
    EXPECT_NE(text.find("\"layerData\""), text.npos);
    EXPECT_FALSE(grid->HasAttribute("layerData"));
    CMapDoc loaded(MAPDOC_NO_PREFABS);
    ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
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
    EXPECT_EQ(const_cast<CMapTrelTileGrid*>(same)->GetGridNavData().GetCells()[3], 7);

    CMapResourceReplacementTable table;
    table.AddReplacement("maps/sky.kmap", "maps/night.kmap");
    table.AddReplacement("maps/none.kmap", "maps/some.kmap");
    grid->ProcessResources(table);
    EXPECT_STREQ(grid->GetSkyboxMap2().Get(), "maps/night.kmap");
    EXPECT_STREQ(grid->GetTileSetMap(1), "maps/some.kmap");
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
    const auto getHeight = [&] { return grid->GetActiveLayer()->vertices[0].height; };
    for (const int16_t height : {int16_t(1), int16_t(2)})
        grid->ChangeLayer("Raise", [&](TileGridLayer_t& layer) { layer.vertices[0].height = height; });
    g_pDataModel->Undo();
    EXPECT_EQ(getHeight(), 1);
    g_pDataModel->Undo();
    EXPECT_EQ(getHeight(), 0);
    g_pDataModel->Redo();
    EXPECT_EQ(getHeight(), 1);
    grid->SetGridWidth(8);
    EXPECT_EQ(grid->GetActiveLayer()->width, 8);
    g_pDataModel->Undo();
    EXPECT_EQ(grid->GetActiveLayer()->width, 4);
    EXPECT_EQ(grid->GetGridWidth(), 4);
    {
        const CUndoScope undo("Remove");
        grid->RemoveLayer(0);
    }
    EXPECT_EQ(grid->GetActiveLayer(), nullptr);
    g_pDataModel->Undo();
    ASSERT_TRUE(grid->GetActiveLayer());
    EXPECT_EQ(getHeight(), 1);
}

TEST_F(LayerTest, OlderFilesHaveOneLayer) {
    auto* element = g_pDataModel->CreateElement<CDmeTrelTileGrid>("old", grid->GetFileId());
    element->m_nGridWidth = 2;
    element->m_nGridHeight = 3;
    element->m_VerticesHeight.AddToTail(70000);
    element->m_FlowMap.AddToTail(Color(1, 2, 3, 4));
    grid->SetValue("tileGridData", element->GetHandle());
    grid->PostLoadFromFile();
    ASSERT_EQ(grid->GetLayerCount(), 1);
    const TileGridLayer_t& layer = grid->GetLayer(0);
    EXPECT_STREQ(layer.name.Get(), "old");
    EXPECT_EQ(layer.vertices[0].height, int16_t(70000));
    EXPECT_THAT(layer.blend[0].flow, ElementsAre(1, 2, 3));
    EXPECT_THAT(layer.blend[1].flow, ElementsAre(10, 20, 0));
    EXPECT_EQ(layer.cells[5].variationId, 255);
    EXPECT_FALSE(grid->HasAttribute("tileGridData"));
}

// --- Tiles ----------------------------------------------------------------------------------------------

// A map with tiles for flat ground and for one kind of slope, and an oak.
struct GridTilesTest : LayerTest {
    GridTilesTest() {
        CMapDoc tiles;
        EXPECT_TRUE(tiles.NewMap("maps/tiles.kmap"));
        auto* ground = tiles.CreateNode<CMapTileSet>("Ground");
        const auto addProperty =
            [](CMapTileSet* set, const char* name, std::initializer_list<const char*> values, int components) {
                auto* property = g_pDataModel->CreateElement<CTileSetProperty>(name, set->GetFileId());
                for (const char* value : values) property->m_Values.AddToTail(g_pDataModel->GetSymbol(value));
                property->m_nComponentTypeFlags = components;
                set->m_Properties.AddToTail(property->GetHandle());
            };
        addProperty(ground, "height", {"0", "128"}, TILE_CORNERS);
        addProperty(ground, "path", {"no", "yes"}, TILE_CORNERS | TILE_EDGES);
        for (const char* name : {"flat", "slope"}) {
            auto* tile = tiles.CreateNode<CMapTile>(name, ground);
            auto* mesh = tiles.CreateNode<CMapMesh>("", tile);
            CPolygonMesh square = MakeGrid(1, 1);
            if (MeshStreamWriter<Vector> positions{square.m_VertexData, MeshSemantic::Position})
                for (Vector& position : positions.values) position = (position - Vector(0.5f, 0.5f, 0)) * 256;
            mesh->GetPolyMesh() = square;
            EnsureStandardStreams(mesh->GetPolyMesh());
            AddExtraAttributeStream(mesh->GetPolyMesh(), ExtraMeshStream::TintColor);
            AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "materials/ground.kmat");
            if (TextView(name) == "slope") {
                tile->GetPropertyValues().SetValue("height", 1, "128");
                tile->GetPropertyValues().SetValue("height", 2, "128");
            }
        }
        auto* materials = g_pDataModel->CreateElement<CTileSetMaterialSet>("green", ground->GetFileId());
        auto* grass = g_pDataModel->CreateElement<CTileSetGrassParameters>("", ground->GetFileId());
        auto* slot = g_pDataModel->CreateElement<CGrassMaterialSlot>("", ground->GetFileId());
        auto* data = g_pDataModel->CreateElement<CPerLayerGrassData>("", ground->GetFileId());
        data->m_bEnabled = true;
        slot->m_LayerData0 = data; // where nothing else is painted
        grass->m_Slot0 = slot;
        grass->m_MaterialName0.Set("materials/grass.kmat");
        materials->m_GrassParams = grass;
        ground->m_MaterialSets.AddToTail(materials->GetHandle());
        auto* dry = g_pDataModel->CreateElement<CTileSetMaterialSet>("dry", ground->GetFileId());
        materials->m_MaterialNames.AddToTail(g_pDataModel->GetSymbol("Materials\\ground.kmat"));
        dry->m_MaterialNames.AddToTail(g_pDataModel->GetSymbol("materials/sand.kmat"));
        ground->m_MaterialSets.AddToTail(dry->GetHandle());
        auto* trees = tiles.CreateNode<CMapTileSet>("Trees");
        addProperty(trees, "type", {"oak", "elm"}, TILE_WHOLE);
        addProperty(trees, "size", {"small", "large"}, TILE_WHOLE);
        auto* wood = tiles.CreateNode<CMapMesh>("wood", tiles.CreateNode<CMapTile>("oak", trees));
        wood->GetPolyMesh() = ground->GetAllChildrenOfType<CMapMesh>()[0]->GetPolyMesh();
        wood->SetOrigin({0, 0, 100});
        EXPECT_TRUE(tiles.SaveMapFile());
        grid->SetTileSetMap(0, "maps/tiles.kmap");
    }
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
        for (const size_t vertex : {1, 6, 2, 7}) layer.vertices[vertex].height = 1;
    });
    EXPECT_STREQ(GetTileName(0), "slope");
    EXPECT_EQ(grid->GetLayer(0).cells[0].orientation, 1);
    EXPECT_EQ(grid->GetCell(0).yaw, 90);
    EXPECT_STREQ(GetTileName(1), "flat");
    EXPECT_EQ(grid->GetCell(1).height, 128);
    const Vector place = grid->GetCell(1).instances.GetNodes()[0]->GetOrigin();
    EXPECT_LT((place - (grid->GetOrigin() + Vector(384, 128, 128))).Length(), 0.01f);
    // Rays through the map meet the tiles.
    const Vector above = grid->GetOrigin() + Vector(384, 128, 1000);
    const auto traceHeight = [&] {
        const auto hit = m_Map.GetWorld()->GetRayTracing().TraceLine(above, {0, 0, -1}, 2000);
        return hit ? hit->position.z - grid->GetOrigin().z : -1;
    };
    EXPECT_NEAR(traceHeight(), 128, 0.01f);
    grid->ChangeLayer("Lower", [](TileGridLayer_t& layer) {
        for (const size_t vertex : {1, 6, 2, 7}) layer.vertices[vertex].height = 0;
    });
    EXPECT_NEAR(traceHeight(), 0, 0.01f);

    auto* group = m_Map.CreateNode<CMapGroup>("");
    group->AddChild(grid);
    for (const float x : {0, 5000}) {
        auto* instance = m_Map.CreateNode<CMapInstance>("");
        instance->SetTarget(group);
        instance->SetOrigin({x, 0, 0});
    }
    for (const float x : {0, 5000})
        EXPECT_TRUE(m_Map.GetWorld()->GetRayTracing().TraceLine(above + Vector(x, 0, 0), {0, 0, -1}, 2000)) << x;
}

TEST_F(GridTilesTest, RaysReportTheirMaterialSets) {
    TestMaterials materials;
    for (const char* name : {"materials/ground.kmat", "materials/sand.kmat"}) materials.materials[name];
    CTolmerPolyMesh& mesh = grid->GetCell(1).instances.GetMeshes()[0].mesh->GetPolyMesh();
    AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/sand.kmat");
    AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/ground.kmat");
    const auto traceMaterial = [&](float x) {
        const Vector above = grid->GetOrigin() + Vector(x, 128, 1000);
        const auto hit = m_Map.GetWorld()->GetRayTracing().TraceLine(above, {0, 0, -1}, 2000);
        EXPECT_TRUE(hit && ElementCast<CMapMesh>(hit->node));
        return std::string(hit && hit->material ? hit->material->name : "");
    };
    EXPECT_EQ(traceMaterial(384), "materials/ground.kmat");
    for (const uint8_t set : {1, 0}) {
        grid->ChangeLayer("Paint", [set](TileGridLayer_t& layer) { layer.cells[1].materialSet = set; });
        EXPECT_EQ(traceMaterial(384), set ? "materials/sand.kmat" : "materials/ground.kmat");
        EXPECT_EQ(traceMaterial(640), "materials/ground.kmat") << "another cell with the same tile";
    }
    m_Map.ReleaseMapFile(); // which holds materials
    g_pDataModel->WipeUndo();
}

TEST_F(GridTilesTest, ShowNothingWhereNoTileBelongs) {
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
    grid->SetActiveLayer(grid->AddLayer("peak", &peak));
    EXPECT_STREQ(GetTileName(0), "") << "that was the other layer's";
    EXPECT_STREQ(GetTileName(1), "flat");
}

TEST_F(GridTilesTest, KeepsItsCellsWhenAnotherMapIsTakenBack) {
    {
        CMapDoc other;
        ASSERT_TRUE(other.NewMap("maps/other.kmap"));
        auto* ground = other.CreateNode<CMapTileSet>("Ground");
        for (const char* name : {"stones", "pebbles", "rocks"})
            other.CreateNode<CMapNode>("stone", other.CreateNode<CMapTile>(name, ground));
        ground->m_MaterialSets.AddToTail(
            g_pDataModel->CreateElement<CTileSetMaterialSet>("grey", ground->GetFileId())->GetHandle());
        ASSERT_TRUE(other.SaveMapFile());
    }
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.cells[3].materialSet = 1; });
    g_pDataModel->PopUndo();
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
    for (int i = 0; i < 2; ++i) {
        g_pDataModel->Undo();
        EXPECT_EQ(describe(), before);
        g_pDataModel->Redo();
        EXPECT_EQ(describe(), after);
    }
    g_pDataModel->PushUndo("Test");
}

TEST_F(GridTilesTest, FollowsItsTileSetsWhenTheyAreEdited) {
    CMapDoc tiles;
    ASSERT_TRUE(tiles.LoadMapFile("maps/tiles.kmap"));
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.cells[3].materialSet = 1; });
    grid->AddLayer("cave", grid->GetActiveLayer());
    const FollowingDocument document(m_Map);
    grid = document.grid;
    g_pDataModel->PopUndo();
    const auto getMaterial = [&](int layer) {
        const TileGridLayer_t& shown = grid->GetLayer(layer);
        const std::vector<CUtlString>& names = shown.tileSetMaps[0].materialSets;
        return std::string(names[shown.cells[3].materialSet]);
    };
    grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[0].height = 1; });
    {
        const CUndoScope change("Edit Tiles");
        CMapTileSet* ground = FindTileSetByName(tiles, "Ground");
        ground->m_MaterialSets.InsertBefore(
            0, g_pDataModel->CreateElement<CTileSetMaterialSet>("new", ground->GetFileId())->GetHandle());
        auto* meadow = tiles.CreateNode<CMapTile>("meadow", ground);
        tiles.CreateNode<CMapNode>("grass", meadow);
        tiles.DeleteNode(tiles.GetWorld()->FindNodeByName("flat"));
    }
    ASSERT_TRUE(tiles.SaveMapFile());
    EXPECT_STREQ(GetTileName(15), "meadow") << "no cell is left without a tile";
    EXPECT_EQ(grid->GetLayer(0).cells[3].materialSet, 2);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(getMaterial(0) + getMaterial(1), "drydry");
        i == 0 ? g_pDataModel->Undo() : g_pDataModel->Redo();
        EXPECT_STREQ(GetTileName(15), "meadow");
    }
    EXPECT_EQ(getMaterial(0) + getMaterial(1), "drydry");
    g_pDataModel->PushUndo("Test");
}

TEST_F(GridTilesTest, EachLayerKnowsAllTypesOfObjects) {
    std::vector<int> shown;
    const CToolEventRegistration heard(m_Map.GetEventDispatcher(),
                                       kTileGridActiveLayerChanged,
                                       {&shown, [](void* list, const void* event) {
                                            static_cast<std::vector<int>*>(list)->push_back(
                                                static_cast<const EventTileGridActiveLayerChanged_t*>(event)->layer);
                                        }});
    grid->SetActiveLayer(grid->AddLayer("cave"));
    EXPECT_THAT(grid->GetActiveLayer()->tileSetMaps[0].treeTypes, ElementsAre("none", "oak", "elm"));
    grid->RemoveLayer(1);
    EXPECT_THAT(shown, ElementsAre(1, 0));
    grid->AddLayer("cave");
    grid->RemoveLayer(0);
    EXPECT_THAT(shown, ElementsAre(1, 0, 0)) << "another layer, though it has the number";
}

TEST_F(LayerTest, FollowTheBaseMapWhenItIsEdited) {
    CMapDoc base;
    ASSERT_TRUE(base.NewMap("maps/base.kmap"));
    auto* ground = base.CreateNode<CMapTrelTileGrid>("grid");
    ground->ResizeGrid(4, 4);
    ground->AddLayer("ground");
    ASSERT_TRUE(base.SaveMapFile());
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.blend[7].path = 3; });
    const FollowingDocument document(m_Map);
    grid = document.grid;
    grid->SetBaseMap("maps/base.kmap");
    ground->SetActiveLayer(0);
    ground->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[6].height = 2; });
    ground->AddLayer("cave");
    ASSERT_TRUE(base.SaveMapFile());
    EXPECT_EQ(grid->GetVertexHeight(6), 256);
    EXPECT_EQ(grid->GetLayerCount(), 2);
    EXPECT_EQ(grid->GetLayer(0).blend[7].path, 3);
    EXPECT_EQ(grid->AddLayer("own"), -1) << "it would be gone when the base map is saved next";
    grid->RemoveLayer(0);
    grid->SetGridWidth(8);
    EXPECT_EQ(grid->GetLayerCount(), 2);
    EXPECT_EQ(grid->GetGridWidth(), 4);
    EXPECT_EQ(grid->GetLayer(0).blend[7].path, 3);
    g_pDataModel->PopUndo();
    grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.blend[7].path = 4; });
    g_pDataModel->Undo();
    EXPECT_EQ(grid->GetVertexHeight(6), 256) << "undo gives back what was painted, and no older ground";
    EXPECT_EQ(grid->GetLayer(0).blend[7].path, 3);
    g_pDataModel->PushUndo("Test");
}

TEST_F(LayerTest, TheBaseMapCanBeTakenBack) {
    {
        CMapDoc base;
        ASSERT_TRUE(base.NewMap("maps/base.kmap"));
        auto* ground = base.CreateNode<CMapTrelTileGrid>("grid");
        ground->ResizeGrid(6, 4);
        ground->AddLayer("plain");
        ASSERT_TRUE(base.SaveMapFile());
    }
    const auto raise = [&] {
        grid->ChangeLayer("Raise", [](TileGridLayer_t& layer) { layer.vertices[0].height = 3; });
        return grid->GetActiveLayer()->vertices[0].height;
    };
    EXPECT_EQ(raise(), 3);
    g_pDataModel->PopUndo();
    grid->SetBaseMap("maps/base.kmap");
    EXPECT_EQ(grid->GetGridWidth(), 6);
    EXPECT_STREQ(grid->GetLayer(0).name.Get(), "plain");
    EXPECT_EQ(raise(), 0) << "the ground is the base map's, also before this one is loaded again";
    g_pDataModel->Undo();
    g_pDataModel->Undo();
    EXPECT_EQ(grid->GetGridWidth(), 4);
    EXPECT_STREQ(grid->GetLayer(0).name.Get(), "ground");
    EXPECT_EQ(grid->GetLayer(0).vertices[0].height, 3);
    g_pDataModel->PushUndo("Test");
}

TEST_F(GridTilesTest, OnlyTheGridItselfCanBeSelected) {
    m_Map.FrameUpdate();
    CSelection& selection = m_Map.GetSelection();
    selection.SetMode(MapSelectionMode::Objects);
    selection.SelectAll();
    EXPECT_THAT(selection.GetItems(), ElementsAre(MapItem_t(*grid)));
    selection.Select(std::array{MapItem_t(*grid->GetTileObject(0))}, SELECT_REPLACE);
    EXPECT_TRUE(selection.GetItems().empty());
}

TEST_F(GridTilesTest, BecomesAGroup) {
    const CMapNode* group = grid->CollapseToGroup();
    ASSERT_TRUE(group);
    EXPECT_EQ(group->GetAllChildrenOfType<CMapMesh>().Count(), 16);
}

TEST_F(GridTilesTest, TreesNeedLevelGround) {
    const int point = 2 * grid->GetLayer(0).GetObjectWidth() + 2; // the middle of cell 0
    grid->ChangeLayer("Plant", [&](TileGridLayer_t& layer) { layer.objects[size_t(point)].treeType = 1; });
    ASSERT_TRUE(grid->GetObjectTiles(point));
    EXPECT_EQ(grid->GetObjectTiles(point)->GetNodes().Count(), 1);
    EXPECT_EQ(grid->GetObjectTiles(point)->GetNodes()[0]->GetOrigin(), grid->GetOrigin() + Vector(128, 128, 0));
    const auto setHeight = [&](int16_t height) {
        grid->ChangeLayer(
            "Raise", [&](TileGridLayer_t& layer) { layer.vertices[1].height = layer.vertices[6].height = height; });
    };
    setHeight(1);
    EXPECT_TRUE(grid->GetObjectTiles(point)->IsEmpty());
    setHeight(0);
    EXPECT_FALSE(grid->GetObjectTiles(point)->IsEmpty());
    grid->SetShownObjects(true, false, true);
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
        const auto addProperty = [&](const char* name, std::initializer_list<const char*> values, int targets) {
            auto* property = g_pDataModel->CreateElement<CTileSetProperty>(name, trees->GetFileId());
            for (const char* value : values) property->m_Values.AddToTail(g_pDataModel->GetSymbol(value));
            property->m_nComponentTypeFlags = TILE_WHOLE;
            property->m_nTargetTypeFlags = targets;
            trees->m_Properties.AddToTail(property->GetHandle());
        };
        addProperty("type", {"oak"}, TILE_OF_GRID);
        addProperty("openGround", {"yes", "no"}, TILE_FACE_OF_MESH);
        auto* benches = park.CreateNode<CMapGroup>("benches");
        park.CreateNode<CMapNode>("bench", benches);
        auto* proxy = park.CreateNode<CMapGroupProxy>("proxy", park.CreateNode<CMapTile>("oak", trees));
        proxy->SetShowPreview(false);
        proxy->SetTargetGroup(benches);
        proxy->m_bRemovable = false;
        proxy->SetConditional(true);
        proxy->GetShownTileProperties(0)->SetValue("openGround", 0, "yes");
        ASSERT_TRUE(park.SaveMapFile());
    }
    grid->SetTileSetMap(1, "maps/park.kmap");
    const int width = grid->GetActiveLayer()->GetObjectWidth(), middle = 8 * width + 8;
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
    EXPECT_FALSE(plant({middle - 3, middle + 3, middle - 3 * width}, 1));
    EXPECT_TRUE(plant({middle + 3}, 0));
}

TEST_F(GridTilesTest, WhatIsPaintedIsDrawnAgain) {
    struct View final : TestMapView {
        void OnRenderablesChanged(CMapNode* node) override { changed.insert(node); }
        std::set<CMapNode*> changed;
    } view;
    m_Map.SetView(&view);
    for (const uint8_t red : {10, 20, 30}) {
        view.changed.clear();
        grid->ChangeLayer("Paint", [&](TileGridLayer_t& layer) {
            layer.blend[0].flags = BLEND_COLOR;
            layer.blend[0].color = {red, 0, 0};
        });
        EXPECT_TRUE(view.changed.contains(grid->GetCell(0).instances.GetMeshes()[0].mesh)) << int(red);
    }
    m_Map.SetView(nullptr);
}

TEST_F(GridTilesTest, MaterialsReadTexturesOfTheWholeGrid) {
    const StandInRenderer renderer;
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
        const std::vector<std::byte> texels = device.textures.at(name)->Read();
        std::memcpy(&color, texels.data() + texel * sizeof color, sizeof color);
        return color;
    };
    const RenderTexturePtr water = device.textures["WaterFlowMap.ktex"];
    ASSERT_TRUE(water);
    EXPECT_EQ(water->GetDesc().width, 6 * 16);
    EXPECT_EQ(getTexel("FogFlowMap.ktex", 7), Color(10, 20, 0, 0));
    EXPECT_EQ(getTexel("FogOpacity.ktex", 7), Color(255, 255, 255, 255));
    grid->ResizeGrid(6, 6);
    EXPECT_EQ(device.textures["WaterFlowMap.ktex"], water) << "its longer side is the same";
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) { layer.blend[0].flow = {1, 2, 3}; });
    EXPECT_EQ(getTexel("WaterFlowMap.ktex", 0).r, 4) << "a corner of 1 beside samples of 10";
    EXPECT_EQ(getTexel("WaterFlowMap.ktex", 95), Color(10, 20, 0, 0));
}

TEST_F(GridTilesTest, PaintIsDataOfTheTilesMeshes) {
    const auto findPaint = [&]() -> const MeshInstanceData_t* {
        const ShownMesh_t seen = grid->GetCell(0).instances.GetMeshes()[0];
        return seen.mesh->FindInstanceData(seen.id);
    };
    EXPECT_FALSE(findPaint());
    const auto paint = [&](uint8_t flags) {
        grid->ChangeLayer("Paint", [&](TileGridLayer_t& layer) {
            layer.blend[0].flags = flags;
            layer.blend[0].color = {0, 0, 0};
        });
    };
    paint(BLEND_COLOR);
    ASSERT_TRUE(findPaint());
    EXPECT_EQ(findPaint()->cornerStreams.GetElementCount(), 4 + 4) << "every half-edge has data";
    EXPECT_EQ(findPaint()->cornerStreams.GetStreamsOfKey(0).Count(), 1);
    grid->ChangeLayer("Plant", [&](TileGridLayer_t& layer) { layer.objects[size_t(0)].treeType = 1; });
    EXPECT_EQ(grid->GetObjectTiles(0)->GetMeshes().size(), 1u);
    const auto grass = grid->GetTileWorld()->GetAllChildrenOfType<CMapGrassTile>();
    ASSERT_EQ(grass.Count(), 1);
    EXPECT_TRUE(grass[0]->m_bHasGround) << "which are the tiles, not the tree";
    EXPECT_NEAR(grass[0]->GetOrigin().z, grid->GetOrigin().z, 0.1f);
    std::vector<TerrainGrassTileData_t> tiles;
    grass[0]->CollectGrass(tiles);
    EXPECT_EQ(tiles.size(), 1u);
    const auto countGrass = [&] { return grid->GetTileWorld()->GetAllChildrenOfType<CMapGrassTile>().Count(); };
    paint(0);
    EXPECT_FALSE(findPaint());
    EXPECT_EQ(countGrass(), 0) << "as when the map is loaded now";
    paint(BLEND_COLOR);
    EXPECT_EQ(countGrass(), 1);
    grid->ChangeLayer("Hide", [](TileGridLayer_t& layer) { layer.cells[0].isHidden = 1; });
    EXPECT_EQ(countGrass(), 0);
}

TEST_F(GridTilesTest, BecomesOrdinaryNodesForTheBuild) {
    grid->ChangeLayer("Paint", [](TileGridLayer_t& layer) {
        for (TileGridBlendSample_t& sample : layer.blend) sample.height = 138;
        layer.blend[0].flags = BLEND_COLOR;
        layer.cells[5].materialSet = 1;
    });
    grid->AddLayer("cave");
    grid->PrepareForCompile();
    int dry = 0;
    for (const CMapMesh* mesh : m_Map.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS))
        dry += TextView(mesh->GetPolyMesh().GetMaterialSlots()[0].name) == "materials/sand.kmat";
    EXPECT_EQ(dry, 1);
    int raised = 0;
    for (const CMapMesh* mesh : m_Map.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS))
        for (const Vector& corner : mesh->GetPolyMesh().GetPositions())
            raised += std::abs(mesh->GetTransformMatrix().TransformVector(corner).z - grid->GetOrigin().z - 10) < 0.01f;
    EXPECT_EQ(raised, 4) << "the painted tile";
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS).Count(), 2 * 16);
    const auto layers = m_Map.GetWorld()->GetAllChildrenOfType<CMapWorldLayer>(MAPWALK_SKIP_WORLDS);
    ASSERT_EQ(layers.Count(), 1);
    EXPECT_STREQ(layers[0]->GetOwnLayerName().Get(), "cave");
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildrenOfType<CMapTrelGridnavMarkup>().Count(), 1);
    EXPECT_EQ(m_Map.GetWorld()->GetAllChildrenOfType<CMapGlobalTileGridMaps>().Count(), 1);
    EXPECT_EQ(grid->GetActiveLayerIndex(), 0);
    EXPECT_STREQ(m_Map.GetWorld()->GetOverriddenMap().Get(), "");
    grid->SetBaseMap("maps/base.kmap");
    grid->m_bCompileAsOverride = true;
    grid->PrepareForCompile();
    EXPECT_STREQ(m_Map.GetWorld()->GetOverriddenMap().Get(), "maps/base.kmap");
}

TEST_F(GridTilesTest, IsBuiltInsideOfPrefabsToo) {
    ASSERT_TRUE(m_Map.SaveMapFile("maps/field.kmap"));
    static constexpr const char* kMaps[] = {"maps/field.kmap", "maps/farm.kmap"}; // the farm has the field as a prefab
    for (const char* path : kMaps) {
        SCOPED_TRACE(path);
        CMapDoc outer;
        ASSERT_TRUE(outer.NewMap("maps/outer.kmap"));
        outer.CreateNode<CMapPrefab>("")->SetTargetMapPath(path);
        ASSERT_TRUE(outer.SaveMapFile() && outer.SaveMapFile(path == kMaps[0] ? kMaps[1] : "maps/other.kmap"));
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(built.LoadMapFile("maps/outer.kmap") && PrepareMapForCompile(built));
        const CMapWorld& world = *built.GetWorld();
        EXPECT_EQ(world.GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS).Count(), 16);
        EXPECT_EQ(world.GetAllChildrenOfType<CMapTrelGridnavMarkup>().Count(), 1);
    }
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
    const auto rightEdge = [&](const CMapMesh& mesh, float x) {
        return std::ranges::count_if(mesh.GetPolyMesh().GetPositions(),
                                     [&](const Vector& p) { return std::abs(p.x - x) < 0.001f; });
    };
    meshes[1]->SetOrigin({1.4f, 0, 0});
    EXPECT_EQ(StitchMeshes(*meshes[0], *meshes[0], 0.5f), 0);
    EXPECT_EQ(StitchMeshes(*meshes[0], *meshes[1], 0.3f), 0);
    EXPECT_EQ(StitchMeshes(*meshes[0], *meshes[1], 0.5f), 2);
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
    EXPECT_NEAR(tile->GetScales().z, 240 / 300.0f * 40 + 16, 0.1f);
    EXPECT_NEAR(tile->m_Heights[0], 8, 0.1f);
    std::vector<TerrainGrassTileData_t> tiles;
    tile->CollectGrass(tiles);
    EXPECT_TRUE(tiles.empty()) << "there is no grass yet";
    GrassRaster_t grass{};
    grass.densities.fill({0.5f, 0, 0, 0});
    tile->SetGrass(std::array<CUtlString, 4>{"materials/grass.kmat"}, grass);
    tile->m_Heights.Set(17, CMapGrassTile::NO_GROUND);
    tile->CollectGrass(tiles);
    ASSERT_EQ(tiles.size(), 1u);
    EXPECT_EQ(tiles[0].materials[0], "materials/grass.kmat");
    EXPECT_EQ(tiles[0].densities[0], 127);
    EXPECT_EQ(tiles[0].densities[17 * 4], 0);
    EXPECT_NE(tiles[0].heights[17], 0x7BFF) << "holes are filled";
    tile->SetOrigin({5000, 0, 0});
    tile->UpdateHeights(m_Map.GetWorld()->GetRayTracing().Update(), false);
    EXPECT_FALSE(tile->m_bHasGround);
    tile->CollectGrass(tiles);
    EXPECT_EQ(tiles.size(), 1u);
}

TEST_F(TileGridTest, CellsAreSelectedInAModeOfTheirOwn) {
    auto* grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
    grid->ResizeGrid(4, 4);
    CSelection& selection = m_Map.GetSelection();
    const auto select = [&](int cell, bool isObject = false) {
        return selection.Select(std::array{MapItem_t(*grid, isObject, cell)}, SELECT_REPLACE);
    };
    EXPECT_FALSE(select(3));
    selection.SetMode(MapSelectionMode::Tiles);
    EXPECT_FALSE(select(16) || select(-1) || select(3, true)) << "there is nothing";
    EXPECT_TRUE(select(15));
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 1);
    EXPECT_EQ(DescribeItems(selection.GetItems()), "1 tile");
    selection.SetMode(MapSelectionMode::Groups);
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 0);
    selection.SetMode(MapSelectionMode::Tiles);
    EXPECT_TRUE(select(2));
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 0);
    m_Map.DeleteNode(grid);
    EXPECT_TRUE(selection.GetItems().empty());
}

} // namespace
