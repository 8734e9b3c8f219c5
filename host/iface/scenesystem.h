#pragma once

#include <cstdint>

struct ResourceBinding_t;

class ISceneSystem {
public:
    static constexpr const char* VERSION = "SceneSystem_002";

    // The texture behind the cookie number of a light; null when there is none.
    virtual const ResourceBinding_t* GetLightCookieTexture(int32_t cookie) = 0;
    // The number of a texture, or of a cookie that the renderer has by that name. -1: it has neither.
    virtual int32_t FindOrAddLightCookie(const char* /*name*/) { return -1; }

protected:
    ~ISceneSystem() = default;
};
