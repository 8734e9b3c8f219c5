/*
 * Tests the undo history with a fake object that writes the callbacks it gets to a shared string,
 * so that the order of references, holding and destruction can be compared as text. The fixture
 * links two idle histories of at most 3 groups as undo and redo. Calls() empties the log as it
 * reads it, so an expectation covers only what happened since the last read.
 */
#include "modeldoc/undohistory.h"

#include <gtest/gtest.h>

namespace {

std::string g_Calls;

struct Node : IUndoable {
    std::string name;
    Node* parent = nullptr;
    bool accepts = true, hasState = true;
    // When set, CreateUndoState tries to record this same node again from inside the recording.
    CUndoHistory* recordsInto = nullptr;
    bool* destroyed = nullptr;

    explicit Node(std::string n) : name(std::move(n)) {}
    void Note(const char* what) { g_Calls += name + what + ' '; }

    IUndoable* CreateUndoState() override {
        if (recordsInto) recordsInto->AddUndoElement(this);
        // The apostrophe tells a state from its object in the log: "a'! " is the state of a being
        // marked as held.
        return hasState ? new Node(name + "'") : nullptr;
    }
    void RestoreUndoState(IUndoable*) override {}
    void DestroyUndoable(bool wasHeld) override {
        Note(wasHeld ? "~held" : "~state");
        delete this;
    }
    void AddUndoRef() override { Note("+"); }
    void ReleaseUndoRef() override { Note("-"); }
    void SetHeldByUndo(bool) override { Note("!"); }
    bool ShouldRecordUndo(int) override { return accepts; }
    IUndoable* GetUndoParent() override { return parent; }
    void MarkModified(const CUndoRecord* record) override { Note(record ? "*" : "?"); }
};

std::string Calls() { return std::exchange(g_Calls, ""); }

struct UndoHistory : testing::Test {
    // These are members and not made with new, so they must not be recorded as held objects, which
    // a group deletes.
    Node a{"a"}, b{"b"};
    // Declared after the nodes, so the histories go first and can still release them.
    CUndoHistory undo{CUndoHistory::IDLE, 3}, redo{CUndoHistory::IDLE, 3};

    void SetUp() override {
        // Groups torn down at the end of the previous test may have written to the global log.
        Calls();
        undo.SetPartner(true, &redo);
        redo.SetPartner(false, &undo);
    }
};

TEST_F(UndoHistory, RecordsAndLetsGo) {
    a.parent = &b;
    undo.AddUndoElement(&a);
    EXPECT_EQ(Calls(), "a+ a'+ b+ a'! a* ");
    undo.AddNewObjectElement(&b);
    EXPECT_EQ(Calls(), "b+ b* ");
    EXPECT_EQ(undo.AddUndoElementChecked(new Node("c")), 1);
    EXPECT_EQ(Calls(), "c+ c! c* ");
    ASSERT_EQ(undo.m_Groups.size(), 1);
    undo.m_Groups.clear();
    // Records are let go in the order they were made. The first b- is for the parent of a, the
    // second for b as a new object; only c was held, so only c is deleted itself.
    EXPECT_EQ(Calls(), "a- a'- a'~state b- b- c- c~held ");

    a.parent = nullptr;
    a.hasState = false;
    undo.AddUndoElement(&a);
    // Records release nothing by themselves, so this just removes the one of a, and b gets index
    // 0.
    undo.m_Groups[0]->m_Records.clear();
    undo.AddUndoElement(&b);
    undo.m_Groups[0]->m_bRelease = false;
    Node* state = static_cast<Node*>(undo.m_Groups[0]->m_Records[0].m_pState);
    Calls();
    undo.m_Groups.clear();
    EXPECT_EQ(Calls(), "");
    delete state;
}

TEST_F(UndoHistory, RecordsAnObjectOncePerGroupAndKind) {
    undo.AddUndoElement(&a);
    undo.AddUndoElement(&a);
    ASSERT_EQ(undo.m_Groups.size(), 1);
    EXPECT_EQ(undo.m_Groups[0]->m_Records.size(), 1);
    Node* held = new Node("held");
    undo.AddUndoElement(held);
    // The same object was recorded as a state before, but another kind counts separately; only the
    // repeat gives 2.
    EXPECT_EQ(undo.AddUndoElementChecked(held), 1);
    EXPECT_EQ(undo.AddUndoElementChecked(held), 2);
    undo.MarkUndoPosition("next");
    undo.AddUndoElement(&a);
    EXPECT_EQ(undo.m_Groups[1]->m_Records.size(), 1);

    // A new object where an old one was is another object.
    alignas(Node) std::byte memory[sizeof(Node)];
    // Both rounds build a node at the same address, yet with a new undo id. The record of a and
    // two rounds of two make the 5 below.
    for (int i = 0; i < 2; ++i) {
        Node* node = new (memory) Node("short-lived");
        undo.AddNewObjectElement(node);
        undo.AddUndoElement(node);
        undo.m_Groups[1]->m_Records.back().m_pState->DestroyUndoable(false);
        // The node is about to die, so the group must not touch it or its state later.
        for (int k = 0; k < 2; ++k) undo.m_Groups[1]->m_Records.end()[-1 - k].m_bDone = true;
        node->~Node();
    }
    EXPECT_EQ(undo.m_Groups[1]->m_Records.size(), 5);
}

TEST_F(UndoHistory, DropsOldGroupsAndTheRedoSide) {
    for (const char* name : {"1", "2", "3", "4"}) undo.MarkUndoPosition(name);
    ASSERT_EQ(undo.m_Groups.size(), 3);
    EXPECT_EQ(undo.m_Groups[0]->GetName(), "2");

    redo.MarkUndoPosition("back");
    EXPECT_EQ(undo.m_Groups.size(), 3);
    redo.AddUndoElement(&a);
    // Dropping the redo side turns this on again, which is why the log below shows the releases.
    redo.m_Groups[0]->m_bRelease = false;
    Calls();
    undo.MarkUndoPosition(std::string(200, 'x'));
    EXPECT_TRUE(redo.m_Groups.empty());
    EXPECT_EQ(Calls(), "a- a'- a'~state ");
    EXPECT_EQ(undo.m_Groups.back()->GetName().size(), 127);

    EXPECT_EQ(CUndoHistory(0, -1).m_Groups.size(), 0);
    CUndoHistory shortest(CUndoHistory::IDLE, 0);
    for (const char* name : {"1", "2"}) shortest.MarkUndoPosition(name);
    EXPECT_EQ(shortest.m_Groups.size(), 1);
}

TEST_F(UndoHistory, RecordsOnlyWhenItMay) {
    a.accepts = false;
    EXPECT_EQ(undo.AddUndoElementChecked(&a), 0);
    b.recordsInto = &undo; // while it is being recorded
    undo.AddUndoElement(&b);
    ASSERT_EQ(undo.m_Groups.size(), 1);
    // The nested call found the history in ADDING and recorded nothing.
    EXPECT_EQ(undo.m_Groups[0]->m_Records.size(), 1);

    CUndoHistory never(2, 50);
    never.AddUndoElement(&b);
    EXPECT_TRUE(never.m_Groups.empty());

    CUndoHistory suspended(CUndoHistory::IDLE, 50);
    suspended.m_nGroupSuspension = 1;
    suspended.AddUndoElement(&b);
    EXPECT_FALSE(suspended.MarkUndoPosition("no"));
    EXPECT_TRUE(suspended.m_Groups.empty());
}

TEST_F(UndoHistory, TellsTheListenersOfBothSides) {
    struct Listener : IUndoListener {
        int groups = 0;
        void OnUndoHistoryChanged(int event) override { groups += event == GROUP_STARTED; }
    } mine, partners;
    undo.AddListener(&mine);
    redo.AddListener(&partners);
    undo.AddUndoElement(&a); // starts a group by itself
    undo.MarkUndoPosition("next");
    undo.RemoveListener(&mine);
    undo.MarkUndoPosition("last");
    // The first listener left before the third group; the partner's stayed for all 3, though they
    // started on the undo side.
    EXPECT_EQ(mine.groups, 2);
    EXPECT_EQ(partners.groups, 3);
}

} // namespace
