/*
 * Keeps a prefab node in step with the file it names, and turns what it shows into ordinary nodes
 * for a compile. The registry of child documents reports to the prefab: a loaded file gives a tree
 * of links below it, and later changes in the file are repeated on those links. ShowTarget moves
 * the reference from one file to another, and its argument says whether the present links are
 * dropped or kept. PrepareCompile walks the links with Merge, which also records the files used
 * and warns about prefabs that lacked room.
 */
#include "modeldoc/gamedata/prefab.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"

#include <algorithm>

MODEL_NODE(Prefab, CModelDocPrefab, CModelDocNode, .parents = {"PrefabList", "Node"}, .icon = "prefab",
           .description = "A reference to model prefab file whose contents will be merged with this document.",
           .traits = MODELDOC_ACCEPTS_ANY_CHILD, .expands = MODELDOC_WITH_PREFABS)

CModelDocPrefab::~CModelDocPrefab() {
    // The registry holds a pointer to this object, so the reference must go before the object
    // does.
    if (m_pRegistry) m_pRegistry->RemoveReference(this);
}

// --- The file -------------------------------------------------------------------------------------------

CUtlString CModelDocPrefab::MakeTargetFile(const CUtlString& path) {
    CBufferString relative;
    CUtlString name = g_pFullFileSystem && g_pFullFileSystem->FullPathToRelativePath(path.Get(), "CONTENT", &relative)
                          ? CUtlString(relative.Get())
                          : path;
    FixSlashes(name);
    const std::string_view kBlank = "\t\r\n ";
    // For a name of nothing but slashes and blanks the search gives npos, which min turns into the
    // size, so all is erased. Below, npos + 1 is then 0, and erasing from 0 does nothing to the
    // empty name. Slashes are cut only at the front: "/a.vmdl " becomes "a.vmdl".
    name.erase(0, std::min(name.find_first_not_of("/\t\r\n "), name.size()));
    name.erase(name.find_last_not_of(kBlank) + 1);
    return name;
}

namespace {

// Undo may bring links back after their prefab has shown another file. It keeps the file's document loaded.
struct DocumentKeeper final : IModelDocumentReference {
    void OnDocumentLoaded(CModelDoc*) override {}
    void OnDocumentReleased(CModelDoc*) override {}
    void OnSourceNodeAdded(CModelDocNode*) override {}
    void OnSourceNodeRemoved(CModelDocNode*) override {}
    void OnSourceNodeMoved(CModelDocNode*) override {}
    void OnSourceChildrenReordered(CModelDocNode*) override {}
} s_Keeper;

} // namespace

void CModelDocPrefab::ShowTarget(Links links) {
    if (!m_ShownFile.empty()) GetDocument()->FlushPendingChanges(); // the file keeps what was changed below
    // The keeper is registered before this prefab's own reference goes, so the old file isn't
    // without a reference in between. Without an undo history nothing can bring the old links
    // back, and no keeper is needed.
    if (GetDocument()->GetUndoHistory()) m_pRegistry->Register(m_ShownFile.Get(), &s_Keeper, false);
    // OnDocumentReleased reads this flag, so it has to be set around the removal and cleared right
    // after. Otherwise the links would be deleted although undo handles them.
    m_bKeepsLinks = links == Links::Keep;
    m_pRegistry->RemoveReference(this);
    m_bKeepsLinks = false;
    m_ShownFile = m_TargetFile;
    m_pRegistry->Register(m_TargetFile.Get(), this, links == Links::Renew);
}

void CModelDocPrefab::OnAddedToDocument(uint32_t flags) {
    m_pRegistry = GetDocument()->GetChildDocuments(); // null in the document of a prefab: nothing is shown there
    if (m_pRegistry) ShowTarget(flags == ADD_RESTORED ? Links::Keep : Links::Renew);
}

void CModelDocPrefab::OnMembersChanged(bool byUndo) {
    // The comparison with m_ShownFile keeps the links as they are when some other member has
    // changed.
    if (GetDocument() && m_pRegistry && m_TargetFile != m_ShownFile)
        ShowTarget(byUndo ? Links::Keep : Links::Renew); // undo restores them itself
}

CModelDoc* CModelDocPrefab::GetLinkSourceDocument() const {
    const int index = m_pRegistry ? m_pRegistry->FindReference(this) : -1;
    return index >= 0 ? m_pRegistry->GetDocuments()[index]->m_pDocument.get() : nullptr;
}

// --- What happens there ---------------------------------------------------------------------------------

// Whether this is itself shown because of that document, which would then show itself without end.
bool CModelDocPrefab::ShowsNodesOf(const CModelDoc* document) const {
    // The walk ends at the first node that isn't a link. Say a document has a prefab of file B,
    // and B holds a prefab of B. The outer one is no link, so B is shown below it; the inner one
    // is a link whose source is in B, so it stays empty.
    for (const CModelDocNode* node = this; node && node->IsLinked(); node = node->GetParent())
        if (node->GetLinkSource()->GetDocument() == document) return true;
    return false;
}

// Prefabs in prefabs may double at each level.
bool CModelDocPrefab::HasRoom() {
    constexpr int kMostNodes = 100'000;
    // The count is taken before a tree is made, so one tree may still pass the limit: 99,999 nodes
    // leave room, 100,000 don't. Each call sets the flag anew, and Merge reads it later for its
    // warning.
    m_bLacksRoom = GetDocument()->GetNodeCount() >= kMostNodes;
    if (m_bLacksRoom) Warning("%s isn't shown: there are too many nodes in prefabs already\n", m_TargetFile.c_str());
    return !m_bLacksRoom;
}

void CModelDocPrefab::OnDocumentLoaded(CModelDoc* document) {
    // HasRoom comes last because it warns and sets the flag; a prefab that stays empty for another
    // reason must not be reported as lacking room.
    if (GetDocument() && !GetDocument()->GetParentDocument() && !ShowsNodesOf(document) && HasRoom())
        GetDocument()->CreateLinkedTree(document->GetRootNode(), this);
}

void CModelDocPrefab::OnDocumentReleased(CModelDoc*) {
    if (!GetDocument() || m_bKeepsLinks) return;
    // Deleting links changes the list of children, so the loop runs over a copy.
    const CUtlVector<CModelDocNode*> children = GetChildren();
    for (CModelDocNode* child : children) GetDocument()->DeleteLinkedNode(child);
}

CModelDocNode* CModelDocPrefab::FindLinkOf(const CModelDocNode* source) {
    // A source without a link may be a list, which prefabs don't show. What is in it then belongs
    // directly below the prefab.
    CModelDocNode* link = source ? source->FindLinkedNodeUnder(this) : nullptr;
    return link ? link : this;
}

void CModelDocPrefab::OnSourceNodeAdded(CModelDocNode* node) {
    if (!GetDocument() || GetDocument()->GetParentDocument() || node->IsSingleton() ||
        ShowsNodesOf(node->GetDocument()) || !HasRoom())
        return;
    // The parent's link is looked up, not the parent itself, because the new link must stand in
    // this document.
    GetDocument()->CreateLinkedTree(node, FindLinkOf(node->GetParent()));
}

void CModelDocPrefab::OnSourceNodeRemoved(CModelDocNode* node) {
    CModelDocNode* link = node->FindLinkedNodeUnder(this);
    if (link && GetDocument()) GetDocument()->DeleteLinkedNode(link);
}

void CModelDocPrefab::OnSourceNodeMoved(CModelDocNode* node) {
    CModelDocNode* link = node->FindLinkedNodeUnder(this);
    if (!link || !GetDocument() || !node->GetParent()) return;
    CModelDocNode* parent = FindLinkOf(node->GetParent());
    // The link goes where the link of the next sibling is. If x was moved between a and b, b is
    // next and x takes the index of b's link. When x is last, or the next sibling has no link
    // directly below this parent, x goes to the end.
    const CModelDocNode* next = node->GetParent()->GetChild(node->GetParent()->FindChildIndex(node) + 1);
    const CModelDocNode* nextLink = next ? next->FindLinkedNodeUnder(parent) : nullptr;
    const int index = nextLink ? parent->FindChildIndex(nextLink) : -1;
    parent->InsertChild(link, index >= 0 ? index : parent->GetChildCount());
}

// The children with those of lists in place of the lists, which prefabs don't show.
static void AppendContent(const CModelDocNode& node, CUtlVector<CModelDocNode*>& content) {
    // Lists in lists are opened too: a list with a and b, followed by c, gives a, b, c.
    for (CModelDocNode* child : node.GetChildren())
        if (child->IsSingleton())
            AppendContent(*child, content);
        else
            content.push_back(child);
}

void CModelDocPrefab::OnSourceChildrenReordered(CModelDocNode* node) {
    CModelDocNode* link = node->FindLinkedNodeUnder(this);
    // A node without a link is either a list or not shown here at all, and only a list matters.
    // Its children share the prefab's top level with those of other lists, so their order is
    // rebuilt from the root of the file and not from this list alone.
    if (!link && !node->IsSingleton()) return;
    CUtlVector<CModelDocNode*> content;
    AppendContent(link ? *node : *node->GetDocument()->GetRootNode(), content);
    (link ? link : this)->MatchChildOrderToLinkSources(content);
}

// --- For the editor -------------------------------------------------------------------------------------

bool CModelDocPrefab::CanAddChild(const CModelDocNode* child, CUtlString* reason) const {
    // Returns false in every case, so it can end an || chain; the text is written only if the
    // caller wants it.
    const auto refuse = [&](const char* text) {
        if (reason) *reason = text;
        return false;
    };
    if (!CModelDocNode::CanAddChild(child, reason) || !GetDocument()) return false;
    if (!child->IsLinked()) return refuse("Child of a prefab must be a clone of a source node");
    const CModelDocNode* source = child->GetLinkSource();
    // In the global list the prefab's own place says nothing about what may be below it, so the
    // parent in the source file decides. Anywhere else the children count as if they stood beside
    // the prefab, and its parent decides.
    if (GetParent() && GetParent()->IsExactClass("PrefabList"))
        return (source->GetParent() && source->GetParent()->CanAddChild(source)) ||
               refuse("Nodes belonging to a prefab in the Global Prefab List must be under a valid parent inside the "
                      "prefab source.");
    return (GetParent() && GetParent()->CanAddChild(child)) || refuse("Node is not a valid under the prefab's parent");
}

// The only list where everything that it shows belongs; else where it is.
CModelDocNode* CModelDocPrefab::FindPlacementParent() const {
    CModelDocNode* only = nullptr;
    CUtlVector<CModelDocNode*> nodes;
    GetChildrenOfClass("Node", ModelDocDepth::All, FIND_ENABLED, nodes);
    for (const CModelDocNode* node : nodes) {
        const CModelDocNode* parent = node->IsLinked() ? node->GetLinkSource()->GetParent() : nullptr;
        // Only nodes that stand directly in a list of their file say where the prefab belongs;
        // deeper ones and those right below the root are passed over.
        if (!parent || !parent->IsSingleton() || parent->IsExactClass("RootNode")) continue;
        CModelDocNode* list = GetDocument()->FindSingletonNode(parent->GetClassID());
        // Two different lists leave no single place, so the prefab stays where it is. A list that
        // this document lacks is ignored.
        if (only && list && list != only) return GetParent();
        if (list) only = list;
    }
    return only ? only : GetParent();
}

void CModelDocPrefab::OnCreatedByUser() {
    if (!GetDocument()) return;
    CModelDocNode* parent = FindPlacementParent();
    if (!parent || parent == GetParent()) return;
    if (IsLinked()) GetDocument()->FlushPendingChanges();
    GetDocument()->MoveNode(this, parent);
}

bool CModelDocPrefab::GetDisplayText(CUtlString* text, int) const {
    // The target "models/head.vmdl" is shown as "Prefab [head]".
    const std::string file = StripExtension(K_UnqualifiedFileName(m_TargetFile));
    text->Format("Prefab [%s]", file.empty() ? "NO TARGET" : file.c_str());
    return true;
}

void CModelDocPrefab::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the target prefab file", "target_file", EDIT_TARGET_FILE, false);
}

// --- When the model is compiled -------------------------------------------------------------------------

namespace {

struct Merge {
    CModelDoc& document;
    ModelDocCompileExpansion& out;

    // Makes ordinary nodes of a link and all below it, behind `after` where that is a sibling. The last one at the top,
    // or `after` when there is none.
    CModelDocNode* Add(CModelDocNode& node, CModelDocNode* parent, CModelDocNode* after) {
        if (node.IsNameShadowed()) return after; // the document has its own node of that name
        const CModelDocNode* sourceParent = node.IsLinked() ? node.GetLinkSource()->GetParent() : nullptr;
        if (sourceParent && sourceParent->IsExactClass("ScratchArea")) return after; // put aside in the prefab
        const CUtlVector<CModelDocNode*> children = node.GetChildren();
        // A prefab gives no node of its own, whether it is the outer one or nested. Its children
        // go to the same parent, each behind the last: a prefab P with a and b gives P, a, b. Its
        // file is recorded even when it has no children.
        if (const auto* prefab = dynamic_cast<const CModelDocPrefab*>(&node)) {
            out.m_Dependencies.push_back(prefab->m_TargetFile);
            if (prefab->LacksRoom())
                out.GetErrors().ReportWarning(
                    prefab, "\"%s\" is left out: there are too many nodes in prefabs", prefab->m_TargetFile.c_str());
            for (CModelDocNode* child : children) after = Add(*child, parent, after);
            return after;
        }
        CModelDocNode* target = parent;
        // Without a given parent, a node goes to this document's list of the same class as the one
        // that holds its source.
        if (!target && sourceParent && sourceParent->IsSingleton())
            target = document.FindSingletonNode(sourceParent->GetClassID());
        const CModelDocSourceScope scope(document, &node);
        // The link gives its name to the new node.
        CModelDocNode* merged =
            document.CreateNode(node.GetClassID(), node.GetName(), target, CREATE_EXACT_NAME | CREATE_INTERNAL);
        if (!merged) return after;
        merged->CopyFrom(node, 0);
        // For a global prefab, `after` is at first the prefab itself and later perhaps a node in
        // another list.
        if (target && after) target->MoveChildAfter(merged, after);
        // The new node starts its own row of children, so nothing from the level above may serve
        // as their predecessor.
        CModelDocNode* last = nullptr;
        for (CModelDocNode* child : children) last = Add(*child, merged, last);
        return merged;
    }
};

} // namespace

ModelDocCompileStatus_t CModelDocPrefab::PrepareCompile(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    out.m_Name = StripExtension(K_UnqualifiedFileName(m_TargetFile));
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const bool isGlobal = GetParent() && GetParent()->IsExactClass("PrefabList");
    // Starting with the prefab as `after` puts the first new node right behind it. A global one
    // passes no parent, so each node at the top finds its own list.
    Merge{*GetDocument(), out}.Add(*this, isGlobal ? nullptr : GetParent(), this);
    return MODELDOC_COMPILE_PRODUCED;
}
