/*
 * Checks nodes that mirror nodes of another document, and the registry that lets several
 * references share one loaded document. The fixture shows a bone "hip" with its child "knee" from
 * a source document below a folder of the main one. The tests then change either side and check
 * that values, names and undo stay in step. Changes wait until they are flushed, so tests that
 * look at the other side call FlushPendingChanges first.
 */
#include "modeldoc/bone.h"
#include "modeldoc/childdocuments.h"
#include "standin/testworkspace.h"
#include "testdocument.h"

#include <random>

namespace {

// A folder here shows a folder of another document, as a prefab does.
class ModelNodeLinks : public ModelDocTest {
protected:
    // The folder is linked to its counterpart before the bones are mirrored below it; the random
    // test checks for that link as well before it calls CreateLinkedTree. CreateLinkedTree takes
    // the children along, so "knee" appears below the link of "hip".
    void SetUp() override {
        m_pSourceBone = m_Source.CreateNode("Bone", "hip");
        m_Source.CreateNode("Bone", "knee", m_pSourceBone);
        m_pFolder = m_Document.CreateNode("Folder", "shown");
        ASSERT_TRUE(m_pFolder->LinkTo(m_Source.CreateNode("Folder", "shown")));
        m_Document.CreateLinkedTree(m_pSourceBone, m_pFolder);
        ASSERT_EQ(m_pFolder->GetChildCount(), 1);
        m_pLink = m_pFolder->GetChild(0);
    }
    CModelDoc m_Document;
    // Gets the address of m_Document, which must therefore stay declared above it: members are
    // constructed in this order and destroyed in reverse, so the main document outlives the
    // source.
    CModelDoc m_Source{MODELDOC_NO_UNDO, nullptr, &m_Document};
    CModelDocNode *m_pSourceBone, *m_pFolder, *m_pLink;
};

TEST_F(ModelNodeLinks, ShowNodesWithoutSavingThem) {
    EXPECT_EQ(m_pLink->GetLinkSource(), m_pSourceBone);
    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "knee"), m_pLink->GetChild(0));
    EXPECT_EQ(SaveModelText(m_Document).find("hip"), std::string::npos);
    EXPECT_FALSE(m_pLink->LinkTo(m_pSourceBone)) << "it is one already";
}

TEST_F(ModelNodeLinks, ChangeWithEachOther) {
    m_pSourceBone->SetNote("from there");
    m_Document.FlushPendingChanges();
    m_Source.FlushPendingChanges();
    EXPECT_STREQ(m_pLink->GetNote(), "from there");
    // Without a group of its own, the new origin could be undone together with earlier changes.
    m_Document.BeginUndoGroup("Here");
    static_cast<CModelDocBone*>(m_pLink)->SetOrigin({1, 2, 3});
    m_Document.FlushPendingChanges();
    EXPECT_EQ(static_cast<CModelDocBone*>(m_pSourceBone)->m_vOrigin, Vector(1, 2, 3));
    // The edit was made on the link, yet undoing it in the main document has to restore the source
    // bone, too.
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(static_cast<CModelDocBone*>(m_pSourceBone)->m_vOrigin, Vector(0, 0, 0));
}

// A link gives way to a node of the document's own: it keeps its name but is no longer found by
// it. Deleting the other node must give the name back to the link.
TEST_F(ModelNodeLinks, LeaveTheirNameToNodesOfTheDocument) {
    CModelDocNode* own = m_Document.CreateNode("Bone", "hip", nullptr, CREATE_EXACT_NAME);
    ASSERT_TRUE(own);
    EXPECT_TRUE(m_pLink->IsNameShadowed());
    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "hip"), own);
    m_Document.DeleteNode(own);
    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "hip"), m_pLink);
    EXPECT_FALSE(m_pLink->IsNameShadowed());
}

TEST_F(ModelNodeLinks, BecomeOrdinaryNodesWithoutTheirSource) {
    m_Document.CreateNode("Bone", "hip", nullptr, CREATE_EXACT_NAME);
    m_Source.DeleteNode(m_pSourceBone);
    m_Document.Clear(); // the histories, which kept the source
    EXPECT_EQ(m_Document.GetNodeCount(), 0);
}

// Whatever happens to either document, in whatever order, names lead to their nodes and children belong to the
// document.
TEST_F(ModelNodeLinks, StayWholeThroughLongHistories) {
    // The fixed seed makes each run take the same steps, so the step number printed by a failed
    // check is enough to repeat it. pick uses the remainder because the results of the standard
    // distributions differ between libraries.
    std::mt19937 random(3);
    const auto pick = [&](int count) { return int(random() % uint32_t(count)); };
    const auto pickBone = [&](CModelDoc& document) {
        CUtlVector<CModelDocNode*> bones;
        document.FindNodesOfClass("Bone", &bones);
        // Deleting and undoing can leave a document without bones; a new one keeps the following
        // steps busy.
        return bones.empty() ? document.CreateNode("Bone", "b") : bones[pick(bones.Count())];
    };
    // Undo can reach back to what SetUp did, including the folder. The handle tells whether the
    // node still exists, which the bare pointer cannot.
    const CModelDocAtomHandle folder = m_pFolder->GetHandle();
    for (int step = 0; step < 3000; ++step) {
        CModelDoc& document = pick(2) ? m_Source : m_Document;
        CModelDocNode* bone = pickBone(document);
        // Four names for many bones make clashes and shadowed links frequent.
        const std::string name = "n" + std::to_string(pick(4));
        switch (pick(9)) {
        case 0: m_Document.BeginUndoGroup("Step %d", step); break;
        case 1: document.CreateNode("Bone", name.c_str(), pick(2) ? bone : nullptr); break;
        case 2: document.DeleteNode(bone); break;
        case 3: document.RenameNode(bone, name.c_str()); break;
        case 4: static_cast<CModelDocBone*>(bone)->SetOrigin({float(step), 0, 0}); break;
        // The new parent is picked at random and may be the bone itself or one of its descendants,
        // which MoveNode has to cope with.
        case 5: document.MoveNode(bone, pickBone(document)); break;
        case 6:
            // The order matters: m_pFolder may be dereferenced once the handle has resolved, and a
            // folder that left the document or lost its link must not get a tree.
            if (folder.Resolve() && m_pFolder->GetDocument() && m_pFolder->GetLinkSourceDocument())
                m_Document.CreateLinkedTree(pickBone(m_Source), m_pFolder);
            break;
        case 7: m_Document.Undo(); break;
        case 8: m_Document.Redo(); break;
        }
        for (const CModelDoc* each : {&m_Document, &m_Source})
            for (int i = 0; i < each->GetNodeCount(); ++i) {
                CModelDocNode* node = each->GetNode(i);
                // Nodes without a name and shadowed links are exempt, as a search by name is not
                // meant to lead to them.
                const bool isNamed = *node->GetName() && !node->IsNameShadowed();
                ASSERT_TRUE(!isNamed || each->FindNodeByName(node->GetNameNamespace(), node->GetName()) == node)
                    << step;
                for (const CModelDocNode* child : node->GetChildren()) ASSERT_EQ(child->GetDocument(), each) << step;
            }
    }
}

// --- Documents of prefabs -------------------------------------------------------------------------------

struct Reference : IModelDocumentReference {
    // The callbacks add one word each to log, so a test can compare the kind and order of the
    // notifications as a single string.
    void OnDocumentLoaded(CModelDoc*) override { log += "loaded "; }
    void OnDocumentReleased(CModelDoc*) override { log += "released "; }
    void OnSourceNodeAdded(CModelDocNode*) override { log += "added "; }
    void OnSourceNodeRemoved(CModelDocNode*) override { log += "removed "; }
    void OnSourceNodeMoved(CModelDocNode*) override { log += "moved "; }
    void OnSourceChildrenReordered(CModelDocNode*) override { log += "children "; }
    std::string log;
};

TEST_F(ModelNodeLinks, ShareOneDocumentForAFile) {
    TestWorkspace workspace({{"content/village/models/arm.kmdl", ModelText("{ _class = \"Bone\" name = \"b\" }")}});
    CModelDocChildDocumentRegistry& registry = *m_Document.GetChildDocuments();
    Reference first, second;
    // A file that does not exist gives -1 and leaves no entry behind, so the next one gets index
    // 0. "ARM" differs from "arm" in case alone and shares its entry.
    EXPECT_EQ(registry.Register("models/leg.kmdl", &first, true), -1);
    EXPECT_EQ(registry.Register("models/arm.kmdl", &first, true), 0);
    EXPECT_EQ(registry.Register("models/ARM.kmdl", &second, false), 0);
    CModelDoc& arm = *registry.GetDocuments()[0]->m_pDocument;
    arm.CreateNode("Bone", "c");
    arm.DeleteNode(arm.FindNodeByName(NAMES_BONE, "b"));
    // Creating "c" and deleting "b" are reported to both references alike. Being told of the
    // loading is what sets the first one apart.
    EXPECT_EQ(second.log, "added moved children removed children ");
    EXPECT_EQ(first.log, "loaded " + second.log);
    registry.RemoveReference(&first);
    // The document lives as long as one reference is left. After the last one its entry stays in
    // the list, but with a null document.
    EXPECT_TRUE(registry.GetDocuments()[0]->m_pDocument);
    registry.RemoveReference(&second);
    EXPECT_FALSE(registry.GetDocuments()[0]->m_pDocument);
}

} // namespace
