#pragma once
// What a light baker is told about a scene: its triangles, materials, lights and sky.
//
//   CPathTraceSceneInfoBase scene;
//   scene.SetRayTracingEnvironment(&environment);
//   scene.AddLight(light, PATHTRACE_BOUNCE | PATHTRACE_CAST_SHADOWS);
//   if (!scene.LoadSky("skies/noon.kmat", 32)) scene.SetSkyColors(blue, grey);
//   scene.ApplySkyAmbientBounce(groundColor); // once the lights and the sky are final
//   scene.LoadLightCookies();
//
// Textures, materials and cookies come from the host. What it can't give is logged, and left out.

#include "bitmap/floatbitmap.h"
#include "maplights/barnlight.h"
#include "morv0/text.h"
#include "pathtrace/materiallookup.h"

#include <array>
#include <map>
#include <optional>

enum PathTraceLightMode_t : uint8_t {
    PATHTRACE_BOUNCE = 1, // the light that surfaces send on is baked
    PATHTRACE_DIRECT = 6, // its direct light is baked
    PATHTRACE_CAST_SHADOWS = 8,
};
inline constexpr uint8_t PATHTRACE_NO_SHADOW_INDEX = 255;

struct PathTraceLight_t {
    BarnLightDesc_t desc;
    uint8_t mode = 0;
    // Which baked shadow the light has, 0 to 7, and its place among the lights that share it.
    uint8_t shadowIndex = PATHTRACE_NO_SHADOW_INDEX, shadowOrder = PATHTRACE_NO_SHADOW_INDEX;
    Vector volumeMin, volumeMax; // the box around what it can light

    bool IsDirectional() const; // infinitely far away, for the whole scene
};

class CPathTraceSceneInfoBase {
public:
    CUtlVector<PathTraceLight_t> m_Lights;
    std::map<int32_t, FloatBitMap_t> m_Cookies; // by the cookie numbers of the lights, linear

    uint8_t m_nAmbientOcclusionMode = 0;
    std::array<float, 3> m_AmbientOcclusionValues{};
    uint8_t m_nAmbientOcclusionFlag = 0;

    Vector m_vSkyColorUpper, m_vSkyColorLower;
    std::optional<FloatBitMap_t> m_Sky; // twice as wide as high; skytexture.h says which texel lies where
    matrix3x4_t m_SkyTransform;         // from the sky's directions to those of the world
    float m_flSkyDirectScale = 0, m_flSkyBounceScale = 0;

    float m_flSceneDiagonal = 0;
    Vector m_vSceneCenter;
    Vector m_vBoundsMin{1, 1, 1}, m_vBoundsMax{-1, -1, -1}; // empty; the first environment fills them unless you do
    const RayTracingEnvironment* m_pEnvironment = nullptr;
    CPathTraceMaterialLookup m_Materials;

    // The triangles' user values are the resources of their materials.
    void SetRayTracingEnvironment(const RayTracingEnvironment* environment);
    // Without a mode there is nothing to bake, and the light is left out.
    void AddLight(const BarnLightDesc_t& light, uint8_t mode, uint8_t shadowIndex = PATHTRACE_NO_SHADOW_INDEX);
    void SetAmbientOcclusion(uint8_t mode, float value0, float value1, float value2, uint8_t flag);

    void SetSkyColors(const Vector& upper, const Vector& lower) { m_vSkyColorUpper = upper, m_vSkyColorLower = lower; }
    void SetSkyTransform(const matrix3x4_t& transform) { m_SkyTransform = transform; }
    // A sky material or an image. What is brighter than the threshold is taken for the sun and removed. False, and
    // there is no picture of the sky, when that fails.
    bool LoadSky(TextView name, float sunThreshold);
    void ScaleSkyColor(const Vector& scale);
    // Lights the lower half of the sky with what the ground sends back: xyz is the ground's colour, w how much of the
    // lower half it takes.
    void ApplySkyAmbientBounce(const Vector4D& bounce);

    void LoadLightCookies();

private:
    std::array<uint8_t, 8> m_ShadowIndexCounts{};
};
