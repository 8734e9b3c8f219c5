/*
 * Creates, owns and deletes a document's effects and prepares their steps. An effect enters the
 * list in CreateEffect and is usually only marked when it ends; RemoveMarkedEffects deletes it
 * later, outside the step. PrepareUpdate fetches views and control points from the host, and
 * Update passes settings to the particle system before it starts the step. The host pointer is the
 * switch for all this: while it is null, nothing is created or moved.
 */
#include "particleslib/particlemgr.h"

#include "iface/globals.h"
#include "morv0/logging.h"
#include "particleslib/convars.h"
#include "particleslib/particleproperty.h"

#include <map>
#include <ranges>

void CParticleMgr::Init(IParticlesLibHost* host) {
    Shutdown();
    const auto lock = Lock();
    m_pHost = host;
}

void CParticleMgr::Shutdown() {
    const auto lock = Lock();
    IParticlesLibHost* host = std::exchange(m_pHost, nullptr); // so that nobody creates another effect now
    // Each effect leaves the list before its destructor runs, since that calls out to its property
    // and the property's owner. Queued calls are dropped here and the listeners aren't told.
    while (!m_Effects.empty()) {
        const std::unique_ptr<CNewParticleEffect> newest = std::move(m_Effects.back());
        m_Effects.pop_back();
    }
    m_Views.clear();
    m_CheckedDefinitions.clear();
    // The host is released last, when no effect is left that could need it.
    if (host) host->Release();
}

void CParticleMgr::AddListener(IParticleMgrListener* listener) {
    // Listeners are neither owned nor checked for duplicates: one added twice is told twice, and
    // RemoveListener takes out both entries. The list must not change while its members are being
    // told.
    const auto lock = Lock();
    m_Listeners.push_back(listener);
}

void CParticleMgr::RemoveListener(IParticleMgrListener* listener) {
    const auto lock = Lock();
    std::erase(m_Listeners, listener);
}

// --- Effects --------------------------------------------------------------------------------------------

CNewParticleEffect* CParticleMgr::CreateEffect(uint64_t owner, const CResourceHandle& definition) {
    const auto lock = Lock();
    const IParticleSystemDefinition* system =
        m_pHost && g_pParticleSystemMgr ? g_pParticleSystemMgr->GetDefinition(definition) : nullptr;
    IParticleCollection* particles =
        system ? g_pParticleSystemMgr->CreateCollection(definition, owner, m_pHost->GetOwnerQuery(owner)) : nullptr;
    if (!particles) return nullptr;
    // No effect owns the collection yet, so it has to be destroyed by hand; from the next
    // statement on, the effect's destructor does that.
    if (!particles->IsValid()) return g_pParticleSystemMgr->DestroyCollection(particles), nullptr;

    CNewParticleEffect* effect =
        m_Effects.emplace_back(std::make_unique<CNewParticleEffect>(*this, owner, *particles)).get();
    // Listeners hear of the effect before its resource is bound and before it joins a world.
    for (IParticleMgrListener* listener : m_Listeners) listener->OnParticleEffectAdded(*effect);
    if (const CResourceHandle resource = system->GetBoundResource())
        particles->BindControlPointResource(system->GetBoundResourceControlPoint(), resource);
    if (ISceneWorld* world = m_pHost->GetOwnerWorld(owner))
        g_pParticleSystemMgr->AddCollectionToWorld(particles, world);
    return effect;
}

// The caller holds the lock and has already taken these effects out of m_Effects. Queued calls
// still run, then the listeners hear of the effect while it is alive, and it is deleted before the
// next one's turn.
void CParticleMgr::DestroyEffects(std::vector<std::unique_ptr<CNewParticleEffect>> effects) {
    for (std::unique_ptr<CNewParticleEffect>& effect : effects) {
        effect->RunDeferredCalls();
        for (IParticleMgrListener* listener : m_Listeners) listener->OnParticleEffectRemoved(*effect);
        effect.reset();
    }
}

void CParticleMgr::RemoveEffect(CNewParticleEffect* effect) {
    const auto lock = Lock();
    // The pointer is only compared, so null or one that isn't in the list does nothing.
    const auto found = std::ranges::find(m_Effects, effect, &std::unique_ptr<CNewParticleEffect>::get);
    if (found == m_Effects.end()) return;
    std::vector<std::unique_ptr<CNewParticleEffect>> removed;
    removed.push_back(std::move(*found));
    m_Effects.erase(found);
    DestroyEffects(std::move(removed));
}

void CParticleMgr::RemoveMarkedEffects() {
    // Marks stay set, so a later call removes these effects.
    if (!g_pMaterialSystem2) return;
    const auto lock = Lock();
    // They leave the list first: whoever hears of their end may create others.
    const auto marked = std::ranges::stable_partition(m_Effects, [](const auto& effect) { return !effect->m_bRemove; });
    // The partition was stable, so the effects that remain are still ordered from oldest to
    // newest, which GetEffects relies on. Moving out leaves null pointers behind, which the erase
    // below drops.
    std::vector<std::unique_ptr<CNewParticleEffect>> removed(std::move_iterator(marked.begin()),
                                                             std::move_iterator(marked.end()));
    m_Effects.erase(marked.begin(), marked.end());
    DestroyEffects(std::move(removed));
}

std::vector<CNewParticleEffect*> CParticleMgr::GetEffects() const {
    const auto lock = Lock();
    std::vector<CNewParticleEffect*> effects;
    for (const auto& effect : m_Effects | std::views::reverse) effects.push_back(effect.get());
    return effects;
}

// --- Frames ---------------------------------------------------------------------------------------------

void CParticleMgr::PrepareUpdate() {
    const auto lock = Lock();
    if (!m_pHost) return;
    m_Views = m_pHost->GetViews();
    // Effects without a property keep the control points that were set on them directly.
    for (const auto& effect : m_Effects)
        if (effect->m_pProperty && !effect->m_bRemove && !effect->m_Particles.IsFrozen())
            effect->m_pProperty->UpdateControlPoints(effect.get());
}

void CParticleMgr::Update(float seconds, float stepLimit, bool isPaused) {
    const auto lock = Lock();
    if (!g_pMaterialSystem2 || !g_pParticleSystemMgr || !m_pHost) return;
    // The variables are read anew for each step, so a change takes effect with the next one.
    g_pParticleSystemMgr->SetFallbackParameters(float(cl_particle_fallback_base.Get()),
                                                cl_particle_fallback_multiplier.Get(),
                                                cl_particle_sim_fallback_base_multiplier.Get(),
                                                cl_particle_sim_fallback_threshold_ms.Get());
    g_pParticleSystemMgr->SetLevelSettings(m_pHost->GetCpuLevel(), m_pHost->GetGpuLevel());
    // With a stepLimit of 1, a frame of 0.5 seconds moves the particles by 0.1, and one of 0.016
    // by 0.016. A negative step is skipped; one of 0 isn't.
    const float step = std::min(seconds, stepLimit * 0.1f);
    if (step >= 0) SimulateParticles(step, isPaused);
}

// Takes no lock, so the caller must hold it while the effects are counted.
void CParticleMgr::LogActiveSystems() const {
    struct Row {
        CUtlString name;
        int systems = 0, particles = 0;
    };
    std::map<const ResourceBinding_t*, Row> byDefinition;
    for (const auto& effect : m_Effects) {
        const CResourceHandle definition = effect->GetDefinition();
        // Effects with the same resource binding share a row, which starts at zero when first
        // asked for.
        Row& row = byDefinition[definition.Get()];
        row.name = definition.GetName();
        ++row.systems;
        row.particles += effect->m_Particles.GetParticleCount(false);
    }
    std::vector<Row> rows;
    for (auto& [definition, row] : byDefinition) rows.push_back(std::move(row));
    // Puts the systems with the most particles first.
    std::ranges::sort(rows, std::greater(), &Row::particles);
    Msg("Too many simultaneously active particle systems!\n");
    Msg("Name\t\t\t\t\tCount\t\tParticle Count\n");
    for (const Row& row : rows) Msg("%30s\t\t%5d\t\t%5d\n", row.name.c_str(), row.systems, row.particles);
}
