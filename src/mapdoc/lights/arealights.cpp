// Lights that have a size: a window, a panel, a ball or a tube.

#include "mapdoc/lights/lightkeys.h"
#include "mapdoc/lights/lights.h"
#include "maplights/barnlight_evaluation.h"
#include "maplights/barnlight_setup.h"

#include <numbers>

// Builds the list of barn light descriptions for one light entity at one instance path.
// BuildBarnLights first asks ReadMapLight; if that knows the entity as a point, cone or parallel
// light, its description is turned into barn lights, otherwise the area keys are read, clamped and
// handed to the maker for the entity's class. The makers work in the entity's own space and leave
// the move into the world to BuildBarnLights. GetBrightness brings five units to one scale by the
// Emitter that each maker fills in. CollectLightInstances finds the pairs of entity and path that
// can give lights.
static constexpr float kPi = std::numbers::pi_v<float>;
static constexpr float kPerLumen = 0.007957747f; // 1 / 40 pi

namespace {

// Keys as the map has them, not yet limited: BuildBarnLights clamps size and range before a maker
// sees them, and MakeBallLights clamps the angles. Of the brightness fields just one counts,
// picked by m_nBrightnessUnits.
struct AreaLightKeys_t {
    FIELDS(AreaLightKeys_t)
    FIELD(Vector, m_vSize, Vector(16, 16, 0.0625f), .key = "size_params")
    FIELD(float, m_flRange, 256, .key = "range")
    FIELD(Vector2D, m_vShear, {}, .key = "shear")
    FIELD(float, m_flNearSkirt, 0, .key = "skirt_near")
    FIELD(float, m_flFarSkirt, 0, .key = "skirt")
    FIELD(int, m_nColorMode, 0, .key = "colormode")
    FIELD(float, m_flColorTemperature, 0, .key = "colortemperature")
    FIELD(float, m_flWindowShape, 1, .key = "shape") // of a window: from a rectangle to an ellipse
    FIELD(float, m_flSoftX, 0.25f, .key = "soft_x")
    FIELD(float, m_flSoftY, 0.25f, .key = "soft_y")
    FIELD(CUtlString, m_Cookie, {}, .key = "lightcookie")
    FIELD(float, m_flOuterAngle, 180, .key = "outer_angle")
    FIELD(float, m_flInnerAngle, 180, .key = "inner_angle")
    FIELD(float, m_flBrightnessScale, 1, .key = "brightnessscale")
    FIELD(int, m_nBrightnessUnits, 0, .key = "brightness_units")
    FIELD(float, m_flExposure, 0, .key = "brightness")
    FIELD(float, m_flLumens, 0, .key = "brightness_lumens")
    FIELD(float, m_flNits, 0, .key = "brightness_nits")
    FIELD(float, m_flLegacyBrightness, 0, .key = "brightness_legacy")
    FIELD(float, m_flCandelas, 0, .key = "brightness_candelas")
    FIELD(int, m_nLuminaireShape, 0, .key = "luminaire_shape")
    FIELD(float, m_flLuminaireSize, 0, .key = "luminaire_size")
    FIELD(float, m_flLuminaireAnisotropy, 0, .key = "luminaire_anisotropy")
    END_FIELDS

    // What the units are measured by. An exposure and older values count from a distance of 100.
    struct Emitter {
        // The makers give solidAngle with kPerLumen already worked in. It is a divisor, so it must
        // not be 0.
        float legacyScale, solidAngle, area, candelaFactor;
    };
    float GetBrightness(const Emitter& emitter) const {
        switch (m_nBrightnessUnits) {
        // A power of two: an exposure of 0 gives the scale itself, 1 twice and -1 half of it. So
        // an entity without brightness keys still shines, while the other units start from 0 and
        // stay dark.
        case 0: return std::exp2(m_flExposure) * emitter.legacyScale;
        // 1000 lumens come to 40000 for a panel (divided by 0.025) and to 10000 for a full ball (4
        // pi * kPerLumen = 0.1): the wider the spread, the weaker the light in one direction.
        case 1: return m_flLumens / emitter.solidAngle;
        case 2: return m_flNits * emitter.area * 0.0020268299f / emitter.solidAngle;
        case 3: return m_flLegacyBrightness * emitter.legacyScale;
        // For panels and balls the angle cancels out: pi / 0.025 and solidAngle / (solidAngle *
        // kPerLumen) are both about 125.66 for one candela.
        case 4: return m_flCandelas * emitter.candelaFactor / emitter.solidAngle;
        default: return 0;
        }
    }
};

} // namespace

CLASS(AreaLightKeys_t, void)

Vector ColorTemperatureToLinear(float kelvin) {
    // The curves below work on hundreds of kelvin and give sRGB channels up to 255; a channel
    // without a curve stays full. At 6600, t is 66 and green comes to about 255.6, which is cut to
    // 255: white.
    const float t = kelvin * 0.01f;
    Vector color(255, 255, 255);
    if (t <= 66) {
        color.y = 99.4708f * std::log(t) - 161.11957f;
        // At t = 10 the logarithm is minus infinity and below that no number; at t = 19 the curve
        // is still just under 0. The loop at the end makes black of these.
        if (t < 66) color.z = 138.51773f * std::log(t - 10) - 305.0448f;
    } else {
        // Past 66 red and green fall while blue stays full: 10000 kelvin gives about 202, 218 and
        // 255. The base of the power is above 6 here, so it is well defined.
        color.x = 329.69873f * std::pow(t - 60, -0.13320476f);
        color.y = 288.12216f * std::pow(t - 60, -0.075514846f);
    }
    for (int i = 0; i < 3; ++i)
        color[i] = color[i] > 0 ? SrgbGammaToLinear(std::min(color[i], 255.0f) / 255) : 0; // no number: 0
    return color;
}

// A window in the middle of its light: it shines from behind through it.
static BarnLightDesc_t MakeBarnLight(const AreaLightKeys_t& keys, const Vector& color) {
    const BarnWindow_t window{keys.m_vSize.x, keys.m_vSize.y, keys.m_vSize.z};
    BarnLightDesc_t light;
    // The order of these steps matters: the near plane and the solid angle need the inverse
    // matrix, and the brightness and the luminaire's extent need the light position.
    light.m_mToClipSpace = ComputeBarnToClipMatrix(window, keys.m_flRange, keys.m_vShear);
    KMatrixInvert(light.m_mToClipSpace, light.m_mFromClipSpace);
    light.m_vNearPlane = BarnLightNearPlane(light.m_mFromClipSpace);
    light.m_vLightPosition = ComputeBarnLightPosition(window, keys.m_flRange, keys.m_vShear);
    // A softness of 0.25 gives an inner radius of 0.75. The upper limit keeps the radius below 1
    // even for a softness of 0, so the soft edge keeps some width.
    const auto inner = [](float softness) { return std::clamp(1 - softness, 0.0f, 0.9999999f); };
    light.m_vInnerRadius = {inner(keys.m_flSoftX), inner(keys.m_flSoftY)};
    light.m_flShape = BarnShapeFromKey(keys.m_flWindowShape);
    light.m_vSkirt = ComputeBarnSkirt(keys.m_flNearSkirt, keys.m_flFarSkirt, window, keys.m_flRange);
    light.m_nCookie = FindLightCookie(keys.m_Cookie.c_str());
    const float solidAngle = BarnLightWindowSolidAngle(light.m_mFromClipSpace, light.m_vLightPosition, kPerLumen);
    // Panels and balls use a fixed 10000, which is 100 squared. Here the scale depends on the
    // light position.
    const float legacyScale = BarnIntensityScale(light.m_vLightPosition, 100);
    light.m_vColor = color * keys.GetBrightness({legacyScale, solidAngle, 0, 0});

    const Vector2D extent =
        ComputeLuminaireExtent(keys.m_flLuminaireSize, keys.m_flLuminaireAnisotropy, light.m_vLightPosition.w);
    if (keys.m_nLuminaireShape == 1) SetLuminaireDisk(light, extent.x, extent.y);
    if (keys.m_nLuminaireShape == 2) SetLuminaireQuad(light, extent.x, extent.y);
    return light;
}

// The color must come with the brightness already in it. Cookie and luminaire are left to the
// caller.
static std::vector<BarnLightDesc_t> MakeOmniLights(const AreaLightKeys_t& keys, const Vector& color, float outerAngle,
                                                   float innerAngle, bool cubeFaces) {
    const OmniLight_t omni{.color = color,
                           .range = keys.m_flRange,
                           .outerAngle = outerAngle,
                           .innerAngle = innerAngle,
                           .farSkirt = keys.m_flFarSkirt};
    // With null the function just counts, so that the second call has room for its lights. Both
    // calls need the same omni and cubeFaces, or the count would not fit.
    std::vector<BarnLightDesc_t> lights(size_t(BarnLightDescsForOmni(nullptr, omni, cubeFaces)));
    BarnLightDescsForOmni(lights.data(), omni, cubeFaces);
    return lights;
}

static std::vector<BarnLightDesc_t> MakePanelLights(const AreaLightKeys_t& keys, int shape, const Vector& color,
                                                    bool cubeFaces) {
    const Vector& size = keys.m_vSize;
    // Shape 1 is an ellipse and any other number a rectangle, the same choice as for the luminaire
    // below, so that area and outline agree.
    const float area = shape == 1 ? EllipseArea(size.x, size.y) : RectangleArea(size.x, size.y);
    // The angles 90 and 0 below, put into the formula of MakeBallLights, give (1 - (0 + 1) / 2) *
    // 2 pi = pi, and pi * kPerLumen is this 0.025. If the angles change, both numbers must follow.
    const float brightness = keys.GetBrightness({10000, 0.025f, area, kPi});
    std::vector<BarnLightDesc_t> lights = MakeOmniLights(keys, color * brightness, 90, 0, cubeFaces);
    for (BarnLightDesc_t& light : lights)
        shape == 1 ? SetLuminaireDisk(light, size.x, size.y) : SetLuminaireQuad(light, size.x, size.y);
    return lights;
}

static std::vector<BarnLightDesc_t> MakeBallLights(const AreaLightKeys_t& keys, int shape, const Vector& color,
                                                   bool cubeFaces) {
    // At least 1 degree keeps the solid angle, a divisor of the brightness, above 0. The inner
    // angle cannot pass the outer one.
    const float outer = std::clamp(keys.m_flOuterAngle, 1.0f, 180.0f);
    const float inner = std::clamp(keys.m_flInnerAngle, 0.0f, outer);
    const auto cosine = [](float degrees) { return std::cos(degrees * kDegreesToRadians); };
    // The mean of the two cosines accounts for the soft edge between the angles. With 180 for both
    // this is (1 + 1) * 2 pi = 4 pi, a full sphere.
    const float solidAngle = (1 - (cosine(outer) + cosine(inner)) / 2) * 2 * kPi;
    const float radius = keys.m_vSize.x, halfLength = keys.m_vSize.y;
    // The flag for shape 2 goes to the area and to the luminaire alike, so that they match. A
    // shape that is no tube is measured as a sphere.
    const bool isTube = shape == 1 || shape == 2;
    const float area = isTube ? TubeArea(radius, halfLength, shape == 2) : SphereArea(radius);
    const float brightness = keys.GetBrightness({10000, solidAngle * kPerLumen, area, solidAngle});
    std::vector<BarnLightDesc_t> lights = MakeOmniLights(keys, color * brightness, outer, inner, cubeFaces);
    const int cookie = FindLightCookie(keys.m_Cookie.c_str());
    for (BarnLightDesc_t& light : lights) {
        light.m_nCookie = cookie;
        if (isTube) SetLuminaireTube(light, radius, halfLength, shape == 2);
        if (shape == 0) SetLuminaireSphere(light, radius);
    }
    return lights;
}

std::vector<BarnLightDesc_t> BuildBarnLights(const CMapGameDataNode& entity, const CMapInstancePath& path,
                                             bool cubeFaces) {
    // The place of the instance path alone; the entity's own transform is joined to it in
    // ReadMapLight or at the end here.
    const matrix3x4_t place = GetInstancePathTransform(path, &entity);
    if (const std::optional<MapLight_t> light = ReadMapLight(entity, place)) {
        // A light without shadows is not split, whatever the caller asks for.
        const bool split = cubeFaces && light->castsShadows;
        std::vector<BarnLightDesc_t> lights(
            size_t(BarnLightDescsFromEntityLight(nullptr, nullptr, light->light, split, 0)));
        std::vector<matrix3x4_t> places(lights.size());
        BarnLightDescsFromEntityLight(lights.data(), places.data(), light->light, split, 0);
        // ReadMapLight has already worked in the world, so each part needs just its own place and
        // not toWorld.
        for (size_t i = 0; i < lights.size(); ++i) lights[i] = TransformBarnLightDesc(lights[i], places[i]);
        return lights;
    }

    auto keys = ReadEntityKeys<AreaLightKeys_t>(entity);
    // x and y of at least 1 keep window, panel and ball from having no area; the depth may be 0.
    keys.m_vSize = {std::max(keys.m_vSize.x, 1.0f), std::max(keys.m_vSize.y, 1.0f), std::max(keys.m_vSize.z, 0.0f)};
    keys.m_flRange = std::clamp(keys.m_flRange, 1.0f, 56755.84f);
    const Vector color = (keys.m_nColorMode == 0   ? SrgbColorToLinear(entity.GetKeyValueColor("color"))
                          : keys.m_nColorMode == 1 ? ColorTemperatureToLinear(keys.m_flColorTemperature)
                                                   : Vector()) *
                         keys.m_flBrightnessScale;
    const auto isOfClass = [&](const char* name) { return !K_stricmp_fast(entity.GetGameClassName(), name); };
    // The same key that m_flWindowShape reads as a fraction for light_barn. For the other two
    // classes it is a whole number that picks the luminaire.
    const int shape = entity.GetKeyValueInt("shape");
    std::vector<BarnLightDesc_t> lights;
    // At most one of the three matches; an entity of another class gives an empty list.
    if (isOfClass("light_barn")) lights.push_back(MakeBarnLight(keys, color));
    if (isOfClass("light_rect")) lights = MakePanelLights(keys, shape, color, cubeFaces);
    if (isOfClass("light_omni2")) lights = MakeBallLights(keys, shape, color, cubeFaces);
    matrix3x4_t toWorld;
    ConcatTransforms(place, entity.GetTransformMatrix(), toWorld);
    for (BarnLightDesc_t& light : lights) light = TransformBarnLightDesc(light, toWorld);
    return lights;
}

std::vector<LightInstance_t> CollectLightInstances(const CMapWorld& top) {
    std::vector<LightInstance_t> lights;
    for (CMapGameDataNode* entity : top.FindEntitiesByClass("light_*", CMapWorld::FIND_IN_PREFABS)) {
        const std::string_view gameClass = entity->GetGameClassName();
        const bool hasArea = gameClass == "light_barn" || gameClass == "light_rect" || gameClass == "light_omni2";
        // The pattern finds whatever begins with light_, so entities that neither half of
        // BuildBarnLights would take are dropped.
        if (!hasArea && GetEntityLightType(*entity) == EntityLightType_t::None) continue;
        // An entity seen through three visible paths gives three entries, one without a visible
        // path none.
        for (CMapInstancePath& path : entity->GetInstancePaths(MapPaths::Visible))
            lights.push_back({entity, std::move(path)});
    }
    return lights;
}
