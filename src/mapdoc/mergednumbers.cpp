#include "mapdoc/mergednumbers.h"

#include "mapdoc/gamedata/infonodes.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/mapworld.h"

#include <climits>
#include <map>
#include <unordered_set>

static constexpr const char* kInfoNumber = "nodeid";

CMergedNumbers::CMergedNumbers(const CUtlVector<CMapNode*>& nodes) : m_Nodes(nodes) {
    std::unordered_map<int, const CMapNode*> byNumber, infoNodes;
    int lastTaken = INT_MAX;
    for (CMapNode* node : nodes) {
        const int number = node->m_nNodeID;
        const auto [first, isNew] = byNumber.try_emplace(number, node);
        const bool isTaken = number > 1 && !isNew;

        auto* entity = ElementCast<CMapGameDataNode>(node);
        const int infoNumber = entity && IsInfoNode(*entity) ? entity->GetKeyValueInt(kInfoNumber) : 0;
        const auto [firstInfo, isNewInfo] = infoNodes.try_emplace(infoNumber, node);
        const bool isInfoTaken = infoNumber > 0 && !isNewInfo;
        if (!isTaken && !isInfoTaken) continue;

        CMapNode* before =
            isInfoTaken ? node->CreateCopy({}) : static_cast<CMapNode*>(g_pDataModel->CreateElement<CMapNode>("", {}));
        before->m_nNodeID = number;
        m_Twins.push_back({isTaken ? first->second : firstInfo->second, node, before});
        if (isTaken) {
            node->m_nNodeID = 0;
            lastTaken = lastTaken == INT_MAX ? number : std::max(lastTaken, number);
        }
        if (isInfoTaken) SetOwnKeyInt(*entity, kInfoNumber, 0);
    }
    for (const CMapNode* node : nodes)
        if (node->m_nNodeID > lastTaken) m_WithHigherNumbers.push_back(node);
}

CMergedNumbers::~CMergedNumbers() {
    for (const Twins_t& twins : m_Twins) g_pDataModel->DestroyElement(twins.before->GetHandle());
}

// Of two nodes with the same number, each person has added one. So what stands below their parents was added by one of
// the two as well, which tells of further parents.
void CMergedNumbers::FindPeople() {
    std::unordered_map<const CMapNode*, std::vector<const CMapNode*>> others; // by a parent, those of the other person
    for (const Twins_t& twins : m_Twins) {
        const CMapNode *first = twins.first->GetParent(), *later = twins.later->GetParent();
        others[first].push_back(later);
        others[later].push_back(first);
    }
    for (const CMapNode* node : m_WithHigherNumbers) { // who has added more nodes than the other, who is null here
        others[node->GetParent()].push_back(nullptr);
        others[nullptr].push_back(node->GetParent());
    }
    int pairs = 0;
    for (const Twins_t& twins : m_Twins) {
        if (!m_People.try_emplace(twins.first->GetParent(), ++pairs).second) continue;
        for (std::vector<const CMapNode*> found{twins.first->GetParent()}; !found.empty();) {
            const CMapNode* parent = found.back();
            found.pop_back();
            for (const CMapNode* other : others[parent])
                if (m_People.try_emplace(other, -m_People[parent]).second) found.push_back(other);
        }
    }
}

int CMergedNumbers::GetPersonBelow(const CMapNode* parent) const {
    const auto found = m_People.find(parent);
    return found == m_People.end() ? 0 : found->second;
}

// How many of the nodes above them two nodes have in common.
static int CountCommonParents(const CMapNode* a, const CMapNode& b) {
    std::vector<const CMapNode*> above;
    for (; a; a = a->GetParent()) above.push_back(a);
    for (const CMapNode* node = b.GetParent(); node; node = node->GetParent())
        if (const auto common = std::ranges::find(above, node); common != above.end()) return int(above.end() - common);
    return 0;
}

bool CMergedNumbers::IsLaterMeant(const Twins_t& twins, const CMapNode* parent, bool isRenumbered) const {
    const int person = GetPersonBelow(parent), first = GetPersonBelow(twins.first->GetParent()),
              later = GetPersonBelow(twins.later->GetParent());
    if (person && first != later && (person == first || person == later)) return person == later;
    return CountCommonParents(parent, *twins.later) + isRenumbered > CountCommonParents(parent, *twins.first);
}

CMapNode::CloneMap CMergedNumbers::FindMeantBelow(const CMapNode* parent, bool isRenumbered) const {
    CMapNode::CloneMap meant;
    std::unordered_set<int> numbers; // of three nodes with the same one, the second or the third
    for (const Twins_t& twins : m_Twins)
        if (IsLaterMeant(twins, parent, isRenumbered) && numbers.insert(twins.before->m_nNodeID).second)
            meant.emplace(twins.before, twins.later);
    return meant;
}

void CMergedNumbers::Follow() {
    if (m_Twins.empty()) return;
    FindPeople();
    std::unordered_set<const CMapNode*> renumbered;
    for (const Twins_t& twins : m_Twins) renumbered.insert(twins.later);
    std::map<std::pair<const CMapNode*, bool>, CMapNode::CloneMap> meantBelow;
    for (CMapNode* node : m_Nodes) {
        const bool isRenumbered = renumbered.contains(node);
        const auto [meant, isNew] = meantBelow.try_emplace({node->GetParent(), isRenumbered});
        if (isNew) meant->second = FindMeantBelow(node->GetParent(), isRenumbered);
        if (!meant->second.empty()) node->RemapReferences(meant->second, false);
    }
}
