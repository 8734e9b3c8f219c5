#pragma once
// What an editor's viewport shows of a node beside its geometry: the cone of a light, a model, a marker.
//
// A node makes its helpers when it joins a document and destroys them when it leaves. Helpers hear what happens to
// their node, and read the rest from it.

#include <cstdint>

class CHitTestQuery;
class CMapDoc;
class CMapNode;
class CMapWorld;
class CToolRenderContext;
class IMapResourceReplacementTable;
struct AABB_t;
struct MapTriangleQuery_t;
struct MapTriangles_t;
struct matrix3x4_t;

class CBaseHelper {
public:
    // In which scene worlds something is drawn, a sum of 1 << SceneWorldKind_t.
    static constexpr uint32_t DRAWN_BY_TOOLS = 0x20;

    CBaseHelper() = default;
    CBaseHelper(const CBaseHelper&) = delete;
    virtual ~CBaseHelper() = default;

    CMapNode* GetOwnerNode() const { return m_pOwner; }

    virtual void OnTransformChanged() {}
    virtual void OnKeyValueChanged(const char* /*name*/, const char* /*value*/) {} // at first, of all properties
    virtual void OnSelectionChanged(int /*state*/) {}
    virtual void OnVisibilityChanged() {}
    virtual void OnChildrenChanged() {}
    virtual void OnInstancePathsChanged() {} // the node is seen at other places
    virtual void OnNodeItDependsOnChanged(CMapNode* /*node*/) {}
    virtual void OnAddedToWorld(CMapWorld* /*world*/) {}
    virtual void OnRemovedFromWorld(CMapWorld* /*world*/) {}
    virtual void OnRemovedFromMapDoc(CMapDoc* /*document*/) {}
    virtual void InvalidateRenderables() {}

    // As those of nodes, after which they are called. To be drawn again: the node's InvalidateRenderables.
    virtual void PreRender(CToolRenderContext& /*context*/) {}
    virtual void Render(CToolRenderContext& /*context*/) {}
    virtual void PostRender() {}
    virtual uint32_t GetSceneWorlds() const { return DRAWN_BY_TOOLS; }
    virtual bool IsOnlyForEditors() const { return false; } // not drawn while one looks at the game's objects alone
    // What moves by itself says so, and is updated in each frame while somebody draws the map. Override both.
    virtual bool MovesByItself() const { return false; }
    virtual void UpdateFrame(float /*seconds*/) {}

    virtual void AddBounds(AABB_t& /*seen*/, AABB_t& /*world*/, AABB_t& /*local*/, AABB_t& /*content*/) const {}
    virtual bool ReachesWholeMap() const { return false; } // for CMapNode::GetFullBounds
    virtual void HitTest(CHitTestQuery& /*query*/, const matrix3x4_t& /*transform*/) {}
    virtual void GetTrianglesInBox(const MapTriangleQuery_t& /*query*/, MapTriangles_t& /*triangles*/) const {}
    virtual void ProcessResources(IMapResourceReplacementTable& /*table*/) {}
    virtual int GetTransformCapabilities() const { return 15; } // MapTransformCapability_t
    virtual bool IsPersistent() const { return false; }         // stays when others are made again

private:
    friend class CMapNode;
    CMapNode* m_pOwner = nullptr;
};
