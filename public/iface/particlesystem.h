#pragma once
// The host's particle systems: definitions, and collections of particles that live.

#include "common/resourcehandle.h"
#include "iface/scenesystem.h"
#include "mathlib/aabb.h"

class CNewParticleEffect;
class IParticleCollection;

class IParticleSystemDefinition {
public:
    virtual IParticleCollection* GetFirstInstance() const = 0; // that lives; null: none does
    virtual bool UsesFixedControlPointZero() const = 0;        // it stays at the origin
    virtual float GetBoundingRadius() const = 0;               // 0: unknown
    virtual float GetAreaCostScale() const = 0;
    virtual int GetCullControlPoint() const = 0;          // stands for the system on the screen
    virtual CResourceHandle GetFallback() const = 0;      // what replaces it when it costs too much
    virtual float GetMaxCreationDistance() const = 0;     // from the viewer; 0: without end
    virtual bool IsBatchable() const = 0;                 // one collection may serve several effects
    virtual CResourceHandle GetBoundResource() const = 0; // of a control point, from the beginning
    virtual int GetBoundResourceControlPoint() const = 0;

protected:
    ~IParticleSystemDefinition() = default;
};

// Answers what operators ask of the map around them.
class IParticleSystemQuery {
public:
    // The first thing that the ray hits; false: nothing.
    virtual bool TraceLine(const Vector& from, const Vector& to, Vector* position, Vector* normal) = 0;

protected:
    ~IParticleSystemQuery() = default;
};

// Places where particles can begin. Lists of data that there are none of are empty; colours go from 0 to 1.
struct ParticlePoints_t {
    std::span<const Vector> positions, normals, colors;
    std::span<const float> radii;
};

enum ParticleCullFlags_t : uint32_t { PARTICLES_ARE_CULLED = 8, PARTICLES_MOVE_WHILE_CULLED = 16 };

class IParticleCollection {
public:
    static constexpr int CONTROL_POINT_COUNT = 64;

    virtual bool IsValid() const = 0; // false: its definition couldn't be built
    virtual void SetOwnerEffect(CNewParticleEffect* effect) = 0;
    virtual CNewParticleEffect* GetOwnerEffect() const = 0;
    virtual CResourceHandle GetDefinition() const = 0;
    virtual IParticleCollection* GetFirstChild() const = 0;
    virtual IParticleCollection* GetNextSibling() const = 0;
    virtual IParticleCollection* GetNextInstance() const = 0; // of the same definition

    // Numbers from 0 to 63; others are ignored.
    virtual void SetControlPoint(int point, const Vector& position) = 0;
    virtual void SetControlPointEntity(int point, uint64_t entity) = 0;
    virtual void SetControlPointOrientation(int point, const Vector& forward, const Vector& right,
                                            const Vector& up) = 0;
    virtual void BindControlPointResource(int point, const CResourceHandle& resource) = 0;
    // In the space of control point 0, for this call alone. Without positions, particles begin as their system has it.
    virtual void SetSnapshot(const ParticlePoints_t& points) = 0;
    virtual Vector GetControlPointPosition(int point) const = 0;
    virtual void GetControlPointOrientation(int point, Vector* forward, Vector* right, Vector* up) const = 0;
    virtual bool UsesControlPoint(int point) const = 0;

    virtual void PrepareFirstFrame() = 0;
    virtual void OnFrameStart() = 0;
    virtual void Simulate(float seconds) = 0;
    virtual void SimulateCulled(float seconds) = 0; // nobody sees it
    virtual void Restart() = 0;
    virtual void StopEmission(bool isInfiniteOnly, bool removesAll, bool wakesOnStop, bool playsEndCap) = 0;
    virtual bool IsEmitting() const = 0;
    virtual bool IsFinished() const = 0; // nothing is left to show
    virtual float GetStartTime() const = 0;
    virtual float GetCurrentTime() const = 0;
    virtual int GetParticleCount(bool withChildren) const = 0;
    virtual bool NeedsReset() const = 0;
    virtual void SetNeedsReset(bool needsReset) = 0;
    virtual void SetResetState(int state) = 0;

    virtual AABB_t GetBounds() const = 0; // not valid while it has none
    virtual void SetBounds(const AABB_t& bounds) = 0;
    virtual void RecomputeBounds() = 0;

    virtual bool IsFrozen() const = 0;
    virtual void SetFrozen(bool isFrozen) = 0;
    virtual void SetFreezeBlend(float blend) = 0; // from 0 to 1
    virtual float GetTimeScale() const = 0;
    virtual bool MovesWhilePaused() const = 0;

    virtual bool IsExemptFromCulling() const = 0;
    virtual uint32_t GetCullFlags() const = 0; // ParticleCullFlags_t
    virtual void SetCulled(bool isCulled) = 0;

protected:
    ~IParticleCollection() = default;
};

class IParticleSystemMgr {
public:
    static constexpr const char* VERSION = "ParticleSystemMgr003";

    // Null for a resource that isn't loaded, or isn't a particle system.
    virtual IParticleSystemDefinition* GetDefinition(const CResourceHandle& definition) = 0;
    // Null when the definition isn't loaded. The query may be null, and outlives the collection.
    virtual IParticleCollection* CreateCollection(const CResourceHandle& definition, uint64_t owner,
                                                  IParticleSystemQuery* query) = 0;
    virtual void DestroyCollection(IParticleCollection* collection) = 0; // leaves its world, too
    virtual void AddCollectionToWorld(IParticleCollection* collection, ISceneWorld* world) = 0;

    virtual void SetFallbackParameters(float base, float multiplier, float simulationMultiplier,
                                       float simulationThresholdMs) = 0;
    virtual void SetLevelSettings(int cpu, int gpu) = 0;
    virtual void ReportSimulationTime(float seconds) = 0;                           // what one step of a document took
    virtual void DumpParticleList(const char* nameFilter, bool simulatingOnly) = 0; // into the log; null: all

protected:
    ~IParticleSystemMgr() = default;
};
