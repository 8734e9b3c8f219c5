/*
 * Answers how a light looks in a viewport and what colours the sky gives, from the keys of the
 * entity a helper belongs to. Changed keys arrive in OnKeyValueChanged, which stores them in the
 * helper. GetPreview also reads the light itself from the entity through ReadMapLight at each
 * call, then adapts that copy. Flicker is worked out apart from the preview, by GetBrightness from
 * a pattern and a time.
 */
#include "mapdoc/lights/lighthelpers.h"

#include "fgdlib/gamedata.h"
#include "mapdoc/gamedata/fieldtext.h"
#include "mapdoc/mapconvars.h"
#include "morv0/parse.h"

CLASS(LightPreviewKeys_t, void)
CLASS(SkyLightKeys_t, void)

// --- Lights ---------------------------------------------------------------------------------------------

const char* GetLightStylePattern(int style) {
    static constexpr const char* kPatterns[] = {"m",
                                                "mmnmmommommnonmmonqnmmo",
                                                "abcdefghijklmnopqrstuvwxyzyxwvutsrqponmlkjihgfedcba",
                                                "mmmmmaaaaammmmmaaaaaabcdefgabcdefg",
                                                "mamamamamama",
                                                "jklmnopqrstuvwxyzyxwvutsrqponmlkj",
                                                "nmonqnmomnmomomno",
                                                "mmmaaaabcdefgmmmmaaaammmaamm",
                                                "mmmaaammmaaammmabcdefaaaammmmabcdefmmmaaaa",
                                                "aaaaaaaazzzzzzzz",
                                                "mmamammmmammamamaaamammma",
                                                "abcdefghijklmnopqrrqponmlkjihgfedcba"};
    // A style outside 0 to 11 gives an empty pattern, which GetLightPatternBrightness takes as
    // steady full brightness.
    return style >= 0 && style < int(std::size(kPatterns)) ? kPatterns[style] : "";
}

// Blends from one letter to the next. With "az" at 0.05 seconds, t is 0.5, so the result lies
// halfway between 0 and 25/12, at about 1.04.
float GetLightPatternBrightness(TextView pattern, float time) {
    const std::string_view letters = pattern;
    if (letters.empty()) return 1;
    // Times below 0 count as 0, which keeps the index into the letters from going negative.
    const double t = std::max(double(time), 0.0) * 10, letter = std::floor(t);
    const auto brightness = [&](double i) {
        // The index wraps, so the last letter blends into the first. Characters that sort before
        // "a", such as capitals and blanks, count as dark.
        return std::max(letters[size_t(std::fmod(i, double(letters.size())))] - 'a', 0) / 12.0;
    };
    return float(std::lerp(brightness(letter), brightness(letter + 1), t - letter));
}

LightFade_t GetLightFade(float minDistance, float maxDistance) {
    // Written as a negation so that NaN means no fade as well.
    if (!(maxDistance > 0)) return {};
    const auto limit = [](float distance) { return distance >= 1e10f ? FLT_MAX : distance; };
    // A start of -200 with an end of 150 would fall at -50 and is raised to 0.
    return {limit(minDistance < 0 ? std::max(minDistance + maxDistance, 0.0f) : minDistance), limit(maxDistance)};
}

void CLightHelper::OnKeyValueChanged(const char* name, const char* value) {
    SetKeyFromText(m_Keys, name, value);
    GetOwnerNode()->InvalidateRenderables(); // most keys are read when the light is shown
}

// The first two styles only flicker when a pattern says so.
float CLightHelper::GetBrightness(float time) const {
    if (!m_Keys.m_Pattern.IsEmpty()) return GetLightPatternBrightness(m_Keys.m_Pattern, time);
    return m_Keys.m_nStyle < 2 ? 1 : GetLightPatternBrightness(GetLightStylePattern(m_Keys.m_nStyle), time);
}

std::optional<MapLight_t> CLightHelper::GetPreview(const matrix3x4_t& place) const {
    const auto* entity = ElementCast<CMapGameDataNode>(GetOwnerNode());
    std::optional<MapLight_t> light = entity && m_Keys.m_bEnabled ? ReadMapLight(*entity, place) : std::nullopt;
    if (!light || light->bake.m_nDirectLight == 0) return {};
    // Done before baked lights are told apart, so it holds for dynamic ones too.
    if (int& fog = light->render.m_nFogLighting; fog == 1 || fog == 3)
        ++fog; // each baked way is followed by the same one for dynamic lights
    if (!light->bake.IsDirectLightBaked()) return light;
    light->bake.m_nDirectLight = 2;
    int &width = light->render.m_nShadowTextureWidth, &height = light->render.m_nShadowTextureHeight;
    const int defaultSize = light->light.m_nType == EntityLightType_t::Point ? 256 : 512;
    if (width < 1) width = defaultSize;
    if (height < 1) height = defaultSize;
    // Both sides are halved together to keep their ratio: 4096 by 1024 becomes 512 by 128 after
    // three rounds. The lower limit of 1 keeps a very narrow side from reaching 0.
    while (std::max(width, height) > 512) {
        width = std::max(width / 2, 1);
        height = std::max(height / 2, 1);
    }
    return light;
}

std::optional<LightTruncation_t> FindLightTruncation(const EntityLightDesc_t& light) {
    constexpr float kVisible = 0.001f;
    if (light.m_nType != EntityLightType_t::Point && light.m_nType != EntityLightType_t::Spot) return {};
    const float range = light.m_flRange, attenuation = light.m_flQuadraticAttenuation * range * range +
                                                       light.m_flLinearAttenuation * range +
                                                       light.m_flConstantAttenuation;
    // The luminance of the colour, divided by the attenuation at the range's end. With a luminance
    // of 5, a range of 10 and a quadratic factor of 1 alone, this is 5 / 100 = 0.05, well above
    // kVisible.
    const float brightness = DotProduct(light.m_vColor, {0.2126f, 0.7152f, 0.0722f}) / attenuation;
    // The negation also turns away NaN, which a black light without attenuation gives as 0 / 0.
    if (!(brightness > kVisible)) return {};
    EntityLightDesc_t unlimited = light;
    unlimited.m_flRangeNormalizer = 0; // else it ends within its range, whatever that is
    // The cap comes before the cast, because converting a float that int can't hold is undefined.
    return LightTruncation_t{brightness, int(std::min(EntityLightRangeForThreshold(unlimited, kVisible), 1e9f))};
}

std::optional<LightTruncation_t> CLightHelper::GetTruncation() const {
    const auto* entity = ElementCast<CMapGameDataNode>(GetOwnerNode());
    // The cheap tests come first, so the entity's keys are read just for a selected light with the
    // variable on.
    if (!entity || !entity->IsSelected() || !tolmer_show_light_truncation_error.Get()) return {};
    const std::optional<MapLight_t> light = ReadMapLight(*entity);
    return light ? FindLightTruncation(light->light) : std::nullopt;
}

// --- The sky --------------------------------------------------------------------------------------------

static Color ReadColor(const char* text) {
    if (!*text) return {};
    // Alpha starts out opaque for text that names three channels.
    int channels[]{0, 0, 0, 255};
    ScanInts(text, channels);
    return {uint8_t(channels[0]), uint8_t(channels[1]), uint8_t(channels[2]), uint8_t(channels[3])};
}

// The two colours aren't fields of SkyLightKeys_t and are parsed here; other keys go to the
// declared fields.
void CBakeSkyLightHelper::OnKeyValueChanged(const char* name, const char* value) {
    if (!K_stricmp_fast(name, "skycolor"))
        m_SkyColor = ReadColor(value);
    else if (!K_stricmp_fast(name, "skyambientbounce"))
        m_AmbientBounce = ReadColor(value);
    else
        SetKeyFromText(m_Keys, name, value);
}

Vector CBakeSkyLightHelper::GetAmbientColor() const {
    // Red at full strength with an intensity of 2 and a scale of 3 gives (6, 0, 0).
    return SrgbColorToLinear(m_SkyColor) * (m_Keys.m_flIntensity * m_Keys.m_flBrightnessScale);
}
Vector4D CBakeSkyLightHelper::GetAmbientBounceColor() const {
    const Vector color = SrgbColorToLinear(m_AmbientBounce);
    // Alpha is an amount and not a colour, so it is scaled without the sRGB curve: 51 becomes 0.2.
    return {color.x, color.y, color.z, m_AmbientBounce.a / 255.0f};
}

// --- For the game's data --------------------------------------------------------------------------------

std::unique_ptr<CBaseHelper> CreateLightHelper(const CFGDClassHelper&, CMapNode&) {
    return std::make_unique<CLightHelper>();
}
std::unique_ptr<CBaseHelper> CreateBakeSkyLightHelper(const CFGDClassHelper&, CMapNode&) {
    return std::make_unique<CBakeSkyLightHelper>();
}
