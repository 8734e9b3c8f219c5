#pragma once
// Tile grids of a game, for tests.

#include "mapdoc/tests/testmap.h"
#include "mapdoc/tilegrid/treltilegrid.h"
#include "movieobjects/movieobjects.h"

struct TileGridTest : MapDocTest {
    TileGridTest() {
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    const CUndoScope undo{"Test"};
};

// With a grid of one layer.
struct LayerTest : TileGridTest {
    CMapTrelTileGrid* grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
    LayerTest() {
        grid->SetGridWidth(4);
        grid->SetGridHeight(4);
        grid->AddLayer("ground");
        grid->SetActiveLayer(0);
    }
};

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
