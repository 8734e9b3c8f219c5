/*
 * Keeps one set of items for each selection mode and carries out what the user does with the
 * active one: picking, boxes, transforms, hiding and deleting. A set that changes calls
 * OnItemsChanged, which marks things in the map and tells listeners only if its mode is active;
 * SetMode catches up for the others. Events of the document and OnFrameUpdate take out items that
 * are gone or can't be selected any more. Transform works only between BeginTransform and
 * EndTransform. For undo, RecordForUndo captures the state of every set, and it has to be called
 * before the change.
 */
#include "mapdoc/selection/selection.h"

#include "datamodel/undoexchange.h"
#include "mapdoc/afterundo.h"
#include "mapdoc/boundplaces.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/selection/selectionhandles.h"
#include "polygonmesh/subdivision.h"

static bool IsNodeMode(MapSelectionMode mode) { return mode <= MapSelectionMode::EntityParts; }

// Mixed gives Node as well, so callers that must tell it from the node modes ask IsNodeMode.
static MapItemKind GetKind(MapSelectionMode mode) {
    return mode == MapSelectionMode::Vertices ? MapItemKind::Vertex
           : mode == MapSelectionMode::Edges  ? MapItemKind::Edge
           : mode == MapSelectionMode::Faces  ? MapItemKind::Face
           : mode == MapSelectionMode::Tiles  ? MapItemKind::Tile
                                              : MapItemKind::Node;
}

// --- The set of a mode ----------------------------------------------------------------------------------

bool CMapItemSet::CanSelectItem(const MapItem_t& item) const {
    // In tile mode the kind alone won't do, as both tiles and the objects on them are allowed.
    const bool isOfMode = m_nMode == MapSelectionMode::Mixed   ? !item.GetTiles()
                          : m_nMode == MapSelectionMode::Tiles ? item.GetTiles() != nullptr
                                                               : item.kind == GetKind(m_nMode);
    // The node is used without a check for null below, so what is gone has to fail here.
    if (!isOfMode || !item.IsVisible() || (item.GetMesh() && !item.GetMesh()->CanSelectParts())) return false;
    const CMapNode* node = item.GetNode();
    if (!node->IsInActiveEditScope()) return false;
    // The walk starts at the parent. A face of a selected mesh therefore passes, while one of a
    // mesh in a selected group doesn't.
    for (const CMapNode* above = node->GetParent(); above; above = above->GetParent())
        if (IsSelected(*above)) return false; // it goes with that one
    return true;
}

// A part doesn't answer with its own place: whichever is asked for, the result is the middle of
// the bounds of the whole set, or zero while these aren't valid.
Vector CMapItemSet::GetItemPosition(const MapItem_t& item) const {
    if (item.kind == MapItemKind::Node) return item.Exists() ? item.GetNode()->GetOrigin() : Vector();
    Vector center;
    if (GetBounds().IsValid()) GetBounds().GetCenter(center); // parts have their pivot in the middle
    return center;
}

// A single node in a node mode gets its own pivot moved, as a step of undo. In other cases, or
// when the node is there already, only the pivot of the set changes and no step is made.
void CMapItemSet::SetPivot(const Vector& pivot) {
    CMapNode* node = IsNodeMode(m_nMode) && GetItems().size() == 1 ? GetItems()[0].GetNode() : nullptr;
    if (!node || !node->CanSetPivot() || node->GetOrigin() == pivot) return CSelectionSet::SetPivot(pivot);
    const CUndoScope undo("Move Pivot");
    // Captures the old pivot of the set, so it must come before FollowPivot.
    m_Owner.RecordForUndo();
    node->SetPivotPosition(pivot);
    node->OnNodeChanged(MAPNODE_TRANSFORMED);
    FollowPivot(pivot);
    RecomputeBounds();
}

// A state of 0 takes the marks away. Nodes get the number itself, while tiles, handles and faces
// are told just yes or no. A mesh with selected faces isn't marked as a node, and selected
// vertices and edges get no mark here.
static void MarkItems(std::span<const MapItem_t> items, int nodeState) {
    const bool selected = nodeState != 0;
    for (CMapNode* node : GetNodes(items)) node->SetSelectionState(nodeState);
    for (const MapItem_t& item : items)
        if (ISelectableTiles* tiles = item.GetTiles())
            tiles->SetTileSelected(item.kind == MapItemKind::TileObject, int(item.part), selected);
    for (const HandlesOfNode_t& group : GroupHandles(items))
        for (const uint32_t number : group.numbers) group.handles->SetSelected(*group.node, number, selected);
    for (const MeshParts_t& parts : GroupByMesh(items))
        for (const FaceHandle_t face : parts.faces) parts.mesh->OnFaceSelected(face, selected);
}

// Nodes are marked with those above them, which may be others now.
static bool IsSelectedWithParents(const CMapItemSet& set, const CMapNode* node) {
    while (node && !set.IsSelected(*node)) node = node->GetParent();
    // Null when the walk has passed the topmost node without finding a selected one.
    return node;
}

// The order matters because marks reach down to children. If a group leaves and its child joins,
// clearing the group last would wipe the mark of the child. If the child leaves and its group
// joins, the loop marks the child again on behalf of the group.
void CMapItemSet::OnItemsChanged(std::span<const MapItem_t> added, std::span<const MapItem_t> removed) {
    if (m_Owner.GetMode() != m_nMode) return;
    MarkItems(removed, 0);
    MarkItems(added, GetNodeState());
    for (CMapNode* node : GetNodes(removed))
        if (IsSelectedWithParents(*this, node)) node->SetSelectionState(GetNodeState());
    m_Owner.m_Document.FireEvent(kSelectionChanged, &m_Owner);
}

// A set that isn't active just remembers the mode; its nodes are marked once SetMode makes it
// active.
void CMapItemSet::SetDisplayMode(int mode) {
    m_nDisplayMode = mode;
    if (m_Owner.GetMode() != m_nMode) return;
    for (CMapNode* node : GetNodes(GetItems())) node->SetSelectionState(GetNodeState());
}

// Listeners get the bounds with this event, but the whole selection with the one for the pivot.
void CMapItemSet::OnBoundsChanged() {
    if (m_Owner.GetMode() == m_nMode) m_Owner.m_Document.FireEvent(kSelectionBoundsChanged, &GetBounds());
}
void CMapItemSet::OnPivotChanged() {
    if (m_Owner.GetMode() == m_nMode) m_Owner.m_Document.FireEvent(kSelectionPivotChanged, &m_Owner);
}

// --- The selection --------------------------------------------------------------------------------------

template <class Test> static void RemoveFromAllSets(CSelection& selection, const Test& test) {
    // Sets of other modes keep their items while they aren't active, so they have to be gone
    // through too.
    for (int mode = 0; mode < int(MapSelectionMode::Count); ++mode)
        selection.GetSelectionSet(MapSelectionMode(mode)).RemoveIf(test);
}
static void RemoveItemsOf(CSelection& selection, const CMapNode& leaving) {
    // The node itself and all below it leave together.
    CUtlVector<CMapNode*> nodes = leaving.GetAllChildren();
    nodes.push_back(const_cast<CMapNode*>(&leaving));
    for (int mode = 0; mode < int(MapSelectionMode::Count); ++mode) {
        CMapItemSet& set = selection.GetSelectionSet(MapSelectionMode(mode));
        // A set of a node mode that has none of the leaving nodes is skipped without a look at its
        // items. Sets with parts can't be told by their nodes, so unless empty they are searched
        // in full.
        const auto isSelected = [&set](const CMapNode* node) { return set.IsSelected(*node); };
        if (set.GetItems().empty() || (IsNodeMode(MapSelectionMode(mode)) && std::ranges::none_of(nodes, isSelected)))
            continue; // thousands may leave one by one
        // Existence is tested first, since GetNode may give null for an item that is gone.
        set.RemoveIf(
            [&leaving](const MapItem_t& item) { return !item.Exists() || item.GetNode()->HasAncestor(&leaving); });
    }
}
static void RemoveGoneItems(CSelection& selection) {
    RemoveFromAllSets(selection, [](const MapItem_t& item) { return !item.Exists(); });
}
// There are three ways. During a deletion nothing is done until OnDeletingNodes ends it; outside
// of undo the items go at once; within undo the search waits for the end of the step, as the node
// may be back by then. The callback finds the selection through the map and so keeps no pointer to
// it.
void CSelection::OnNodeRemoved(const CMapNode& node) {
    if (m_nDeletions > 0) return; // all that go are looked for at its end, at once
    if (!g_pDataModel->IsUndoing()) return RemoveItemsOf(*this, node);
    if (const CMapRootElement* root = m_Document.GetRootElement()) // the same for a step that takes them away
        CallAfterUndo(*root, [](CDmElement& map) {
            if (const CMapDoc* document = static_cast<CMapRootElement&>(map).GetMapDoc())
                RemoveGoneItems(document->GetSelection());
        });
}
// Deletions may be nested. With two begun the count goes 1, 2, 1, 0, and the search runs once, at
// 0.
void CSelection::OnDeletingNodes(bool begins) {
    m_nDeletions += begins ? 1 : -1;
    if (m_nDeletions == 0) RemoveGoneItems(*this);
}
// Serves nodes that were added and nodes that got a new parent. One moved into a selected group is
// marked, and one moved out of it loses its mark. With nothing selected, the walk up the parents
// is spared.
static void OnNodePlaced(void* selection, const void* placed) {
    const CMapItemSet& set = static_cast<CSelection*>(selection)->GetActiveSelectionSet();
    auto* node = static_cast<CMapNode*>(const_cast<void*>(placed));
    const bool isSelected = !set.GetItems().empty() && IsSelectedWithParents(set, node);
    node->SetSelectionState(isSelected ? set.GetNodeState() : 0);
}
static void RemoveHiddenItems(CSelection& selection) {
    RemoveFromAllSets(selection, [](const MapItem_t& item) { return !item.IsVisible(); });
}

CSelection::CSelection(CMapDoc& document)
    : m_Document(document), m_pSelf(std::make_shared<CSelection*>(this)),
      m_OnAdded(document.GetEventDispatcher(), kObjectAdded, {this, &OnNodePlaced}),
      m_OnReparented(document.GetEventDispatcher(), kMapNodeReparented, {this, &OnNodePlaced}),
      m_OnRemoved(document.GetEventDispatcher(), kObjectRemoved,
                  {this,
                   [](void* selection, const void* node) {
                       static_cast<CSelection*>(selection)->OnNodeRemoved(*static_cast<const CMapNode*>(node));
                   }}),
      m_OnScope(document.GetEventDispatcher(), kActiveEditScopeChanged,
                {this,
                 [](void* selection, const void*) {
                     // Other modes may hold items outside the new scope as well, so all sets are
                     // checked.
                     for (CMapItemSet& set : static_cast<CSelection*>(selection)->m_Sets) set.RemoveUnselectableItems();
                 }}),
      m_OnUnloaded(document.GetEventDispatcher(), kDocumentUnloaded,
                   {this, [](void* selection, const void*) {
                        // A state that still waits to be restored names items of the map that goes
                        // away, so it is dropped too.
                        static_cast<CSelection*>(selection)->m_Restored.reset();
                        static_cast<CSelection*>(selection)->Clear();
                    }}) {
    // The place of a set in m_Sets is the number of its mode.
    for (int mode = 0; mode < int(MapSelectionMode::Count); ++mode) m_Sets.emplace_back(*this, MapSelectionMode(mode));
}

// Steps of undo share m_pSelf and may outlive the selection. Null tells them to do nothing.
CSelection::~CSelection() { *m_pSelf = nullptr; }

CSelection& CMapDoc::GetSelection() const { return *GetService<CSelection>(MapDocService::Selection); }

std::unique_ptr<IMapDocService> CreateMapSelection(CMapDoc& document) { return std::make_unique<CSelection>(document); }

// Items that can't be selected go first, then the bounds are measured, and the pivot comes last.
// It returns to its default place only in node modes, and neither during a transform, which leads
// it itself, nor when it was set by hand.
void CSelection::OnFrameUpdate() {
    for (CMapItemSet& each : m_Sets) each.RemoveUnselectableItems();
    CMapItemSet& set = GetActiveSelectionSet();
    for (CMapNode* node : GetNodes(set.GetItems()))
        node->SetSelectionState(set.GetNodeState()); // undo may have brought them back
    set.RecomputeBounds();
    if (IsNodeMode(m_nMode) && !IsTransforming() && !set.IsPivotSet()) set.ResetPivot();
}

// What the nodes at the ends of the trees select: of a group, its members.
static MapItems_t FindTargets(std::span<const MapItem_t> items, MapSelectionMode mode) {
    MapItems_t targets;
    // Several nodes may lead to one target, such as the members of a group; it is taken once,
    // where it first comes up.
    std::unordered_set<MapItem_t> seen;
    for (CMapNode* top : GetNodes(items)) {
        CUtlVector<CMapNode*> nodes = top->GetAllChildren();
        nodes.push_back(top);
        for (CMapNode* node : nodes)
            if (const CMapNode* target = node->GetChildNodes().empty() ? node->GetSelectionTarget(int(mode)) : nullptr)
                if (seen.insert(*target).second) targets.emplace_back(*target);
    }
    return targets;
}

void CSelection::SetMode(MapSelectionMode mode, std::optional<MapItemConversion> convert) {
    if (mode == m_nMode) return;
    // A copy, since GetItems gives those of the active set and that is about to be another.
    const MapItems_t before(GetItems().begin(), GetItems().end());
    // The marks have to go while the old mode is still active, as nothing else clears them
    // afterwards.
    MarkItems(GetItems(), 0);
    m_nMode = mode;
    CMapItemSet& set = GetActiveSelectionSet();
    MarkItems(GetItems(), set.GetNodeState());
    set.RecomputeBounds(); // things have moved while another set was active
    if (!set.IsPivotSet()) set.ResetPivot();
    // When the conversion can't tell, the set keeps what it held when its mode was last active.
    // Modes from Mixed on aren't converted to.
    if (convert && mode < MapSelectionMode::Mixed)
        if (std::optional<MapItems_t> items = ConvertItems(before, GetKind(mode), *convert)) {
            GetActiveSelectionSet().Select(IsNodeMode(mode) ? FindTargets(*items, mode) : *items, SELECT_REPLACE);
        }
    // Needed even without a conversion, because the active items are others now though no set has
    // changed.
    m_Document.FireEvent(kSelectionChanged, this);
}

// --- Selecting ------------------------------------------------------------------------------------------

bool CSelection::PickNode(CMapNode* node, SelectionOp_t mode) {
    // A click on nothing clears the selection when it replaces, and does nothing when it would add
    // or remove.
    if (!node) return mode == SELECT_REPLACE && Select({}, mode);
    if (m_nMode == MapSelectionMode::Tiles) return false; // its tiles have numbers
    // In the modes for vertices, edges and faces, picking a node means all its parts of that kind.
    if (!IsNodeMode(m_nMode) && m_nMode != MapSelectionMode::Mixed)
        return Select(GetPartsOfNodes(std::span(&node, 1), GetKind(m_nMode)), mode);
    // Mixed isn't a node mode and asks for the target of mode 0.
    const CMapNode* target = node->GetSelectionTarget(IsNodeMode(m_nMode) ? int(m_nMode) : 0);
    if (!target) return false;
    const MapItem_t item(*target);
    return Select(std::span(&item, 1), mode);
}

// Of entities that are only a place, though their models may be large.
static bool IsSelectedByOrigin(const CMapNode& node) {
    static constexpr FGDClassType kPlaces[] = {
        FGDCLASS_POINT, FGDCLASS_NPC, FGDCLASS_FILTER, FGDCLASS_MOVE, FGDCLASS_KEYFRAME, FGDCLASS_NAV_LINK};
    // Nodes that aren't entities, the world and entities without a known class don't count as
    // places, so IsInBox goes by their bounds.
    const auto* entity = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node));
    const CFGDClass* gameClass = entity && !entity->IsWorld() ? entity->GetGameClass() : nullptr;
    return gameClass && std::ranges::count(kPlaces, gameClass->m_nType);
}

// Meshes lie on the grid, and so do boxes: what lies on their sides belongs to them.
static bool IsInBox(CMapNode& node, const AABB_t& box, const matrix3x4_t& worldToBox) {
    if (IsSelectedByOrigin(node)) return box.ContainsPoint(worldToBox.TransformVector(node.GetOrigin()));
    const MapItem_t item(node);
    // Measured along the axes of the box, so that a turned box can be compared like a straight
    // one.
    const AABB_t bounds = GetItemBounds(std::span(&item, 1), worldToBox);
    if (!bounds.IsValid()) return false;
    return box.IntersectsBox(bounds.m_vMinBounds, bounds.m_vMaxBounds) ||
           (box.ContainsPoint(bounds.m_vMinBounds) && box.ContainsPoint(bounds.m_vMaxBounds));
}

// Measuring each sculpted face of a whole map takes long.
static bool IsMeshNearBox(const CMapMesh& mesh, const AABB_t& box, const matrix3x4_t& worldToBox) {
    constexpr float kMargin = 1; // far from the origin, places aren't exact
    matrix3x4_t toBox;
    ConcatTransforms(worldToBox, mesh.GetTransformMatrix(), toBox);
    const AABB_t bounds = GetMeshBounds(mesh.GetPolyMesh(), toBox).transformed;
    // One axis with a gap wider than the margin is enough to rule a mesh out. With the box ending
    // at 64, a mesh that begins at 65.5 is out, while one that begins at 64.5 has its parts
    // measured.
    for (int axis = 0; axis < 3; ++axis)
        if (bounds.m_vMinBounds[axis] > box.m_vMaxBounds[axis] + kMargin ||
            bounds.m_vMaxBounds[axis] < box.m_vMinBounds[axis] - kMargin)
            return false;
    return true;
}

// One point in the box is enough. `isInside` also gathers the bounds as it goes, and since a hit
// returns at once, they cover all points when the last line is reached.
static bool IsPartInBox(const MapItem_t& item, const AABB_t& box, const matrix3x4_t& worldToBox) {
    const CPolygonMesh& mesh = item.GetMesh()->GetPolyMesh();
    matrix3x4_t toBox;
    ConcatTransforms(worldToBox, item.GetMesh()->GetTransformMatrix(), toBox);
    AABB_t bounds;
    const auto isInside = [&](const Vector& point) {
        const Vector place = toBox.TransformVector(point);
        bounds.AddPoint(place);
        return box.ContainsPoint(place);
    };
    for (const VertexHandle_t vertex : GroupByMesh(std::span(&item, 1))[0].GetAllVertices())
        if (isInside(mesh.GetPosition(vertex))) return true;
    // Sculpted surfaces can reach into the box though none of the corners do.
    if (item.kind == MapItemKind::Face)
        for (const HalfEdgeHandle_t corner : mesh.Loop(FaceHandle_t{item.part}))
            if (std::ranges::any_of(GetDisplacedPatchPositions(mesh, corner), isInside)) return true;
    // Catches parts that cross the box without a point in it, such as an edge from -100 to 100
    // through a box from -10 to 10. This goes by the bounds alone.
    return box.IntersectsBox(bounds.m_vMinBounds, bounds.m_vMaxBounds);
}

// Cordons may be there without being shown.
static bool IsShown(const CMapNode& node) { return node.IsVisible() && node.GetSceneWorlds(); }

bool CSelection::SelectInBox(const AABB_t& box, const matrix3x4_t& worldToBox, SelectionOp_t mode) {
    CMapNode* content = m_Document.GetEditScopes().GetEditedContent();
    const MapItemKind kind = GetKind(m_nMode);
    if (!content || kind == MapItemKind::Tile) return false;
    MapItems_t found;
    if (kind != MapItemKind::Node) {
        found = GetPartsOfNodes(std::span(&content, 1), kind);
        // Whether a mesh is near is worked out at its first part and looked up for the rest.
        std::unordered_map<const CMapMesh*, bool> isNear;
        std::erase_if(found, [&](const MapItem_t& item) {
            const auto [mesh, isNew] = isNear.try_emplace(item.GetMesh());
            if (isNew) mesh->second = IsMeshNearBox(*mesh->first, box, worldToBox);
            return !mesh->second || !IsPartInBox(item, box, worldToBox);
        });
        return Select(found, mode);
    }
    for (CMapNode* node : content->GetAllChildren(MAPWALK_SKIP_WORLDS | MAPWALK_SKIP_INSTANCE_TARGETS)) {
        // A group isn't tested itself; it is found through a member whose selection target it is.
        if (!IsShown(*node) || node->IsGroup() || !IsInBox(*node, box, worldToBox)) continue;
        const CMapNode* target = node->GetSelectionTarget(IsNodeMode(m_nMode) ? int(m_nMode) : 0);
        if (target) found.emplace_back(*target);
    }
    return Select(found, mode);
}

// All that could be selected with what is selected: of the same meshes, or of what is open for editing.
MapItems_t CSelection::GetCandidates() const {
    // In modes other than the node modes, nodes are offered only if some are selected already.
    const bool withNodes = IsNodeMode(m_nMode) || !GetNodes(GetItems()).empty();
    MapItems_t candidates = withNodes ? GetNodeCandidates() : MapItems_t();
    // Kinds are kept apart: with a vertex of one mesh and a face of another selected, all vertices
    // of the first and all faces of the second are candidates, but no faces of the first.
    for (const MapItemKind kind : {MapItemKind::Vertex, MapItemKind::Edge, MapItemKind::Face}) {
        MapItems_t ofKind(GetItems().begin(), GetItems().end());
        std::erase_if(ofKind, [kind](const MapItem_t& item) { return item.kind != kind; });
        std::vector<CMapNode*> meshes;
        for (const MeshParts_t& parts : GroupByMesh(ofKind)) meshes.push_back(parts.mesh);
        const MapItems_t parts = GetPartsOfNodes(meshes, kind);
        candidates.insert(candidates.end(), parts.begin(), parts.end());
    }
    for (const MapItem_t& item : GetItems())
        if (const ISelectionHandles* handles = GetSelectionHandles(item)) {
            const MapItems_t all = handles->GetAll(item);
            candidates.insert(candidates.end(), all.begin(), all.end());
        }
    return candidates;
}

// It is the target that must be shown and be saved to the file, not the node that led to it. The
// set keeps a target from being listed for each of its members.
MapItems_t CSelection::GetNodeCandidates() const {
    const CMapNode* content = m_Document.GetEditScopes().GetEditedContent();
    const int mode = IsNodeMode(m_nMode) ? int(m_nMode) : 0;
    MapItems_t candidates;
    std::unordered_set<MapItem_t> seen;
    if (content)
        for (CMapNode* node : content->GetAllChildren(MAPWALK_SKIP_WORLDS | MAPWALK_SKIP_INSTANCE_TARGETS))
            if (const CMapNode* target = node->GetSelectionTarget(mode);
                target && IsShown(*target) && target->ShouldSaveToFile()) // visibility data is only shown
                if (seen.insert(*target).second) candidates.emplace_back(*target);
    return candidates;
}

// Outside the node modes the candidates come from what is selected, so with nothing selected this
// adds nothing.
void CSelection::SelectAll() { Select(GetCandidates(), SELECT_ADD); }

void CSelection::Invert() {
    const std::unordered_set<MapItem_t> before(GetItems().begin(), GetItems().end());
    // All nodes that have a selected one below them. The climb stops at the first that is known
    // already, since those above it were added then.
    std::unordered_set<const CMapNode*> above;
    for (const CMapNode* node : GetNodes(GetItems()))
        while ((node = node->GetParent()) && above.insert(node).second) {
        }
    // What is below a selected node goes with it.
    const auto isSelected = [&before](const MapItem_t& item) {
        // Parts skip the climb and are compared as they are.
        const CMapNode* node = item.kind == MapItemKind::Node ? item.GetNode() : nullptr;
        while (node && !before.contains(*node)) node = node->GetParent();
        return node || before.contains(item);
    };
    MapItems_t others;
    // A node above a selected one can't be taken whole, as the selected one would come with it, so
    // its children are tried instead. If B is selected in a group of A, B and C, the result is A
    // and C. Outside the node modes items are taken as they come.
    const auto add = [&](auto& self, const MapItem_t& item) -> void {
        if (isSelected(item)) return;
        CMapNode* node = IsNodeMode(m_nMode) ? item.GetNode() : nullptr;
        if (!node || !above.contains(node)) return others.push_back(item);
        node->ForEachChildNode([&](CMapNode& child) { self(self, child); });
    };
    for (const MapItem_t& item : GetCandidates()) add(add, item);
    Select(others, SELECT_REPLACE);
}

void CSelection::SelectSimilar() {
    if (!IsNodeMode(m_nMode)) return;
    const std::vector<CMapNode*> selected = GetNodes(GetItems());
    MapItems_t similar = GetCandidates();
    // It is enough to be equivalent to one of the selected nodes.
    std::erase_if(similar, [&](const MapItem_t& item) {
        return std::ranges::none_of(selected,
                                    [&](const CMapNode* node) { return node->IsEquivalentTo(*item.GetNode()); });
    });
    Select(similar, SELECT_ADD);
}

void CSelection::SelectNext() {
    const std::span<const MapItem_t> items = GetItems();
    if (items.size() < 2) return;
    // The found item becomes the newest, so repeated calls go on along the loop: after the first
    // and third edge come the fifth, then the seventh.
    if (const std::optional<MapItem_t> next = FindNextItem(items[items.size() - 2], items.back()))
        Select(std::span(&*next, 1), SELECT_ADD);
}

void CSelection::SelectLinkedHandles(int mode) {
    if (mode != 1 && mode != 2) return;
    MapItems_t linked;
    // Gathered before anything is selected, as Select changes the list that is walked here.
    for (const MapItem_t& item : GetItems())
        if (const ISelectionHandles* handles = GetSelectionHandles(item))
            if (const std::optional<MapItem_t> next = handles->GetLinked(item)) linked.push_back(*next);
    Select(linked, mode == 1 ? SELECT_ADD : SELECT_REPLACE);
}

// The items may come from the set of another mode; their ancestors are selected in the active one.
// The climb ends below the content that is open for editing, which isn't selected itself.
void CSelection::SelectAncestors(const CMapItemSet& set, SelectionOp_t mode) {
    if (!IsNodeMode(m_nMode)) return;
    const CMapNode* content = m_Document.GetEditScopes().GetEditedContent();
    MapItems_t ancestors;
    for (const CMapNode* node : GetNodes(set.GetItems()))
        while ((node = node->GetParent()) && node != content) ancestors.emplace_back(*node);
    Select(ancestors, mode);
}

CUtlString CSelection::Describe() const { return DescribeItems(GetItems(), GetKind(m_nMode)); }

void CSelection::Clear() {
    for (CMapItemSet& set : m_Sets) set.Clear();
}

// --- Changing -------------------------------------------------------------------------------------------

bool CSelection::CanTransform(int required) const {
    // Each required bit must be there: if 3 is required, a node with 1 fails. Only nodes selected
    // as such are asked, so a selection of mere parts passes.
    return std::ranges::all_of(GetNodes(GetItems()), [required](CMapNode* node) {
        return !node->IsTransformLocked() && (node->GetTransformCapabilities() & required) == required &&
               !IsPlaceFixed(*node);
    });
}

// Those that a transform changes: selected nodes, the meshes of selected parts and the nodes that
// handles belong to, the last unless they are listed already.
static std::vector<CMapNode*> GetTouchedNodes(std::span<const MapItem_t> items) {
    std::vector<CMapNode*> nodes = GetNodes(items);
    for (const MeshParts_t& parts : GroupByMesh(items)) nodes.push_back(parts.mesh);
    for (const HandlesOfNode_t& group : GroupHandles(items))
        if (!std::ranges::count(nodes, group.node)) nodes.push_back(group.node);
    return nodes;
}

void CSelection::BeginTransform() {
    if (m_TransformStep) return;
    // Comes before the nodes are collected, so that nothing hidden is moved along.
    RemoveHiddenItems(*this);
    if (GetItems().empty()) return; // it would be a step without effect
    const std::vector<CMapNode*> nodes = GetTouchedNodes(GetItems());
    m_TransformStep.emplace("Transform");
    m_bIsMoved = false;
    // Taken before any node is told of the transform; Transform and a cancelled EndTransform go
    // back to it.
    m_BeforeTransform.emplace(nodes);
    m_vecPivotBefore = GetActiveSelectionSet().GetPivot();
    for (CMapNode* node : nodes) {
        node->BeginTransform(1);
        // Handles rather than pointers, since a node may be gone when EndTransform looks for it.
        m_TransformedNodes.push_back(node->GetHandle());
    }
}

void CSelection::Transform(const TransformOperation_t& operation) {
    // A refused operation leaves the items as the last accepted one placed them.
    if (!m_TransformStep || !CanTransform(operation.GetRequiredCapabilities())) return;
    // Only the first call records, while the pivot is still where it was.
    if (!std::exchange(m_bIsMoved, true)) RecordForUndo(); // for the pivot
    // Operations count from the beginning and not from the last call: a move by 10 and then by 25
    // ends at 25, not at 35.
    m_BeforeTransform->Restore();
    TransformItems(GetItems(), operation);
    // What turns and grows does so around the pivot.
    const bool movesPivot = operation.kind == TransformOperation_t::Move && !operation.isLocal;
    GetActiveSelectionSet().FollowPivot(movesPivot ? operation.GetMatrix().TransformVector(m_vecPivotBefore)
                                                   : m_vecPivotBefore);
    GetActiveSelectionSet().RecomputeBounds();
}

void CSelection::EndTransform(bool cancel) {
    if (!m_TransformStep) return;
    if (cancel && m_bIsMoved) {
        m_BeforeTransform->Restore();
        GetActiveSelectionSet().FollowPivot(m_vecPivotBefore);
    }
    // Nodes are told of the end whether it was cancelled or not, and the list is left empty for
    // the next transform.
    for (const DmElementHandle_t handle : std::exchange(m_TransformedNodes, {}))
        if (auto* node = g_pDataModel->GetElement<CMapNode>(handle)) node->EndTransform();
    // Still within the step, so that undo takes the variables back along with the places.
    if (!cancel && m_bIsMoved) EditVariablesOfPlaces(GetNodes(GetItems()));
    GetActiveSelectionSet().RecomputeBounds();
    if (cancel) m_TransformStep->Abort();
    m_BeforeTransform.reset();
    // The step is closed last, so that all of the above belongs to it. From here on BeginTransform
    // works again.
    m_TransformStep.reset();
}

// A whole step in one call, without BeginTransform. The pivot isn't moved here; in node modes
// OnFrameUpdate puts it right unless it was set by hand.
void CSelection::TransformEach(std::span<const matrix3x4_t> matrices) {
    if (GetItems().empty() || !CanTransform()) return;
    const CUndoScope undo("Transform");
    TransformEachItem(GetItems(), matrices);
    EditVariablesOfPlaces(GetNodes(GetItems()));
    GetActiveSelectionSet().RecomputeBounds();
}

void CSelection::SnapToGrid(float gridSize, const matrix3x4_t& gridToWorld) {
    if (GetItems().empty() || !CanTransform()) return;
    const CUndoScope undo("Snap to Grid");
    RecordForUndo();
    CMapItemSet& set = GetActiveSelectionSet();
    const std::vector<CMapNode*> nodes = GetNodes(GetItems());
    // Both are read before snapping, to find out how far the first node goes.
    const Vector pivot = set.GetPivot(), origin = nodes.empty() ? Vector() : nodes[0]->GetOrigin();
    Select(SnapItemsToGrid(GetItems(), gridSize, gridToWorld), SELECT_REPLACE);
    EditVariablesOfPlaces(GetNodes(GetItems()));
    // The pivot moves as far as the first node: if that goes from 13 to 16, a pivot at 20 goes to
    // 23.
    if (!nodes.empty()) set.FollowPivot(pivot + nodes[0]->GetOrigin() - origin);
    RecordForUndo(); // redo selects vertices that are there only once it has snapped them
}

void CSelection::QuickHide() {
    // Copied, because RemoveHiddenItems changes the list. If none of them can be hidden, no step
    // is made.
    const MapItems_t items(GetItems().begin(), GetItems().end());
    if (std::ranges::none_of(items, &CanHideItem)) return;
    const CUndoScope undo("Hide");
    // Must precede the removal, so that undo selects the items again.
    RecordForUndo();
    SetItemsHidden(items, true, HideReason::Quickly);
    RemoveHiddenItems(*this);
    const EventSelectionQuickHide_t event{this, true};
    m_Document.FireEvent(kSelectionQuickHide, &event);
}

void CSelection::Unhide(CMapWorld* world) {
    // Without a world, all those of the document are meant.
    const std::vector<CMapWorld*> worlds = world ? std::vector{world} : m_Document.GetAllWorlds();
    if (worlds.empty()) return;
    const CUndoScope undo("Show");
    for (CMapWorld* shown : worlds) ShowAllItems(*shown, HideReason::Quickly);
    const EventSelectionQuickHide_t event{this, false};
    m_Document.FireEvent(kSelectionQuickHide, &event);
}

// What was hidden quickly in a map that the user leaves is shown again.
void CSelection::OnEditScopeClosing(IMapEditScope& scope) {
    if (auto* world = ElementCast<CMapWorld>(scope.GetScopeContent())) ShowAllItems(*world, HideReason::Quickly);
}

void CSelection::Delete() {
    // Some may have been hidden since.
    if (std::ranges::none_of(GetItems(), &MapItem_t::IsVisible)) return;
    const CUndoScope undo("Delete");
    RecordForUndo();
    RemoveHiddenItems(*this);
    // Copied after hidden items have left, so that these aren't deleted, and before the set is
    // cleared.
    const MapItems_t items(GetItems().begin(), GetItems().end());
    const CSelectionChange change(GetActiveSelectionSet());
    GetActiveSelectionSet().Clear(); // also parts that others of them have replaced
    DeleteItems(m_Document, items);
}

// --- Undo -----------------------------------------------------------------------------------------------

CSelection::State CSelection::CaptureState() const {
    // Takes in the sets of all modes with their pivots, since a step may change some that aren't
    // active.
    State state{m_nMode, {}};
    for (const CMapItemSet& set : m_Sets) state.sets.push_back({set.GetItems(), set.GetPivot(), set.IsPivotSet()});
    return state;
}

void CSelection::RestoreState(const State& state) {
    // The mode comes first, so that the sets restored below mark nodes for the right one. Nothing
    // is converted, as the items come from the state.
    SetMode(state.mode);
    for (size_t i = 0; i < m_Sets.size(); ++i) {
        m_Sets[i].Select(state.sets[i].items, SELECT_REPLACE);
        // Follows the items, so that selecting them can't displace the restored pivot.
        m_Sets[i].RestorePivot(state.sets[i].pivot, state.sets[i].isPivotSet);
    }
}

// What the step hides or shows again is known only at its end.
void CSelection::ExchangeState(State& state) {
    // Several states may have been recorded in one step. The later ones to run take over the state
    // that is waiting instead of the live one, and the last to run wins. If a step recorded A at
    // its start and B at its end, undo runs B, then A, and restores A; redo runs them the other
    // way and ends with B.
    State before = m_Restored ? *std::move(m_Restored) : CaptureState();
    m_Restored = std::exchange(state, std::move(before));
    const auto restore = [](CDmElement& map) {
        const CMapDoc* document = static_cast<CMapRootElement&>(map).GetMapDoc();
        CSelection* selection = document ? &document->GetSelection() : nullptr;
        // With several records in one step, the first callback uses up the state and the others
        // find nothing to do.
        if (!selection || !selection->m_Restored) return;
        selection->RestoreState(*std::exchange(selection->m_Restored, {}));
    };
    if (const CMapRootElement* root = m_Document.GetRootElement())
        CallAfterUndo(*root, restore, true);
    else
        m_Restored.reset();
}

// The captured state lives in the step, and ExchangeState swaps it with the current one, so that
// the same record serves undo and redo in turn.
void CSelection::RecordForUndo() {
    if (g_pDataModel->IsUndoEnabled())
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoExchange>("CUndoSelection", [self = m_pSelf, state = CaptureState()]() mutable {
                if (CSelection* selection = *self) selection->ExchangeState(state);
            }));
}
