// Lights that are points, cones or parallel rays.

#include "iface/application.h"
#include "iface/globals.h"
#include "iface/scenesystem.h"
#include "mapdoc/lights/lightkeys.h"
#include "mapdoc/lights/lights.h"
#include "morv0/keyvalues.h"

namespace {

// Reads a point, spot, directional or orthographic light entity into a description in world space,
// with its bake and render settings. ReadMapLight leads: the class name decides the type, the type
// decides which keys count, and another class gives an empty result, on which BuildBarnLights goes
// on to area lights. The bake mode takes two steps, ReadLightBakeSettings for the game's setting
// and ReconcileBakeMode for the index. FinalizeEntityLight comes last, when the fields are filled
// in.
struct EntityLightKeys_t {
    FIELDS(EntityLightKeys_t)
    FIELD(float, m_flBrightness, 1, .key = "brightness")
    FIELD(float, m_flBrightnessScale, 1, .key = "brightnessscale")
    FIELD(bool, m_bUseSecondaryColor, false, .key = "use_secondary_color")
    FIELD(float, m_flConstantAttenuation, 0, .key = "attenuation0")
    FIELD(float, m_flLinearAttenuation, 0, .key = "attenuation1")
    FIELD(float, m_flQuadraticAttenuation, 1, .key = "attenuation2")
    FIELD(float, m_flRange, 1024, .key = "range")
    FIELD(float, m_flFalloff, 0, .key = "falloff")
    FIELD(float, m_flInnerConeAngle, 45, .key = "innerconeangle")
    FIELD(float, m_flOuterConeAngle, 45, .key = "outerconeangle")
    FIELD(CUtlString, m_Cookie, {}, .key = "lightcookie")
    FIELD(bool, m_bBakedLightIndexing, true, .key = "baked_light_indexing")
    FIELD(float, m_flCapsuleLength, 0, .key = "capsule_length")
    FIELD(float, m_flAngularDiameter, 0, .key = "angulardiameter")
    FIELD(float, m_flSourceRadius, 0, .key = "lightsourceradius")
    FIELD(float, m_flOrthoWidth, 512, .key = "ortholightwidth")
    FIELD(float, m_flOrthoHeight, 512, .key = "ortholightheight")
    END_FIELDS
};

} // namespace

CLASS(LightBakeSettings_t, void)
CLASS(LightRenderKeys_t, void)
CLASS(EntityLightKeys_t, void)

// Some games bake no direct light, whatever their lights say.
static bool BakesDirectLight() {
    // Without an application, a config or the key, direct light is baked; a value of 0 or less
    // turns it off.
    const KeyValues* config = g_pApplication ? g_pApplication->GetGameConfig() : nullptr;
    return !config || config->GetInt("WorldRenderer/DirectLightBaking", 1) > 0;
}

LightBakeSettings_t ReadLightBakeSettings(const CMapGameDataNode& light) {
    auto settings = ReadEntityKeys<LightBakeSettings_t>(light);
    if (!BakesDirectLight()) {
        // Mode 0 stays 0 here and any other becomes 2. The shadow index from the keys is dropped
        // in both cases.
        if (settings.m_nDirectLight) settings.m_nDirectLight = 2;
        settings.m_nBakedShadowIndex = -1;
    }
    return settings;
}

EntityLightType_t GetEntityLightType(const CMapGameDataNode& light) {
    // Compared without regard to case. A capsule counts as a point, and ReadMapLight tells it
    // apart by m_bCapsule. An area light class added here would no longer reach the area code of
    // BuildBarnLights, which tries ReadMapLight first.
    static constexpr std::pair<const char*, EntityLightType_t> kTypes[] = {
        {"light_omni", EntityLightType_t::Point},
        {"light_capsule", EntityLightType_t::Point},
        {"light_spot", EntityLightType_t::Spot},
        {"light_directional", EntityLightType_t::Directional},
        {"light_environment", EntityLightType_t::Directional},
        {"light_ortho", EntityLightType_t::Orthographic}};
    for (const auto& [gameClass, type] : kTypes)
        if (!K_stricmp_fast(gameClass, light.GetGameClassName())) return type;
    return EntityLightType_t::None;
}

int FindLightCookie(const char* name) {
    // The name must not be null, as its first character is read. -1 stands for no cookie, for an
    // empty name as well as without a scene system, and CLightHelper::Render tests for it.
    return *name && g_pSceneSystem ? g_pSceneSystem->FindOrAddLightCookie(name) : -1;
}

// Lights that are baked are known to the game by an index, unless they say otherwise.
static void ReconcileBakeMode(MapLight_t& light, bool usesIndex) {
    int& mode = light.bake.m_nDirectLight;
    // Unlike in ReadLightBakeSettings, 0 becomes 2 as well. usesBakedLightIndex keeps what it had
    // in the new MapLight_t.
    if (!BakesDirectLight()) {
        mode = 2;
        return;
    }
    // Must come before the mode changes, since it asks for the mode as it was read. With an index,
    // 1 becomes 3 and sets the flag, while a 3 stays with the flag clear. Without one, 3 becomes
    // 1. 0 and 2 stay as they are.
    light.usesBakedLightIndex = mode == 1 && usesIndex;
    if (mode == 1 && usesIndex)
        mode = 3;
    else if (mode == 3 && !usesIndex)
        mode = 1;
}

static void FitShadowTexture(MapLight_t& light) {
    LightRenderKeys_t& render = light.render;
    if (render.m_nShadowTextureWidth == 0) render.m_nShadowTextureWidth = 2048;
    // The texture takes the proportions of the light, and the height from the keys is overwritten:
    // a width of 2048 for a light of 512 by 256 gives 2048 / 512 * 256 = 1024. The width is not
    // adjusted when the height meets a limit.
    const float height = render.m_nShadowTextureWidth / light.light.m_flOrthoWidth * light.light.m_flOrthoHeight;
    render.m_nShadowTextureHeight = int(std::clamp(height, 1.0f, 16384.0f));
}

std::optional<MapLight_t> ReadMapLight(const CMapGameDataNode& entity, const matrix3x4_t& place) {
    MapLight_t result{};
    EntityLightDesc_t& light = result.light;
    light.m_nType = GetEntityLightType(entity);
    if (light.m_nType == EntityLightType_t::None) return {};
    const auto isOfClass = [&](const char* name) { return !K_stricmp_fast(entity.GetGameClassName(), name); };
    const bool isPoint = light.m_nType == EntityLightType_t::Point, isSpot = light.m_nType == EntityLightType_t::Spot;
    const bool isDirectional = light.m_nType == EntityLightType_t::Directional;
    const bool isOrtho = light.m_nType == EntityLightType_t::Orthographic;
    light.m_bCapsule = isOfClass("light_capsule");

    const auto keys = ReadEntityKeys<EntityLightKeys_t>(entity);
    result.bake = ReadLightBakeSettings(entity);
    result.render = ReadEntityKeys<LightRenderKeys_t>(entity);
    // The text is asked for because the number read above does not show whether the key was there.
    // A written 0 is kept; a missing or empty key gets the default.
    if (const char* text = entity.GetKeyValue("numcascades"); !text || !*text)
        result.render.m_nCascades = isOfClass("light_environment") ? 3 : 1;
    // Capsules cast no shadows whatever their key says, so BuildBarnLights does not split them
    // either.
    result.castsShadows = !light.m_bCapsule && result.bake.m_nCastShadows;

    const float brightness = keys.m_flBrightness * keys.m_flBrightnessScale;
    light.m_vColor = SrgbColorToLinear(entity.GetKeyValueColor("color")) * brightness;
    // Two uses of one field: for a capsule a second color, its own if the keys ask for it, and for
    // other lights their color scaled for bounced light.
    light.m_vSecondaryColor = !light.m_bCapsule ? light.m_vColor * result.bake.m_flBounceScale
                              : keys.m_bUseSecondaryColor
                                  ? SrgbColorToLinear(entity.GetKeyValueColor("secondary_color")) * brightness
                                  : light.m_vColor;
    light.m_flRange = std::clamp(keys.m_flRange, 1.0f, 56755.84f);
    light.m_flFalloff = keys.m_flFalloff;
    light.m_flInnerConeAngle = light.m_bCapsule ? 0 : keys.m_flInnerConeAngle;
    light.m_flOuterConeAngle = light.m_bCapsule ? 0 : keys.m_flOuterConeAngle;
    light.m_nCookie = FindLightCookie(keys.m_Cookie.c_str());
    ReconcileBakeMode(result, keys.m_bBakedLightIndexing);

    matrix3x4_t toWorld;
    ConcatTransforms(place, entity.GetTransformMatrix(), toWorld);
    light.m_vPosition = toWorld.Position();
    // A directional light stores the way towards its source, against the x axis; GetPlace turns it
    // back for drawing.
    light.m_vDirection = isDirectional ? -toWorld.Column(0) : toWorld.Column(0);
    // A capsule's length travels as the length of this vector, and CLightHelper::Render reads it
    // from there, so it must not be normalized. A length of 0 leaves a zero vector, which GetPlace
    // has to cope with.
    light.m_vUp = toWorld.Column(2) * (light.m_bCapsule ? keys.m_flCapsuleLength : 1);

    if (isPoint || isSpot)
        SetEntityLightAttenuation(
            light, keys.m_flQuadraticAttenuation, keys.m_flLinearAttenuation, keys.m_flConstantAttenuation);
    if ((isPoint && !light.m_bCapsule) || isSpot) SetEntityLightSourceRadius(light, keys.m_flSourceRadius);
    if (isDirectional || isOrtho) SetEntityLightAngularDiameter(light, keys.m_flAngularDiameter);
    if (isOrtho) {
        // At least 1, and set before FitShadowTexture, which divides by the width.
        light.m_flOrthoWidth = std::max(keys.m_flOrthoWidth, 1.0f);
        light.m_flOrthoHeight = std::max(keys.m_flOrthoHeight, 1.0f);
        FitShadowTexture(result);
    }
    FinalizeEntityLight(light, 0);
    return result;
}
