#include "mapdoc/draggednodes.h"

#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/gamedata/infonodes.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/mapworld.h"

#include <array>
#include <ranges>
#include <set>

namespace {

// That of the node, and the one by which characters find it.
using Numbers_t = std::array<int, 2>;

// An info node with the id 12 and the key nodeid 5 gives {12, 5}. For other nodes both are the id.
Numbers_t GetNumbers(const CMapNode& node) {
    const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
    const int id = node.m_nNodeID;
    return {id, entity && IsInfoNode(*entity) ? entity->GetKeyValueInt("nodeid", id) : id};
}

// The nodes of a step that have gone from one map to another. What they were stands in for the sources that copies
// have, and so references follow as in these. Thousands may be dragged one by one, and each goes on only to those that
// may name it.
struct Drag_t {
    uint64_t step = 0;
    DmElementHandle_t from, to;
    struct Node_t {
        DmElementHandle_t before, node; // before has its old numbers
        Numbers_t numbers;              // the same
    };
    std::vector<Node_t> nodes{};
    using Places_t = std::vector<size_t>;                                // among them
    std::unordered_map<int, Places_t> withNumber{}, entitiesWhichName{}; // by old numbers
    Places_t otherReferrers{};

    void Add(const CMapNode& before, const CMapNode& node) {
        const Numbers_t numbers = GetNumbers(node);
        // The size before push_back is the index of the new node. If both numbers are equal it is
        // listed twice, which Follow evens out by gathering places in sets.
        for (const int number : numbers) withNumber[number].push_back(nodes.size());
        nodes.push_back({before.GetHandle(), node.GetHandle(), numbers});
    }
    // Null: it has left the other map again.
    CMapNode* FindNode(size_t place) const {
        auto* node = g_pDataModel->GetElement<CMapNode>(nodes[place].node);
        const CMapWorld* world = node ? node->GetOwningWorld() : nullptr;
        // The map's side is checked each time, because a node may have been dragged on or back
        // since it was added.
        return world && world->GetHandle() == to ? node : nullptr;
    }
    template <class Places> CMapNode::CloneMap FindAll(const Places& places) const {
        CMapNode::CloneMap found;
        for (const size_t place : places)
            if (const auto* before = g_pDataModel->GetElement<CMapNode>(nodes[place].before))
                if (CMapNode* node = FindNode(place)) found[before] = node;
        return found;
    }
};

Drag_t& GetDrag() {
    // Isn't deleted at exit, so no destructor runs then. The content stays until a drag with
    // another step or other worlds replaces it.
    static auto& drag = *new Drag_t;
    return drag;
}

CMapNode* KeepNumbers(const CMapNode& node) {
    const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
    // Only info nodes need a full copy, as their second number is in their keys. For others an
    // empty node that carries the id is enough.
    CMapNode* before =
        entity && IsInfoNode(*entity) ? node.CreateCopy({}) : g_pDataModel->CreateElement<CMapNode>("", {});
    // CreateCopy leaves the id out, so it is set here for both kinds.
    if (before) before->m_nNodeID = int(node.m_nNodeID);
    return before;
}

// What the entity's keys say. Nothing: there may be more than these.
std::optional<std::set<int>> FindNamedNumbers(const CMapGameDataNode& entity) {
    std::set<int> numbers;
    // An empty optional means that the keys don't tell everything, while an empty set means that
    // the entity names no node.
    if (!entity.GetAssetKeys().empty()) return {};
    if (!entity.GetGameClass()) return numbers;
    for (const CFGDVariable* variable : entity.GetGameClass()->m_Variables) {
        const FGDType type = variable->m_Type.type;
        if (type != FGD_NODE_ID && type != FGD_NODE_ID_LIST && type != FGD_NODE_DEST) continue;
        const char* value = entity.GetKeyValue(variable->m_Name.c_str());
        for (const CUtlString& word : K_SplitString(value ? value : "", " ,")) numbers.insert(K_atoi(word));
    }
    return numbers;
}

void TakeFreeNumber(CMapGameDataNode& infoNode) {
    CMapWorld& world = *infoNode.GetOwningWorld();
    const CUtlString number = infoNode.GetKeyValue("nodeid") ? infoNode.GetKeyValue("nodeid") : "";
    // The node is in the new world already and counts itself, so 1 means that its number is free
    // and 2 that another has it too.
    if (world.FindEntitiesByKeyValue("nodeid", number.c_str()).Count() > 1)
        SetOwnKeyInt(infoNode, "nodeid", world.TakeNextEntityNodeID());
}

} // namespace

CDraggedNodes::CDraggedNodes(const CMapNode& top, CMapWorld& to) {
    const CDisableUndo disableUndo;
    const CMapWorld& from = *top.GetOwningWorld();
    to.AvoidNodeIDsOf(from); // else a new number could be taken for an old one
    Drag_t& drag = GetDrag();
    if (drag.step != g_pDataModel->GetOpenStep() || drag.from != from.GetHandle() || drag.to != to.GetHandle()) {
        for (const Drag_t::Node_t& old : drag.nodes) g_pDataModel->DestroyElement(old.before);
        drag = {g_pDataModel->GetOpenStep(), from.GetHandle(), to.GetHandle()};
    }
    m_nFirst = drag.nodes.size();
    CUtlVector<CMapNode*> nodes = top.GetAllChildren(MAPWALK_SKIP_WORLDS);
    nodes.push_back(const_cast<CMapNode*>(&top));
    for (const CMapNode* node : nodes)
        if (const CMapNode* before = KeepNumbers(*node)) drag.Add(*before, *node);
}

void CDraggedNodes::Follow() const {
    Drag_t& drag = GetDrag();
    const size_t count = drag.nodes.size();
    // Another drag may have replaced the shared one since the constructor ran. If m_nFirst is 40
    // and only 5 nodes are there now, the range is 5 to 5, which is empty.
    const auto places = std::views::iota(std::min(m_nFirst, count), count); // always in the same order
    std::set<size_t> earlier(drag.otherReferrers.begin(), drag.otherReferrers.end());
    for (const size_t place : places) {
        // Before any remapping, so that references take over the final number. The lookup below
        // isn't disturbed, as it uses the old numbers that Add has stored.
        if (auto* entity = ElementCast<CMapGameDataNode>(drag.FindNode(place)); entity && IsInfoNode(*entity))
            TakeFreeNumber(*entity);
        for (const int number : drag.nodes[place].numbers)
            if (const auto naming = drag.entitiesWhichName.find(number); naming != drag.entitiesWhichName.end())
                earlier.insert(naming->second.begin(), naming->second.end());
    }
    // Nodes that came earlier have been remapped to each other before, and only need the new ones.
    const CMapNode::CloneMap added = earlier.empty() ? CMapNode::CloneMap() : drag.FindAll(places);
    for (const size_t place : earlier)
        if (CMapNode* node = drag.FindNode(place)) node->RemapReferences(added, false);

    CMapNode::CloneMap all; // only if somebody needs it
    for (const size_t place : places) {
        CMapNode* node = drag.FindNode(place);
        // Without this they would count as nodes that may refer to anything, and be remapped again
        // with each node that is dragged after them.
        if (!node || node->GetTypeString() == TextView("CMapMesh") || node->GetTypeString() == TextView("CMapGroup"))
            continue;
        const auto* entity = ElementCast<CMapGameDataNode>(node);
        const std::optional<std::set<int>> named = entity ? FindNamedNumbers(*entity) : std::nullopt;
        if (!named) {
            if (all.empty()) all = drag.FindAll(std::views::iota(size_t(0), count));
            // Remembered, because it may also refer to a node that comes later in this drag.
            drag.otherReferrers.push_back(place);
            node->RemapReferences(all, false);
            continue;
        }
        std::set<size_t> known;
        for (const int number : *named) {
            // Also noted when no node with this number has come yet. If one does, a later Follow
            // finds this entity by it.
            drag.entitiesWhichName[number].push_back(place);
            if (const auto with = drag.withNumber.find(number); with != drag.withNumber.end())
                known.insert(with->second.begin(), with->second.end());
        }
        if (!known.empty()) node->RemapReferences(drag.FindAll(known), false);
    }
}
