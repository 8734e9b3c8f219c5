/*
 * Checks that a selection takes only what its grid has, keeps the grid's selection marks in step,
 * and can drop items whose grid was deleted.
 */
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tileselection/tileselection.h"
#include "movieobjects/movieobjects.h"

namespace {

struct TileSelectionTest : MapDocTest {
    TileSelectionTest() {
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    const CUndoScope m_Undo{"Test"};
};

TEST_F(TileSelectionTest, OnlyWhatTheGridHasCanBeSelected) {
    auto* grid = m_Map.CreateNode<CMapTrelTileGrid>("grid");
    grid->ResizeGrid(4, 4);
    CTileSelectionSet selection(m_Map);
    const auto cell = [&](int index) { return TileItem_t{grid->GetHandle(), false, index}; };
    EXPECT_TRUE(selection.Select(cell(15), SelectionMode::Add));
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 1);
    EXPECT_EQ(selection.GetDescription(), "1 tile");
    // A 4 by 4 grid has the cells 0 to 15, so these are the nearest ones on either side.
    for (const int index : {-1, 16}) EXPECT_FALSE(selection.Select(cell(index), SelectionMode::Add)) << index;
    EXPECT_FALSE(selection.Select({grid->GetHandle(), true, 3}, SelectionMode::Add)) << "no object stands there";
    selection.Select(cell(2), SelectionMode::Replace);
    EXPECT_EQ(grid->GetCell(15).instances.GetSelectionState(), 0);
    // The item for cell 2 outlives its grid until it is removed, which the returned true confirms.
    m_Map.DeleteNode(grid);
    EXPECT_TRUE(selection.RemoveUnselectableItems());
}

} // namespace
