/*
 * Draws the latest changes of bounds: the listener keeps a copy of them and asks for a redraw, and
 * Render draws the boxes before and after with lines between their corners.
 */
#include "mapdoc/rendering/boundsdrawing.h"

#include "toolrender/rendercontext.h"

CBoundingBoxChangeRenderable::CBoundingBoxChangeRenderable(CMapDoc& document, CToolRenderWorld& world)
    : m_Document(document) {
    m_Renderable.Register(this, &world);
    document.AddBoundsListener(this);
}

CBoundingBoxChangeRenderable::~CBoundingBoxChangeRenderable() { m_Document.RemoveBoundsListener(this); }

void CBoundingBoxChangeRenderable::OnBoundsChanged(std::span<const MapBoundsChange_t> changes) {
    // Copied because a span doesn't own its elements. Earlier changes are replaced, not added to.
    m_Changes.assign(changes.begin(), changes.end());
    m_Renderable.Invalidate();
}

void CBoundingBoxChangeRenderable::Render(CToolRenderContext& context) {
    const ToolModeScope lines(context, TOOLMODE_WIRE_ON_TOP);
    context.SetDepthBias(3);
    context.SetColor({255, 64, 32, 225});
    for (const auto& [before, after] : m_Changes) {
        for (const AABB_t& box : {before, after})
            if (box.IsValid()) context.DrawWireBox(box.m_vMinBounds, box.m_vMaxBounds);
        // Something added or removed has a box on one side only, so there are no corners to join.
        if (!before.IsValid() || !after.IsValid()) continue;
        context.DrawLine(before.m_vMinBounds, after.m_vMinBounds);
        context.DrawLine(before.m_vMaxBounds, after.m_vMaxBounds);
    }
    context.SetDepthBias(0);
}
