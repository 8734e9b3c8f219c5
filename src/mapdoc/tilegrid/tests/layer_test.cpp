/*
 * Checks the index arithmetic of tile grids and the layer operations built on it: resizing,
 * grouping cells, following a base layer, keeping type lists short and placing object points.
 * Cells, vertices and object points are numbered along x first, then y, so the tests write a few
 * entries of a tiny layer by index and compare against small worked results. Each test builds its
 * own data.
 */
#include "mapdoc/tilegrid/gridregions.h"
#include "mapdoc/tilegrid/layerchanges.h"
#include "mapdoc/tilegrid/objectpoints.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

TEST(GridDimensions, NumbersCellsVerticesAndEdges) {
    const CTileGridDimensions grid(3, 2, {64, 32});
    EXPECT_EQ(grid.GetCellCount(), 6);
    EXPECT_EQ(grid.GetVertexCount(), 12);
    EXPECT_EQ(grid.GetEdgeCount(), 17);
    // A row of three cells takes 2 * 3 + 1 = 7 edge numbers, alternating left and low-y sides; the
    // closing row has just 14 to 16. Sides come as low y, right, high y, left, so the high-y side
    // of cell 0 is 7 + 1 = 8.
    EXPECT_THAT(grid.GetCellEdges(0), ElementsAre(1, 2, 8, 0));
    EXPECT_THAT(grid.GetCellVertices(4), ElementsAre(5, 6, 10, 9));
    EXPECT_EQ(grid.GetEdgeCoords(6), (TileGridEdgeCoord_t{2, 0, 1}));
    EXPECT_THAT(grid.GetEdgeCells(6), ElementsAre(2, -1));
    // The last edge is 16, so 17 is out of range and yields -1 instead of vertices.
    EXPECT_THAT(grid.GetEdgeVertices(17), ElementsAre(-1, -1));
    EXPECT_THAT(grid.GetVertexEdges(0), ElementsAre(1, 0, -1, -1));
    EXPECT_THAT(grid.GetVertexEdges(11), ElementsAre(-1, -1, 16, 13));
    // The -1 is skipped, and cell 0, which touches both vertices 5 and 0, is listed once.
    EXPECT_THAT(grid.GetCellsAroundVertices(std::array{5, -1, 0}), ElementsAre(0, 1, 3, 4));
    EXPECT_EQ(grid.GetCellCenter(4), Vector2D(96, 48));
    EXPECT_EQ(grid.GetEdgeIndex({3, 0, 0}), -1);
    // Column 3 lies outside the grid, yet its left side is the right side of cell 2, which is edge
    // 6.
    EXPECT_EQ(grid.GetEdgeIndex({3, 0, 3}), 6);
    EXPECT_EQ(grid.GetEdgeIndex({3, 2, 3}), -1) << "there is no edge above the corner";
    for (int edge = 0; edge < grid.GetEdgeCount(); ++edge) {
        EXPECT_EQ(grid.GetEdgeIndex(grid.GetEdgeCoords(edge)), edge);
        const auto [a, b] = grid.GetEdgeVertices(edge);
        EXPECT_LT(a, b);
        EXPECT_THAT(grid.GetVertexEdges(a), testing::Contains(edge));
        EXPECT_THAT(grid.GetVertexEdges(b), testing::Contains(edge));
    }
}

TEST(GridDimensions, KeepsTheMiddleWhenItsSizeChanges) {
    const CTileGridDimensions small(4, 4), large(7, 7);
    // The sizes differ by 3, and half of that rounds down to an offset of 1.
    EXPECT_EQ(CTileGridDimensions::RemapCell(0, small, large), large.GetCellIndex(1, 1));
    EXPECT_EQ(CTileGridDimensions::RemapCell(0, large, small), 0);
    // Cell 48 is (6, 6), which falls outside the small grid after the shift and is clamped to its
    // last cell.
    EXPECT_EQ(CTileGridDimensions::RemapCell(48, large, small), small.GetCellIndex(3, 3));
    for (int edge = 0; edge < large.GetEdgeCount(); ++edge)
        EXPECT_TRUE(small.IsValidEdge(CTileGridDimensions::RemapEdge(edge, large, small)));
}

TEST(TileGridLayer, GrowsAroundItsMiddle) {
    TileGridLayer_t layer;
    layer.Clear(4, 4);
    EXPECT_EQ(layer.objects.size(), 17u * 17);
    EXPECT_EQ(layer.blend.size(), 33u * 33);
    layer.cells[0].materialSet = 3;
    layer.cellTiles[0].instances = {{.nodeID = 9}};
    layer.objects[0].treeType = 2;
    layer.Resize(6, 6);
    const auto materialAt = [&](int x, int y) { return layer.cells[size_t(y * 6 + x)].materialSet; };
    // The old corner cell moves to (1, 1) and the new border copies its nearest old cell, so four
    // cells hold 3, and 4 * 3 = 12.
    EXPECT_EQ(materialAt(0, 0) + materialAt(1, 0) + materialAt(0, 1) + materialAt(1, 1), 12);
    EXPECT_EQ(materialAt(2, 1), 0);
    // Tiles are copied along with the border, giving one entry for each of those four cells.
    EXPECT_EQ(layer.cellTiles.size(), 4u);
    layer.Resize(4, 4);
    EXPECT_EQ(layer.cells[0].materialSet, 3);
    EXPECT_EQ(layer.objects[0].treeType, 2);
    layer.Clear(0, 5);
    EXPECT_TRUE(layer.objects.empty());
    // With no columns, one vertical edge per row still remains.
    EXPECT_EQ(layer.edges.size(), 5u);
}

TEST(TileGridLayer, FindsWhatBelongsTogether) {
    TileGridLayer_t layer;
    layer.Clear(5, 1);
    for (const int vertex : {0, 1, 4, 5}) layer.vertices[size_t(vertex)].hasWater = 1;
    layer.vertices[5].height = 1;
    // Vertices 4 and 5 are neighbours but differ in height, so their water stays apart and cell 4
    // belongs to both bodies.
    EXPECT_THAT(FindWaterBodies(layer), ElementsAre(ElementsAre(0, 1), ElementsAre(3, 4), ElementsAre(4)));

    const std::vector<int> ids[] = {{3}, {3, 4}, {}, {3}, {4}};
    const auto groups = FindFadeGroups(layer.GetGrid(), ids);
    // Id 3 forms two groups because cell 2 separates its cells; cell 1 is in a group for each of
    // its ids.
    ASSERT_EQ(groups.size(), 4u);
    EXPECT_THAT(groups[0].cells, ElementsAre(0, 1));
    EXPECT_EQ(groups[1].id, 4);
    EXPECT_THAT(groups[2].cells, ElementsAre(3));
}

TEST(SharedArray, CopiesDifferWhereTheyWereWritten) {
    CSharedArray<int> first;
    first.assign(5000, 7);
    CSharedArray<int> second = first;
    EXPECT_EQ(first, second);
    second[4999] = 8;
    second[2000] = 9;
    // Writes the value already there, so index 3 must not be reported as a difference.
    second[3] = 7;
    EXPECT_EQ(first[2000], 7);
    std::vector<size_t> found;
    second.ForEachDifference(first, [&](size_t i) { found.push_back(i); });
    EXPECT_THAT(found, ElementsAre(2000, 4999));
}

TEST(TileGridLayer, FollowsItsBaseMap) {
    TileGridLayer_t base, own;
    base.Clear(2, 2);
    own.Clear(2, 2);
    base.name = "ground";
    own.cells[1].materialSet = 2;
    own.vertices[0].height = 5;
    EXPECT_TRUE(FollowBaseLayer(own, base));
    EXPECT_EQ(own.vertices[0].height, 0);
    EXPECT_EQ(own.cells[1].materialSet, 2);
    // Nothing is left to take over, so the second call reports no change.
    EXPECT_FALSE(FollowBaseLayer(own, base));
    base.tileSetMaps[0].treeTypes = {"none", "Oak", "Elm"};
    own.tileSetMaps[0].treeTypes = {"none", "elm"};
    base.objects[0].treeType = 2;
    base.objects[1].treeType = 1;
    EXPECT_TRUE(FollowBaseLayer(own, base));
    // Tree types are matched by name, ignoring case: 2 is "Elm" in the base and 1 here.
    EXPECT_EQ(own.objects[0].treeType, 1);
    EXPECT_EQ(own.objects[1].treeType, 255) << "this map has no such tree";
}

TEST(TypeLists, AreKeptShort) {
    std::vector<CUtlString> names{"none", "rock", "bush", "fern"};
    uint8_t a = 3, b = 0, unknown = 200;
    uint8_t* const types[] = {&a, &b, &unknown};
    // Unused names go and the indices are rewritten through the pointers, so "fern" moves from 3
    // to 1.
    CompactTypeList(names, types);
    EXPECT_THAT(names, ElementsAre("none", "fern"));
    EXPECT_EQ(a, 1);
    EXPECT_EQ(unknown, 255);
    AddTypeNames(names, std::vector<CUtlString>{"Fern", "Rock", "rock"});
    EXPECT_THAT(names, ElementsAre("none", "fern", "Rock"));
    const std::vector<CUtlString> from{"a", "b", "c"}, to{"C", "a"};
    EXPECT_EQ(RemapByName(0, from, to), 1);
    EXPECT_EQ(RemapByName(1, from, to), 0);
    // This 0 is a real match of "c" with "C"; the zeros around it are the fallback for a missing
    // name and an index out of range.
    EXPECT_EQ(RemapByName(2, from, to), 0);
    EXPECT_EQ(RemapByName(9, from, to), 0);
}

// --- Object points --------------------------------------------------------------------------------------

TEST(ObjectPoints, StandOnTheGround) {
    TileGridLayer_t layer;
    layer.Clear(2, 2);
    layer.vertices[4].height = 1; // the middle
    const int width = layer.GetObjectWidth();
    const auto at = [&](int x, int y) { return y * width + x; };
    EXPECT_EQ(GetObjectPointPosition(layer, at(4, 4)), Vector(256, 256, 128));
    EXPECT_EQ(GetObjectPointPosition(layer, at(2, 2)), Vector(128, 128, 0)) << "three corners are level";
    // Three quarters of the way from a vertex at 0 to one at 128, so 96.
    EXPECT_EQ(GetObjectPointPosition(layer, at(3, 4)), Vector(192, 256, 96));
    EXPECT_TRUE(GetObjectPointState(layer, at(3, 4)).isUneven);
    EXPECT_FALSE(GetObjectPointState(layer, at(1, 1)).isUneven);
    // The far corner point lies past the last cell by division, 8 / 4 = 2, but still counts to
    // cell 3.
    EXPECT_EQ(GetCellOfObjectPoint(layer, at(8, 8)), 3);

    // Levels the ground again; the size is unchanged, so the width used for the point indices
    // still holds.
    layer.Clear(2, 2);
    EXPECT_FALSE(GetObjectPointState(layer, at(0, 0)).isOnMarkedEdge);
    EXPECT_TRUE(GetObjectPointState(layer, at(4, 4)).hasOpenGround);
    for (uint8_t& edge : layer.edges) edge = TILE_EDGE_PATH;
    for (TileGridVertex_t& vertex : layer.vertices) vertex.hasWater = 1;
    // Covers two corners, the middle of a cell and two borders, where a point has fewer
    // neighbouring cells.
    for (const int point : {at(0, 0), at(8, 8), at(2, 2), at(2, 8), at(8, 3)}) {
        EXPECT_TRUE(GetObjectPointState(layer, point).isOnMarkedEdge) << point;
        EXPECT_TRUE(GetObjectPointState(layer, point).isInWater) << point;
    }
    for (TileGridObject_t& object : layer.objects) object.treeType = 1;
    EXPECT_FALSE(GetObjectPointState(layer, at(4, 4)).hasOpenGround);
}

} // namespace
