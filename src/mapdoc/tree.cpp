// Parents and children. Who is whose child is said by the attribute "children" alone, which files and undo change, too.

#include "mapdoc/afterundo.h"
#include "mapdoc/dirtyplaces.h"
#include "mapdoc/draggednodes.h"
#include "mapdoc/instances/opencontent.h"
#include "mapdoc/instances/putnodes.h"
#include "mapdoc/instances/storedplaces.h"
#include "mapdoc/ownelements.h"
#include "mapdoc/savedselection.h"
#include "morv0/logging.h"

#include <set>
#include <unordered_set>

// --- Looking around -------------------------------------------------------------------------------------

bool CMapNode::HasAncestor(const CMapNode* node) const {
    for (const CMapNode* level = this; level; level = level->m_pParent)
        if (level == node) return true;
    return false;
}

bool CMapNode::IsInside(const CMapNode* other) const {
    std::vector<const CMapNode*> open{this}, seen; // the latter only those that instances show
    while (!open.empty()) {
        const CMapNode* level = open.back();
        open.pop_back();
        for (; level; level = level->m_pParent) {
            if (level == other) return true;
            const auto instances = level->GetReferencingInstances();
            if (instances.empty()) continue;
            if (std::ranges::count(seen, level)) break;
            seen.push_back(level);
            open.insert(open.end(), instances.begin(), instances.end());
        }
    }
    return false;
}

CMapWorld* CMapNode::GetOwningWorld() const {
    return IsWorld() ? static_cast<CMapWorld*>(const_cast<CMapNode*>(this)) : m_pWorld;
}

CMapWorld* CMapNode::GetParentWorld() const { return m_pWorld; }

CMapDoc* CMapNode::GetMapDoc() const {
    const CMapWorld* world = GetOwningWorld();
    while (world && world->m_pParent) world = world->m_pWorld;
    const IMapFileReference* holder = world ? world->GetHolder() : nullptr;
    return holder ? holder->GetHolderDocument() : nullptr;
}

CMapRootElement* CMapNode::GetRootElement() const {
    if (const CMapWorld* world = GetOwningWorld())
        for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(world->GetHandle()))
            if (auto* root = ElementCast<CMapRootElement>(attribute.GetOwner()); root && root->m_World == world)
                return root;
    return nullptr;
}

CUtlVector<CMapNode*> CMapNode::GetChildNodes() const {
    CUtlVector<CMapNode*> children;
    ForEachChildNode([&](CMapNode& child) { children.push_back(&child); });
    return children;
}

int CMapNode::GetChildIndex(const CMapNode* child) const {
    return child && child->m_pParent == this ? m_Children.Find(child->GetHandle()) : -1;
}

static bool IsSkipped(const CMapNode& node, uint32_t walk) {
    const auto* world = node.IsWorld() ? static_cast<const CMapWorld*>(&node) : nullptr;
    return (walk & MAPWALK_SKIP_WORLDS && world) ||
           (walk & MAPWALK_SKIP_TILE_WORLDS && world && world->HasTileObjects()) ||
           (walk & MAPWALK_SKIP_INSTANCE_PROXIES && node.GetInstanceKind() == MapInstanceKind::Proxy) ||
           (walk & MAPWALK_SKIP_INSTANCE_TARGETS && node.IsInstanceTarget());
}

CUtlVector<CMapNode*> CMapNode::GetAllChildren(uint32_t walk, bool childrenFirst) const {
    CUtlVector<CMapNode*> nodes;
    const auto add = [&](auto& self, const CMapNode& parent) -> void {
        parent.ForEachChildNode([&](CMapNode& child) {
            if (IsSkipped(child, walk)) return;
            if (!childrenFirst) nodes.push_back(&child);
            self(self, child);
            if (childrenFirst) nodes.push_back(&child);
        });
    };
    add(add, *this);
    return nodes;
}

// --- Changes --------------------------------------------------------------------------------------------

// What instances show is in their own world, and comes along.
static void BringTargets(CMapNode& moved) {
    CUtlVector<CMapInstance*> instances = moved.GetAllChildrenOfType<CMapInstance>(MAPWALK_SKIP_WORLDS);
    if (auto* instance = ElementCast<CMapInstance>(&moved)) instances.push_back(instance);
    for (CMapInstance* instance : instances) {
        CMapNode* target = instance->GetTarget();
        if (!target || target->IsWorld() || target->GetParentWorld() == instance->GetParentWorld()) continue;
        if (instance->GetInstanceKind() == MapInstanceKind::Regular) {
            instance->ShowNode(*target);
        } else { // its proxy chooses among what is here
            instance->SetTarget(nullptr);
            instance->GetParent()->RequestProceduralUpdate();
        }
    }
}

// All nodes that are seen through instances in the tree, each time in the same order, with the numbers of all instances
// on the way. Those are others in another map.
static std::vector<std::pair<DmElementHandle_t, std::vector<int>>> FindViews(CMapNode& top) {
    std::vector<std::pair<DmElementHandle_t, std::vector<int>>> views;
    const std::vector<CMapInstancePath> places = top.GetInstancePaths();
    if (places.empty()) return views;
    CMapInstancePath outer = places[0];
    if (top.IsInstance()) outer.pop_back();
    VisitSeenNodes(top, [&](CMapNode& node, const CMapInstancePath& inner, const matrix3x4_t&) {
        if (inner.empty()) return true;
        CMapInstancePath path = outer;
        path.insert(path.end(), inner.begin(), inner.end());
        views.emplace_back(node.GetHandle(), GetInstanceIDs(path));
        return true;
    });
    return views;
}

// Instances that stay behind go on showing what they have shown: a copy of it.
static void LeaveTargets(CMapNode& moved) {
    CUtlVector<CMapNode*> nodes = moved.GetAllChildren(MAPWALK_SKIP_WORLDS);
    nodes.push_back(&moved);
    for (CMapNode* target : nodes) {
        CUtlVector<CMapInstance*> left = target->GetReferencingInstances(MAPINSTANCE_REGULAR);
        std::erase_if(left, [&moved](const CMapInstance* instance) {
            return instance->GetParentWorld() != moved.GetParentWorld() || instance->HasAncestor(&moved);
        });
        CMapDoc* document = left.empty() ? nullptr : moved.GetMapDoc();
        if (!document) continue;
        const CUtlVector<CMapNode*> copies = document->CloneObjects({&target, 1}, moved.GetParentWorld());
        for (CMapInstance* instance : left) instance->SetTarget(copies.empty() ? nullptr : copies[0]);
    }
}

static const char* GetFileOf(const CMapWorld* world) {
    return world && world->GetHolder() ? g_pMapFileManager->GetFilePath(*world->GetHolder()) : nullptr;
}

// Two prefabs may show one map. The node is in both, and moving it from one to the other would tear the map apart.
static bool IsInSameFile(const CMapWorld* a, const CMapWorld* b) {
    const char *pathA = GetFileOf(a), *pathB = GetFileOf(b);
    return pathA && pathB && !K_stricmp_fast(pathA, pathB);
}

// Whether it shows the parent's map, or one around that, also inside of another one.
static bool ShowsMapAround(CMapNode& node, const CMapNode& parent) {
    CMapWorld* shown = GetMapShownBy(node);
    const char* path = GetFileOf(shown);
    return (path && g_pMapFileManager->IsShownIn(path, parent)) || (shown && ShowsMapAround(*shown, parent)) ||
           std::ranges::any_of(node.GetChildNodes(),
                               [&parent](CMapNode* child) { return ShowsMapAround(*child, parent); });
}

bool CMapNode::AddChild(CMapNode* child) {
    if (!child || child->m_pParent == this || IsInside(child) || !AcceptsChild(*child)) return false;
    if (child->m_pParent && !child->CanClone()) return false;           // its parent would make another one
    if (child->ShouldSaveToFile() && !ShouldSaveToFile()) return false; // it would be in no file
    CMapWorld* world = GetOwningWorld();
    CMapNode* oldParent = child->m_pParent;
    const bool isOfOtherMap = oldParent && oldParent->GetOwningWorld() != world;
    if (isOfOtherMap && (IsInSameFile(oldParent->GetOwningWorld(), world) || ShowsMapAround(*child, *this)))
        return false;
    if (isOfOtherMap) LeaveTargets(*child);
    child->m_bMoving = oldParent && !isOfOtherMap;
    CMapRootElement* root = oldParent && !child->m_bMoving ? GetRootElement() : nullptr;
    CMapRootElement* oldRoot = root ? oldParent->GetRootElement() : nullptr;
    const CMapOwnValues ownValues(root); // which the node takes, so that undo knows what it had
    const std::vector<StoredPlace_t> stored = oldParent ? FindStoredPlaces(*child) : std::vector<StoredPlace_t>();
    std::optional<CDraggedNodes> dragged;
    if (root && oldParent->GetOwningWorld()) dragged.emplace(*child, *world);
    const uint64_t oldID = child->m_nReferenceID;
    const auto views = root ? FindViews(*child) : std::vector<std::pair<DmElementHandle_t, std::vector<int>>>();
    if (oldParent) oldParent->m_Children.Remove(oldParent->m_Children.Find(child->GetHandle()));
    if (world && !child->m_bMoving) world->AssignIdentity(child);
    const int index = GetChildInsertIndex(child);
    m_Children.InsertBefore(index < 0 ? m_Children.Count() : index, child->GetHandle());
    if (!std::exchange(child->m_bMoving, false) && oldParent) {
        BringTargets(*child);
        if (oldRoot && oldRoot->m_Variables) oldRoot->m_Variables->KeepShownValues(*child);
        if (root && root->m_Variables) root->m_Variables->ApplyToTree(*child);
        const auto now = views.empty() ? views : FindViews(*child);
        for (size_t i = 0; now.size() == views.size() && i < views.size(); ++i)
            if (const auto* source = g_pDataModel->GetElement<CMapNode>(views[i].first))
                g_pDataModel->GetElement<CMapNode>(now[i].first)
                    ->TakeLookOfView(*source, views[i].second, now[i].second);
        if (dragged) dragged->Follow();
        if (oldRoot && root) {
            CloneMap moved{{child, child}};
            for (CMapNode* node : child->GetAllChildren(MAPWALK_SKIP_WORLDS)) moved.emplace(node, node);
            root->MarkCopies(*oldRoot, moved);
            RecordDraggedNode(*oldRoot, *root, *child, oldID);
        }
    }
    MoveStoredPlaces(stored, *child);
    if (const CMapDoc* document = GetMapDoc(); document && oldParent) document->FireEvent(kMapNodeReparented, child);
    return child->m_pParent == this;
}

void CMapNode::RemoveChild(CMapNode* child) {
    if (const int index = GetChildIndex(child); index >= 0) m_Children.Remove(index);
}

void CMapNode::RenameNode(const char* name) {
    const CMapWorld* world = K_stricmp_fast(GetName(), name) == 0 ? nullptr : GetParentWorld();
    SetName(world ? world->MakeUniqueNodeName(name) : CUtlString(name));
}

// --- What follows from them -----------------------------------------------------------------------------

std::vector<DmElementHandle_t> FindOwnChildren(const CMapNode& node) {
    std::vector<DmElementHandle_t> children;
    std::unordered_set<DmElementHandle_t> seen;
    for (const DmElementHandle_t handle : node.m_Children.Get()) {
        const auto* child = g_pDataModel->GetElement<CMapNode>(handle);
        if (!child || (child->GetParent() == &node && seen.insert(handle).second)) children.push_back(handle);
    }
    return children;
}

void CMapNode::OnAttributeArrayElementAdded(CDmAttribute* attribute, int first, int last) {
    if (m_bLoading || attribute != m_Children.GetAttribute()) return;
    MarkChangedByOthers();
    // Steps of two maps may both have put a node here, and others may have moved it on since.
    CallAfterUndo(*this, [](CDmElement& element) {
        auto& node = static_cast<CMapNode&>(element);
        const std::vector<DmElementHandle_t> children = FindOwnChildren(node);
        if (int(children.size()) != node.m_Children.Count()) node.SetWrittenChildren(children);
    });
    for (int i = first; i <= last; ++i)
        if (CMapNode* child = m_Children.GetElement(i))
            g_pDataModel->IsUnserializing() ? LinkRead(child) : Attach(child);
        else
            FollowLostNodes(*this);
}

void CMapNode::OnAttributeArrayElementRemoved(CDmAttribute* attribute, int first, int last) {
    if (m_bLoading || attribute != m_Children.GetAttribute()) return;
    MarkChangedByOthers();
    for (int i = first; i <= last; ++i)
        if (CMapNode* child = m_Children.GetElement(i))
            Detach(child);
        else
            FollowLostNodes(*this);
}

// Saved selections keep nodes that are deleted, but don't show them.
static void TellSavedSelections(const CMapNode& top) {
    std::set<const CObjectSelectionSetDataElement*> selections;
    const auto collect = [&](auto& self, const CMapNode& node) -> void {
        for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(node.GetHandle()))
            if (const auto* selection = ElementCast<CObjectSelectionSetDataElement>(attribute.GetOwner()))
                selections.insert(selection);
        node.ForEachChildNode([&](const CMapNode& child) { self(self, child); });
    };
    collect(collect, top);
    for (const CObjectSelectionSetDataElement* selection : selections) selection->FireContentsChanged();
}

// Each node knows its world, since everybody asks for it, and thousands of groups may stand in each other.
void CMapNode::SetParent(CMapNode* parent) {
    m_pParent = parent;
    const auto setWorld = [](auto& self, CMapNode& node, CMapWorld* world) -> void {
        if (node.m_pWorld == world) return; // so it is for all below it
        node.m_pWorld = world;
        if (!node.IsWorld()) node.ForEachChildNode([&](CMapNode& child) { self(self, child, world); });
    };
    const bool isWorld = parent && parent->IsWorld();
    setWorld(setWorld, *this, isWorld ? static_cast<CMapWorld*>(parent) : parent ? parent->m_pWorld : nullptr);
}

void CMapNode::Attach(CMapNode* child) {
    if (child->m_pParent) return; // it is there already
    child->SetParent(this);
    if (!child->m_nSelectionState) child->SetSelectionState(m_nSelectionState);
    child->OnParentChanged();
    if (!child->m_bMoving) {
        if (CMapWorld* world = GetOwningWorld()) world->AddTree(child);
        if (CMapDoc* document = GetMapDoc()) {
            document->ActivateNodeTree(child);
            if (!document->IsLoading()) TellSavedSelections(*child);
        }
    } else if (CMapDoc* document = GetMapDoc()) {
        GetOwningWorld()->ForgetEntityNames();                            // the first one of a name may be another now
        document->RefreshNodeVisibilityTree(child);                       // it may be below something hidden now
        if (!document->m_BoundsListeners.empty()) AddDirtyPlaces(*child); // or seen through other instances
        CUtlVector<CMapNode*> moved = child->GetAllChildren(MAPWALK_SKIP_WORLDS);
        moved.push_back(child);
        for (CMapNode* node : moved) { // what it is to rays and where one sees it, its parents decide
            GetOwningWorld()->OnNodeChangedInWorld(*node);
            node->InvalidateRenderables();
        }
        TellOtherPlaces(*child);
    }
    OnChildAdded(child);
    TellEdit({.addedChild = child});
    for (const auto& helper : m_Helpers) helper->OnChildrenChanged();
    OnNodeChanged(MAPNODE_CHILDREN_CHANGED);
}

void CMapNode::Detach(CMapNode* child) {
    if (child->m_pParent != this) return;
    if (!child->m_bMoving) {
        if (CMapDoc* document = GetMapDoc()) document->DeactivateNodeTree(child);
        if (CMapWorld* world = GetOwningWorld()) world->RemoveTree(child);
    } else if (const CMapDoc* document = GetMapDoc(); document && !document->m_BoundsListeners.empty()) {
        AddDirtyPlaces(*child);
    }
    child->SetParent(nullptr);
    if (m_nSelectionState) child->SetSelectionState(0); // which it had from here
    child->OnParentChanged();
    if (const CMapDoc* document = GetMapDoc(); document && !child->m_bMoving && !document->IsLoading())
        TellSavedSelections(*child);
    OnChildRemoved(child);
    TellEdit({.removedChild = child});
    for (const auto& helper : m_Helpers) helper->OnChildrenChanged();
    OnNodeChanged(MAPNODE_CHILDREN_CHANGED);
}

// A damaged file must not send walks round in circles.
void CMapNode::LinkRead(CMapNode* child) {
    if (child->m_pParent || (child->m_Children.Count() > 0 && HasAncestor(child)))
        Warning("Map node \"%s\" stands in two places; only the first one counts.\n", child->GetName());
    else
        child->SetParent(this);
}

// A step of another map has changed what was dragged here since. Nothing else says that this is an edit.
void CMapNode::MarkChangedByOthers() const {
    const CMapRootElement* root = g_pDataModel->IsUndoing() && !CNoMapEdits::Exist() ? GetRootElement() : nullptr;
    if (root && &root->m_History != g_pDataModel->GetActiveHistory()) CallAfterUndo(*root, &TellUndoneEdit);
}

// A node that is destroyed is still named by its parent's children. Either may be gone for good before the other.
void CMapNode::OnRemovedToUndo() {
    if (m_pParent && !GetMapDoc()) m_pParent->InvalidateBounds(true);
    m_hParentInUndo = m_pParent ? m_pParent->GetHandle() : DmElementHandle_t();
    if (GetMapDoc() && m_pParent) {
        // Unless others have put something into it since. That goes along, and has to stay in that map's file.
        if (GetChildNodes().empty()) m_pParent->MarkChangedByOthers();
        m_pParent->Detach(this);
    }
    SetParent(nullptr);
}

void CMapNode::OnRestoredFromUndo() {
    RefreshAfterUndo();
    if (m_pParent) return;
    for (int i = 0; i < m_Children.Count(); ++i)
        if (CMapNode* child = m_Children.GetElement(i); child && !child->m_pParent) child->SetParent(this);
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle())) {
        auto* parent = ElementCast<CMapNode>(attribute.GetOwner());
        if (!parent || &attribute != parent->m_Children.GetAttribute()) continue;
        // A step of another map may name it there since it was gone. First comes the one that brings it back.
        const CMapRootElement* root = parent->GetHandle() == m_hParentInUndo ? nullptr : parent->GetRootElement();
        if (root && &root->m_History != g_pDataModel->GetActiveHistory() &&
            CallAfterUndo(*this, [](CDmElement& node) { static_cast<CMapNode&>(node).OnRestoredFromUndo(); }))
            continue;
        if (!parent->GetMapDoc()) return SetParent(parent);
        parent->MarkChangedByOthers();
        return parent->Attach(this);
    }
}

// --- Worlds and documents -------------------------------------------------------------------------------

void CMapNode::OnAddedToWorld(CMapWorld* world) {
    for (const auto& helper : m_Helpers) helper->OnAddedToWorld(world);
    InvalidateBounds();
    if (m_pParent) m_pParent->InvalidateBounds(true); // the node's box may have been out of date before it had one
    for (CMapInstance* instance : GetReferencingInstances()) instance->OnNodeChanged(MAPNODE_CHANGED);
    CMapDoc* document = m_DependentNodes.empty() ? nullptr : GetMapDoc();
    if (document) document->AddToNotifyList(this, MAPNODE_CHANGED); // undo has brought it back
}

void CMapNode::OnRemovedFromWorld(CMapWorld* world) {
    for (const DmElementHandle_t dependent : std::vector(m_DependentNodes))
        if (auto* follower = g_pDataModel->GetElement<CMapNode>(dependent); follower && follower->GetMapDoc())
            follower->OnNodeItDependsOnChanged(this, MAPNODE_CHANGED);
    for (const auto& helper : m_Helpers) helper->OnRemovedFromWorld(world);
    for (CMapInstance* instance : GetReferencingInstances())
        instance->OnNodeChanged(MAPNODE_CHANGED); // it is empty now
}

void CMapNode::OnAddedToMapDoc(CMapDoc* document) {
    if (std::exchange(m_bProceduralUpdateQueued, false)) RequestProceduralUpdate(); // the last may be from when it left
    DestroyHelpers();
    CreateHelpers();
    if (document->GetView()) document->GetView()->OnNodeAdded(this);
}

void CMapNode::OnRemovedFromMapDoc(CMapDoc* document) {
    DestroyHelpers();
    m_nSelectionState = m_nTransformState = 0;
    m_bProceduralUpdateQueued = false;
    if (document->GetView()) document->GetView()->OnNodeRemoved(this);
}
