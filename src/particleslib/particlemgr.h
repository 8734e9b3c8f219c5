#pragma once
// The particle effects of one document.
//
//     CParticleMgr particles;
//     particles.Init(&host);         // which knows where things are
//     …                              // in each frame, on the document's thread:
//     particles.RemoveMarkedEffects();
//     particles.PrepareUpdate();
//     particles.Update(seconds);     // this one on any thread
//
// The host's particle system moves the particles. The manager decides which effects move, when and on which thread.
// What a document does to its effects meanwhile waits for the step to end.

#include "iface/particlesystem.h"
#include "mathlib/kmatrix.h"
#include "morv0/threads.h"
#include "particleslib/particleeffect.h"

#include <optional>
#include <span>

struct ParticleControlPoint_t;

struct ParticleView_t {
    int32_t x = 0, y = 0, width = 0, height = 0; // in pixels of the window
    float angle = 90;                            // from left to right, in degrees
    Vector origin{};
    KMatrix worldToScreen{}; // gives pixels of the window
};

enum class ParticleVisibility {
    None,
    All,
    Each, // one answer for each effect
};

// What a document answers. Owners are its own numbers for what effects belong to.
class IParticlesLibHost {
public:
    // On the document's thread.
    virtual std::optional<matrix3x4_t> GetControlPointTransform(const CResourceHandle& definition,
                                                                const ParticleControlPoint_t& point) = 0;
    virtual std::vector<ParticleView_t> GetViews() { return {}; }
    virtual Vector GetOwnerOrigin(uint64_t /*owner*/) { return {}; }
    virtual void Release() {} // the manager has no further questions

    // On the thread of the step.
    virtual ISceneWorld* GetOwnerWorld(uint64_t /*owner*/) { return nullptr; } // null: nobody sees the effect
    virtual IParticleSystemQuery* GetOwnerQuery(uint64_t /*owner*/) { return nullptr; }
    virtual int GetFrameNumber() = 0; // another one for each step
    virtual void OnPreSimulate() {}
    virtual void OnPostSimulate() {}
    virtual int GetCpuLevel() { return 2; }
    virtual int GetGpuLevel() { return 2; }
    virtual ParticleVisibility TestVisibility(std::span<CNewParticleEffect* const> /*effects*/,
                                              std::span<bool> /*isHidden*/) {
        return ParticleVisibility::None;
    }

protected:
    ~IParticlesLibHost() = default;
};

class IParticleMgrListener {
public:
    virtual void OnParticleEffectAdded(CNewParticleEffect& effect) = 0;
    virtual void OnParticleEffectRemoved(CNewParticleEffect& effect) = 0; // still alive

protected:
    ~IParticleMgrListener() = default;
};

class CParticleMgr {
public:
    CParticleMgr() = default;
    ~CParticleMgr() { Shutdown(); }
    CParticleMgr(const CParticleMgr&) = delete;

    void Init(IParticlesLibHost* host); // ends what was there before
    void Shutdown();                    // all effects go at once
    IParticlesLibHost* GetHost() const { return m_pHost; }
    void AddListener(IParticleMgrListener* listener);
    void RemoveListener(IParticleMgrListener* listener);

    // Null when the definition isn't loaded or can't be built.
    CNewParticleEffect* CreateEffect(uint64_t owner, const CResourceHandle& definition);
    void RemoveEffect(CNewParticleEffect* effect);
    std::vector<CNewParticleEffect*> GetEffects() const; // the newest first

    // Reads what the step needs to know of the document: where control points and views are.
    void PrepareUpdate();
    // One step, of a tenth of `stepLimit` at the most.
    void Update(float seconds, float stepLimit = 1, bool isPaused = false);
    void RemoveMarkedEffects();

    // New effects that cover too much of a view are replaced by cheaper ones.
    void SetRetiresEarly(bool retires) { m_bRetiresEarly = retires; }

    // Nothing moves while somebody has it.
    [[nodiscard]] std::unique_lock<CThreadMutex> Lock() const { return std::unique_lock(m_Mutex); }

private:
    struct StepItem {
        CNewParticleEffect* effect;
        uint64_t cost; // when the list was made, since it changes with the step
        bool isCulled;
    };
    void DestroyEffects(std::vector<std::unique_ptr<CNewParticleEffect>> effects);
    void SimulateParticles(float seconds, bool isPaused);
    void ListEffectsToMove(bool isPaused);
    bool RetireNewEffects();
    void RetireNewEffectsOf(const CResourceHandle& definition, float budget);
    void LogActiveSystems() const;

    mutable CThreadMutex m_Mutex;
    IParticlesLibHost* m_pHost = nullptr;
    std::vector<std::unique_ptr<CNewParticleEffect>> m_Effects; // the oldest first
    std::vector<IParticleMgrListener*> m_Listeners;
    std::vector<ParticleView_t> m_Views;
    std::vector<StepItem> m_Step;                      // kept for its memory
    std::vector<CResourceHandle> m_CheckedDefinitions; // in the frame with this number
    int m_nCheckedFrame = -1;
    bool m_bRetiresEarly = true;
};
