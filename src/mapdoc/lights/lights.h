#pragma once
// What the light entities of a map say, for previews and light baking.
//
//     for (const LightInstance_t& light : CollectLightInstances(*world))
//         for (const BarnLightDesc_t& desc : BuildBarnLights(*light.entity, light.path)) scene.AddLight(desc, …);

#include "mapdoc/instances/instance.h"
#include "maplights/barnlight.h"
#include "maplights/entitylight.h"
#include "mathlib/boxes.h"

#include <cfloat>

// Which part of the light is baked, and what an earlier build has found out about it.
struct LightBakeSettings_t {
    FIELDS(LightBakeSettings_t)
    FIELD(int, m_nDirectLight, 2, .key = "directlight") // 1 and 3: baked; 2: dynamic; 0: none
    FIELD(int, m_nBounceLight, 1, .key = "bouncelight")
    FIELD(float, m_flBounceScale, 1, .key = "bouncescale")
    FIELD(int, m_nCastShadows, 0, .key = "castshadows")
    FIELD(int, m_nBakedShadowIndex, -1, .key = "bakedshadowindex") // -1: none
    FIELD(int, m_nShadowPriority, -1, .key = "shadowpriority")
    FIELD(bool, m_bPrecomputedFieldsValid, false, .key = "precomputedfieldsvalid") // else the rest says nothing
    FIELD(QAngle, m_angObbAngles, {}, .key = "precomputedobbangles")
    FIELD(Vector, m_vObbOrigin, {}, .key = "precomputedobborigin")
    FIELD(Vector, m_vObbExtent, {}, .key = "precomputedobbextent")
    FIELD(Vector, m_vBoundsMins, {}, .key = "precomputedboundsmins")
    FIELD(Vector, m_vBoundsMaxs, {}, .key = "precomputedboundsmaxs")
    FIELD(float, m_flMaxRange, -1, .key = "precomputedmaxrange")
    FIELD(float, m_flMinRange, -1, .key = "precomputedminrange")
    END_FIELDS

    bool IsDirectLightBaked() const { return m_nDirectLight == 1 || m_nDirectLight == 3; }
};
LightBakeSettings_t ReadLightBakeSettings(const CMapGameDataNode& light);

// Keys that only renderers read.
struct LightRenderKeys_t {
    FIELDS(LightRenderKeys_t)
    FIELD(int, m_nShadowTextureWidth, 0, .key = "shadowtexturewidth") // in texels; 0: the renderer chooses
    FIELD(int, m_nShadowTextureHeight, 0, .key = "shadowtextureheight")
    FIELD(int, m_nCascades, 0, .key = "numcascades")
    FIELD(int, m_nCascadeRenderStaticObjects, -1, .key = "cascaderenderstaticobj")
    FIELD(float, m_flCascadeCrossfade, 0.1f, .key = "cascadecrossfade")
    FIELD(float, m_flCascadeDistanceFade, 0.05f, .key = "cascadedistancefade")
    FIELD(float, m_flCascadeDistance0, 0, .key = "shadowcascadedistance0")
    FIELD(float, m_flCascadeDistance1, 0, .key = "shadowcascadedistance1")
    FIELD(float, m_flCascadeDistance2, 0, .key = "shadowcascadedistance2")
    FIELD(float, m_flCascadeDistance3, 0, .key = "shadowcascadedistance3")
    FIELD(float, m_flCascadeResolution0, 0, .key = "shadowcascaderesolution0")
    FIELD(float, m_flCascadeResolution1, 0, .key = "shadowcascaderesolution1")
    FIELD(float, m_flCascadeResolution2, 0, .key = "shadowcascaderesolution2")
    FIELD(float, m_flCascadeResolution3, 0, .key = "shadowcascaderesolution3")
    FIELD(int, m_nRenderDiffuse, 1, .key = "renderdiffuse")
    FIELD(int, m_nRenderSpecular, 1, .key = "renderspecular") // only 1 is on
    FIELD(int, m_nRenderTransmissive, 1, .key = "rendertransmissive")
    FIELD(int, m_nFogLighting, 0, .key = "fog_lighting")
    FIELD(float, m_flFogContributionStrength, 0, .key = "fogcontributionstrength")
    END_FIELDS
};

// A point, capsule, spot, directional or orthographic light.
struct MapLight_t {
    EntityLightDesc_t light;
    LightBakeSettings_t bake; // whose direct light is 3 when the game knows it by an index, whatever the key says
    LightRenderKeys_t render;
    bool castsShadows = false;
    bool usesBakedLightIndex = false;
};
EntityLightType_t GetEntityLightType(const CMapGameDataNode& light);
// Nothing for other entities. The matrix leads from the world to where the light is seen.
std::optional<MapLight_t> ReadMapLight(const CMapGameDataNode& light, const matrix3x4_t& place = g_MatrixIdentity);

// Any light, as it stands in the world. With `cubeFaces`, one that shines wide is made of several.
std::vector<BarnLightDesc_t> BuildBarnLights(const CMapGameDataNode& light, const CMapInstancePath& path = {},
                                             bool cubeFaces = false);
Vector ColorTemperatureToLinear(float kelvin);

struct LightInstance_t {
    CMapGameDataNode* entity;
    CMapInstancePath path;
};
// Each light of the world and its prefabs, once for each place where it is seen.
std::vector<LightInstance_t> CollectLightInstances(const CMapWorld& world);

// --- Where a light reaches ------------------------------------------------------------------------------

struct LightVolume_t {
    AABB_t bounds;
    OrientedBox_t box;                // the smallest that was found
    float minRange = 0, maxRange = 0; // of what is lit; both 0 for lights with an area
};
// Sends rays from the light into the scene. Nothing for lights without shadows and for those without an end. Several
// lights may be asked at once.
std::optional<LightVolume_t> ComputeLightVolume(const LightInstance_t& light, const RayTracingEnvironment& scene);
OrientedBox_t FitOrientedBox(std::span<const Vector> points);
