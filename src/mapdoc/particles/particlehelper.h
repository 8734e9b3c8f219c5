#pragma once
// Plays an entity's particle system in the level editor: once for each chain of instances through which it is seen.
//
// Whoever draws maps has the particles. An effect asks its helper where its control points are and where particles can
// begin, in each frame or when it starts, so that both follow the map.

#include "common/resourcename.h"
#include "mapdoc/buildrecords.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/instances/instance.h"

#include <map>

class CParticleHelper;

class IMapParticleEffect {
public:
    virtual ~IMapParticleEffect() = default; // stops it
    virtual void Restart() = 0;
};

class IMapParticleFactory { // of who shows the document: IMapDocView
public:
    // Null when there is no such particle system. The effect doesn't outlive its helper.
    virtual std::unique_ptr<IMapParticleEffect> CreateEffect(const char* definition, CParticleHelper& helper,
                                                             const CMapInstancePath& path) = 0;

protected:
    ~IMapParticleFactory() = default;
};

class CParticleHelper final : public CBaseHelper {
public:
    static constexpr int CONTROL_POINT_COUNT = 64;

    // Of the key that names the particle system.
    explicit CParticleHelper(const CUtlString& effectKey) : m_EffectKey(effectKey) {}

    // Where it is, seen through the instances. Nothing when nobody has set it. What isn't a place but a value, such as
    // a colour, is the position.
    std::optional<matrix3x4_t> GetControlPoint(const CMapInstancePath& path, int index);
    const char* GetSnapshotFile() const; // "" when there is none
    // Of the mesh or path that the entity names, in that one's space; empty when there is none.
    ParticleSnapshot_t GetSnapshotPoints() const;

    void OnDefinitionWritten(); // there was none when the entity asked for it

    void OnKeyValueChanged(const char* name, const char* value) override;
    void OnVisibilityChanged() override { SyncEffects(); }
    void OnInstancePathsChanged() override { SyncEffects(); }
    void OnNodeItDependsOnChanged(CMapNode*) override { RestartEffects(); }
    bool MovesByItself() const override { return true; }
    void UpdateFrame(float seconds) override;
    int GetTransformCapabilities() const override { return 3; }

private:
    const CMapGameDataNode* GetEntity() const;
    CMapNode* FindTarget(int index);
    CMapNode* FindSnapshotNode() const;
    std::vector<CMapInstancePath> GetPlaces() const; // where it is seen
    void SyncEffects();
    void RestartEffects();
    void FindTargetsAgain();

    struct Effect {
        CMapInstancePath path;
        std::unique_ptr<IMapParticleEffect> effect; // null: there is no such particle system
    };
    CUtlString m_EffectKey;
    CResourceName m_Definition;
    std::vector<Effect> m_Effects;
    std::map<int, DmElementHandle_t> m_Targets; // of control points, since the keys last changed
};
