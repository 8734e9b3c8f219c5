#pragma once

#include "mathlib/color.h"
#include "mathlib/quaternion.h"

#include <cstdint>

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

class ISceneSystem {
public:
    static constexpr const char* VERSION = "SceneSystem_002";

    // The texture behind the cookie number of a light; null when there is none.
    virtual const ResourceBinding_t* GetLightCookieTexture(int32_t cookie) = 0;
    // The number of a texture, or of a cookie that the renderer has by that name. -1: it has neither.
    virtual int32_t FindOrAddLightCookie(const char* /*name*/) { return -1; }
    // The host's own, for as long as it runs; null when it has none.
    virtual IDebugVisualizer* GetDebugVisualizer() { return nullptr; }

protected:
    ~ISceneSystem() = default;
};
