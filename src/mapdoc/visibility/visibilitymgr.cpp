/*
 * Keeps two parallel lists, nodes and their hidden flags, and refreshes the visibility of nodes
 * whose flags change. Lookups go through m_Indexes, which is built on demand and cleared when the
 * node list changes. While a file is written the lists are cut down to what belongs in it, and
 * PostSaveToFile has to follow to bring back the whole. During such rewriting m_bFiltering keeps
 * nodes from being refreshed.
 */
#include "mapdoc/visibility/visibilitymgr.h"

#include "mapdoc/mapdoc.h"

CLASS(CVisibilityMgr, CMapNode)

int CVisibilityMgr::FindNodeIndex(const CMapNode* node) const {
    // An empty map means that it has to be built. If a node is listed twice, its first place
    // counts.
    if (m_Indexes.empty())
        for (int i = 0; i < m_Nodes.Count(); ++i) m_Indexes.emplace(m_Nodes[i], i);
    const auto found = node ? m_Indexes.find(node->GetHandle()) : m_Indexes.end();
    return found == m_Indexes.end() ? -1 : found->second;
}

void CVisibilityMgr::OnAttributeChanged(CDmAttribute* attribute) {
    CMapNode::OnAttributeChanged(attribute);
    // Undo and files change the list as well, often thousands of times, and each clearing goes through all buckets.
    if (attribute == m_Nodes.GetAttribute() && !m_Indexes.empty()) m_Indexes.clear();
}

void CVisibilityMgr::OnAttributeArrayElementAdded(CDmAttribute* attribute, int first, int last) {
    CMapNode::OnAttributeArrayElementAdded(attribute, first, last);
    if (m_bFiltering || attribute != m_HiddenFlags.GetAttribute()) return;
    // The lists change one after the other, so flags may exist for a moment without a node at the
    // same index.
    for (int i = first; i <= std::min(last, m_Nodes.Count() - 1); ++i) m_Changed.push_back(m_Nodes[i]);
    if (!RefreshAfterUndo()) RefreshChangedNodes(); // a step may change the lists thousands of times
}

void CVisibilityMgr::RefreshAfterLoadOrUndo() {
    CMapNode::RefreshAfterLoadOrUndo();
    RefreshChangedNodes();
}

void CVisibilityMgr::RefreshChangedNodes() {
    // Taken out first, so that nodes added during the refreshes wait for the next call.
    for (const DmElementHandle_t handle : std::exchange(m_Changed, {})) {
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        if (CMapDoc* document = node ? node->GetMapDoc() : nullptr) document->RefreshNodeVisibilityTree(node);
    }
}

int CVisibilityMgr::GetHiddenFlags(const CMapNode* node) const {
    const int index = FindNodeIndex(node);
    return index >= 0 && index < m_HiddenFlags.Count() ? m_HiddenFlags[index] : 0;
}

void CVisibilityMgr::SetHiddenFlags(CMapNode* node, int flags) {
    // Flags of 0 for an unlisted node end here too, without adding an entry.
    if (!node || node->GetFileId() != GetFileId() || GetHiddenFlags(node) == flags) return;
    int index = FindNodeIndex(node);
    if (index < 0) {
        // Adding to m_Nodes makes OnAttributeChanged clear the map. It is held aside meanwhile and
        // put back with the new entry, which saves building it again for each node.
        std::unordered_map<DmElementHandle_t, int> indexes = std::move(m_Indexes);
        // Evens out the lists first, so that the new flag and the new node get the same index. The
        // flag is 0 until Set below, which comes when both are in place.
        m_HiddenFlags.SetCount(m_Nodes.Count());
        m_HiddenFlags.AddToTail(0);
        index = m_Nodes.AddToTail(node->GetHandle());
        indexes.emplace(node->GetHandle(), index);
        m_Indexes = std::move(indexes); // thousands may be hidden at once
    }
    m_HiddenFlags.Set(index, flags);
}

// The lists are replaced after the last call of keep, because keep may look up flags in them.
template <class Keep> void CVisibilityMgr::Filter(Keep&& keep) {
    std::vector<DmElementHandle_t> nodes;
    std::vector<int> flags;
    for (int i = 0; i < std::min(m_Nodes.Count(), m_HiddenFlags.Count()); ++i)
        if (const CMapNode* node = m_Nodes.GetElement(i); node && keep(*node)) {
            nodes.push_back(m_Nodes[i]);
            flags.push_back(m_HiddenFlags[i]);
        }
    m_bFiltering = true;
    m_Nodes.CopyArray(nodes);
    m_HiddenFlags.CopyArray(flags);
    m_bFiltering = false;
}

// Bit 4 is dropped on loading: 5 becomes 1. A node with 4 alone isn't written at all.
static constexpr int kFlagsOfFiles = ~4;

// Nodes that were deleted are still there for undo, but not for the file. Nor are those that are shown again: the text
// of a node moves when another element refers to it.
void CVisibilityMgr::PreSaveToFile() {
    CMapNode::PreSaveToFile();
    m_Saved.clear();
    for (int i = 0; i < std::min(m_Nodes.Count(), m_HiddenFlags.Count()); ++i)
        m_Saved.emplace_back(m_Nodes[i], m_HiddenFlags[i]);
    Filter([this](const CMapNode& node) {
        return node.GetParent() && node.ShouldSaveToFile() && (GetHiddenFlags(&node) & kFlagsOfFiles);
    });
}

void CVisibilityMgr::PostSaveToFile() {
    // Both lists are refilled in their old order without refreshing nodes, since what is displayed
    // didn't change while saving.
    m_bFiltering = true;
    m_Nodes.RemoveAll();
    m_HiddenFlags.RemoveAll();
    for (const auto& [node, flags] : std::exchange(m_Saved, {})) {
        m_Nodes.AddToTail(node);
        m_HiddenFlags.AddToTail(flags);
    }
    m_bFiltering = false;
    CMapNode::PostSaveToFile();
}

void CVisibilityMgr::PostLoadFromFile() {
    CMapNode::PostLoadFromFile();
    // Entries whose node is in no world, or belongs to another file, are dropped before the flags
    // are masked.
    Filter([this](const CMapNode& node) { return node.GetParentWorld() && node.GetFileId() == GetFileId(); });
    m_bFiltering = true;
    for (int i = 0; i < m_HiddenFlags.Count(); ++i) m_HiddenFlags.Set(i, m_HiddenFlags[i] & kFlagsOfFiles);
    m_bFiltering = false;
}
