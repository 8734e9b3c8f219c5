/*
 * Copies selected nodes to the clipboard and checks what comes out of it in the same map, another
 * document, a reopened map and a prefab. Each test selects, copies, then changes the source or the
 * destination before pasting. What matters is where references in the pasted nodes lead: to the
 * original, to a copy pasted along with it, or nowhere. Pasted nodes are expected in the order of
 * the selection.
 */
#include "mapdoc/selection/clipboard.h"

#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"

#include "testselection.h"

namespace {

struct ClipboardTest : SelectionTest {
    CSelection& m_Selection = m_Map.GetSelection();
    CMapGroup* const m_Group = m_Map.CreateNode<CMapGroup>("group");
    CMapMesh* const m_Meshes[2] = {MakeMesh("inner", 1, 1, m_Group), MakeMesh("other", 1, 1, m_Group)};
};

TEST_F(ClipboardTest, TheClipboardOutlivesWhatItCopied) {
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->ShowNode(*m_Group);
    instance->SetOrigin({10, 0, 0});
    m_Selection.Select(std::array{MapItem_t(*instance)}, SELECT_REPLACE);
    CTolmerClipboard& clipboard = GetTolmerClipboard();
    for (int copy = 0; copy < 2; ++copy) { // the second takes the place of the first
        clipboard.Copy(m_Selection);
        EXPECT_FALSE(clipboard.IsEmpty());
    }

    matrix3x4_t moved;
    moved.SetColumn(3, {0, 5, 0});
    // The matrix is applied on top of the copied placement: (10, 0, 0) moved by (0, 5, 0) gives
    // (10, 5, 0).
    const auto paste = [&] { return ElementCast<CMapInstance>(clipboard.Paste(m_Map, moved).at(0)); };
    const CMapInstance* shared = paste();
    EXPECT_EQ(shared->GetTarget(), m_Group) << "the map has it still";
    EXPECT_EQ(shared->GetOrigin(), Vector(10, 5, 0));
    // With both instances deleted, the next paste must still deliver a target in this map with
    // both meshes below it.
    m_Map.DeleteNodes(std::array<CMapNode*, 2>{instance, const_cast<CMapInstance*>(shared)});
    const CMapInstance* alone = paste();
    ASSERT_TRUE(alone->GetTarget());
    EXPECT_EQ(alone->GetTarget()->GetMapDoc(), &m_Map);
    EXPECT_EQ(alone->GetTarget()->GetChildNodes().Count(), 2);
}

TEST_F(ClipboardTest, PastedEntitiesNameTheSameNodesAsBefore) {
    CMapGameDataNode* lamps[4]; // each names the next
    for (CMapGameDataNode*& lamp : lamps) {
        lamp = m_Map.CreateNode<CMapGameDataNode>("lamp");
        lamp->SetGameClassName("light_lamp");
    }
    for (int i = 0; i < 3; ++i) lamps[i]->SetKeyValue("nextlamp", std::to_string(int(lamps[i + 1]->m_nNodeID)).c_str());
    // Lamp 1 is left out, so that lamp 0 names a node outside the copy and lamp 2 names one inside
    // it.
    m_Selection.Select(std::array{MapItem_t(*lamps[0]), MapItem_t(*lamps[2]), MapItem_t(*lamps[3])}, SELECT_REPLACE);
    CTolmerClipboard& clipboard = GetTolmerClipboard();
    clipboard.Copy(m_Selection);
    const auto nextOf = [](CMapNode* node) { return ElementCast<CMapGameDataNode>(node)->GetKeyValueInt("nextlamp"); };
    const CUtlVector<CMapNode*> pasted = clipboard.Paste(m_Map);
    // The reference to lamp 1 keeps its ID, while the copy of lamp 2 now names the copy of lamp 3,
    // which is pasted[2].
    EXPECT_EQ(nextOf(pasted[0]), lamps[1]->m_nNodeID);
    EXPECT_EQ(nextOf(pasted[1]), pasted[2]->m_nNodeID);

    CMapDoc other;
    ASSERT_TRUE(other.NewMap("maps/other.kmap"));
    const CUtlVector<CMapNode*> elsewhere = clipboard.Paste(other);
    // Lamp 1 has no counterpart in the other document, so the reference becomes -1 instead of
    // hitting an unrelated node with the same ID.
    EXPECT_EQ(nextOf(elsewhere[0]), -1);
    EXPECT_EQ(nextOf(elsewhere[1]), elsewhere[2]->m_nNodeID);

    ASSERT_TRUE(m_Map.SaveMapFile());
    // Read before the release, since the lamps can't be asked afterwards.
    const int next = lamps[1]->m_nNodeID;
    m_Map.ReleaseMapFile();
    ASSERT_TRUE(m_Map.LoadMapFile("maps/test.kmap"));
    EXPECT_EQ(nextOf(clipboard.Paste(m_Map)[0]), next) << "in the same map, opened again";
    auto* prefab = other.CreateNode<CMapPrefab>("prefab");
    prefab->SetTargetMapPath("maps/test.kmap");
    other.GetEditScopes().SetScopes({prefab});
    EXPECT_EQ(nextOf(clipboard.Paste(other)[0]), next) << "in a prefab of it";
}

TEST_F(ClipboardTest, WhatIsHiddenInAGroupStaysHiddenWhereverThatGoes) {
    CMapDoc other;
    ASSERT_TRUE(other.NewMap("maps/room.kmap") && other.SaveMapFile());
    CMapNode* inner = m_Meshes[0];
    m_Map.GetRootElement()->m_RootSelectionSet->CreateSet("late")->SelectNodes({&inner, 1}, SELECT_ADD);
    m_Map.SetNodesHidden({&inner, 1}, true);
    m_Selection.Select(std::array{MapItem_t(*m_Group)}, SELECT_REPLACE);
    CTolmerClipboard& clipboard = GetTolmerClipboard();
    clipboard.Copy(m_Selection);
    auto* prefab = m_Map.CreateNode<CMapPrefab>("prefab");
    prefab->SetTargetMapPath("maps/room.kmap");
    const auto drag = [&] { return prefab->AddChild(m_Group) ? m_Group : nullptr; };
    // The list is evaluated from left to right, so both pastes are done before the drag moves the
    // original group into the prefab.
    for (CMapNode* group :
         {clipboard.Paste(m_Map).at(0), clipboard.Paste(other).at(0), static_cast<CMapNode*>(drag())}) {
        const CUtlVector<CMapNode*> children = group->GetChildNodes();
        ASSERT_EQ(children.Count(), 2);
        EXPECT_FALSE(children[0]->IsVisible());
        EXPECT_TRUE(children[1]->IsVisible());
        // Looked up from the group's own root: in the other document and in the prefab's map, the
        // set has to arrive with the node.
        const CMapSelectionSet* late = group->GetRootElement()->m_RootSelectionSet->FindSet("late");
        EXPECT_TRUE(late && late->ContainsNode(children[0]));
    }
}

// The copy of the instance shows the group for a moment, in a document that leaves out what only editors show.
TEST_F(ClipboardTest, CopyingChangesNothingInTheMap) {
    auto* instance = m_Map.CreateNode<CMapInstance>("instance");
    instance->ShowNode(*m_Group);
    CMapNode* shown = m_Group->GetChildNodes()[0];
    shown->SetEditorOnly(true);
    auto* lamp = m_Map.CreateNode<CMapGameDataNode>("lamp");
    lamp->SetGameClassName("light_lamp");
    lamp->SetKeyValueInt("nextlamp", shown->m_nNodeID);
    // Brings visibility up to date, so that the check after copying compares with a settled state.
    m_Map.FrameUpdate();
    ASSERT_TRUE(shown->IsVisible());
    m_Selection.Select(std::array{MapItem_t(*instance), MapItem_t(*lamp)}, SELECT_REPLACE);
    CTolmerClipboard& clipboard = GetTolmerClipboard();
    clipboard.Copy(m_Selection);
    EXPECT_TRUE(shown->IsVisible());
    // The lamp comes second, as it was selected second. Its reference keeps the original ID
    // because the pasted instance shows the same group, not a duplicate.
    EXPECT_EQ(ElementCast<CMapGameDataNode>(clipboard.Paste(m_Map).at(1))->GetKeyValueInt("nextlamp"), shown->m_nNodeID)
        << "what both instances show is there once";
}

} // namespace
