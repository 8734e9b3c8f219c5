/*
 * Puts documents through their operations: naming, moving, deleting, undoing, copying and
 * selecting. A new fixture is built for each test, so m_Document starts with its root and lists
 * alone, and bones made through Bone land below the Skeleton list unless a parent is given. Tests
 * of undo and copying compare whole documents as saved text, so they see whatever the text holds.
 * Tests of events put a dispatcher of their own above the document's with SetEventParent and
 * collect what they hear in a log.
 */
#include "modeldoc/bone.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/folders.h"
#include "modeldoc/gamedata/bodygroups.h"
#include "modeldoc/lists.h"
#include "modeldoc/meshnodes/renderprimitives.h"
#include "modeldoc/selectionset.h"
#include "testdocument.h"

#include <random>

namespace {

// Puts a space after every name, the last one included, which is why the expected texts end in a
// space.
std::string ChildNames(const CModelDocNode& node) {
    std::string names;
    for (const CModelDocNode* child : node.GetChildren()) names += std::string(child->GetName()) + " ";
    return names;
}

class ModelDocument : public ModelDocTest {
protected:
    CModelDocNode* Skeleton() const { return m_Document.FindSingletonNode("Skeleton"); }
    CModelDocBone* Bone(const char* name, CModelDocNode* parent = nullptr) {
        return m_Document.Create<CModelDocBone>(name, parent);
    }
    CModelDoc m_Document;
};

TEST_F(ModelDocument, BeginsWithARootAndEveryList) {
    ASSERT_TRUE(m_Document.GetRootNode());
    // Comparing two truth values tests both directions: a singleton type must have its node, and
    // any other type must have none.
    for (const ModelDocNodeTypeInfo_t* type : GetModelDocNodeTypes())
        EXPECT_EQ(m_Document.FindSingletonNode(type->GetClassID()) != nullptr, type->kind == MODELDOC_SINGLETON)
            << type->name;
    EXPECT_FALSE(m_Document.IsModified());
    EXPECT_TRUE(m_Document.GetPendingChanges().empty());
    // Valid indexes end one before the count, and the one after them gives null instead of
    // failing.
    EXPECT_EQ(m_Document.GetNode(m_Document.GetNodeCount()), nullptr);
    EXPECT_FALSE(m_Document.DeleteNode(Skeleton()));
    EXPECT_FALSE(m_Document.RenameNode(Skeleton(), "mine"));
    EXPECT_EQ(m_Document.CreateNode("Skeleton"), nullptr) << "there can't be two";
    EXPECT_EQ(m_Document.CreateNode("Transform"), nullptr) << "abstract";
}

TEST_F(ModelDocument, KeepsNamesApart) {
    CModelDocBone* bone = Bone("pelvis");
    EXPECT_EQ(bone->GetParent(), Skeleton());
    // The number is added to the name as it was asked for, so its capital letter stays.
    EXPECT_STREQ(Bone("Pelvis")->GetName(), "Pelvis1") << "in any letter case";
    EXPECT_STREQ(m_Document.CreateNode("Folder", "pelvis")->GetName(), "pelvis") << "another kind of name";
    // With this flag a taken name makes the creation fail, where the default would have chosen
    // "pelvis1" or the like.
    EXPECT_EQ(m_Document.CreateNode("Bone", "pelvis", nullptr, CREATE_EXACT_NAME), nullptr);
    EXPECT_EQ(m_Document.MakeUniqueNodeName(NAMES_BONE, "left arm"), "left_arm");

    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "PELVIS"), bone);
    EXPECT_EQ(m_Document.FindNodeByQualifiedName("Bone:pelvis"), bone);
    EXPECT_EQ(m_Document.FindNodeByQualifiedName("b:pelvis"), bone);
    // These fail for a second colon, an unknown prefix, a missing prefix, a missing name, a space
    // in the name, and for having nothing at all.
    for (const char* name : {"Bone:pelvis:x", "Bane:pelvis", ":pelvis", "Bone:", "Bone:pel vis", ""})
        EXPECT_EQ(m_Document.FindNodeByQualifiedName(name), nullptr) << name;

    // Renaming refuses a name with a space, while MakeUniqueNodeName above mends it with an
    // underscore.
    EXPECT_FALSE(m_Document.RenameNode(bone, "left arm"));
    // Taken by "Pelvis1", as letter case doesn't count.
    EXPECT_FALSE(m_Document.SetNodeNameExact(bone, "pelvis1"));
    // A node isn't in its own way when just the letter case of its name changes.
    EXPECT_TRUE(m_Document.RenameNode(bone, "PELVIS"));
    EXPECT_TRUE(m_Document.RenameNode(bone, "hip"));
    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "pelvis"), nullptr);
    EXPECT_EQ(m_Document.GetPendingChanges()[bone] & MODELDOC_BONE_NAME, uint32_t(MODELDOC_BONE_NAME));
}

TEST_F(ModelDocument, KnowsWhereNodesMayStand) {
    CModelDocNode& root = *m_Document.GetRootNode();
    CModelDocNode* folder = m_Document.CreateNode("Folder", "f", Skeleton());
    CModelDocBone* bone = Bone("b", folder);
    CUtlString reason;
    EXPECT_TRUE(folder->CanAddChild(bone));
    // The folder itself is what counts here, even though it holds a bone that the root refuses as
    // a direct child.
    EXPECT_TRUE(root.CanAddChild(folder));
    EXPECT_FALSE(root.CanAddChild(bone, &reason));
    EXPECT_EQ(reason, "Parent node type is not a valid node type for this node");
    EXPECT_TRUE(m_Document.FindSingletonNode("ScratchArea")->CanAddChild(bone));
    CModelDocBone* child = Bone("c", bone);
    // A bone may stand below a bone, so the types fit and it is the loop, b below c below b, that
    // is refused.
    EXPECT_FALSE(child->CanAddChild(bone, &reason));
    EXPECT_EQ(reason, "Child cannot be an ancestor of its parent");

    CModelDocBone* other = Bone("d");
    CModelDocNode* nodes[] = {bone, other};
    // One bone is in the folder and the other directly in the list, so the nearest node above both
    // is the list.
    EXPECT_EQ(m_Document.FindCommonParent(nodes), Skeleton());
}

TEST_F(ModelDocument, OrdersChildren) {
    CModelDocBone* bones[] = {Bone("a"), Bone("b"), Bone("c"), Bone("d")};
    CModelDocNode& list = *Skeleton();
    // The reference is an index in the order before the move. Moving a (0) before d (3) gives "b c
    // a d", after d "b c d a". A move relative to itself changes nothing but still succeeds.
    const struct {
        int child, reference;
        bool before;
        const char* expected;
    } cases[] = {
        {0, 3, true, "b c a d "}, {0, 3, false, "b c d a "}, {1, 1, false, "a b c d "}, {3, 0, true, "d a b c "}};
    for (const auto& test : cases) {
        EXPECT_TRUE(list.ReorderChild(bones[test.child], test.reference, test.before));
        EXPECT_EQ(ChildNames(list), test.expected);
        // Sending a, b, c and d to the end in turn restores the order from any arrangement. From
        // "b c a d" it goes over "b c d a", "c d a b" and "d a b c" to "a b c d".
        for (CModelDocBone* bone : bones) list.ReorderChild(bone, 3, false);
        EXPECT_EQ(ChildNames(list), "a b c d ");
    }
    // The index counts the children with the moved one still in its old place: 2 is the gap before
    // c, so a ends up between b and c.
    EXPECT_TRUE(list.InsertChild(bones[0], 2)) << "it is there already, so it moves";
    EXPECT_EQ(ChildNames(list), "b a c d ");
    EXPECT_TRUE(bones[1]->AddChild(bones[0]));
    EXPECT_FALSE(bones[0]->AddChild(bones[1])) << "below itself";
    CModelDoc other;
    // A node can't move to another document by being added there; PasteNodes makes copies for
    // that.
    EXPECT_FALSE(other.FindSingletonNode("Skeleton")->AddChild(bones[0]));
}

TEST_F(ModelDocument, DeletesNodesButNoLists) {
    CModelDocNode* folder = m_Document.CreateNode("Folder", "f");
    CModelDocNode* list = m_Document.FindSingletonNode("AttachmentList");
    // Puts a list where deleting the folder would take it along, which must not happen to a
    // singleton.
    folder->AddChild(list);
    CModelDocBone* bone = Bone("b");
    const CModelDocAtomHandle handle = Bone("c", bone)->GetHandle();
    // The selection contains a node together with its own child, which is gone by the time its
    // turn comes if the parent goes first. The result is false because of Skeleton, yet the others
    // are deleted all the same.
    CModelDocNode* nodes[] = {bone, bone->GetChild(0), Skeleton(), folder};
    EXPECT_FALSE(m_Document.DeleteNodes(nodes)) << "the list stays";
    EXPECT_EQ(Skeleton()->GetChildCount(), 0);
    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "c"), nullptr);
    EXPECT_EQ(list->GetParent(), m_Document.GetRootNode()) << "moved out of the folder";
    EXPECT_TRUE(handle.Resolve()) << "undo keeps it";
    // Clearing drops the undo history too, and with it the last hold on the deleted bone, so the
    // handle finds nothing.
    m_Document.Clear();
    EXPECT_FALSE(handle.Resolve());
}

// --- Undo -----------------------------------------------------------------------------------------------

TEST_F(ModelDocument, TakesEveryChangeBack) {
    CModelDocBone *a = Bone("a"), *b = Bone("b"), *c = Bone("c", b);
    m_Document.CreateNode("SelectionSet", "kept");
    auto* set = dynamic_cast<CModelDocSelectionSet*>(m_Document.GetSelectionSetList()->GetChild(0));
    CModelDocNode* members[] = {c, a};
    set->SetNodes(members, SELECTION_SET_REPLACE);

    // Every step starts from the same tree, a and b below the list and c below b, with c and a in
    // the selection set, because the loop takes the previous step back before going on. Deleting b
    // therefore also has to restore c and its place in the set.
    const std::function<void()> steps[] = {
        [&] {
            a->SetOrigin({1, 2, 3});
        },
        [&] { a->SetNote("left"), a->SetDisabled(true), a->AddDynamicAttribute("weight", TOOLATTR_INT); },
        [&] { Bone("new", c), Bone("newer", a); },
        [&] { m_Document.DeleteNode(b); },
        [&] { m_Document.DeleteNode(a), Bone("a"); },
        [&] { c->AddChild(a); },
        [&] { Skeleton()->ReorderChild(a, 1, false); },
        // Both names are taken until the other node has its own again.
        [&] { m_Document.RenameNode(a, "x"), m_Document.RenameNode(b, "a"), m_Document.RenameNode(a, "b"); },
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        const std::string before = SaveModelText(m_Document);
        m_Document.BeginUndoGroup("Step %d", int(&step - steps));
        step();
        const std::string after = SaveModelText(m_Document);
        // A step without effect would make the comparisons below pass for nothing.
        EXPECT_NE(before, after);
        // The second round shows that undoing and redoing leave the recorded step intact.
        for (int times = 0; times < 2; ++times) {
            EXPECT_TRUE(m_Document.Undo());
            EXPECT_EQ(SaveModelText(m_Document), before);
            EXPECT_TRUE(m_Document.Redo());
            EXPECT_EQ(SaveModelText(m_Document), after);
        }
        // The step was redone last, so nothing is left to redo. The Undo after it restores the
        // tree for the next step.
        EXPECT_FALSE(m_Document.Redo());
        EXPECT_TRUE(m_Document.Undo());
    }
}

// Whatever users do, in whatever order.
TEST_F(ModelDocument, TakesLongHistoriesBack) {
    // The seed is fixed and the standard defines the generator's sequence, so a failure can be
    // repeated.
    std::mt19937 random(7);
    // Gives 0 up to count - 1; a count of 0 would divide by zero.
    const auto pick = [&](int count) { return int(random() % uint32_t(count)); };
    const auto pickBone = [&]() -> CModelDocBone* {
        CUtlVector<CModelDocNode*> bones;
        m_Document.FindNodesOfClass("Bone", &bones);
        // Earlier changes may have deleted the last bone, so one is made when needed and the
        // changes have something to work on.
        return bones.empty() ? Bone("b") : static_cast<CModelDocBone*>(bones[pick(bones.Count())]);
    };
    auto* set = m_Document.Create<CModelDocSelectionSet>("set");
    std::vector<std::string> texts;
    for (int step = 0; step < 90; ++step) {
        // Holds the text before each step. With the one added after the loop there are 91:
        // texts[0] is the start and texts[90] the end.
        texts.push_back(SaveModelText(m_Document));
        m_Document.BeginUndoGroup("Step %d", step);
        // Runs one to six changes in one group, as pick(6) gives 0 to 5 and 0 still counts.
        for (int change = pick(6); change >= 0; --change) {
            CModelDocBone* bone = pickBone();
            // Two times in three the parent is a bone, which builds deep trees. It can be the
            // chosen bone itself or one below it; AddChild then refuses, which is as good a case
            // as any.
            CModelDocNode* parent = pick(3) ? static_cast<CModelDocNode*>(pickBone()) : Skeleton();
            CModelDocNodeSet copied;
            copied.Add(bone);
            switch (pick(8)) {
            case 0:
            case 1: Bone(pick(2) ? "b" : "", parent); break;
            case 2: m_Document.DeleteNode(bone); break;
            case 3: parent->AddChild(bone); break;
            // Five names for many bones make clashes frequent, so refused renames are part of the
            // history as well.
            case 4: m_Document.RenameNode(bone, ("n" + std::to_string(pick(5))).c_str()); break;
            case 5: bone->SetOrigin({float(step), float(change), 0}); break;
            case 6: set->SetNodes(std::vector<CModelDocNode*>{bone}, SELECTION_SET_TOGGLE); break;
            case 7:
                // Pasting copies a bone with everything below it, so without a limit the tree
                // could grow by a multiple with each paste.
                if (m_Document.GetNodeCount() < 200) m_Document.PasteNodes(copied, parent);
                break;
            }
        }
    }
    texts.push_back(SaveModelText(m_Document));
    for (int round = 0; round < 2; ++round) {
        // Undoing step 89 leads to the text taken before it, texts[89], and so on down to
        // texts[0]. Redoing the first step then leads to texts[1], hence the other bounds below.
        for (int step = 89; step >= 0; --step) {
            // Stops at the first difference, since the texts after it would differ for the same
            // reason.
            ASSERT_TRUE(m_Document.Undo());
            ASSERT_EQ(SaveModelText(m_Document), texts[step]) << "undo " << step;
        }
        for (int step = 1; step <= 90; ++step) {
            ASSERT_TRUE(m_Document.Redo());
            ASSERT_EQ(SaveModelText(m_Document), texts[step]) << "redo " << step;
        }
    }
}

TEST_F(ModelDocument, WithoutUndoFreesWhatIsDeleted) {
    // With no history to keep deleted nodes, a deletion frees the bone at once and its handle
    // stops resolving.
    CModelDoc document(MODELDOC_NO_UNDO);
    const CModelDocAtomHandle handle = document.CreateNode("Bone", "b")->GetHandle();
    EXPECT_EQ(document.GetUndoHistory(), nullptr);
    EXPECT_TRUE(document.DeleteNode(document.FindNodeByName(NAMES_BONE, "b")));
    EXPECT_FALSE(handle.Resolve());
    EXPECT_FALSE(document.Undo());
}

// --- Events ---------------------------------------------------------------------------------------------

TEST_F(ModelDocument, TellsItsListeners) {
    // The listeners are plain functions that can't capture anything, so the log has to be static.
    // Each check empties it for the next.
    static std::string log;
    CToolEventDispatcher host;
    CToolEventDispatcher& own = m_Document.GetEventDispatcher();
    own.AddListener(ModelDocEvent_NodeAddedToDocument_t::kID, {nullptr, [](void*, const void*) { log += "added "; }});
    own.AddListener(ModelDocEvent_NodeRenamed_t::kID,
                    {nullptr, [](void*, const void* event) {
                         const auto& renamed = *static_cast<const ModelDocEvent_NodeRenamed_t*>(event);
                         log += std::string(renamed.oldName) + "->" + renamed.newName + " ";
                     }});
    own.AddListener(ModelDocEvent_DocumentModifiedFlagChanged_t::kID,
                    {nullptr, [](void*, const void*) { log += "modified "; }});
    host.AddListener(ModelDocEvent_NodeRemovedFromDocument_t::kID,
                     {nullptr, [](void*, const void*) { log += "removed "; }});
    // Listeners on the document's own dispatcher stay silent as well until SetEventParent connects
    // a host.
    Bone("silent");
    EXPECT_EQ(std::exchange(log, ""), "") << "nobody asked yet";
    // The flag's event comes when the flag changes. The first bone has set it already, so without
    // clearing it "modified" would be missing from the log.
    m_Document.ClearModified();
    m_Document.SetEventParent(&host);
    CModelDocBone* bone = Bone("b");
    m_Document.RenameNode(bone, "c");
    m_Document.DeleteNode(bone);
    // The removal was heard by the host, which shows that events travel upward from the document.
    // Renaming and deleting find the flag set and send no second "modified".
    EXPECT_EQ(std::exchange(log, ""), "added modified b->c removed ");
    // Loading exchanges the nodes without sending any of the events that the log listens for.
    EXPECT_TRUE(m_Document.LoadFromText(ModelText("{ _class = \"Bone\" }")));
    EXPECT_EQ(log, "");
}

TEST_F(ModelDocument, ForgetsNewNodesThatAListenerDeletes) {
    // Runs with and without undo, because a deleted node is freed at once in one case and kept in
    // the history in the other.
    for (uint32_t flags : {uint32_t(MODELDOC_NO_UNDO), 0u}) {
        CModelDoc document(flags);
        document.BeginUndoGroup("Create");
        const std::string before = SaveModelText(document);
        CToolEventDispatcher host;
        host.AddListener(ModelDocEvent_NodesChildListChanged_t::kID,
                         {&document, [](void* owner, const void* data) {
                              const auto& event = *static_cast<const ModelDocEvent_NodesChildListChanged_t*>(data);
                              // The deletion changes the child list as well and calls this
                              // listener again. By then the count is 0, which ends the recursion.
                              if (event.nodes[0]->GetChildCount() == 1)
                                  static_cast<CModelDoc*>(owner)->DeleteNode(event.nodes[0]->GetChild(0));
                          }});
        document.SetEventParent(&host);
        // The bone is gone before CreateNode returns, so the caller must get null and not a
        // pointer to the deleted node.
        EXPECT_EQ(document.CreateNode("Bone", "a"), nullptr);
        CModelDocNodeSet nodes, created;
        // This bone is in the fixture's document and serves as the source; the copy goes to the
        // local one.
        nodes.Add(Bone("b"));
        document.PasteNodes(nodes, nullptr, 0, nullptr, &created);
        EXPECT_TRUE(created.IsEmpty());
        EXPECT_EQ(SaveModelText(document), before);
        document.Undo();
        EXPECT_EQ(SaveModelText(document), before);
    }
}

TEST_F(ModelDocument, AsksTheEditorForHelpers) {
    struct Helper : IModelDocHelper {
        explicit Helper(std::string& log) : log(log) {}
        ~Helper() override { log += "gone "; }
        void OnNameChanged(const char* name) override { log += std::string(name) + " "; }
        bool GetBounds(AABB_t* bounds) override { return bounds->AddPoint({1, 2, 3}), true; }
        // Refers to the factory's log, so a helper has to be gone before the factory is. Deleting
        // the bone at the end of the test sees to that.
        std::string& log;
    };
    struct : IModelDocHelperFactory {
        std::unique_ptr<IModelDocHelper> CreateHelper(CModelDocAtom* atom, const char* kind,
                                                      const KeyValues3& parameters) override {
            log += std::string(kind) + " for " + atom->GetName() + " ";
            // Answers with a helper only if the parameter is set, so getting bounds from the bone
            // also shows that its parameters arrive here.
            return parameters.GetMemberBool("is_bone_node") ? std::make_unique<Helper>(log) : nullptr;
        }
        std::string log;
    } factory;
    m_Document.SetHelperFactory(&factory);
    CModelDocBone* bone = Bone("b");
    AABB_t bounds;
    EXPECT_TRUE(bone->GetBounds(&bounds));
    EXPECT_EQ(bounds.m_vMaxBounds, Vector(1, 2, 3));
    // The list has no helper to ask, and the log at the end shows that none was requested for it.
    EXPECT_FALSE(Skeleton()->GetBounds(&bounds));
    m_Document.RenameNode(bone, "c");
    m_Document.DeleteNode(bone);
    // One creation although bounds and name both need the helper, then the new name, then its end
    // with the deletion, even though undo still keeps the bone.
    EXPECT_EQ(factory.log, "bone for b c gone ");
}

// --- Copies ---------------------------------------------------------------------------------------------

TEST_F(ModelDocument, PastesNodesWhereTheyBelong) {
    CModelDoc source;
    CModelDocNode* hip = source.CreateNode("Bone", "hip");
    CModelDocNode* knee = source.CreateNode("Bone", "knee", hip);
    source.CreateNode("Bone", "foot", knee);

    CModelDocNodeSet nodes, created;
    nodes.Add(knee), nodes.Add(knee->GetChild(0)); // the second comes with the first
    // The target has no "hip" yet, so the knee goes to the list for bones. Once there is one, the
    // same call puts the copy below it, as the source has it.
    EXPECT_TRUE(m_Document.PasteNodes(nodes, nullptr, 0, nullptr, &created));
    ASSERT_EQ(created.Count(), 1);
    EXPECT_EQ(created[0]->GetParent(), Skeleton());
    EXPECT_EQ(ChildNames(*created[0]), "foot ");
    CModelDocBone* here = Bone("hip");
    EXPECT_TRUE(m_Document.PasteNodes(nodes));
    EXPECT_EQ(ChildNames(*here), "knee1 ") << "below the bone of the same name";

    CUtlString error;
    // The name "knee" is taken by the first paste, and with exact names that is an error instead
    // of a reason for a number.
    EXPECT_FALSE(m_Document.PasteNodes(nodes, nullptr, CREATE_EXACT_NAME, &error));
    EXPECT_EQ(error, "Failed to copy node 'knee'\n");

    nodes.RemoveAll();
    nodes.Add(source.FindSingletonNode("Skeleton"));
    // There can't be a second Skeleton, so its children are copied into the existing one, where
    // "hip" is taken and becomes "hip1".
    EXPECT_TRUE(m_Document.PasteNodes(nodes));
    EXPECT_EQ(ChildNames(*Skeleton()), "knee hip hip1 ") << "lists are merged";

    nodes.RemoveAll();
    nodes.Add(here);
    // The copy shows the bone as it was before the paste. If it included what is being added, it
    // would have no end.
    EXPECT_TRUE(m_Document.PasteNodes(nodes, here));
    EXPECT_EQ(ChildNames(*here), "knee1 hip2 ") << "into itself, once";
}

// References inside a pasted group have to follow the copies to their new names: the copied mesh
// "lid1" hangs on "hinge1", and the copied body group and LOD group list "lid1".
TEST_F(ModelDocument, WhatIsPastedTogetherBelongsTogether) {
    const std::string text = R"(
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hinge" } ] },
        { _class = "RenderMeshList" children = [ {
            _class = "RenderPrimitiveBox" name = "lid" parent_bone = "hinge" } ] },
        { _class = "BodyGroupList" children = [ { _class = "BodyGroup" name = "chest" children = [
            { _class = "BodyGroupChoice" name = "closed" meshes = [ "lid" ] } ] } ] },
        { _class = "LODGroupList" children = [ { _class = "LODGroup" meshes = [ "lid" ] } ] })";
    ASSERT_TRUE(m_Document.LoadFromText(ModelText(text)));
    CModelDocNodeSet lists, mesh;
    // The skeleton stands last although a mesh refers to its bone, so names can't be settled while
    // the first lists are copied; the new bone's name isn't known by then.
    for (const char* name : {"RenderMeshList", "BodyGroupList", "LODGroupList", "Skeleton"})
        lists.Add(m_Document.FindSingletonNode(name));
    ASSERT_TRUE(m_Document.PasteNodes(lists));
    // Child 0 is the loaded node and child 1 its copy.
    const auto getSecond = [&](const char* list) { return m_Document.FindSingletonNode(list)->GetChild(1); };
    auto* lid = dynamic_cast<CModelDocRenderPrimitive*>(getSecond("RenderMeshList"));
    ASSERT_TRUE(lid);
    EXPECT_STREQ(lid->GetName(), "lid1");
    EXPECT_STREQ(lid->GetTargetName(), "hinge1");
    const auto getMesh = [](CModelDocNode* node) { return dynamic_cast<CModelDocMeshList*>(node)->m_Meshes[0]; };
    EXPECT_EQ(getMesh(getSecond("BodyGroupList")->GetChild(0)), "lid1");
    EXPECT_EQ(getMesh(getSecond("LODGroupList")), "lid1");

    mesh.Add(lid);
    ASSERT_TRUE(m_Document.PasteNodes(mesh));
    lid = dynamic_cast<CModelDocRenderPrimitive*>(m_Document.FindSingletonNode("RenderMeshList")->GetChild(2));
    EXPECT_STREQ(lid->GetTargetName(), "hinge1") << "which wasn't pasted";
}

TEST_F(ModelDocument, CopiesWholeDocuments) {
    Bone("hip");
    m_Document.CreateNode("SelectionSet", "set");
    auto* set = dynamic_cast<CModelDocSelectionSet*>(m_Document.GetSelectionSetList()->GetChild(0));
    CModelDocNode* members[] = {Bone("knee")};
    set->SetNodes(members, SELECTION_SET_REPLACE);
    EXPECT_EQ(SaveModelText(*m_Document.Clone(0)), SaveModelText(m_Document));

    CModelDoc copy;
    // Excluded classes are left out of the copy. The selection set still comes along, although the
    // bone it holds doesn't.
    const CModelDoc::ClassList excluded{"Bone"};
    copy.InitFrom(m_Document, &excluded);
    EXPECT_EQ(copy.FindSingletonNode("Skeleton")->GetChildCount(), 0);
    EXPECT_EQ(copy.GetSelectionSetList()->GetChildCount(), 1);
}

// --- Selection ------------------------------------------------------------------------------------------

TEST_F(ModelDocument, TakesNodesThatGoOutOfAllSelectionSets) {
    CModelDocNode* bone = Bone("a");
    // One set is in its usual list and one in the scratch area, so a search through the list alone
    // would miss the second.
    for (const char* list : {"SelectionSetList", "ScratchArea"}) {
        auto* set = m_Document.Create<CModelDocSelectionSet>("", m_Document.FindSingletonNode(list));
        set->SetNodes({&bone, 1}, SELECTION_SET_REPLACE);
    }
    m_Document.DeleteNode(bone);
    // Sets store their members as qualified names, so the text would still contain "Bone:a" if
    // either had kept the bone.
    EXPECT_EQ(SaveModelText(m_Document).find("Bone:a"), std::string::npos);
}

TEST_F(ModelDocument, EditsSelectionSetsByMode) {
    CModelDocBone *a = Bone("a"), *b = Bone("b"), *c = Bone("c");
    CModelDocSelectionSet& selection = *m_Document.GetPrimarySelectionSet();
    static std::string log;
    CToolEventDispatcher host;
    host.AddListener(ModelDocEvent_SelectionChanged_t::kID,
                     {nullptr, [](void*, const void* data) {
                          const auto& event = *static_cast<const ModelDocEvent_SelectionChanged_t*>(data);
                          // Added nodes are logged before removed ones, whatever order the nodes
                          // were given in, which explains "+c-a" for toggling a and c.
                          for (const auto& added : *event.added)
                              log += std::string("+") + added.ResolveWhole()->GetName();
                          for (const auto& gone : *event.removed)
                              log += std::string("-") + gone.ResolveWhole()->GetName();
                      }});
    m_Document.SetEventParent(&host);
    m_Document.ClearModified();
    using Nodes = std::vector<CModelDocNode*>;
    // Each case starts with the members that the one before it left. Adding b, a, a and null skips
    // the repeated node and the null. Toggling a and c takes a out and puts c in. Replacing with b
    // and c counts as a change and reports both as added, although they were members already. The
    // last case replaces because a isn't contained; where c alone was given, nothing happened.
    const struct {
        SelectionSetMode_t mode;
        Nodes nodes;
        bool changes;
        const char *members, *events;
    } cases[] = {
        {SELECTION_SET_REPLACE, {}, false, "", ""},
        {SELECTION_SET_ADD, {b, a, a, nullptr}, true, "b a ", "+b+a"},
        {SELECTION_SET_TOGGLE, {a, c}, true, "b c ", "+c-a"},
        {SELECTION_SET_REMOVE, {a}, false, "b c ", ""},
        {SELECTION_SET_REPLACE_UNLESS_CONTAINED, {c}, false, "b c ", ""},
        {SELECTION_SET_REPLACE, {b, c}, true, "b c ", "+b+c"},
        {SELECTION_SET_REPLACE_UNLESS_CONTAINED, {c, a}, true, "c a ", "+c+a-b"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        EXPECT_EQ(selection.SetNodes(test.nodes, test.mode), test.changes);
        CUtlVector<CModelDocNode*> members;
        selection.GetNodes(members);
        std::string names;
        for (const CModelDocNode* node : members) names += std::string(node->GetName()) + " ";
        EXPECT_EQ(names, test.members);
        EXPECT_EQ(std::exchange(log, ""), test.events);
    }
    EXPECT_TRUE(a->IsSelected());
    EXPECT_FALSE(m_Document.IsModified()) << "selecting changes nothing";

    // Until EndUpdate the events are held back, and then the removed members are reported
    // together. The deleted b wasn't selected any more, so it isn't among them.
    selection.BeginUpdate(true);
    selection.Clear();
    m_Document.DeleteNode(b);
    EXPECT_EQ(log, "");
    selection.EndUpdate();
    EXPECT_EQ(std::exchange(log, ""), "-c-a");
}

// --- Particular types -----------------------------------------------------------------------------------

TEST_F(ModelDocument, PlacesBonesBelowTheirParentBone) {
    CModelDocBone* top = Bone("top");
    CModelDocBone* middle = Bone("middle", m_Document.CreateNode("Folder", "f", top));
    CModelDocBone* last = Bone("last", middle);
    for (CModelDocBone* bone : {top, middle, last}) bone->SetOrigin({1, 0, 0});
    // The folder between the two bones is passed over.
    EXPECT_EQ(middle->GetParentBone(), top);
    EXPECT_EQ(last->GetWorldTransform().position, Vector(3, 0, 0));
    top->SetScale(2);
    // Scale acts on what is below the bone, not on its own origin: 1 + 2 * (1 + 1) = 5, where it
    // was 1 + 1 + 1 = 3 before.
    EXPECT_EQ(last->GetWorldTransform().position, Vector(5, 0, 0));
    EXPECT_EQ(top->GetWorldMatrix()[0][0], 2);
    EXPECT_EQ(top->GetWorldMatrix()[0][3], 1);
    top->Translate({0, 0, 5});
    // The same call that moves the top bone leaves the origin of a bone below another one as it
    // is.
    last->Translate({0, 0, 5});
    EXPECT_EQ(top->m_vOrigin, Vector(1, 0, 5));
    EXPECT_EQ(last->m_vOrigin, Vector(1, 0, 0));
    EXPECT_STREQ(top->GetReferenceName(REFERENCE_BONE), "top");
    // A kind of reference that the bone doesn't offer gives null, not an empty name.
    EXPECT_EQ(top->GetReferenceName(12), nullptr);
}

TEST_F(ModelDocument, ValidatesThePrimaryRootBone) {
    auto* markup = dynamic_cast<CModelDocBoneMarkupList*>(m_Document.FindSingletonNode("BoneMarkupList"));
    Bone("child", Bone("top"));
    // An error is reported for a bone that exists and has a parent bone. A name without a bone and
    // an empty name are let through.
    for (const auto& [name, errorCount] : {std::pair("top", 0), {"child", 1}, {"missing", 0}, {"", 0}}) {
        markup->m_PrimaryRootBone = name;
        CModelDocErrorList errors;
        // Both passes write to one list, so an error reported in each of them would be counted
        // twice and fail the test.
        for (int pass = 0; pass < 2; ++pass) markup->Validate(errors, pass);
        EXPECT_EQ(errors.m_Errors.Count(), errorCount) << name;
    }
    markup->m_eBoneCullType = BoneCull_t::LeafOnly;
    CUtlString text;
    EXPECT_TRUE(markup->GetDisplayText(&text, 0));
    EXPECT_EQ(text, "BoneMarkupList :: Leaf Only (0)");
}

TEST_F(ModelDocument, HoldsOthers) {
    auto* node = m_Document.Create<CModelDocChildDocument>("piece1");
    CModelDoc* child = node->GetOrCreateDocument();
    EXPECT_EQ(node->GetOrCreateDocument(), child);
    // The model's file name without its extension becomes a folder, and the node's name becomes
    // the file in it. A path with a character that isn't allowed, such as "@", gives an empty
    // text.
    EXPECT_EQ(node->BuildModelPath("models/props/crate.kmdl"), "models/props/crate/piece1.kmdl");
    EXPECT_EQ(node->BuildModelPath("models/pr@ps/crate.kmdl"), "");
    child->CreateNode("Bone", "b");
    auto* copy = m_Document.Create<CModelDocChildDocument>("piece2");
    // The copy has to bring along what the inner document holds, not just the node's own members.
    copy->CopyFrom(*node, 0);
    EXPECT_TRUE(copy->GetOrCreateDocument()->FindNodeByName(NAMES_BONE, "b"));
}

} // namespace
