#pragma once
// Shows where something in the map has changed, while "tolmer_draw_dirty_bounds" is on.

#include "mapdoc/mapdoc.h"
#include "toolrender/renderworld.h"

class CBoundingBoxChangeRenderable final : IToolRenderCallbacks, IBoundingBoxChangeListener {
public:
    CBoundingBoxChangeRenderable(CMapDoc& document, CToolRenderWorld& world);
    ~CBoundingBoxChangeRenderable();

private:
    void OnBoundsChanged(std::span<const MapBoundsChange_t> changes) override;
    void GetRegionsOfInterest(std::vector<AABB_t>&) override {}
    void OnRegionTouched(size_t) override {}
    void Render(CToolRenderContext& context) override;

    CMapDoc& m_Document;
    std::vector<MapBoundsChange_t> m_Changes; // the last ones
    CToolRenderable m_Renderable;
};
