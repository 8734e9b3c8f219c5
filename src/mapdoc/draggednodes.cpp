#include "mapdoc/draggednodes.h"

#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/gamedata/infonodes.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/mapworld.h"

namespace {

// The nodes of a step that have gone from one map to another. What they were stands in for the sources that copies
// have, and so references follow as in these.
struct Drag_t {
    uint64_t step = 0;
    DmElementHandle_t from, to;
    struct Node_t {
        DmElementHandle_t before, node; // before has its old numbers
    };
    std::vector<Node_t> nodes;
    std::vector<DmElementHandle_t> referrers{}; // among them
};

Drag_t& GetDrag() {
    static auto& drag = *new Drag_t;
    return drag;
}

CMapNode* KeepNumbers(const CMapNode& node) {
    const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
    CMapNode* before =
        entity && IsInfoNode(*entity) ? node.CreateCopy({}) : g_pDataModel->CreateElement<CMapNode>("", {});
    if (before) before->m_nNodeID = int(node.m_nNodeID);
    return before;
}

} // namespace

CDraggedNodes::CDraggedNodes(const CMapNode& top, CMapWorld& to) {
    const CDisableUndo disableUndo;
    const CMapWorld& from = *top.GetOwningWorld();
    to.AvoidNodeIDsOf(from); // else a new number could be taken for an old one
    Drag_t& drag = GetDrag();
    if (drag.step != g_pDataModel->GetOpenStep() || drag.from != from.GetHandle() || drag.to != to.GetHandle()) {
        for (const Drag_t::Node_t& old : drag.nodes) g_pDataModel->DestroyElement(old.before);
        drag = {g_pDataModel->GetOpenStep(), from.GetHandle(), to.GetHandle(), {}};
    }
    m_nFirst = drag.nodes.size();
    CUtlVector<CMapNode*> nodes = top.GetAllChildren(MAPWALK_SKIP_WORLDS);
    nodes.push_back(const_cast<CMapNode*>(&top));
    for (const CMapNode* node : nodes)
        if (const CMapNode* before = KeepNumbers(*node)) drag.nodes.push_back({before->GetHandle(), node->GetHandle()});
}

// Whether it may name others by their numbers. Thousands of others may be dragged one by one.
static bool MayRefer(const CMapNode& node) {
    const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
    if (!entity) return node.GetTypeString() != TextView("CMapMesh") && node.GetTypeString() != TextView("CMapGroup");
    const CFGDClass* gameClass = entity->GetGameClass();
    return !entity->GetAssetKeys().empty() ||
           (gameClass && std::ranges::any_of(gameClass->m_Variables, [](const CFGDVariable* variable) {
                const FGDType type = variable->m_Type.type;
                return type == FGD_NODE_ID || type == FGD_NODE_ID_LIST || type == FGD_NODE_DEST;
            }));
}

static void TakeFreeNumber(CMapGameDataNode& infoNode) {
    CMapWorld& world = *infoNode.GetOwningWorld();
    const CUtlString number = infoNode.GetKeyValue("nodeid") ? infoNode.GetKeyValue("nodeid") : "";
    if (world.FindEntitiesByKeyValue("nodeid", number.c_str()).Count() > 1)
        SetOwnKeyInt(infoNode, "nodeid", world.TakeNextEntityNodeID());
}

void CDraggedNodes::Follow() const {
    Drag_t& drag = GetDrag();
    const auto find = [&](size_t first) {
        CMapNode::CloneMap nodes;
        for (size_t i = first; i < drag.nodes.size(); ++i) {
            auto* node = g_pDataModel->GetElement<CMapNode>(drag.nodes[i].node);
            const auto* before = g_pDataModel->GetElement<CMapNode>(drag.nodes[i].before);
            const CMapWorld* world = node ? node->GetOwningWorld() : nullptr;
            if (before && world && world->GetHandle() == drag.to) nodes[before] = node;
        }
        return nodes;
    };
    const CMapNode::CloneMap added = find(m_nFirst);
    std::vector<CMapNode*> referrers;
    for (size_t i = m_nFirst; i < drag.nodes.size(); ++i) { // always in the same order
        const auto found = added.find(g_pDataModel->GetElement<CMapNode>(drag.nodes[i].before));
        if (found == added.end()) continue;
        CMapNode* node = found->second;
        if (auto* entity = ElementCast<CMapGameDataNode>(node); entity && IsInfoNode(*entity)) TakeFreeNumber(*entity);
        if (MayRefer(*node)) referrers.push_back(node);
    }
    for (const DmElementHandle_t handle : drag.referrers)
        if (auto* earlier = g_pDataModel->GetElement<CMapNode>(handle); earlier && earlier->GetOwningWorld())
            earlier->RemapReferences(added, false);
    const CMapNode::CloneMap all = referrers.empty() ? CMapNode::CloneMap() : find(0);
    for (CMapNode* node : referrers) {
        node->RemapReferences(all, false);
        drag.referrers.push_back(node->GetHandle());
    }
}
