// Visibility clusters in viewports, and what the selected ones see.

#include "mapdoc/editoroptions.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/visdata/visdata.h"

// Draws the boxes twice: translucent faces first, then edges. A selected cluster takes the
// selection color at half opacity for both, whatever the other clusters see.
void CMapVisCluster::Render(CToolRenderContext& context) {
    const auto* data = ElementCast<CMapVisData>(GetParent());
    const bool isAnySelected = data && !data->GetSelectedClusters().empty();
    Color fill = GetRenderColor(), outline = fill;
    int outlineMode = TOOLMODE_WIRE_THICK;
    if (IsSelected()) {
        fill = GetEditorOptions().m_Colors.Selection;
        fill.a = 128;
        outline = fill;
    } else if (isAnySelected) {
        const bool isSeen = IsVisibleFromSelectedCluster();
        // While something is selected, clusters that it doesn't see turn grey; those that it sees
        // keep their own fill and get cyan edges.
        if (!isSeen) fill = {96, 96, 96, uint8_t(tolmer_vis_opacity.Get())};
        outline = isSeen ? Color(16, 224, 224, 128) : Color(64, 64, 64, 128);
        outlineMode = TOOLMODE_WIRE_TRANSLUCENT;
    }
    {
        const ToolModeScope faces(context, TOOLMODE_TRANSLUCENT);
        context.SetColor(fill);
        for (const AABB_t& box : m_Boxes) context.DrawSolidBox(box.m_vMinBounds, box.m_vMaxBounds);
    }
    const ToolModeScope edges(context, outlineMode);
    // Edges lie in the planes of the faces, so without a bias the two would flicker. It is set
    // back by hand below, for what is drawn next with this context.
    context.SetDepthBias(2);
    context.SetColor(outline);
    for (const AABB_t& box : m_Boxes) context.DrawWireBox(box.m_vMinBounds, box.m_vMaxBounds);
    context.SetDepthBias(0);
}

void CMapVisData::Render(CToolRenderContext& context) {
    const ToolModeScope lines(context, TOOLMODE_WIRE_ON_TOP);
    for (const Segment_t& segment : GetShownSegments())
        context.DrawLine(segment.start, segment.end, {32, 255, 32, 255});
}
