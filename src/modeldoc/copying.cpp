// Nodes that go from document to document.

#include "modeldoc/childdocuments.h"
#include "modeldoc/gamedata/bodygroups.h"
#include "modeldoc/modeldoc.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/nodetypes.h"
#include "modeldoc/quietscope.h"
#include "modeldoc/selectionset.h"

#include <algorithm>

// Without a list nothing is excluded.
static bool IsExcluded(const CModelDocNode& node, const CModelDoc::ClassList* excluded) {
    return excluded && std::ranges::any_of(*excluded, [&](const ModelDocClassID& type) { return node.IsA(type); });
}

// An empty node like that one, also of a type that this version doesn't know.
CModelDocNode* CModelDoc::CreateCopy(const CModelDocNode& node, CModelDocNode* parent, uint32_t flags) {
    const ModelDocNodeTypeInfo_t& type = node.GetTypeDescriptor();
    if (type.names != NAMES_UNKNOWN) {
        // A free name stays, even if nobody could type it.
        CModelDocNode* copy =
            IsValidModelDocName(node.GetName())
                ? nullptr
                : CreateNode(type.GetClassID(), node.GetName(), parent, flags | CREATE_EXACT_NAME | CREATE_INTERNAL);
        // Reached by nodes with a valid name, and by those whose odd name couldn't be kept
        // exactly. Unless the caller's flags ask for the exact name, the new node may then be
        // called something else, which is why PasteNodes compares names afterwards.
        return copy ? copy : CreateNode(type.GetClassID(), node.GetName(), parent, flags);
    }
    // A node of an unknown type is built by hand here, without CreateNode, so the parent has to be
    // checked first: it must belong to this document and not stand for content of another one.
    if (!parent || parent->GetDocument() != this || parent->GetLinkSourceDocument()) return nullptr;
    CModelDocNode* copy = CreateModelDocNode(type);
    AddNode(copy);
    copy->m_Name = node.GetName(); // which may be an odd one, too
    return AnnounceNewNode(copy, parent, true);
}

// What is below a link belongs to another document, and is copied from there.
static const CModelDocNode& FindOriginal(const CModelDocNode& node) {
    // A link whose source is no longer in a document counts as its own original, since there is
    // nothing else to copy from.
    if (!node.IsLinked() || !node.GetLinkSource()->GetDocument()) return node;
    if (node.GetDocument()) node.GetDocument()->FlushPendingChanges(); // it has what was changed here
    return *node.GetLinkSource();
}

namespace {

// Nodes that are pasted together go on naming each other's bones and meshes when some of these get other names.
class PastedNodes {
public:
    // With all below it, which the copy has in the same order.
    void Add(const CModelDocNode& original, CModelDocNode& copy) {
        // Handles instead of pointers, because listeners may delete a copy between now and
        // FollowNewNames.
        m_Nodes.push_back(copy.GetHandle());
        // Case is ignored, so a name that differs only in case isn't treated as a new one.
        if (K_stricmp_fast(original.GetName(), copy.GetName()) != 0) {
            m_bAnyRenamed = true;
            if (copy.GetNameNamespace() == NAMES_BONE) m_Bones.Insert(original.GetName(), copy.GetName());
            if (copy.GetNameNamespace() == NAMES_RENDER_MESH) m_Meshes.Insert(original.GetName(), copy.GetName());
        }
        // The copy may lack some children of the original, so `next` moves on only when the
        // classes agree. With A, B, C in the original and A, C in the copy, B is skipped and C is
        // paired with the copy's second child.
        int next = 0;
        for (const CModelDocNode* child : original.GetChildren())
            if (next < copy.GetChildCount() && copy.GetChild(next)->IsExactClass(child->GetClassID()))
                Add(*child, *copy.GetChild(next++));
    }
    // Has to run after all nodes were added, since a node pasted early can name one that was
    // pasted and renamed later. Nodes that refer to something outside the pasted set keep those
    // names, as only renamed copies are in the tables.
    void FollowNewNames() const {
        if (!m_bAnyRenamed) return;
        for (const CModelDocAtomHandle& handle : m_Nodes) {
            CModelDocAtom* atom = handle.Resolve(); // listeners may have deleted it
            CModelDocNode* node = atom ? atom->GetNode() : nullptr;
            if (!node) continue;
            node->RemapReferences(m_Bones);
            if (auto* list = dynamic_cast<CModelDocMeshList*>(node)) m_Meshes.RemapStringList(list->m_Meshes, list);
        }
    }

private:
    std::vector<CModelDocAtomHandle> m_Nodes;
    CModelDocNameRemapTable m_Bones, m_Meshes;
    bool m_bAnyRenamed = false;
};

} // namespace

// Stops at the first node that can't be pasted and returns false, but what was pasted before it
// stays in the document. `error` and `created` may be null.
bool CModelDoc::PasteNodes(const CModelDocNodeSet& nodes, CModelDocNode* givenParent, uint32_t flags, CUtlString* error,
                           CModelDocNodeSet* created) {
    const auto fail = [&](const char* format, const CModelDocNode* node) {
        if (error) *error = std::string(format) + " '" + node->GetName() + "'\n";
        return false;
    };
    flags |= CREATE_INTERNAL;
    PastedNodes pasted;
    // Takes itself as an argument so that it can call itself for the children of singletons.
    const auto paste = [&](auto& self, const CModelDocNodeSet& set, CModelDocNode* setParent) -> bool {
        const std::vector<CModelDocNode*> all(set.begin(), set.end());
        // Only the topmost nodes are pasted one by one, as CopySubtreeFrom brings along what is
        // below them.
        for (CModelDocNode* node : CModelDocNode::GetTopmostNodes(all)) {
            if (node->IsSingleton()) { // its children join those of the one that is here
                CModelDocNodeSet children;
                for (CModelDocNode* child : node->GetChildren()) children.Add(child);
                CModelDocNode* list = GetOrCreateSingletonNode(node->GetClassID());
                if (!list) return fail("Failed to copy node", node);
                if (!self(self, children, list)) return false;
                continue;
            }
            // The parent is looked for in three steps: the given one, then a node here with the
            // name of the original's parent, and at last a common parent that suits the node.
            CModelDocNode* parent = setParent;
            if (!parent && node->GetParent())
                parent = FindNodeByName(node->GetParent()->GetNameNamespace(), node->GetParent()->GetName());
            if (!parent) parent = FindCommonParent({&node, 1});
            if (!parent) return fail("Failed to find parent for node", node);
            if (IsPrefabWithoutDocument(*parent)) return fail("The prefab has no file yet that could hold node", node);
            CModelDocNode* copy = CreateCopy(*node, parent, flags);
            if (!copy) return fail("Failed to copy node", node);
            const CModelDocAtomHandle handle = copy->GetHandle(); // listeners may delete it
            // What is below a link belongs to the other document, so the content is filled in at
            // the link's source and not at the link.
            CModelDocNode* content = copy->IsLinked() ? copy->GetLinkSource() : copy;
            content->CopySubtreeFrom(FindOriginal(*node));
            // A copy that a listener deleted is no failure; the remaining nodes are still pasted.
            if (!handle.Resolve()) continue;
            pasted.Add(FindOriginal(*node), *content);
            if (created) created->Add(copy);
        }
        return true;
    };
    const bool isDone = paste(paste, nodes, givenParent);
    // Done even after a failure, because the nodes pasted until then stay and may name each other.
    pasted.FollowNewNames();
    if (isDone) FindMissingNodesOfSelectionSets();
    return isDone;
}

// Within one document the node itself is moved, which also holds for two links into the same other
// document, where their sources move. Across documents it is replaced by a copy, so callers have
// to go on with the returned node and not with the one they passed.
CModelDocNode* CModelDoc::MoveNode(CModelDocNode* node, CModelDocNode* newParent) {
    if (node->m_pDocument != this || newParent->m_pDocument != this) return nullptr;
    if (IsPrefabWithoutDocument(*newParent)) return nullptr;
    CModelDoc* target = newParent->GetLinkSourceDocument();
    CModelDocNode* source = node->GetLinkSource();
    if (source && !source->GetDocument()) source = nullptr; // only undo has it
    if (!source && !target) return newParent->InsertChild(node, newParent->GetChildCount()) ? node : nullptr;

    CModelDocNode* targetParent = newParent->GetLinkSource();
    // The new parent's own source may be in another document than the one its children belong to.
    // It is no place for the node then, and the target's default parent is used instead.
    if (targetParent && targetParent->GetDocument() != target) targetParent = nullptr;
    if (source && source->GetDocument() == target) {
        if (!targetParent) targetParent = target->FindDefaultParent(node->GetClassID());
        return targetParent && targetParent->InsertChild(source, targetParent->GetChildCount()) ? node : nullptr;
    }

    // Into another document: as a copy. The original goes once there is a node for it, and before that is filled, since
    // all below it keep their names.
    if (newParent->HasAncestor(node)) return nullptr;
    const CModelDocNode& original = FindOriginal(*node);
    // A scratch document holds the content while the original is deleted. Names only have to be
    // unique within a document, so everything keeps its name there.
    CModelDoc content(MODELDOC_NO_UNDO);
    CModelDocNode* kept = content.CreateCopy(*node, content.GetRootNode(), CREATE_EXACT_NAME | CREATE_INTERNAL);
    CModelDocNode* moved = kept ? CreateCopy(*node, newParent, CREATE_EXACT_NAME) : nullptr;
    if (!moved) return nullptr;
    kept->CopySubtreeFrom(original);
    const CModelDocAtomHandle handle = moved->GetHandle(); // listeners may delete it
    // Selection sets must learn of the copies while the original still exists.
    for (CModelDocSelectionSet* set : GetSelectionSets()) set->FollowCopies(*node);
    // This frees the names below the node. Filling the moved node before it would clash with them
    // and cause new names.
    DeleteNode(node);
    // Null at this point doesn't mean that nothing happened, as the original is already gone.
    if (!handle.Resolve()) return nullptr;
    (moved->IsLinked() ? moved->GetLinkSource() : moved)->CopySubtreeFrom(*kept);
    FindMissingNodesOfSelectionSets();
    return moved;
}

void CModelDoc::CopyNodeTree(const CModelDocNode& source, CModelDocNode* destination, const ClassList* excluded) {
    if (IsSourceTracking()) destination->SetSourceNode(&source);
    destination->CopyFrom(source, COPY_NAME | COPY_OTHER_DOCUMENT);
    for (const CModelDocNode* child : source.GetChildren()) {
        // Skipping a child also skips everything below it.
        if (child->IsLinked() || IsExcluded(*child, excluded)) continue;
        CModelDocNode* copy = nullptr;
        if (child->IsSingleton()) {
            copy = GetOrCreateSingletonNode(child->GetClassID());
            // A singleton may already exist under another parent. It is brought here, so that the
            // tree gets the shape of the source.
            if (copy->GetParent() != destination) destination->InsertChild(copy, destination->GetChildCount());
        } else {
            copy = CreateCopy(*child, destination, CREATE_EXACT_NAME | CREATE_INTERNAL);
        }
        if (copy) CopyNodeTree(*child, copy, excluded);
    }
}

void CModelDoc::CopyFrom(const CModelDoc& other, const ClassList* excluded) {
    m_nHostByte = other.m_nHostByte;
    CModelDocNode* root = GetOrCreateSingletonNode("RootNode");
    if (m_pChildDocuments) m_pChildDocuments->CopyFrom(other.m_pChildDocuments.get());
    if (other.m_pRoot) CopyNodeTree(*other.m_pRoot, root, excluded);
    // Only after the tree was copied, because until then no node here refers to the child
    // documents and all would look unused.
    if (m_pChildDocuments) m_pChildDocuments->ReleaseUnreferencedDocuments();
    CUtlVector<CModelDocNode*> sets;
    FindNodesOfClass("SelectionSet", &sets);
    for (CModelDocNode* set : sets) set->PostLoad(0); // all members are there now
    m_pStored = other.m_pStored;
    // The copying itself changed nodes. Those changes are dropped, so that the document starts out
    // as unmodified.
    m_PendingChanges.clear();
    m_bModified = false;
}

void CModelDoc::InitFrom(const CModelDoc& other, const ClassList* excluded) {
    Clear();
    CopyFrom(other, excluded);
    EnsureRootAndSingletons();
    // The histories are made after the content is in place, so they begin with the finished copy.
    CreateUndoHistories();
}

std::unique_ptr<CModelDoc> CModelDoc::Clone(uint32_t createFlags) const {
    return std::make_unique<CModelDoc>(createFlags, this);
}

// --- Links ----------------------------------------------------------------------------------------------

void CModelDoc::CreateLinkedTree(CModelDocNode* source, CModelDocNode* destination) {
    // Links lead only from this document to another one, so a source from here or a destination
    // from elsewhere is ignored.
    if (source->GetDocument() == this || destination->GetDocument() != this) return;
    {
        // Keeps the document quiet while the many nodes are made. The scope ends before
        // OnChildListChanged, which then tells of all of them at once.
        const QuietScope quiet(*this);
        CreateLinkedTreeRecursive(source, destination);
        for (auto* set : destination->GetChildrenOfType<CModelDocSelectionSet>(ModelDocDepth::All))
            if (set->IsLinked()) set->CopyFrom(*set->GetLinkSource(), 0); // its nodes are there now
    }
    OnChildListChanged(destination);
}

void CModelDoc::CreateLinkedTreeRecursive(CModelDocNode* source, CModelDocNode* destination) {
    CModelDocNode* copy = destination;
    // A singleton gets no node of its own, and its children go straight to the destination. For a
    // root with a list that holds one bone, only the bone appears below the destination.
    if (!source->IsSingleton()) { // lists are seen through
        if (destination->GetLinkSourceDocument() != source->GetDocument() || m_pParent) return;
        copy = CreateNodeInternal(source->GetClassID(), "", destination, CREATE_INTERNAL);
        if (!copy) return;
        if (IsSourceTracking() && source->GetEffectiveSourceNode())
            copy->SetSourceNode(
                source->GetEffectiveSourceNode()->FindLinkedNodeUnder(destination->GetEffectiveSourceNode()));
        copy->LinkTo(source);
    }
    // A list of its own, so that the loop doesn't depend on the source's children staying as they
    // are.
    const CUtlVector<CModelDocNode*> children = source->GetChildren();
    for (CModelDocNode* child : children) CreateLinkedTreeRecursive(child, copy);
}

// --- On whose behalf nodes are made ---------------------------------------------------------------------

CModelDocSourceScope::CModelDocSourceScope(CModelDoc& document, CModelDocNode* node)
    : m_Document(document), m_pPrevious(document.m_pCurrentSource) {
    ++document.m_nSourceScopes;
    // The node is looked at only while sources are tracked, but the scope is counted in either
    // case.
    if (document.IsSourceTracking()) document.m_pCurrentSource = node->GetEffectiveSourceNode();
}

CModelDocSourceScope::~CModelDocSourceScope() {
    --m_Document.m_nSourceScopes;
    m_Document.m_pCurrentSource = m_pPrevious;
}
