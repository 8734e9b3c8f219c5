#pragma once
// The particle effects of one object, and what their control points follow.
//
//     CParticleProperty effects(manager, &torch);
//     effects.Create(fire, {.type = PARTICLE_ATTACH_FOLLOW, .offset = {0, 0, 16}});
//
// They stop when it is destroyed. All functions belong to the document's thread.

#include "particleslib/particlemgr.h"

// How a control point is attached. The other numbers are the host's.
inline constexpr int32_t PARTICLE_ATTACH_NOWHERE = -1;
inline constexpr int32_t PARTICLE_ATTACH_FOLLOW = 1;      // the host computes the place
inline constexpr int32_t PARTICLE_ATTACH_ENTITY_ONLY = 2; // the particles know the entity and stay where they are
inline constexpr int32_t PARTICLE_ATTACH_FIXED = 8;       // the place is given, for good

struct ParticleAttachment_t {
    int32_t type = PARTICLE_ATTACH_FOLLOW;
    uint8_t flag = 0; // these two are the host's
    int32_t attachment = 0;
    Vector offset{};
    std::optional<matrix3x4_t> transform{}; // instead of one that only moves by the offset

    matrix3x4_t GetTransform() const;
};

struct ParticleControlPoint_t {
    int point = 0;
    uint64_t entity = 0; // that it follows; 0: none
    ParticleAttachment_t attachment;
    std::optional<matrix3x4_t> place; // the last that was known
};

class IParticlePropertyOuter {
public:
    virtual uint64_t GetOwner() = 0;
    virtual void OnParticleEffectCreated(const char* /*definition*/, CNewParticleEffect* /*effect*/) {}
    virtual void OnParticleEffectRemoved(CNewParticleEffect* /*effect*/) {}

protected:
    ~IParticlePropertyOuter() = default;
};

class CParticleProperty {
public:
    // The outer object may be null.
    CParticleProperty(CParticleMgr& manager, IParticlePropertyOuter* outer) : m_Manager(manager), m_pOuter(outer) {}
    ~CParticleProperty();
    CParticleProperty(const CParticleProperty&) = delete;

    // With its control point 0 attached to the owner. A definition that isn't loaded gives the effect that shows
    // errors. Null when there is none, or when all views are too far away. As the console variable
    // cl_particle_batch_mode has it, an effect of the same definition is started again instead.
    CNewParticleEffect* Create(const CResourceHandle& definition, const ParticleAttachment_t& attachment);

    // Nothing happens for effects of others and for numbers that no control point has.
    void SetControlPoint(CNewParticleEffect* effect, int point, uint64_t entity,
                         const ParticleAttachment_t& attachment);
    void ClearControlPoint(CNewParticleEffect* effect, int point); // it goes to the origin and follows nothing

    // For the manager and its effects.
    void UpdateControlPoints(CNewParticleEffect* effect);
    void ReplaceParticleEffect(CNewParticleEffect* old, CNewParticleEffect* effect);
    void RemoveParticleEffect(CNewParticleEffect* effect);

private:
    struct Entry {
        CNewParticleEffect* effect;
        std::vector<ParticleControlPoint_t> points;
    };
    Entry* FindEntry(const CNewParticleEffect* effect);
    bool IsTooFar(const IParticleSystemDefinition& system, uint64_t owner, const Vector& offset) const;
    bool ReadPlace(const CNewParticleEffect& effect, ParticleControlPoint_t& point) const;
    static void ApplyPlace(CNewParticleEffect& effect, const ParticleControlPoint_t& point, bool isFirst);

    CParticleMgr& m_Manager;
    IParticlePropertyOuter* const m_pOuter;
    std::vector<Entry> m_Entries;
};
