#pragma once
// Shows other nodes at another place: a part of the map, or another map.

#include "mapdoc/connections/entityionode.h"
#include "mapdoc/mapdoc.h"

#include <functional>

// What can be opened so that its content is edited in place: CEditScopeStack.
class IMapEditScope {
public:
    virtual CMapNode& GetScopeNode() = 0;
    // What is edited is below this node. Null while there is nothing.
    virtual CMapNode* GetScopeContent() const = 0;
    virtual CMapRootElement* GetScopeRootElement() const { return nullptr; } // of a map of its own
    virtual CUtlString GetScopeName() const = 0;                             // for the way that leads there
    virtual const char* GetScopeIcon() const = 0;
    virtual bool CanOpen() const = 0;
    virtual bool IsOpen() const = 0;
    virtual void SetOpen(bool open) = 0;

protected:
    ~IMapEditScope() = default;
};

struct HitTestResult_t;   // toolrender/hittest.h
struct TileDeformation_t; // mathlib/tiledeform.h

class CMapInstance : public CMapEntityIONode, public IMapEditScope {
public:
    FIELDS(CMapInstance)
    FIELD(CDmMemberElement<CMapNode>, m_Target, {}, .key = "target", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(Color, m_TintColor, Color(255, 255, 255, 255), .key = "tintColor", .label = "Tint Color")
    END_FIELDS

    CMapNode* GetTarget() const { return m_Target; }                               // null when there is none
    CMapWorld* GetTargetWorld() const { return ElementCast<CMapWorld>(m_Target); } // null when it is no world
    bool SetTarget(CMapNode* target);        // false, and nothing changes: the instance would show itself
    matrix3x4_t GetContentTransform() const; // from where the target stands to where it is shown
    virtual const TileDeformation_t* GetDeformation() const { return nullptr; } // in the target's world; null: none

    // The same for any node: one of another map, or that others show in their world, is copied into this one.
    bool ShowNode(CMapNode& node);
    // Puts the node into what is shown, and leaves it where it is seen. False when nothing is shown.
    bool AddChild(CMapNode* child) override;
    // In place of the instance, a group with copies of what it shows. Null when it shows nothing.
    virtual CMapNode* CollapseToGroup();

    // While it is open for editing, the target stands where the instance shows it (opencontent.h). Other instances of
    // it are closed. This isn't undone: CEditScopeStack::SetScopes is.
    IMapEditScope* GetEditScope() override { return this; }
    CMapNode& GetScopeNode() override { return *this; }
    CMapNode* GetScopeContent() const override { return GetTarget(); }
    CUtlString GetScopeName() const override;
    const char* GetScopeIcon() const override { return "game:tools/images/tolmer/instance_path_instance.png"; }
    bool CanOpen() const override { return GetInstanceKind() != MapInstanceKind::Proxy; }
    bool IsOpen() const override { return m_bOpen; }
    void SetOpen(bool open) override;

    // The editor may leave out what an instance shows. It isn't saved.
    virtual bool ShowsContent() const { return !m_hNotShown || m_hNotShown != m_Target.GetHandle(); }
    void SetShowsContent(bool shows);
    // What it shows looks selected, whatever is selected. It isn't saved.
    bool IsHighlighted() const { return m_bHighlighted; }
    void SetHighlighted(bool highlighted);

    MapInstanceKind GetInstanceKind() const override { return MapInstanceKind::Regular; }
    bool IsNodeValid() const override { return GetTarget() || m_Children.Count() > 0; }
    // Of which it is a part as one sees it.
    virtual CMapNode* GetSeenParent() const { return GetParent(); }
    virtual void TakeHit(HitTestResult_t& hit); // which meets what it shows, while it is closed
    // For GetInstanceIDs, after those of the instances through which it is seen.
    virtual void AppendIDs(std::vector<int>& ids) const { ids.push_back(m_nNodeID); }
    // For FormatFullIDPath, what leads to it from the seen parent.
    virtual std::vector<int> GetFullIDs() const { return {m_nNodeID}; }
    int GetTransformCapabilities() const override { return MAPTRANSFORM_MOVE | MAPTRANSFORM_ROTATE; }
    bool IsContainerNode() const override { return true; }
    CUtlString GetDisplayName() const override;
    Color GetRenderColor() const override { return m_TintColor; }
    bool IsEquivalentTo(const CMapNode& other) const override;
    void SetOrigin(const Vector& origin) override;
    void SetAngles(const QAngle& angles) override;
    void SetOriginAndAngles(const Vector& origin, const QAngle& angles) override;
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override; // it isn't scaled
    bool CanSetPivot() const override { return GetTarget(); }
    void SetPivotPosition(const Vector& position) override; // of all instances of the target
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void AddInstanceContentBounds(AABB_t& full) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    void RemapReferences(const CloneMap& clones, bool dropOthers) override;
    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnNodeChanged(MapNodeChange_t change) override;
    void RefreshAfterLoadOrUndo() override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void OnDestruction() override;

protected:
    // The group, with copies of what the instance has shown, takes its place.
    void ReplaceBy(CMapNode& group, const CloneMap& copies);
    void PlaceContent(); // where it belongs now, after a change of what is open, shown, or of the instance's own place
    bool IsContentPlaced() const; // since it was opened
    virtual void OnOpening() {}   // what is shown may still change
    virtual void OnClosed() {}

private:
    void KeepLooks(const CloneMap& copies);
    void LeadReferencesTo(const CloneMap& copies) const;
    void KeepStoredData(CMapRootElement& root, const CloneMap& copies) const;
    void TellContent();
    void TellScope();
    DmElementHandle_t m_hShown;    // before a change of the target
    DmElementHandle_t m_hNotShown; // the target that is left out; another one is seen
    bool m_bOpen = false, m_bHighlighted = false;
};

// Visits a node and everything below it, at every place where it is seen, with what instances show there. The matrix
// leads from the world of the visited node to where it is seen in the first one's, and then into `space`. What `visit`
// answers false for is left out with all below it.
using SeenNodeVisitor = std::function<bool(CMapNode& node, const CMapInstancePath& path, const matrix3x4_t& toSpace)>;
void VisitSeenNodes(CMapNode& top, const SeenNodeVisitor& visit, const matrix3x4_t& space = g_MatrixIdentity);

// From where the node is to where it is seen.
matrix3x4_t GetInstancePathTransform(const CMapInstancePath& path, const CMapNode* node);
// The colours of all these instances, one upon the other.
Color GetInstancePathTint(const CMapInstancePath& path);
Color MultiplyColors(const Color& a, const Color& b);

// As if an instance of that colour showed them, all nodes below this one get other colours.
void TintNodesBelow(const CMapNode& top, const Color& tint);

// How a node is drawn where instances show it.
struct CMapInstancePathState {
    matrix3x4_t m_PathTransform; // from where the node is to where it is seen
    Color m_TintColor{255, 255, 255, 255};
    std::optional<Color> m_DisplayColor{}; // of the outermost group on the way that has one
    bool m_bAnyInstanceSelected = false, m_bAnyInstanceHighlighted = false;
    bool m_bInsideActivePath = false; // it can be edited: CEditScopeStack::GetActivePath
    // In the node's world, before the path's transform: how the outermost instance bends it that does. Null: none does.
    std::shared_ptr<const TileDeformation_t> m_pDeformation{};
};
CMapInstancePathState ComputeInstancePathState(const CMapInstancePath& path, const CMapNode& node,
                                               const CMapInstancePath& activePath);

// The world of another map that the node shows: of a prefab, of either kind. Null when it shows none.
CMapWorld* GetMapShownBy(CMapNode& node);
// What instances repeat moves with them and with what they show.
bool MovesOthers(const CMapNode& node);

// The numbers of the instances, which name one view of what they show.
std::vector<int> GetInstanceIDs(const CMapInstancePath& path);
// With that of the node itself: "12.57".
CUtlString FormatNodeIDPath(const CMapInstancePath& path, const CMapNode& node);

// In files, places have the numbers of all nodes that lead there, groups and what instances show included: "4.12.9.57".
struct SeenNode_t {
    CMapNode* node = nullptr; // null: there is none
    CMapInstancePath path{};
    bool isGone = false; // not only while a prefab shows nothing
};
SeenNode_t FindNodeByFullIDPath(const CMapWorld& world, TextView ids);
std::string FormatFullIDPath(SeenNode_t seen);

// A node that shows tiles at places which it numbers, as a mesh does on its faces. In files, the place is followed by
// the proxies that lead to a part of the tile, by -1 and by what is shown there: "4.7.-1.3.57".
class IMapTileOwner {
public:
    // None: there is no such part. Null: it isn't shown for now.
    virtual std::optional<CMapInstance*> FindTilePart(std::span<const int> placeAndProxies, int shown) const = 0;
    // The numbers up to the -1. The set and the item are those that the part was made for.
    virtual std::vector<int> GetTilePartIDs(int set, int item) const = 0;

protected:
    ~IMapTileOwner() = default;
};
