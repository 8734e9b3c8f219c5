#pragma once
// Plays the particle systems that the entities of a map show. Whoever shows the map has one: IMapDocView.
//
//     CMapParticles particles(world);
//     particles.Update(seconds); // in each frame, on the map's thread

#include "mapdoc/particles/particlehelper.h"
#include "particleslib/particlemgr.h"

class CMapParticles final : public IMapParticleFactory, private IParticlesLibHost {
public:
    explicit CMapParticles(ISceneWorld* world); // in which they are drawn; may be null
    ~CMapParticles();

    void Update(float seconds);
    const CParticleMgr& GetManager() const { return m_Manager; }

    std::unique_ptr<IMapParticleEffect> CreateEffect(const char* definition, CParticleHelper& helper,
                                                     const CMapInstancePath& path) override;

private:
    std::optional<matrix3x4_t> GetControlPointTransform(const CResourceHandle& definition,
                                                        const ParticleControlPoint_t& point) override;
    ISceneWorld* GetOwnerWorld(uint64_t) override { return m_pWorld; }
    int GetFrameNumber() override { return m_nFrame; }
    void OnPreSimulate() override { ++m_nFrame; }

    CParticleMgr m_Manager;
    ISceneWorld* m_pWorld;
    int m_nFrame = 0;
};
