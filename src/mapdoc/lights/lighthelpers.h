#pragma once
// What lights look like in a viewport, and what the map's sky is.

#include "iface/scenesystem.h"
#include "mapdoc/helper.h"
#include "mapdoc/lights/lights.h"

#include <array>

class CLightSceneObject;

// --- Lights ---------------------------------------------------------------------------------------------

// How bright a light is at a time in seconds: ten letters a second, "a" is dark and "m" as bright as the light.
float GetLightPatternBrightness(TextView pattern, float time);
const char* GetLightStylePattern(int style); // of the game's twelve styles; "" for others

// From where to where a light fades out with the distance. FLT_MAX: it doesn't.
struct LightFade_t {
    float start = FLT_MAX, end = FLT_MAX;
    bool operator==(const LightFade_t&) const = default;
};
LightFade_t GetLightFade(float minDistance, float maxDistance); // a start below 0 counts back from the end

struct LightPreviewKeys_t {
    FIELDS(LightPreviewKeys_t)
    FIELD(int, m_nStyle, 0, .key = "style")
    FIELD(CUtlString, m_Pattern, {}, .key = "pattern") // in place of the style's
    FIELD(float, m_flFadeMinDist, -1, .key = "fademindist")
    FIELD(float, m_flFadeMaxDist, 0, .key = "fademaxdist")
    FIELD(float, m_flShadowFadeMinDist, -1, .key = "shadowfademindist")
    FIELD(float, m_flShadowFadeMaxDist, 0, .key = "shadowfademaxdist")
    FIELD(bool, m_bEnabled, true, .key = "enabled")
    FIELD(bool, m_bRenderToCubemaps, true, .key = "rendertocubemaps")
    FIELD(float, m_flMinRoughness, 0, .key = "minroughness")
    END_FIELDS
};

// How much light is left where the light's range ends.
struct LightTruncation_t {
    float brightness;
    int idealRange;
};
std::optional<LightTruncation_t> FindLightTruncation(const EntityLightDesc_t& light); // nothing when it can't be seen

// Shows the light of an entity: lightdrawing.cpp.
class CLightHelper final : public CBaseHelper {
public:
    const LightPreviewKeys_t& GetKeys() const { return m_Keys; }
    // As it is seen at that place. Baked lights shine as dynamic ones, with a small shadow texture, also into fog.
    // Nothing for lights that are off.
    std::optional<MapLight_t> GetPreview(const matrix3x4_t& place = g_MatrixIdentity) const;
    float GetBrightness(float time) const;
    // For selected lights, when the console variable tolmer_show_light_truncation_error is on.
    std::optional<LightTruncation_t> GetTruncation() const;

    void OnKeyValueChanged(const char* name, const char* value) override;
    bool ReachesWholeMap() const override { return true; }
    int GetTransformCapabilities() const override { return 3; } // it isn't scaled
    uint32_t GetSceneWorlds() const override { return DRAWN_BY_TOOLS | 1u << SCENEWORLD_DIRECT_LIGHT; }
    void Render(CToolRenderContext& context) override;
    bool MovesByItself() const override { return true; }
    void UpdateFrame(float seconds) override;

private:
    struct ShownLight_t {
        CLightSceneObject* object;
        Vector color;
        void SetBrightness(float brightness);
    };
    class Container;
    void DrawTruncation(CToolRenderContext& context) const;

    LightPreviewKeys_t m_Keys;
    float m_flTime = 0, m_flBrightness = 1;             // of the pattern
    std::vector<std::weak_ptr<ShownLight_t>> m_Shown{}; // each lasts as long as it is seen
};

// --- The sky --------------------------------------------------------------------------------------------

struct SkyLightKeys_t {
    FIELDS(SkyLightKeys_t)
    FIELD(float, m_flIntensity, 0, .key = "skyintensity")
    FIELD(CUtlString, m_Texture, {}, .key = "skytexture")
    FIELD(float, m_flTextureScale, 1, .key = "skytexturescale")
    FIELD(float, m_flBrightnessScale, 1, .key = "brightnessscale")
    FIELD(float, m_flSunLightMinBrightness, 32, .key = "sunlightminbrightness")
    FIELD(bool, m_bDirectLight, true, .key = "skydirectlight")
    FIELD(bool, m_bBounceLight, true, .key = "skybouncelight")
    FIELD(float, m_flBounceScale, 1, .key = "skybouncescale")
    END_FIELDS
};

class CBakeSkyLightHelper final : public CBaseHelper {
public:
    const SkyLightKeys_t& GetKeys() const { return m_Keys; }
    Vector GetAmbientColor() const;         // linear
    Vector4D GetAmbientBounceColor() const; // w: how much of it there is
    float GetBounceScale() const {
        return m_Keys.m_bBounceLight ? m_Keys.m_flBounceScale * m_Keys.m_flBrightnessScale : 0;
    }
    float GetDirectScale() const { return m_Keys.m_bDirectLight ? m_Keys.m_flBrightnessScale : 0; }
    float GetTextureBrightness() const { return m_Keys.m_flBrightnessScale * m_Keys.m_flTextureScale; }

    void OnKeyValueChanged(const char* name, const char* value) override;

private:
    SkyLightKeys_t m_Keys;
    Color m_SkyColor{}, m_AmbientBounce{};
};

// These two belong to who draws maps, which attaches them to entities. Baking reads what they hold.
class CSkyboxHelper : public CBaseHelper {
public:
    Vector m_vTint{1, 1, 1};
    float m_flTintScale = 1;
};
class CBakeAmbientOcclusionHelper : public CBaseHelper {
public:
    uint8_t m_nMode = 0, m_nFlag = 0; // as in CPathTraceSceneInfoBase::SetAmbientOcclusion
    std::array<float, 3> m_Values{};
};

// The first one that is visible in a tree of nodes; null when there is none.
template <class Helper> const Helper* FindHelperInTree(const CMapNode& root) {
    if (const auto* own = root.FindHelper<Helper>()) return own;
    for (const CMapNode* node : root.GetAllChildren())
        if (const auto* helper = node->IsVisible() ? node->FindHelper<Helper>() : nullptr) return helper;
    return nullptr;
}
