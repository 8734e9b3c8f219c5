/*
 * Runs the selection of a map document through its public calls and checks the outcome, from
 * picking, boxes and mode changes to dragging, hiding, deleting, cordons and the clipboard. The
 * tests share a fixture that builds a small scene and holds the document's selection. Each mode
 * keeps a selection set of its own, so a test sets the mode first and then selects, and a set that
 * was left behind still holds its items. Some results are settled only by the document's frame
 * update, which is why several tests call it between a change and the check. Where tools bring
 * their own selectable things, a stand-alone row of points takes their part and counts the calls
 * it gets.
 */
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/selection/clipboard.h"
#include "mapdoc/selection/cordoning.h"
#include "mapdoc/selection/meshselectiondata.h"
#include "mapdoc/selection/selectionhandles.h"
#include "mapdoc/selection/visibilitygroups.h"
#include "polygonmesh/subdivision.h"

#include "testselection.h"

namespace {

using testing::ElementsAre, testing::UnorderedElementsAre;

// The scene: a group holding a mesh of one face and a mesh of two, and beside it a mesh of one
// face. All stand at the origin and overlap there, so tests that need one of them alone first move
// it away.
struct DocumentSelectionTest : SelectionTest {
    std::vector<CMapNode*> Selected() const { return GetNodes(m_Selection.GetItems()); }

    CSelection& m_Selection = m_Map.GetSelection();
    // Has to stay above the meshes that are put into it, as members are initialised in the order
    // of their declaration.
    CMapGroup* const m_Group = m_Map.CreateNode<CMapGroup>("group");
    CMapMesh* const m_Inner = MakeMesh("inner", 1, 1, m_Group);
    CMapMesh* const m_Other = MakeMesh("other", 2, 1, m_Group);
    CMapMesh* const m_Alone = MakeMesh("alone", 1, 1);
};

// Tests start in the groups mode, where a click on a member takes its group. A plain change of
// mode turns to that mode's own set, which is empty here, while MapItemConversion::Inside carries
// the old selection over: object to its one face, and the face back to the group.
TEST_F(DocumentSelectionTest, AClickSelectsWhatTheModeSays) {
    EXPECT_TRUE(m_Selection.PickNode(m_Inner, SELECT_REPLACE));
    EXPECT_THAT(Selected(), ElementsAre(m_Group));
    // The mesh is not an item of the set itself; it counts as selected because its group is.
    EXPECT_TRUE(m_Inner->IsSelected());
    m_Selection.SetMode(MapSelectionMode::Objects);
    EXPECT_FALSE(m_Inner->IsSelected());
    m_Selection.PickNode(m_Inner, SELECT_REPLACE);
    EXPECT_THAT(Selected(), ElementsAre(m_Inner));
    m_Selection.SetMode(MapSelectionMode::Faces, MapItemConversion::Inside);
    EXPECT_EQ(DescribeItems(m_Selection.GetItems()), "1 face");
    m_Selection.SetMode(MapSelectionMode::Groups, MapItemConversion::Inside);
    EXPECT_THAT(Selected(), ElementsAre(m_Group));
    // Replacing with no node is how a click into empty space clears the selection.
    m_Selection.PickNode(nullptr, SELECT_REPLACE);
    EXPECT_THAT(Selected(), ElementsAre());
}

TEST_F(DocumentSelectionTest, SaysWhatSelectedNodesShow) {
    m_Selection.PickNode(m_Inner, SELECT_REPLACE);
    EXPECT_EQ(m_Inner->GetSelectionState(), MAPSELECTION_SELECTED);
    // The display mode belongs to the set and not to the nodes, so it passes to whatever is
    // selected next in this mode.
    m_Selection.GetActiveSelectionSet().SetDisplayMode(MAPSELECTION_SHOWS_BOX);
    EXPECT_EQ(m_Inner->GetSelectionState(), MAPSELECTION_SELECTED | MAPSELECTION_SHOWS_BOX);
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    m_Map.FrameUpdate();
    EXPECT_EQ(m_Inner->GetSelectionState(), 0);
    EXPECT_EQ(m_Alone->GetSelectionState(), MAPSELECTION_SELECTED | MAPSELECTION_SHOWS_BOX);
    m_Selection.SetMode(MapSelectionMode::Objects, MapItemConversion::Inside);
    EXPECT_EQ(m_Alone->GetSelectionState(), MAPSELECTION_SELECTED) << "each mode has its own";
}

TEST_F(DocumentSelectionTest, ABoxSelectsWhatReachesIntoIt) {
    m_Alone->SetOrigin({100, 0, 0});
    auto* lamp = m_Map.CreateNode<CMapGameDataNode>("lamp");
    lamp->SetGameClassName("light_lamp");
    lamp->SetOrigin({100, 50, 0});
    // The matrix shifts the world by -100 along x, so a box given here around 0 lies around x =
    // 100 in the world. The mesh that was moved there then spans 0 to 1, and the lamp stands at
    // (0, 50, 0).
    const auto select = [&](const Vector& mins, const Vector& maxs) {
        matrix3x4_t toBox;
        toBox.SetColumn(3, {-100, 0, 0});
        AABB_t box;
        box.Init(mins, maxs);
        m_Selection.SelectInBox(box, toBox, SELECT_REPLACE);
        return Selected();
    };
    // The box starts at x = 0.5 and so cuts through the mesh but passes beside the lamp, which is
    // at x = 0.
    EXPECT_THAT(select({0.5f, 0.5f, -1}, {9, 60, 1}), ElementsAre(m_Alone));
    EXPECT_THAT(select({-1, 49, -1}, {1, 51, 1}), ElementsAre(lamp));
    // Ends at y = 49.5, half a unit short of the lamp's origin.
    EXPECT_THAT(select({-1, 49, -1}, {1, 49.5f, 1}), ElementsAre());
    // In world terms this begins at x = 0.5, inside of both members of the group, yet the group is
    // found once.
    EXPECT_THAT(select({-99.5f, 0.5f, -1}, {-90, 9, 1}), ElementsAre(m_Group));
    m_Selection.SetMode(MapSelectionMode::Vertices);
    // Only the two corners at x = 0 lie within -0.5 to 0.5; the other two are at x = 1.
    select({-0.5f, -0.5f, -1}, {0.5f, 9, 1});
    EXPECT_EQ(DescribeItems(m_Selection.GetItems()), "2 vertices");
}

// Touching counts as reaching in, even for a flat mesh that lies exactly in the lowest plane of
// the box. The floor stands at x = 100 to keep the meshes at the origin out of the count, and the
// boxes are shifted with it.
TEST_F(DocumentSelectionTest, ABoxSelectsWhatLiesOnItsSides) {
    CMapMesh* floor = MakeMesh("floor", 3, 3);
    floor->SetOrigin({100, 0, 0});
    const auto count = [&](MapSelectionMode mode, const Vector& mins, const Vector& maxs) {
        AABB_t box;
        box.Init(mins + Vector(100, 0, 0), maxs + Vector(100, 0, 0));
        m_Selection.SetMode(mode);
        m_Selection.SelectInBox(box, g_MatrixIdentity, SELECT_REPLACE);
        return m_Selection.GetItems().size();
    };
    using enum MapSelectionMode;
    const struct {
        MapSelectionMode mode;
        Vector mins, maxs;
        size_t found;
    } cases[] = {{Vertices, {0, 0, -8}, {3, 3, 8}, 16},
                 {Edges, {0, 0, -8}, {3, 3, 8}, 24},
                 {Faces, {0, 0, 0}, {3, 3, 8}, 9},
                 {Objects, {0, 0, 0}, {3, 3, 8}, 1},
                 {Vertices, {0, 0, 0}, {3, 3, 8}, 16},
                 {Faces, {0, 0, 0}, {1, 1, 8}, 4}, // with those at its corners
                 {Faces, {0.25f, 0.25f, -1}, {0.5f, 0.5f, 1}, 1},
                 {Edges, {0.25f, 0.25f, -1}, {0.5f, 1.5f, 1}, 1},
                 {Faces, {0, 0, 1}, {3, 3, 8}, 0}};
    for (const auto& c : cases) EXPECT_EQ(count(c.mode, c.mins, c.maxs), c.found) << int(c.mode) << " " << c.maxs.x;

    CPolygonMesh& mesh = floor->GetPolyMesh(); // one face is sculpted
    const FaceHandle_t face = mesh.GetAllFaces()[0];
    SetFaceSubdivisionLevel(mesh, face, 1);
    const PolygonMeshStreamId_t stream =
        mesh.m_FaceVertexData.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector);
    for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
        // The patch of a corner has to exist before its positions are read and written back.
        mesh.m_FaceVertexData.GetOrCreatePatch<Vector>(stream, mesh.GetFaceVertexDataIndex(corner));
        CUtlVector<Vector> lifted;
        for (const Vector& point : GetDisplacedPatchPositions(mesh, corner)) lifted.push_back(point + Vector(0, 0, 5));
        ASSERT_TRUE(SetDisplacedPatchPositions(mesh, corner, lifted));
    }
    // The box begins at z = 4, above the flat faces at 0, so only the face whose surface was
    // lifted to 5 can be found. This shows that the test uses the displaced surface and not the
    // plain polygon.
    EXPECT_EQ(count(Faces, {0, 0, 4}, {3, 3, 8}), 1u);
}

// The same mesh is selected as a face in one mode and as an object in another. Moving it in either
// mode must not leave the box or pivot of the other set at the old place.
TEST_F(DocumentSelectionTest, TheBoxAndPivotOfAModeFollowWhatMovesInOthers) {
    const auto getBox = [&] { return m_Selection.GetActiveSelectionSet().GetBounds(); };
    m_Selection.SetMode(MapSelectionMode::Faces);
    EXPECT_EQ(m_Selection.Describe(), "0 faces");
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    m_Selection.SetMode(MapSelectionMode::Objects);
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    m_Selection.BeginTransform();
    m_Selection.Transform({.move = {100, 0, 0}});
    m_Selection.EndTransform();
    m_Selection.SetMode(MapSelectionMode::Faces);
    // The set of the faces was not active during the move, yet its pivot is at the middle of the
    // moved face, 100 + 0.5.
    EXPECT_EQ(m_Selection.GetActiveSelectionSet().GetPivot(), Vector(100.5f, 0.5f, 0));
    EXPECT_EQ(getBox().m_vMinBounds.x, 100);
    m_Selection.GetActiveSelectionSet().SetPivot({7, 0, 0});
    m_Selection.BeginTransform();
    m_Selection.Transform({.move = {0, 50, 0}});
    m_Selection.EndTransform();
    m_Selection.SetMode(MapSelectionMode::Objects);
    EXPECT_EQ(getBox().m_vMinBounds.y, 50);
    m_Selection.SetMode(MapSelectionMode::Faces);
    // A pivot set by hand moves along with its own selection, from (7, 0, 0) by 50, and is not put
    // back to the middle of the face when the mode changes.
    EXPECT_EQ(m_Selection.GetActiveSelectionSet().GetPivot(), Vector(7, 50, 0)) << "the user has set it";
}

// A node and something inside of it are not selected side by side in the objects mode, since the
// inner one would be moved or deleted twice over.
TEST_F(DocumentSelectionTest, MembersGoWithTheirGroup) {
    m_Selection.SetMode(MapSelectionMode::Objects);
    m_Selection.PickNode(m_Inner, SELECT_REPLACE);
    const std::array group{MapItem_t(*m_Group)}, member{MapItem_t(*m_Other)};
    m_Selection.Select(group, SELECT_REPLACE);
    // Returns false because nothing changes: the member is already covered by its group.
    EXPECT_FALSE(m_Selection.Select(member, SELECT_ADD));
    EXPECT_THAT(Selected(), ElementsAre(m_Group));
    m_Selection.SelectAll();
    EXPECT_THAT(Selected(), ElementsAre(m_Group, m_Alone));
    m_Selection.PickNode(m_Inner, SELECT_REPLACE);
    m_Selection.Invert();
    // The group is not among the results, as it would bring back the mesh that was selected
    // before.
    EXPECT_THAT(Selected(), UnorderedElementsAre(m_Other, m_Alone));
}

// The mesh gets a shelf, and the shelf a lamp. Neither may turn up when the selection is inverted,
// because both lie below a selected node; otherwise the second inversion would not lead back to
// the mesh alone.
TEST_F(DocumentSelectionTest, InvertingLeavesOutWhatIsInsideOfTheSelection) {
    m_Selection.SetMode(MapSelectionMode::Objects);
    auto* shelf = MakeMesh("shelf", 1, 1, m_Alone);
    m_Map.CreateNode<CMapGameDataNode>("lamp", shelf)->SetGameClassName("light_lamp");
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    m_Selection.Invert();
    EXPECT_THAT(Selected(), UnorderedElementsAre(m_Inner, m_Other));
    m_Selection.Invert();
    EXPECT_THAT(Selected(), ElementsAre(m_Alone));
}

// Events are gathered in a string, "c" for the selection and "p" for the pivot, so that both their
// number and their order are checked. The string is declared before the registrations and thus
// outlives them.
TEST_F(DocumentSelectionTest, ListenersHearOfTheActiveSelectionOnce) {
    std::string events;
    CToolEventDispatcher& dispatcher = m_Map.GetEventDispatcher();
    const CToolEventRegistration onSelection(
        dispatcher,
        kSelectionChanged,
        {&events, [](void*out, const void*) { *static_cast<std::string*>(out) += "c"; }}),
        onPivot(dispatcher, kSelectionPivotChanged, {&events, [](void*out, const void*) {
                                                         *static_cast<std::string*>(out) += "p";
                                                     }});
    // Gives this mesh a pivot other than that of the nodes at the origin.
    m_Alone->SetOrigin({5, 0, 0});
    {
        // While this object lives the events are held back. The two picks inside its scope arrive
        // as one change followed by one pivot event when it is destroyed.
        const CSelectionChange change(m_Selection.GetActiveSelectionSet());
        m_Selection.PickNode(m_Inner, SELECT_ADD);
        m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    }
    EXPECT_EQ(events, "cp");
    // Changes a set whose mode is not the active one, which listeners are not told about.
    m_Selection.GetSelectionSet(MapSelectionMode::Vertices)
        .Select(Find(m_Alone, MapItemKind::Vertex, 0, 0), SELECT_ADD);
    EXPECT_EQ(events, "cp");
}

TEST_F(DocumentSelectionTest, WhatIsDeletedTogetherLeavesTheSelectionAtOnce) {
    m_Selection.SetMode(MapSelectionMode::Objects);
    m_Selection.SelectAll();
    int changes = 0;
    const CToolEventRegistration onSelection(m_Map.GetEventDispatcher(),
                                             kSelectionChanged,
                                             {&changes, [](void* count, const void*) { ++*static_cast<int*>(count); }});
    // Both nodes go in one call, and so the listener counts one change and not one for each node.
    m_Map.DeleteNodes(std::array<CMapNode*, 2>{m_Inner, m_Alone});
    EXPECT_THAT(Selected(), ElementsAre(m_Other));
    EXPECT_EQ(changes, 1);
}

static float GetRightSide(const CSelection& selection) { return GetItemBounds(selection.GetItems()).m_vMaxBounds.x; }

// Each call of Transform is measured from the state at BeginTransform and replaces the one before.
// Moves of 1, 2 and 3 therefore end at 3 and not at 6, which lets a tool pass the whole distance
// of the mouse each time.
TEST_F(DocumentSelectionTest, DraggingStartsFromTheSamePlaceEachTime) {
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    m_Selection.BeginTransform();
    for (const float x : {1.0f, 2.0f, 3.0f}) m_Selection.Transform({.move = {x, 0, 0}});
    EXPECT_EQ(m_Selection.GetActiveSelectionSet().GetPivot(), Vector(3, 0, 0));
    m_Selection.EndTransform();
    EXPECT_EQ(m_Alone->GetOrigin(), Vector(3, 0, 0));
    m_Selection.BeginTransform();
    m_Selection.Transform({.kind = TransformOperation_t::Scale, .scale = {2, 2, 2}, .center = {3, 0, 0}});
    // The mesh spans x = 3 to 4, and doubling it around 3 takes its right side to 5.
    EXPECT_NEAR(GetRightSide(m_Selection), 5, 0.01f);
    // Passing true gives up the drag: the right side goes back to 4 and the pivot stays where the
    // last finished drag left it.
    m_Selection.EndTransform(true);
    EXPECT_NEAR(GetRightSide(m_Selection), 4, 0.01f);
    EXPECT_EQ(m_Selection.GetActiveSelectionSet().GetPivot(), Vector(3, 0, 0));
}

// Two nodes take their origin from one variable. A drag has to write the new place into the
// variable, and must do so once even if several bound nodes are dragged.
TEST_F(DocumentSelectionTest, WhatIsDraggedTakesTheVariableOfItsPlaceAlong) {
    CMapVariableSet& variables = *m_Map.GetRootElement()->m_Variables;
    variables.AddVariable("place", "vector", "1 2 3");
    CMapNode *lamp = m_Map.CreateNode<CMapNode>("lamp"), *switched = m_Map.CreateNode<CMapNode>("switch"),
             *parent = m_Map.CreateNode<CMapGroup>("group");
    for (CMapNode* node : {lamp, switched}) node->BindVariable("origin", "place");
    parent->AddChild(lamp);
    float x = 1;
    // Three cases in turn: both bound nodes are named, one node is named twice while the lamp only
    // shares its variable, and the lamp is carried by its group. The place moves by 10 each time,
    // so x runs 11, 21, 31; a double move would give 20 more.
    for (CMapNode* dragged : {lamp, switched, parent}) {
        m_Selection.Select(std::array{MapItem_t(*dragged), MapItem_t(*switched)}, SELECT_REPLACE);
        m_Selection.BeginTransform();
        for (const float move : {5.0f, 10.0f}) m_Selection.Transform({.move = {move, 0, 0}});
        m_Selection.EndTransform();
        x += 10;
        EXPECT_EQ(lamp->GetOrigin(), Vector(x, 2, 3));
        // Writes the origins anew from the variable. Had only the nodes been moved, they would
        // jump back here.
        variables.ApplyAllVariables(*m_Map.GetWorld()); // as when the map is opened
        for (const CMapNode* node : {lamp, switched}) EXPECT_EQ(node->GetOrigin(), Vector(x, 2, 3));
    }
    const CUtlSymbolLarge name = g_pDataModel->GetSymbol("place"), value = g_pDataModel->GetSymbol("5 5 5");
    // The variable now takes its value from outside of this map, so a drag would have nowhere to
    // keep its result.
    variables.ShowOverrides(*m_Map.GetWorld(), {&name, 1}, {&value, 1});
    EXPECT_FALSE(m_Selection.CanTransform()) << "a prefab says where it is";
}

// Hiding takes things out of the selection. Nodes are hidden as a whole and faces by a flag in
// their mesh, and one call of Unhide brings back both, whatever the mode.
TEST_F(DocumentSelectionTest, WhatIsHiddenOrGoneIsNotSelected) {
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    m_Selection.QuickHide();
    EXPECT_THAT(Selected(), ElementsAre());
    EXPECT_FALSE(m_Alone->IsVisible());
    m_Selection.SetMode(MapSelectionMode::Faces);
    m_Selection.Select(std::array{Find(m_Other, MapItemKind::Face, 0.5f, 0.5f)}, SELECT_REPLACE);
    m_Selection.QuickHide();
    EXPECT_EQ(GetFacesWithFlags(m_Other->GetPolyMesh(), MAPFACE_HIDDEN).Count(), 1);
    m_Selection.Unhide();
    EXPECT_TRUE(m_Alone->IsVisible());
    EXPECT_EQ(GetFacesWithFlags(m_Other->GetPolyMesh(), MAPFACE_HIDDEN).Count(), 0);
    m_Selection.SetMode(MapSelectionMode::Groups);
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    m_Map.DeleteNode(m_Alone);
    EXPECT_TRUE(m_Selection.GetItems().empty());
}

// Hidden faces are left alone by edits: growing does not step onto them, and deleting passes over
// them even when they were selected before they were hidden. So both faces of the mesh remain at
// the end.
TEST_F(DocumentSelectionTest, HiddenFacesOutliveTheOthers) {
    const auto left = std::array{Find(m_Other, MapItemKind::Face, 0.5f, 0.5f)},
               right = std::array{Find(m_Other, MapItemKind::Face, 1.5f, 0.5f)};
    m_Selection.SetMode(MapSelectionMode::Faces);
    SetItemsHidden(right, true);
    m_Selection.Select(left, SELECT_REPLACE);
    m_Selection.Grow();
    EXPECT_EQ(m_Selection.GetItems().size(), 1u);
    SetItemsHidden(left, true); // while it is selected
    m_Selection.Delete();
    EXPECT_EQ(m_Other->GetPolyMesh().GetFaceCount(), 2);
}

// Being selected is passed down from a group, so it has to be kept right when nodes are created in
// it, leave it or come back.
TEST_F(DocumentSelectionTest, NodesAreMarkedWithTheirGroup) {
    m_Selection.PickNode(m_Inner, SELECT_REPLACE);
    EXPECT_TRUE(m_Map.CreateNode<CMapNode>("new", m_Group)->IsSelected());
    m_Map.GetWorld()->AddChild(m_Inner);
    EXPECT_FALSE(m_Inner->IsSelected());
    m_Selection.PickNode(m_Inner, SELECT_ADD);
    m_Group->AddChild(m_Inner);
    // The mesh was an item of its own and now lies inside of a selected group. The update drops
    // the item that has become redundant, and the mesh still counts as selected through its group.
    m_Map.FrameUpdate();
    EXPECT_THAT(Selected(), ElementsAre(m_Group));
    EXPECT_TRUE(m_Inner->IsSelected());
}

TEST_F(DocumentSelectionTest, ObjectsOfAGroupTakeItsPlace) {
    m_Selection.PickNode(m_Inner, SELECT_REPLACE);
    m_Selection.SetMode(MapSelectionMode::Objects, MapItemConversion::Inside);
    EXPECT_THAT(Selected(), ElementsAre(m_Inner, m_Other));
}

TEST_F(DocumentSelectionTest, TheSelectionSnapsWithItsPivot) {
    CMapItemSet& nodes = m_Selection.GetActiveSelectionSet();
    m_Alone->SetOrigin({3, 0, 0});
    m_Selection.PickNode(m_Alone, SELECT_REPLACE);
    // The nearest multiple of 8 to x = 3 is 0.
    m_Selection.SnapToGrid(8);
    EXPECT_EQ(nodes.GetPivot(), Vector(0, 0, 0));

    CMapMesh* mesh = MakeMesh("mesh", 3, 3);
    const struct {
        MapSelectionMode mode;
        int left;
        Vector pivot;
    } cases[] = {{MapSelectionMode::Vertices, 9, {2, 2, 0}}, {MapSelectionMode::Faces, 4, {2, 2, 0}}};
    for (const auto& c : cases) {
        m_Selection.SetMode(c.mode);
        m_Selection.PickNode(mesh, SELECT_REPLACE);
        m_Selection.SnapToGrid(2);
        EXPECT_EQ(m_Selection.GetItems().size(), size_t(c.left)) << int(c.mode);
        EXPECT_EQ(m_Selection.GetActiveSelectionSet().GetPivot(), c.pivot) << int(c.mode);
    }
}

// A pivot set by hand lasts only until the next selection, even if that names the same node again.
TEST_F(DocumentSelectionTest, ANewSelectionHasItsPivotWhereItIs) {
    m_Selection.SetMode(MapSelectionMode::Objects);
    CMapNode *a = m_Map.CreateNode<CMapNode>("a"), *b = m_Map.CreateNode<CMapNode>("b");
    b->SetOrigin({50, 0, 0});
    CMapItemSet& set = m_Selection.GetActiveSelectionSet();
    m_Selection.PickNode(b, SELECT_REPLACE);
    set.SetPivot({7, 0, 0});
    m_Selection.PickNode(b, SELECT_REPLACE);
    EXPECT_EQ(set.GetPivot().x, 50) << "the same again";
    m_Selection.Select(std::array{MapItem_t(*a), MapItem_t(*b)}, SELECT_REPLACE);
    m_Selection.Select(std::array{MapItem_t(*b), MapItem_t(*a)}, SELECT_REPLACE);
    // The pivot is at the origin of b, which now comes first, and not midway between the two at
    // 25.
    EXPECT_EQ(set.GetPivot().x, 50) << "in another order";
}

// Points in a row, on any node.
struct PointHandles final : ISelectionHandles {
    // Numbers past the end do not exist, so shortening the row is enough to make selected points
    // vanish.
    bool Exists(const CMapNode&, uint32_t number) const override { return number < points.size(); }
    bool IsVisible(const CMapNode&, uint32_t number) const override { return !hidden.contains(number); }
    AABB_t GetBounds(const CMapNode&, uint32_t number, const matrix3x4_t& space) const override {
        AABB_t box;
        box.AddPoint(space.TransformVector(points[number]));
        return box;
    }
    MapItems_t GetAll(const MapItem_t& item) const override {
        MapItems_t all;
        for (uint32_t i = 0; i < points.size(); ++i) all.emplace_back(*item.GetNode(), item.kind, i);
        return all;
    }
    // The neighbours in the row, one at the ends and two elsewhere. The numbers are unsigned, so
    // the first test also keeps 0 - 1 from wrapping round to a huge number.
    MapItems_t GetAdjacent(const MapItem_t& item) const override {
        MapItems_t near;
        if (item.part > 0) near.emplace_back(*item.GetNode(), item.kind, item.part - 1);
        if (item.part + 1 < points.size()) near.emplace_back(*item.GetNode(), item.kind, item.part + 1);
        return near;
    }
    // The mirror image in the row: of five points, 0 links to 4, 1 to 3, and 2 to itself. The part
    // must exist, or the subtraction would wrap.
    std::optional<MapItem_t> GetLinked(const MapItem_t& item) const override {
        return MapItem_t(*item.GetNode(), item.kind, uint32_t(points.size()) - 1 - item.part);
    }
    bool CanHide() const override { return true; }
    void SetHidden(CMapNode&, Numbers numbers, bool hides, HideReason) override {
        // The casts to void give both branches one type, since insert and erase return different
        // ones.
        for (const uint32_t number : numbers) hides ? void(hidden.insert(number)) : void(hidden.erase(number));
    }
    void ShowAll(CMapWorld&, HideReason) override { hidden.clear(); }
    void Transform(CMapNode&, Numbers numbers, const matrix3x4_t& matrix) override {
        // Counts calls and not points, so that tests can tell whether the points of a node arrive
        // together.
        ++calls;
        for (const uint32_t number : numbers) points[number] = matrix.TransformVector(points[number]);
    }
    // Shortens the row from its end by as many points as are given, whichever they are, and
    // returns true once none is left. There must not be more numbers than points.
    bool Delete(CMapNode&, Numbers numbers) override {
        points.resize(points.size() - numbers.size());
        return points.empty();
    }
    std::vector<Vector> points{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}};
    std::unordered_set<uint32_t> hidden;
    int calls = 0;
};

// In the mixed mode a mesh and its own parts can be selected together. The parts then move with
// the mesh and must not be moved a second time by themselves.
TEST_F(DocumentSelectionTest, PartsThatAreSelectedBesideTheirMeshGoWithIt) {
    PointHandles handles;
    m_Selection.SetMode(MapSelectionMode::Mixed);
    const MapItem_t part = Find(m_Alone, MapItemKind::Vertex, 0, 0), other = Find(m_Other, MapItemKind::Vertex, 0, 0);
    const MapItems_t items{*m_Alone, part, other, MapItem_t(*m_Alone, RegisterSelectionHandles(handles), 2)};
    for (const MapItem_t& item : items) EXPECT_TRUE(m_Selection.Select(std::array{item}, SELECT_ADD));
    const auto places = [&] {
        return std::pair(GetItemBounds(std::array{part}).m_vMinBounds, GetItemBounds(std::array{other}).m_vMinBounds);
    };
    const auto before = places();
    const Vector up(0, 0, 8);
    for (const bool isLocal : {false, true}) {
        m_Selection.BeginTransform();
        m_Selection.Transform({.isLocal = isLocal, .move = up});
        // Up by 8 and not by 16, although both the vertex and its mesh are selected.
        EXPECT_EQ(places().first, before.first + up) << isLocal;
        EXPECT_NE(places().second, before.second) << isLocal;
        // Undoes the move, so the next round starts from the same places again.
        m_Selection.EndTransform(true);
    }
    // One matrix for each item, in the order in which the items were selected.
    m_Selection.TransformEach(std::vector<matrix3x4_t>(items.size(), TransformOperation_t{.move = up}.GetMatrix()));
    EXPECT_EQ(places(), std::pair(before.first + up, before.second + up));
    // The point on the mesh was selected too, but it goes with the mesh and is not transformed on
    // its own.
    EXPECT_EQ(handles.calls, 0);
    // The handles live on the stack of this test and have to be unregistered before they are
    // destroyed.
    UnregisterSelectionHandles(handles);
}

TEST_F(DocumentSelectionTest, ToolsSelectThingsOfTheirOwn) {
    PointHandles handles;
    const MapItemKind kind = RegisterSelectionHandles(handles);
    const MapItem_t middle(*m_Alone, kind, 2);
    EXPECT_FALSE(m_Selection.Select(std::array{middle}, SELECT_REPLACE)) << "only in the mixed mode";
    m_Selection.SetMode(MapSelectionMode::Mixed);
    const auto selected = [&] {
        std::vector<uint32_t> numbers;
        for (const MapItem_t& item : m_Selection.GetItems()) numbers.push_back(item.part);
        std::ranges::sort(numbers);
        return numbers;
    };
    m_Selection.Select(std::array{middle, Find(m_Other, MapItemKind::Vertex, 0, 0)}, SELECT_REPLACE);
    EXPECT_EQ(DescribeItems(m_Selection.GetItems()), "2 components");
    m_Selection.Select(std::array{middle}, SELECT_REPLACE);
    EXPECT_EQ(m_Selection.GetActiveSelectionSet().GetPivot(), Vector(2, 0, 0));
    m_Selection.Grow();
    EXPECT_THAT(selected(), ElementsAre(1, 2, 3));
    // Takes off the points that have an unselected neighbour: 1 lies beside 0, and 3 beside 4.
    m_Selection.Shrink();
    EXPECT_THAT(selected(), ElementsAre(2));
    m_Selection.Select(std::array{MapItem_t(*m_Alone, kind, 0)}, SELECT_REPLACE);
    m_Selection.SelectLinkedHandles(3);
    EXPECT_THAT(selected(), ElementsAre(0));
    m_Selection.SelectLinkedHandles(1);
    // The link of 0 is 5 - 1 - 0 = 4, which is added here but was not with 3.
    EXPECT_THAT(selected(), ElementsAre(0, 4));

    TransformItems(m_Selection.GetItems(), {.move = {0, 0, 5}});
    EXPECT_EQ(handles.calls, 1) << "all of one node together";
    EXPECT_EQ(handles.points[4], Vector(4, 0, 5));
    m_Selection.QuickHide();
    EXPECT_THAT(selected(), ElementsAre());
    EXPECT_EQ(handles.hidden.size(), 2u);
    m_Selection.Unhide();
    m_Selection.Select(std::array{middle}, SELECT_REPLACE);
    m_Selection.SelectConnected();
    EXPECT_THAT(selected(), ElementsAre(0, 1, 2, 3, 4));
    // Stored sets belong to the document, which does not take in the things of a tool.
    EXPECT_FALSE(StoreItems(*m_Map.GetRootElement()->m_RootSelectionSet->CreateSet("set"), {&middle, 1}, SELECT_ADD));
    // The owner drops points behind the back of the selection. The next update asks for each item
    // whether it still exists and lets go of 2, 3 and 4.
    handles.points.resize(2);
    m_Map.FrameUpdate();
    EXPECT_THAT(selected(), ElementsAre(0, 1)) << "the others are gone";
    m_Selection.Delete();
    // Deleting the last two points returns true from the handles, and with that the node goes too,
    // so m_Alone must not be used after this.
    EXPECT_FALSE(m_Map.GetWorld()->FindNodeByName("alone"));
    UnregisterSelectionHandles(handles);
}

TEST_F(DocumentSelectionTest, WhatStandsAboveCanBeSelected) {
    // Taken before the mode changes, so this is the set of the groups mode. It has to stay empty
    // while the ancestors go into the set of the objects mode.
    CMapItemSet& set = m_Selection.GetActiveSelectionSet();
    m_Selection.SetMode(MapSelectionMode::Objects);
    m_Selection.Select(std::array{MapItem_t(*m_Inner), MapItem_t(*m_Other)}, SELECT_REPLACE);
    m_Selection.SelectAncestors(m_Selection.GetActiveSelectionSet(), SELECT_REPLACE);
    EXPECT_THAT(Selected(), ElementsAre(m_Group));
    EXPECT_TRUE(set.GetItems().empty());
    m_Selection.SetMode(MapSelectionMode::Vertices);
    m_Selection.PickNode(MakeMesh("mesh", 1, 1, m_Group), SELECT_REPLACE);
    m_Selection.SelectAncestors(m_Selection.GetSelectionSet(MapSelectionMode::Objects), SELECT_REPLACE);
    // The request changes nothing in this mode, so the four corners of the new mesh stay selected.
    EXPECT_EQ(m_Selection.GetItems().size(), 4u) << "vertices have none";
}

TEST_F(DocumentSelectionTest, CordonsThatAreNotShownStayUnselected) {
    m_Map.CreateNode<CMapCordon>("cordon");
    m_Selection.SetMode(MapSelectionMode::Objects);
    AABB_t box;
    box.Init({-1000, -1000, -1000}, {1000, 1000, 1000});
    const auto hasCordon = [&] {
        return std::ranges::any_of(Selected(), [](CMapNode* node) { return ElementCast<CMapCordon>(node); });
    };
    for (const bool isShown : {false, true}) {
        SCOPED_TRACE(isShown);
        m_Map.GetRootElement()->m_bCordonsVisible = isShown;
        // Both ways of selecting start from nothing, so that a cordon found by the box does not
        // pass for one found by SelectAll.
        m_Selection.Clear();
        m_Selection.SelectInBox(box, g_MatrixIdentity, SELECT_REPLACE);
        EXPECT_EQ(hasCordon(), isShown);
        m_Selection.Clear();
        m_Selection.SelectAll();
        EXPECT_EQ(hasCordon(), isShown);
    }
}

// Opening an instance moves what it shows to the instance's place. With one open inside of the
// other the moves add up, (5, 0, 0) and (0, 70, 0), but the file must hold the places from before
// the opening, while the open map stays as it is.
TEST_F(DocumentSelectionTest, WhatIsOpenInsideOfOpenContentIsSavedWhereItStood) {
    auto* room = m_Map.CreateNode<CMapGroup>("room");
    CMapInstance *inner = m_Map.CreateNode<CMapInstance>("inner instance", room),
                 *outer = m_Map.CreateNode<CMapInstance>("outer");
    inner->ShowNode(*m_Group);
    outer->ShowNode(*room);
    inner->SetOrigin({5, 0, 0});
    outer->SetOrigin({0, 70, 0});
    for (CMapInstance* opened : {inner, outer}) opened->SetOpen(true);
    EXPECT_EQ(m_Inner->GetOrigin(), Vector(5, 70, 0));
    SaveText(m_Map, "maps/copy.kmap");
    EXPECT_EQ(m_Inner->GetOrigin(), Vector(5, 70, 0));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copy.kmap"));
    EXPECT_EQ(loaded.GetWorld()->FindNodeByName("inner")->GetOrigin(), Vector());
}

TEST_F(DocumentSelectionTest, KindsOfNodesAreHidden) {
    CAutoVisGroupMgr& groups = *m_Map.GetAutoVisGroups();
    AssignMaterialToFaces(
        m_Alone->GetPolyMesh(), m_Alone->GetPolyMesh().GetAllFaces(), "materials/tools/toolsclip.kmat");
    // Names of groups are matched without regard to case. The mesh belongs here because of the
    // material on its faces.
    EXPECT_TRUE(groups.Contains(*groups.FindGroup("tool brushes"), *m_Alone));
    EXPECT_FALSE(groups.Contains(*groups.FindGroup("Tool Brushes"), *m_Other));
    EXPECT_FALSE(groups.SetGroupVisible("unknown", false));
    // Changes the group first and then reports whether the two meshes are seen; the update in
    // between carries the change over to the nodes.
    const auto isVisible = [&](const char* group, bool visible) {
        EXPECT_TRUE(groups.SetGroupVisible(group, visible));
        m_Map.FrameUpdate();
        return std::pair(m_Alone->IsVisible(), m_Other->IsVisible());
    };
    EXPECT_EQ(isVisible("Tool Brushes", false), std::pair(false, true));
    // Membership follows the material: while the group is hidden, a mesh vanishes when it gets a
    // tool material and returns when it loses it.
    for (const bool isTool : {true, false}) {
        AssignMaterialToFaces(m_Other->GetPolyMesh(),
                              m_Other->GetPolyMesh().GetAllFaces(),
                              isTool ? "materials/tools/toolsclip.kmat" : "materials/wall.kmat");
        m_Map.FrameUpdate();
        EXPECT_EQ(m_Other->IsVisible(), !isTool);
    }
    EXPECT_EQ(isVisible("World", false), std::pair(false, false)) << "with the meshes below it";
    // The first mesh stays hidden, as one hidden group is enough and the tool brushes are still
    // off.
    EXPECT_EQ(isVisible("World", true), std::pair(false, true));
    EXPECT_EQ(isVisible("Tool Brushes", true), std::pair(true, true));

    std::string changed;
    const CToolEventRegistration listener(m_Map.GetEventDispatcher(),
                                          CAutoVisGroupMgr::kContentsChanged,
                                          {&changed, [](void* names, const void* group) {
                                               *static_cast<std::string*>(names) +=
                                                   static_cast<const CAutoVisGroupMgr::Group*>(group)->name + " ";
                                           }});
    m_Map.DeleteNode(m_Alone);
    // Each group that reports a change adds its name and a space.
    EXPECT_EQ(changed, "Tool Brushes Mesh Geometry ");
}

TEST_F(DocumentSelectionTest, CordonsHideWhatIsOutside) {
    CCordonMgr& cordoning = m_Map.GetCordons();
    auto* cordon = m_Map.CreateNode<CMapCordon>("cordon");
    m_Alone->SetOrigin({2000, 0, 0});
    const auto isVisible = [&] {
        m_Map.FrameUpdate();
        m_Map.FrameUpdate();
        return std::pair(m_Alone->IsVisible(), m_Inner->IsVisible());
    };
    EXPECT_EQ(isVisible(), std::pair(true, true));
    for (const bool isTile : {true, false}) { // which is seen with what shows it
        m_Map.GetWorld()->SetHasTileObjects(isTile);
        cordoning.SetOn(false);
        // Switched off and on again, so that the new setting of the world is in force when the
        // cordon is applied.
        cordoning.SetOn(true);
        // With tile objects the mesh at 2000 is seen in spite of the cordon; without them it is
        // hidden. The loop ends without them, which the checks below rely on.
        EXPECT_EQ(isVisible(), std::pair(isTile, true));
    }
    m_Alone->SetOrigin({});
    EXPECT_EQ(isVisible(), std::pair(true, true)) << "it has come in";
    m_Alone->SetOrigin({2000, 0, 0});
    EXPECT_EQ(isVisible(), std::pair(false, true));
    cordon->SetOrigin({2000, 0, 0});
    EXPECT_EQ(isVisible(), std::pair(true, false));
    cordon->SetForceHidden(true);
    EXPECT_EQ(isVisible(), std::pair(false, false)) << "a hidden cordon holds nothing";
    cordon->SetForceHidden(false);
    EXPECT_EQ(isVisible(), std::pair(true, false));
    // There is no frame update before this check: the copy has to be visible as soon as it is
    // made.
    EXPECT_TRUE(m_Map.CloneObjects(std::array<CMapNode*, 1>{m_Alone})[0]->IsVisible()) << "it can be selected at once";
    m_Map.DeleteNode(cordon);
    // With no cordon left nothing is cut away, although cordoning is still on. This differs from a
    // hidden cordon, which hides both meshes.
    EXPECT_EQ(isVisible(), std::pair(true, true));
}

TEST_F(DocumentSelectionTest, CopiesOfEndlessCopiesAreNotShownEither) {
    CMapNode* last = m_Alone;
    // Each level is a group with two instances of the level before, so 28 levels ask for 2^28, or
    // about 268 million, copies of one mesh. The test can finish only if the number that is shown
    // is limited.
    for (int i = 0; i < 28; ++i) {
        CMapNode* next = m_Map.CreateNode<CMapGroup>("");
        for (int twice = 0; twice < 2; ++twice) m_Map.CreateNode<CMapInstance>("", next)->SetTarget(last);
        last = next;
    }
    ASSERT_TRUE(m_Map.SaveMapFile("maps/copies.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/copies.kmap"));
    const auto countSeen = [&] {
        size_t copies = 0;
        for (const CMapNode* node : loaded.GetWorld()->GetAllChildren()) copies += node->GetInstancePaths().size();
        return copies;
    };
    const size_t before = countSeen();
    CSelection& selection = loaded.GetSelection();
    selection.SelectAll();
    GetTolmerClipboard().Copy(selection);
    for (int i = 0; i < 3; ++i) GetTolmerClipboard().Paste(loaded);
    // Three pastes beside the original would make about four times as many copies if each brought
    // its own full share, so the limit has to hold for the map as a whole.
    EXPECT_LT(countSeen(), before * 2) << "however often";
    // The clipboard is shared and outlives this test, so an empty selection is copied to replace
    // its content.
    GetTolmerClipboard().Copy(CSelection(loaded)); // lets go of all that
}

} // namespace
