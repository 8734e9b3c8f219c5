// What listeners hear of changes, also of those that undo makes.

#include "mapdoc/tests/testmap.h"

#include <deque>

// Records which events a change causes, in the order in which they come. Undo is a plain function
// so that it can be handed to Hear as the change.
struct EventTest : MapDocTest {
    // The names of those that the change tells, in their order.
    std::string Hear(std::initializer_list<ToolEventID> events, const std::function<void()>& change) {
        std::string heard;
        struct Ear {
            std::string& heard;
            const char* name;
            static void Hear(void* self, const void*) {
                const auto* ear = static_cast<Ear*>(self);
                ear->heard += std::string(ear->heard.empty() ? "" : " ") + ear->name;
            }
        };
        // The listeners keep pointers to the ears. A deque doesn't move its elements when it grows
        // at the end, as a vector would. The registrations are declared later and so go first,
        // before the ears they point to.
        std::deque<Ear> ears;
        std::deque<CToolEventRegistration> registrations;
        for (const ToolEventID& event : events)
            registrations.emplace_back(
                GetMapEvents(), event, ToolEventListener{&ears.emplace_back(heard, event.m_pName), &Ear::Hear});
        change();
        return heard;
    }
    // One step for one call, closed on return, so the events that come at its end are still heard
    // inside Hear.
    template <class Edit> static void Do(const Edit& edit) {
        const CUndoScope undo("Edit");
        edit();
    }
    static void Undo() { g_pDataModel->Undo(); }
};

TEST_F(EventTest, VariablesThatUndoChangesAreToldOnce) {
    CMapVariableSet& variables = *m_Map.GetRootElement()->m_Variables;
    Do([&] {
        variables.AddVariable("size", "float", "3");
        variables.AddVariable("name", "string", "a");
    });
    Do([&] {
        variables.SetVariableValue("size", "4");
        variables.SetVariableValue("name", "b");
    });
    // Two values change back, yet one event covers both, and none is told for the single values.
    EXPECT_EQ(Hear({kMapAllVariablesChanged, kMapVariableValueChanged}, Undo), "EventMapAllVariablesChanged_t");
    EXPECT_STREQ(variables.GetVariableValue("size"), "3");
}

TEST_F(EventTest, PlugsAreToldByWhatHasBecomeOfThem) {
    CMapGameDataNode* lamp = nullptr;
    Do([&] { lamp = m_Map.CreateNode<CMapGameDataNode>("lamp"); });
    const auto hear = [&](const std::function<void()>& change) {
        return Hear({kPlugAddedToNode, kPlugRemovedFromNode, kPlugDescriptionChanged}, change);
    };
    EXPECT_EQ(hear([&] { Do([&] { lamp->AddRelayPlug("In", "old"); }); }), "EventPlugAddedToNode_t");
    // The description is set in the data itself, not through a method of the node, and still has
    // to be told.
    EXPECT_EQ(hear([&] { Do([&] { lamp->m_RelayPlugData->m_Descriptions.Set(0, g_pDataModel->GetSymbol("new")); }); }),
              "EventPlugDescriptionChanged_t");
    EXPECT_EQ(hear([&] { Do([&] { lamp->RemoveRelayPlug("In"); }); }), "EventPlugRemovedFromNode_t");
    // The three steps are undone from the last to the first, so the removal is told as an addition
    // and the addition as a removal.
    EXPECT_EQ(hear(Undo), "EventPlugAddedToNode_t");
    EXPECT_EQ(hear(Undo), "EventPlugDescriptionChanged_t");
    EXPECT_EQ(hear(Undo), "EventPlugRemovedFromNode_t");
}

TEST_F(EventTest, ValuesThatAssetsDeclareAreToldWhenUndoChangesThem) {
    CMapGameDataNode* lamp = nullptr;
    Do([&] { lamp = m_Map.CreateNode<CMapGameDataNode>("lamp"); });
    // The key is written straight into the nested keys, so the event has to come from the undo
    // noticing the change.
    Do([&] { lamp->GetNestedKeysForModify().SetMemberInt("glow", 3); });
    EXPECT_EQ(Hear({kMapNodeAttributeListChanged}, Undo), "EventMapNodeAttributeListChanged_t");
    EXPECT_EQ(lamp->GetNestedKeys().GetMemberCount(), 0);
}

TEST_F(EventTest, SavedSelectionsTellTheirParentsAndUndo) {
    CMapSelectionSet& root = *m_Map.GetRootElement()->m_RootSelectionSet;
    CMapSelectionSet *a = nullptr, *b = nullptr;
    Do([&] { a = root.CreateSet("a"), b = root.CreateSet("b"); });
    // Static, because a function without captures can't reach a local variable otherwise.
    static EventSelectionSetReparented_t moved;
    const CToolEventRegistration listener(
        m_Map.GetEventDispatcher(),
        kSelectionSetReparented,
        {nullptr, [](void*, const void* event) { moved = *static_cast<const EventSelectionSetReparented_t*>(event); }});
    Do([&] { a->MoveTo(*b); });
    EXPECT_EQ(moved.set, a);
    EXPECT_EQ(moved.oldParent, &root);
    EXPECT_EQ(moved.newParent, b);
    const auto hear = [&] { return Hear({kSelectionSetUndoRedo, kSelectionSetReparented}, Undo); };
    // Looks for the name within the text, since the undo of a move may tell other events besides.
    EXPECT_NE(hear().find("EventSelectionSetUndoRedo_t"), std::string::npos);
    Do([&] { b->Delete(); });
    EXPECT_NE(hear().find("EventSelectionSetUndoRedo_t"), std::string::npos);
    // Undo brings back the same object, not a new one with its name, so pointers to it hold.
    EXPECT_EQ(root.FindSet("b"), b);
}

TEST_F(EventTest, WhatIsNoDocumentsOwnIsToldToo) {
    CMapNode* node = nullptr;
    Do([&] { node = m_Map.CreateNode<CMapNode>("node"); });
    EXPECT_EQ(Hear({kCoreAttributeChange}, [&] { Do([&] { node->SetPropertyValue("origin", "1 2 3"); }); }),
              "EventPropertyEditorCoreAttributeChange_t");
    // Setting the option to the value it already has is still told, and leaves the options as they
    // were for other tests.
    const bool shown = GetEditorOptions().m_General.m_bShowGameObjectsOnly;
    EXPECT_EQ(Hear({kShowGameObjectsOnlyChange}, [&] { GetEditorOptions().SetShowGameObjectsOnly(shown); }),
              "EventShowGameObjectsOnlyChange_t");
    // The order comes from the life of the document, not from this list: it opens, and at the end
    // of the block its root element goes before the file is told as closed.
    EXPECT_EQ(Hear({kMapFileClosed, kMapRootElementDestroyed, kMapFileOpened},
                   [&] {
                       CMapDoc other;
                       other.NewMap("maps/other.kmap");
                   }),
              "EventMapFileOpened_t EventMapRootElementDestroyed_t EventMapFileClosed_t");
}
