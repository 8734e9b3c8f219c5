/*
 * Covers the picture with one coloured rectangle for each overlay layer that the options ask for.
 * Update builds the list of layers and colours, and Render draws it in that order.
 */
#include "mapdoc/rendering/selectionoverlay.h"

#include "mapdoc/editoroptions.h"
#include "toolrender/rendercontext.h"

void COverlayRenderable::Update() {
    const View3DOptions_t& options = GetEditorOptions().m_View3D;
    // Clamped before the cast, as 300 would otherwise wrap to 44 instead of giving 255.
    const auto alpha = uint8_t(std::clamp(options.m_nSelectionOverlayAlpha, 0, 255));
    Color selection = GetEditorOptions().m_Colors.SelectionOverlay;
    selection.a = alpha;
    std::vector<Overlay_t> overlays;
    if (options.m_bDrawSelectionOverlay)
        overlays = {{TOOLOVERLAY_SELECTED_OUTSIDE, {255, 64, 45, alpha}}, {TOOLOVERLAY_SELECTED, selection}};
    overlays.push_back({TOOLOVERLAY_OUTLINE, selection});
    if (options.m_bDrawInstanceOverlay) overlays.push_back({TOOLOVERLAY_NOT_EDITED, {255, 255, 255, alpha}});
    // The list is passed as a copy, so the new one is still there to compare with the old; equal
    // options cause no redraw.
    if (std::exchange(m_Overlays, overlays) != overlays) m_Renderable.Invalidate();
}

void COverlayRenderable::Render(CToolRenderContext& context) {
    const ToolView_t* view = context.GetView();
    if (!view) return;
    const ToolModeScope mode(context, TOOLMODE_SELECTION);
    for (const auto& [layer, color] : m_Overlays) {
        context.SetLayerToken(layer);
        context.DrawFilledRect({}, {float(view->width), float(view->height)}, color);
    }
    // The token would otherwise stay set on the context for what is drawn after this.
    context.ClearLayerToken();
}
