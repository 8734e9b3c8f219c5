#pragma once
// What the host draws: objects in worlds, which its views show, and lines and texts that explain something.

#include "mathlib/color.h"
#include "mathlib/quaternion.h"

#include <cstdint>
#include <memory>
#include <span>

class CSceneObject;
struct ResourceBinding_t;

// Draws into the scene, for as many seconds as each call says; 0 is one frame.
class IDebugVisualizer {
public:
    virtual void Line(const Vector& from, const Vector& to, Color color, double duration) = 0;
    virtual void Box(const Vector& center, const Vector& mins, const Vector& maxs, const Quaternion& orientation,
                     Color color, double duration) = 0;
    virtual void Sphere(const Vector& center, float radius, Color color, double duration) = 0;
    virtual void Text(const Vector& position, const char* text, Color color, double duration) = 0;
    virtual void Axis(const matrix3x4_t& transform, float size, double duration) = 0;
    virtual void Arrow(const Vector& from, const Vector& to, const Vector& up, float size, Color color,
                       double duration) = 0;

protected:
    ~IDebugVisualizer() = default;
};

// Which views show a world, and for what. A view has worlds of its own from SCENEWORLD_SCREEN on.
enum SceneWorldKind_t : int32_t {
    SCENEWORLD_MAIN = 0,
    SCENEWORLD_DIRECT_LIGHT = 1,
    SCENEWORLD_INDIRECT_LIGHT = 2,
    SCENEWORLD_PARTICLES = 3,
    SCENEWORLD_SCREEN = 4, // in pixels
    SCENEWORLD_TOOLS = 5,  // all that tools draw
    SCENEWORLD_HIGHLIGHTS = 6,
    SCENEWORLD_KIND_COUNT = 7,
};

class ISceneWorld {
public:
    virtual const char* GetName() const = 0;
    virtual SceneWorldKind_t GetKind() const = 0;
    // In the order in which they came. The next change of the world ends the span.
    virtual std::span<CSceneObject* const> GetObjects() const = 0;

protected:
    ~ISceneWorld() = default;
};

enum class SceneObjectChange : int32_t { Transform, Flags, Layer, Attributes, Vertices };

class ISceneSystem {
public:
    static constexpr const char* VERSION = "SceneSystem_002";

    // The texture behind the cookie number of a light; null when there is none.
    virtual const ResourceBinding_t* GetLightCookieTexture(int32_t cookie) = 0;
    // The number of a texture, or of a cookie that the renderer has by that name. -1: it has neither.
    virtual int32_t FindOrAddLightCookie(const char* /*name*/) { return -1; }
    // The host's own, for as long as it runs; null when it has none.
    virtual IDebugVisualizer* GetDebugVisualizer() { return nullptr; }

    // Null when the host has no scenes. Releasing a world deletes what is still in it.
    virtual ISceneWorld* CreateSceneWorld(const char* /*name*/, SceneWorldKind_t /*kind*/) { return nullptr; }
    virtual void ReleaseSceneWorld(ISceneWorld* /*world*/) {}
    // Returns the object, which stays until it is deleted, or its world is released. These may be called from any
    // thread, as long as no picture is drawn.
    virtual CSceneObject* AddObject(std::shared_ptr<CSceneObject> /*object*/, ISceneWorld* /*world*/) {
        return nullptr;
    }
    virtual void DeleteObject(CSceneObject* /*object*/) {}
    virtual void ObjectChanged(CSceneObject& /*object*/, SceneObjectChange /*what*/) {}

protected:
    ~ISceneSystem() = default;
};
