#pragma once
// Pictures of what light baking has made for an entity, such as a cube map.
//
// Who can draw such things has a factory under the name by which the game's data ask for it, for as long as it lives:
//
//     g_BakePreviewFactories["env_cubemap_preview"] = this;

#include <map>
#include <memory>
#include <string>

class CSceneObject;
class ISceneWorld;
class KeyValues3;
struct matrix3x4_t;

class IBakePreviewObject {
public:
    virtual ~IBakePreviewObject() = default;
    // The entity's keys with the baked resource. Before each call of the next one.
    virtual void ApplyParameters(const KeyValues3& parameters) = 0;
    // In the world already; the caller deletes it. Null when there is nothing to show.
    virtual CSceneObject* CreateSceneObject(const matrix3x4_t& place, ISceneWorld* world) = 0;
    virtual bool FollowsTransform() const = 0; // moves with the entity, without being made again
};

class IBakePreviewFactory {
public:
    virtual std::unique_ptr<IBakePreviewObject> CreatePreviewObject() = 0; // may be null

protected:
    ~IBakePreviewFactory() = default;
};

inline std::map<std::string, IBakePreviewFactory*> g_BakePreviewFactories;
