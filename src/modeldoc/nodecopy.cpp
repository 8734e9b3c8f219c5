// Copies of nodes, and links between them.

#include "modeldoc/members.h"
#include "modeldoc/modeldoc.h"

#include <algorithm>
#include <climits>
#include <unordered_map>

// --- Copies ---------------------------------------------------------------------------------------------

void CModelDocNode::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    MarkModified();
    m_Note = source.m_Note;
    // A node outside documents just takes the name. In a document, a linked node or one restored
    // from a snapshot tries GiveName first, and RenameNode steps in only when that returns false;
    // other copies go straight to RenameNode.
    if (flags & COPY_NAME) {
        // Links, and nodes that undo restores, have exactly the other's name.
        if (!m_pDocument)
            SetName(source.GetName());
        else if (!(IsLinked() || source.m_bIsUndoSnapshot) || !m_pDocument->GiveName(this, source.GetName()))
            m_pDocument->RenameNode(this, source.GetName());
    }
    CopyModelNodeMembers(*this, source);
    m_DynamicAttributes.CopyFrom(source.m_DynamicAttributes);
    // What is unknown in the stored table depends on the type, so only nodes of the same type take
    // it over. Both then point to one table.
    if (&GetTypeDescriptor() == &source.GetTypeDescriptor()) {
        m_pStored = source.m_pStored;
        m_TakenMembers = source.m_TakenMembers;
    }
    if (m_pDocument && m_pDocument->IsSourceTracking() && source.GetSourceNode() && !IsLinked())
        m_hSourceNode = source.m_hSourceNode;
    OnMembersChanged(source.m_bIsUndoSnapshot);
    MarkDirty(MODELDOC_CONTENT | MODELDOC_DYNAMIC_ATTRIBUTES);
}

void CModelDocNode::CopySubtreeFrom(const CModelDocNode& source) {
    // Within one document the name is left alone; only a copy from another document takes it
    // along.
    CopyFrom(source, m_pDocument == source.m_pDocument ? 0 : uint32_t(COPY_NAME | COPY_OTHER_DOCUMENT));
    if (!m_pDocument || GetLinkSourceDocument() || source.GetLinkSourceDocument()) return;
    // The list is copied because CreateCopy below may add to the very list that is being walked.
    const CUtlVector<CModelDocNode*> children = source.m_Children; // this may be below them
    for (const CModelDocNode* child : children) {
        // With A > B > C and C copying from A, B is skipped: its copy would land below B itself
        // and the recursion would keep meeting its own copies.
        if (child->IsLinked() || HasAncestor(child)) continue;
        if (CModelDocNode* copy = m_pDocument->CreateCopy(*child, this, CREATE_INTERNAL)) copy->CopySubtreeFrom(*child);
    }
    MarkDirty(MODELDOC_CONTENT | MODELDOC_DYNAMIC_ATTRIBUTES);
}

// --- Links ----------------------------------------------------------------------------------------------

bool CModelDocNode::LinkTo(CModelDocNode* source) {
    // A node joins only when it is in no group yet, neither as a copy nor as a source that has
    // copies.
    if (!source || source == this || m_pLinkSource || m_pNextLinked || !IsExactClass(source->GetClassID()))
        return false;
    // The new copy goes right behind the source. If the source already has copy A and B links to
    // it, the order becomes source, B, A.
    m_pLinkSource = source;
    m_pNextLinked = source->m_pNextLinked;
    m_pPreviousLinked = source;
    if (m_pNextLinked) m_pNextLinked->m_pPreviousLinked = this;
    source->m_pNextLinked = this;
    m_bLinkModified = true; // so that the copy isn't sent back
    CopyFrom(*source, COPY_NAME);
    m_bLinkModified = false;
    return true;
}

CModelDoc* CModelDocNode::GetLinkSourceDocument() const { return m_pLinkSource ? m_pLinkSource->m_pDocument : nullptr; }

void CModelDocNode::LeaveLinkGroup() {
    if (m_pLinkSource) {
        m_pPreviousLinked->m_pNextLinked = m_pNextLinked;
        if (m_pNextLinked) m_pNextLinked->m_pPreviousLinked = m_pPreviousLinked;
    } else {
        // When the source leaves, the whole group dissolves. The next pointer is read and cleared
        // before OnUnlinked, so that call already finds the copy without links.
        for (CModelDocNode* copy = std::exchange(m_pNextLinked, nullptr); copy;) {
            CModelDocNode* next = std::exchange(copy->m_pNextLinked, nullptr);
            copy->m_pLinkSource = copy->m_pPreviousLinked = nullptr;
            copy->m_bLinkModified = false;
            if (copy->m_pDocument) copy->m_pDocument->OnUnlinked(copy);
            copy = next;
        }
    }
    m_pLinkSource = m_pNextLinked = m_pPreviousLinked = nullptr;
}

// Each turn tests one copy by its ancestors and visits one node below the root, so the shorter of
// the two walks sets the cost. With two nodes there and a thousand copies, it ends after two turns
// at most.
CModelDocNode* CModelDocNode::FindLinkedNodeUnder(const CModelDocNode* root) const {
    if (m_pLinkSource) return nullptr;
    // There may be many copies, and many nodes below the root, but hardly both: goes through them at the same time.
    std::vector<const CModelDocNode*> below{root};
    std::vector<const CModelDocNode*> found;
    for (CModelDocNode* copy = m_pNextLinked; copy; copy = copy->m_pNextLinked) {
        if (copy->HasAncestor(root)) return copy;
        if (below.empty()) continue;
        const CModelDocNode* node = below.back();
        below.pop_back();
        below.insert(below.end(), node->m_Children.begin(), node->m_Children.end());
        if (node->m_pLinkSource == this) found.push_back(node);
        // The tree is used up. With no hit or one, the answer is settled; with more, the loop goes
        // on so that the first in group order wins.
        if (below.empty() && found.size() < 2) return found.empty() ? nullptr : const_cast<CModelDocNode*>(found[0]);
    }
    return nullptr;
}

void CModelDocNode::MarkLinkGroupModified() {
    if (m_bLinkModified || (!m_pLinkSource && !m_pNextLinked)) return;
    CModelDocNode* head = m_pLinkSource ? m_pLinkSource : this;
    // Changes still waiting in another member go out first, so that they can't overwrite this
    // node's newer ones later.
    for (CModelDocNode* member = head; member; member = member->m_pNextLinked) member->PropagateToLinkGroup();
    m_bLinkModified = true;
    m_pDocument->GetTopDocument()->m_ChangedLinks.push_back(GetHandle());
}

void CModelDocNode::PropagateToLinkGroup() {
    if (!m_bLinkModified) return;
    CModelDocNode* head = m_pLinkSource ? m_pLinkSource : this;
    for (CModelDocNode* member = head; member; member = member->m_pNextLinked) {
        if (member == this || !member->m_pDocument) continue; // undo brings others back as they were
        // While this is set, MarkLinkGroupModified returns at once for the member, so a received
        // change isn't queued as one of its own.
        member->m_bLinkModified = true;
        member->CopyFrom(*this, COPY_NAME);
        member->m_bLinkModified = false;
        // The source's document may have another node of that name.
        if (member == m_pLinkSource && m_pDocument) m_pDocument->SetNodeNameExact(this, member->GetName());
    }
    m_bLinkModified = false;
}

void CModelDocNode::MatchChildOrderToLinkSources(const CUtlVector<CModelDocNode*>& sourceOrder) {
    if (!GetLinkSourceDocument() || GetChildCount() < 2) return;
    std::unordered_map<const CModelDocNode*, int> places;
    // For the order X, Y, Z this gives 0, 1, 2; children linked to Z and X are then sorted to X,
    // Z.
    for (int i = 0; i < sourceOrder.Count(); ++i) places.emplace(sourceOrder[i], i);
    CUtlVector<CModelDocNode*> ordered = m_Children;
    // Children without a place there keep theirs behind the others.
    std::ranges::stable_sort(ordered, {}, [&](const CModelDocNode* child) {
        const auto place = places.find(child->m_pLinkSource);
        return place == places.end() ? INT_MAX : place->second;
    });
    if (ordered == m_Children) return;
    m_Children = ordered;
    NotifyChildListChanged();
}

void CModelDocNode::SetNameShadowed(bool shadowed) {
    if (!IsLinked() || m_bNameShadowed == shadowed) return;
    m_bNameShadowed = shadowed;
    MarkDirty(MODELDOC_CHILDREN);
}

CModelDocNode* CModelDocNode::GetSourceNode() const {
    CModelDocAtom* source = m_hSourceNode.Resolve();
    return source ? source->GetNode() : nullptr;
}

CModelDocNode* CModelDocNode::GetEffectiveSourceNode() {
    // Without source tracking a node counts as its own source; with it, the result is null when
    // the handle no longer resolves.
    return m_pDocument && m_pDocument->IsSourceTracking() ? GetSourceNode() : this;
}
