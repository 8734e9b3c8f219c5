/*
 * Checks that users of one map share one tile object in a world beside the map's, that it lives as
 * long as its last user, and that closing the document takes it from them.
 */
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tiles/tileset.h"
#include "mapdoc/tilesetmaps/tilesetmaps.h"

namespace {

struct TileSetMapTest : MapDocTest {
    // Writes the file that the tests load by its path: one set with one tile.
    TileSetMapTest() {
        CMapDoc walls;
        EXPECT_TRUE(walls.NewMap("maps/walls.kmap"));
        const CDisableUndo disableUndo;
        auto* set = walls.CreateNode<CMapTileSet>("brick");
        walls.CreateNode<CMapNode>("tile", set);
        EXPECT_TRUE(walls.SaveMapFile());
    }
    int CountTileObjects() const {
        EXPECT_TRUE(m_Map.GetWorld()->GetChildNodes().empty()) << "they are no part of the map";
        return m_Map.GetTileSetMaps().GetOwnWorld()->GetAllChildrenOfType<CMapTileObject>().Count();
    }
};

TEST_F(TileSetMapTest, UsersShareAMapUntilTheLastLetsGo) {
    int changes = 0;
    CTileSetMapUse first([&] { ++changes; });
    EXPECT_EQ(first.GetTileObject(), nullptr);
    first.Use(*m_Map.GetWorld(), "maps/walls.kmap");
    ASSERT_TRUE(first.GetTileObject());
    EXPECT_TRUE(first.GetTileObject()->FindTileSet("Brick"));
    {
        CTileSetMapUse second;
        second.Use(*m_Map.GetWorld(), "MAPS/walls.kmap");
        EXPECT_EQ(second.GetTileObject(), first.GetTileObject());
        // The second user still holds the map, so it stays, and the first one finds it again
        // below.
        first.Use(*m_Map.GetWorld(), "");
        EXPECT_EQ(CountTileObjects(), 1);
        first.Use(*m_Map.GetWorld(), "maps/walls.kmap");
        EXPECT_EQ(CountTileObjects(), 1);
    }
    EXPECT_EQ(CountTileObjects(), 1);
    EXPECT_STREQ(g_pDataModel->GetUndoDesc(), "") << "is no change of the map";
    {
        const CDisableUndo disableUndo;
        first.GetTileObject()->SetTargetMapPath("maps/other.kmap");
    }
    // The loads that Use itself starts are not reported, so only the new target path counts.
    EXPECT_EQ(changes, 1);
    first.Release();
    EXPECT_EQ(CountTileObjects(), 0);
}

TEST_F(TileSetMapTest, ClosedMapsAreForgotten) {
    CTileSetMapUse use;
    use.Use(*m_Map.GetWorld(), "maps/walls.kmap");
    m_Map.ReleaseMapFile();
    EXPECT_EQ(use.GetTileObject(), nullptr);
    ASSERT_TRUE(m_Map.NewMap("maps/next.kmap"));
    // The old map is still held by this use, yet the same path has to give a new object.
    use.Use(*m_Map.GetWorld(), "maps/walls.kmap");
    EXPECT_TRUE(use.GetTileObject());
}

} // namespace
