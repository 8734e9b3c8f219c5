/*
 * Drives one particle collection for its manager, from the first frame to its destruction. Calls
 * from the document take the manager's lock; stops and restarts are queued, while control points
 * go to the collection at once. Simulate then works off the queue, moves the particles and marks
 * the effect for removal once they are finished. Links held elsewhere are shared atomics that
 * ReplaceWith redirects and the destructor sets to null.
 */
#include "particleslib/particleeffect.h"

#include "iface/globals.h"
#include "mathlib/splines.h"
#include "morv0/platform.h"
#include "particleslib/particlemgr.h"
#include "particleslib/particleproperty.h"

#include <chrono>

// The effect's own link is the first in m_Links, where GetLink expects it.
CNewParticleEffect::CNewParticleEffect(CParticleMgr& manager, uint64_t owner, IParticleCollection& particles)
    : m_Manager(manager), m_Particles(particles),
      m_hOwner(owner), m_Links{std::make_shared<std::atomic<CNewParticleEffect*>>(this)} {
    particles.SetOwnerEffect(this);
    particles.PrepareFirstFrame();
}

// The property is told first, while the collection still exists, because it passes the effect on
// to its owner.
CNewParticleEffect::~CNewParticleEffect() {
    if (m_pProperty) m_pProperty->RemoveParticleEffect(this);
    if (g_pParticleSystemMgr) g_pParticleSystemMgr->DestroyCollection(&m_Particles);
    for (const auto& link : m_Links) *link = nullptr;
}

// Particles that are still visible live on; Simulate sets the mark later, when they are finished.
void CNewParticleEffect::Release() {
    m_pProperty = nullptr;
    if (m_Particles.IsFinished()) m_bRemove = true;
}

// --- What the document does -----------------------------------------------------------------------------

void CNewParticleEffect::StopEmission(bool isInfiniteOnly, bool removesAll, bool wakesOnStop, bool playsEndCap) {
    const auto lock = m_Manager.Lock();
    // The flags are copied, but the collection is captured by reference; it lasts as long as the
    // effect that holds the queue.
    m_DeferredCalls.emplace_back([=, &particles = m_Particles] {
        particles.StopEmission(isInfiniteOnly, removesAll, wakesOnStop, playsEndCap);
    });
}

void CNewParticleEffect::Restart() {
    const auto lock = m_Manager.Lock();
    m_DeferredCalls.emplace_back([&particles = m_Particles] { particles.Restart(); });
}

void CNewParticleEffect::SetControlPoint(int point, const matrix3x4_t& transform) {
    // One lock spans both calls, so that no step sees new axes with the old position.
    const auto lock = m_Manager.Lock();
    m_Particles.SetControlPointOrientation(point, transform.Column(0), transform.Column(1), transform.Column(2));
    m_Particles.SetControlPoint(point, transform.Position());
}

void CNewParticleEffect::SetControlPointEntity(int point, uint64_t entity) {
    const auto lock = m_Manager.Lock();
    m_Particles.SetControlPointEntity(point, entity);
}

void CNewParticleEffect::SetSnapshot(const ParticlePoints_t& points, const CResourceHandle& file) {
    const auto lock = m_Manager.Lock();
    m_Particles.SetSnapshot(points);
    m_Particles.BindControlPointResource(0, file);
}

CNewParticleEffect* CNewParticleEffect::ReplaceWith(const CResourceHandle& definition) {
    // StopEmission and CreateEffect lock again on this thread, so the mutex has to be recursive.
    const auto lock = m_Manager.Lock();
    StopEmission(false, true, true, false);
    CNewParticleEffect* effect = m_Manager.CreateEffect(m_hOwner, definition);
    if (!effect) return nullptr;
    for (int point = 0; point < IParticleCollection::CONTROL_POINT_COUNT; ++point) {
        if (!m_Particles.UsesControlPoint(point)) continue;
        Vector forward, right, up;
        m_Particles.GetControlPointOrientation(point, &forward, &right, &up);
        effect->m_Particles.SetControlPoint(point, m_Particles.GetControlPointPosition(point));
        effect->m_Particles.SetControlPointOrientation(point, forward, right, up);
    }
    effect->m_vSortOrigin = m_vSortOrigin;
    // This also clears m_pProperty through Release, so the later destructor leaves the successor's
    // entry alone.
    if (m_pProperty) m_pProperty->ReplaceParticleEffect(this, effect);
    // The old links move into the successor's list behind its own. If A is replaced by B and B by
    // C, a link taken from A leads to C.
    for (const auto& link : m_Links) *link = effect;
    effect->m_Links.insert(effect->m_Links.end(), m_Links.begin(), m_Links.end());
    m_Links.clear();
    // A fresh link keeps GetLink valid until this effect is deleted.
    m_Links.push_back(std::make_shared<std::atomic<CNewParticleEffect*>>(this));
    m_bRemove = true;
    return effect;
}

void CNewParticleEffect::StartFreezeTransition(bool isFreezing, float seconds) {
    const auto lock = m_Manager.Lock();
    m_flFreezeStart = Plat_FloatTime();
    m_flFreezeSeconds = seconds;
    m_bIsFreezing = isFreezing;
    m_bFreezeTransition = true;
}

// --- Steps ----------------------------------------------------------------------------------------------

void CNewParticleEffect::UpdateFreezeTransition() {
    if (!m_bFreezeTransition) return;
    const double passed = Plat_FloatTime() - m_flFreezeStart;
    // A duration of 0 ends here on the next step, before the division below. The frozen state
    // changes only at the end, in both directions.
    if (passed >= m_flFreezeSeconds) {
        m_Particles.SetFreezeBlend(1);
        m_Particles.SetFrozen(m_bIsFreezing);
        m_bFreezeTransition = false;
        return;
    }
    const float part = float(passed / m_flFreezeSeconds);
    // After 0.5 of 2 seconds, part is 0.25: freezing takes Bias(0.75, 0.2), thawing Bias(0.25,
    // 0.5).
    m_Particles.SetFreezeBlend(m_bIsFreezing ? Bias(1 - part, 0.2f) : Bias(part, 0.5f));
}

void CNewParticleEffect::RunDeferredCalls() {
    // The queue is emptied before the calls run, so one that queues another doesn't disturb the
    // loop.
    for (const auto& call : std::exchange(m_DeferredCalls, {})) call();
}

bool CNewParticleEffect::UpdateBounds() {
    m_Particles.RecomputeBounds();
    if (m_Particles.GetBounds().IsValid()) return true;
    // Without valid bounds the effect gets a box of one point, where it was placed last; false
    // makes Simulate try again in its next unculled step.
    AABB_t bounds;
    bounds.AddPoint(m_vSortOrigin);
    m_Particles.SetBounds(bounds);
    return false;
}

void CNewParticleEffect::Simulate(float seconds, bool isCulled) {
    const auto start = std::chrono::steady_clock::now();
    seconds *= m_Particles.GetTimeScale();
    UpdateFreezeTransition();
    // A culled step leaves queued calls, resets and bounds waiting, and the first frame is still
    // to come.
    if (isCulled) {
        m_Particles.SimulateCulled(seconds);
    } else {
        RunDeferredCalls();
        if (m_Particles.NeedsReset()) {
            m_Particles.SetNeedsReset(false);
            m_Particles.SetResetState(0);
        }
        if (m_bNeedsBounds) m_bNeedsBounds = !UpdateBounds();
        // The first frame moves even when simulation is switched off.
        if (m_bIsFirstFrame || m_bSimulate) m_Particles.Simulate(seconds);
        m_bIsFirstFrame = false;
    }
    if (m_Particles.IsFinished()) m_bRemove = true;
    // With an average of 1600 and a latest step of 3200 this gives (1600 * 15 + 3200) / 16 = 1700;
    // the first measurement is taken as it is.
    m_nCost = AverageSimulationCost(m_nCost, uint64_t((std::chrono::steady_clock::now() - start).count()));
}
