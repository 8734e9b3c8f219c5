// The place that a tile covers, with a border around it and arrows along its axes.

#include "mapdoc/editoroptions.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/tiles/tile.h"

// Draws the children first, then the ground in the tile's own space: a translucent border, its
// outlines, a cross in the middle and two arrows at a corner.
void CMapTile::Render(CToolRenderContext& context) {
    CMapGroup::Render(context);
    const GeneralOptions_t& options = GetEditorOptions().m_General;
    const bool isMarked = IsSelected() || m_bHighlighted;
    // A selected or highlighted tile is drawn even with helpers turned off; others need them on,
    // and not only game objects shown.
    if (!IsShownAsTile() || !(isMarked || (options.m_bShowHelpers && !options.m_bShowGameObjectsOnly))) return;
    const float border = tolmer_tile_border_size.GetOrDefault();
    // The border lies outside the base. A width of 256 and a border of 16 give 128 and 144.
    const Vector2D inner = m_vBaseSize.Get() * 0.5f, outer = inner + Vector2D(border, border);
    const EditorColorSet_t& colors = GetEditorOptions().m_Colors;
    Color line{120, 200, 255, 255}, fill{110, 150, 248, 128};
    if (isMarked) {
        // Highlighting wins over selection when both apply.
        line = fill = m_bHighlighted ? colors.SelectionOverlay : colors.Selection;
        line.a = 255;
        fill.a = 128;
    }

    const ToolTransformScope place(context, GetTransformMatrix());
    {
        // The block ends this mode before the lines are drawn.
        const ToolModeScope translucent(context, TOOLMODE_TRANSLUCENT);
        // The first two strips take in the corners and the other two fit between them; overlapping
        // strips would show twice through each other.
        context.DrawFilledRect({-outer.x, -outer.y}, {outer.x, -inner.y}, fill);
        context.DrawFilledRect({-outer.x, inner.y}, {outer.x, outer.y}, fill);
        context.DrawFilledRect({-outer.x, -inner.y}, {-inner.x, inner.y}, fill);
        context.DrawFilledRect({inner.x, -inner.y}, {outer.x, inner.y}, fill);
    }
    const ToolModeScope edges(context, TOOLMODE_WIRE_THICK);
    for (const Vector2D& size : {inner, outer}) {
        const Vector corners[] = {
            {-size.x, -size.y, 0}, {size.x, -size.y, 0}, {size.x, size.y, 0}, {-size.x, size.y, 0}};
        context.DrawWireQuad(corners, line);
    }
    context.DrawLine({border / -2, 0, 0}, {border / 2, 0, 0}, line);
    context.DrawLine({0, border / -2, 0}, {0, border / 2, 0}, line);

    // The middle of the border's corner, at -136 on both axes in the example above.
    const Vector corner(-inner.x - border / 2, -inner.y - border / 2, 0);
    const auto drawArrow = [&](const Vector& along, const Vector& across, const Color& color) {
        // With a border of 16 the arrow is 24 long, and its barbs go back 8 and sideways 4.
        const Vector tip = corner + along * (border * 1.5f);
        context.DrawLine(corner, tip, color);
        for (const float side : {-0.25f, 0.25f})
            context.DrawLine(tip, tip + (across * side - along * 0.5f) * border, color);
    };
    drawArrow({1, 0, 0}, {0, 1, 0}, {255, 100, 100, 255});
    drawArrow({0, 1, 0}, {1, 0, 0}, {100, 255, 100, 255});
}
