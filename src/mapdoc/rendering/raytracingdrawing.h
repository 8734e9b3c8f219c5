#pragma once
// Shows what rays through the map can hit, while "tolmer_raytrace_debug_draw" isn't 0.

#include "toolrender/renderworld.h"

class CMapDoc;

class CDebugDrawRayTracingEnvironment final : IToolRenderCallbacks {
public:
    CDebugDrawRayTracingEnvironment(CMapDoc& document, CToolRenderWorld& world) : m_Document(document) {
        m_Renderable.Register(this, &world);
        m_Renderable.SetVisible(false);
    }
    void MarkChanged() { m_bChanged = true; } // something in the map is
    void Update();                            // before each picture

private:
    void Render(CToolRenderContext& context) override;

    CMapDoc& m_Document;
    CToolRenderable m_Renderable;
    int m_nShown = 0; // 1: boxes, 2: triangles too
    bool m_bChanged = true;
};
