// The handles of smart props, which are nodes below them.

#include "mapdoc/instances/prefab.h"
#include "mapdoc/smartprops/smartproplocator.h"
#include "testsmartprop.h"

namespace {

using testing::HasSubstr;

// Follows one handle through moving, saving, cloning, resetting and deleting, and at last through
// a definition that no longer has it.
TEST_F(SmartPropTest, HandlesMoveParts) {
    Write(Children(Element("Model",
                           "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
                               Modifier("Operation_CreateLocator", "m_LocatorName = \"Handle\" m_vOffset = [5, 0, 0]") +
                               "]")));
    CMapSmartProp* prop = Make();
    prop->SetOrigin({100, 0, 0});
    const auto getHandles = [&] { return prop->GetAllChildrenOfType<CMapSmartPropLocator>(); };
    m_Map.FrameUpdate();
    ASSERT_EQ(getHandles().Count(), 1);
    CMapSmartPropLocator* handle = getHandles()[0];
    EXPECT_EQ(handle->GetDisplayName(), "Locator: Handle");
    EXPECT_EQ(handle->GetOrigin(), Vector(105, 0, 0));
    // From 105 to 115 is an edit of 10, as the definition's own offset of 5 doesn't count. The
    // model stood at the prop's 100 and goes to 110.
    handle->SetOrigin({115, 0, 0});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 110 0 0;");
    EXPECT_EQ(handle->GetOrigin(), Vector(115, 0, 0));
    // The edit is stored relative to the smart prop. With the prop back at 0, the model is at 10
    // and the handle at 5 + 10 = 15.
    prop->SetOrigin({});
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 10 0 0;");
    EXPECT_EQ(handle->GetOrigin(), Vector(15, 0, 0));
    // Handles are not saved, since SyncLocators makes them again from the definition and the
    // settings.
    EXPECT_THAT(SaveText(m_Map), testing::Not(HasSubstr("\"CMapSmartPropLocator\"")));

    m_Map.CloneObjects(std::array<CMapNode*, 1>{handle});
    EXPECT_EQ(getHandles().Count(), 1) << "alone it would stand for nothing";

    handle->Reset();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 0;");
    // Makes a new edit and deletes the handle before the next evaluation. The edit must go with
    // it, and the handle that replaces it stands at the definition's 5, not at 1.
    getHandles()[0]->SetOrigin({1, 0, 0});
    m_Map.DeleteNode(getHandles()[0]);
    m_Map.FrameUpdate();
    ASSERT_EQ(getHandles().Count(), 1);
    EXPECT_EQ(getHandles()[0]->GetOrigin(), Vector(5, 0, 0)) << "deleting it takes the edit back";
    // The new definition has no locator, so the node left over from the old one must be deleted.
    Write(Children(Model("a")));
    m_Map.FrameUpdate();
    EXPECT_TRUE(getHandles().empty());
}

// Both handles are dragged together, as with a selection of two. If the edits were simply added
// up, the model would move twice as far as the handles, which is what KeepMovedLocators prevents.
TEST_F(SmartPropTest, FollowsItsHandlesWhileTheyAreDragged) {
    // The place of "B" follows from that of "A".
    Write(Children(Element(
        "Group",
        "m_nElementID = 1 m_Modifiers = [" + Modifier("Operation_CreateLocator", "m_LocatorName = \"A\"") +
            "] m_Children = [" +
            Element("Model",
                    "m_sModelName = \"a.kmdl\" m_nElementID = 2 m_Modifiers = [" +
                        Modifier("Operation_CreateLocator", "m_LocatorName = \"B\" m_vOffset = [10, 0, 0]") + "]") +
            "]")));
    CMapSmartProp* prop = Make();
    m_Map.FrameUpdate();
    CUtlVector<CMapSmartPropLocator*> handles = prop->GetAllChildrenOfType<CMapSmartPropLocator>();
    ASSERT_EQ(handles.Count(), 2);
    // Ends the undo scope of the fixture, so that each drag below is a step of its own.
    undo.reset();
    for (const bool cancels : {true, false}) {
        std::optional<CUndoScope> drag(std::in_place, "Drag");
        for (CMapNode* handle : handles) handle->BeginTransform(1);
        // The steps add up: 20 first, then 30 more, which makes 50. Checking after each one shows
        // that the model is right during the drag and not only at its end.
        for (const float x : {20.0f, 30.0f}) {
            KMatrix step;
            step[0][3] = x;
            for (CMapNode* handle : handles) {
                handle->DoTransform(step);
                handle->OnNodeChanged(MAPNODE_TRANSFORMED);
            }
            m_Map.FrameUpdate();
            EXPECT_EQ(Places(*prop), x == 20 ? "a 20 0 0;" : "a 50 0 0;");
        }
        for (CMapNode* handle : handles) handle->EndTransform();
        // Aborting takes back the edits of both handles, so the second drag starts at 0 again and
        // passes through the same places.
        if (cancels) drag->Abort();
        drag.reset();
        m_Map.FrameUpdate();
        EXPECT_EQ(Places(*prop), cancels ? "a 0 0 0;" : "a 50 0 0;");
        // The sync may have replaced the nodes, so the old pointers must not be used for the next
        // drag.
        handles = prop->GetAllChildrenOfType<CMapSmartPropLocator>();
    }
    // The last handle is B: its offset of 10 and the 50 of the drag.
    EXPECT_EQ(handles.back()->GetOrigin(), Vector(60, 0, 0));
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 0;");
}

// The smart prop is seen through a prefab at 2000, so its parts and handles must be where the
// prefab shows them, whether it is open or closed.
TEST_F(SmartPropTest, HandlesFollowAPrefabThatIsOpen) {
    Write(Children(Element("Model",
                           "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
                               Modifier("Operation_CreateLocator", "m_LocatorName = \"Handle\" m_vOffset = [5, 0, 0]") +
                               "]")));
    Make();
    ASSERT_TRUE(m_Map.SaveMapFile("maps/room.kmap"));
    CMapDoc town;
    ASSERT_TRUE(town.NewMap("maps/town.kmap"));
    auto* room = town.CreateNode<CMapPrefab>("room");
    room->SetTargetMapPath("maps/room.kmap");
    room->SetOrigin({2000, 0, 0});
    town.FrameUpdate();
    CMapSmartProp* prop = room->GetTargetWorld()->GetAllChildrenOfType<CMapSmartProp>()[0];
    EXPECT_EQ(Places(*prop), "a 2000 0 0;");
    const auto getHandle = [&] { return prop->GetAllChildrenOfType<CMapSmartPropLocator>()[0]; };
    room->SetOpen(true);
    town.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 2000 0 0;");
    EXPECT_EQ(getHandle()->GetOrigin(), Vector(2005, 0, 0));
    // Again an edit of 10, from 2005 to 2015, which takes the model from 2000 to 2010. Closing the
    // prefab below must not lose it.
    getHandle()->SetOrigin({2015, 0, 0});
    town.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 2010 0 0;");
    room->SetOpen(false);
    town.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 2010 0 0;");
}

// Undo works on the settings, and the handles follow from these at the next FrameUpdate. That is
// why each step is followed by one before anything is checked.
TEST_F(SmartPropTest, EditsOfHandlesCanBeUndone) {
    Write(Children(Element("Model",
                           "m_sModelName = \"a.kmdl\" m_nElementID = 1 m_Modifiers = [" +
                               Modifier("Operation_CreateLocator", "m_LocatorName = \"Handle\"") + "]")));
    CMapSmartProp* prop = Make();
    m_Map.FrameUpdate();
    undo.reset();
    {
        const CUndoScope move("Move");
        prop->GetAllChildrenOfType<CMapSmartPropLocator>()[0]->SetOrigin({10, 0, 0});
    }
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 10 0 0;");
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 0;");
    // SyncLocators has put the handle back to the definition's place, in line with the settings.
    EXPECT_EQ(prop->GetAllChildrenOfType<CMapSmartPropLocator>()[0]->GetOrigin(), Vector());
    g_pDataModel->Redo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 10 0 0;");
    {
        const CUndoScope reset("Delete Handle");
        // Deleting the handle removes its edit, and both belong to the same undo step.
        m_Map.DeleteNode(prop->GetAllChildrenOfType<CMapSmartPropLocator>()[0]);
    }
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 0 0 0;");
    // Ends with an undo, so the edit of 10 is in force again for the rest of the test.
    for (const bool isUndone : {true, false, true}) {
        isUndone ? g_pDataModel->Undo() : g_pDataModel->Redo();
        m_Map.FrameUpdate();
        EXPECT_EQ(Places(*prop), isUndone ? "a 10 0 0;" : "a 0 0 0;");
        // Undo brings back the deleted node while its successor is still there. One of them has to
        // leave the list of children, not just be hidden.
        EXPECT_EQ(prop->m_Children.Count(), 1) << "also no empty places";
    }
    EXPECT_FALSE(m_Map.GetWorld()->AddChild(prop->GetChildNodes()[0])) << "elsewhere it would stand for nothing";
    {
        const CUndoScope remove("Delete");
        // The handle goes with its smart prop. After the undo there must be one handle, neither
        // none nor two, and the edit must still hold.
        m_Map.DeleteNode(prop);
    }
    m_Map.FrameUpdate();
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_EQ(Places(*prop), "a 10 0 0;");
    EXPECT_EQ(prop->GetAllChildrenOfType<CMapSmartPropLocator>().Count(), 1);
}

} // namespace
