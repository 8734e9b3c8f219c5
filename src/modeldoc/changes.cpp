// What changes in a document, and how it is taken back.

#include "modeldoc/childdocuments.h"
#include "modeldoc/modeldoc.h"
#include "modeldoc/selectionset.h"

static constexpr int kUndoLevels = 100;

// --- Changes --------------------------------------------------------------------------------------------

void CModelDoc::SetModified() {
    // The event goes out on the step from unmodified to modified only; later changes return here.
    if (m_bModified) return;
    m_bModified = true;
    SendEvent(ModelDocEvent_DocumentModifiedFlagChanged_t{true});
}

void CModelDoc::MarkNodeDirty(CModelDocNode* node, uint32_t flags) {
    if (m_nStateFlags & NO_CHANGES || node->GetDocument() != this || !node->ShouldMarkDirty(flags)) return;
    SetModified();
    const CUndoHistory* history = GetUndoHistory(); // which restores each link itself
    // While a group is being applied, marking the link group would copy changes to nodes that have
    // records of their own.
    if (flags & (MODELDOC_CONTENT | MODELDOC_DYNAMIC_ATTRIBUTES) &&
        (!history || history->m_nState != CUndoHistory::APPLYING))
        node->MarkLinkGroupModified();
    // Flags add up, so a node that changes twice before the changes are handled has one entry with
    // the flags of both.
    m_PendingChanges[node] |= flags;
}

// Links go first: child lists that change on the way set m_bLinksMoved through OnChildListChanged,
// and the names are then registered in the same flush.
void CModelDoc::FlushPendingChanges() {
    PropagateLinks();
    if (m_bLinksMoved && !m_ShadowedNodes.empty()) RegisterAllNames();
}

void CModelDoc::PropagateLinks() {
    // In the order of their changes. Each may change others: selection sets follow the names of their nodes.
    for (std::deque<CModelDocAtomHandle>& changed = GetTopDocument()->m_ChangedLinks; !changed.empty();) {
        // Taken off the queue before it propagates, because propagation may append further nodes,
        // which this same loop then handles. A handle whose node is gone resolves to null and is
        // skipped.
        CModelDocAtom* node = changed.front().Resolve();
        changed.pop_front();
        if (node) node->GetNode()->PropagateToLinkGroup();
    }
}

void CModelDoc::OnChildListChanged(CModelDocNode* node) {
    // Set even when node events are muted, since FlushPendingChanges relies on it and not on the
    // event.
    m_bLinksMoved = true;
    if (!(m_nStateFlags & NO_NODE_EVENTS)) SendEvent(ModelDocEvent_NodesChildListChanged_t{&node, 1});
}

// --- Undo -----------------------------------------------------------------------------------------------

void CModelDoc::CreateUndoHistories() {
    // Only a top document gets histories. Child documents reach them through GetUndoHistory, so
    // one undo covers the whole tree.
    if (!(m_nCreateFlags & MODELDOC_NO_UNDO) && !m_pParent) {
        m_pUndo = std::make_unique<CUndoHistory>(CUndoHistory::IDLE, kUndoLevels);
        m_pRedo = std::make_unique<CUndoHistory>(CUndoHistory::IDLE, kUndoLevels);
        m_pUndo->SetPartner(true, m_pRedo.get());
        m_pRedo->SetPartner(false, m_pUndo.get());
        // The undo history alone has the listener, so ApplyHistory notifies through it for redo as
        // well.
        m_pUndo->AddListener(this);
    }
    // Until this is set GetUndoHistory returns null, even where histories exist, so what is done
    // to the document before goes unrecorded.
    m_bReady = true;
}

CUndoHistory* CModelDoc::GetUndoHistory() const {
    const CModelDoc* top = this;
    while (top->m_pParent) top = top->m_pParent;
    return m_bReady ? top->m_pUndo.get() : nullptr;
}

CUndoHistory* CModelDoc::GetRecordingHistory() {
    CUndoHistory* history = GetUndoHistory();
    // The flag is tested last, so it is used up only when something is really being recorded. The
    // first such change after an undo or redo opens a group without a name.
    if (history && history->IsRecording() && std::exchange(GetTopDocument()->m_bStartsGroup, false))
        history->MarkUndoPosition("");
    return history;
}

void CModelDoc::BeginUndoGroup(const char* format, ...) {
    // Link changes still waiting belong to the group before, so they must be carried out before
    // the new position is marked. This happens without a history too.
    FlushPendingChanges();
    CUndoHistory* history = GetUndoHistory();
    if (!history) return;
    va_list arguments;
    va_start(arguments, format);
    history->MarkUndoPosition(FormatText(format, arguments));
    // This call has opened the group already. Left set, the flag would make GetRecordingHistory
    // open a second one at the first change.
    GetTopDocument()->m_bStartsGroup = false;
    va_end(arguments);
}

// What is selected changes with the nodes, and is announced at the end.
void CModelDoc::OnUndoHistoryChanged(int event) {
    CModelDocPrimarySelectionSet* selection = GetPrimarySelectionSet();
    if (!selection) return;
    if (event == UNDO_STARTED) selection->BeginUpdate(false);
    if (event == UNDO_ENDED) selection->EndUpdate();
}

// What a group says of nodes.
struct CModelDoc::UndoStep {
    explicit UndoStep(const CUndoGroup& group) {
        // Only a node's first record decides its set. One that was created and then deleted within
        // the group counts as created, so undoing the group leaves it out of the document.
        for (const CUndoRecord& record : group.m_Records) {
            auto* node = static_cast<CModelDocNode*>(record.m_pObject);
            nodes.push_back(node);
            if (record.m_nKind == CUndoRecord::STATE)
                changed.emplace_back(node, static_cast<CModelDocNode*>(record.m_pState));
            else if (!removed.HasElement(node) && !created.HasElement(node))
                (record.m_nKind == CUndoRecord::HELD_OBJECT ? removed : created).Add(node);
        }
    }
    std::vector<CModelDocNode*> nodes;
    std::vector<std::pair<CModelDocNode*, CModelDocNode*>> changed; // with what they were like
    CModelDocNodeSet removed, created;                              // by the first record of each
};

// Names of all nodes are given at the end: nodes may take each other's back.
class CModelDoc::NamesLaterScope {
public:
    NamesLaterScope() = default;
    // The flag is cleared first, so that RegisterAllNames runs with the document back in its
    // normal state.
    ~NamesLaterScope() {
        for (CModelDoc* document : m_Documents) {
            document->m_nStateFlags &= ~NAMES_LATER;
            document->RegisterAllNames();
        }
    }
    NamesLaterScope(const NamesLaterScope&) = delete;
    void Add(CModelDoc* document) {
        // The flag also tells that a document is listed already, here or in an outer scope, so it
        // is registered once, by the scope that set it.
        if (!document || document->m_nStateFlags & NAMES_LATER) return;
        document->m_nStateFlags |= NAMES_LATER;
        m_Documents.push_back(document);
    }

private:
    std::vector<CModelDoc*> m_Documents;
};

// All at once: a node may have stood below one that is below it now. Returns those whose children have changed.
CUtlVector<CModelDocNode*> CModelDoc::RestoreChildren(const UndoStep& step) {
    CUtlVector<CModelDocNode*> parents;
    // The first pass detaches, the second attaches. If X was moved from A to B, undo first clears
    // X's parent by way of B's present list, then gives A its old list and makes A the parent of X
    // again.
    for (const auto& [node, state] : step.changed) {
        if (node->m_Children == state->m_Children) continue;
        parents.push_back(node);
        for (CModelDocNode* child : node->m_Children)
            if (child->m_pParent == node) child->m_pParent = nullptr;
    }
    for (const auto& [node, state] : step.changed) {
        node->m_Children = state->m_Children;
        for (CModelDocNode* child : node->m_Children) child->m_pParent = node;
    }
    return parents;
}

// Needs RestoreChildren to have run, since it finds documents by way of the restored parents.
// Created nodes leave before removed ones return, and states come last, when the nodes are back in
// place.
void CModelDoc::RestoreNodes(const UndoStep& step) {
    NamesLaterScope names;
    // Collected before the loop below takes nodes out of their documents.
    for (const CModelDocNode* node : step.nodes) names.Add(node->GetDocument());
    RemoveFromSelectionSets(std::vector<CModelDocNode*>(step.created.begin(), step.created.end()));
    for (CModelDocNode* node : step.created) {
        if (CModelDoc* document = node->GetDocument()) document->UnregisterNode(node, ADD_RESTORED);
        // The node isn't destroyed: the opposite group needs it to bring it back.
        node->SetHeldByUndo(true);
    }
    for (CModelDocNode* node : step.removed) {
        // The parent may be waiting for its own return, so the search goes up to the nearest
        // ancestor that has a document.
        const CModelDocNode* above = node->GetParent();
        while (above && !above->GetDocument()) above = above->GetParent();
        if (!above) node->DestroyUndoable(true); // its document is gone
        // A node that has a document by now needs no registration.
        if (!above || node->GetDocument()) continue;
        names.Add(above->GetDocument());
        above->GetDocument()->RegisterNode(node, ADD_RESTORED);
        node->GetDocument()->SendEvent(ModelDocEvent_NodeAddedToDocument_t{node});
    }
    for (const auto& [node, state] : step.changed) {
        node->RestoreUndoState(state);
        node->OnUndoRedoApplied();
    }
}

// Takes the last group back, and keeps what does the opposite.
bool CModelDoc::ApplyHistory(bool redo) {
    if (!redo) FlushPendingChanges(); // belongs to the last group
    CUndoHistory* from = redo ? m_pRedo.get() : m_pUndo.get();
    CUndoHistory* to = redo ? m_pUndo.get() : m_pRedo.get();
    if (!from || from->m_Groups.empty()) return false;
    // Both are set, because MarkNodeDirty looks at the undo history even when it is a redo that is
    // applied.
    from->m_nState = to->m_nState = CUndoHistory::APPLYING;
    m_pUndo->NotifyListeners(UNDO_STARTED);

    const std::unique_ptr<CUndoGroup> group = std::move(from->m_Groups.back());
    from->m_Groups.pop_back();
    const UndoStep step(*group);
    std::unique_ptr<CUndoGroup> opposite = group->TakeOpposite();
    const CUtlVector<CModelDocNode*> parents = RestoreChildren(step);
    RestoreNodes(step);
    // Told only now, so that listeners find parents, registrations and states already restored.
    for (CModelDocNode* node : parents) node->NotifyChildListChanged();

    to->m_Groups.push_back(std::move(opposite));
    // Done before the histories go back to IDLE, so that what this flush changes still counts as
    // part of applying the group.
    FlushPendingChanges();
    from->m_nState = to->m_nState = CUndoHistory::IDLE;
    // With groups A, B and C, undoing C leaves B as the last one. Without the flag the next change
    // would join B instead of starting its own group.
    m_bStartsGroup = true;
    m_pUndo->NotifyListeners(UNDO_ENDED);
    return true;
}
