/*
 * Exercises the free functions that convert, extend, describe, transform, snap, delete, copy,
 * merge and store map items. Most tests work on a flat mesh of 5 by 3 unit faces, which has 24
 * vertices, 38 edges and 15 faces; many expected counts follow from that. Parts are looked up by
 * their place in the mesh, faces and edges by their middle, and results are often compared as such
 * places. A lookup after a change must therefore use the new place, while items found earlier
 * still name the same parts.
 */
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/selection/meshselectiondata.h"

#include "testselection.h"

namespace {

using testing::ElementsAre, testing::UnorderedElementsAre;
using enum MapItemKind;

struct ItemTest : SelectionTest {
    MapItems_t At(MapItemKind kind, std::vector<std::pair<float, float>> places) {
        MapItems_t items;
        for (const auto& [x, y] : places) items.push_back(Find(m_Mesh, kind, x, y));
        return items;
    }
    CMapMesh* const m_Mesh = MakeMesh("mesh", 5, 3);
};

TEST_F(ItemTest, PartsBecomeOthers) {
    using enum MapItemConversion;
    // Two neighbouring faces have 4 + 4 - 1 = 7 edges; the boundary leaves out the shared one,
    // which makes 6. Of the five vertices, four enclose one face, but five faces have at least one
    // of them as a corner.
    const MapItems_t faces = At(Face, {{0.5f, 0.5f}, {1.5f, 0.5f}});
    const MapItems_t corners = At(Vertex, {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {2, 0}});
    const struct {
        const MapItems_t& from;
        MapItemKind to;
        MapItemConversion conversion;
        size_t count;
    } cases[] = {{faces, Edge, Inside, 7},
                 {faces, Edge, Boundary, 6},
                 {faces, Vertex, Touching, 6},
                 {corners, Face, Inside, 1},
                 {corners, Face, Touching, 5},
                 {corners, Edge, Inside, 5},
                 {corners, Vertex, Inside, 5},
                 {faces, Node, Inside, 1}};
    for (const auto& c : cases) {
        const std::optional<MapItems_t> converted = ConvertItems(c.from, c.to, c.conversion);
        ASSERT_TRUE(converted);
        // Counted as a set, so the test doesn't depend on whether a shared part is listed twice.
        EXPECT_EQ(std::unordered_set<MapItem_t>(converted->begin(), converted->end()).size(), c.count)
            << int(c.to) << " " << int(c.conversion);
    }
    // No value at all, as opposed to an empty list, says that there is no such conversion.
    EXPECT_FALSE(ConvertItems(corners, Edge, Boundary));
    const MapItems_t block = At(Face, {{0.5f, 0.5f}, {1.5f, 0.5f}, {0.5f, 1.5f}, {1.5f, 1.5f}});
    EXPECT_EQ(ConvertItems(block, Vertex, Boundary)->size(), 8u) << "all but the one in the middle";
}

TEST_F(ItemTest, SelectionsGrowAndShrink) {
    const MapItems_t corner = At(Vertex, {{0, 0}});
    // The result includes the item it started from. Vertices are adjacent along edges only, so "1
    // 1" across the face is missing.
    EXPECT_THAT(Describe(FindAdjacentItems(corner)), ElementsAre("0 0", "0 1", "1 0"));
    // Faces are adjacent across corners too: the face itself and the eight around it.
    EXPECT_EQ(Describe(FindAdjacentItems(At(Face, {{1.5f, 1.5f}}))).size(), 9u);
    EXPECT_EQ(Describe(FindConnectedItems(corner)).size(), 24u);
    EXPECT_EQ(Describe(FindConnectedItems(At(Edge, {{0.5f, 0}}))).size(), 38u);
    EXPECT_TRUE(FindBorderItems(corner).empty()) << "would leave nothing";
    const MapItems_t cross = At(Vertex, {{1, 1}, {0, 1}, {2, 1}, {1, 0}, {1, 2}});
    // The middle of the cross has all four neighbours selected and isn't border. Removing the
    // border would leave just that vertex.
    EXPECT_THAT(Describe(FindBorderItems(cross)), ElementsAre("0 1", "1 0", "1 2", "2 1"));
}

TEST_F(ItemTest, SelectionsRunAlongTheMesh) {
    // Two neighbours give the direction, and the loop takes the whole row of five.
    EXPECT_EQ(Describe(FindLoopsOfItems(At(Face, {{0.5f, 1.5f}, {1.5f, 1.5f}}))).size(), 5u);
    // With a gap between them, only the faces from one to the other are taken.
    EXPECT_THAT(Describe(FindLoopsOfItems(At(Face, {{0.5f, 1.5f}, {2.5f, 1.5f}}))),
                ElementsAre("0.5 1.5", "1.5 1.5", "2.5 1.5"));
    // A single face has no direction to follow, whereas a single edge has one.
    EXPECT_TRUE(FindLoopsOfItems(At(Face, {{0.5f, 0.5f}})).empty());
    EXPECT_EQ(Describe(FindLoopsOfItems(At(Edge, {{1.5f, 1}}))).size(), 5u);
    // The step from the previous item to the newest is repeated. From 0.5 to 2.5 leads on to 4.5;
    // from 0.5 to 3.5 would lead to 6.5, beyond the mesh, which gives no item. Diagonal vertices
    // have no next one either.
    const struct {
        MapItemKind kind;
        std::pair<float, float> previous, newest;
        const char* next;
    } cases[] = {{Face, {0.5f, 1.5f}, {2.5f, 1.5f}, "4.5 1.5"},
                 {Face, {0.5f, 1.5f}, {3.5f, 1.5f}, nullptr},
                 {Edge, {1, 0.5f}, {2, 0.5f}, "3 0.5"},
                 {Edge, {0.5f, 1}, {1.5f, 1}, "2.5 1"},
                 {Vertex, {1, 1}, {2, 1}, "3 1"},
                 {Vertex, {1, 1}, {2, 2}, nullptr}};
    for (const auto& c : cases) {
        const std::optional<MapItem_t> next = FindNextItem(At(c.kind, {c.previous})[0], At(c.kind, {c.newest})[0]);
        ASSERT_EQ(bool(next), c.next != nullptr) << int(c.kind);
        if (!next) continue;
        EXPECT_THAT(Describe(std::array{*next}), ElementsAre(c.next));
    }
}

TEST_F(ItemTest, FacesUnderTilesAreSelectable) {
    CMapNode* const nodes[] = {m_Mesh};
    // The flag keeps faces out of the build only: all parts have to remain visible to selection,
    // and conversions have to find the faces still.
    SetFlagsOnAllFaces(m_Mesh->GetPolyMesh(), MAPFACE_HIDDEN_FOR_BUILD, true);
    for (const auto& [kind, count] : {std::pair(Vertex, 24u), std::pair(Edge, 38u), std::pair(Face, 15u)}) {
        MapItems_t parts = GetPartsOfNodes(nodes, kind);
        std::erase_if(parts, [](const MapItem_t& item) { return !item.IsVisible(); });
        EXPECT_EQ(parts.size(), count) << int(kind);
    }
    EXPECT_EQ(ConvertItems(At(Vertex, {{1, 1}}), Face, MapItemConversion::Touching)->size(), 4u);
}

TEST_F(ItemTest, SelectionsDescribeThemselves) {
    // Listed in order around one face, so the first two share a corner and form an open chain.
    const MapItems_t ring = At(Edge, {{0.5f, 0}, {1, 0.5f}, {0.5f, 1}, {0, 0.5f}});
    EXPECT_EQ(DescribeItems(ring), "4 edges (loop)");
    EXPECT_EQ(DescribeItems(std::span(ring).first(2)), "2 edges (list)");
    // All three meet at (1, 1), so they are neither a chain nor a ring.
    EXPECT_EQ(DescribeItems(At(Edge, {{0.5f, 1}, {1.5f, 1}, {1, 0.5f}})), "3 edges (tree)");
    EXPECT_EQ(DescribeItems(std::span(ring).first(1)), "1 edge");
    EXPECT_EQ(DescribeItems(At(Vertex, {{0, 0}, {1, 0}})), "2 vertices");
}

TEST_F(ItemTest, LocalMovesFollowEachPiece) {
    const MapItems_t faces = At(Face, {{0.5f, 0.5f}, {4.5f, 0.5f}});
    TransformItems(faces, {.isLocal = true, .move = {0, 0, 2}});
    EXPECT_EQ(GetItemBounds(faces).m_vMinBounds, Vector(0, 0, 2));
    TransformItems(faces, {.isLocal = true, .alongNormals = true, .move = {0, 0, 1}});
    // Both faces point along z, so moving along the normals adds 1 to the 2 from before.
    EXPECT_NEAR(GetItemBounds(faces).m_vMinBounds.z, 3, 1e-4f);
    TransformItems(faces, {.kind = TransformOperation_t::Scale, .isLocal = true, .scale = {2, 2, 2}});
    // Each face grows about its own middle: 0 to 1 becomes -0.5 to 1.5, and 4 to 5 becomes 3.5 to
    // 5.5. A common pivot would drive them apart.
    EXPECT_NEAR(GetItemBounds(std::span(faces).first(1)).m_vMaxBounds.x, 1.5f, 1e-4f);
    EXPECT_NEAR(GetItemBounds(std::span(faces).last(1)).m_vMinBounds.x, 3.5f, 1e-4f);
}

TEST_F(ItemTest, PiecesThatTouchAreNotSkewed) {
    // They share only the corner (1, 1), which both pieces want to move.
    const MapItems_t faces = At(Face, {{0.5f, 0.5f}, {1.5f, 1.5f}});
    const auto sizeOf = [&](size_t face) {
        const AABB_t bounds = GetItemBounds(std::array{faces[face]});
        return bounds.m_vMaxBounds - bounds.m_vMinBounds;
    };
    TransformItems(faces, {.kind = TransformOperation_t::Scale, .isLocal = true, .scale = {2, 2, 2}});
    EXPECT_LT((sizeOf(1) - Vector(2, 2, 0)).Length(), 1e-4f) << "it was measured before the other one had moved";

    const MapItems_t wide = At(Face, {{3.5f, 1.5f}, {4.5f, 2.5f}});
    matrix3x4_t matrix;
    // At 1.3 times the size, no corner of the two faces lies on a whole number, so snapping has
    // something to do.
    matrix[0][0] = matrix[1][1] = 1.3f;
    CMapNode* const nodes[] = {m_Mesh};
    TransformItems(GetPartsOfNodes(nodes, Vertex), matrix);
    const AABB_t before = GetItemBounds(wide);
    SnapItemsToGrid(wide, 1);
    for (const MapItem_t& face : wide) {
        const AABB_t bounds = GetItemBounds(std::array{face});
        EXPECT_LT((bounds.m_vMaxBounds - bounds.m_vMinBounds - Vector(1.3f, 1.3f, 0)).Length(), 1e-4f);
    }
    // Makes sure that the sizes weren't kept merely because nothing moved.
    EXPECT_GT((GetItemBounds(wide).m_vMinBounds - before.m_vMinBounds).Length(), 0.01f);

    CMapMesh* other = MakeMesh("other", 1, 1);
    // The vertex is also a corner of the face. Moved with both, it would end at 4 instead of 2.
    const MapItems_t both{Find(other, Vertex, 0, 0), Find(other, Face, 0.5f, 0.5f)};
    TransformItems(both, {.isLocal = true, .move = {0, 0, 2}});
    EXPECT_NEAR(GetItemBounds(both).m_vMaxBounds.z, 2, 1e-4f) << "what two pieces share moves once";
}

TEST_F(ItemTest, EachPartMovesInItsOwnWay) {
    matrix3x4_t up, right;
    up.SetColumn(3, {0, 0, 1});
    right.SetColumn(3, {100, 0, 0});
    MapItems_t items = At(Vertex, {{0, 0}, {1, 0}, {2, 0}});
    items.emplace_back(*MakeMesh("other", 1, 1));
    m_Mesh->SetAngles({0, 90, 0});
    // Matrices belong to items by index, even where vertices of one mesh and a whole node are
    // mixed.
    TransformEachItem(items, std::array{up, right, up, right});
    EXPECT_EQ(PositionOf(items[0]), Vector(0, 0, 1));
    // The matrix acts in the world, but the position is read in the mesh: turned by 90 degrees,
    // the world's +x is the mesh's -y.
    EXPECT_NEAR(PositionOf(items[1]).y, -100, 0.001f) << "the mesh is turned";
    EXPECT_EQ(items[3].GetNode()->GetOrigin(), Vector(100, 0, 0));
}

TEST_F(ItemTest, TheGridAttracts) {
    m_Mesh->SetOrigin({0.3f, 0, 0});
    SnapItemsToGrid(At(Face, {{0.5f, 0.5f}}), 2);
    // The face began at 0.3 in the world and moved by -0.3 to reach 0. In the mesh its middle is
    // now at 0.2.
    EXPECT_EQ(GetItemBounds(At(Face, {{0.2f, 0.5f}})).m_vMinBounds, Vector(0, 0, 0));
    // In the world they are at x 4.3 and 5.3, y 3. With a grid of 4, both land on (4, 4) and are
    // merged.
    SnapItemsToGrid(At(Vertex, {{4, 3}, {5, 3}}), 4);
    EXPECT_EQ(m_Mesh->GetPolyMesh().GetVertexCount(), 23) << "two became one";
    SnapItemsToGrid(std::array{MapItem_t(*m_Mesh)}, 1);
    EXPECT_EQ(m_Mesh->GetOrigin(), Vector());
    matrix3x4_t grid;
    grid.SetColumn(3, {1, 0, 0});
    // Halves go upwards on both sides of zero: -8 to 0 and 8 to 16. With the grid shifted by 1, 8
    // counts as 7, which goes to 0 in the grid and so to 1 in the world.
    const struct {
        float x, snapped;
        matrix3x4_t grid{};
    } cases[] = {{-8, 0}, {8, 16}, {-9, -16}, {8, 1, grid}};
    for (const auto& c : cases) {
        m_Mesh->SetOrigin({c.x, 0, 0});
        SnapItemsToGrid(std::array{MapItem_t(*m_Mesh)}, 16, c.grid);
        EXPECT_EQ(m_Mesh->GetOrigin().x, c.snapped) << c.x;
    }
}

TEST_F(ItemTest, MeshesDontVanishInACoarseGrid) {
    CMapNode* const nodes[] = {m_Mesh};
    for (const MapItemKind kind : {Vertex, Edge}) {
        // Every corner is nearest to the same grid point here, which would collapse all faces. The
        // mesh must stay as it was instead.
        SnapItemsToGrid(GetPartsOfNodes(nodes, kind), 64);
        EXPECT_EQ(m_Mesh->GetPolyMesh().GetFaceCount(), 15) << int(kind);
        EXPECT_EQ(GetItemBounds(GetPartsOfNodes(nodes, Vertex)).m_vMaxBounds, Vector(5, 3, 0)) << int(kind);
    }
}

TEST_F(ItemTest, EmptyMeshesGoWithTheirLastFace) {
    DeleteItems(m_Map, At(Face, {{0.5f, 0.5f}}));
    EXPECT_EQ(m_Mesh->GetPolyMesh().GetFaceCount(), 14);
    CMapNode* const nodes[] = {m_Mesh};
    auto* lamp = m_Map.CreateNode<CMapNode>("lamp", m_Mesh);
    const CUtlVector<CMapNode*> copies = CopyItems(m_Map, At(Face, {{1.5f, 0.5f}, {2.5f, 0.5f}}));
    // Both faces come from one mesh, so they share one copy.
    ASSERT_EQ(copies.Count(), 1);
    EXPECT_EQ(ElementCast<CMapMesh>(copies[0])->GetPolyMesh().GetFaceCount(), 2);
    EXPECT_TRUE(copies[0]->GetChildNodes().empty()) << "only the faces were selected";
    DeleteItems(m_Map, GetPartsOfNodes(nodes, Face));
    // The mesh is gone with its remaining 14 faces, but its child moves up to the world.
    EXPECT_THAT(m_Map.GetWorld()->GetChildNodes(), ElementsAre(copies[0], lamp));
}

TEST_F(ItemTest, WhatIsBelowJoinedMeshesStays) {
    // The first mesh is the one that stays. In the second round that is the inner one, which must
    // leave its parent before the parent goes.
    for (const bool outerFirst : {true, false}) {
        CMapMesh* wall = MakeMesh("wall", 3, 1);
        CMapMesh* shelf = MakeMesh("shelf", 2, 1, wall);
        auto* lamp = m_Map.CreateNode<CMapNode>("lamp", shelf);
        auto* clock = m_Map.CreateNode<CMapNode>("clock", wall);
        clock->SetOrigin({0, 0, 50});
        CMapMesh* const meshes[] = {outerFirst ? wall : shelf, outerFirst ? shelf : wall};
        ASSERT_THAT(MergeMeshNodes(m_Map, meshes), ElementsAre(meshes[0]));
        EXPECT_EQ(meshes[0]->GetParent(), m_Map.GetWorld());
        EXPECT_EQ(meshes[0]->GetPolyMesh().GetFaceCount(), 5);
        // The children of both meshes end up below the one that stays, and the clock keeps its
        // place.
        EXPECT_THAT(meshes[0]->GetChildNodes(), UnorderedElementsAre(lamp, clock));
        EXPECT_EQ(clock->GetOrigin(), Vector(0, 0, 50));
    }
}

TEST_F(ItemTest, MaterialsAreReplacedWhereTheyMatch) {
    using enum MaterialReplacement_t::Match;
    const std::array world{MapItem_t(*m_Map.GetWorld())};
    // The cases run one after the other on this mesh, so each starts with the names the last one
    // left.
    AssignMaterialToFaces(m_Mesh->GetPolyMesh(), m_Mesh->GetPolyMesh().GetAllFaces(), "materials/stone_wall.kmat");
    const struct {
        MaterialReplacement_t replacement;
        MapItems_t items;
        int faces;
        const char* name;
    } cases[] = {
        {{.search = "stone", .replacement = "x", .match = WholeName}, {world[0]}, 0, "materials/stone_wall.kmat"},
        {{.search = "STONE", .replacement = "brick", .match = ReplacePart},
         At(Face, {{0.5f, 0.5f}}),
         1,
         "materials/brick_wall.kmat"},
        {{.search = "wall", .replacement = "materials/wood.kmat", .match = PartOfName},
         {world[0]},
         15,
         "materials/wood.kmat"}};
    for (const auto& c : cases) {
        // "stone" isn't a whole name and changes nothing. ReplacePart ignores case and swaps only
        // the matching text, while PartOfName puts in the whole new name; "wall" is still in both
        // names by then, hence all 15 faces.
        EXPECT_EQ(ReplaceMaterials(c.items, c.replacement).faces, c.faces) << c.name;
        EXPECT_STREQ(GetFaceMaterialName(m_Mesh->GetPolyMesh(), {At(Face, {{0.5f, 0.5f}})[0].part}), c.name);
    }
    CMapMesh* const meshes[] = {m_Mesh, MakeMesh("second", 1, 1), MakeMesh("third", 1, 1)};
    EXPECT_THAT(MergeMeshNodes(m_Map, meshes), ElementsAre(m_Mesh));
    // 15 faces and one from each of the other two.
    EXPECT_EQ(m_Mesh->GetPolyMesh().GetFaceCount(), 17);
}

TEST_F(ItemTest, SavedSelectionsFindTheirPartsAgain) {
    DeleteItems(m_Map, At(Face, {{0.5f, 0.5f}, {2.5f, 1.5f}, {3.5f, 1.5f}})); // so that places and handles differ
    CMapSelectionSet& sets = *m_Map.GetRootElement()->m_RootSelectionSet;
    const struct {
        const char* name;
        MapItems_t items;
    } cases[] = {{"faces", At(Face, {{4.5f, 2.5f}, {1.5f, 0.5f}})},
                 {"edges", GetPartsOfNodes(std::array<CMapNode*, 1>{m_Mesh}, Edge)},
                 {"vertices", At(Vertex, {{5, 3}, {1, 0}})}};
    for (const auto& c : cases) EXPECT_TRUE(StoreItems(*sets.CreateSet(c.name), c.items, SELECT_ADD));
    // A set takes parts of one kind only, and edges are refused here.
    EXPECT_FALSE(StoreItems(*sets.FindSet("faces"), cases[1].items, SELECT_ADD)) << "holds faces";
    SaveText(m_Map, "maps/copy.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    for (const auto& c : cases) {
        EXPECT_EQ(GetStoredItems(*sets.FindSet(c.name)), c.items);
        const CMapSelectionSet* same = loaded.GetRootElement()->m_RootSelectionSet->FindSet(c.name);
        ASSERT_TRUE(same);
        // Items of the loaded map belong to other nodes, so they are compared by place, not by
        // identity as above.
        EXPECT_EQ(Describe(GetStoredItems(*same)), Describe(c.items)) << c.name;
        for (const MapItem_t& item : GetStoredItems(*same)) // named as everywhere else
            EXPECT_TRUE(item.kind != Edge || item == MapItem_t(*item.GetMesh(), HalfEdgeHandle_t{item.part}));
    }
}

struct SavedItemsUndoTest : SelectionTest {
    // Closes the step of undo that is open around the other tests, so that each scope below is a
    // step of its own. The destructor opens one again for the base class.
    SavedItemsUndoTest() { g_pDataModel->PopUndo(); }
    ~SavedItemsUndoTest() override { g_pDataModel->PushUndo("Test"); }
};

TEST_F(SavedItemsUndoTest, SavingForgetsNoPartsThatUndoBringsBack) {
    CMapSelectionSet* set = nullptr;
    MapItems_t faces;
    {
        const CUndoScope undo("Create");
        faces = GetPartsOfNodes(std::array<CMapNode*, 1>{MakeMesh("mesh", 2, 1)}, Face);
        set = m_Map.GetRootElement()->m_RootSelectionSet->CreateSet("faces");
        StoreItems(*set, faces, SELECT_ADD);
    }
    {
        const CUndoScope undo("Delete");
        DeleteItems(m_Map, std::span(faces).first(1));
    }
    // Saved while the first face is deleted but can still come back. The set must not drop its
    // entry for it here.
    SaveText(m_Map);
    // Parts that don't exist at the moment are left out of the answer, though the set remembers
    // them.
    EXPECT_THAT(GetStoredItems(*set), ElementsAre(faces[1]));
    // Takes back only the deletion; the set and the mesh come from the earlier step.
    g_pDataModel->Undo();
    EXPECT_EQ(GetStoredItems(*set), faces);
}

} // namespace
