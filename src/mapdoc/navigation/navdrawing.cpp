// Navigation meshes in viewports.

#include "mapdoc/editoroptions.h"
#include "mapdoc/navigation/navnodes.h"
#include "mapdoc/nodedrawing.h"

namespace {

// Lines in the layer's own colours, or all in one.
void DrawLines(CToolRenderContext& context, const NavPreviewLayer_t& layer, int mode, uint8_t alpha,
               const Color* color = nullptr) {
    const ToolModeScope lines(context, mode);
    // Indices go in pairs; a last one without a partner is left out.
    for (int i = 0; i + 1 < layer.lines.Count(); i += 2) {
        const auto &from = layer.vertices[layer.lines[i]], &to = layer.vertices[layer.lines[i + 1]];
        // A line takes the colour of its first end, and that of the second isn't used. The alpha
        // passed in replaces even that of a given colour.
        Color shown = color ? *color : from.color;
        shown.a = alpha;
        context.DrawLine(from.position, to.position, shown);
    }
}

// Unlike lines, triangles keep the alpha of their vertices unless one is given. They are gathered
// first and go out as one batch.
void DrawTriangles(CToolRenderContext& context, const NavPreviewLayer_t& layer, int mode,
                   std::optional<uint8_t> alpha = {}) {
    const ToolModeScope fill(context, mode);
    std::vector<ToolVertex_t> vertices;
    for (const int i : layer.triangles) {
        Color color = layer.vertices[i].color;
        if (alpha) color.a = *alpha;
        vertices.push_back({.position = layer.vertices[i].position, .color = color});
    }
    context.DrawVertexBatch(vertices);
}

// Faint, so that one sees the map below, and once more through what hides it.
void DrawPreview(CToolRenderContext& context, const CMapNode& node, const NavPreview_t& preview) {
    constexpr uint8_t kEdges = 40, kConnections = 12;
    constexpr Color kOnTop{192, 192, 192, 32};
    // Holds for all that is drawn here. CMapNavMesh::Render draws its triangles for picking after
    // this scope has ended.
    const UnclickableScope unclickable(context, node);
    const ToolTransformScope place(context, node.GetTransformMatrix());
    const Color edges = GetEditorOptions().m_Colors.NavMeshWireframe;
    const bool isSelectionPass = context.IsSelectionPass();
    // True if the node lies directly below a node that has no parent itself. Its areas get an
    // alpha of 100 instead of 50.
    const bool isOfMap = node.GetParent() && !node.GetParent()->GetParent(); // and of no prefab
    if (!isSelectionPass) DrawTriangles(context, preview.areas, TOOLMODE_TRANSLUCENT, isOfMap ? 100 : 50);
    // The outer borders and connections come first, then the inner ones. Each pair is drawn once
    // with the depth bias and, outside the selection pass, once more on top.
    for (const auto& [sides, ways] : {std::pair(&preview.outerEdges, &preview.outerConnections),
                                      {&preview.innerEdges, &preview.innerConnections}}) {
        // Lines and areas lie in the same plane and would flicker through each other without a
        // bias. It goes back to 0 before anything is drawn on top.
        context.SetDepthBias(2);
        DrawLines(context, *sides, TOOLMODE_WIRE_TRANSLUCENT, kEdges, &edges);
        DrawLines(context, *ways, TOOLMODE_WIRE_TRANSLUCENT, kConnections);
        DrawTriangles(context, *ways, TOOLMODE_TRANSLUCENT, kConnections);
        context.SetDepthBias(0);
        if (isSelectionPass) continue;
        DrawLines(context, *sides, TOOLMODE_WIRE_TRANSLUCENT_ON_TOP, kOnTop.a, &kOnTop);
        DrawLines(context, *ways, TOOLMODE_WIRE_TRANSLUCENT_ON_TOP, kOnTop.a);
        DrawTriangles(context, *ways, TOOLMODE_TRANSLUCENT_ON_TOP, kOnTop.a);
    }
}

} // namespace

void CMapNavMesh::Render(CToolRenderContext& context) {
    DrawPreview(context, *this, GetPreview());
    if (!m_bActive) return; // one clicks through it
    const NavPreviewLayer_t& areas = GetPreview().areas;
    // The same transform as in DrawPreview, so that one clicks the areas where one sees them.
    const ToolTransformScope place(context, GetTransformMatrix());
    const ToolModeScope pick(context, TOOLMODE_PICK_ONLY);
    for (int i = 0; i + 2 < areas.triangles.Count(); i += 3)
        context.DrawTriangle(areas.vertices[areas.triangles[i]].position,
                             areas.vertices[areas.triangles[i + 1]].position,
                             areas.vertices[areas.triangles[i + 2]].position,
                             {255, 255, 255, 255});
}

// The areas and their borders; what neighbours share would only hide them.
void CMapNavData::Render(CToolRenderContext& context) {
    // Nothing is drawn for selection; hits on a stage come from HitTestOwnContent.
    if (context.IsSelectionPass()) return;
    const UnclickableScope unclickable(context, *this);
    const NavPreview_t& preview = GetPreview();
    const Color edges = GetEditorOptions().m_Colors.NavMeshWireframe;
    // Without an alpha given, the areas keep that of the preview, while the lines below are
    // opaque. No transform of the node is set, as the bounds don't use one either.
    DrawTriangles(context, preview.areas, TOOLMODE_TRANSLUCENT);
    context.SetDepthBias(2);
    DrawLines(context, preview.outerEdges, TOOLMODE_WIRE, 255, &edges);
    DrawLines(context, preview.outerConnections, TOOLMODE_WIRE, 255);
    context.SetDepthBias(0);
}
