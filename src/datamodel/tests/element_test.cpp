/*
 * Drives the global data model through the fixture's file m_File and root m_pRoot, and checks
 * whether a handle leads to an element, to a known id without its element, or to nothing. Setup
 * mostly runs under CDisableUndo so that it leaves no undo step, while the change under test goes
 * into a CUndoScope. ResolveChanges then gives the model the chance to drop what nothing needs,
 * before Undo and Redo show what had to survive. The order matters: an undo without that call in
 * between would prove little about lifetimes.
 */
#include "datamodel/graph.h"
#include "testelements.h"

#include <functional>

TEST_F(DataModelTest, DeclaredMembersAreAttributes) {
    const CDisableUndo disableUndo;
    auto* node = Create<CTestNodeLarge>("lamp");
    EXPECT_EQ(node->AttributeCount(), 6);
    EXPECT_STREQ(node->GetTypeString(), "TestNodeLarge");
    EXPECT_EQ(node->GetValue<float>("size"), 100) << "the derived class's default";
    EXPECT_STREQ(node->m_Text->String(), "plain");
    ASSERT_TRUE(node->m_Part) << "a new owner gets its element";
    EXPECT_EQ(node->m_Part->GetFileId(), m_File);

    // The result is dropped on purpose: what was heard while the node was set up must not show in
    // the string compared below.
    node->TakeHeard();
    node->m_flSize = 5;
    // The second assignment changes nothing, so "size " is expected once. The text set next is
    // missing from that string because its attribute isn't flagged.
    node->m_flSize = 5;
    // Set by name and read back through the member below, which shows that both reach the same
    // value.
    node->SetValue("text", "fancy");
    EXPECT_EQ(node->TakeHeard(), "size ") << "once, and only for attributes that are flagged";
    EXPECT_EQ(node->GetValue<float>("size"), 5);
    EXPECT_STREQ(node->m_Text->String(), "fancy");
    node->RemoveAttribute("size");
    EXPECT_TRUE(node->HasAttribute("size")) << "members stay";

    // Counts the steps from the element's own type to the given one: 0 for the type itself, 1 for
    // its direct base, and -1 for a type that isn't among its bases.
    const auto depth = [&](const char* type) { return node->GetInheritanceDepth(g_pDataModel->GetSymbol(type)); };
    EXPECT_EQ(depth("TestNodeLarge"), 0);
    EXPECT_EQ(depth("TestNode"), 1);
    EXPECT_EQ(depth(""), 2);
    EXPECT_EQ(depth("TestPart"), -1);
    // A handle to an existing element still gives null when the element isn't of the requested
    // class, while a request for a base class succeeds.
    EXPECT_EQ(g_pDataModel->GetElement<CTestPart>(node->GetHandle()), nullptr);
    EXPECT_EQ(g_pDataModel->GetElement<CTestNode>(node->GetHandle()), node);
}

TEST_F(DataModelTest, UnknownTypesArePlainElements) {
    const CDisableUndo disableUndo;
    const auto type = [&](const char* name) {
        return std::string(g_pDataModel->GetElementType(g_pDataModel->CreateElement(name, "", m_File)).String());
    };
    EXPECT_EQ(type("SomethingElse"), "SomethingElse");
    // This name isn't kept like the unknown one above: the element gets the type name of the plain
    // class.
    EXPECT_EQ(type("DmeElement"), "DmElement");
    g_pDataModel->SetDefaultFactoryForAllTypes(true);
    EXPECT_EQ(Create(), nullptr) << "conversions make plain elements of known types too";
    // The switch belongs to the global model, so it must be turned off again or later tests would
    // get plain elements as well.
    g_pDataModel->SetDefaultFactoryForAllTypes(false);
}

TEST_F(DataModelTest, HandlesNeverNameAnotherElement) {
    const CDisableUndo disableUndo;
    const DmElementHandle_t first = Create()->GetHandle();
    g_pDataModel->DestroyElement(first);
    // Every round frees its element again, so the model has 1000 chances to hand out the old
    // handle. A stale handle must neither equal a new one nor lead to the new element.
    for (int i = 0; i < 1000; ++i) {
        const DmElementHandle_t next = Create()->GetHandle();
        ASSERT_NE(next, first);
        ASSERT_EQ(g_pDataModel->GetElement(first), nullptr);
        g_pDataModel->DestroyElement(next);
    }
}

TEST_F(DataModelTest, ReferencesWaitForElementsThatAreNotLoaded) {
    const CDisableUndo disableUndo;
    const DmElementId_t id = CreateUniqueId();
    // The handle exists before its element does, so it can be stored in attributes. Until then it
    // leads to null but still gives the id.
    const DmElementHandle_t waiting = g_pDataModel->FindOrCreateElementHandle(id);
    m_pRoot->SetValue("other", waiting);
    EXPECT_EQ(m_pRoot->GetValueElement("other"), nullptr);
    EXPECT_EQ(*g_pDataModel->GetUnloadedElementId(waiting), id);

    // Creating an element with the awaited id fills the waiting handle instead of making a new
    // one. The attribute on the root therefore leads to the element without being set again.
    EXPECT_EQ(g_pDataModel->CreateElement("TestPart", "late", m_File, &id), waiting);
    EXPECT_STREQ(m_pRoot->GetValueElement("other")->GetName(), "late");
    int referrers = 0;
    // Adds one for each attribute owned by the root. A sum of 1 shows that the reference made
    // before the element existed was counted, and not twice.
    for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(waiting))
        referrers += attribute.GetOwner() == m_pRoot;
    EXPECT_EQ(referrers, 1);

    // The same again for an element that is unloaded while something refers to it, and when an element takes the id.
    g_pDataModel->UnloadElement(waiting, DmUnloadMode_t::ReserveIfReferred);
    EXPECT_EQ(m_pRoot->GetValueElement("other"), nullptr);
    const DmElementHandle_t other = g_pDataModel->CreateElement("TestPart", "again", m_File);
    // The element takes over the handle that waited for this id. Code that changes an id must go
    // on with the returned handle, not with the one it passed in.
    EXPECT_EQ(g_pDataModel->ChangeElementId(other, id), waiting);
    EXPECT_STREQ(m_pRoot->GetValueElement("other")->GetName(), "again");
    EXPECT_EQ(g_pDataModel->FindElement(id), waiting);
}

TEST_F(DataModelTest, ElementsLiveAsLongAsSomethingNeedsThem) {
    const auto isThere = [](DmElementHandle_t element) { return g_pDataModel->GetElement(element) != nullptr; };
    CTestNode* node;
    DmElementHandle_t handle, part;
    {
        const CDisableUndo disableUndo;
        node = Create("node");
        handle = node->GetHandle();
        part = node->m_Part.GetHandle();
        // Searches for orphans must spare elements that were never referred to, since new ones are
        // often attached later, as happens two lines below.
        ResolveChanges();
        EXPECT_TRUE(isThere(handle)) << "nothing ever referred to it";
        m_pRoot->m_Children.AddToTail(handle);
    }
    {
        const CUndoScope undo("remove");
        m_pRoot->m_Children.RemoveAll();
    }
    ResolveChanges();
    // The removal left the node without a reference, but the undo step keeps it as a hidden
    // element. That is why the raw pointer may still be used here.
    EXPECT_TRUE(isThere(part) && node->IsHidden()) << "undo needs it";
    g_pDataModel->Undo();
    EXPECT_FALSE(node->IsHidden());
    EXPECT_EQ(g_pDataModel->GetElement<CTestNode>(m_pRoot->m_Children[0]), node);
    // Removes the child again, so that the node now depends on the undo history alone.
    g_pDataModel->Redo();
    // Must be taken before the history is wiped. The part is otherwise needed just by its node and
    // would go along with it.
    const CDmStrongRef holder(part);
    g_pDataModel->WipeUndo();
    ResolveChanges();
    EXPECT_FALSE(isThere(handle));
    EXPECT_TRUE(isThere(part)) << "somebody holds it";
}

TEST_F(DataModelTest, DestroyedElementsComeBackWithAllThatTheyHad) {
    const std::string before = DescribeDocument(m_pRoot);
    DmElementHandle_t node;
    {
        const CUndoScope undo("create");
        node = Create("node")->GetHandle();
        m_pRoot->m_Children.AddToTail(node);
    }
    const std::string created = DescribeDocument(m_pRoot);
    {
        const CUndoScope undo("destroy");
        g_pDataModel->DestroyElement(node);
    }
    EXPECT_EQ(m_pRoot->m_Children.GetElement(0), nullptr);
    ResolveChanges(); // its part, which nothing else refers to, must wait as well
    // The steps come back in reverse order: this undo takes back the destruction, the next one the
    // creation.
    g_pDataModel->Undo();
    EXPECT_EQ(DescribeDocument(m_pRoot), created);
    g_pDataModel->Undo();
    EXPECT_EQ(DescribeDocument(m_pRoot), before);
    // The undone creation could still be redone and so holds on to the node. Once the redo steps
    // are gone, the node and its part can go too.
    g_pDataModel->WipeRedo();
    ResolveChanges();
    EXPECT_EQ(g_pDataModel->GetFileElementCount(m_File), 2) << "the root and its part";
}

TEST_F(DataModelTest, RemovedAttributesKeepWhatTheyReferTo) {
    DmElementHandle_t node;
    {
        const CDisableUndo disableUndo;
        m_pRoot->SetValue("other", node = Create("node")->GetHandle());
        m_pRoot->GetAttribute("other")->AddFlag(DMATTRIBUTE_READ_ONLY); // its value can't be recorded as a change
    }
    {
        const CUndoScope undo("remove");
        m_pRoot->RemoveAttribute("other");
    }
    // Nothing but the removed attribute referred to the node, so this search would delete it if
    // the undo step didn't count as a user.
    ResolveChanges();
    g_pDataModel->Undo();
    EXPECT_TRUE(m_pRoot->GetValueElement("other"));
}

TEST_F(DataModelTest, UndoBringsNothingBackIntoClosedFiles) {
    const DmFileId_t other = g_pDataModel->FindOrCreateFileId("z:/other.dmx");
    {
        const CUndoScope undo("create and destroy");
        // Shares the step with the creation and destruction, to show that the rest of a step is
        // still undone, from 3 back to 2.5, when one of its files is closed.
        m_pRoot->m_flSize = 3;
        g_pDataModel->DestroyElement(g_pDataModel->CreateElement("Thing", "", other));
    }
    // Taken after the destruction and before the file is closed, so an element brought back by the
    // undo would make the counts differ.
    const int count = g_pDataModel->GetElementCount();
    g_pDataModel->RemoveFileId(other);
    g_pDataModel->Undo();
    EXPECT_EQ(m_pRoot->m_flSize, 2.5f);
    EXPECT_EQ(g_pDataModel->GetElementCount(), count);
}

TEST_F(DataModelTest, IdsOfElementsThatAreNotLoadedAreKnownAsLongAsSomebodyNeedsThem) {
    // Stores a handle for a fresh id in the attribute. Calling it again with the same name
    // replaces the earlier handle, which then loses its user.
    const auto refer = [&](const char* attribute) {
        const DmElementHandle_t handle = g_pDataModel->FindOrCreateElementHandle(CreateUniqueId());
        m_pRoot->SetValue(attribute, handle);
        return handle;
    };
    DmElementHandle_t used, undone, past;
    {
        const CDisableUndo disableUndo;
        used = refer("used");
        auto* part = Create<CTestPart>();
        m_pRoot->SetValue("part", part->GetHandle());
        // This id hangs on the part rather than on the root. When the root's attribute is removed
        // below, just the undo step leads to it.
        part->SetValue("undone", undone = g_pDataModel->FindOrCreateElementHandle(CreateUniqueId()));
        past = refer("past");
        // Together with the call above, 3001 ids pass through one attribute and the last one
        // stays. The first, kept in past, was replaced at once and must be forgotten, or ids would
        // pile up.
        for (int i = 0; i < 3000; ++i) refer("past");
    }
    {
        const CUndoScope undo("remove");
        m_pRoot->RemoveAttribute("part");
    }
    ResolveChanges();
    EXPECT_TRUE(g_pDataModel->GetUnloadedElementId(used));
    EXPECT_TRUE(g_pDataModel->GetUnloadedElementId(undone));
    EXPECT_FALSE(g_pDataModel->GetUnloadedElementId(past));
}

TEST_F(DataModelTest, ReferencesToAClosedFileLeadToItsElementsAgain) {
    const auto open = [] { return g_pDataModel->FindOrCreateFileId("z:/other.dmx"); };
    const DmElementId_t id = CreateUniqueId(), hiddenId = CreateUniqueId();
    {
        const CUndoScope undo("refer");
        m_pRoot->SetValue("other", g_pDataModel->CreateElement("Thing", "", open(), &id));
        const DmElementHandle_t hidden = g_pDataModel->CreateElement("Thing", "", open(), &hiddenId);
        m_pRoot->SetValue("hidden", hidden);
        // Destroyed before the file is closed, so the root's attribute refers to something that
        // was gone already, unlike "other".
        g_pDataModel->DestroyElement(hidden);
    }
    // The second round closes a file that was opened again, whose elements were created without
    // undo, while the undo step still stems from the first opening.
    for (int time = 0; time < 2; ++time) {
        const DmElementHandle_t other = m_pRoot->GetValue<DmElementHandle_t>("other");
        g_pDataModel->RemoveFileId(open());
        ASSERT_TRUE(g_pDataModel->GetUnloadedElementId(other)) << "so that it can be saved";
        EXPECT_EQ(*g_pDataModel->GetUnloadedElementId(other), id);
        const int count = g_pDataModel->GetElementCount();
        // Goes back and forth over the step that created both elements while their file is closed.
        // The unchanged count shows that neither returns.
        g_pDataModel->Undo();
        g_pDataModel->Redo();
        EXPECT_EQ(g_pDataModel->GetElementCount(), count);
        // Declared this late because Undo and Redo above need recording to be active. It ends with
        // the round, so the next one can undo again.
        const CDisableUndo disableUndo;
        g_pDataModel->CreateElement("Thing", "", open(), &id);
        g_pDataModel->CreateElement("Thing", "", open(), &hiddenId);
        EXPECT_TRUE(m_pRoot->GetValueElement("other"));
        // An element with this id exists again, yet the reference must stay empty: it was broken
        // by the destruction, not by the closing.
        EXPECT_FALSE(m_pRoot->GetValueElement("hidden"));
    }
    g_pDataModel->RemoveFileId(open());

    const CDisableUndo disableUndo;
    const DmElementHandle_t other = g_pDataModel->CreateElement("Thing", "", open(), &id);
    // The root has to be set for the closing by tree to have a starting point. The id must stay
    // known even so, because m_pRoot still refers to it.
    g_pDataModel->SetFileRoot(open(), other);
    g_pDataModel->RemoveFileIdAndTree(open());
    EXPECT_TRUE(g_pDataModel->GetUnloadedElementId(other));
}

// The asset tool opens and closes documents while others are edited.
TEST_F(DataModelTest, UndoBringsBackReferencesToFilesThatWereClosedMeanwhile) {
    const DmElementId_t id = CreateUniqueId();
    // Opens the file as a load would: its root gets the same id each time, and no undo step is
    // made that would come between the removal and its undo.
    const auto open = [&] {
        const CDisableUndo disableUndo;
        const DmFileId_t file = g_pDataModel->FindOrCreateFileId("z:/other.dmx");
        g_pDataModel->SetFileRoot(file, g_pDataModel->CreateElement("Thing", "", file, &id));
        return file;
    };
    using Close = void (CDataModel::*)(DmFileId_t);
    const Close closings[] = {&CDataModel::RemoveFileId, &CDataModel::RemoveFileIdAndTree, &CDataModel::UnloadFile};
    // Six ways to lose the references: clear or remove the single link, do the same for the array,
    // or drop or destroy the part that holds both. The part is looked up at each call because
    // every round makes a new one.
    const std::function<void()> removals[] = {
        [&] { m_pRoot->GetValueElement("part")->SetValue("link", DmElementHandle_t()); },
        [&] { m_pRoot->GetValueElement("part")->RemoveAttribute("link"); },
        [&] { CDmArrayRef<DmElementHandle_t>(m_pRoot->GetValueElement("part"), "links").Remove(0); },
        [&] { m_pRoot->GetValueElement("part")->RemoveAttribute("links"); },
        [&] { m_pRoot->SetValue("part", DmElementHandle_t()); },
        [&] { g_pDataModel->DestroyElement(m_pRoot->GetValue<DmElementHandle_t>("part")); },
    };
    // Runs 2 * 3 * 6 = 36 combinations, with the file opened either before the removal or between
    // the removal and the closing.
    for (const bool isOpenBefore : {true, false})
        for (const Close close : closings)
            for (size_t removal = 0; removal < std::size(removals); ++removal) {
                SCOPED_TRACE(removal);
                {
                    const CDisableUndo disableUndo;
                    auto* part = Create<CTestPart>();
                    // Made from the id alone, so the part can refer to the file's root whether or
                    // not the file is open yet.
                    const DmElementHandle_t other = g_pDataModel->FindOrCreateElementHandle(id);
                    m_pRoot->SetValue("part", part->GetHandle());
                    part->SetValue("link", other);
                    CDmArrayRef<DmElementHandle_t>(part, "links", true).AddToTail(other);
                }
                DmFileId_t file = isOpenBefore ? open() : DmFileId_t();
                {
                    const CUndoScope undo("remove");
                    removals[removal]();
                }
                // Runs while the undo step may be the last user of the id, and again after the
                // closing. Either search could make the model forget it.
                ResolveChanges();
                if (!isOpenBefore) file = open();
                (g_pDataModel->*close)(file);
                ResolveChanges();
                g_pDataModel->Undo();

                const CDmElement* part = m_pRoot->GetValueElement("part");
                ASSERT_TRUE(part);
                const CUtlVector<DmElementHandle_t>& links = part->GetArray<DmElementHandle_t>("links");
                ASSERT_EQ(links.Count(), 1);
                // Both links are checked in every round, including the one that the removal left
                // alone, as closing the file affects them equally.
                for (const DmElementHandle_t link : {part->GetValue<DmElementHandle_t>("link"), links[0]}) {
                    ASSERT_TRUE(g_pDataModel->GetUnloadedElementId(link)) << "it would be saved as none";
                    EXPECT_EQ(*g_pDataModel->GetUnloadedElementId(link), id);
                }
                // UnloadFile leaves the file id in place, so it's removed here for the next round.
                // Wiping the undo steps keeps this round's elements out of it as well.
                g_pDataModel->RemoveFileId(file);
                g_pDataModel->WipeUndo();
            }
}

TEST_F(DataModelTest, AFileTakesItsElementsAlong) {
    const CDisableUndo disableUndo;
    const int before = g_pDataModel->GetElementCount();
    const DmFileId_t files[] = {g_pDataModel->FindOrCreateFileId("z:/a.dmx"),
                                g_pDataModel->FindOrCreateFileId("z:/b.dmx")};
    for (int i = 0; i < 20; ++i) { // those of the other file lie in between, and the root in the middle
        const DmElementHandle_t element = g_pDataModel->CreateElement("Thing", "", files[i % 2]);
        // True for i = 10 and i = 11, so the sixth of the ten elements in either file becomes its
        // root.
        if (i / 2 == 5) g_pDataModel->SetFileRoot(files[i % 2], element);
    }
    // The first round closes a.dmx and leaves the ten elements of b.dmx, the second closes b.dmx
    // and leaves none.
    for (const int left : {10, 0}) {
        const DmFileId_t closed = files[left > 0 ? 0 : 1];
        g_pDataModel->MarkFileLoaded(closed);
        g_pDataModel->RemoveFileId(closed);
        EXPECT_EQ(g_pDataModel->GetElementCount(), before + left);
    }
}

// What they refer to is looked at anew: searches for orphans are compared, see DataModelTest.
TEST_F(DataModelTest, ElementsMayOutliveTheirFile) {
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId("z:/other.dmx");
    // Unloaded before anything is created in it, so that the element below is added to a file that
    // doesn't count as loaded.
    g_pDataModel->UnloadFile(file);
    DmElementHandle_t late, part;
    {
        const CDisableUndo disableUndo;
        late = g_pDataModel->CreateElement("Thing", "", file);
        part = Create("part")->GetHandle();
        g_pDataModel->GetElement(late)->SetValue("part", part);
    }
    // The part lies in another file and is needed by the late element alone. As long as that
    // element's file is known, this keeps the part.
    g_pDataModel->FindAndDeleteOrphanedElements();
    ASSERT_TRUE(g_pDataModel->GetElement(part));
    g_pDataModel->RemoveFileId(file);
    {
        // The edit is unrelated to the part. It gives ResolveChanges a change to work on, and the
        // part must then be found to be an orphan since the file is gone.
        const CUndoScope undo("edit");
        m_pRoot->SetValue("other", Create("other")->GetHandle());
    }
    ResolveChanges();
    EXPECT_FALSE(g_pDataModel->GetElement(part));
    // The late element may have outlived its file, so the test removes it itself.
    g_pDataModel->DestroyElement(late);
}

TEST_F(DataModelTest, FilesAreKnownByOneName) {
    // Case and the kind of slash don't matter: this spelling finds the fixture's file.
    EXPECT_EQ(g_pDataModel->FindOrCreateFileId("Z:\\Test.dmx"), m_File);
    EXPECT_FALSE(g_pDataModel->FindFileId("z:/other.dmx"));
    EXPECT_FALSE(g_pDataModel->FindOrCreateFileId(""));
    const DmFileId_t other = g_pDataModel->FindOrCreateFileId("z:/other.dmx");
    const CDisableUndo disableUndo;
    const DmElementHandle_t root = g_pDataModel->CreateElement("TestNode", "", other);
    g_pDataModel->SetFileRoot(other, root);
    m_pRoot->SetValue("other", root);
    // Unloading keeps the file's id and name, while RemoveFileId below makes the id invalid for
    // good: the same name then gets a new one.
    g_pDataModel->UnloadFile(other);
    EXPECT_FALSE(g_pDataModel->IsFileLoaded(other));
    EXPECT_TRUE(g_pDataModel->GetUnloadedElementId(root)) << "the reference waits for the file";
    g_pDataModel->RemoveFileId(other);
    EXPECT_EQ(g_pDataModel->GetFileName(other), nullptr);
    EXPECT_NE(g_pDataModel->FindOrCreateFileId("z:/other.dmx"), other);
    const DmFileId_t third = g_pDataModel->FindFileId("z:/other.dmx");
    // Gives the file a name that m_File already has, differing in case alone. Two files now answer
    // to one name.
    g_pDataModel->SetFileName(third, "Z:/TEST.dmx");
    EXPECT_FALSE(g_pDataModel->FindFileId("z:/other.dmx"));
    DmFileId_t first; // of two with that name
    // Walks the slots until it meets either file, which has to happen as both exist. The lookup by
    // name must pick the same one.
    for (int slot = 0; !first; ++slot)
        if (const DmFileId_t file = g_pDataModel->GetFileId(slot); file == m_File || file == third) first = file;
    EXPECT_EQ(g_pDataModel->FindFileId("z:/test.dmx"), first);
    // With m_File renamed, the shared name must lead to the remaining file, whichever of the two
    // was found before.
    g_pDataModel->SetFileName(m_File, "z:/other.dmx");
    EXPECT_EQ(g_pDataModel->FindFileId("z:/test.dmx"), third);
    g_pDataModel->RemoveFileId(third);
    EXPECT_FALSE(g_pDataModel->FindFileId("z:/test.dmx"));
}
