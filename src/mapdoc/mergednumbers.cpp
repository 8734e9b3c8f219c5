#include "mapdoc/mergednumbers.h"

#include "mapdoc/gamedata/infonodes.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/mapworld.h"

#include <climits>
#include <map>
#include <unordered_set>

static constexpr const char* kInfoNumber = "nodeid";

// The list is kept by reference, so it must outlive the call of Follow.
CMergedNumbers::CMergedNumbers(const CUtlVector<CMapNode*>& nodes) : m_Nodes(nodes) {
    std::unordered_map<int, const CMapNode*> byNumber, infoNodes;
    // With no twins this stays INT_MAX, so no node counts as higher. For the numbers 2, 5, 5 and 7
    // it becomes 5, and only the 7 is higher.
    int lastTaken = INT_MAX;
    for (CMapNode* node : nodes) {
        const int number = node->m_nNodeID;
        // Numbers up to 1 may repeat. A third node with the number is paired with the first again,
        // not with the second.
        if (const auto [first, isNew] = byNumber.try_emplace(number, node); number > 1 && !isNew) {
            m_Twins.push_back({first->second, node, number, false});
            node->m_nNodeID = 0;
            lastTaken = lastTaken == INT_MAX ? number : std::max(lastTaken, number);
        }
        auto* entity = ElementCast<CMapGameDataNode>(node);
        // Zero stands for anything that isn't an info node, and is never treated as shared.
        const int infoNumber = entity && IsInfoNode(*entity) ? entity->GetKeyValueInt(kInfoNumber) : 0;
        if (const auto [first, isNew] = infoNodes.try_emplace(infoNumber, node); infoNumber > 0 && !isNew) {
            m_Twins.push_back({first->second, node, infoNumber, true});
            SetOwnKeyInt(*entity, kInfoNumber, 0);
        }
    }
    for (const CMapNode* node : nodes)
        if (node->m_nNodeID > lastTaken) m_WithHigherNumbers.push_back(node);
}

CMergedNumbers::~CMergedNumbers() {
    for (const Twins_t& twins : m_Twins)
        if (twins.before) g_pDataModel->DestroyElement(twins.before->GetHandle());
}

// Of two nodes with the same number, each person has added one. So what stands below their parents was added by one of
// the two as well, which tells of further parents.
void CMergedNumbers::FindPeople() {
    std::unordered_map<const CMapNode*, std::vector<const CMapNode*>> others; // by a parent, those of the other person
    for (const Twins_t& twins : m_Twins) {
        const CMapNode *first = twins.first->GetParent(), *later = twins.later->GetParent();
        // Each pair links two parents as belonging to different people. Both directions are
        // needed, as the search below may arrive from either side.
        others[first].push_back(later);
        others[later].push_back(first);
    }
    for (const CMapNode* node : m_WithHigherNumbers) { // who has added more nodes than the other, who is null here
        others[node->GetParent()].push_back(nullptr);
        others[nullptr].push_back(node->GetParent());
    }
    int pairs = 0;
    for (const Twins_t& twins : m_Twins) {
        // Parents reached by an earlier search keep their person. The counter may skip values,
        // which is harmless because only equality and sign matter.
        if (!m_People.try_emplace(twins.first->GetParent(), ++pairs).second) continue;
        for (std::vector<const CMapNode*> found{twins.first->GetParent()}; !found.empty();) {
            const CMapNode* parent = found.back();
            found.pop_back();
            // Each link flips the sign. If one pair links the parents left and right, and another
            // right and far, then left is 1, right is -1 and far is 1 again. The first sign that a
            // parent gets stays.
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
    // The list runs from the nearest parent to the top, so the first hit and all behind it are
    // shared. For group and world, a hit at group gives 2 and one at world gives 1.
    for (const CMapNode* node = b.GetParent(); node; node = node->GetParent())
        if (const auto common = std::ranges::find(above, node); common != above.end()) return int(above.end() - common);
    return 0;
}

bool CMergedNumbers::IsLaterMeant(const Twins_t& twins, const CMapNode* parent, bool isRenumbered) const {
    const int person = GetPersonBelow(parent), first = GetPersonBelow(twins.first->GetParent()),
              later = GetPersonBelow(twins.later->GetParent());
    // People decide only when they tell the twins apart and this parent belongs to one of them.
    // Twins below the same parent fall through to nearness.
    if (person && first != later && (person == first || person == later)) return person == later;
    // A tie goes to the first one: 3 > 3 fails. For a renumbered node it is 4 > 3, so the later
    // one wins.
    return CountCommonParents(parent, *twins.later) + isRenumbered > CountCommonParents(parent, *twins.first);
}

static CMapNode* CreateStandIn(const CMapNode& node, int number, bool isInfoNumber) {
    if (!isInfoNumber) {
        auto* standIn = static_cast<CMapNode*>(g_pDataModel->CreateElement<CMapNode>("", {}));
        standIn->m_nNodeID = number;
        return standIn;
    }
    // The number sits in a key of the entity here, so a copy of the entity is needed rather than a
    // bare node.
    CMapNode* standIn = node.CreateCopy({});
    standIn->m_nNodeID = INT_MIN; // that nobody names
    SetOwnKeyInt(static_cast<CMapGameDataNode&>(*standIn), kInfoNumber, number);
    return standIn;
}

CMapNode::CloneMap CMergedNumbers::FindMeant(const Candidates_t& candidates, const CMapNode* parent,
                                             bool isRenumbered) const {
    // Of three nodes with the same number, the second or the third.
    std::map<std::pair<int, bool>, std::pair<int, Twins_t*>> nearest;
    for (Twins_t* twins : candidates) {
        if (!IsLaterMeant(*twins, parent, isRenumbered)) continue;
        const int common = CountCommonParents(parent, *twins->later);
        // The flag is part of the key, so node number 12 and info number 12 are chosen separately.
        // On equal nearness the earlier candidate stays.
        auto& [mostCommon, found] = nearest[{twins->number, twins->isInfoNumber}];
        if (found && common <= mostCommon) continue;
        mostCommon = common;
        found = twins;
    }
    CMapNode::CloneMap meant;
    for (const auto& [number, entry] : nearest) {
        Twins_t& twins = *entry.second;
        // Made once per pair and reused by later calls.
        if (!twins.before) twins.before = CreateStandIn(*twins.later, twins.number, twins.isInfoNumber);
        meant.emplace(twins.before, twins.later);
    }
    return meant;
}

void CMergedNumbers::Follow() {
    if (m_Twins.empty()) return;
    // Has to come before FindMeant, which asks for people through IsLaterMeant.
    FindPeople();
    std::unordered_set<const CMapNode*> renumbered;
    std::unordered_map<int, Candidates_t> byNumber;
    std::unordered_map<const CMapNode*, Candidates_t> byParent;
    for (Twins_t& twins : m_Twins) {
        renumbered.insert(twins.later);
        byNumber[twins.number].push_back(&twins);
        byParent[twins.later->GetParent()].push_back(&twins);
    }
    // Nodes below one parent share the answer, which differs only by whether the asking node was
    // renumbered.
    std::map<std::pair<const CMapNode*, bool>, CMapNode::CloneMap> meantBelow;
    for (CMapNode* node : m_Nodes) {
        const bool isRenumbered = renumbered.contains(node);
        if (auto* entity = ElementCast<CMapGameDataNode>(node)) {
            Candidates_t named;
            for (const int number : GetNamedNumbers(*entity))
                if (const auto found = byNumber.find(number); found != byNumber.end())
                    named.insert(named.end(), found->second.begin(), found->second.end());
            const CMapNode::CloneMap meant = FindMeant(named, node->GetParent(), isRenumbered);
            // Entities are matched by the numbers they name, so they skip the search by parent
            // below.
            if (!meant.empty()) node->RemapReferences(meant, false);
            continue;
        }
        // Parts of terrains name others beside them, and groups of them also what they hold.
        for (const CMapNode* parent :
             {static_cast<const CMapNode*>(node->GetParent()), static_cast<const CMapNode*>(node)}) {
            // Only pairs whose later node stands directly below this parent are candidates.
            const auto candidates = byParent.find(parent);
            if (candidates == byParent.end()) continue;
            const auto [meant, isNew] = meantBelow.try_emplace({parent, isRenumbered});
            if (isNew) meant->second = FindMeant(candidates->second, parent, isRenumbered);
            if (!meant->second.empty()) node->RemapReferences(meant->second, false);
        }
    }
}
