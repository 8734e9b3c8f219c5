#pragma once
// One particle effect that is shown.
//
// Effects belong to their manager, which deletes them when nothing of them is left to see. Who keeps one for longer
// than a call keeps a ParticleEffectLink: it leads to the effect that has replaced this one, and to null in the end.
//
// The document may call all functions here while the effects move on another thread; it then waits for them.

#include "iface/particlesystem.h"

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

class CParticleMgr;
class CParticleProperty;

using ParticleEffectLink = std::shared_ptr<const std::atomic<CNewParticleEffect*>>;

// A running average of what an effect's steps take; 0: none was measured yet.
constexpr uint64_t AverageSimulationCost(uint64_t average, uint64_t latest) {
    return latest == 0 ? average : ((average ? average : latest) * 15 + latest) / 16;
}

class CNewParticleEffect {
public:
    // For the manager's CreateEffect. Destroys the collection in the end.
    CNewParticleEffect(CParticleMgr& manager, uint64_t owner, IParticleCollection& particles);
    ~CNewParticleEffect();
    CNewParticleEffect(const CNewParticleEffect&) = delete;

    CResourceHandle GetDefinition() const { return m_Particles.GetDefinition(); }
    IParticleCollection& GetParticles() const { return m_Particles; }
    uint64_t GetOwner() const { return m_hOwner; }
    ParticleEffectLink GetLink() const { return m_Links.front(); }
    // Where it was placed last.
    const Vector& GetSortOrigin() const { return m_vSortOrigin; }

    // These two wait until the particles next move, and then happen in their order.
    void StopEmission(bool isInfiniteOnly, bool removesAll, bool wakesOnStop, bool playsEndCap);
    void Restart();

    void SetControlPoint(int point, const matrix3x4_t& transform); // its axes: forward, right and up
    void SetControlPointEntity(int point, uint64_t entity);
    // Where particles begin: at these points, seen from control point 0, or at those of a file.
    void SetSnapshot(const ParticlePoints_t& points, const CResourceHandle& file);

    // Another effect takes the place of this one, which ends: at its control points, with its property and its links.
    // Null when there is no such definition; then this one only stops.
    CNewParticleEffect* ReplaceWith(const CResourceHandle& definition);
    void Remove() { m_bRemove = true; } // with the manager's next RemoveMarkedEffects
    bool IsRemoved() const { return m_bRemove; }

    void SetShouldSimulate(bool simulates) { m_bSimulate = simulates; }
    void SetSimulatesWhilePaused(bool simulates) { m_bSimulatesWhilePaused = simulates; }
    // Its bounds are computed anew when it next moves, and until it has some.
    void RequestBounds() { m_bNeedsBounds = true; }
    // The particles slow down or speed up over that many seconds.
    void StartFreezeTransition(bool isFreezing, float seconds);

private:
    friend CParticleMgr;
    friend CParticleProperty;

    // For the manager's step, on any thread.
    void Simulate(float seconds, bool isCulled);
    void UpdateFreezeTransition();
    void RunDeferredCalls();
    bool UpdateBounds();
    // Nobody holds it any longer; it goes as soon as nothing is left to see.
    void Release();

    CParticleMgr& m_Manager;
    IParticleCollection& m_Particles;
    uint64_t m_hOwner;
    CParticleProperty* m_pProperty = nullptr;                               // that holds it
    std::vector<std::shared_ptr<std::atomic<CNewParticleEffect*>>> m_Links; // its own and those of whom it replaced
    std::vector<std::function<void()>> m_DeferredCalls;
    Vector m_vSortOrigin;
    uint64_t m_nCost = 0;
    double m_flFreezeStart = 0;
    float m_flFreezeSeconds = 0;
    bool m_bFreezeTransition = false;
    bool m_bIsFreezing = false;
    std::atomic<bool> m_bRemove = false;
    std::atomic<bool> m_bSimulate = true;
    std::atomic<bool> m_bSimulatesWhilePaused = false;
    std::atomic<bool> m_bNeedsBounds = false;
    bool m_bIsFirstFrame = true;
    bool m_bIsInStep = false; // while early retirement looks for costly effects
};
