// What is selected, and where its pivot is, after undo and redo.

#include "mapdoc/instances/editscopes.h"
#include "mapdoc/selection/clipboard.h"

#include "testselection.h"

namespace {

using testing::ElementsAre;

// These tests change a map through its selection, then call Undo and Redo on g_pDataModel and
// check which items are selected, where nodes lie and which instance is open. Nodes are created
// inside a CUndoScope, so that creating them is one step and the selection call after it is
// another, or none. Where a loop runs twice, its second pass checks the state that the Redo of the
// first has brought back. The expectations thus fix both what an undo restores and which actions
// may record a step at all.
struct SelectionUndoTest : MapDocTest {
    // The scope closes before the node is picked. A test that hides or deletes the node afterwards
    // can therefore undo just that, and still find the node in the map.
    CMapNode* MakeSelectedNode() {
        CMapNode* node = nullptr;
        {
            const CUndoScope undo("Create");
            node = m_Map.CreateNode<CMapNode>("node");
        }
        m_Map.GetSelection().PickNode(node, SELECT_REPLACE);
        return node;
    }
};

// A grid of 3 by 3 faces has 4 * 4 = 16 vertices, and the snap leaves 9 of them selected. Undo has
// to select all 16 again, and Redo the 9 rather than vertices that are no longer there.
TEST_F(SelectionUndoTest, RedoOfSnappingSelectsWhatIsLeft) {
    CMapNode* node = nullptr;
    {
        const CUndoScope undo("Create");
        auto* mesh = m_Map.CreateNode<CMapMesh>("mesh");
        mesh->GetPolyMesh() = MakeGrid(3, 3);
        EnsureStandardStreams(mesh->GetPolyMesh());
        AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "materials/wall.kmat");
        node = mesh;
    }
    CSelection& selection = m_Map.GetSelection();
    // The mode comes first, because it decides what picking the mesh selects: here its 16 vertices
    // and not the node.
    selection.SetMode(MapSelectionMode::Vertices);
    selection.PickNode(node, SELECT_REPLACE);
    selection.SnapToGrid(2);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(selection.GetItems().size(), 9u) << i;
        g_pDataModel->Undo();
        EXPECT_EQ(selection.GetItems().size(), 16u) << i;
        g_pDataModel->Redo();
    }
}

TEST_F(SelectionUndoTest, TheUserMovesThePivotOfANode) {
    CSelection& selection = m_Map.GetSelection();
    CMapItemSet& set = selection.GetActiveSelectionSet();
    CMapInstance* instances[2];
    {
        const CUndoScope undo("Create");
        auto* shown = m_Map.CreateNode<CMapGroup>("shown");
        m_Map.CreateNode<CMapNode>("inside", shown);
        // Both instances show the same group, which is what lets a change made through one of them
        // reach the other.
        for (CMapInstance*& instance : instances) (instance = m_Map.CreateNode<CMapInstance>(""))->ShowNode(*shown);
        instances[0]->SetOrigin({10, 0, 0});
        instances[1]->SetOrigin({20, 0, 0});
    }
    const auto places = [&] { return std::pair(instances[0]->GetOrigin().x, instances[1]->GetOrigin().x); };
    selection.PickNode(instances[0], SELECT_REPLACE);
    // The pivot of the picked instance goes from 10 to 12. The other instance shares its content
    // and so shifts by the same 2, from 20 to 22.
    set.SetPivot({12, 0, 0});
    EXPECT_EQ(places(), std::pair(12.0f, 22.0f));
    g_pDataModel->Undo();
    EXPECT_EQ(places(), std::pair(10.0f, 20.0f));
    // The pivot has to come back with the node. If it stayed at 12, later transforms would turn
    // around a place where the instance no longer is.
    EXPECT_EQ(set.GetPivot().x, 10);
    selection.BeginTransform();
    selection.Transform({.move = {5, 0, 0}});
    selection.EndTransform(true);
    EXPECT_EQ(places(), std::pair(10.0f, 20.0f)) << "dragging moves no other";
}

TEST_F(SelectionUndoTest, HidingVerticesIsNoStep) {
    CSelection& selection = m_Map.GetSelection();
    {
        const CUndoScope undo("Create");
        CTolmerPolyMesh& mesh = m_Map.CreateNode<CMapMesh>("mesh")->GetPolyMesh();
        mesh = MakeGrid(1, 1);
        EnsureStandardStreams(mesh);
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/wall.kmat");
    }
    selection.SetMode(MapSelectionMode::Vertices);
    selection.PickNode(m_Map.GetWorld()->FindNodeByName("mesh"), SELECT_REPLACE);
    ASSERT_EQ(selection.GetItems().size(), 4u);
    // Hides the four vertices of the single face, which must not record a step, unlike hiding a
    // node in the test below.
    selection.QuickHide();
    // The only step to take back is therefore "Create", and the mesh goes with it. Had hiding
    // recorded a step, this would undo that one and the mesh would still be found.
    g_pDataModel->Undo();
    EXPECT_FALSE(m_Map.GetWorld()->FindNodeByName("mesh"));
}

TEST_F(SelectionUndoTest, UndoSelectsAgainWhatWasHidden) {
    CSelection& selection = m_Map.GetSelection();
    CMapNode* node = MakeSelectedNode();
    // Hiding a whole node is a step, and it also drops the node from the selection. Undo has to
    // reverse both.
    selection.QuickHide();
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(selection.GetItems().empty());
        g_pDataModel->Undo();
        EXPECT_TRUE(node->IsVisible());
        EXPECT_THAT(GetNodes(selection.GetItems()), ElementsAre(node));
        EXPECT_TRUE(node->IsSelected());
        // The same check is made again after a frame, as a selection that is right just after the
        // undo could still be lost to work done in the update.
        m_Map.FrameUpdate();
        EXPECT_THAT(GetNodes(selection.GetItems()), ElementsAre(node));
        g_pDataModel->Redo();
        m_Map.FrameUpdate();
    }
}

TEST_F(SelectionUndoTest, InstancesGoWithTheLastOfWhatTheyShow) {
    CMapGroup* group = nullptr;
    {
        const CUndoScope undo("Create");
        group = m_Map.CreateNode<CMapGroup>("group");
        m_Map.CreateNode<CMapNode>("inside", group);
        for (const char* name : {"a", "b"}) m_Map.CreateNode<CMapInstance>(name)->SetTarget(group);
    }
    // Counts the ways in which the group's child is shown through instances: 2, one for "a" and
    // one for "b".
    const auto getPlaces = [&] { return group->GetChildNodes()[0]->GetInstancePaths().size(); };
    m_Map.GetSelection().PickNode(m_Map.GetWorld()->FindNodeByName("a"), SELECT_REPLACE);
    GetTolmerClipboard().Copy(m_Map.GetSelection());
    EXPECT_EQ(getPlaces(), 2u) << "copies in the clipboard show it nowhere";
    {
        const CUndoScope undo("Delete");
        // Deletes the group and not the instances. They have to go along, as nothing is left for
        // them to show, and a single Undo has to bring back the group, both instances and the
        // links between them.
        m_Map.DeleteNode(group);
    }
    EXPECT_FALSE(m_Map.GetWorld()->FindNodeByName("a"));
    g_pDataModel->Undo();
    EXPECT_TRUE(m_Map.GetWorld()->FindNodeByName("b"));
    EXPECT_EQ(getPlaces(), 2u);
}

TEST_F(SelectionUndoTest, UndoSelectsAgainWhatWasDeleted) {
    CSelection& selection = m_Map.GetSelection();
    CMapNode* node = MakeSelectedNode();
    selection.Delete();
    EXPECT_TRUE(selection.GetItems().empty());
    g_pDataModel->Undo();
    EXPECT_THAT(GetNodes(selection.GetItems()), ElementsAre(node));
    // From here to the Redo nothing may record a step, since a new step would normally discard the
    // deletion that is waiting to be redone. Tried are a transform without a move, a deletion with
    // nothing selected, and a move with nothing selected.
    selection.BeginTransform();
    selection.EndTransform(true); // without a move, it is no step
    selection.Clear();
    selection.Delete(); // nor is this
    selection.BeginTransform();
    selection.Transform({.move = {5, 0, 0}});
    selection.EndTransform();
    // Works only if the deletion can still be redone, so the two checks below also prove that the
    // calls above left no step.
    g_pDataModel->Redo();
    EXPECT_TRUE(selection.GetItems().empty());
    EXPECT_FALSE(m_Map.GetWorld()->FindNodeByName("node"));
}

TEST_F(SelectionUndoTest, OnlyTheOpenInstanceCanBeEdited) {
    CSelection& selection = m_Map.GetSelection();
    CEditScopeStack& scopes = m_Map.GetEditScopes();
    CMapNode *outside, *inside;
    CMapInstance* instance;
    {
        const CUndoScope undo("Create");
        outside = m_Map.CreateNode<CMapNode>("outside");
        auto* shown = m_Map.CreateNode<CMapGroup>("shown");
        inside = m_Map.CreateNode<CMapNode>("inside", shown);
        instance = m_Map.CreateNode<CMapInstance>("instance");
        instance->ShowNode(*shown);
    }
    selection.PickNode(outside, SELECT_REPLACE);
    // Opening the instance is a step of its own and drops "outside" from the selection, because it
    // isn't part of what the instance shows.
    scopes.SetScopes({instance});
    EXPECT_TRUE(selection.GetItems().empty());
    EXPECT_EQ(scopes.GetActiveInstance(), instance);
    EXPECT_FALSE(selection.PickNode(outside, SELECT_REPLACE));
    EXPECT_TRUE(selection.Select(std::array{MapItem_t(*inside)}, SELECT_REPLACE));
    selection.Clear();
    selection.SelectAll();
    EXPECT_THAT(GetNodes(selection.GetItems()), ElementsAre(inside));
    {
        const CUndoScope undo("Create");
        // No parent is given, yet the node lands in the group that the open instance shows and not
        // directly in the world.
        EXPECT_EQ(m_Map.CreateNode<CMapNode>("new")->GetParent(), instance->GetTarget());
    }
    g_pDataModel->Undo();
    // The first Undo takes back the node "new", this one the opening of the instance. Afterwards
    // "outside" can be picked again.
    g_pDataModel->Undo();
    EXPECT_FALSE(instance->IsOpen());
    EXPECT_TRUE(scopes.GetScopes().empty());
    EXPECT_TRUE(selection.PickNode(outside, SELECT_REPLACE));
    g_pDataModel->Redo();
    EXPECT_TRUE(instance->IsOpen());
    EXPECT_EQ(scopes.GetActivePath(), CMapInstancePath{instance});
}

// The content lies at x = 7 and the instance at x = 100. While the instance is open its content is
// at 100, not at 7 + 100 = 107, and undoing has to return it to 7.
TEST_F(SelectionUndoTest, AnInstanceThatWasMadeAndOpenedInOneStepLeavesItsContentWhereItLay) {
    CMapNode* shown;
    {
        const CUndoScope undo("Make");
        shown = m_Map.CreateNode<CMapNode>("shown");
        shown->SetOrigin({7, 0, 0});
    }
    {
        const CUndoScope undo("Make and Open");
        auto* instance = m_Map.CreateNode<CMapInstance>("instance");
        ASSERT_TRUE(instance->ShowNode(*shown));
        instance->SetOrigin({100, 0, 0});
        // Opened before the scope closes, so that one Undo has to take back the opening, the
        // placing and the making of the instance together.
        m_Map.GetEditScopes().SetScopes({instance});
    }
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(shown->GetOrigin(), Vector(100, 0, 0));
        g_pDataModel->Undo();
        EXPECT_EQ(shown->GetOrigin(), Vector(7, 0, 0));
        g_pDataModel->Redo();
    }
}

} // namespace
