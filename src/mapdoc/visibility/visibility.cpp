/*
 * Works out which nodes of the document are displayed, stores the answer in the nodes and tells
 * listeners what changed. IsVisibleByItself judges one node, and RefreshNodeVisibilityTree
 * combines this with the state of the parents on its way down, noting differences in
 * m_VisibilityChanges. FlushVisibilityChanges later sends these as one event. Display switches and
 * options merely raise m_bRefreshAllVisibility, and single nodes can be queued;
 * UpdateAllVisibility settles both by walking the worlds. The last function uses the stored
 * visibility to choose one entity of a group.
 */
#include "mapdoc/editoroptions.h"
#include "mapdoc/instances/editscopes.h"

void CMapDoc::SetDisplayed(DisplaySwitch_t what, bool on) {
    if (IsDisplayed(what) == on) return;
    // Flipping the bit gives the wanted state because the line above has returned if it was there
    // already.
    m_nDisplay ^= what;
    m_bRefreshAllVisibility = true;
}

// Judges the parents anew up to the root instead of reading their stored state, so the answer
// holds even while a refresh is still due.
bool CMapDoc::IsNodeVisible(const CMapNode* node) const {
    return (!node->GetParent() || IsNodeVisible(node->GetParent())) && IsVisibleByItself(*node);
}

// The parents are left out here: callers have to combine the result with theirs. The order matters
// for IGNORE_VISIBILITY_GROUPS, which skips the checks below it but none of those above.
bool CMapDoc::IsVisibleByItself(const CMapNode& node) const {
    if (node.IsForceHidden()) return false;
    if (!IsDisplayed(SHOW_PREFABS) && node.GetClassInfo().Name() == TextView("CMapPrefab")) return false;
    if (!IsDisplayed(SHOW_WORLD_LAYERS) && node.ExcludedFromHitTest()) return false;
    if (!node.IsShownByDocument(*this)) return false;
    if (!IsDisplayed(SHOW_NAV_MARKUP) && !HasFlag(MAPDOC_NOT_INTERACTIVE))
        if (const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
            entity && entity->GameClassMatches("func_nav_markup"))
            return false;
    // The world is exempt, since children are hidden with their parent and nothing would be left.
    if (GetEditorOptions().m_bShowVisBlockersOnly && !HasFlag(MAPDOC_NOT_INTERACTIVE) && !node.IsWorld() &&
        !node.IsVisOccluder())
        return false;
    if (!node.IsSeenThroughInstances() && node.IsInsideInstanceTarget() && !IsBelowActiveScope(node.GetParent()))
        return false;
    // Selection keeps an editor-only node visible against the option, but not in documents that
    // are previews or not interactive.
    const bool showsGameObjectsOnly = HasFlag(MAPDOC_NOT_INTERACTIVE) || HasFlag(MAPDOC_PREVIEW) ||
                                      (GetEditorOptions().m_General.m_bShowGameObjectsOnly && !node.IsSelected());
    if (showsGameObjectsOnly && node.IsEditorOnly()) return false;
    if (IsDisplayed(IGNORE_VISIBILITY_GROUPS)) return true;
    const auto isShownBy = [&node](const auto& service) { return !service || service->IsNodeShown(node); };
    if (!std::ranges::all_of(m_Services, isShownBy)) return false;
    // The list comes from the node's own root element, so nodes of another map file obey the list
    // of that file. Without a list the node is shown.
    const CMapRootElement* root = node.GetRootElement();
    const CVisibilityMgr* visibility = root ? root->m_VisibilityMgr.Get() : nullptr;
    return !visibility || visibility->IsNodeShown(&node);
}

// What is open can be edited, or else all that no instance shows. Nodes that instances show are content of these alone.
bool CMapDoc::IsBelowActiveScope(const CMapNode* parent) const {
    const IMapEditScope* open = m_pEditScopes->GetInnermost();
    const CMapNode* content = open ? open->GetScopeContent() : nullptr;
    // The content is compared before the check for instance targets, because what is open may be
    // such a target itself. A scope without content matches no level, and the result is then
    // false.
    for (const CMapNode* level = parent; level; level = level->GetParent()) {
        if (level == content) return true;
        if (level->IsInstanceTarget()) return false;
        if (!level->GetParent() && level != GetWorld()) return false; // of another map, which something else shows
    }
    return !open;
}

void CMapDoc::RefreshNodeVisibilityTree(CMapNode* top) {
    if (top->GetMapDoc() != this) return; // copies of instances show nodes of the map where they were copied
    const IMapEditScope* open = m_pEditScopes->GetInnermost();
    const CMapNode* content = open ? open->GetScopeContent() : nullptr;
    // Whether a node is edited is handed down. The content of the open scope isn't edited itself
    // but its children are, and another instance target ends it for its whole subtree.
    const auto update = [&](auto& self, CMapNode& node, bool isParentVisible, bool isEdited) -> void {
        const bool isContent = &node == content;
        isEdited = isEdited && !isContent && !node.IsInstanceTarget();
        node.SetInActiveEditScope(isEdited);
        // Children of hidden nodes are still visited, as their stored state has to change too.
        const bool visible = isParentVisible && IsVisibleByItself(node);
        if (visible != node.IsVisible()) {
            node.SetVisible(visible);
            // One entry for each node: what is hidden and shown again before a flush is reported
            // once, with its last state.
            m_VisibilityChanges[&node] = visible;
        }
        node.ForEachChildNode([&](CMapNode& child) { self(self, child, visible, isEdited || isContent); });
    };
    update(update, *top, !top->GetParent() || IsNodeVisible(top->GetParent()), IsBelowActiveScope(top));
}

std::vector<CMapWorld*> CMapDoc::GetServiceWorlds() const {
    std::vector<CMapWorld*> worlds;
    for (const auto& service : m_Services)
        if (CMapWorld* world = service ? service->GetOwnWorld() : nullptr) worlds.push_back(world);
    return worlds;
}

std::vector<CMapWorld*> CMapDoc::GetAllWorlds() const {
    std::vector<CMapWorld*> worlds = GetServiceWorlds();
    if (CMapWorld* world = GetWorld()) worlds.insert(worlds.begin(), world);
    // An index is used because push_back may move the list. Worlds found on the way are searched
    // in later rounds, so maps nested in other maps are reached.
    for (size_t i = 0; i < worlds.size(); ++i) // grows
        for (CMapNode* node : worlds[i]->GetAllChildren(MAPWALK_SKIP_WORLDS)) {
            const IMapEditScope* scope = node->GetEditScope();
            const CMapRootElement* root = scope ? scope->GetScopeRootElement() : nullptr;
            if (root) worlds.push_back(root->m_World);
        }
    return worlds;
}

void CMapDoc::UpdateAllVisibility() {
    m_bRefreshAllVisibility = false;
    // What was queued is covered by the walk over the worlds.
    m_VisibilityQueue.clear();
    for (CMapWorld* world : GetAllWorlds()) RefreshNodeVisibilityTree(world);
}

void CMapDoc::FollowOptions() {
    const uint32_t options = GetEditorOptions().GetDisplayState();
    // Stores the new state and compares the old one in a single step, so calls without a change
    // end here.
    if (std::exchange(m_nDisplayOptions, options) == options) return;
    m_bRefreshAllVisibility = true;
    for (const CMapWorld* world : GetAllWorlds())
        for (CMapNode* node : world->GetAllChildren(MAPWALK_SKIP_WORLDS)) node->OnDisplayOptionsChanged();
}

// Null asks for a refresh of everything. Handles are queued instead of pointers, to be resolved
// when the queue is worked through.
void CMapDoc::QueueVisibilityRefresh(CMapNode* node) {
    if (node)
        m_VisibilityQueue.push_back(node->GetHandle());
    else
        m_bRefreshAllVisibility = true;
}

void CMapDoc::FlushVisibilityChanges() {
    std::vector<CMapNode*> visible, hidden;
    // The map is emptied before the event is sent, so changes that listeners cause are kept for
    // the next flush.
    for (const auto& [node, isVisible] : std::exchange(m_VisibilityChanges, {}))
        (isVisible ? visible : hidden).push_back(node);
    if (visible.empty() && hidden.empty()) return;
    const EventNodeVisibilityChange_t event{visible, hidden};
    FireEvent(kNodeVisibilityChange, &event);
}

void CMapDoc::SetNodesHidden(std::span<CMapNode* const> nodes, bool hidden) {
    const CUndoScope undo(hidden ? "Hide" : "Show");
    for (CMapNode* node : nodes) {
        const CMapRootElement* root = node->GetRootElement();
        CVisibilityMgr* visibility = root ? root->m_VisibilityMgr.Get() : nullptr;
        if (!visibility) continue;
        // Hiding adds the user's bit, so 2 becomes 3. Showing clears the four low bits, so 3
        // becomes 0 and the node appears whatever had hidden it. Nodes without a list are skipped
        // above.
        const int flags = visibility->GetHiddenFlags(node);
        visibility->SetHiddenFlags(
            node, hidden ? flags | CVisibilityMgr::HIDDEN_BY_USER : flags & ~CVisibilityMgr::ANY_REASON);
    }
    FlushVisibilityChanges();
}

// --- Entities of which only one is active ---------------------------------------------------------------

CMapGameDataNode* CMapDoc::FindActiveEntity(const char* globalGroup) const {
    const auto isOfGroup = [globalGroup](const CFGDClassHelper& helper) {
        return helper.name == "global" && std::ranges::count(helper.parameters, globalGroup) > 0;
    };
    CMapGameDataNode* active = nullptr;
    int activeDepth = 0;
    const CMapWorld* world = GetWorld();
    if (!world) return nullptr;
    for (auto* entity : world->GetAllChildrenOfType<CMapGameDataNode>(MAPWALK_SKIP_WORLDS)) {
        const CFGDClass* gameClass = entity->GetGameClass();
        // An entity without the key fogenable counts as enabled.
        if (!gameClass || std::ranges::none_of(gameClass->m_Helpers, isOfGroup) || !entity->IsVisible() ||
            entity->GetKeyValueBool("StartDisabled") || !entity->GetKeyValueBool("fogenable", true))
            continue;
        int depth = 0;
        // Counts the steps up to the world: 1 for an entity directly below it, 2 for one in a
        // group there. The smallest depth wins, and among equals the first that was found.
        for (const CMapNode* node = entity; node != world; node = node->GetParent()) ++depth;
        if (active && depth >= activeDepth) continue;
        active = entity;
        activeDepth = depth;
    }
    return active;
}
