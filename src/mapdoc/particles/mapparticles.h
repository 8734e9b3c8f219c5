#pragma once
// Plays the particle systems that the entities of a map show. Whoever shows the map has one: IMapDocView.
//
//     CMapParticles particles(world);
//     particles.Update(seconds); // in each frame, on the map's thread

#include "mapdoc/particles/particlehelper.h"
#include "particleslib/particlemgr.h"

#include <atomic>

class RayTracingEnvironment;

class CMapParticles final : public IMapParticleFactory, private IParticlesLibHost {
public:
    explicit CMapParticles(ISceneWorld* world); // in which they are drawn; may be null
    ~CMapParticles();

    void Update(float seconds);
    const CParticleMgr& GetManager() const { return m_Manager; }

    std::unique_ptr<IMapParticleEffect> CreateEffect(const char* definition, CParticleHelper& helper,
                                                     const CMapInstancePath& path) override;

private:
    // Rays through the map. Effects move on several threads, so these only read what was prepared before the step.
    class RayQuery final : public IParticleSystemQuery {
    public:
        bool TraceLine(const Vector& from, const Vector& to, Vector* position, Vector* normal) override;

        const RayTracingEnvironment* m_pMap = nullptr; // while effects move, once one has asked
        std::atomic<bool> m_bIsNeeded = false;
    };

    std::optional<matrix3x4_t> GetControlPointTransform(const CResourceHandle& definition,
                                                        const ParticleControlPoint_t& point) override;
    ISceneWorld* GetOwnerWorld(uint64_t) override { return m_pWorld; }
    IParticleSystemQuery* GetOwnerQuery(uint64_t) override { return &m_Rays; }
    int GetFrameNumber() override { return m_nFrame; }
    void OnPreSimulate() override;
    void OnPostSimulate() override { m_Rays.m_pMap = nullptr; }

    RayQuery m_Rays;
    DmElementHandle_t m_hMap; // the world of the effects' document
    CParticleMgr m_Manager;
    ISceneWorld* m_pWorld;
    int m_nFrame = 0;
};
