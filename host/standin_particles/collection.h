/*
 * Describes a particle system once, in a definition, and plays it in collections that each have
 * their own particles, control points and random numbers. A collection owns its children but only
 * refers to its definition and its query, so both have to outlive it. It looks values up in the
 * definition when it needs them, so a file that is read again also affects collections that
 * already play. The renderer is given copies of the particles through the scene object and doesn't
 * touch the collection's own.
 */
#pragma once
// What the stand-in's particle systems are made of; see particles.h.

#include "iface/particlesystem.h"
#include "iface/sceneobject.h"
#include "morv0/random.h"

#include <array>
#include <bitset>
#include <mutex>
#include <vector>

class KeyValues3;
class ParticleCollection;

// Until Read has run, the defaults describe a system that emits nothing, as both rate and
// maxParticles are 0.
struct ParticleDefinition final : IParticleSystemDefinition {
    explicit ParticleDefinition(const CResourceHandle& itsResource) : resource(itsResource) {}
    void Read(const KeyValues3& values); // also again, when the file has changed

    IParticleCollection* GetFirstInstance() const override;
    bool UsesFixedControlPointZero() const override { return false; }
    float GetBoundingRadius() const override { return boundingRadius; }
    float GetAreaCostScale() const override { return costScale; }
    int GetCullControlPoint() const override { return 0; }
    CResourceHandle GetFallback() const override { return fallback; }
    float GetMaxCreationDistance() const override { return maxDistance; }
    bool IsBatchable() const override { return true; }
    CResourceHandle GetBoundResource() const override { return {}; }
    int GetBoundResourceControlPoint() const override { return 0; }

    CResourceHandle resource, fallback;
    std::vector<CResourceHandle> children;
    int maxParticles = 0;
    float rate = 0;
    // Each particle draws its own lifetime between the two. Read keeps both at 0.001 or more,
    // because ages are divided by lifetimes.
    float lifetime[2] = {1, 1}; // from and to
    // Full widths: 10 along x means from -5 to 5.
    Vector box;                 // in which they begin, around the control point
    Vector velocity;
    // gravity is added to the velocity along z, so a negative one pulls down. bounce is the part
    // of the speed along the normal that a hit gives back; unless it is above 0, no line is
    // traced.
    float gravity = 0, drag = 0, turbulence = 0, bounce = 0;
    float radius[2] = {1, 1}; // at the beginning and at the end
    bool fadesOut = false, isAdditive = false;
    float boundingRadius = 0, costScale = 1, maxDistance = 0;
    bool canHide = false;
    // The head of the list into which the instances link themselves; it owns none of them. They
    // write to it when they are destroyed, so the definition has to go after them.
    ParticleCollection* firstInstance = nullptr;
};

// What a renderer draws. Particles move on other threads, so the object has a copy of them.
class ParticleSceneObject final : public CSceneObject {
public:
    struct Spot {
        Vector position;
        float radius;
        Color color;
    };
    ParticleSceneObject();
    const ISceneObjectDesc* GetDesc() const override;
    void UpdateBounds() override {} // not valid: it is drawn wherever one looks
    void SetSpots(std::vector<Spot> spots);
    std::vector<Spot> GetSpots() const;

private:
    // mutable so that GetSpots, which is const, can lock it too.
    mutable std::mutex m_Mutex;
    std::vector<Spot> m_Spots;
};

class ParticleCollection final : public IParticleCollection {
public:
    ParticleCollection(ParticleDefinition& definition, IParticleSystemQuery* query, int seed);
    ~ParticleCollection();
    // The list of instances holds addresses inside this object, so it must stay where it is.
    // Deleting the copy also keeps the compiler from adding a move.
    ParticleCollection(const ParticleCollection&) = delete;
    void AddChild(std::unique_ptr<ParticleCollection> child); // which plays where this one does
    // The children go together, so none is left with a sibling pointer to one that is gone.
    void RemoveChildren() { m_Children.clear(); }
    std::span<const std::unique_ptr<ParticleCollection>> GetChildren() const { return m_Children; }
    const ParticleDefinition& GetSystem() const { return m_Definition; }
    IParticleSystemQuery* GetQuery() const { return m_pQuery; }
    // Meant for the root of a tree: its spots include those of the children, which would be drawn
    // twice if they had objects of their own.
    void SetSceneObject(std::shared_ptr<ParticleSceneObject> object) { m_pSceneObject = std::move(object); }

    bool IsValid() const override { return true; }
    void SetOwnerEffect(CNewParticleEffect* effect) override { m_pOwner = effect; }
    CNewParticleEffect* GetOwnerEffect() const override { return m_pOwner; }
    CResourceHandle GetDefinition() const override { return m_Definition.resource; }
    IParticleCollection* GetFirstChild() const override;
    IParticleCollection* GetNextSibling() const override { return m_pNextSibling; }
    // Instances share a definition and may be in different trees, while siblings share a parent.
    IParticleCollection* GetNextInstance() const override { return m_pNextInstance; }

    void SetControlPoint(int point, const Vector& position) override;
    void SetControlPointEntity(int, uint64_t) override {}
    void SetControlPointOrientation(int point, const Vector& forward, const Vector& right, const Vector& up) override;
    void BindControlPointResource(int, const CResourceHandle&) override {} // it reads no files of points
    void SetSnapshot(const ParticlePoints_t& points) override;
    Vector GetControlPointPosition(int point) const override;
    void GetControlPointOrientation(int point, Vector* forward, Vector* right, Vector* up) const override;
    bool UsesControlPoint(int point) const override;

    void PrepareFirstFrame() override {}
    void OnFrameStart() override {}
    void Simulate(float seconds) override;
    void SimulateCulled(float seconds) override { Simulate(seconds); }
    void Restart() override;
    void StopEmission(bool isInfiniteOnly, bool removesAll, bool wakesOnStop, bool playsEndCap) override;
    bool IsEmitting() const override;
    // Particles can outlive the emission, so both are asked, with the children included.
    bool IsFinished() const override { return !IsEmitting() && GetParticleCount(true) == 0; }
    float GetStartTime() const override { return 0; }
    float GetCurrentTime() const override { return m_flTime; }
    int GetParticleCount(bool withChildren) const override;
    bool NeedsReset() const override { return m_bNeedsReset; }
    void SetNeedsReset(bool needsReset) override { m_bNeedsReset = needsReset; }
    void SetResetState(int) override {}

    AABB_t GetBounds() const override { return m_Bounds; }
    void SetBounds(const AABB_t& bounds) override { m_Bounds = bounds; }
    void RecomputeBounds() override;

    bool IsFrozen() const override { return m_bIsFrozen; }
    void SetFrozen(bool isFrozen) override { m_bIsFrozen = isFrozen; }
    void SetFreezeBlend(float blend) override { m_flFreezeBlend = blend; }
    // Being frozen wins over the blend. Simulate takes its seconds as they are and applies
    // neither.
    float GetTimeScale() const override { return m_bIsFrozen ? 0 : m_flFreezeBlend; }
    bool MovesWhilePaused() const override { return false; }

    bool IsExemptFromCulling() const override { return !m_Definition.canHide; }
    uint32_t GetCullFlags() const override { return m_bIsCulled * uint32_t(PARTICLES_ARE_CULLED); }
    void SetCulled(bool isCulled) override { m_bIsCulled = isCulled; }

private:
    struct Particle {
        Vector position, velocity;
        float age, lifetime;
    };
    void TakePlace(const ParticleCollection& parent);
    float GetRadius(const Particle& particle) const;
    void Emit(float seconds);
    void CollectSpots(std::vector<ParticleSceneObject::Spot>& spots) const;

    void Move(Particle& particle, float seconds) const;

    ParticleDefinition& m_Definition;
    IParticleSystemQuery* m_pQuery; // null: nobody knows the map
    ParticleCollection *m_pNextInstance, *m_pNextSibling = nullptr;
    ParticleCollection** m_ppLinkToThis; // in the list of instances
    CNewParticleEffect* m_pOwner = nullptr;
    std::vector<std::unique_ptr<ParticleCollection>> m_Children;
    std::shared_ptr<ParticleSceneObject> m_pSceneObject;
    std::array<matrix3x4_t, CONTROL_POINT_COUNT> m_ControlPoints;
    std::bitset<CONTROL_POINT_COUNT> m_UsedControlPoints;
    // Points relative to control point 0, one of which is drawn at random for each new particle;
    // when empty, particles begin around the control point itself.
    std::vector<Vector> m_Snapshot;
    CUniformRandomStreamImpl m_Random;
    std::vector<Particle> m_Particles;
    AABB_t m_Bounds;
    float m_flTime = 0;
    float m_flUnborn = 0; // the part of the next particle that has been emitted
    float m_flFreezeBlend = 1;
    bool m_bIsEmitting = true, m_bNeedsReset = false, m_bIsFrozen = false, m_bIsCulled = false;
};
