/*
 * Keeps an ordered set of references to nodes or their parts, and reports what joined and left it.
 * Changes run inside an UpdateScope, which marks the set as modified at the start and sends the
 * collected m_Added and m_Removed when the outermost scope ends. Members without a node here are
 * kept as names in m_MissingNames. Loading and copying between documents put names there first,
 * and FindMissingNodes later turns those it can find into members. Copies between a prefab's
 * document and the place that shows it map each member to its counterpart instead.
 */
#include "modeldoc/selectionset.h"

#include "modeldoc/childdocuments.h"
#include "modeldoc/modeldoc.h"
#include "schemalib/transfer.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

MODEL_NODE(SelectionSet, CModelDocSelectionSet, CModelDocNode, .parents = {"SelectionSetList"}, .icon = "selection_set")
MODEL_NODE(PrimarySelectionSet, CModelDocPrimarySelectionSet, CModelDocSelectionSet, .kind = MODELDOC_SINGLETON,
           .parents = {"RootNode"})

// --- Changes --------------------------------------------------------------------------------------------

class CModelDocSelectionSet::UpdateScope {
public:
    // Scopes nest: Clear within SetReferences only raises the depth, so nothing is sent until the
    // outer scope ends.
    explicit UpdateScope(CModelDocSelectionSet& set) : m_Set(set) { set.BeginUpdate(true); }
    ~UpdateScope() { m_Set.EndUpdate(); }
    UpdateScope(const UpdateScope&) = delete;

private:
    CModelDocSelectionSet& m_Set;
};

void CModelDocSelectionSet::BeginUpdate(bool captureUndo) {
    // Only the outermost call can mark the set; captureUndo has no effect in a nested one.
    if (m_nUpdateDepth == 0 && captureUndo) MarkModified();
    ++m_nUpdateDepth;
}

void CModelDocSelectionSet::EndUpdate() {
    m_nUpdateDepth = std::max(m_nUpdateDepth - 1, 0);
    if (m_nUpdateDepth == 0) SendChanges();
}

void CModelDocSelectionSet::SendChanges() {
    if (m_Added.IsEmpty() && m_Removed.IsEmpty()) return;
    // Listeners may change the set again.
    const References added = std::exchange(m_Added, {}), removed = std::exchange(m_Removed, {});
    // The lists are already emptied here, so without a document the changes are dropped, not kept
    // for later.
    if (!GetDocument()) return;
    GetDocument()->SendEvent(ModelDocEvent_SelectionSetModified_t{{this, &added, &removed}});
    if (IsPrimarySelectionSet()) GetDocument()->SendEvent(ModelDocEvent_SelectionChanged_t{{this, &added, &removed}});
}

bool CModelDocSelectionSet::SetNodes(std::span<CModelDocNode* const> nodes, SelectionSetMode_t mode) {
    std::vector<CModelDocAtomReference> references;
    // A null node becomes an empty handle; SetReferences adds only what resolves.
    for (const CModelDocNode* node : nodes)
        references.push_back({.m_hAtom = node ? node->GetHandle() : CModelDocAtomHandle()});
    return SetReferences(references, mode);
}

bool CModelDocSelectionSet::SetReferences(std::span<const CModelDocAtomReference> references, SelectionSetMode_t mode) {
    // The range check relies on the modes being consecutive, from 1 to 5.
    if (mode < SELECTION_SET_REPLACE || mode > SELECTION_SET_REPLACE_UNLESS_CONTAINED) return false;
    const auto isMember = [this](const CModelDocAtomReference& reference) { return m_Members.HasElement(reference); };
    // An empty list counts as contained, so this mode then leaves the set alone, while
    // SELECTION_SET_REPLACE with an empty list clears it.
    if (mode == SELECTION_SET_REPLACE_UNLESS_CONTAINED && std::ranges::all_of(references, isMember)) return false;

    const UpdateScope update(*this);
    bool changed = false;
    References leaving;
    // Members that must go are noted before anything is added, and removed at the end. Toggling
    // {B, C} in {A, B} notes B, fails to add B again, adds C and then removes B, which leaves {A,
    // C}. Removing B first would let the loop below add it back.
    if (mode == SELECTION_SET_REMOVE || mode == SELECTION_SET_TOGGLE) {
        for (const CModelDocAtomReference& reference : references)
            if (isMember(reference)) leaving.Add(reference);
    } else if (mode != SELECTION_SET_ADD) {
        // Replacing reports a change whenever there were members, even if the same ones return.
        // Going from {A, B} to {B, C}, Clear puts A and B in m_Removed; the loop below then adds B
        // and C to m_Added and takes B out of m_Removed.
        changed = !m_Members.IsEmpty();
        Clear();
    }
    if (mode != SELECTION_SET_REMOVE)
        for (const CModelDocAtomReference& reference : references) {
            // Add fails for a member that is already there, so duplicates in the list are counted
            // once.
            if (!reference.m_hAtom.Resolve() || !m_Members.Add(reference)) continue;
            m_Added.Add(reference);
            m_Removed.Remove(reference);
            changed = true;
        }
    if (leaving.IsEmpty()) return changed;
    const auto isLeaving = [&](const CModelDocAtomReference& reference) { return leaving.HasElement(reference); };
    m_Members.RemoveIf(isLeaving);
    m_Added.RemoveIf(isLeaving);
    // References whose atom is gone leave the set too, but aren't announced.
    for (const CModelDocAtomReference& reference : leaving)
        if (reference.m_hAtom.Resolve()) m_Removed.Add(reference);
    return true;
}

void CModelDocSelectionSet::Clear() {
    const UpdateScope update(*this);
    // Members go into m_Removed before they are dropped, and m_Added is emptied, so nothing is
    // announced as added that is no longer there.
    for (const CModelDocAtomReference& reference : m_Members) m_Removed.Add(reference);
    m_Added.RemoveAll();
    m_Members.RemoveAll();
    m_MissingNames.clear();
}

void CModelDocSelectionSet::RemoveReferencesTo(std::span<CModelDocNode* const> nodes) {
    if (m_Members.IsEmpty()) return;
    std::unordered_set<uint32_t> serials;
    // Matching goes by the handle's serial alone, so references of any kind to these nodes go. The
    // nodes must not be null.
    for (const CModelDocNode* node : nodes) serials.insert(node->GetHandle().m_nSerial);
    const auto refersToOne = [&](const CModelDocAtomReference& reference) {
        return serials.contains(reference.m_hAtom.m_nSerial);
    };
    // Leaves before the scope opens, so that a set without such references isn't marked as
    // modified.
    if (std::ranges::none_of(m_Members, refersToOne)) return;
    const UpdateScope update(*this);
    m_Members.RemoveIf(refersToOne);
}

bool CModelDocSelectionSet::HasPartReferenceTo(const CModelDocAtom* atom) const {
    return std::ranges::any_of(m_Members, [&](const CModelDocAtomReference& reference) {
        // References of kind 0 don't count, even when they are to this atom.
        return reference.m_nKind != 0 && reference.m_hAtom == atom->GetHandle();
    });
}

void CModelDocSelectionSet::GetNodes(CUtlVector<CModelDocNode*>& nodes) const {
    const std::vector<CModelDocAtomReference> references(m_Members.begin(), m_Members.end());
    ResolveAtomReferencesToNodes(references, nodes);
    // Only the result leaves them out; they stay in m_Members.
    std::erase_if(nodes, [](const CModelDocNode* node) { return !node->GetDocument(); }); // only undo has them
}

// --- Documents and copies -------------------------------------------------------------------------------

// Whether the document's files or another game may know nodes that aren't there.
static bool LacksNodes(const CModelDoc& document) {
    for (int i = 0; i < document.GetNodeCount(); ++i) {
        const CModelDocNode& node = *document.GetNode(i);
        if (IsPrefabWithoutDocument(node) || node.GetNameNamespace() == NAMES_UNKNOWN) return true;
    }
    return false;
}

CUtlVector<CUtlString> CModelDocSelectionSet::GetNames() const {
    CUtlVector<CUtlString> names;
    CUtlVector<CModelDocNode*> nodes;
    GetNodes(nodes);
    for (const CModelDocNode* node : nodes) names.push_back(node->GetNameWithNamespace());
    names.insert(names.end(), m_MissingNames.begin(), m_MissingNames.end());
    return names;
}

void CModelDocSelectionSet::SaveKV3(CKV3TransferSaveContext& context) const {
    CModelDocNode::SaveKV3(context);
    if (IsPrimarySelectionSet()) return;
    KeyValues3& names = AddSavedMember(context, "nodes");
    names.SetToEmptyArray();
    // With no missing names, GetNames gives just the names of nodes that are there, so they are
    // written without a lookup. Otherwise names are looked up only if the document can't lack
    // nodes, and those not found are left out.
    const bool lacksNodes = m_MissingNames.empty() || (GetDocument() && LacksNodes(*GetDocument()));
    for (const CUtlString& name : GetNames()) // a prefab may have got its file meanwhile
        if (lacksNodes || (GetDocument() && GetDocument()->FindNodeByQualifiedName(name.Get())))
            names.ArrayAddToTail()->SetString(name);
}

void CModelDocSelectionSet::LoadKV3(CKV3TransferLoadContext& context) {
    CModelDocNode::LoadKV3(context);
    const KeyValues3* names = IsPrimarySelectionSet() ? nullptr : TakeMember(context, "nodes");
    if (GetDocument() && !IsPrimarySelectionSet()) Clear(); // it takes over another set's values
    // All names start as missing. PostLoad, called below if there is a document, turns them into
    // members.
    for (int i = 0; names && i < names->GetArrayElementCount(); ++i)
        m_MissingNames.push_back(names->GetArrayElement(i)->GetString());
    if (GetDocument()) PostLoad(0);
}

void CModelDocSelectionSet::PostLoad(int) {
    // The search must come first: names that are still missing afterwards are dropped when the
    // document lacks no nodes.
    FindMissingNodes();
    if (!m_MissingNames.empty() && GetDocument() && !LacksNodes(*GetDocument())) m_MissingNames.clear();
}

void CModelDocSelectionSet::FindMissingNodes() {
    if (!GetDocument() || m_MissingNames.empty()) return;
    std::unordered_map<std::string, CModelDocNode*, NoCaseHash, NoCaseEqual> shown; // with it, by its prefab
    // A linked set looks only among the nodes shown with it, since the same name may occur
    // elsewhere in the document. If a name occurs twice there, try_emplace keeps the first.
    if (IsLinked()) {
        CUtlVector<CModelDocNode*> below;
        GetPrefab().GetChildrenOfClass("Node", ModelDocDepth::All, 0, below);
        for (CModelDocNode* node : below) shown.try_emplace(node->GetNameWithNamespace(), node);
    }
    CUtlVector<CModelDocNode*> nodes;
    CUtlVector<CUtlString> missing;
    for (const CUtlString& name : m_MissingNames) {
        const auto found = shown.find(name);
        CModelDocNode* node = found != shown.end() ? found->second : nullptr;
        if (!IsLinked()) node = GetDocument()->FindNodeByQualifiedName(name.Get());
        if (node)
            nodes.push_back(node);
        else
            missing.push_back(name);
    }
    if (nodes.empty()) return;
    const UpdateScope update(*this);
    SetNodes(nodes, SELECTION_SET_ADD);
    // With a, b and c missing and only b found, b becomes a member while a and c stay, in their
    // order.
    m_MissingNames = missing;
}

void CModelDocSelectionSet::FollowCopies(const CModelDocNode& original) {
    CUtlVector<CModelDocNode*> nodes;
    GetNodes(nodes);
    std::erase_if(nodes, [&](const CModelDocNode* node) { return !node->HasAncestor(&original); });
    if (nodes.empty()) return;
    const UpdateScope update(*this);
    SetNodes(nodes, SELECTION_SET_REMOVE);
    // Kept as names, these members can be found again by FindMissingNodes once nodes with the same
    // names stand there.
    for (const CModelDocNode* node : nodes) m_MissingNames.push_back(node->GetNameWithNamespace());
}

const CModelDocNode& CModelDocSelectionSet::GetPrefab() const {
    const CModelDocNode* prefab = this;
    while (prefab->IsLinked() && !prefab->IsPrefab() && prefab->GetParent()) prefab = prefab->GetParent();
    return *prefab;
}

// A prefab's set names nodes of the prefab's document; where it is shown, it names those that are shown with it.
CModelDocNode* CModelDocSelectionSet::FindCounterpart(CModelDocNode& member, const CModelDocNode& top) const {
    CModelDocNode& original = member.IsLinked() ? *member.GetLinkSource() : member;
    if (original.GetDocument() == GetDocument()) return &original;
    // The same prefab may stand here twice: the one is meant that stands where the member's does.
    const CModelDocNode* above = &GetPrefab();
    // Goes up through linked parents until `top` or an unlinked parent, then searches under each
    // counterpart on the way back. If a parent has no counterpart, neither has the member.
    if (member.IsLinked() && member.GetParent() && member.GetParent() != &top && member.GetParent()->IsLinked())
        above = FindCounterpart(*member.GetParent(), top);
    return above ? original.FindLinkedNodeUnder(above) : nullptr;
}

void CModelDocSelectionSet::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    if (const auto* set = dynamic_cast<const CModelDocSelectionSet*>(&source)) {
        if (flags & COPY_OTHER_DOCUMENT) {
            // The nodes here have the same names, and may still be to come: the document looks for them at the end.
            Clear();
            m_MissingNames = set->GetNames();
        } else {
            std::vector<CModelDocAtomReference> members(set->m_Members.begin(), set->m_Members.end());
            CUtlVector<CUtlString> missing = set->m_MissingNames;
            // What undo keeps has the very same members.
            const bool isLink = GetDocument() && set->GetDocument() && (IsLinked() || set->IsLinked());
            for (size_t i = 0; isLink && i < members.size(); ++i) {
                CModelDocAtom* atom = members[i].m_hAtom.Resolve();
                CModelDocNode* original = atom ? atom->GetNode() : nullptr;
                const CModelDocNode* node = original ? FindCounterpart(*original, set->GetPrefab()) : nullptr;
                // Only the handle is replaced; the rest of the reference stays. An empty handle
                // doesn't resolve, so SetReferences skips it, and the name kept below stands in
                // for the member.
                members[i].m_hAtom = node ? node->GetHandle() : CModelDocAtomHandle();
                // Documents of prefabs don't show the prefabs inside.
                if (!node && original && original->GetDocument()) missing.push_back(original->GetNameWithNamespace());
            }
            SetReferences(members, SELECTION_SET_REPLACE);
            // Must follow SetReferences, whose Clear empties m_MissingNames.
            m_MissingNames = missing;
            if (isLink) FindMissingNodes();
        }
    }
    CModelDocNode::CopyFrom(source, flags);
}

bool CModelDocSelectionSet::GetDisplayText(CUtlString* text, int) const {
    // Counts references; names in m_MissingNames aren't included.
    text->Format("Selection [%d nodes]", m_Members.Count());
    return true;
}
