// Nodes come into the document and leave it.

#include "mapdoc/dirtyplaces.h"
#include "mapdoc/instances/editscopes.h"
#include "morv0/logging.h"

// While a map loads, neither event is fired, also not for single nodes that join then.
static void FireObjectEvent(const CMapDoc& document, const ToolEventID& event, CMapNode* node) {
    if (document.IsLoading()) return;
    document.FireEvent(event, node);
    document.FireEvent(kAssetReferencesChanged);
}

// Tells each node of a tree that it has joined, parents before their children. Visibility, dirty
// places and the one event for the top follow when the whole tree is in.
void CMapDoc::ActivateNodeTree(CMapNode* top) {
    // Zero turns the progress reports off. They are only for the world's own tree during loading,
    // and the 1 added is the world itself.
    const int count = IsLoading() && top == GetWorld() ? top->GetAllChildren().Count() + 1 : 0;
    int joined = 0;
    const auto activate = [&](auto& self, CMapNode& node) -> void {
        // About a hundred reports for a large map: with 5000 nodes, 5000 / 100 = 50, so the nodes
        // 0, 50, 100 and so on report. Below 100 nodes the division gives 0, and max makes that 1,
        // as a remainder by zero is undefined.
        if (count > 0 && joined++ % std::max(count / 100, 1) == 0)
            ReportMapLoadProgress(MAPLOAD_JOIN, float(joined - 1) / float(count));
        const CUtlVector<CMapNode*> children = node.GetChildNodes(); // those that it adds now are told by themselves
        node.OnAddedToMapDoc(this);
        node.TellEdit({.hasJoined = true});
        for (CMapNode* child : children) self(self, *child);
    };
    activate(activate, *top);
    RefreshNodeVisibilityTree(top);
    // Undo brings it back with its bounds, which then don't change.
    if (!IsLoading() && !m_BoundsListeners.empty()) AddDirtyPlaces(*top);
    FireObjectEvent(*this, kObjectAdded, top);
}

// Goes the other way round than ActivateNodeTree: the places are noted while the tree still
// stands, children leave before their parent, and the event comes last.
void CMapDoc::DeactivateNodeTree(CMapNode* top) {
    if (!m_BoundsListeners.empty()) AddDirtyPlaces(*top);
    const auto deactivate = [this](auto& self, CMapNode& node) -> void {
        // A copy of the handles, because the list may change while the nodes leave. Each is looked
        // up anew, and passed over if it is gone or has another parent by then.
        const std::vector<DmElementHandle_t> children(node.m_Children.begin(), node.m_Children.end());
        for (const DmElementHandle_t handle : children) // one may let go of another
            if (auto* child = g_pDataModel->GetElement<CMapNode>(handle); child && child->GetParent() == &node)
                self(self, *child);
        node.OnRemovedFromMapDoc(this);
        // The key is a pointer to the node, which DeleteNode destroys soon after this.
        m_VisibilityChanges.erase(&node);
    };
    deactivate(deactivate, *top);
    FireObjectEvent(*this, kObjectRemoved, top);
}

// Gives null if there is no world, if the type isn't one of map nodes, or if the parent doesn't
// take the node. In the last two cases the new element is destroyed, so that none is left without
// a place.
CMapNode* CMapDoc::CreateNodeOfType(const char* type, const char* name, CMapNode* parent) {
    CMapWorld* world = GetWorld();
    if (!world) return nullptr;
    const DmElementHandle_t handle = g_pDataModel->CreateElement(type, name, world->GetFileId());
    auto* node = g_pDataModel->GetElement<CMapNode>(handle);
    if (!node) Warning("There is no type of map nodes '%s'. All of them stand in mapdoc/maptypes.inc\n", type);
    if (node && AddNode(node, parent)) return node;
    g_pDataModel->DestroyElement(handle);
    return nullptr;
}

// Without a parent the node goes into the content that is being edited. If this returns false, the
// node still belongs to the caller, who has to destroy it, as CreateNodeOfType and CloneObjects
// do.
bool CMapDoc::AddNode(CMapNode* node, CMapNode* parent) {
    if (!parent) parent = m_pEditScopes->GetEditedContent();
    return parent && parent->GetMapDoc() == this && parent->AddChild(node);
}

// What the last instance of it in this tree shows would be left behind in the map, where nobody has put it. Previews of
// proxies show what the user has put somewhere, and so do instances of another map's nodes.
static std::vector<DmElementHandle_t> FindNodesShownOnlyBy(CMapNode& top) {
    std::vector<DmElementHandle_t> found;
    const auto add = [&](const CMapNode& node) {
        if (node.GetInstanceKind() != MapInstanceKind::Regular) return;
        const CMapNode* target = static_cast<const CMapInstance&>(node).GetTarget();
        // A target inside the tree goes along with it anyway, and one of another world isn't left
        // behind in this map.
        if (!target || target->GetParentWorld() != node.GetParentWorld() || target->HasAncestor(&top)) return;
        // If A and B show the same group, deleting A alone finds nothing, as B still shows it.
        // Deleting a tree that holds both finds the group.
        const bool isShownElsewhere = std::ranges::any_of(
            target->GetReferencingInstances(MAPINSTANCE_REGULAR),
            [&](const CMapInstance* instance) { return instance->GetMapDoc() && !instance->HasAncestor(&top); });
        // A target can be added twice, by two instances in the tree. In DeleteNode the second
        // lookup then gives null, which is ignored there.
        if (!isShownElsewhere) found.push_back(target->GetHandle());
    };
    add(top);
    for (const CMapNode* node : top.GetAllChildren()) add(*node);
    return found;
}

// What other instances show of a node that goes, stays in the map, with what is shown inside of that.
static void KeepNodesShownByOthers(const CMapNode& gone) {
    const auto isShownByOthers = [&](const CMapNode* node) {
        return std::ranges::any_of(node->GetReferencingInstances(MAPINSTANCE_REGULAR), [&](const CMapNode* instance) {
            return instance->GetMapDoc() && !instance->HasAncestor(&gone);
        });
    };
    // The list is made anew after each move, since what lies below a moved node has left with it
    // and may need no move of its own.
    while (true) {
        const CUtlVector<CMapNode*> nodes = gone.GetAllChildren(MAPWALK_SKIP_WORLDS);
        const auto shown = std::ranges::find_if(nodes, isShownByOthers);
        // They go to the top of the world. A refused move ends the loop as well, or the same node
        // would be found again without end.
        if (shown == nodes.end() || !gone.GetParentWorld()->AddChild(*shown)) return;
    }
}

// An entity that was made of meshes, and has none left.
static bool IsEmptyBrushEntity(const CMapNode& node) {
    const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
    // The world has no class here and so doesn't count as empty, whatever it holds.
    const CFGDClass* gameClass = entity && !entity->IsWorld() ? entity->GetGameClass() : nullptr;
    return gameClass && gameClass->m_nType == FGDCLASS_SOLID &&
           std::ranges::none_of(node.GetChildNodes(), [](CMapNode* child) { return child->GetMeshNode(); });
}

// Those of the proxies that show something of it. What is inside of another preview goes, the others choose anew.
static void UpdatePreviewsOf(CMapDoc& document, std::span<const DmElementHandle_t> previews) {
    for (const DmElementHandle_t handle : previews) {
        // A preview may have gone with the deleted tree or with another preview of this list. Then
        // the lookup gives null.
        auto* preview = g_pDataModel->GetElement<CMapNode>(handle);
        CMapNode* owner = preview ? preview->GetParent() : nullptr;
        if (owner && owner->IsInstance())
            document.DeleteNode(preview, false);
        else if (owner)
            owner->OnNodeItDependsOnChanged(preview, MAPNODE_CHANGED);
    }
}

// Deletes a node with all that is below it, and then what makes no sense without it: targets that
// nothing else shows, instances that show nothing now and, with prune, a parent left empty. What
// is needed after the removal is collected before it, as handles, because each of the nested calls
// may destroy more of these nodes.
void CMapDoc::DeleteNode(CMapNode* node, bool prune) {
    CMapNode* parent = node ? node->GetParent() : nullptr;
    if (!parent || node->GetMapDoc() != this) return;
    GetEditScopes().CloseBelow(*node);
    // Before the tree is collected, or the nodes that are moved out here would be destroyed with
    // it.
    KeepNodesShownByOthers(*node);
    const DmElementHandle_t parentHandle = parent->GetHandle();
    // Asked now, as the node no longer exists when the parent is looked at below.
    const bool isMesh = node->GetMeshNode();
    // Needs the tree in its place, because the search compares worlds and ancestors.
    const std::vector<DmElementHandle_t> shown = FindNodesShownOnlyBy(*node);
    std::vector<DmElementHandle_t> tree, previews, instances;
    const auto collect = [&](const CMapNode& gone) {
        tree.push_back(gone.GetHandle());
        for (const CMapInstance* instance : gone.GetReferencingInstances(MAPINSTANCE_REGULAR))
            instances.push_back(instance->GetHandle());
        for (const CMapInstance* preview : gone.GetReferencingInstances(MAPINSTANCE_PROXY))
            previews.push_back(preview->GetHandle());
    };
    collect(*node);
    for (const CMapNode* child : node->GetAllChildren()) collect(*child);
    parent->RemoveChild(node);
    for (const DmElementHandle_t handle : tree) g_pDataModel->DestroyElement(handle); // undo brings them back
    UpdatePreviewsOf(*this, previews);
    for (const DmElementHandle_t handle : shown) DeleteNode(g_pDataModel->GetElement<CMapNode>(handle), prune);
    for (const DmElementHandle_t handle : instances) // those that have shown it, and show nothing now
        if (auto* instance = g_pDataModel->GetElement<CMapNode>(handle); instance && !instance->IsNodeValid())
            DeleteNode(instance, prune);
    parent = g_pDataModel->GetElement<CMapNode>(parentHandle);
    if (!parent) return; // it went with the last of these
    // An entity is only looked at when a mesh has gone from it. Deleting another kind of child
    // doesn't prune a brush entity that had no meshes before.
    const bool isEmpty = parent->IsGroup() ? !parent->IsNodeValid() : isMesh && IsEmptyBrushEntity(*parent);
    if (!prune || !isEmpty || parent->IsInstanceTarget()) return;
    // Empty doesn't mean without children: a brush entity with no mesh left may still hold other
    // nodes. They move up one level before it goes.
    for (CMapNode* other : parent->GetChildNodes()) parent->GetParent()->AddChild(other); // what the user has put there
    // This can climb: if the group around it is empty now as well, the nested call prunes that
    // too.
    DeleteNode(parent, true);
}

// The services hear once before the first deletion and once after the last, however many nodes go.
// Null entries are dropped.
void CMapDoc::DeleteNodes(std::span<CMapNode* const> nodes, bool prune) {
    std::vector<DmElementHandle_t> handles; // one may go with another
    for (const CMapNode* node : nodes)
        if (node) handles.push_back(node->GetHandle());
    const auto tellServices = [this](bool begins) {
        for (const auto& service : m_Services)
            if (service) service->OnDeletingNodes(begins);
    };
    tellServices(true);
    for (const DmElementHandle_t handle : handles) DeleteNode(g_pDataModel->GetElement<CMapNode>(handle), prune);
    tellServices(false);
}

// --- Copies ---------------------------------------------------------------------------------------------

using ClonePairs = std::vector<std::pair<const CMapNode*, CMapNode*>>; // parents first

// Clones a node and then its children, and notes each pair on the way. If the source is skipped or
// can't be cloned, nothing below it is cloned either. The clones aren't in the document yet and
// still refer to what their sources refer to; CloneObjects sees to both.
static CMapNode* CloneTree(const CMapNode& source, DmFileId_t file, uint32_t flags, ClonePairs& pairs) {
    const bool isSkipped = (flags & CMapDoc::CLONE_SKIP_HIDDEN && !source.IsVisible()) ||
                           (flags & CMapDoc::CLONE_SKIP_UNSEEN && !source.IsSeenThroughInstances()) ||
                           (flags & CMapDoc::CLONE_SKIP_UNLOADED && !source.LoadsIfNested());
    if (isSkipped || !source.CanClone()) return nullptr;
    CMapNode* clone = source.CreateCopy(file);
    if (!clone) return nullptr;
    pairs.emplace_back(&source, clone);
    const auto* instance = source.IsInstance() ? static_cast<const CMapInstance*>(&source) : nullptr;
    if (instance && !instance->ShowsContent()) static_cast<CMapInstance*>(clone)->SetShowsContent(false); // copylimit.h
    source.ForEachChildNode([&](CMapNode& child) {
        const bool isSeenElsewhere = flags & CMapDoc::CLONE_SKIP_TARGETS && child.IsInstanceTarget();
        // Previews of proxies aren't cloned. With CLONE_SKIP_TARGETS neither are children that an
        // instance shows.
        if (child.GetInstanceKind() != MapInstanceKind::Proxy && !isSeenElsewhere)
            clone->CMapNode::AddChild(CloneTree(child, file, flags, pairs)); // of an instance: not into what it shows
    });
    return clone;
}

// Copies in another world than their sources show copies of what these show, and as many as do share one.
static void CloneForeignTargets(CMapDoc& document, std::span<CMapNode* const> placed, uint32_t flags) {
    std::unordered_map<const CMapNode*, CMapNode*> copies;
    const auto bring = [&](CMapNode& node) {
        auto* instance = ElementCast<CMapInstance>(&node);
        CMapNode* target = instance ? instance->GetTarget() : nullptr;
        if (!target || target->IsWorld() || target->GetParentWorld() == node.GetParentWorld()) return;
        // Only the first instance of a target makes a copy: three that show one group get one new
        // group between them. If that copy fails, the entry stays null and all three get null. The
        // nested CloneObjects comes back here with a map of its own, so this iterator stays valid.
        const auto [copy, isNew] = copies.emplace(target, nullptr);
        if (isNew)
            for (CMapNode* made :
                 document.CloneObjects(std::span(&target, 1),
                                       node.GetParentWorld(),
                                       flags & (CMapDoc::CLONE_KEEP_VALUES | CMapDoc::CLONE_SKIP_HIDDEN)))
                copy->second = made;
        instance->SetTarget(copy->second);
    };
    for (CMapNode* top : placed) {
        bring(*top);
        for (CMapNode* node : top->GetAllChildren(MAPWALK_SKIP_WORLDS)) bring(*node);
    }
}

// Works in stages over all sources: clone and place each, then let references follow, then apply
// values, bring targets from other worlds, and mark the copies. References have to wait until the
// last clone exists, since the first may refer to it.
CUtlVector<CMapNode*> CMapDoc::CloneObjects(std::span<CMapNode* const> sources, CMapNode* parent, uint32_t flags,
                                            CMapNode::CloneMap* made, const Vector& displacement) {
    if (!m_pRoot) return {};
    const CUndoScope undo("Clone Nodes");
    ClonePairs pairs;
    CUtlVector<CMapNode*> placed;
    // Without a parent each clone goes next to its source, and then no values are taken over.
    const CMapWorld* world = parent ? parent->GetOwningWorld() : nullptr;
    const auto isForeign = [&](const CMapNode* source) { return source && source->GetParentWorld() != world; };
    const bool takesValues = world && !(flags & CLONE_KEEP_VALUES) && std::ranges::any_of(sources, isForeign);
    const CMapOwnValues ownValues(takesValues ? world->GetRootElement() : nullptr);
    for (const CMapNode* source : sources) {
        // Where the pairs of this source begin. If 3 pairs are there and a tree of 2 is refused
        // below, just 3 and 4 are destroyed, and the earlier clones stay.
        const size_t first = pairs.size();
        CMapNode* clone = source ? CloneTree(*source, m_pRoot->GetFileId(), flags, pairs) : nullptr;
        if (!clone) continue;
        source->PrePlacementCloneFixup(*clone, displacement);
        if (!AddNode(clone, parent ? parent : source->GetParent())) {
            for (size_t i = first; i < pairs.size(); ++i) g_pDataModel->DestroyElement(pairs[i].second->GetHandle());
            pairs.resize(first);
            continue;
        }
        placed.push_back(clone);
    }
    // Before the caller's map is moved from, so that it keeps its content when nothing was placed.
    if (placed.empty()) return placed;
    // What the caller has from earlier calls takes part, so references also follow to clones made
    // then. The enlarged map goes back at the end.
    CMapNode::CloneMap clones = made ? std::move(*made) : CMapNode::CloneMap();
    clones.insert(pairs.begin(), pairs.end());
    for (const auto& [source, clone] : pairs) {
        const bool isElsewhere = source->GetParentWorld() != clone->GetParentWorld();
        clone->RemapReferences(clones, isElsewhere && !(flags & CLONE_KEEP_REFERENCES));
        source->PostCloneFixup(*clone, clones);
    }
    CMapRootElement* root = placed[0]->GetRootElement(); // a prefab's map has its own
    if (takesValues && root && root->m_Variables)
        for (CMapNode* clone : placed) root->m_Variables->ApplyToTree(*clone);
    CloneForeignTargets(*this, placed, flags);
    std::vector<const CMapRootElement*> roots{root};
    if (!(flags & CLONE_SKIP_HIDDEN)) // else they may be a grid's tiles: thousands, which nobody has selected
        for (const CMapNode* source : sources)
            if (const CMapRootElement* from = source ? source->GetRootElement() : nullptr;
                from && !std::ranges::count(roots, from))
                roots.push_back(from);
    // Only the pairs of this call, without those that came in with the caller's map.
    const CMapNode::CloneMap copies(pairs.begin(), pairs.end());
    for (const CMapRootElement* from : roots)
        if (root) root->MarkCopies(*from, copies);
    if (made) *made = std::move(clones);
    return placed;
}
