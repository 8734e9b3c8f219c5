#pragma once
// What nodes and helpers draw themselves with, beside CToolRenderContext. rendering/README.md tells how.

#include "mapdoc/instances/instance.h"
#include "toolrender/rendercontext.h"

// One of the ways in which a node is seen. CToolRenderContext::GetInstance is one while the node draws itself.
struct MapRenderInstance_t final : ToolRenderInstance_t {
    MapRenderInstance_t(const CMapNode& node, const CMapInstancePath& path, const CMapInstancePath& activePath);
    bool GetHitPath(std::vector<void*>& instances) const override;
    bool IsDirect() const { return m_Instances.empty(); } // not through instances

    CMapInstancePath path; // only for drawing: the instances may go before what was drawn
    CMapInstancePathState state;
    bool isEdited;                                              // false for what surrounds the instance that is open
    mutable bool usesLineColor = false, usesStateFlags = false; // what was drawn depends on that

private:
    std::vector<DmElementHandle_t> m_Instances;
};
// Null in PreRender, which is for all of them.
inline const MapRenderInstance_t* GetMapRenderInstance(const CToolRenderContext& context) {
    return static_cast<const MapRenderInstance_t*>(context.GetInstance());
}

// Of surfaces: the node's own colour, tinted by the instances that show it.
Color GetSurfaceColor(const CMapNode& node, const CToolRenderContext& context);
// Of lines: whether the node is selected, can be edited, or belongs to a group with a colour.
Color GetLineColor(const CMapNode& node, const CToolRenderContext& context);
// For groups and prefabs: bright, and neither green nor blue, which terrain and water have.
Color PickRandomGroupColor();
// For the scene objects of meshes and models: SceneObjectFlags_t, by which renderers show the same.
uint64_t GetStateFlags(const CMapNode& node, const CToolRenderContext& context);

// Where the node takes its light from: the place of the entity that it names. Nothing: where it is itself.
std::optional<Vector> FindLightingOrigin(const CMapNode& node);
std::optional<Vector> FindLightingOrigin(const CMapNode& node, const CToolRenderContext& context); // as one sees it

// Shaded, in the colour for what is selected and with its edges when the node is.
void DrawNodeBox(CToolRenderContext& context, const CMapNode& node, const AABB_t& box, const Color& color);

// Finds the node that was hit by its handle: null when it has gone.
ToolHitOwner_t GetHitOwner(const CMapNode& node);

// What the node draws meanwhile isn't hit.
struct UnclickableScope {
    UnclickableScope(CToolRenderContext& context, const CMapNode& node) : m_Context(context), m_Node(node) {
        context.EndObject();
    }
    ~UnclickableScope() { m_Context.BeginObject(GetHitOwner(m_Node)); }
    UnclickableScope(const UnclickableScope&) = delete;

private:
    CToolRenderContext& m_Context;
    const CMapNode& m_Node;
};
