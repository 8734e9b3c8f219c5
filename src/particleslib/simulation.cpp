/*
 * Moves the particle effects by one step of time. SimulateParticles lets ListEffectsToMove fill
 * m_Step with the effects that may move, and RetireNewEffects may then swap expensive new ones for
 * fallbacks, after which the list is made again. What is listed is simulated by several threads or
 * by one, between the host's OnPreSimulate and OnPostSimulate. Listing and retiring are over
 * before a worker starts. m_Step is filled with plain pointers, so its effects must stay alive
 * until the step ends.
 */
#include "iface/globals.h"
#include "morv0/platform.h"
#include "particleslib/convars.h"
#include "particleslib/particlemgr.h"

#include <numbers>
#include <ranges>

template <class T> static bool Contains(const std::vector<T>& list, const std::type_identity_t<T>& value) {
    return std::ranges::find(list, value) != list.end();
}

// Counts the collection itself and, by recursion, everything below it: a parent with one childless
// child gives 2.
static int CountCollections(const IParticleCollection& collection) {
    int count = 1;
    for (const auto* child = collection.GetFirstChild(); child; child = child->GetNextSibling())
        count += CountCollections(*child);
    return count;
}

void CParticleMgr::SimulateParticles(float seconds, bool isPaused) {
    if (r_freezeparticles.Get()) return;
    const double start = Plat_FloatTime();
    const float step = seconds * r_particle_timescale.Get();
    ListEffectsToMove(isPaused);
    // True means that definitions were examined, whether or not an effect was replaced. The first
    // list may then name effects that have been retired and lacks their replacements.
    if (RetireNewEffects()) ListEffectsToMove(isPaused);

    const int countLimit = cl_particle_max_count.Get();
    int count = 0;
    if (!m_Step.empty()) {
        if (countLimit > 0)
            for (const StepItem& item : m_Step) count += CountCollections(item.effect->m_Particles);
        m_pHost->OnPreSimulate();
        // The most expensive ones begin, so that no thread is left with one of them at the end.
        std::ranges::stable_sort(m_Step, std::greater(), &StepItem::cost);
        // The increment is atomic, so no two workers get the same index and no effect is simulated
        // twice. A worker ends when its index is past the list.
        std::atomic<size_t> next = 0;
        const auto work = [&] {
            for (size_t i; (i = next++) < m_Step.size();) m_Step[i].effect->Simulate(step, m_Step[i].isCulled);
        };
        if (r_threaded_particles.Get())
            ParallelWorkers(work, -1, "Particle Simulation");
        else
            work();
        m_pHost->OnPostSimulate();
    }
    g_pParticleSystemMgr->ReportSimulationTime(float(Plat_FloatTime() - start));
    if (countLimit > 0 && count >= countLimit) LogActiveSystems();
}

// Effects that can't be hidden are listed at once. The others are collected, so that the host
// answers for all of them in one call.
void CParticleMgr::ListEffectsToMove(bool isPaused) {
    m_Step.clear();
    if (!cl_particle_simulate.Get()) return;
    const auto add = [&](CNewParticleEffect* effect, bool isHidden) {
        IParticleCollection& particles = effect->m_Particles;
        // SetCulled is called only on a change. The flags are read again after it: a hidden effect
        // is still listed if it moves while culled and m_bSimulate is set.
        if (isHidden != bool(particles.GetCullFlags() & PARTICLES_ARE_CULLED)) particles.SetCulled(isHidden);
        if (!isHidden || (particles.GetCullFlags() & PARTICLES_MOVE_WHILE_CULLED && effect->m_bSimulate))
            m_Step.push_back({effect, effect->m_nCost, isHidden});
    };
    std::vector<CNewParticleEffect*> mayBeHidden;
    for (const auto& effect : m_Effects | std::views::reverse) {
        if (effect->m_bRemove) continue;
        IParticleCollection& particles = effect->m_Particles;
        particles.OnFrameStart();
        if (isPaused && !effect->m_bSimulatesWhilePaused && !particles.MovesWhilePaused()) continue;
        if (effect->m_bIsFirstFrame) particles.PrepareFirstFrame();
        const bool hasStarted = particles.GetStartTime() <= particles.GetCurrentTime();
        const bool hasParticles = particles.GetParticleCount(true) > 0 || particles.IsEmitting();
        // An effect with waiting calls isn't tested but listed as visible, so it gets its step
        // even where nobody looks.
        if (hasStarted && hasParticles && !particles.IsExemptFromCulling() && effect->m_DeferredCalls.empty())
            mayBeHidden.push_back(effect.get());
        else
            add(effect.get(), false);
    }
    if (mayBeHidden.empty()) return;
    // A plain array, since std::vector<bool> has no bool elements that a span could refer to. It
    // starts as false and is read only when the answer is Each.
    const auto isHidden = std::make_unique<bool[]>(mayBeHidden.size());
    const ParticleVisibility answer = m_pHost->TestVisibility(mayBeHidden, {isHidden.get(), mayBeHidden.size()});
    for (size_t i = 0; i < mayBeHidden.size(); ++i)
        add(mayBeHidden[i], answer == ParticleVisibility::None || (answer == ParticleVisibility::Each && isHidden[i]));
}

// --- Early retirement -----------------------------------------------------------------------------------

// The pixels of the view that a sphere around the point covers. A sphere around the viewer covers all of it.
static float ComputeScreenArea(const ParticleView_t& view, const Vector& point, float radius) {
    const Vector screen = KMatrixTransformPointProjective(view.worldToScreen, point);
    const float beyond = (point - view.origin).LengthSqr() - radius * radius;
    const float tangent = std::tan(view.angle * std::numbers::pi_v<float> / 360);
    // Half the covered width in pixels. With a width of 640, an angle of 90 degrees, a radius of
    // 10 and a squared distance of 10,100, beyond is 10,000 and the reach 640 * 0.5 * 10 / 100 =
    // 32.
    const float reach = float(view.width) * (beyond > 0 ? tangent * 0.5f * radius / std::sqrt(beyond) : 1);
    if (!screen.IsValid() || !std::isfinite(reach)) return 0;
    const auto cover = [&](float middle, int32_t first, int32_t size) {
        const auto low = float(first), high = float(first + size);
        // Both ends are clamped, so what lies outside the view adds nothing: around 10 with a
        // reach of 32, in a view from 0 to 640, 42 - 0 = 42 remain.
        return std::clamp(middle + reach, low, high) - std::clamp(middle - reach, low, high);
    };
    return cover(screen.x, view.x, view.width) * cover(screen.y, view.y, view.height);
}

bool CParticleMgr::RetireNewEffects() {
    const float budget = cl_particle_retire_cost.Get() * 1000;
    if (!m_bRetiresEarly || m_Views.empty() || !(budget > 0)) return false;
    // A definition is examined once per frame number at most, even if several steps fall into the
    // same frame.
    if (const int frame = m_pHost->GetFrameNumber(); std::exchange(m_nCheckedFrame, frame) != frame)
        m_CheckedDefinitions.clear();

    std::vector<CResourceHandle> definitions;
    for (const StepItem& item : m_Step) {
        if (item.isCulled || !item.effect->m_bIsFirstFrame) continue;
        const CResourceHandle definition = item.effect->GetDefinition();
        const IParticleSystemDefinition* system = g_pParticleSystemMgr->GetDefinition(definition);
        if (!system || system->GetBoundingRadius() <= 0 || Contains(m_CheckedDefinitions, definition)) continue;
        m_CheckedDefinitions.push_back(definition);
        definitions.push_back(definition);
    }
    if (definitions.empty()) return false;
    // The search goes through all instances of a definition, and the mark tells it which belong to
    // this step. Culled and older effects are marked too, so their area counts.
    for (const StepItem& item : m_Step) item.effect->m_bIsInStep = true;
    for (const CResourceHandle& definition : definitions) RetireNewEffectsOf(definition, budget);
    for (const StepItem& item : m_Step) item.effect->m_bIsInStep = false;
    return true;
}

// In the first view in which the definition's effects cover too much. The largest go first.
void CParticleMgr::RetireNewEffectsOf(const CResourceHandle& definition, float budget) {
    const IParticleSystemDefinition* system = g_pParticleSystemMgr->GetDefinition(definition);
    struct Entry {
        CNewParticleEffect* effect; // several collections may belong to one
        float area;
    };
    for (const ParticleView_t& view : m_Views) {
        std::vector<Entry> entries;
        float total = 0;
        for (const auto* at = system->GetFirstInstance(); at; at = at->GetNextInstance()) {
            CNewParticleEffect* effect = at->GetOwnerEffect();
            if (!effect || !effect->m_bIsInStep) continue;
            const Vector point = at->GetControlPointPosition(system->GetCullControlPoint());
            const float area = ComputeScreenArea(view, point, system->GetBoundingRadius()) * system->GetAreaCostScale();
            entries.push_back({effect, area});
            total += area;
        }
        const CResourceHandle fallback = system->GetFallback();
        // Without a fallback, a lone collection stays however much it covers.
        if (total <= budget || (!fallback && entries.size() <= 1)) continue;
        std::ranges::stable_sort(entries, std::greater(), &Entry::area);
        bool hasRetired = false;
        std::vector<const CNewParticleEffect*> retired;
        for (const Entry& entry : entries) {
            if (total <= budget) break;
            // Older effects stay although their area counts, so the total may remain above the
            // budget.
            if (!entry.effect->m_bIsFirstFrame) continue;
            // An effect with several entries is replaced once, but the area of each entry is taken
            // off.
            if (!Contains(retired, entry.effect)) {
                entry.effect->ReplaceWith(fallback);
                retired.push_back(entry.effect);
            }
            total -= entry.area;
            hasRetired = true;
        }
        if (hasRetired) return;
    }
}
