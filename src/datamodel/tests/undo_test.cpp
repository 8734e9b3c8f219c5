/*
 * Edits elements of a test fixture inside undo scopes, then undoes and redoes the steps and checks
 * fields, arrays and descriptions. A step ends with the block of its scope, and what must not be
 * undone is made under CDisableUndo or wiped from the history beforehand. Several expectations
 * rest on the root's size being 2.5 before the first edit. The last two tests also switch the
 * active history, which decides where the next step is recorded.
 */
#include "testelements.h"

#include <functional>

TEST_F(DataModelTest, AScopeIsOneStep) {
    struct Case {
        const char* name;
        std::function<void()> edit;
        std::vector<float> sizes; // after each undo
    };
    const auto set = [this](float size, int chainId = 0) {
        const CUndoScope undo("set", "set again", chainId);
        m_pRoot->m_flSize = size;
    };
    const Case cases[] = {
        {"two steps", [&] { set(3), set(4); }, {3, 2.5f}},
        {"a chain", [&] { set(3, 7), set(4, 7); }, {2.5f}},
        {"another chain", [&] { set(3, 7), set(4, 8); }, {3, 2.5f}},
        {"a chain ends with undo", [&] { set(3, 7), set(4, 7), g_pDataModel->Undo(), set(5, 7); }, {2.5f}},
        {"nested scopes",
         [&] {
             // The scopes inside only raise the depth: 3 and 4 become one step under this name,
             // and a single undo goes from 4 to 2.5.
             const CUndoScope outer("outer");
             set(3), set(4);
         },
         {2.5f}},
        {"an aborted scope",
         [&] {
             set(3, 7);
             CUndoScope undo("abort", nullptr, 7); // must not take the first one with it
             m_pRoot->m_flSize = 4;
             // Takes back the 4 alone. The step of chain 7 stays on the stack, and the undo in the
             // loop below turns its 3 into 2.5.
             undo.Abort();
             EXPECT_EQ(m_pRoot->m_flSize, 3);
         },
         {2.5f}},
        {"nothing changed", [&] { set(2.5f); }, {}},
        {"a chain that begins without a change", [&] { set(3), set(3, 7), set(4, 7); }, {3, 2.5f}},
        {"outside every scope", [&] { m_pRoot->m_flSize = 3, m_pRoot->m_flSize = 4; }, {3, 2.5f}},
        {"in the middle of a chain", [&] { set(3, 7), m_pRoot->m_flSize = 4, set(5, 7); }, {4, 3, 2.5f}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        c.edit();
        // The list also tells how many steps there must be. A change outside a scope ends a chain,
        // so 3, 4 and 5 in the last case are three steps, undone to 4, 3 and 2.5.
        for (const float size : c.sizes) {
            ASSERT_TRUE(g_pDataModel->HasUndoData());
            g_pDataModel->Undo();
            EXPECT_EQ(m_pRoot->m_flSize, size);
        }
        EXPECT_FALSE(g_pDataModel->HasUndoData());
        g_pDataModel->WipeUndo();
    }
}

TEST_F(DataModelTest, UndoBringsBackTheValueAndNotItsConversion) {
    {
        const CUndoScope undo("set");
        // An integer is set on a float attribute. A record that kept the old value in the type of
        // the new one would lose the half of 2.5.
        m_pRoot->GetAttribute("size")->SetValue(int32_t(3));
    }
    EXPECT_EQ(m_pRoot->m_flSize, 3);
    EXPECT_EQ(g_pDataModel->GetUndoRecord(0)->GetDescWithValue(), "CUndoAttributeSetValueElement(size) = 3");
    g_pDataModel->Undo();
    EXPECT_EQ(m_pRoot->m_flSize, 2.5f);
}

TEST_F(DataModelTest, UndoBringsBackAnAttributeThatItsElementHasReplaced) {
    {
        const CDisableUndo disableUndo;
        m_pRoot->SetValue("count", 7);
    }
    m_pRoot->m_bKeepsAttributes = true;
    {
        const CUndoScope undo("remove");
        m_pRoot->RemoveAttribute("count");
    }
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(m_pRoot->GetValue<int32_t>("count"), -1);
        g_pDataModel->Undo();
        EXPECT_EQ(m_pRoot->GetValue<int32_t>("count"), 7);
        g_pDataModel->Redo();
    }
}

TEST_F(DataModelTest, GeneratedElementsDontMoveWhatUndoFinds) {
    CTestNode *first = Create("a"), *second = Create("b"), *generated = nullptr;
    const auto add = [&](CTestNode* node, int index) { m_pRoot->m_Children.InsertBefore(index, node->GetHandle()); };
    const auto tell = [&] {
        std::string names;
        for (int i = 0; i < m_pRoot->m_Children.Count(); ++i) names += m_pRoot->m_Children.GetElement(i)->GetName();
        return names;
    };
    const auto generate = [&](bool isThere) {
        const CDisableUndo disableUndo;
        if (isThere)
            add(generated = Create("generated"), 0);
        else
            m_pRoot->m_Children.Remove(m_pRoot->m_Children.Find(generated->GetHandle()));
    };
    g_pDataModel->WipeUndo();
    {
        const CUndoScope undo("add");
        add(first, 0), add(second, 1);
    }
    generate(true);
    // The records say 1 for b and 0 for a, but the two now stand at 2 and 1. Undo has to go by the
    // handles, or it would remove the generated element.
    g_pDataModel->Undo();
    EXPECT_EQ(tell(), "generated");
    g_pDataModel->Redo();
    {
        const CUndoScope undo("remove");
        m_pRoot->m_Children.Remove(m_pRoot->m_Children.Find(second->GetHandle()));
    }
    generate(false);
    g_pDataModel->Undo();
    EXPECT_EQ(tell(), "ab");
    generate(true);
    // b was removed at place 1, where a stands now; redo has to find it at 2.
    g_pDataModel->Redo();
    EXPECT_NE(tell().find("generated"), std::string::npos);
    EXPECT_EQ(tell().find('b'), std::string::npos);
}

TEST_F(DataModelTest, TheHistoryCanBeShown) {
    {
        const CUndoScope undo("First");
        m_pRoot->m_flSize = 3;
        m_pRoot->SetName("other");
    }
    {
        const CUndoScope undo("Second", "Second Again");
        m_pRoot->m_Numbers.AddToTail(1);
    }
    CUtlVector<UndoInfo_t> info;
    g_pDataModel->GetUndoInfo(info);
    // Three changes, newest first. The count of 2 stands at the size change, which began the first
    // step; the renaming after it has 1.
    ASSERT_EQ(info.Count(), 3);
    EXPECT_STREQ(info[0].redoDesc, "Second Again");
    EXPECT_EQ(info[0].count, 1);
    EXPECT_EQ(info[1].count, 1);
    EXPECT_FALSE(info[1].endOfStream);
    EXPECT_STREQ(info[2].undoDesc, "First");
    EXPECT_EQ(info[2].count, 2);
    EXPECT_STREQ(g_pDataModel->GetUndoDesc(), "Second");
    g_pDataModel->Undo();
    EXPECT_STREQ(g_pDataModel->GetRedoDesc(), "Second Again");
}

TEST_F(DataModelTest, ListenersHearOfAllChangesOnce) {
    struct Listener : IDmNotify, IDmUndoStateListener {
        void OnDataChanged(const char* reason, uint32_t, uint32_t flags) override {
            heard += reason + std::string(flags & DMNOTIFY_STRUCTURE ? " structure " : " ");
        }
        void OnUndoStateChanged() override { heard += "state "; }
        std::string heard;
    } listener;
    { const CNotifyScope reportsWhatWasBefore(""); }
    g_pDataModel->AddNotifyListener(&listener);
    g_pDataModel->AddUndoStateListener(&listener);
    {
        const CNotifyScope outer("outer"), inner("inner");
        const CUndoScope undo("edit");
        m_pRoot->m_flSize = 3;
        m_pRoot->m_flSize = 4;
    }
    { const CNotifyScope nothing("nothing"); }
    // The undo scope was declared last and ends first, so its state is told before the outer scope
    // reports. Two changes give one call of each kind.
    EXPECT_EQ(listener.heard, "state outer ");
    g_pDataModel->RemoveNotifyListener(&listener);
    g_pDataModel->RemoveUndoStateListener(&listener);
}

TEST_F(DataModelTest, ChainsEndWithTheirHistory) {
    const auto set = [this](float size, int chainId) {
        const CUndoScope undo("set", nullptr, chainId);
        m_pRoot->m_flSize = size;
    };
    set(3, 0);
    {
        CHistory history;
        g_pDataModel->SetActiveHistory(&history);
        set(4, 7);
    }
    set(5, 7);
    // Had chain 7 survived the end of its history, the steps to 3 and 5 would be one, and undo
    // would end at 2.5.
    g_pDataModel->Undo();
    EXPECT_EQ(m_pRoot->m_flSize, 4);
}

TEST_F(DataModelTest, EachHistoryHasItsOwnSteps) {
    const auto set = [this](float size, int chainId = 0) {
        const CUndoScope undo("set", nullptr, chainId);
        m_pRoot->m_flSize = size;
    };
    CTestNode* other = Create("other");
    const CDmStrongRef keepsOther(other->GetHandle());
    g_pDataModel->WipeUndo();
    set(1);
    auto a = std::make_unique<CHistory>();
    CHistory b(3);
    g_pDataModel->SetActiveHistory(a.get());
    EXPECT_FALSE(g_pDataModel->HasUndoData());
    set(2, 7);
    {
        const CUndoScope undo("a step stays where it began");
        // The open scope keeps recording into the history that was active when it began, so this
        // change goes there and not to b.
        g_pDataModel->SetActiveHistory(&b);
        m_pRoot->m_flSize = 3;
    }
    for (const float size : {1, 2, 3, 4, 5}) {
        const CUndoScope undo("set", nullptr, size == 1 ? 7 : 0);
        other->m_flSize = size;
    }
    EXPECT_EQ(b.GetUndoStepCount(), 3);
    while (g_pDataModel->HasUndoData()) g_pDataModel->Undo();
    // b keeps three steps, 2 to 3, 3 to 4 and 4 to 5, so undo can't get below 2.
    EXPECT_EQ(other->m_flSize, 2) << "older steps are forgotten";
    EXPECT_EQ(m_pRoot->m_flSize, 3);
    g_pDataModel->Redo();
    EXPECT_EQ(other->m_flSize, 3);
    EXPECT_EQ(b.GetUndoStepCount(), 1);

    g_pDataModel->SetActiveHistory(a.get());
    EXPECT_EQ(a->GetUndoStepCount(), 2);
    g_pDataModel->Undo();
    EXPECT_EQ(m_pRoot->m_flSize, 2);
    // Destroying the active history drops its steps but leaves the size at 2. The data model's own
    // becomes active, whose one step went from 2.5 to 1.
    a.reset();
    EXPECT_FALSE(g_pDataModel->GetActiveHistory());
    g_pDataModel->Undo();
    EXPECT_EQ(m_pRoot->m_flSize, 2.5f) << "the data model's own step";
}
