/*
 * Plays particle effects for the helpers of map nodes and lets their particles collide with the
 * map. CreateEffect() wraps a definition in a MapParticleEffect, which registers with the shared
 * particle manager under its own address. Through that address GetControlPointTransform() finds
 * the effect again and asks its helper where a control point is. Rays are traced against the map's
 * ray tracing data, which OnPreSimulate() fetches once a ray has been asked for.
 */
#include "mapdoc/particles/mapparticles.h"

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/missingresources.h"
#include "mapdoc/rayflags.h"
#include "mapdoc/worldraytrace.h"
#include "particleslib/particleproperty.h"

namespace {

// Must stay where it was created, since its address serves as the owner of its control points. It
// keeps only a reference to the helper, which therefore has to outlive it.
class MapParticleEffect final : public IMapParticleEffect, private IParticlePropertyOuter {
public:
    MapParticleEffect(CParticleMgr& manager, CResourceHandle definition, CParticleHelper& helper,
                      const CMapInstancePath& path)
        : m_Definition(std::move(definition)), m_Helper(helper), m_Path(path), m_Property(manager, this) {}

    // False if the manager can't create the effect; the link is then left as it was. Control
    // points and snapshot are given right after creation, before the effect is simulated.
    bool Play() {
        CNewParticleEffect* effect = m_Property.Create(m_Definition, {});
        if (!effect) return false;
        m_pLink = effect->GetLink();
        AttachControlPoints(effect);
        GiveSnapshot(*effect);
        return true;
    }

    void Restart() override {
        // The link must have been set by an earlier Play(). CreateEffect() sees to that: it hands
        // out only effects whose first Play() succeeded.
        CNewParticleEffect* effect = m_pLink->load();
        if (!effect || effect->IsRemoved()) return void(Play()); // it had come to its end
        AttachControlPoints(effect);
        GiveSnapshot(*effect);
        effect->Restart();
    }

    std::optional<matrix3x4_t> GetControlPoint(int point) { return m_Helper.GetControlPoint(m_Path, point); }

private:
    // Taken from this class and not from one of its two bases, whose addresses may differ.
    // GetControlPointTransform() casts it back to the same type.
    uint64_t GetOwner() override { return reinterpret_cast<uintptr_t>(this); }

    // Goes through all points, not only those in use: at a restart, a point that the helper no
    // longer gives must be cleared.
    void AttachControlPoints(CNewParticleEffect* effect) {
        for (int point = 0; point < CParticleHelper::CONTROL_POINT_COUNT; ++point)
            if (GetControlPoint(point))
                m_Property.SetControlPoint(effect, point, GetOwner(), {});
            else
                m_Property.ClearControlPoint(effect, point);
    }

    // A mesh or a path of the map comes before a file.
    void GiveSnapshot(CNewParticleEffect& effect) {
        const ParticleSnapshot_t points = m_Helper.GetSnapshotPoints();
        // The file is asked for only when there are no points. An empty name gives a null
        // resource, so the effect gets no snapshot file.
        const char* name = points.positions.empty() ? m_Helper.GetSnapshotFile() : "";
        effect.SetSnapshot({points.positions, points.normals, points.colors, points.radii},
                           *name ? g_pResourceSystem->FindOrLoadResource(name, "SnapshotFile") : nullptr);
    }

    const CResourceHandle m_Definition;
    CParticleHelper& m_Helper;
    const CMapInstancePath m_Path;
    CParticleProperty m_Property;
    ParticleEffectLink m_pLink;
};

} // namespace

// Called for a node once a definition it lacked has been written. It tells all particle helpers of
// the node, as it isn't told which of them was waiting.
static void PlayWrittenEffects(CMapNode& node) {
    for (const auto& helper : node.GetHelpers())
        if (auto* particles = dynamic_cast<CParticleHelper*>(helper.get())) particles->OnDefinitionWritten();
}

CMapParticles::CMapParticles(ISceneWorld* world) : m_pWorld(world) { m_Manager.Init(this); }

// Shuts the manager down while the other members still exist, since it holds a pointer to this
// object.
CMapParticles::~CMapParticles() { m_Manager.Shutdown(); }

void CMapParticles::Update(float seconds) {
    // Marked effects go first, so that no time is spent on preparing and simulating them.
    m_Manager.RemoveMarkedEffects();
    m_Manager.PrepareUpdate();
    m_Manager.Update(seconds);
}

// The first time takes as long as preparing the whole map, so somebody must have asked.
void CMapParticles::OnPreSimulate() {
    ++m_nFrame;
    auto* world = m_Rays.m_bIsNeeded ? g_pDataModel->GetElement<CMapWorld>(m_hMap) : nullptr;
    if (world) m_Rays.m_pMap = &world->GetRayTracing().Update();
}

// The first call only leaves a request and reports no hit; rays find the map after the next
// OnPreSimulate(). Position and normal are written only on a hit, and either may be null.
bool CMapParticles::RayQuery::TraceLine(const Vector& from, const Vector& to, Vector* position, Vector* normal) {
    m_bIsNeeded = true;
    // Equal ends would make the length below zero, by which the distance is divided.
    if (!m_pMap || from == to) return false;
    RayHit hit;
    RayTracingBatch batch{.cull = RayCull::Back, .excludeFlags = MAPRAY_HIDDEN};
    m_pMap->AddRayToBatch(batch, from, to, &hit);
    m_pMap->FlushRayBatch(batch);
    // The hit as a share of the way: on a line of length 100, a hit at 25 gives 0.25. One at 150
    // gives 1.5, which lies beyond the end and doesn't count.
    const float fraction = hit.distance / (to - from).Length();
    if (!hit.IsHit() || fraction > 1) return false;
    if (position) *position = from + (to - from) * fraction;
    if (normal) *normal = hit.normal;
    return true;
}

std::unique_ptr<IMapParticleEffect> CMapParticles::CreateEffect(const char* definition, CParticleHelper& helper,
                                                                const CMapInstancePath& path) {
    if (!g_pResourceSystem) return nullptr;
    const CMapDoc* document = helper.GetOwnerNode() ? helper.GetOwnerNode()->GetMapDoc() : nullptr;
    // There is one map for all rays: that of the effect created last.
    if (document) m_hMap = document->GetWorld()->GetHandle();
    CResourceHandle resource = g_pResourceSystem->FindOrLoadResource(definition, "CMapParticles");
    if (!resource) resource = g_pResourceSystem->GetResourceBinding(definition); // the log then names it
    auto effect = std::make_unique<MapParticleEffect>(m_Manager, std::move(resource), helper, path);
    if (effect->Play()) return effect;
    // The helper gets null now, but its node is remembered with the definition, so that
    // PlayWrittenEffects() can tell it when the file is there.
    if (const CMapNode* owner = helper.GetOwnerNode()) ShowWhenWritten(definition, *owner, &PlayWrittenEffects);
    return nullptr;
}

std::optional<matrix3x4_t> CMapParticles::GetControlPointTransform(const CResourceHandle&,
                                                                   const ParticleControlPoint_t& point) {
    // The entity has to be an address that GetOwner() gave out, of an effect that still exists.
    return reinterpret_cast<MapParticleEffect*>(point.entity)->GetControlPoint(point.point);
}
