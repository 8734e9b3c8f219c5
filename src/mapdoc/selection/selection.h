#pragma once
// What the user has selected in a map. Each mode has a selection of its own; one of them is active.
//
//     CSelection& selection = document.GetSelection();
//     selection.PickNode(clicked, SELECT_TOGGLE); // its group, its faces, as the mode has it
//     selection.BeginTransform();
//     selection.Transform(operation); … selection.Transform(operation); // each time from the beginning
//     selection.EndTransform();

#include "mapdoc/nodestate.h"
#include "mapdoc/selection/itemedits.h"
#include "mapdoc/selectionset.h"

#include <deque>

class CSelection;

// Where nothing else is said, the event is the CSelection. Only the active selection is reported.
inline constexpr ToolEventID kSelectionChanged("EventSelectionChange_t");
inline constexpr ToolEventID kSelectionBoundsChanged("EventSelectionBoundsChange_t"); // the box, an AABB_t
inline constexpr ToolEventID kSelectionPivotChanged("EventSelectionPivotChange_t");
struct EventSelectionQuickHide_t {
    CSelection* selection;
    bool hidden; // else shown again
};
inline constexpr ToolEventID kSelectionQuickHide("EventSelectionQuickHide_t");

enum class MapSelectionMode : int { Groups, Objects, EntityParts, Vertices, Edges, Faces, Mixed, Tiles, Count };

class CMapItemSet final : public CSelectionSet<MapItem_t> {
public:
    CMapItemSet(CSelection& owner, MapSelectionMode mode) : m_Owner(owner), m_nMode(mode) {}

    // A node that is selected alone gets it as its own pivot, if it can have another.
    void SetPivot(const Vector& pivot) override;

    // What else selected nodes show: MAPSELECTION_SHOWS_WIRES, MAPSELECTION_SHOWS_BOX. Nothing at first.
    void SetDisplayMode(int mode);
    int GetNodeState() const { return MAPSELECTION_SELECTED | m_nDisplayMode; }

private:
    bool CanSelectItem(const MapItem_t& item) const override;
    Vector GetItemPosition(const MapItem_t& item) const override;
    AABB_t ComputeBounds() const override { return GetItemBounds(GetItems()); }
    void OnItemsChanged(std::span<const MapItem_t> added, std::span<const MapItem_t> removed) override;
    void OnBoundsChanged() override;
    void OnPivotChanged() override;

    CSelection& m_Owner;
    const MapSelectionMode m_nMode;
    int m_nDisplayMode = 0;
};

class CSelection final : public IMapDocService {
public:
    explicit CSelection(CMapDoc& document);
    ~CSelection() override;
    CSelection(const CSelection&) = delete;

    CMapDoc& GetDocument() const { return m_Document; }
    MapSelectionMode GetMode() const { return m_nMode; }
    // With `convert`, what was selected is selected in the new mode as well.
    void SetMode(MapSelectionMode mode, std::optional<MapItemConversion> convert = {});
    CMapItemSet& GetActiveSelectionSet() { return m_Sets[size_t(m_nMode)]; }
    const CMapItemSet& GetActiveSelectionSet() const { return m_Sets[size_t(m_nMode)]; }
    CMapItemSet& GetSelectionSet(MapSelectionMode mode) { return m_Sets[size_t(mode)]; }
    std::span<const MapItem_t> GetItems() const { return GetActiveSelectionSet().GetItems(); }
    CUtlString Describe() const; // "3 faces"

    // --- Selecting ------------------------------------------------------------------------------------------

    // What a click on the node selects in this mode; all parts of its meshes in the modes for parts.
    bool PickNode(CMapNode* node, SelectionOp_t mode);
    bool Select(std::span<const MapItem_t> items, SelectionOp_t mode) {
        return GetActiveSelectionSet().Select(items, mode);
    }
    // What reaches into a box, which has a frame of its own. Of entities that are only a place, the origin counts.
    bool SelectInBox(const AABB_t& box, const matrix3x4_t& worldToBox, SelectionOp_t mode);
    void SelectAll();
    void Invert(); // of groups with selected members, the others
    void SelectSimilar();
    void Grow() { Select(FindAdjacentItems(GetItems()), SELECT_ADD); }
    void Shrink() { Select(FindBorderItems(GetItems()), SELECT_REMOVE); }
    void SelectConnected() { Select(FindConnectedItems(GetItems()), SELECT_ADD); }
    void SelectLoops(SelectionOp_t mode) { Select(FindLoopsOfItems(GetItems()), mode); }
    void SelectNext();
    void SelectLinkedHandles(int mode); // those that tools' own things lead to: 1 also, 2 instead
    void SelectAncestors(const CMapItemSet& set, SelectionOp_t mode); // what stands above its nodes
    void Clear();                                                     // of all modes

    // --- Changing -------------------------------------------------------------------------------------------

    // Whether all of it may be transformed in these ways, as TransformOperation_t::GetRequiredCapabilities says.
    bool CanTransform(int required = MAPTRANSFORM_MOVE) const;
    void BeginTransform();                                 // the user's step of undo begins here
    void Transform(const TransformOperation_t& operation); // nothing happens when that isn't allowed
    void EndTransform(bool cancel = false);
    bool IsTransforming() const { return m_TransformStep.has_value(); }

    void TransformEach(std::span<const matrix3x4_t> matrices); // nodes and vertices, each in its own way
    void SnapToGrid(float gridSize, const matrix3x4_t& gridToWorld = g_MatrixIdentity);

    void QuickHide();                        // nodes and faces
    void Unhide(CMapWorld* world = nullptr); // null: everywhere
    void Delete();

    // Within an undo scope, before a change of the selection that belongs to the step.
    void RecordForUndo();

private:
    friend class CMapItemSet;
    struct State {
        struct Set {
            MapItems_t items;
            Vector pivot;
            bool isPivotSet;
        };
        MapSelectionMode mode;
        std::vector<Set> sets;
    };
    State CaptureState() const;
    void RestoreState(const State& state);
    void ExchangeState(State& state);
    MapItems_t GetCandidates() const;
    MapItems_t GetNodeCandidates() const;
    void OnFrameUpdate() override; // what can't be selected any more leaves
    void OnEditScopeClosing(IMapEditScope& scope) override;
    void OnDeletingNodes(bool begins) override;
    void OnNodeRemoved(const CMapNode& node);

    CMapDoc& m_Document;
    MapSelectionMode m_nMode = MapSelectionMode::Groups;
    std::deque<CMapItemSet> m_Sets; // one for each mode
    std::optional<CMapNodeState> m_BeforeTransform;
    std::vector<DmElementHandle_t> m_TransformedNodes; // some may not be selected any more
    std::optional<CUndoScope> m_TransformStep;
    std::optional<State> m_Restored; // what will be selected once a step is undone
    int m_nDeletions = 0;            // that go on, one within the other
    bool m_bIsMoved = false;         // else there is no step, and what was undone can be done again
    Vector m_vecPivotBefore;
    const std::shared_ptr<CSelection*> m_pSelf; // for undo; null once it is gone
    const CToolEventRegistration m_OnAdded, m_OnReparented, m_OnRemoved, m_OnScope, m_OnUnloaded;
};
