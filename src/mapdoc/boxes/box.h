#pragma once
// Nodes that are a box around their origin, as large as their scale.

#include "mapdoc/events.h"
#include "mapdoc/mapnode.h"

class CMapBox : public CMapNode {
public:
    FIELDS(CMapBox)
    END_FIELDS

    AABB_t GetBox() const; // in its own space
    bool UsesScale() const override { return false; }
    void DoTransform(const KMatrix& matrix, bool withChildren = true) override; // what stretches it changes its size
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
};

// A part of the map that one works on while all else is left out.
class CMapCordon;
struct EventCordonChange_t {
    enum Kind : int { ADDED = 0, REMOVED = 1, VISIBILITY = 2, TRANSFORM = 3 }; // it is added to another parent, too
    CMapCordon* cordon;
    Kind change;
};
inline constexpr ToolEventID kCordonChange("EventCordonChange_t");

class CMapCordon : public CMapBox {
public:
    CMapCordon() { m_vecScales = {512, 512, 512}; }

    FIELDS(CMapCordon)
    PROP(CUtlString, "Cordon Name", GetCordonName, SetCordonName, .label = "Cordon Name", .notStored = true)
    END_FIELDS

    CUtlString GetCordonName() const { return GetName(); }
    void SetCordonName(const CUtlString& name) { RenameNode(name.Get()); }

    bool ContainsNode(CMapNode& node) const; // a part of it is enough, wherever instances show it
    void CreateHelpers() override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    uint32_t GetSceneWorlds() const override; // none while the user doesn't want to see cordons
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void OnParentChanged() override;
    void SetVisible(bool visible) override;
    void OnNodeChanged(MapNodeChange_t change) override;

private:
    void Tell(EventCordonChange_t::Kind change);
};

// Those that count: none while the user has switched them off.
CUtlVector<CMapCordon*> GetActiveCordons(const CMapDoc& document);
// Without cordons, everything is inside. Hidden ones contain nothing.
bool IsInsideCordons(CMapNode& node, std::span<CMapCordon* const> cordons);
