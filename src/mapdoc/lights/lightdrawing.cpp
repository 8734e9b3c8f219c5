// The light that a viewport shows of a light entity.

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mapdoc/lights/lighthelpers.h"
#include "mapdoc/nodedrawing.h"
#include "mathlib/angles.h"

namespace {

// Puts the preview of a light entity into the scene of a viewport and lets its brightness change
// with time. Render builds a scene object from GetPreview, adds it to the scene and gives a
// Container to the context. That container owns the ShownLight_t while m_Shown just watches it, so
// a light whose container is gone drops out at a later change of brightness. UpdateFrame passes a
// new brightness to the lights still shown. For other kinds of scene world Render writes the
// truncation text instead.
constexpr uint64_t kIsPreview = 0x4, kInCubemaps = 0x1000000;

Vector4D All(float value) { return {value, value, value, value}; }

// What the renderer mixes of the sky and the light, which is its sun.
void AddSky(const CBakeSkyLightHelper& sky, const EntityLightDesc_t& sun, CRenderAttributes& attributes) {
    const Vector ambient = sky.GetAmbientColor();
    const Vector4D bounce = sky.GetAmbientBounceColor();
    // The direction of a directional light points to its source, so a sun overhead has z above 0
    // and side is -0.5. A low sun counts for less: 30 degrees above the horizon, a direction of
    // length 1 gives a height of 0.5.
    const float height = std::abs(sun.m_vDirection.z), side = sun.m_vDirection.z < 0 ? 0.5f : -0.5f;
    constexpr CUtlStringToken kChannels[] = {
        CUtlStringToken(0xE3E2F785u), CUtlStringToken(0xA9844F8Bu), CUtlStringToken(0xBF7A0F9Au)};
    for (int i = 0; i < 3; ++i) {
        const float a = ambient[i], b = bounce[i], w = bounce.w, sunlight = height * sun.m_vColor[i] * b;
        // With the sun overhead, the last two numbers add up to a, the plain ambient light, and
        // the fourth less the third is a * (1 - w) + w * (sunlight + a * b), ambient mixed with
        // bounced light. For a = 0.4, b = 0.5, w = 1 and sunlight = 0.1 they are 0.05 and 0.35:
        // sum 0.4, difference 0.3. With w = 0 they are 0 and a.
        attributes.Set(kChannels[i],
                       Vector4D(0,
                                0,
                                side * sunlight * w + a * w / 2 - a * b * w / 2,
                                sunlight * w / 2 + a * (1 - w / 2) + a * b * w / 2));
    }
    attributes.Set(CUtlStringToken(0x7506B3E2u), Vector4D(ambient.x, ambient.y, ambient.z, 0));
    attributes.Set(CUtlStringToken(0x871DB7BEu), bounce);
    attributes.Set(CUtlStringToken(0xC3171F3Eu), All(sky.GetBounceScale()));
    attributes.Set(CUtlStringToken(0x93B59797u), All(sky.GetTextureBrightness()));
    attributes.Set(CUtlStringToken(0x2988F7DFu), All(sky.GetKeys().m_flSunLightMinBrightness));
    // Without a texture name or a resource system this attribute is not set at all.
    if (const CUtlString& texture = sky.GetKeys().m_Texture; g_pResourceSystem && !texture.IsEmpty())
        attributes.Set(CUtlStringToken(0xE7BCA851u),
                       CResourceHandle(g_pResourceSystem->GetResourceBinding(texture.c_str())));
}

// The x axis is the way in which it shines, and the z axis is up for its cookie and its rectangle.
matrix3x4_t GetPlace(const EntityLightDesc_t& light) {
    // Undoes the sign that ReadMapLight gives to directional lights.
    const bool comesFromThere = light.m_nType == EntityLightType_t::Directional;
    const Vector forward = VectorNormalized(comesFromThere ? -light.m_vDirection : light.m_vDirection);
    // The light's up vector may be long or askew, so both other axes are made anew. For forward
    // (1, 0, 0) and up (0, 0, 5) left is (0, 5, 0), then (0, 1, 0) once normalized, and forward x
    // left gives (0, 0, 1).
    Vector left = CrossProduct(light.m_vUp, forward), up;
    // This also catches an up vector parallel to forward. Of the result just left is used, as the
    // matrix gets its own up.
    if (left.LengthSqr() < 1e-12f) ForwardToLeftUp(forward, left, up); // a line without length
    left = VectorNormalized(left);
    matrix3x4_t place;
    MatrixInitialize(place, light.m_vPosition, forward, left, CrossProduct(forward, left));
    return place;
}

SceneLightKind GetKind(EntityLightType_t type) {
    switch (type) {
    case EntityLightType_t::Point: return SceneLightKind::Point;
    case EntityLightType_t::Spot: return SceneLightKind::Spot;
    case EntityLightType_t::Orthographic: return SceneLightKind::Orthographic;
    default: return SceneLightKind::Directional;
    }
}

void SetRenderKeys(const LightRenderKeys_t& keys, CLightSceneObject& light) {
    light.fogLighting = keys.m_nFogLighting;
    light.shadowWidth = keys.m_nShadowTextureWidth;
    light.shadowHeight = keys.m_nShadowTextureHeight;
    light.cascades = {.count = keys.m_nCascades,
                      .distances = {keys.m_flCascadeDistance0,
                                    keys.m_flCascadeDistance1,
                                    keys.m_flCascadeDistance2,
                                    keys.m_flCascadeDistance3},
                      .resolutions = {keys.m_flCascadeResolution0,
                                      keys.m_flCascadeResolution1,
                                      keys.m_flCascadeResolution2,
                                      keys.m_flCascadeResolution3},
                      .crossfade = keys.m_flCascadeCrossfade,
                      .distanceFade = keys.m_flCascadeDistanceFade,
                      .rendersStaticObjects = keys.m_nCascadeRenderStaticObjects};
    light.isDiffuse = keys.m_nRenderDiffuse != 0;
    // Just 1 counts here, while the diffuse and transmissive keys take any number but 0.
    light.isSpecular = keys.m_nRenderSpecular == 1;
    light.isTransmissive = keys.m_nRenderTransmissive != 0;
}

} // namespace

class CLightHelper::Container final : public CSimpleSceneObjectContainer {
public:
    // The base is built before the member, so light->object is read while light still holds its
    // pointer.
    Container(std::shared_ptr<ShownLight_t> light, const matrix3x4_t& place)
        : CSimpleSceneObjectContainer(light->object, place), m_pLight(std::move(light)) {}

private:
    std::shared_ptr<ShownLight_t> m_pLight; // the helper knows it only as long as this lasts
};

void CLightHelper::Render(CToolRenderContext& context) {
    if (context.GetKind() != SCENEWORLD_DIRECT_LIGHT) return DrawTruncation(context);
    const std::optional<MapLight_t> preview = GetPreview();
    if (!preview || !g_pSceneSystem) return;
    const EntityLightDesc_t& light = preview->light;

    auto object = std::make_shared<CLightSceneObject>();
    object->kind = GetKind(light.m_nType);
    object->color = light.m_vColor;
    object->range = light.m_flRange;
    object->attenuation = {light.m_flConstantAttenuation, light.m_flLinearAttenuation, light.m_flQuadraticAttenuation};
    object->innerAngle = light.m_flInnerConeAngle;
    object->outerAngle = light.m_flOuterConeAngle;
    object->width = light.m_flOrthoWidth;
    object->height = light.m_flOrthoHeight;
    // The kind of a capsule is Point, so its length is what sets it apart.
    if (light.m_bCapsule) object->length = light.m_vUp.Length();
    object->castsShadows = preview->castsShadows;
    SetRenderKeys(preview->render, *object);
    if (light.m_nCookie >= 0 && g_pRenderDevice)
        object->cookie = g_pRenderDevice->FindTexture(g_pSceneSystem->GetLightCookieTexture(light.m_nCookie));
    object->flags = kIsPreview | (m_Keys.m_bRenderToCubemaps ? kInCubemaps : 0);
    // The object takes squared distances: 100 becomes 10000. FLT_MAX passes as it is, since its
    // square would overflow to infinity.
    const auto fade = [](float min, float max) {
        const LightFade_t distances = GetLightFade(min, max);
        const auto square = [](float distance) { return distance == FLT_MAX ? FLT_MAX : distance * distance; };
        return std::pair(square(distances.start), square(distances.end));
    };
    std::tie(object->fadeStart, object->fadeEnd) = fade(m_Keys.m_flFadeMinDist, m_Keys.m_flFadeMaxDist);
    std::tie(object->shadowFadeStart, object->shadowFadeEnd) =
        fade(m_Keys.m_flShadowFadeMinDist, m_Keys.m_flShadowFadeMaxDist);
    object->attributes->Set(CUtlStringToken(0x230DBC02u), All(m_Keys.m_flMinRoughness));
    if (const auto* sky = FindHelperInTree<CBakeSkyLightHelper>(*GetOwnerNode()))
        AddSky(*sky, light, *object->attributes);

    // Takes the plain pointer before the object is moved into the scene system, and the color
    // before any brightness is applied.
    const auto shown = std::make_shared<ShownLight_t>(ShownLight_t{object.get(), light.m_vColor});
    // A light drawn in the middle of a pulse starts with the present brightness; UpdateFrame would
    // not correct it before the next change.
    shown->SetBrightness(m_flBrightness);
    // A light that the scene does not take must not be registered, as its record would point to an
    // object that nobody keeps.
    if (!g_pSceneSystem->AddObject(std::move(object), context.GetSceneWorld())) return;
    // This entry does not keep the record alive. Without the container below it would expire as
    // soon as Render returns.
    m_Shown.push_back(shown);
    context.AddContainer(std::make_unique<Container>(shown, GetPlace(light)));
}

void CLightHelper::ShownLight_t::SetBrightness(float brightness) {
    // Starts from the stored color and not from the object's last one, so calls do not add up: 0.5
    // set twice is still half. The attribute has to follow, as it holds the same color again.
    object->color = color * brightness;
    object->attributes->Set(RenderAttribute::LIGHT_COLOR,
                            Vector4D(object->color.x, object->color.y, object->color.z, 0));
}

void CLightHelper::UpdateFrame(float seconds) {
    m_flTime += seconds;
    const float brightness = GetBrightness(m_flTime);
    // exchange stores the new brightness and returns the old one, so a steady light costs nothing
    // more. It also means that m_flBrightness is up to date for the next Render.
    if (std::exchange(m_flBrightness, brightness) == brightness) return;
    // Has to come before the loop, which uses the result of lock() without a test.
    std::erase_if(m_Shown, [](const auto& light) { return light.expired(); });
    for (const auto& entry : m_Shown) {
        const std::shared_ptr<ShownLight_t> light = entry.lock();
        light->SetBrightness(brightness);
        if (g_pSceneSystem) g_pSceneSystem->ObjectChanged(*light->object, SceneObjectChange::Attributes);
    }
}

void CLightHelper::DrawTruncation(CToolRenderContext& context) const {
    const std::optional<LightTruncation_t> truncation = GetTruncation();
    if (!truncation) return;
    // The cast fits %.4f, and %d needs idealRange to be an int; a mismatch would print nonsense.
    const CUtlString text = CUtlString::CreateFormatted(
        "Truncation Error %.4f\nIdeal Range %d", double(truncation->brightness), truncation->idealRange);
    // Anchored 6 units above the entity's origin along the world's z axis, however the entity is
    // turned.
    context.DrawText(text.c_str(), GetOwnerNode()->GetOrigin() + Vector(0, 0, 6), {0, -64}, {255, 128, 128, 255});
}
