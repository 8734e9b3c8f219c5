// Where tile meshes take their tiles from, and what they show while some of these are missing.

#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/openmaps.h"
#include "mapdoc/tileinstances/tileproxy.h"
#include "testtilemesh.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Deletes two tile meshes that stand among plain nodes, then brings them back. Comparing whole
// name lists also checks the order of the siblings, so a wall restored at the wrong place would
// fail.
TEST_F(TileMeshTest, OnlyTheWallThatIsDeletedGoes) {
    CMapNode* walls[2];
    {
        const CUndoScope undo("Build");
        for (CMapNode*& wall : walls) {
            CMapTileMesh* mesh = MakeMesh(m_Map, 1);
            mesh->SetTileSetFile(0, "maps/tiles.kmap");
            wall = mesh;
            // The wall must be stored before this comparison. In the first round it is walls[0]
            // itself and gives "floor", in the second it differs and gives "house". The children
            // end up as wall, floor, wall, house, tree.
            m_Map.CreateNode<CMapNode>(wall == walls[0] ? "floor" : "house");
        }
        m_Map.CreateNode<CMapNode>("tree");
    }
    const auto getNames = [&] {
        std::vector<std::string> names;
        for (const CMapNode* node : m_Map.GetWorld()->GetChildNodes()) names.push_back(node->GetName());
        return names;
    };
    const std::vector<std::string> before = getNames();
    for (CMapNode* wall : walls) {
        // Each deletion has a scope of its own, hence the two Undo calls below.
        const CUndoScope undo("Delete");
        m_Map.DeleteNode(wall);
    }
    EXPECT_THAT(getNames(), ElementsAre("floor", "house", "tree"));
    g_pDataModel->Undo();
    g_pDataModel->Undo();
    EXPECT_EQ(getNames(), before);
}

TEST_F(TileMeshTest, TilesMayBeTriedOutBesideThemButNotInThem) {
    const CUndoScope undo("Test");
    // Each map has one tile, with a stone. There is a wall with tiles of another map, or of the same.
    const auto makeTiles = [&](const char* path, const char* ofWall, bool isInTile) {
        CMapDoc map;
        ASSERT_TRUE(map.NewMap(path));
        auto* tile = map.CreateNode<CMapTile>("tile", map.CreateNode<CMapTileSet>("base"));
        tile->SetBaseWidth(1);
        tile->SetBaseHeight(1);
        map.CreateNode<CMapMesh>("stone", tile)->GetPolyMesh() = MakeGrid(1, 1);
        CMapTileMesh* wall = MakeMesh(map, 1);
        if (isInTile) tile->AddChild(wall);
        // Saved once before the wall gets its tile set, so that a map which names itself is
        // already on disk when the wall looks there. The second save stores the reference.
        ASSERT_TRUE(map.SaveMapFile());
        wall->SetTileSetFile(0, ofWall);
        if (isInTile && path == std::string(ofWall)) {
            EXPECT_EQ(GetTileName(*wall, 0), "") << "it would show itself";
        }
        ASSERT_TRUE(map.SaveMapFile());
    };
    // A wall beside the tile adds nothing to the level: 1 level wall + 1 stone = 2. Inside the
    // tile it comes along, but showing its own map it stays bare: 1 + stone + wall = 3. With two
    // maps naming each other, b.kmap adds its stone and wall too, and its wall does not start on
    // a.kmap again: 1 + 2 + 2 = 5.
    const struct {
        const char* other;
        bool isInTile;
        int built; // meshes, with the level's wall
    } cases[] = {
        {"maps/a.kmap", false, 2}, {"maps/a.kmap", true, 3}, {"maps/b.kmap", false, 2}, {"maps/b.kmap", true, 5}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.other) + (c.isInTile ? " in the tile" : " beside it"));
        makeTiles("maps/a.kmap", c.other, c.isInTile);
        if (c.other == std::string("maps/b.kmap")) makeTiles("maps/b.kmap", "maps/a.kmap", c.isInTile);
        CMapDoc level;
        ASSERT_TRUE(level.NewMap("maps/level.kmap"));
        MakeMesh(level, 1)->SetTileSetFile(0, "maps/a.kmap");
        ASSERT_TRUE(level.SaveMapFile());
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(built.LoadMapFile("maps/level.kmap") && PrepareMapForCompile(built));
        EXPECT_EQ(built.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS).Count(), c.built);
    }
}

TEST_F(TileMeshTest, LevelsFollowTheirTilesToAnotherFolder) {
    {
        const CUndoScope undo("Build");
        for (int i = 0; i < 2; ++i) MakeMesh(m_Map, 1)->SetTileSetFile(0, "maps/tiles.kmap");
    }
    // Written before the move, so this file keeps the old path while m_Map stays open and is
    // updated in memory.
    ASSERT_TRUE(m_Map.SaveMapFile("maps/old.kmap"));
    m_Workspace.Write("content/village/maps/walls/tiles.kmap", m_Workspace.Read("content/village/maps/tiles.kmap"));
    // With the old file gone, a tile name can only be found through the new path.
    std::filesystem::remove(m_Workspace.NativePath("content/village/maps/tiles.kmap"));
    RememberMovedResource("maps/tiles.kmap", "maps/walls/tiles.kmap");
    LetOpenMapsFollowMovedResources();
    for (const CMapTileMesh* wall : m_Map.GetWorld()->GetAllChildrenOfType<CMapTileMesh>()) {
        EXPECT_STREQ(wall->GetTileSetFile(0), "maps/walls/tiles.kmap");
        EXPECT_NE(GetTileName(*wall, 0), "");
    }
    // Loaded after the move was remembered and never told to follow it, so the new path in its
    // saved text has to come from the remembered move. This must happen before
    // ForgetMovedResources.
    CMapDoc old; // as a colleague may still have it
    ASSERT_TRUE(old.LoadMapFile("maps/old.kmap"));
    EXPECT_NE(SaveText(old, "maps/old.kmap").find("maps/walls/tiles.kmap"), std::string::npos);
    // The remembered moves belong to no single map, so they are dropped here to keep them from
    // later tests.
    ForgetMovedResources();
}

// --- Missing tiles --------------------------------------------------------------------------------------

TEST_F(TileMeshTest, EverybodySeesTheSameInPlaceOfADeletedTile) {
    // Lets the open maps take over changed references without asking. It is declared before the
    // maps that point to it and so outlives them.
    struct Host final : IMapDocHost {
        void OnDocumentModified(CMapDoc&) override {}
        bool AcceptsReferenceUpdates(const CMapDoc&) override { return true; }
    } host;
    CMapDoc tiles(0, &host), level(0, &host), town(0, &host);
    // Undo is off except around the deletion and its Undo. The copy made in between is therefore
    // not recorded, and the single Undo takes back the deletion instead of the copy.
    std::optional<CDisableUndo> disableUndo(std::in_place);
    ASSERT_TRUE(tiles.LoadMapFile("maps/tiles.kmap"));
    CMapNode* wall = tiles.GetWorld()->FindNodeByName("wall");
    for (int i = 0; i < 4; ++i)
        for (CMapNode* copy : tiles.CloneObjects({&wall, 1})) {
            CTolmerPolyMesh& mesh = copy->GetAllChildrenOfType<CMapMesh>()[0]->GetPolyMesh();
            // Each copy gets a material of its own, from 0.kmat to 3.kmat, so that the texts below
            // tell which tile a face shows.
            AssignMaterialToFaces(mesh, mesh.GetAllFaces(), ("materials/" + std::to_string(i) + ".kmat").c_str());
        }
    ASSERT_TRUE(tiles.SaveMapFile() && level.NewMap("maps/level.kmap"));
    CMapTileMesh* mesh = MakeMesh(level, 16);
    mesh->SetTileSetFile(0, "maps/tiles.kmap");
    ASSERT_TRUE(level.SaveMapFile() && town.NewMap("maps/town.kmap"));
    auto* prefab = town.CreateNode<CMapPrefab>("");
    prefab->SetTargetMapPath("maps/level.kmap");
    ASSERT_TRUE(town.SaveMapFile());
    // Gives one material per face, in face order, so equal texts mean the same tile on each face.
    // at(0) throws for a tile without meshes, so a face whose tile is missing must still show
    // something.
    const auto describe = [](const CMapTileMesh& shown) {
        std::string text;
        for (const FaceHandle_t face : shown.GetPolyMesh().GetAllFaces())
            text += shown.GetTiles(face)->GetMeshes().at(0).mesh->GetPolyMesh().GetMaterialName(0) + std::string(" ");
        return text;
    };
    const auto findIn = [](CMapWorld& world) {
        return world.GetAllChildrenOfType<CMapTileMesh>(MAPWALK_SKIP_WORLDS)[0];
    };
    const std::string before = describe(*mesh);

    disableUndo.reset();
    {
        const CUndoScope undo("Delete");
        // One scope for all three, so one Undo restores them together.
        for (const char* name : {"wall", "arch", "wall1"}) tiles.DeleteNode(tiles.GetWorld()->FindNodeByName(name));
    }
    disableUndo.emplace();
    ASSERT_TRUE(tiles.SaveMapFile());
    const std::string after = describe(*mesh);
    EXPECT_NE(after, before);
    EXPECT_EQ(after.find("wall.kmat"), after.npos);
    // The substitutes are shown without being written into the level, which must not count as
    // edited just because its tiles changed.
    EXPECT_FALSE(level.HasUnsavedChanges());
    EXPECT_EQ(describe(*findIn(*prefab->GetTargetWorld())), after) << "in the town";
    CMapNode* const source = mesh;
    // The copy stays in the level and is saved with it, which is why the built maps below contain
    // the walls twice.
    EXPECT_EQ(describe(*ElementCast<CMapTileMesh>(level.CloneObjects({&source, 1})[0])), after) << "of a copy";
    ASSERT_TRUE(level.SaveMapFile());
    for (const char* path : {"maps/level.kmap", "maps/town.kmap"}) {
        CMapDoc built(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(built.LoadMapFile(path));
        if (path == std::string("maps/level.kmap")) {
            EXPECT_EQ(describe(*findIn(*built.GetWorld())), after) << "tomorrow";
        }
        ASSERT_TRUE(PrepareMapForCompile(built));
        std::string text;
        for (const CMapMesh* part : built.GetWorld()->GetAllChildrenOfType<CMapMesh>(MAPWALK_SKIP_WORLDS))
            if (!ElementCast<CMapTileMesh>(const_cast<CMapMesh*>(part)))
                text += part->GetPolyMesh().GetMaterialName(0) + std::string(" ");
        EXPECT_EQ(text, after + after) << "in the game, with the copy";
    }

    disableUndo.reset();
    g_pDataModel->Undo();
    disableUndo.emplace();
    ASSERT_TRUE(tiles.SaveMapFile());
    EXPECT_EQ(describe(*mesh), before) << "the old tiles are there again";
}

// Each tile has places for tiles of its own set, so following them without a limit would never
// finish. The expected sizes are 1 + n + n * n for n proxies: 1 + 1 + 1 = 3, 1 + 2 + 4 = 7 and 1 +
// 3 + 9 = 13, that is, two levels below the first tile and no third.
TEST_F(TileMeshTest, TilesWithPlacesForOneAnotherComeToAnEnd) {
    const CUndoScope undo("Test");
    for (const auto& [proxies, parts] : {std::pair(1, 3u), {2, 7u}, {3, 13u}}) {
        auto* set = m_Map.CreateNode<CMapTileSet>("set");
        for (int i = 0; i < 2; ++i) {
            auto* tile = m_Map.CreateNode<CMapTile>("tile", set);
            for (int k = 0; k < proxies; ++k) {
                auto* proxy = m_Map.CreateNode<CMapTileProxy>("proxy", tile);
                proxy->SetShowPreview(false);
                // Asks the set for its name instead of repeating "set", as each round adds another
                // set to the same map.
                proxy->SetTileSetName(set->GetName());
            }
        }
        EXPECT_EQ(BuildTileInstanceList(*set->GetChildNodes()[0], {}).instances.size(), parts);
    }
}

} // namespace
