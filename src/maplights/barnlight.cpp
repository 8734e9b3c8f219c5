/*
 * Compares, saves and loads the descriptions of lights, and gives a light the shape that emits.
 * Each setter puts the shape where the light's position and orientation say, stores it in
 * m_Luminaire and ends in SetRadiance, which sets the matching type and the factor from colour to
 * radiance. Position with its w and orientation must therefore be final before a setter runs.
 * Saving and loading rely on the same agreement between type and stored shape.
 */
#include "maplights/barnlight.h"

#include "schemalib/serialize.h"

#include <tuple>

ENUM_ROWS(LuminaireType_t, LUMINAIRE_TYPES)
CLASS(LuminaireQuad_t, void)
CLASS(LuminaireDisk_t, void)
CLASS(LuminaireSphere_t, void)
CLASS(LuminaireTube_t, void)
CLASS(BarnLightDesc_t, void, .save = CALL(BarnLightDesc_t::SaveLuminaire), .load = CALL(BarnLightDesc_t::LoadLuminaire))

static constexpr float kPi = 3.1415927f;

bool BarnLightDesc_t::operator==(const BarnLightDesc_t& other) const {
    if (m_nLuminaireType > LuminaireType_t::TUBE_WITH_END_CAPS) return false; // what it looks like isn't known
    // Ties references, so nothing is copied. A new field counts in comparisons only once it is
    // added here.
    auto members = [](const BarnLightDesc_t& light) {
        return std::tie(light.m_mToClipSpace,
                        light.m_mFromClipSpace,
                        light.m_vNearPlane,
                        light.m_vLightPosition,
                        light.m_vInnerRadius,
                        light.m_flShape,
                        light.m_vSkirt,
                        light.m_vColor,
                        light.m_nCookie,
                        light.m_vDistanceFade,
                        light.m_qOrientation,
                        light.m_vAngleFade,
                        light.m_nLuminaireType,
                        light.m_flLightColorToRadiance,
                        light.m_bLightInsideFrustum,
                        light.m_bSphericalCookie);
    };
    // A punctual light may still hold a shape from before; it is ignored here, just as
    // SaveLuminaire leaves it out.
    return members(*this) == members(other) &&
           (m_nLuminaireType == LuminaireType_t::PUNCTUAL || m_Luminaire == other.m_Luminaire);
}

void BarnLightDesc_t::SaveLuminaire(CKV3TransferSaveContext& context) const {
    if (m_nLuminaireType == LuminaireType_t::PUNCTUAL) return;
    std::visit(
        [&]<class T>(const T& luminaire) {
            if constexpr (!std::is_same_v<T, std::monostate>)
                SaveObjectValue(luminaire, false, *context.CurrentObject()->AddMember("m_Luminaire"), context);
        },
        m_Luminaire);
}

// The type must be loaded already, since it picks the alternative that the visit below reads into.
// Without a stored member the shape keeps its defaults, and an unknown type ends with none.
void BarnLightDesc_t::LoadLuminaire(CKV3TransferLoadContext& context) {
    switch (m_nLuminaireType) {
    case LuminaireType_t::QUAD: m_Luminaire = LuminaireQuad_t(); break;
    case LuminaireType_t::DISK: m_Luminaire = LuminaireDisk_t(); break;
    case LuminaireType_t::SPHERE: m_Luminaire = LuminaireSphere_t(); break;
    case LuminaireType_t::TUBE:
    case LuminaireType_t::TUBE_WITH_END_CAPS: m_Luminaire = LuminaireTube_t(); break;
    default: m_Luminaire = std::monostate(); break;
    }
    const KeyValues3* stored = context.CurrentObject()->FindMember("m_Luminaire");
    if (!stored) return;
    context.PushMemberName("m_Luminaire");
    std::visit(
        [&]<class T>(T& luminaire) {
            if constexpr (!std::is_same_v<T, std::monostate>) LoadObjectValue(luminaire, *stored, context);
        },
        m_Luminaire);
    context.PopMemberPath();
}

static void SetRadiance(BarnLightDesc_t& light, LuminaireType_t type, float colorToRadiance) {
    const float w = light.m_vLightPosition.w;
    light.m_nLuminaireType = type;
    // With w = 0 there is no distance to scale by, and multiplying would turn the light black.
    light.m_flLightColorToRadiance = w != 0 ? colorToRadiance * w : colorToRadiance;
}

void SetLuminaireQuad(BarnLightDesc_t& light, float halfWidth, float halfHeight) {
    const matrix3x4_t placement = QuaternionMatrix(light.m_qOrientation, light.m_vLightPosition.XYZ());
    auto corner = [&](float x, float y) { return placement.TransformVector({0, x * halfWidth, y * halfHeight}); };
    // Row order, as Sample expects: 0 to 1 goes up, 0 to 2 goes across the width.
    light.m_Luminaire =
        LuminaireQuad_t{{corner(-1, -1), corner(-1, 1), corner(1, -1), corner(1, 1)}, placement.Column(0)};
    // Pi over the area: half sizes 1 and 0.5 have area 2, which gives about 1.57.
    SetRadiance(light, LuminaireType_t::QUAD, kPi / RectangleArea(halfWidth, halfHeight));
}

void SetLuminaireDisk(BarnLightDesc_t& light, float radiusLeft, float radiusUp) {
    const matrix3x4_t placement = QuaternionMatrix(light.m_qOrientation, light.m_vLightPosition.XYZ());
    light.m_Luminaire = LuminaireDisk_t{
        placement.Position(), {radiusLeft * placement.Column(1), radiusUp * placement.Column(2)}, placement.Column(0)};
    // Also pi over the area, with pi cancelled, so both radii must be above 0.
    SetRadiance(light, LuminaireType_t::DISK, 1 / (radiusLeft * radiusUp));
}

void SetLuminaireSphere(BarnLightDesc_t& light, float radius) {
    light.m_Luminaire = LuminaireSphere_t{light.m_vLightPosition.XYZ(), radius};
    // Here it is 4 pi over the whole surface, 4 pi r², since a sphere shows any side only a
    // quarter of it.
    SetRadiance(light, LuminaireType_t::SPHERE, 1 / (radius * radius));
}

void SetLuminaireTube(BarnLightDesc_t& light, float radius, float halfLength, bool endCaps) {
    const matrix3x4_t placement = QuaternionMatrix(light.m_qOrientation, light.m_vLightPosition.XYZ());
    const Vector half = halfLength * placement.Column(1);
    const float caps = endCaps ? 2 * kPi * radius * radius : 0;
    light.m_Luminaire = LuminaireTube_t{{placement.Position() - half, placement.Position() + half},
                                        {placement.Column(0), placement.Column(2)},
                                        radius,
                                        endCaps ? caps / TubeArea(radius, halfLength, endCaps) : 0};
    // Again 4 pi over TubeArea. Radius 1 and half length 2 with caps: the area is 10 pi, the
    // factor 1 / 2.5 = 0.4, and the caps' share 2 pi / 10 pi = 0.2.
    SetRadiance(light,
                endCaps ? LuminaireType_t::TUBE_WITH_END_CAPS : LuminaireType_t::TUBE,
                1 / (radius * halfLength + (endCaps ? 0.5f * radius * radius : 0)));
}

float EllipseArea(float a, float b) { return kPi * a * b; }
float RectangleArea(float halfWidth, float halfHeight) { return 4 * halfWidth * halfHeight; }
float SphereArea(float radius) { return 4 * kPi * radius * radius; }
// The side is 2 pi r around and two half lengths long; the caps are two full circles.
float TubeArea(float radius, float halfLength, bool endCaps) {
    return 4 * kPi * radius * halfLength + (endCaps ? 2 * kPi * radius * radius : 0);
}
