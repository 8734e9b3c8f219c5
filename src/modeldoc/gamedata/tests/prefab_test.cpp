/*
 * Tests prefabs: nodes of a model document that show, as linked copies, what another model file
 * holds. The tests write small files into a workspace, point prefabs at them, change nodes through
 * the showing document or the file's own document, and compare the results as short strings. What
 * is changed below a prefab lands in the document of its file, which prefabs of the same file
 * share, so the checks also look at sibling copies and at the text that file would save. Undo and
 * redo run on the showing document and have to restore the files as well.
 */
#include "modeldoc/gamedata/prefab.h"

#include "modeldoc/bone.h"
#include "modeldoc/selectionset.h"
#include "modeldoc/tests/testcompile.h"

#include <random>

namespace {

// The bones below a node: "hip(knee)".
std::string Bones(const CModelDocNode& node) {
    // Siblings are parted by spaces and children stand in parentheses, so a hip with the children
    // foot and knee gives "hip(foot knee)". A node without children gives "".
    std::string text;
    for (const CModelDocNode* child : node.GetChildren()) {
        if (!text.empty()) text += ' ';
        // The first character of the name is tested, so a node with an empty name shows its type
        // instead: an unnamed prefab that shows a hand reads "Prefab(hand)".
        text += *child->GetName() ? child->GetName() : child->GetTypeName();
        if (child->GetChildCount()) text += "(" + Bones(*child) + ")";
    }
    return text;
}

// The bones in all selection sets of the file.
std::string GetSavedMembers(const CModelDoc& document) {
    std::string text = SaveModelText(document), sets;
    // From "Bone:hip" the loop skips the five characters of the prefix and stops before the
    // closing quote, which gives "hip ". Several sets run together without a mark between them. If
    // the text has no list of sets, the first find gives npos, the second one too, and the result
    // is empty.
    for (size_t at = text.find("SelectionSetList"); (at = text.find("Bone:", at)) != text.npos; ++at)
        sets += text.substr(at + 5, text.find('"', at) - at - 5) + ' ';
    return sets;
}

// Members are built in the order of their declaration and destroyed in reverse, so the workspace
// with its files is there before the document and outlives it.
class ModelPrefabs : public ModelDocTest {
protected:
    TestWorkspace m_Workspace{
        {"content/village/models/leg.kmdl", ModelText(R"({ _class = "Skeleton" children = [
            { _class = "Bone" name = "hip" children = [ { _class = "Bone" name = "knee" } ] } ] })")},
        {"content/village/models/arm.kmdl",
         ModelText(R"({ _class = "Skeleton" children = [ { _class = "Bone" name = "hand" } ] })")},
        {"content/village/models/loop.kmdl", ModelText(R"({ _class = "Bone" name = "own" },
            { _class = "Prefab" target_file = "models/loop.kmdl" })")}};
    CModelDoc m_Document;

    // Makes two undo steps, the node and then its file. One Undo afterwards leaves a prefab
    // without a file, a second one takes the prefab away.
    CModelDocPrefab& AddPrefab(const char* file) {
        m_Document.BeginUndoGroup("Add a prefab");
        auto& prefab = *m_Document.Create<CModelDocPrefab>("", m_Document.FindSingletonNode("PrefabList"));
        m_Document.BeginUndoGroup("Choose its file");
        prefab.Set(&CModelDocPrefab::m_TargetFile, file);
        return prefab;
    }
    // The index follows the order of loading: after prefabs for leg and arm, File(0) is leg and
    // File(1) is arm. The file must have been loaded, as m_pDocument can be null.
    const CModelDoc& File(int index) { return *m_Document.GetChildDocuments()->GetDocuments()[index]->m_pDocument; }
};

TEST_F(ModelPrefabs, ShowTheNodesOfTheirFile) {
    // Setting the path tidies it: the backslash becomes a slash and the space at the end goes. The
    // capitals stay, and leg.kmdl must be found in spite of them.
    CModelDocPrefab& prefab = AddPrefab("models\\LEG.kmdl ");
    EXPECT_EQ(prefab.m_TargetFile, "models/LEG.kmdl");
    // In the file the hip is inside a Skeleton, but no "Skeleton(...)" is expected here: the
    // prefab shows the contents of that node directly below itself.
    EXPECT_EQ(Bones(prefab), "hip(knee)");
    EXPECT_EQ(SaveModelText(m_Document).find("hip"), std::string::npos) << "they stay in their file";
    CUtlString text;
    prefab.GetDisplayText(&text, 0);
    EXPECT_EQ(text, "Prefab [LEG]");

    // A new target replaces the nodes shown before. A file that can't be found leaves none, not
    // those of the last file.
    prefab.Set(&CModelDocPrefab::m_TargetFile, "models/arm.kmdl");
    EXPECT_EQ(Bones(prefab), "hand");
    prefab.Set(&CModelDocPrefab::m_TargetFile, "models/missing.kmdl");
    EXPECT_EQ(Bones(prefab), "");

    // The clone is made while the prefab shows leg again. It must show the same bones, although
    // the saved text doesn't contain them.
    const std::unique_ptr<CModelDoc> copy = [&] {
        prefab.Set(&CModelDocPrefab::m_TargetFile, "models/leg.kmdl");
        return m_Document.Clone(MODELDOC_NO_UNDO);
    }();
    EXPECT_EQ(Bones(*copy->FindSingletonNode("PrefabList")->GetChild(0)), "hip(knee)");
}

TEST_F(ModelPrefabs, FollowEveryChangeOfTheirFile) {
    CModelDocPrefab &first = AddPrefab("models/leg.kmdl"), &second = AddPrefab("models/leg.kmdl");
    // Both prefabs share this document, so each edit of leg has to reach two copies. The edits go
    // straight to the file's document, not through m_Document, and need the cast because File
    // returns a const reference.
    CModelDoc& leg = const_cast<CModelDoc&>(File(0));
    CModelDocNode* knee = leg.FindNodeByName(NAMES_BONE, "knee");
    leg.CreateNode("Bone", "foot", knee);
    EXPECT_EQ(Bones(first), "hip(knee(foot))");
    EXPECT_EQ(Bones(second), "hip(knee(foot))");
    leg.MoveNode(leg.FindNodeByName(NAMES_BONE, "foot"), knee->GetParent());
    EXPECT_EQ(Bones(first), "hip(knee foot)");
    // Moves knee from index 0 to index 1, behind foot.
    knee->GetParent()->ReorderChild(knee, 1, false);
    EXPECT_EQ(Bones(first), "hip(foot knee)");
    leg.RenameNode(knee, "shin");
    m_Document.FlushPendingChanges();
    // Two bones are called shin now, one below each prefab. The lookup has to give the one of the
    // first prefab, at index 1 behind foot.
    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "shin"), first.GetChild(0)->GetChild(1))
        << "the first has the name";
    leg.RenameNode(knee, "knee");
    m_Document.FlushPendingChanges();
    // What is made below a prefab belongs to the file.
    m_Document.CreateNode("Bone", "toe", first.GetChild(0));
    // The toe was made through the first prefab. It appears in the second because it went into
    // leg.kmdl.
    EXPECT_EQ(Bones(second), "hip(foot knee toe)");
    leg.DeleteNode(knee);
    EXPECT_EQ(Bones(second), "hip(foot toe)");
    // Values go the same way as new nodes: the note is set on a linked copy, and saving the
    // document of leg.kmdl writes it to disk.
    second.GetChild(0)->SetNote("seen there");
    ASSERT_TRUE(leg.SaveToFile("c:/content/village/models/leg.kmdl"));
    EXPECT_NE(m_Workspace.Read("content/village/models/leg.kmdl").find("seen there"), std::string::npos);
}

TEST_F(ModelPrefabs, ComeBackWithUndo) {
    AddPrefab("models/leg.kmdl");
    // Loading leaves no undo steps of AddPrefab behind, so the loops below that undo everything
    // end at the loaded prefab, not at an empty list.
    ASSERT_TRUE(m_Document.LoadFromText(SaveModelText(m_Document)));
    auto& prefab = dynamic_cast<CModelDocPrefab&>(*m_Document.FindSingletonNode("PrefabList")->GetChild(0));
    m_Document.BeginUndoGroup("Another file");
    prefab.Set(&CModelDocPrefab::m_TargetFile, "models/arm.kmdl");
    // The second round undoes a redo, so the nodes must come back as linked copies that way too.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(m_Document.Undo());
        EXPECT_EQ(Bones(prefab), "hip(knee)");
        EXPECT_TRUE(prefab.GetChild(0)->IsLinked());
        EXPECT_TRUE(m_Document.Redo());
        EXPECT_EQ(Bones(prefab), "hand");
        EXPECT_TRUE(prefab.GetChild(0)->IsLinked());
    }
    m_Document.BeginUndoGroup("Delete");
    m_Document.DeleteNode(&prefab);
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(Bones(*m_Document.FindSingletonNode("PrefabList")), "Prefab(hand)");
    // Undo returns false once no step is left.
    while (m_Document.Undo()) {
    }
    EXPECT_EQ(Bones(*m_Document.FindSingletonNode("PrefabList")), "Prefab(hip(knee))");
    AddPrefab("models/leg.kmdl");
    while (m_Document.Undo()) {
    }
    EXPECT_EQ(Bones(*m_Document.FindSingletonNode("PrefabList")), "Prefab(hip(knee))");
}

// They aren't nodes of the document that shows them.
TEST_F(ModelPrefabs, KeepToThemselvesWhichNodesUndoBringsBack) {
    // The listener is a function without captures, so the log has to be static. It would then keep
    // the text of an earlier run in the same process, hence the clear.
    static std::string log;
    log.clear();
    AddPrefab("models/leg.kmdl");
    CToolEventDispatcher host;
    // Added after the prefab was made, so the nodes that AddPrefab brings don't get into the log.
    host.AddListener(ModelDocEvent_NodeAddedToDocument_t::kID,
                     {nullptr, [](void*, const void* event) {
                          const auto& added = *static_cast<const ModelDocEvent_NodeAddedToDocument_t*>(event);
                          log += added.node->IsLinked() ? "link " : "source ";
                      }});
    m_Document.SetEventParent(&host);
    m_Document.BeginUndoGroup("Delete");
    m_Document.DeleteNode(m_Document.FindNodeByName(NAMES_BONE, "knee"));
    EXPECT_TRUE(m_Document.Undo());
    // One event is expected, for the shown knee. An entry "source " for the knee in leg.kmdl would
    // fail the test.
    EXPECT_EQ(log, "link ");
    // The dispatcher is a local and dies before m_Document, so the document has to let go of it
    // here.
    m_Document.SetEventParent(nullptr);
}

TEST_F(ModelPrefabs, TakeTheValuesOfAnother) {
    CModelDocPrefab &first = AddPrefab("models/leg.kmdl"), &second = AddPrefab("models/arm.kmdl");
    // The texts before any change, for the comparison after the undo. leg keeps index 0 even while
    // no prefab shows it.
    const std::string leg = SaveModelText(File(0)), arm = SaveModelText(File(1));
    m_Document.BeginUndoGroup("Take values");
    // The target file is among the values, so first turns from leg to arm and shows its nodes.
    first.CopyValuesFrom(second);
    EXPECT_EQ(Bones(first), "hand");
    m_Document.BeginUndoGroup("Make a bone");
    // The thumb goes into arm.kmdl, the file that first shows by now, and leg.kmdl must stay as it
    // was.
    ASSERT_TRUE(m_Document.CreateNode("Bone", "thumb", &first));
    EXPECT_EQ(Bones(second), "hand thumb");
    EXPECT_EQ(SaveModelText(File(0)), leg);
    EXPECT_NE(SaveModelText(File(1)).find("thumb"), std::string::npos);
    // Takes back the thumb while first still shows arm.kmdl. The next undo takes back the values.
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(Bones(first), "hip(knee)");
    EXPECT_EQ(SaveModelText(File(0)), leg);
    EXPECT_EQ(SaveModelText(File(1)), arm);
}

// The bones below it with their values, and whether another one has their name.
std::string DescribeBones(const CModelDocNode& node) {
    // A bone hip at x = 1 with the note "seen", not shadowed and without children, gives "hip 1
    // seen0()". Other nodes add just their parentheses, so the nesting remains visible.
    std::string text;
    for (const CModelDocNode* child : node.GetChildren()) {
        if (const auto* bone = dynamic_cast<const CModelDocBone*>(child))
            text += CUtlString::CreateFormatted(
                "%s %g %s%d", bone->GetName(), bone->m_vOrigin.x, bone->GetNote(), bone->IsNameShadowed());
        text += "(" + DescribeBones(*child) + ")";
    }
    return text;
}

// What is shown, and what all files would say.
std::string Describe(CModelDoc& document) {
    // Pending changes are worked in first, so that the texts compared later describe settled
    // states.
    document.FlushPendingChanges();
    std::string text = DescribeBones(*document.GetRootNode()) + SaveModelText(document);
    CUtlVector<CModelDocNode*> members;
    for (const auto* set : document.GetRootNode()->GetChildrenOfType<CModelDocSelectionSet>(ModelDocDepth::All)) {
        if (set->IsPrimarySelectionSet()) continue;
        set->GetNodes(members);
        for (const CModelDocNode* node : members) text += std::string(node->GetName()) + ' ';
        text += '\n';
    }
    // With the files' own texts included, an undo that restored the shown nodes but not their file
    // would be noticed. A file that couldn't be loaded has no document.
    for (const auto& file : document.GetChildDocuments()->GetDocuments())
        if (file->m_pDocument) text += SaveModelText(*file->m_pDocument);
    return text;
}

// Users change nodes where they see them. All files say so, whatever else happens in the same step.
TEST_F(ModelPrefabs, KeepWhatIsDoneInThem) {
    // The leg file shows arm inside, and its set names hand, a bone that comes from there. The
    // document below shows arm three times: once in its Skeleton and once in each of the two legs.
    const std::string files[] = {"content/village/models/leg.kmdl", "content/village/models/arm.kmdl"};
    const std::string texts[] = {ModelText(R"({ _class = "Skeleton" children = [
            { _class = "Bone" name = "hip" children = [ { _class = "Bone" name = "knee" } ] },
            { _class = "Prefab" target_file = "models/arm.kmdl" } ] },
            { _class = "SelectionSetList" children = [
                { _class = "SelectionSet" name = "set" nodes = [ "Bone:hip", "Bone:hand" ] } ] })"),
                                 m_Workspace.Read(files[1])};
    for (unsigned seed = 0; seed < 40; ++seed) {
        SCOPED_TRACE(seed);
        // Each round saves its changed files near the end, so the next one has to put the first
        // texts back.
        for (int i = 0; i < 2; ++i) m_Workspace.Write(files[i], texts[i]);
        ASSERT_TRUE(
            m_Document.LoadFromText(ModelText(R"({ _class = "Skeleton" children = [ { _class = "Bone" name = "own" },
            { _class = "Prefab" target_file = "models/arm.kmdl" } ] }, { _class = "PrefabList" children = [
            { _class = "Prefab" target_file = "models/leg.kmdl" }, { _class = "Prefab" target_file = "models/leg.kmdl" } ] })")));
        // The seed decides the whole sequence and is printed with a failure, so a failing round
        // can be repeated.
        std::mt19937 random(seed);
        // When no node of the type is left, this makes a bone, whatever type was asked for.
        // Callers that want something else have to check what they get.
        const auto pick = [&](const char* type) -> CModelDocNode* {
            CUtlVector<CModelDocNode*> nodes;
            m_Document.FindNodesOfClass(type, &nodes);
            return nodes.empty() ? m_Document.CreateNode("Bone", "new") : nodes[int(random() % nodes.size())];
        };
        // states[n] describes the document after n steps, with the start in states[0], so ten
        // steps give eleven entries.
        std::vector<std::string> states{Describe(m_Document)};
        for (int step = 0; step < 10; ++step) {
            m_Document.BeginUndoGroup("Step %d", step);
            // The three changes share one undo group, so a single Undo has to take back all of
            // them, also when one deletes what another has just changed.
            for (int change = 0; change < 3; ++change) {
                // Picked anew for each change, as the change before may have deleted the last one.
                // The cast holds because pick gives a bone here in either case.
                auto* bone = static_cast<CModelDocBone*>(pick("Bone"));
                CModelDocNodeSet copied;
                copied.Add(bone);
                switch (random() % 9) {
                case 0: bone->SetOrigin({float(step), 0, 0}); break;
                case 1: bone->SetNote("seen"); break;
                // With two names for all renames, bones often want a name that is taken.
                case 2: m_Document.RenameNode(bone, step % 2 ? "a" : "b"); break;
                // Steps 0, 4 and 8 delete a prefab with all it shows, the others a bone.
                case 3: m_Document.DeleteNode(pick(step % 4 ? "Bone" : "Prefab")); break;
                // Both picks may be the same bone, and a move may be refused. The result isn't
                // checked, since the states are compared either way.
                case 4: m_Document.MoveNode(bone, pick("Bone")); break;
                case 5: m_Document.CreateNode("Bone", "a", bone); break;
                case 6: m_Document.PasteNodes(copied, pick("Bone")); break;
                case 7: static_cast<CModelDocBone*>(pick("Bone"))->SetDisabled(true); break;
                case 8:
                    // Without any set left, pick has made a bone, and the cast gives null.
                    if (auto* set = dynamic_cast<CModelDocSelectionSet*>(pick("SelectionSet")))
                        set->SetNodes({{bone}}, SELECTION_SET_TOGGLE);
                    break;
                }
            }
            states.push_back(Describe(m_Document));
        }
        // Must come before the load below: the document's text has the targets of the prefabs,
        // while their nodes are read from these files.
        for (const auto& file : m_Document.GetChildDocuments()->GetDocuments())
            ASSERT_TRUE(!file->m_pDocument || file->m_pDocument->SaveToFile(file->m_Path.c_str()));
        CModelDoc loaded;
        ASSERT_TRUE(loaded.LoadFromText(SaveModelText(m_Document)));
        for (const char* list : {"Skeleton", "PrefabList"})
            EXPECT_EQ(DescribeBones(*loaded.FindSingletonNode(list)),
                      DescribeBones(*m_Document.FindSingletonNode(list)));
        // Undoing step 9 leads to states[9], and the last undo to states[0], the text from before
        // the first step.
        for (int step = 9; step >= 0; --step) {
            ASSERT_TRUE(m_Document.Undo());
            ASSERT_EQ(Describe(m_Document), states[step]) << "undo " << step;
        }
        for (int step = 1; step <= 10; ++step) {
            ASSERT_TRUE(m_Document.Redo());
            ASSERT_EQ(Describe(m_Document), states[step]) << "redo " << step;
        }
    }
}

TEST_F(ModelPrefabs, GiveNodesWithAllBelowThem) {
    const CModelDocPrefab& prefab = AddPrefab("models/leg.kmdl");
    CModelDocNode* skeleton = m_Document.FindSingletonNode("Skeleton");
    CModelDocNode* own = m_Document.CreateNode("Bone", "own");
    CModelDocNodeSet copied;
    // Only hip is added, knee comes along as its child.
    copied.Add(prefab.GetChild(0));
    CModelDoc other;
    ASSERT_TRUE(other.PasteNodes(copied));
    EXPECT_EQ(Bones(*other.FindSingletonNode("Skeleton")), "hip(knee)");
    m_Document.BeginUndoGroup("Paste");
    ASSERT_TRUE(m_Document.PasteNodes(copied, own));
    // The prefab's copies already use hip and knee in this document, so the pasted bones get
    // numbers. In the other document the names were free and stayed.
    EXPECT_EQ(Bones(*skeleton), "own(hip1(knee1))");
    EXPECT_TRUE(m_Document.Undo());

    m_Document.BeginUndoGroup("Move out");
    // Belongs to the same undo step as the move, so the knee that arrives below own must have the
    // new x of 1.
    static_cast<CModelDocBone*>(prefab.GetChild(0)->GetChild(0))->SetOrigin({1, 2, 3});
    ASSERT_TRUE(m_Document.MoveNode(prefab.GetChild(0), own));
    for (int i = 0; i < 2; ++i) {
        // Two texts in one: after the move "own(hip(knee))" and nothing from the prefab, after the
        // undo "own" and "hip(knee)".
        EXPECT_EQ(Bones(*skeleton) + Bones(prefab), "own(hip(knee))");
        EXPECT_EQ(static_cast<CModelDocBone*>(m_Document.FindNodeByName(NAMES_BONE, "knee"))->m_vOrigin.x, 1);
        EXPECT_TRUE(m_Document.Undo());
        EXPECT_EQ(Bones(*skeleton) + Bones(prefab), "ownhip(knee)");
        // Each round ends with the bones moved out, which is where the move back starts.
        EXPECT_TRUE(m_Document.Redo());
    }
    m_Document.BeginUndoGroup("Move back");
    ASSERT_TRUE(m_Document.MoveNode(own->GetChild(0), const_cast<CModelDocPrefab*>(&prefab)));
    EXPECT_EQ(Bones(*skeleton) + Bones(prefab), "ownhip(knee)");

    // The flag gives the bone the name hip although the prefab shows one too. Moving the prefab's
    // hip out is then refused, and both stay where they are.
    m_Document.CreateNode("Bone", "hip", own, CREATE_EXACT_NAME);
    EXPECT_EQ(m_Document.MoveNode(prefab.GetChild(0), own), nullptr) << "its name is taken";
    EXPECT_EQ(Bones(*skeleton) + Bones(prefab), "own(hip)hip(knee)");
}

TEST_F(ModelPrefabs, KeepNamesThatNobodyCouldType) {
    m_Workspace.Write(
        "content/village/models/odd.kmdl",
        ModelText(R"({ _class = "Bone" name = "hip" children = [ { _class = "Bone" name = "knee.L" } ] })"));
    CModelDocPrefab& prefab = AddPrefab("models/odd.kmdl");
    EXPECT_EQ(Bones(prefab), "hip(knee.L)");
    CModelDoc other;
    CModelDocNodeSet copied;
    copied.Add(prefab.GetChild(0));
    // The first paste finds both names free and keeps them. The second has to make new ones: hip
    // becomes hip1, and knee.L becomes knee_L, which is free and needs no number.
    for (int i = 0; i < 2; ++i) ASSERT_TRUE(other.PasteNodes(copied));
    EXPECT_EQ(Bones(*other.FindSingletonNode("Skeleton")), "hip(knee.L) hip1(knee_L)");

    CModelDocNode* knee = m_Document.FindNodeByName(NAMES_BONE, "knee.L");
    ASSERT_TRUE(knee);
    m_Document.BeginUndoGroup("Rename");
    EXPECT_TRUE(m_Document.RenameNode(knee, "knee"));
    m_Document.BeginUndoGroup("Move");
    ASSERT_TRUE(m_Document.MoveNode(knee, m_Document.FindSingletonNode("Skeleton")));
    // The two undos take back the move and the rename, and have to restore a name with a dot,
    // although newly made names don't get one.
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(Bones(prefab), "hip(knee.L)");
    // Uses the pointer from before the two undos, so it relies on undo restoring that same node.
    ASSERT_TRUE(m_Document.MoveNode(knee, m_Document.FindSingletonNode("Skeleton")));
    EXPECT_EQ(Bones(*m_Document.FindSingletonNode("Skeleton")), "knee.L");
    EXPECT_TRUE(m_Document.Undo());

    TestCompile compile;
    EXPECT_EQ(prefab.PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    EXPECT_EQ(Bones(*m_Document.GetRootNode()->FindChildByName("hip", false)), "knee.L");
}

TEST_F(ModelPrefabs, KeepSelectionSetsWhole) {
    m_Workspace.Write("content/village/models/set.kmdl", ModelText(R"({ _class = "Skeleton" children = [
        { _class = "Bone" name = "arm.L" children = [ { _class = "Bone" name = "hand" } ] } ] },
        { _class = "SelectionSetList" children = [
            { _class = "SelectionSet" name = "arms" nodes = [ "Bone:hand", "Bone:arm.L" ] } ] })"));
    const CModelDocPrefab& prefab = AddPrefab("models/set.kmdl");
    CModelDocNode* arm = prefab.FindChildByName("arm.L", false);
    auto* own = m_Document.Create<CModelDocSelectionSet>("own");
    // Two nodes from the prefab with one of the document between them. The saved set has the names
    // in this order, although the bones arm.L and hand aren't in the document's text.
    CModelDocNode* members[] = {arm, m_Document.CreateNode("Bone", "hip"), arm->GetChild(0)};
    own->SetNodes(members, SELECTION_SET_REPLACE);
    EXPECT_EQ(GetSavedMembers(m_Document), "arm.L hip hand ");

    // Where the prefab is shown, its set has the nodes that are shown.
    auto* shown = dynamic_cast<CModelDocSelectionSet*>(prefab.FindChildByName("arms", false));
    CUtlVector<CModelDocNode*> nodes;
    shown->GetNodes(nodes);
    // The set gives the copies below the prefab, in the order of the file.
    EXPECT_EQ(nodes, (CUtlVector<CModelDocNode*>{arm->GetChild(0), arm}));
    shown->SetNodes(std::vector<CModelDocNode*>{arm}, SELECTION_SET_REMOVE);
    // The comma operator runs the flush first and then passes on the document of set.kmdl, where
    // the removal has to arrive.
    EXPECT_EQ(GetSavedMembers((m_Document.FlushPendingChanges(), File(0))), "hand ");
    shown->SetNodes(std::vector<CModelDocNode*>{arm}, SELECTION_SET_ADD);

    // Out of the prefab: the set, and the bones that the document's own set names.
    m_Document.BeginUndoGroup("Move the set");
    // The move returns the set that stands in the document now. The code below works with that
    // one, not with shown.
    CModelDocNode* moved = m_Document.MoveNode(prefab.FindChildByName("arms", false), m_Document.GetSelectionSetList());
    ASSERT_TRUE(moved);
    // First the three members of own, then the two of the moved set.
    EXPECT_EQ(GetSavedMembers(m_Document), "arm.L hip hand hand arm.L ");
    m_Document.BeginUndoGroup("Move the bones");
    ASSERT_TRUE(m_Document.MoveNode(arm, m_Document.FindSingletonNode("Skeleton")));
    for (int i = 0; i < 2; ++i) {
        // Once the bones are moved, own is expected to list hip first, with arm.L and hand after
        // it, while the other set keeps its order. Undo has to restore the first order.
        EXPECT_EQ(GetSavedMembers(m_Document), "hip arm.L hand hand arm.L ");
        EXPECT_TRUE(m_Document.Undo());
        EXPECT_EQ(GetSavedMembers(m_Document), "arm.L hip hand hand arm.L ");
        EXPECT_TRUE(m_Document.Redo());
    }

    // By a clipboard that has only the set, before the bones are there, and without one that was removed.
    CModelDocNode* hand[] = {m_Document.FindNodeByName(NAMES_BONE, "hand")};
    // Leaves arm.L as the one member, so the last check would show a hand that came back.
    dynamic_cast<CModelDocSelectionSet&>(*moved).SetNodes(hand, SELECTION_SET_REMOVE);
    CModelDoc clipboard(MODELDOC_NO_UNDO), other;
    const auto paste = [](CModelDoc& document, CModelDocNode* node) {
        CModelDocNodeSet nodes;
        nodes.Add(node);
        EXPECT_TRUE(document.PasteNodes(nodes));
    };
    paste(clipboard, moved);
    paste(other, clipboard.GetSelectionSetList()->GetChild(0));
    // The set has no bone to refer to here, so nothing is saved, but it still knows the name: once
    // the skeleton is pasted, arm.L is a member again.
    EXPECT_EQ(GetSavedMembers(other), "");
    paste(other, m_Document.FindSingletonNode("Skeleton"));
    EXPECT_EQ(GetSavedMembers(other), "arm.L ");
}

// A prefab's document doesn't show the prefabs inside, and has only the names of what is there.
TEST_F(ModelPrefabs, KeepInSelectionSetsWhatPrefabsInsideHave) {
    m_Workspace.Write("content/village/models/body.kmdl", ModelText(R"({ _class = "Skeleton" children = [
        { _class = "Bone" name = "chest" }, { _class = "Bone" name = "neck" } ] },
        { _class = "PrefabList" children = [ { _class = "Prefab" target_file = "models/leg.kmdl" } ] },
        { _class = "SelectionSetList" children = [
            { _class = "SelectionSet" name = "set" nodes = [ "Bone:chest", "Bone:hip" ] } ] })"));
    ASSERT_TRUE(m_Document.LoadFromText(ModelText(
        R"({ _class = "PrefabList" children = [ { _class = "Prefab" target_file = "models/body.kmdl" } ] })")));
    const CModelDocNode& prefab = *m_Document.FindSingletonNode("PrefabList")->GetChild(0);
    // The document of body.kmdl. It has chest and neck as bones, but hip just as a name, since
    // that bone is in leg.kmdl.
    const CModelDoc& file = *prefab.GetLinkSourceDocument();
    auto* set = dynamic_cast<CModelDocSelectionSet*>(prefab.FindChildByName("set", false));
    ASSERT_TRUE(set);
    m_Document.BeginUndoGroup("Add to the set");
    CModelDocNode* neck[] = {m_Document.FindNodeByName(NAMES_BONE, "neck")};
    set->SetNodes(neck, SELECTION_SET_ADD);
    m_Document.FlushPendingChanges();
    // neck was added last, yet it is expected before hip, which is only a name in this file.
    EXPECT_EQ(GetSavedMembers(file), "chest neck hip ");
    m_Document.BeginUndoGroup("Delete");
    m_Document.DeleteNode(neck[0]);
    // Each round goes back over the delete and the addition and then forward over both, so it ends
    // as it began. The set has three members with neck and two without.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(GetSavedMembers(file), "chest hip ");
        EXPECT_TRUE(m_Document.Undo());
        EXPECT_EQ(GetSavedMembers(file), "chest neck hip ");
        EXPECT_EQ(set->GetMembers().Count(), 3);
        EXPECT_TRUE(m_Document.Undo());
        EXPECT_EQ(GetSavedMembers(file), "chest hip ");
        EXPECT_EQ(set->GetMembers().Count(), 2);
        EXPECT_TRUE(m_Document.Redo());
        EXPECT_EQ(GetSavedMembers(file), "chest neck hip ");
        EXPECT_TRUE(m_Document.Redo());
    }
    CModelDocNode* hip[] = {m_Document.FindNodeByName(NAMES_BONE, "hip")};
    m_Document.BeginUndoGroup("Rename what is inside");
    // The bone is in leg.kmdl, but the set in body.kmdl that names it has to follow.
    EXPECT_TRUE(m_Document.RenameNode(hip[0], "thigh"));
    m_Document.FlushPendingChanges();
    EXPECT_EQ(GetSavedMembers(file), "chest thigh ");
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(GetSavedMembers(file), "chest hip ");
    m_Document.BeginUndoGroup("Delete what is inside");
    m_Document.DeleteNode(hip[0]);
    CUtlVector<CModelDocNode*> nodes;
    set->GetNodes(nodes);
    EXPECT_EQ(nodes.Count(), 1);
    EXPECT_TRUE(m_Document.Undo());
    set->GetNodes(nodes);
    // These are chest and the restored hip. GetNodes replaces what the vector held, or there would
    // be three.
    EXPECT_EQ(nodes.Count(), 2);
    set->SetNodes(hip, SELECTION_SET_REMOVE);
    m_Document.FlushPendingChanges();
    EXPECT_EQ(GetSavedMembers(file), "chest ");
}

// Which copy a user changes makes no difference, nor what else happens in the same step.
TEST_F(ModelPrefabs, KeepInSelectionSetsWhatPrefabsInsideHaveTwice) {
    m_Workspace.Write("content/village/models/legs.kmdl", ModelText(R"({ _class = "PrefabList" children = [
        { _class = "Prefab" target_file = "models/leg.kmdl" }, { _class = "Prefab" target_file = "models/leg.kmdl" } ] },
        { _class = "SelectionSetList" children = [ { _class = "SelectionSet" name = "set" nodes = [ "Bone:hip" ] } ] })"));
    ASSERT_TRUE(
        m_Document.LoadFromText(ModelText(R"({ _class = "Bone" name = "hip" }, { _class = "PrefabList" children = [
        { _class = "Prefab" target_file = "models/legs.kmdl" }, { _class = "Prefab" target_file = "models/legs.kmdl" } ] })")));
    const CModelDocNode& list = *m_Document.FindSingletonNode("PrefabList");
    const CModelDoc& file = *list.GetChild(0)->GetLinkSourceDocument();
    // Leads from the legs prefab in the document through the leg prefab inside it to the hip shown
    // there.
    const auto getHip = [&](int prefab, int leg) { return list.GetChild(prefab)->GetChild(leg)->GetChild(0); };
    // Each shown set must give one node, the hip from its own copy of legs.kmdl. Child 2 is the
    // set, because it follows the two prefabs in the file.
    const auto expectMember = [&](int leg) {
        for (int prefab = 0; prefab < 2; ++prefab) {
            CUtlVector<CModelDocNode*> nodes;
            dynamic_cast<const CModelDocSelectionSet&>(*list.GetChild(prefab)->GetChild(2)).GetNodes(nodes);
            EXPECT_EQ(nodes, CUtlVector<CModelDocNode*>{getHip(prefab, leg)});
        }
    };
    // Five bones are called hip here, the document's own and four copies. A set has to take the
    // first one within its own copy.
    expectMember(0);
    m_Document.BeginUndoGroup("Rename");
    // Renamed through the second leg, while the set has the hip of the first. Both are the same
    // bone in leg.kmdl, so the set has to follow.
    ASSERT_TRUE(m_Document.RenameNode(getHip(0, 1), "thigh"));
    m_Document.FlushPendingChanges();
    EXPECT_EQ(GetSavedMembers(file), "thigh ");
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(GetSavedMembers(file), "hip ");

    m_Document.BeginUndoGroup("Choose the other one");
    // The two hips have the same name, so the name alone can't hold this choice. It is made in one
    // copy of legs.kmdl and has to show in the other as well.
    CModelDocNode* other[] = {getHip(0, 1)};
    dynamic_cast<CModelDocSelectionSet&>(*list.GetChild(0)->GetChild(2)).SetNodes(other, SELECTION_SET_REPLACE);
    m_Document.FlushPendingChanges();
    expectMember(1);

    auto& set = dynamic_cast<CModelDocSelectionSet&>(*list.GetChild(0)->GetChild(2));
    CModelDocNode* knee[] = {getHip(0, 0)->GetChild(0)};
    set.SetNodes(knee, SELECTION_SET_ADD);
    // The first prefab turns to another file before anything is flushed, and set goes with its
    // nodes, so it can't be used after this. The added knee must still arrive in legs.kmdl, which
    // the second prefab goes on showing.
    dynamic_cast<CModelDocPrefab&>(*list.GetChild(0)).Set(&CModelDocPrefab::m_TargetFile, "models/arm.kmdl");
    EXPECT_EQ(GetSavedMembers(file), "hip knee ");
}

TEST_F(ModelPrefabs, HaveSelectionSetsOfTheirOwnNodes) {
    m_Workspace.Write("content/village/models/foot.kmdl", ModelText(R"({ _class = "Bone" name = "toe" },
        { _class = "SelectionSet" name = "set" nodes = [ "Bone:toe" ] })"));
    m_Workspace.Write("content/village/models/feet.kmdl",
                      ModelText(R"({ _class = "Prefab" target_file = "models/foot.kmdl" },
        { _class = "Prefab" target_file = "models/foot.kmdl" })"));
    // Two toes with the same name are shown, and each set has to give the one beside it, not the
    // first that fits.
    for (const CModelDocNode* foot : AddPrefab("models/feet.kmdl").GetChildren()) {
        CUtlVector<CModelDocNode*> nodes;
        dynamic_cast<const CModelDocSelectionSet&>(*foot->FindChildByName("set", false)).GetNodes(nodes);
        EXPECT_EQ(nodes, CUtlVector<CModelDocNode*>{foot->FindChildByName("toe", false)});
    }
}

TEST_F(ModelPrefabs, KeepTheirPlaceInSelectionSetsWithoutTheirFile) {
    // The set has two names: knee, which leg.kmdl has, and gone, which none of the files has.
    const auto text = [](const char* file) {
        return ModelText(CUtlString::CreateFormatted(R"({ _class = "PrefabList" children = [
            { _class = "Prefab" target_file = "models/%s.kmdl" } ] }, { _class = "SelectionSetList" children = [
            { _class = "SelectionSet" name = "set" nodes = [ "Bone:knee", "Bone:gone" ] } ] })",
                                                     file));
    };
    // Looks for both names separately, so their order in the text doesn't matter.
    const auto members = [](const CModelDoc& document) {
        const std::string saved = SaveModelText(document);
        return std::string(saved.find("Bone:knee") != std::string::npos ? "knee " : "") +
               (saved.find("Bone:gone") != std::string::npos ? "gone" : "");
    };
    ASSERT_TRUE(m_Document.LoadFromText(text("leg")));
    EXPECT_EQ(members(m_Document), "knee ") << "nothing is missing but a name that nobody has";
    ASSERT_TRUE(m_Document.LoadFromText(text("missing")));
    // The missing file might hold both bones, so neither name may be dropped.
    EXPECT_EQ(members(m_Document), "knee gone");
    EXPECT_EQ(members(*m_Document.Clone(MODELDOC_NO_UNDO)), "knee gone");
    auto* prefab = dynamic_cast<CModelDocPrefab*>(m_Document.FindSingletonNode("PrefabList")->GetChild(0));
    prefab->Set(&CModelDocPrefab::m_TargetFile, "models/leg.kmdl");
    EXPECT_EQ(members(m_Document), "knee ") << "the file is there now";
    prefab->Set(&CModelDocPrefab::m_TargetFile, "models/missing.kmdl");
    m_Document.BeginUndoGroup("Clear");
    // Clears names without a node too, so neither may be saved afterwards.
    dynamic_cast<CModelDocSelectionSet&>(*m_Document.GetSelectionSetList()->GetChild(0)).Clear();
    EXPECT_EQ(members(m_Document), "");
    EXPECT_TRUE(m_Document.Undo());
    // gone is back, although the save with leg.kmdl left it out: the set keeps such a name even
    // while it isn't written.
    EXPECT_EQ(members(m_Document), "knee gone");

    // The quotes are part of the search text, so "PrefabList" stays and just the type of the node
    // in it changes.
    ASSERT_TRUE(m_Document.LoadFromText(ReplaceText(text("leg"), "\"Prefab\"", "\"Fin\"", true)));
    EXPECT_EQ(members(m_Document), "knee gone") << "other games may know what stands there";
}

TEST_F(ModelPrefabs, TakeNoNodesWithoutAFile) {
    CModelDocPrefab& prefab = AddPrefab("models/missing.kmdl");
    CModelDocNode* bone = m_Document.CreateNode("Bone", "own");
    CUtlString error;
    // The first of four ways into a prefab, before moving, adding a child and pasting. All are
    // refused, and this one also gives the reason.
    EXPECT_EQ(m_Document.CreateNode("Bone", "new", &prefab, 0, &error), nullptr);
    EXPECT_EQ(error, "The prefab has no file yet that could hold nodes");
    EXPECT_EQ(m_Document.MoveNode(bone, &prefab), nullptr);
    EXPECT_FALSE(prefab.AddChild(bone));
    CModelDocNodeSet copied;
    copied.Add(bone);
    EXPECT_FALSE(m_Document.PasteNodes(copied, &prefab));
    EXPECT_EQ(Bones(prefab), "");
    // The refused move must leave the bone where it was.
    EXPECT_EQ(Bones(*m_Document.FindSingletonNode("Skeleton")), "own");
}

// Each node there goes with its copies, and no undo keeps them.
TEST_F(ModelPrefabs, LoseNodesThatAreChosenInSeveralCopies) {
    m_Workspace.Write("content/village/models/legs.kmdl",
                      ModelText(R"({ _class = "Prefab" target_file = "models/leg.kmdl" },
        { _class = "Prefab" target_file = "models/leg.kmdl" } )"));
    CModelDoc document(MODELDOC_NO_UNDO);
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "PrefabList" children = [
        { _class = "Prefab" target_file = "models/legs.kmdl" }, { _class = "Prefab" target_file = "models/legs.kmdl" } ] })")));
    const CModelDocNode& list = *document.FindSingletonNode("PrefabList");
    // Both are copies of the second prefab in legs.kmdl. Deleting one takes the other away before
    // its turn comes, and the call still has to succeed.
    CModelDocNode* copies[] = {list.GetChild(0)->GetChild(1), list.GetChild(1)->GetChild(1)};
    EXPECT_TRUE(document.DeleteNodes(copies));
    EXPECT_EQ(Bones(list), "Prefab(Prefab(hip(knee))) Prefab(Prefab(hip(knee)))");

    // One may also go with a change in the prefab's file that isn't shown yet.
    auto& inside = dynamic_cast<CModelDocPrefab&>(*list.GetChild(0)->GetChild(0)->GetLinkSource());
    inside.Set(&CModelDocPrefab::m_TargetFile, "models/arm.kmdl");
    // Leads through the legs prefab, the leg prefab and hip to knee, in nodes that are about to
    // give way to those of arm.kmdl.
    EXPECT_TRUE(document.DeleteNode(list.GetChild(0)->GetChild(0)->GetChild(0)->GetChild(0)));
    EXPECT_EQ(Bones(list), "Prefab(Prefab(hand)) Prefab(Prefab(hand))");
}

TEST_F(ModelPrefabs, LoadAFileOnceHoweverItIsWritten) {
    ASSERT_TRUE(m_Document.LoadFromText(ModelText(R"({ _class = "PrefabList" children = [
        { _class = "Prefab" target_file = "models\\leg.kmdl" }, { _class = "Prefab" target_file = "/models/leg.kmdl " } ] })")));
    const CModelDocNode& list = *m_Document.FindSingletonNode("PrefabList");
    EXPECT_EQ(Bones(list), "Prefab(hip(knee)) Prefab(hip(knee))");
    // A backslash, a leading slash or a space at the end must not lead to a second document, or
    // changes below one prefab wouldn't reach the other.
    EXPECT_EQ(m_Document.GetChildDocuments()->GetDocuments().size(), 1u);
}

TEST_F(ModelPrefabs, ShowAFileOnceThatLeadsBackToItself) {
    // The inner prefab is shown without children, so it has no parentheses. If it showed its file
    // again, the nesting would never end.
    EXPECT_EQ(Bones(AddPrefab("models/loop.kmdl")), "own Prefab");
}

// Each of these shows the one before twice.
TEST_F(ModelPrefabs, EndWhenTheyDoubleWithoutEnd) {
    // Level 0 has one bone and every other level shows the one before it twice, so level n has 2^n
    // bones: 64 for level 6.
    for (int level = 0; level < 40; ++level) {
        const CUtlString inner =
            CUtlString::CreateFormatted(R"({ _class = "Prefab" target_file = "models/level%d.kmdl" }, )", level - 1);
        m_Workspace.Write(CUtlString::CreateFormatted("content/village/models/level%d.kmdl", level),
                          ModelText(level > 0 ? inner + inner : std::string(R"({ _class = "Bone" name = "leaf" })")));
    }
    AddPrefab("models/level6.kmdl");
    EXPECT_EQ(m_Document.GetRootNode()->GetChildrenOfType<CModelDocBone>(ModelDocDepth::All).Count(), 64);
    AddPrefab("models/level39.kmdl");
    // Shown in full, level 39 would have 2^39 bones, about 550 billion, so the loading has to stop
    // early.
    EXPECT_LT(m_Document.GetNodeCount(), 101'000);
    // Two undos for the two steps of AddPrefab. The first prefab must still have its 64 bones.
    m_Document.Undo();
    m_Document.Undo();
    EXPECT_EQ(m_Document.GetRootNode()->GetChildrenOfType<CModelDocBone>(ModelDocDepth::All).Count(), 64);
}

TEST_F(ModelPrefabs, BecomeOrdinaryNodesOfTheCompiledModel) {
    AddPrefab("models/leg.kmdl");
    CModelDocPrefab& second = AddPrefab("models/arm.kmdl");
    CModelDocNode* skeleton = m_Document.FindSingletonNode("Skeleton");
    // Takes the name hand exactly, although the arm prefab shows a bone with that name.
    m_Document.Create<CModelDocBone>("hand", skeleton, CREATE_EXACT_NAME)->SetOrigin({1, 0, 0});
    TestCompile compile;
    // Both pointers are taken before the first prefab is prepared, so what that does to the list
    // doesn't matter. The cast gives the entries one type, as the braced list needs.
    for (CModelDocNode* prefab : {m_Document.FindSingletonNode("PrefabList")->GetChild(0), (CModelDocNode*)&second})
        EXPECT_EQ(prefab->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    // hip and knee come from leg.kmdl, while arm.kmdl adds nothing, as its one bone is called
    // hand.
    EXPECT_EQ(Bones(*skeleton), "hand hip(knee)") << "the model has its own hand";
    EXPECT_FALSE(m_Document.FindNodeByName(NAMES_BONE, "knee")->IsLinked());
    // The files are listed in the order in which their prefabs were prepared.
    EXPECT_EQ(compile.out.m_Dependencies, (CUtlVector<CUtlString>{"models/leg.kmdl", "models/arm.kmdl"}));
    // The name is that of the last prefab's file, without folder and extension.
    EXPECT_EQ(compile.out.m_Name, "arm");
}

} // namespace
