/*
 * Draws a map once, when it is opened, and afterwards only moves its particles and tells which
 * node lies under a pixel. Open prepares the libraries and console variables, loads the document
 * and draws its nodes into m_Drawn, each in an object scope that carries the node's handle, while
 * it adds up the bounds. GetNodeAt sends a ray through m_Drawn and gets from the nearest hit back
 * to the node by way of FindNode. Nothing is drawn again later, so changes to the document after
 * Open don't show.
 */
#include "viewer/mapscene.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/maptriangles.h"
#include "mapdoc/mapworld.h"
#include "mapdoc/overlays/overlaysurfaces.h"
#include "morv0_perproject/convar.h"
#include "toolrender/rendercontext.h"

#define ONLY_LINKED_CLASSES
// Has to be defined before make_types.h is included, as that makes the list under this name which
// Open hands to InitMapDocLib.
#define MAP_DOC_TYPES s_MapTypes
#include "mapdoc/make_types.h"

extern const std::span<const ConVarRow> g_ParticleConVars;

namespace {

// Particles move only on hosts that have materials.
struct NoMaterials final : IMaterialSystem2 {
    const IMaterial2* GetMaterial(const ResourceBinding_t*) override { return nullptr; }
} s_NoMaterials;

// The pointer loses its type here, and GetNodeAt casts the owner of a hit back to CMapNode. So it
// has to be converted from just that type and no base or derived one.
void* FindNode(uint64_t handle) {
    DmElementHandle_t element;
    element.value = decltype(element.value)(handle);
    return g_pDataModel->GetElement<CMapNode>(element);
}

// A different one for neighbours in a list.
Color GetNodeColor(int index) {
    Vector rgb;
    // The hue moves on by 137 degrees each time: 0, 137, 274, then 411, which is 51. As 137 and
    // 360 have no common divisor, a hue comes back only after 360 nodes.
    HSVtoRGB({float(index * 137 % 360), 0.35f, 0.85f}, rgb);
    return {uint8_t(rgb.x * 255), uint8_t(rgb.y * 255), uint8_t(rgb.z * 255), 255};
}

} // namespace

MapScene::~MapScene() {
    m_Drawn.Clear();
    UnregisterConVars(g_pCVar, g_ParticleConVars);
}

// There are no effects before Open, so this may be called only after it.
void MapScene::MoveParticles(float seconds) { m_Effects->Update(seconds); }

bool MapScene::Open(const char* map) {
    InitMapDocLib(s_MapTypes);
    GetEditorOptions().Init();
    if (!g_pMaterialSystem2) g_pMaterialSystem2 = &s_NoMaterials;
    RegisterConVars(*g_pCVar, g_ParticleConVars, 0);
    m_pWorld = g_pSceneSystem->CreateSceneWorld("Map", SCENEWORLD_TOOLS);
    m_Effects.emplace(m_pWorld);
    if (!m_Document.LoadMapFile(map)) return false;
    m_Document.GetWorld()->UpdateBounds();

    CToolRenderContext context({.world = m_pWorld, .binding = &m_Drawn});
    int index = 0;
    m_Document.GetWorld()->ForEachChildNode([&](CMapNode& node) {
        const Color color = GetNodeColor(index++);
        ToolObjectScope object(context, {.handle = uint64_t(node.GetHandle().value), .find = FindNode});
        MapTriangles_t triangles;
        MapTriangleQuery_t everything;
        everything.ignoreBox = true;
        GatherTriangles(node, everything, GatheredNodes::All, triangles);
        // Three positions make a triangle, and the condition leaves out an incomplete one at the
        // end.
        for (int i = 0; i + 2 < triangles.positions.Count(); i += 3) {
            const Vector &a = triangles.positions[i], &b = triangles.positions[i + 1], &c = triangles.positions[i + 2];
            // The light follows from the triangle's own normal, so each is evenly shaded. It goes
            // into the colour itself, and the alpha stays at 255.
            const float light = CToolRenderContext::GetShadingFactor(VectorNormalized(CrossProduct(b - a, c - a)));
            const auto shade = [&](uint8_t value) { return uint8_t(float(value) * light); };
            context.DrawTriangle(a, b, c, {shade(color.r), shade(color.g), shade(color.b), 255});
        }
        AABB_t box = node.GetFullBounds();
        const Vector margin(8, 8, 8);
        if (triangles.positions.IsEmpty()) {
            // A node without triangles still needs something to click. Without a box it gets one
            // at its origin, and a box that is only a point grows by 8 to each side: an origin of
            // (10, 0, 0) gives (2, -8, -8) to (18, 8, 8).
            if (!box.IsValid()) box.AddPoint(node.GetOrigin());
            if (box.m_vMinBounds == box.m_vMaxBounds) box.AddBox(box.m_vMinBounds - margin, box.m_vMaxBounds + margin);
            ToolModeScope mode(context, TOOLMODE_SHADED);
            context.DrawSolidBoxShaded(box.m_vMinBounds, box.m_vMaxBounds, color);
        }
        // Comes last, so that the boxes made up above count for the bounds as well.
        if (box.IsValid()) m_Bounds.AddBox(box);
    });
    if (!m_Bounds.IsValid()) m_Bounds.Init({-64, -64, -64}, {64, 64, 64}); // an empty map
    return true;
}

std::string MapScene::GetNodeAt(const ToolView_t& view, const Vector2D& pixel) const {
    Vector start, delta;
    view.GetRay(pixel, 262144, &start, &delta);
    CHitTestQuery query(Ray_t{.start = {start}, .delta = {delta}, .startOffset = {}, .extents = {}});
    m_Drawn.HitTest(query);
    const auto& hits = query.GetResults();
    const auto nearest = std::ranges::min_element(hits, {}, &HitTestResult_t::fraction);
    if (nearest == hits.end()) return "";
    return static_cast<CMapNode*>(nearest->owner)->GetDisplayName().c_str();
}
