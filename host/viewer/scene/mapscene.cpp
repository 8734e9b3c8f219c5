/*
 * Loads a map, or puts a model into an empty one, and then moves it on in time, offers its scene
 * worlds for a camera and finds the node under a pixel. The renderer and the view exist only once
 * Open has succeeded, so the other methods that draw or click need that first. After a change the
 * order is Update, which brings the document up to date, then GetWorlds, which does so for the
 * renderables, and then FindNodeAt, which hits what those have become.
 */
#include "viewer/scene/mapscene.h"

#include "iface/globals.h"
#include "mapdoc/alltypes/alltypes.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/mapworld.h"
#include "modeldoc/modeldoc.h"
#include "morv0_perproject/convar.h"
#include "morv0_perproject/schemainstall.h"
#include "movieobjects/movieobjects.h"

extern const std::span<const ConVarRow> g_ParticleConVars;
extern const ClassList g_ModelLoadClasses, g_SmartPropClasses;

// What maps can be made of has to be known before there is one.
MapScene::Libraries::Libraries() {
    g_pDataModel->AddElementClasses(g_MovieObjectClasses);
    const SchemaLibrary libraries[] = {{"modelloadlib", &g_ModelLoadClasses}, {"smartprops", &g_SmartPropClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, libraries);
    // A process may have one scene after another, and the model library may be there from an
    // earlier one.
    if (!IsModelDocLibInitialized()) InitModelDocLib();
    InitMapDocLib(GetAllMapTypes());
    GetEditorOptions().Init();
    RegisterConVars(*g_pCVar, g_ParticleConVars, 0);
}
MapScene::Libraries::~Libraries() { UnregisterConVars(g_pCVar, g_ParticleConVars); }

bool MapScene::Open(const char* name) {
    // Anything that isn't a model is loaded as a map, so callers have to check other endings
    // themselves.
    if (GetFileExtension(name) != "kmdl") {
        if (!m_Document.LoadMapFile(name)) return false;
    } else {
        if (!m_Document.NewMap("maps/model.kmap")) return false;
        const CUndoScope undo("Show Model");
        CMapNode* const place = m_Document.CreateNode<CMapEntity>(name);
        // The helper is attached by hand, with the model's name as its only argument, so the
        // entity needs no game class or keys to show it.
        place->AttachHelper(CreateMapHelper({"studio", {name}, KeyValues3()}, *place, MapHelperLevel::ForViewing));
        // A model that can't be loaded shows itself only here, by the model helper that is
        // missing.
        if (!place->FindHelper<CModelHelper>()) return false;
    }
    m_Drawn.emplace(m_Document);
    m_View.emplace(m_Drawn->GetRenderWorld(), "Viewer");
    // No time passes, but the document gets its first update before anyone asks for worlds or
    // bounds.
    Update(0);
    return true;
}

// What falls is simulated for as long as a frame may last at most.
void MapScene::Update(float seconds) {
    constexpr float kLongest = 1.0f / 30;
    // While props fall, 0.05 seconds become a step of 1/30 and the remaining 1/60 below. If
    // nothing falls, the whole time is one step. It is asked anew each time round, since a step
    // may end the simulation.
    for (; ArePropsFalling() && seconds > kLongest; seconds -= kLongest) m_Document.FrameUpdate(kLongest);
    m_Document.FrameUpdate(seconds);
}

void MapScene::LetPropsFall(bool fall) {
    // Made when something is to fall for the first time and kept from then on. Stopping before
    // that does nothing, and if none can be made, nothing starts.
    if (fall && !m_pSimulation) m_pSimulation = CMapPhysicsSimulation::Create(m_Document);
    if (m_pSimulation) fall ? m_pSimulation->Start() : m_pSimulation->Stop();
}

std::vector<ISceneWorld*> MapScene::GetWorlds(const ToolView_t& camera) {
    // The view has to know its camera before it is asked for its worlds.
    m_View->camera = camera;
    m_Drawn->UpdateRenderables();
    return m_View->GetSceneWorlds();
}

AABB_t MapScene::GetBounds() const {
    AABB_t bounds;
    // What is lost out there would be all one sees.
    for (const CMapNode* node : m_Document.GetWorld()->GetChildNodes()) {
        constexpr float kFarthest = 65536;
        const AABB_t& box = node->GetSeenBounds();
        // Measured from the map's origin to both corners: a node with one corner at (70000, 0, 0)
        // doesn't count, however small it is. It is still drawn.
        if (box.IsValid() && std::max(box.m_vMinBounds.Length(), box.m_vMaxBounds.Length()) < kFarthest)
            bounds.AddBox(box);
    }
    if (!bounds.IsValid()) bounds.Init({-64, -64, -64}, {64, 64, 64}); // an empty map
    return bounds;
}

CMapNode* MapScene::FindNodeAt(const ToolView_t& camera, const Vector2D& pixel, uint32_t flags) const {
    Vector start, delta;
    camera.GetRay(pixel, 262144, &start, &delta);
    CHitTestQuery query(Ray_t{.start = {start}, .delta = {delta}, .startOffset = {}, .extents = {}}, flags);
    m_Drawn->HitTest(query, &*m_View);
    const auto& hits = query.GetResults();
    // The fraction tells how far along the ray a hit lies, so the smallest is the nearest. Without
    // hits this is the end, and the result is null.
    const auto nearest = std::ranges::min_element(hits, {}, &HitTestResult_t::fraction);
    return nearest == hits.end() ? nullptr : static_cast<CMapNode*>(nearest->owner);
}
