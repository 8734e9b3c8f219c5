/*
 * Draws the bounds, and on request the triangles, of the environments that rays through the map
 * are tested against. Update follows the console variable and decides when the picture is out of
 * date; Render then brings the world's ray tracing data up to date and walks its tree of instances
 * with ForEachPlaced.
 */
#include "mapdoc/rendering/raytracingdrawing.h"

#include "mapdoc/mapconvars.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mapworld.h"
#include "mapdoc/worldraytrace.h"
#include "toolrender/rendercontext.h"

void CDebugDrawRayTracingEnvironment::Update() {
    const int shown = tolmer_raytrace_debug_draw.Get();
    const bool isOther = std::exchange(m_nShown, shown) != shown;
    m_Renderable.SetVisible(shown != 0);
    // The mark is taken only while something is shown, so a change made while hidden isn't lost.
    // It's tested before isOther so that it is cleared even if the mode has changed too.
    if (shown && (std::exchange(m_bChanged, false) || isOther)) m_Renderable.Invalidate();
}

// The environments that hold triangles, each where it is placed.
template <class Draw>
static void ForEachPlaced(CToolRenderContext& context, const RayTracingEnvironment& environment, const Draw& draw) {
    // An environment with instances isn't drawn itself, only what its instances lead to. The
    // transform scope stays open during the recursion, so that nested placements add up.
    if (environment.Instances().empty()) return draw(environment);
    for (const auto& instance : environment.Instances()) {
        if (!instance->m_pEnvironment) continue;
        const ToolTransformScope place(context, instance->m_Transform);
        ForEachPlaced(context, *instance->m_pEnvironment, draw);
    }
}

void CDebugDrawRayTracingEnvironment::Render(CToolRenderContext& context) {
    CMapWorld* world = m_Document.GetWorld();
    if (!world || context.Is2DView()) return;
    const RayTracingEnvironment& everything = world->GetRayTracing().Update();
    // The boxes are drawn twice: with alpha 64 in the mode that is on top, then with 255 in the
    // normal one.
    for (const auto& [mode, alpha] : {std::pair(TOOLMODE_TRANSLUCENT_ON_TOP, 64), {TOOLMODE_TRANSLUCENT, 255}}) {
        const ToolModeScope lines(context, mode);
        context.SetColor({0, 255, 0, uint8_t(alpha)});
        ForEachPlaced(context, everything, [&](const RayTracingEnvironment& part) {
            // Bounds with the minimum above the maximum are those of an empty environment, which
            // has no box.
            if (part.m_vecMinBound.x <= part.m_vecMaxBound.x)
                context.DrawWireBox(part.m_vecMinBound, part.m_vecMaxBound);
        });
    }
    // Any other value but 0, such as 3, shows the boxes alone.
    if (m_nShown != 2) return;
    ForEachPlaced(context, everything, [&](const RayTracingEnvironment& part) {
        const auto forEachTriangle = [&](int mode, const auto& draw) {
            const ToolModeScope scope(context, mode);
            Vector a, b, c;
            for (const RayTracingTriangle_t& triangle : part.m_Triangles)
                if (triangle.GetVertices(a, b, c)) draw(a, b, c);
        };
        forEachTriangle(TOOLMODE_TRANSLUCENT, [&](const Vector& a, const Vector& b, const Vector& c) {
            context.DrawTriangle(a, b, c, {32, 128, 32, 192});
        });
        forEachTriangle(TOOLMODE_WIRE_TRANSLUCENT_THICK, [&](const Vector& a, const Vector& b, const Vector& c) {
            const Color& color = context.GetColor();
            context.DrawLine(a, b, color, color);
            context.DrawLine(b, c, color, color);
            context.DrawLine(c, a, color, color);
        });
    });
}
