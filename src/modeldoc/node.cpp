/*
 * Keeps nodes in a tree and makes changes to them undoable. A change first goes through
 * MarkModified, which hands the node to the recording history and marks it dirty; then data or
 * child lists are altered, and NotifyChildListChanged tells the document about new places. A
 * parent's list and a child's parent pointer are two ends of one link and have to change together.
 * Undo snapshots share child pointers with live nodes and count references to them, so a detached
 * node is deleted when neither a document nor a snapshot needs it.
 */
#include "modeldoc/node.h"

#include "modeldoc/animgraphcompatibility.h"
#include "modeldoc/childdocuments.h"
#include "modeldoc/members.h"
#include "modeldoc/nodetypes.h"
#include "modeldoc/selectionset.h"
#include "morv0/fatal.h"
#include "schemalib/serialize.h"

#include <algorithm>

MODEL_NODE(Node, CModelDocNode, CModelDocAtom, .traits = MODELDOC_TRAIT_2)

static CModelDocNode* GetPathNode(const void* object) {
    // The void pointer has to be that of the CModelDocAtom base, as the cast can't check it. An
    // atom that is part of a node leads to that node.
    return static_cast<CModelDocAtom*>(const_cast<void*>(object))->GetNode();
}

constinit const ToolAttrFamily kModelNodeAttributes{
    .root = &CModelDocAtom::s_classInfo,
    .tokenSet = "modeldoc_editor",
    .keyPrefix = "modeldocattr",
    .savesAttributes = true,
    .changing = [](void* object, const FieldInfo& field) { GetPathNode(object)->MarkDirty(field.options.dirty); },
    .hidesInBasicView =
        [](const void* object, IBaseToolAttr& attribute) {
            return IsModelDocAttributeHidden(*GetPathNode(object), attribute);
        },
    .findDefaults = [](const void* object) -> void* {
        // Made an atom pointer before it becomes void, the same form that GetPathNode casts back
        // from.
        return static_cast<CModelDocAtom*>(GetPathNode(object)->GetTypeDescriptor().defaults);
    }};

// --- Life -----------------------------------------------------------------------------------------------

CModelDocNode::CModelDocNode() {
    if (!IsModelDocLibInitialized()) Plat_FatalErrorFunc("Must call InitModelDocLib before using the library.");
}

CModelDocNode::~CModelDocNode() {
    if (m_pParent) m_pParent->m_Children.FindAndRemove(this);
    if (m_pDocument) m_pDocument->RemoveNode(this);
    // A snapshot borrowed its children and gives back the references that CreateUndoState took.
    // Another node leaves its children alive without a parent. The loop runs over a copy because a
    // release may delete a node, and destructors edit child lists.
    for (CModelDocNode* child : CUtlVector<CModelDocNode*>(m_Children))
        if (m_bIsUndoSnapshot)
            child->ReleaseUndoRef();
        else if (child->m_pParent == this)
            child->m_pParent = nullptr;
    LeaveLinkGroup();
}

const ModelDocNodeTypeInfo_t& CModelDocNode::GetTypeDescriptor() const {
    // A type set on the node goes before the one found by its class name. The last resort is a
    // descriptor for unknown types, so callers get a valid reference in each case.
    if (m_pType) return *m_pType;
    const ModelDocNodeTypeInfo_t* type = FindModelDocNodeType(GetClassInfo().Name());
    return type ? *type : GetUnknownModelDocNodeType(GetClassInfo().Name());
}

void CModelDocNode::DestroyDetached(bool recursive) {
    // Nodes that a document or the history still holds stay as they are, with their children.
    if (m_pDocument || m_bHeldByUndo) return;
    // The children are taken out first, so that each is already without a parent when it is
    // destroyed. Without recursion they live on, detached.
    const CUtlVector<CModelDocNode*> children = std::move(m_Children);
    m_Children.clear();
    for (CModelDocNode* child : children) {
        child->m_pParent = nullptr;
        if (recursive) child->DestroyDetached(true);
    }
    // Not a plain delete, since snapshots may still refer to the node. This may delete it at once,
    // so nothing may follow.
    DestroyUndoable(false);
}

// --- What it is -----------------------------------------------------------------------------------------

CUtlString CModelDocNode::GetNameWithNamespace() const {
    const int names = GetNameNamespace();
    if (names <= NAMES_GENERAL) return m_Name;
    return CUtlString::CreateFormatted("%s:%s", GetNameNamespaceName(names), GetName());
}

const char* CModelDocNode::GetReferenceName(int kind) const {
    return kind != REFERENCE_NONE && GetTypeDescriptor().reference == kind ? GetName() : nullptr;
}

bool CModelDocNode::IsDisabledInHierarchy() const {
    return m_bDisabled || (m_pParent && m_pParent->IsDisabledInHierarchy());
}

void CModelDocNode::GetTransform(matrix3x4_t* out) const { *out = TransformMatrix(Quaternion(), {}); }

// --- Changes --------------------------------------------------------------------------------------------

void CModelDocNode::MarkModified() {
    if (!m_pDocument) return;
    // Has to come before the caller's change, as the recorded state is a copy of the node as it is
    // now. Without a recording history the node is still marked dirty, but can't be undone.
    if (CUndoHistory* history = m_pDocument->GetRecordingHistory()) history->AddUndoElement(this);
    MarkDirty(MODELDOC_CONTENT);
}

void CModelDocNode::MarkDirty(uint32_t flags) {
    if (m_pDocument && flags) m_pDocument->MarkNodeDirty(this, flags);
}

void CModelDocNode::SetMember(const ClassInfo& info, void* object, const void* member, void* value) {
    // The field is found by its address within the object. Properties are passed over, because
    // they are reached through functions and have no such place.
    const auto isIt = [&](const FieldInfo& field) {
        return !field.property && static_cast<char*>(object) + field.offset == member;
    };
    const auto field = std::ranges::find_if(info.fields, isIt);
    if (field == info.fields.end()) Plat_FatalErrorFunc("%s: Set takes declared members.", info.cppName);
    // Members that follow from others are brought up to date only when the write reports a change.
    if (WriteModelNodeMember(*this, *field, object, value)) OnMembersChanged(false);
}

void CModelDocNode::SetName(const char* name) {
    if (m_Name == name) return;
    MarkModified();
    m_Name = name;
    for (const std::unique_ptr<IModelDocHelper>& helper : GetHelpers()) helper->OnNameChanged(name);
}

void CModelDocNode::SetNameThroughDocument(const CUtlString& name) {
    if (m_pDocument) m_pDocument->RenameNode(this, name.Get());
}

CUtlString CModelDocNode::LimitName(const CUtlString& wanted) const {
    // A refused name gives back the present one, so the edit has no effect: "left arm" fails
    // because of its space.
    if (wanted == m_Name || !m_pDocument || IsSingleton() || !IsValidModelDocName(wanted)) return m_Name;
    // The empty name skips the search for a unique one, so several nodes may have none.
    return wanted.empty() ? wanted : m_pDocument->MakeUniqueNodeName(GetNameNamespace(), wanted.Get(), this);
}

void CModelDocNode::SetNote(const char* note) {
    if (m_Note == note) return;
    MarkModified();
    m_Note = note;
}

// --- Finding nodes --------------------------------------------------------------------------------------

CModelDocNode* CModelDocNode::FindChildByName(const char* name, bool recursive) const {
    for (CModelDocNode* child : m_Children)
        if (K_stricmp_fast(child->GetName(), name) == 0) return child;
    if (recursive)
        for (CModelDocNode* child : m_Children)
            if (CModelDocNode* found = child->FindChildByName(name, true)) return found;
    return nullptr;
}

CModelDocNode* CModelDocNode::FindAncestorOfClass(const ModelDocClassID& type) const {
    CModelDocNode* node = m_pParent;
    while (node && !node->IsA(type)) node = node->m_pParent;
    return node;
}

bool CModelDocNode::HasAncestor(const CModelDocNode* node) const {
    return this == node || (m_pParent && m_pParent->HasAncestor(node));
}

void CModelDocNode::GetChildrenOfClass(const ModelDocClassID& type, ModelDocDepth depth, uint32_t flags,
                                       CUtlVector<CModelDocNode*>& out) const {
    // The calls for deeper levels below add FIND_APPEND, or each would clear what was found before
    // it. A match doesn't end the descent: nodes below it are looked at by the same depth rule.
    if (!(flags & FIND_APPEND)) out.clear();
    for (CModelDocNode* child : m_Children) {
        if (flags & FIND_ENABLED && child->m_bDisabled) continue;
        if (flags & FIND_EXACT_CLASS ? child->IsExactClass(type) : child->IsA(type)) out.push_back(child);
        if (depth == ModelDocDepth::All ||
            (depth == ModelDocDepth::Folders && (child->IsFolder() || child->IsPrefab())))
            child->GetChildrenOfClass(type, depth, flags | FIND_APPEND, out);
    }
}

CUtlVector<CModelDocNode*> CModelDocNode::GetTopmostNodes(std::span<CModelDocNode* const> nodes) {
    CUtlOrderedSet<CModelDocNode*> all;
    for (CModelDocNode* node : nodes)
        if (node) all.Add(node);
    CUtlVector<CModelDocNode*> topmost;
    for (CModelDocNode* node : all) {
        // Climbs past nodes that weren't given. With A, B and a grandchild C of A, C passes its
        // own parent, reaches A and is left out; A and B remain.
        const CModelDocNode* above = node->m_pParent;
        while (above && !all.HasElement(const_cast<CModelDocNode*>(above))) above = above->m_pParent;
        if (!above) topmost.push_back(node);
    }
    return topmost;
}

// --- The tree -------------------------------------------------------------------------------------------

bool CModelDocNode::CanAddChild(const CModelDocNode* child, CUtlString* reason) const {
    const auto refuse = [&](const char* text) {
        if (reason) *reason = text;
        return false;
    };
    if (IsFolder()) {
        // Nested folders are skipped: a folder in a folder in X asks X.
        const CModelDocNode* parent = m_pParent;
        while (parent && parent->IsFolder()) parent = parent->m_pParent;
        return parent ? parent->CanAddChild(child, reason) : refuse("Folders must be the child of another node");
    }
    const ModelDocNodeTypeInfo_t& type = GetTypeDescriptor();
    // The trait lets in types that the table of allowed parents would refuse, but not an ancestor,
    // which is checked next.
    if (!(type.traits & MODELDOC_ACCEPTS_ANY_CHILD) && !IsAllowedParent(type, child->GetTypeDescriptor()))
        return refuse("Parent node type is not a valid node type for this node");
    if (HasAncestor(child)) return refuse("Child cannot be an ancestor of its parent");
    return true;
}

void CModelDocNode::NotifyChildListChanged(int firstIndex) {
    if (!m_pDocument) return;
    MarkDirty(MODELDOC_CHILDREN);
    m_pDocument->OnChildListChanged(this);
    // Children before firstIndex kept their place. With five children and a first index of 3,
    // those at 3 and 4 are marked.
    for (int i = firstIndex; i < GetChildCount(); ++i) m_Children[i]->MarkDirty(MODELDOC_PLACE);
    CModelDocChildDocumentRegistry::Notify(m_pDocument, this, CModelDocChildDocumentRegistry::CHILDREN_CHANGED);
}

// What links show below them follows the children of their source, which tells each of them.
static void MarkChildrenModified(CModelDocNode& node, bool& isLinkModified) {
    // The flag is up while MarkModified runs, and then gets its former value back. For a node that
    // isn't linked it doesn't change.
    const bool before = std::exchange(isLinkModified, isLinkModified || node.IsLinked());
    node.MarkModified();
    isLinkModified = before;
}

bool CModelDocNode::InsertChild(CModelDocNode* child, int index, bool notify) {
    if (child->m_pParent == this) return ReorderChild(child, index, true);
    // HasAncestor counts the node itself, so this also keeps a node from becoming its own child.
    if (child->m_pDocument != m_pDocument || HasAncestor(child)) return false;
    CModelDocNode* former = child->m_pParent;
    if (former) {
        // Each parent is recorded before its own list changes, so that undo has both lists as they
        // were.
        MarkChildrenModified(*former, former->m_bLinkModified);
        former->m_Children.FindAndRemove(child);
    }
    MarkChildrenModified(*this, m_bLinkModified);
    // Any index is taken: with three children, -1 becomes 0 and 99 becomes 3.
    index = std::clamp(index, 0, GetChildCount());
    m_Children.InsertBefore(index, child);
    child->m_pParent = this;
    CModelDocChildDocumentRegistry::Notify(m_pDocument, child, CModelDocChildDocumentRegistry::NODE_MOVED);
    if (notify) {
        if (former) former->NotifyChildListChanged();
        NotifyChildListChanged(index);
    }
    return true;
}

bool CModelDocNode::AddChild(CModelDocNode* child) {
    if (child->IsLinked() || GetLinkSourceDocument() || IsPrefabWithoutDocument(*this)) return false;
    return InsertChild(child, GetChildCount());
}

bool CModelDocNode::AddLinkedChild(CModelDocNode* child) {
    // The link test comes first, because a node without a source has nothing to compare. The
    // source must be in the very document that this node shows.
    if (!child->IsLinked() || child->m_pLinkSource->m_pDocument != GetLinkSourceDocument()) return false;
    return InsertChild(child, GetChildCount());
}

void CModelDocNode::TakeChildrenFrom(CModelDocNode& other) {
    const CUtlVector<CModelDocNode*> children = other.m_Children; // the list shrinks
    // Children that AddChild refuses stay with the other node.
    for (CModelDocNode* child : children) AddChild(child);
}

bool CModelDocNode::ReorderChild(CModelDocNode* child, int referenceIndex, bool before) {
    if (child->m_pParent != this) return false;
    // Already in place: success, without an undo record.
    if (FindChildIndex(child) == referenceIndex) return true;
    MarkChildrenModified(*this, m_bLinkModified); // a prefab may now show another file
    // Looked up again, since marking may have changed the list.
    const int index = FindChildIndex(child);
    if (index < 0) return false;
    m_Children.Remove(index);
    // The reference index counts the child itself, so it drops by one when the child stood before
    // it. In A B C D, A after C gives 2 - 1 + 1 = 2, hence B C A D; D before B gives 1, hence A D
    // B C. An index at the end of the list puts the child last.
    const int target = referenceIndex - (index < referenceIndex ? 1 : 0) + (before ? 0 : 1);
    m_Children.InsertBefore(std::clamp(target, 0, GetChildCount()), child);
    CModelDocChildDocumentRegistry::Notify(m_pDocument, child, CModelDocChildDocumentRegistry::NODE_MOVED);
    NotifyChildListChanged();
    return true;
}

bool CModelDocNode::MoveChildAfter(CModelDocNode* child, CModelDocNode* sibling) {
    if (child == sibling) return false;
    if (!child->IsLinked()) {
        // A sibling that isn't a child here gives -1, and nothing moves.
        const int index = FindChildIndex(sibling);
        return index >= 0 && ReorderChild(child, index, false);
    }
    // The order here follows that in the other document.
    CModelDocNode* source = child->m_pLinkSource;
    CModelDocNode* parent = source->m_pParent;
    // Both sources must have the same parent in the other document, or nothing moves.
    const int index = parent && sibling->IsLinked() ? parent->FindChildIndex(sibling->m_pLinkSource) : -1;
    return index >= 0 && parent->ReorderChild(source, index, false);
}

bool CModelDocNode::MoveLinkedChildBefore(CModelDocNode* child, CModelDocNode* sibling) {
    const int index = FindChildIndex(sibling);
    // Unlike MoveChildAfter, this reorders the links here and leaves the sources' order alone.
    return child->IsLinked() && child != sibling && index >= 0 && ReorderChild(child, index, true);
}

// The history keeps what it has recorded; it does so once in a group.
void CModelDocNode::HoldSubtreeForUndo(CUndoHistory& history, CModelDocNode* node) {
    for (CModelDocNode* child : node->m_Children) HoldSubtreeForUndo(history, child);
    // A node that wasn't recorded isn't marked as held, since no group would then delete it.
    if (history.AddUndoElementChecked(node) != CUndoHistory::NOT_RECORDED) node->SetHeldByUndo(true);
}

void CModelDocNode::DestroyChild(CModelDocNode* child) {
    // Singletons can't leave a document, but can be detached outside one.
    if (child->m_pParent != this || (m_pDocument && child->IsSingleton())) return;
    MarkChildrenModified(*this, m_bLinkModified); // a prefab may now show another file
    const int index = FindChildIndex(child);
    if (index < 0) return;
    // The subtree is recorded while it still hangs together, before the child loses its parent and
    // its document.
    if (CUndoHistory* history = m_pDocument ? m_pDocument->GetRecordingHistory() : nullptr)
        HoldSubtreeForUndo(*history, child);
    m_Children.Remove(index);
    child->m_pParent = nullptr;
    if (m_pDocument) m_pDocument->RemoveNode(child);
    NotifyChildListChanged(index);
}

// --- Undo -----------------------------------------------------------------------------------------------

IUndoable* CModelDocNode::CreateUndoState() {
    CModelDocNode* state = CreateModelDocNode(GetTypeDescriptor());
    state->m_bIsUndoSnapshot = true;
    state->CopyFrom(*this, COPY_NAME);
    // Pointers, not copies: the children keep the live node as their parent.
    state->m_Children = m_Children;
    for (CModelDocNode* child : m_Children) child->AddUndoRef(); // they may go before the state does
    return state;
}

// CModelDoc::ApplyHistory does the rest.
void CModelDocNode::RestoreUndoState(IUndoable* state) { CopyFrom(*static_cast<CModelDocNode*>(state), COPY_NAME); }

// Records that refer to a node may outlast the one that keeps it, and its document.
void CModelDocNode::DestroyUndoable(bool) {
    m_bHeldByUndo = false;
    // In a document, the document goes on owning the node. Outside, it is deleted now if no
    // snapshot lists it, or else by the last ReleaseUndoRef: with two snapshots, the second
    // release deletes it.
    if (m_pDocument) return;
    m_bDeleteWhenReleased = true;
    if (m_nUndoRefs == 0) delete this;
}

void CModelDocNode::ReleaseUndoRef() {
    // Marking the node as held again clears the flag, and then the count may fall to zero without
    // deleting it.
    if (--m_nUndoRefs == 0 && m_bDeleteWhenReleased) delete this;
}

void CModelDocNode::OnUndoRedoApplied() {
    // Undo and redo are changes of the document too, unless the node's type says that its content
    // doesn't count.
    if (m_pDocument && ShouldMarkDirty(MODELDOC_CONTENT)) m_pDocument->SetModified();
}

// --- Selection ------------------------------------------------------------------------------------------

static const CModelDocPrimarySelectionSet* GetSelection(const CModelDocNode& node) {
    // Null without a document, which the callers take as not selected.
    return node.GetDocument() ? node.GetDocument()->GetPrimarySelectionSet() : nullptr;
}

bool CModelDocNode::IsSelected() const {
    const CModelDocPrimarySelectionSet* selection = GetSelection(*this);
    // With just the atom set, the reference means the node as a whole; its parts are asked for in
    // HasSelectedParts.
    return selection && selection->Contains({.m_hAtom = GetHandle()});
}

bool CModelDocNode::HasSelectedParts() const {
    const CModelDocPrimarySelectionSet* selection = GetSelection(*this);
    return selection && selection->HasPartReferenceTo(this);
}

bool CModelDocNode::IsAncestorSelected() const {
    // Begins at the parent, so the node's own selection doesn't count.
    return m_pParent && (m_pParent->IsSelected() || m_pParent->IsAncestorSelected());
}

bool CModelDocNode::IsInFlaggedDocument() const {
    return m_pDocument && m_pDocument->GetCreateFlags() & MODELDOC_HOST_FLAG;
}
