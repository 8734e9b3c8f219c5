#pragma once
// Tells renderers how selected things are covered, and those that an open instance leaves out: a rectangle over the
// whole picture in each of the overlay layers (toolrender/layers.h), of which only that shows which lies on them.

#include "mathlib/color.h"
#include "toolrender/renderworld.h"

class COverlayRenderable final : IToolRenderCallbacks {
public:
    explicit COverlayRenderable(CToolRenderWorld& world) { m_Renderable.Register(this, &world); }
    void Update(); // before each picture: follows the editor's options

private:
    struct Overlay_t {
        CUtlStringToken layer;
        Color color;
        bool operator==(const Overlay_t&) const = default;
    };
    void Render(CToolRenderContext& context) override;

    std::vector<Overlay_t> m_Overlays;
    CToolRenderable m_Renderable{TOOLWORLDS_SCREEN};
};
