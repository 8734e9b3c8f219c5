#include "mapdoc/instances/putnodes.h"

#include "datamodel/undoexchange.h"
#include "mapdoc/afterundo.h"
#include "mapdoc/instances/prefab.h"
#include "mathlib/kmatrix.h"

namespace {

struct PutNode_t {
    DmElementHandle_t prefab, parent, node;
    DmElementHandle_t first; // the node itself; later on, `node` may be a copy
    uint64_t id;             // which copies keep
    bool isInside = true;
};
using PutNodePtr = std::shared_ptr<PutNode_t>;

// Of the step that is undone or redone.
std::vector<PutNodePtr>& GetMoved() {
    static auto& moved = *new std::vector<PutNodePtr>;
    return moved;
}

void TellEdit(CMapRootElement& map) {
    map.MarkDocumentModified();
    g_pMapFileManager->PushReferenceChanges(*map.GetHolder());
}

// A copy in place of a node that is lost, but that steps of undo still name as a child.
struct StandIn_t {
    DmElementHandle_t lost, parent; // whose child that is
    CDmStrongRef copy;
};
std::vector<StandIn_t>& GetStandIns() {
    static auto& standIns = *new std::vector<StandIn_t>;
    return standIns;
}

// After the node's children have changed.
void PutStandInsInPlace(CDmElement& element) {
    auto& parent = static_cast<CMapNode&>(element);
    for (StandIn_t& one : GetStandIns()) {
        const bool isHere = parent.m_Children.Find(one.lost) >= 0, wasHere = one.parent == parent.GetHandle();
        if (isHere == wasHere) continue;
        one.parent = isHere ? parent.GetHandle() : DmElementHandle_t();
        auto* copy = g_pDataModel->GetElement<CMapNode>(one.copy);
        if (!copy) continue; // it is lost as well, until a step finds the next one
        if (isHere)
            parent.AddChild(copy);
        else if (copy->GetParent())
            copy->GetParent()->RemoveChild(copy);
        CMapRootElement* map = parent.GetMapDoc() ? parent.GetRootElement() : nullptr;
        if (map && &map->m_History != g_pDataModel->GetActiveHistory()) TellEdit(*map); // it was dragged there since
    }
}

// The copy goes on by itself, where it was.
void ForgetStandIn(DmElementHandle_t lost, CMapNode& parent) {
    const auto found = std::ranges::find(GetStandIns(), lost, &StandIn_t::lost);
    if (found == GetStandIns().end()) return;
    auto* copy = g_pDataModel->GetElement<CMapNode>(found->copy);
    if (copy && !copy->GetParent()) parent.AddChild(copy);
    GetStandIns().erase(found);
}

std::string GetPath(const CMapWorld& world) {
    const char* path = world.GetHolder() ? g_pMapFileManager->GetFilePath(*world.GetHolder()) : nullptr;
    return path ? path : "";
}

void MoveOut(CMapNode& node, CMapNode& parent, const CMapPrefab& prefab) {
    const KMatrix toParent = KMatrixFrom3x4(prefab.GetContentTransform());
    if (!parent.AddChild(&node)) return;
    node.BeginTransform(CMapNode::MOVED_BY_EDITOR);
    node.DoTransform(toParent);
    node.EndTransform();
}

void Follow(PutNode_t& put) {
    auto* prefab = g_pDataModel->GetElement<CMapPrefab>(put.prefab);
    auto* parent = g_pDataModel->GetElement<CMapNode>(put.parent);
    if (!prefab || !prefab->GetTargetRoot() || !parent || !parent->GetMapDoc()) return;
    ForgetStandIn(put.first, *parent);
    auto* node = g_pDataModel->GetElement<CMapNode>(put.node);
    const bool isNowhere = node && !node->GetMapDoc(); // the step leads to a map that was there before this one
    const bool isOutside = node && node->GetOwningWorld() == parent->GetOwningWorld();
    if (node && !isNowhere && isOutside != put.isInside) return; // the step itself has moved it
    g_pMapFileManager->UpdateReferences(*prefab->GetTargetRoot()->GetHolder());
    CMapRootElement& map = *prefab->GetTargetRoot();
    CMapNode* inside = map.m_World->FindNodeByReferenceID(put.id);
    const bool isLeftInGroup = inside && inside == node && inside->GetParent() == parent; // which is there by now
    if (put.isInside ? (inside && !isLeftInGroup) || !node : !inside) return;
    if (isNowhere && put.isInside) { // it stays there for undo
        const CUtlVector<CMapNode*> copies = prefab->GetMapDoc()->CloneObjects({&node, 1}, map.m_World);
        if (!copies.empty()) put.id = copies[0]->m_nReferenceID;
    } else if (put.isInside) {
        prefab->AddChild(node);
    } else {
        MoveOut(*inside, *parent, *prefab);
        const DmElementHandle_t before = std::exchange(put.node, inside->GetHandle());
        for (StandIn_t& one : GetStandIns()) // what it replaces may be a copy itself
            if (one.copy == before) one.copy = put.node;
        const bool isNamed = parent->m_Children.Find(put.first) >= 0;
        if (put.node != put.first)
            GetStandIns().push_back({put.first, isNamed ? put.parent : DmElementHandle_t(), CDmStrongRef(put.node)});
        if (!isNamed) parent->RemoveChild(inside); // the same step has made it
    }
    TellEdit(map);
}

// The step has taken the node out of a tree that nobody shows any more, since that of its prefab is another one now.
void RemoveWhatIsLeft(const PutNode_t& put) {
    const auto* prefab = g_pDataModel->GetElement<CMapPrefab>(put.prefab);
    const auto *node = g_pDataModel->GetElement<CMapNode>(put.node),
               *parent = g_pDataModel->GetElement<CMapNode>(put.parent);
    CMapRootElement* map = prefab ? prefab->GetTargetRoot() : nullptr;
    if (put.isInside || !map || !node || !node->GetMapDoc() || !parent ||
        node->GetOwningWorld() != parent->GetOwningWorld())
        return;
    if (GetPath(*parent->GetOwningWorld()) == GetPath(*map->m_World)) return; // its old parent has come there, too
    CMapNode* left = map->m_World->FindNodeByReferenceID(put.id);
    if (!left) return;
    left->GetParent()->RemoveChild(left);
    TellEdit(*map);
}

void FollowAll(CDmElement&) {
    for (const PutNodePtr& moved : std::vector(GetMoved())) Follow(*moved);
}
void RemoveAllThatIsLeft(CDmElement&) {
    for (const PutNodePtr& moved : std::exchange(GetMoved(), {})) RemoveWhatIsLeft(*moved);
}

// --- Drags out of what is open, and into it -------------------------------------------------------------

// The step belongs to the map that is open. By the time when it is undone, the map around it may be another one.
struct DraggedNode_t {
    DmElementHandle_t node, home; // the world of the map that is open
    std::string aroundPath;       // of the other map's file
    uint64_t id;                  // there
    bool isAtHome;
};
using DraggedNodePtr = std::shared_ptr<DraggedNode_t>;

std::vector<DraggedNodePtr>& GetDragged() {
    static auto& dragged = *new std::vector<DraggedNodePtr>;
    return dragged;
}

CMapWorld* FindWorldAround(const CMapWorld& home, const std::string& path) {
    for (const CMapWorld* level = &home; level;) {
        const CMapNode* prefab = level->GetHolder() ? level->GetHolder()->GetHolderNode() : nullptr;
        level = prefab ? prefab->GetOwningWorld() : nullptr;
        if (level && GetPath(*level) == path) return const_cast<CMapWorld*>(level);
    }
    for (CMapWorld* world : home.GetMapDoc()->GetAllWorlds())
        if (GetPath(*world) == path) return world;
    return nullptr;
}

// Of copies in the maps around, by the node in whose place they are. All steps that have dragged it lead to them.
std::unordered_multimap<DmElementHandle_t, uint64_t>& GetCopyIds() {
    static auto& ids = *new std::unordered_multimap<DmElementHandle_t, uint64_t>;
    return ids;
}

CMapNode* FindDragged(const DraggedNode_t& dragged, const CMapWorld& around) {
    if (CMapNode* node = around.FindNodeByReferenceID(dragged.id)) return node;
    const auto [begin, end] = GetCopyIds().equal_range(dragged.node);
    for (auto id = begin; id != end; ++id)
        if (CMapNode* copy = around.FindNodeByReferenceID(id->second)) return copy;
    return nullptr;
}

void FollowDragged(const DraggedNode_t& dragged) {
    auto* home = g_pDataModel->GetElement<CMapWorld>(dragged.home);
    if (!home || !home->GetMapDoc()) return;
    auto* node = g_pDataModel->GetElement<CMapNode>(dragged.node);
    const bool isNowhere = node && !node->GetMapDoc();               // it went to a map that was there before this one
    const bool hasComeHome = dragged.isAtHome && node && !isNowhere; // else it went for good with that map
    CMapWorld* around = FindWorldAround(*home, dragged.aroundPath);
    CMapNode* copy = around ? FindDragged(dragged, *around) : nullptr;
    if (!around) {
        if (hasComeHome) // perhaps the step has taken it out of a tree there, but nobody has heard of that
            g_pMapFileManager->EditUnshownMap(*home->GetMapDoc(), dragged.aroundPath, [&dragged](CMapWorld& world) {
                if (CMapNode* left = FindDragged(dragged, world)) left->GetParent()->RemoveChild(left);
            });
        else if (!dragged.isAtHome && isNowhere)
            home->AddChild(node);
        return;
    }
    if (hasComeHome && copy && copy != node) {
        copy->GetParent()->RemoveChild(copy);
    } else if (!dragged.isAtHome && !copy && isNowhere) {
        const CUtlVector<CMapNode*> copies = home->GetMapDoc()->CloneObjects({&node, 1}, around);
        if (copies.empty()) return;
        GetCopyIds().emplace(dragged.node, copies[0]->m_nReferenceID);
    } else {
        return;
    }
    TellEdit(*around->GetRootElement());
}

void FollowAllDragged(CDmElement&) {
    for (const DraggedNodePtr& dragged : std::exchange(GetDragged(), {})) FollowDragged(*dragged);
}

// As after any other edit of that map: what was undone there may have been about the node.
void ForgetUndoneSteps(CHistory& edited) {
    if (!edited.HasRedoData()) return;
    CHistory* active = g_pDataModel->GetActiveHistory();
    g_pDataModel->SetActiveHistory(&edited);
    g_pDataModel->WipeRedo();
    g_pDataModel->SetActiveHistory(active);
}

} // namespace

void RecordDraggedNode(CMapRootElement& from, CMapRootElement& to, const CMapNode& node, uint64_t oldID) {
    const CHistory* history = g_pDataModel->GetActiveHistory();
    const bool isAtHome = history == &to.m_History;
    if (!g_pDataModel->IsUndoEnabled() || (!isAtHome && history != &from.m_History)) return;
    CMapRootElement &home = isAtHome ? to : from, &around = isAtHome ? from : to;
    ForgetUndoneSteps(around.m_History);
    const std::string path = GetPath(*around.m_World);
    if (path.empty() || !g_pMapFileManager->IsShownIn(path.c_str(), *home.m_World)) return;
    const auto dragged = std::make_shared<DraggedNode_t>(DraggedNode_t{
        node.GetHandle(), home.m_World.GetHandle(), path, isAtHome ? oldID : uint64_t(node.m_nReferenceID), isAtHome});
    g_pDataModel->AddUndoElement(std::make_unique<CUndoExchange>("CUndoDraggedNode", [dragged] {
        dragged->isAtHome = !dragged->isAtHome;
        GetDragged().push_back(dragged);
        if (const CDmElement* home = g_pDataModel->GetElement(dragged->home))
            CallAfterUndo(*home, &FollowAllDragged, true);
    }));
}

void RecordPutNode(CMapPrefab& prefab, const CMapNode& parent, const CMapNode& node) {
    if (!g_pDataModel->IsUndoEnabled()) return;
    const auto put = std::make_shared<PutNode_t>(
        PutNode_t{prefab.GetHandle(), parent.GetHandle(), node.GetHandle(), node.GetHandle(), node.m_nReferenceID});
    g_pDataModel->AddUndoElement(std::make_unique<CUndoExchange>("CUndoPutNode", [put] {
        put->isInside = !put->isInside;
        GetMoved().push_back(put);
        const CDmElement* shown = g_pDataModel->GetElement(put->prefab);
        if (!shown) return;
        CallAfterUndo(*shown, &FollowAll);
        CallAfterUndo(*shown, &RemoveAllThatIsLeft, true);
    }));
}

void FollowLostNodes(const CMapNode& parent) {
    if (!GetStandIns().empty()) CallAfterUndo(parent, &PutStandInsInPlace);
}
