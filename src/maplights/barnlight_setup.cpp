/*
 * Turns the settings of rectangular, omnidirectional and entity lights into the fields of
 * BarnLightDesc_t. The helpers for rectangular lights compute single values, and their depth
 * formulas have to agree with each other. The two functions that fill whole descriptions start
 * from PlainLight, copy the shared fields to each output and then give it its own matrices through
 * SetClipMatrix. TransformBarnLightDesc later moves a finished description. Throughout, a light
 * position with w = 0 is a direction, and with any other w a point.
 */
#include "maplights/barnlight_setup.h"

#include "maplights/barnlight_evaluation.h"
#include "maplights/entitylight.h"
#include "maplights/lightview.h"
#include "mathlib/clamp.h"
#include "mathlib/map_size.h"
#include "morv0/mathfn.h"

#include <limits>

static constexpr float kHalfPi = 1.5707964f, kQuarterPi = 0.7853982f;
static constexpr float kHardEdge = 0.99999988f; // the largest inner radius that leaves an edge to fade over

// --- Rectangular lights ---------------------------------------------------------------------------------

KMatrix ComputeBarnToClipMatrix(const BarnWindow_t& window, float range, const Vector2D& shear) {
    const float n = window.spread;
    // Clip x is -Y, clip y is Z and depth is X.
    const KMatrix axes{{{0, -1, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 0}, {0, 0, 0, 1}}};
    // The sideways shift grows with depth: at x = range the middle of the view lies at y =
    // shear.x, z = shear.y.
    const KMatrix sheared{{{1, 0, shear.x / range, 0}, {0, 1, -shear.y / range, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    // Depth x gives z = x * (n + 1 / range) and w = x * n + 1, so z / w is 0 at the window and 1
    // at the range, and w is 0 where the sides meet. The range must not be 0.
    const KMatrix clip{
        {{1 / window.halfWidth, 0, 0, 0}, {0, 1 / window.halfHeight, 0, 0}, {0, 0, n + 1 / range, 0}, {0, 0, n, 1}}};
    return clip * sheared * axes;
}

// The point where the sides meet lies on the sheared middle line, and w is its squared distance
// from the window's middle. A spread of 0.01 without shear gives (-100, 0, 0) and w = 10000.
// Parallel sides never meet, so the result is then the unit direction towards the light, with w =
// 0.
Vector4D ComputeBarnLightPosition(const BarnWindow_t& window, float range, const Vector2D& shear) {
    Vector position{1, shear.x / range, shear.y / range};
    if (window.spread > 0) {
        position *= -1 / window.spread;
        return {position.x, position.y, position.z, position.LengthSqr()};
    }
    VectorNormalize(position);
    return {-position.x, -position.y, -position.z, 0};
}

Vector2D ComputeBarnSkirt(float nearSkirt, float farSkirt, const BarnWindow_t& window, float range) {
    // This is the z / w of ComputeBarnToClipMatrix, because skirts are measured in clip depth and
    // not in distance. With a range of 100 and a spread of 0.01, a near skirt of 0.25 ends at
    // depth 0.02 * 25 / 1.25 = 0.4, which makes its steepness 2.5.
    auto clipZ = [&](float part) {
        const float distance = ClampFloat(part, 0, 1) * range;
        return (1 / range + window.spread) * distance / (distance * window.spread + 1);
    };
    // A skirt without depth gives 0 instead of a division by 0.
    auto steepness = [](float depth) { return depth > 0 ? 1 / std::min(depth, 1.0f) : 0; };
    return {steepness(clipZ(nearSkirt)), steepness(1 - clipZ(1 - farSkirt))};
}

// Keys above 0 start at 0.125, which leaves a gap to the rectangle's 0: 0.5 gives 0.5625 and 1
// gives 1.
float BarnShapeFromKey(float key) { return key > 0 ? std::min(key, 1.0f) * 0.875f + 0.125f : 0; }

// The tangent of half the angle is half the size at distance 1. With w above 0 it is scaled to the
// distance between the light and a point 100 units beyond the window: 90 degrees and w = 10000
// give 1 * (100 + 100) = 200. With w = 0 it stays a tangent. Positive anisotropy narrows the
// height, negative the width, down to a hundredth.
Vector2D ComputeLuminaireExtent(float sizeDegrees, float anisotropy, float w) {
    sizeDegrees = ClampFloat(sizeDegrees, 1, 90);
    const float narrow = std::max(1 - std::abs(anisotropy), 0.01f) * sizeDegrees;
    const Vector2D angles = anisotropy > 0 ? Vector2D{sizeDegrees, narrow} : Vector2D{narrow, sizeDegrees};
    const Vector2D extent{K_tanf(angles.x * kDegreesToHalfRadians), K_tanf(angles.y * kDegreesToHalfRadians)};
    return w > 0 ? extent * (std::sqrt(w) + 100) : extent;
}

// Inverse square falloff, with sqrt(w) as the distance from the light to the window: w = 10000 and
// a distance of 100 give 200 * 200 / 10000 = 4. Parallel light does not weaken with distance,
// hence 1.
float BarnIntensityScale(const Vector4D& lightPosition, float distance) {
    const float w = lightPosition.w;
    if (!(w > 0)) return 1;
    const float reach = std::sqrt(w) + distance;
    return reach * reach / w;
}

// --- Parts that all other lights share ------------------------------------------------------------------

static BarnLightDesc_t PlainLight(const Vector& color) {
    BarnLightDesc_t light;
    light.m_vColor = color;
    light.m_vInnerRadius = {kHardEdge, kHardEdge};
    return light;
}

// These three fields must change together. The near plane is taken from the inverse, so the
// inversion comes first.
static void SetClipMatrix(BarnLightDesc_t& light, const KMatrix& toClip) {
    light.m_mToClipSpace = toClip;
    KMatrixInvert(toClip, light.m_mFromClipSpace);
    light.m_vNearPlane = BarnLightNearPlane(light.m_mFromClipSpace);
}

// Offset and slope of a line over distance that is 1 at start and 0 at end: 75 and 100 give 4 and
// -0.04. The end is kept at least one float step above start, so that a fade without length does
// not divide by 0.
static Vector2D DistanceFade(float start, float range) {
    const float end = std::max(range, std::nextafter(start, INFINITY));
    return {end / (end - start), 1 / (start - end)};
}

// --- Lights to all sides --------------------------------------------------------------------------------

namespace {

// The side faces of the cube see only as far towards the back as the cone reaches.
struct CubeFace {
    float axes[3][3]; // of the face's view: forward, left and up
    int crop;         // cropped along clip x (0) or y (1); -1: not
    // The clip edge, 1 or -1, that lies towards +X and stays in place when the face is cropped.
    float cropSide;
};
// The order matters: BarnLightDescsForOmni takes the first 1, 5 or 6 faces and chooses their reach
// by index, with the front at 0 and the back at 5.
constexpr CubeFace kCubeFaces[] = {
    {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, -1, 0},   // +X
    {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}, 1, 1},   // -Z
    {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}, 1, -1},  // +Z
    {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}}, 0, 1},   // +Y
    {{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}, 0, -1},  // -Y
    {{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}, -1, 0}, // -X
};

// Offset x and slope y of a fade over the cosine c of the angle: x - y * c is 1 at the inner angle
// and 0 at the outer one. Angles of 60 and 90 degrees give about 0 and -2, thus 2 * c. The outer
// cosine is kept below the inner one, so equal or swapped angles do not divide by 0.
Vector AngleFade(float innerAngle, float outerAngle, float halfLength) {
    if (innerAngle >= 180) return {1, 0, halfLength};
    const float inner = innerAngle > 0 ? K_cosf(innerAngle * kDegreesToRadians) : 1;
    const float outer =
        std::min(outerAngle < 180 ? K_cosf(outerAngle * kDegreesToRadians) : -1, std::nextafter(inner, -INFINITY));
    const float slope = 1 / (outer - inner);
    return {slope * outer, slope, halfLength};
}

// The part of a cube's side face, from its middle to its edge, that the cone covers.
float SideFaceScale(float angle) {
    // The result is the inverse of that part. At 90 degrees half the face is lit and the scale is
    // 2; from 135 degrees on the whole face is lit and it is 1. The angle must be above 45
    // degrees, where the part shrinks to 0.
    if (angle >= 3 * kQuarterPi) return 1;
    if (angle > kHalfPi) return 1 / ((K_tanf(angle - kHalfPi) + 1) * 0.5f);
    return 1 / (0.5f - K_tanf(kHalfPi - angle) * 0.5f);
}

} // namespace

int BarnLightDescsForOmni(BarnLightDesc_t* out, const OmniLight_t& light, bool cubeFaces) {
    const float range = light.range, outerAngle = ClampFloat(light.outerAngle, 1, 180);
    float angle = outerAngle * kDegreesToRadians;
    float side = range, back = 0; // how far the light reaches across and behind itself
    if (angle < kHalfPi) {
        side = std::max(range - light.halfLength, 0.0f) * std::max(K_sinf(angle), 0.0f) + light.halfLength;
    } else if (angle > kHalfPi) {
        // The absolute value matters at 180 degrees: a sine rounded to just below 0 would turn the
        // angle into about -pi, and one face would be chosen instead of six.
        angle = K_atan2f(std::abs(K_sinf(angle)) * 0.70710677f, K_cosf(angle)); // as seen along the faces' diagonals
        if (angle > kHalfPi) back = K_cosf(2 * kHalfPi - angle) * range;
    }
    // A line light gets the side faces even if its cone is narrow. This comes after side and back
    // are computed, so they still follow the real cone.
    if (light.halfLength > 0) angle = std::max(angle, kHalfPi);

    // Above 45 degrees the cone leaves the front face, above 135 it enters the back one. An outer
    // angle of 120 has become about 129 by now and takes 5.
    const int count = !cubeFaces ? 1 : angle > 3 * kQuarterPi ? 6 : angle > kQuarterPi ? 5 : 1;
    if (!out) return count;

    BarnLightDesc_t common = PlainLight(light.color);
    common.m_bSphericalCookie = true;
    common.m_vDistanceFade = DistanceFade((1 - light.farSkirt) * range, range);
    common.m_vLightPosition = {0, 0, 0, 1};
    common.m_vAngleFade = AngleFade(light.innerAngle, outerAngle, light.halfLength);

    if (!cubeFaces) {
        out[0] = common;
        out[0].m_bLightInsideFrustum = true;
        // The box maps x from -back to range onto depth 0 to 1, and reaches side units each way
        // across.
        const float depth = back + range;
        SetClipMatrix(out[0],
                      {{{0, 0, 1 / side, 0}, {0, 1 / side, 0, 0}, {1 / depth, 0, 0, back / depth}, {0, 0, 0, 1}}});
        return count;
    }

    const float a = light.windowSize;
    for (int i = 0; i < count; ++i) {
        const CubeFace& face = kCubeFaces[i];
        KMatrix view, crop;
        for (int row = 0; row < 3; ++row) std::copy_n(face.axes[row], 3, view[row]);
        // Puts the window, which is a units from the light, at x = 0 as ComputeBarnToClipMatrix
        // expects. Its half size is a as well, so a face opens 90 degrees.
        view[0][3] = -a;
        if (face.crop >= 0) {
            const float scale = SideFaceScale(angle);
            crop[face.crop][face.crop] = scale;
            // The offset keeps the edge cropSide where it is, as cropSide * scale + cropSide * (1
            // - scale) = cropSide. With a scale of 2 the opposite edge moves to the middle of the
            // face.
            crop[face.crop][3] = face.cropSide * (1 - scale);
        } else if (i == 0 && angle <= kQuarterPi) {
            // The front face stands alone here and is narrowed to the cone: 30 degrees scale it by
            // 1.73.
            crop[0][0] = crop[1][1] = 1 / K_tanf(angle);
        }
        // The range passed on counts from the window, so the reach has to be greater than a.
        const float reach = i == 0 ? range : i == 5 ? back : side;
        out[i] = common;
        SetClipMatrix(out[i], crop * ComputeBarnToClipMatrix({a, a, 1 / a}, reach - a, {}) * view);
    }
    return count;
}

// --- Lights of entities ---------------------------------------------------------------------------------

static CLightView OrthographicView(const QAngle& angles, float width, float height, float zNear, float zFar) {
    CLightView view;
    view.m_angAngles = angles;
    view.m_flFov = CLightView::kOrthographic;
    view.m_flOrthoWidth = width;
    view.m_flOrthoHeight = height;
    view.m_flAspect = width / height;
    view.m_flZNear = zNear;
    view.m_flZFar = zFar;
    view.Update();
    return view;
}

static void SetView(BarnLightDesc_t& light, const CLightView& view) { SetClipMatrix(light, view.m_ViewProjection); }

int BarnLightDescsFromEntityLight(BarnLightDesc_t* out, matrix3x4_t* localToWorld, const EntityLightDesc_t& light,
                                  bool cubeFaces, float normalization) {
    const bool isPoint = light.m_nType == EntityLightType_t::Point;
    const bool isLight = light.m_nType > EntityLightType_t::None && light.m_nType <= EntityLightType_t::Orthographic;
    const int count = !isLight ? 0 : isPoint && cubeFaces ? 6 : 1;
    // From here on both arrays need room for count entries.
    if (!out || count == 0) return count;

    const float reach = light.m_flMaxDistance > 0 ? light.m_flMaxDistance : light.m_flRange;
    const float zNear = light.m_flNearDistance;
    // The distance at which the light keeps the strength that its own attenuation gives it.
    const float d = reach * normalization > 0 ? reach * normalization : 100;
    // Fits an inverse square falloff to the attenuation: strength / (d * d) equals 1 / attenuation
    // at d. A purely linear factor of 1 at d = 100 gives 10000 / 100 = 100.
    const float strength =
        d * d /
        (d * d * light.m_flQuadraticAttenuation + d * light.m_flLinearAttenuation + light.m_flConstantAttenuation);

    BarnLightDesc_t common = PlainLight(light.m_vColor);
    if (isPoint || light.m_nType == EntityLightType_t::Spot) {
        common.m_vColor *= strength;
        common.m_vDistanceFade = DistanceFade(0.75f * light.m_flRange, light.m_flRange);
        // As in ComputeBarnLightPosition, w is the squared distance to the near window. If it were
        // 0, TransformBarnLightDesc would treat the position as a direction.
        common.m_vLightPosition = {0, 0, 0, zNear * zNear};
    }
    if (!isPoint) common.m_nCookie = light.m_nCookie;

    BarnLightDesc_t& first = out[0] = common;
    const Vector& direction = light.m_vDirection;
    switch (light.m_nType) {
    case EntityLightType_t::Point:
        if (cubeFaces) {
            const QAngle faces[] = {{0, 0, 0}, {0, 90, 0}, {-90, 0, 0}, {0, 180, 0}, {0, 270, 0}, {90, 0, 0}};
            for (int i = 0; i < 6; ++i) {
                // Field of view and aspect keep the defaults of CLightView, so the cube depends on
                // them.
                CLightView view;
                view.m_angAngles = faces[i];
                view.m_flZNear = zNear;
                view.m_flZFar = reach;
                view.Update();
                out[i] = common;
                SetView(out[i], view);
            }
        } else {
            first.m_bLightInsideFrustum = true;
            first.m_vLightPosition.w = 1;
            SetView(first, OrthographicView({}, 2 * reach, 2 * reach, -reach, reach));
        }
        break;
    case EntityLightType_t::Directional: {
        // m_vDirection points towards a directional light, so the view looks the opposite way. For
        // spot and orthographic lights it is the way the light shines.
        const QAngle angles = VectorAngles(-direction);
        first.m_vLightPosition = {direction.x, direction.y, direction.z, 0};
        first.m_qOrientation = AngleQuaternion(angles);
        SetView(first, OrthographicView(angles, 2 * kMapExtent, 2 * kMapExtent, -kMapExtent, kMapExtent));
        break;
    }
    case EntityLightType_t::Spot: {
        const float inner = std::min(light.m_flInnerConeAngle, kWidestSpotView),
                    outer = std::min(light.m_flOuterConeAngle, kWidestSpotView);
        CLightView view;
        view.SetupPerspective(
            {}, zNear, reach, 2 * outer, 1, direction, CrossProduct(light.m_vUp, direction), light.m_vUp);
        // A cone's radius in the window grows with the tangent of its angle: 30 degrees inside 45
        // give 0.577. Both angles are capped first, which keeps the tangents finite.
        const float innerRadius = K_tanf(inner * kDegreesToRadians) / K_tanf(outer * kDegreesToRadians);
        first.m_flShape = 1;
        first.m_vInnerRadius = {innerRadius, innerRadius};
        first.m_qOrientation = AxesToQuaternion(view.m_vForward, view.m_vLeft, view.m_vUp);
        SetView(first, view);
        break;
    }
    case EntityLightType_t::Orthographic: {
        const CLightView view = OrthographicView(
            VectorAnglesWithUp(direction, light.m_vUp), light.m_flOrthoWidth, light.m_flOrthoHeight, 0, reach);
        first.m_vLightPosition = {-direction.x, -direction.y, -direction.z, 0};
        first.m_qOrientation = AxesToQuaternion(view.m_vForward, view.m_vLeft, view.m_vUp);
        SetView(first, view);
        break;
    }
    case EntityLightType_t::None: break;
    }

    for (int i = 0; i < count; ++i) {
        // The views already face the light's real direction, so this matrix only moves them. A
        // directional light has no place and keeps the identity.
        localToWorld[i] = g_MatrixIdentity;
        if (light.m_nType != EntityLightType_t::Directional) localToWorld[i].SetColumn(3, light.m_vPosition);
        const float size = light.m_flSourceSize;
        if (!(size > 0)) continue;
        if (isPoint)
            SetLuminaireSphere(out[i], size);
        else
            SetLuminaireDisk(out[i], size, size);
    }
    return count;
}

// --- Placement ------------------------------------------------------------------------------------------

BarnLightDesc_t TransformBarnLightDesc(const BarnLightDesc_t& light, const matrix3x4_t& transform) {
    matrix3x4_t inverse, rotation;
    MatrixInvertRigid(transform, inverse);
    BarnLightDesc_t result = light;
    // Points now come from the new space, so they go back through the inverse before the old
    // matrix; the other way round the transform comes last.
    result.m_mToClipSpace = light.m_mToClipSpace * KMatrixFrom3x4(inverse);
    result.m_mFromClipSpace = KMatrixFrom3x4(transform) * light.m_mFromClipSpace;
    result.m_vNearPlane = BarnLightNearPlane(result.m_mFromClipSpace);
    ConcatTransforms(transform, QuaternionMatrix(light.m_qOrientation, {}), rotation);
    result.m_qOrientation = MatrixQuaternion(rotation);

    // A light that is infinitely far away is described by directions, its luminaire too.
    const bool isDirectional = light.m_vLightPosition.w == 0;
    auto place = [&](const Vector& p) {
        return isDirectional ? transform.RotateVector(p) : transform.TransformVector(p);
    };
    auto turn = [&](const Vector& v) { return transform.RotateVector(v); };
    const Vector position = place(light.m_vLightPosition.XYZ());
    result.m_vLightPosition = {position.x, position.y, position.z, light.m_vLightPosition.w};
    // Points go through place, normals and tangents through turn, so that moving the light does
    // not shift them. Lengths stay valid because the transform is rigid.
    if (auto* quad = std::get_if<LuminaireQuad_t>(&result.m_Luminaire)) {
        for (Vector& corner : quad->m_Positions) corner = place(corner);
        quad->m_vNormal = turn(quad->m_vNormal);
    } else if (auto* disk = std::get_if<LuminaireDisk_t>(&result.m_Luminaire)) {
        disk->m_vCenter = place(disk->m_vCenter);
        for (Vector& tangent : disk->m_ScaledTangents) tangent = turn(tangent);
        disk->m_vNormal = turn(disk->m_vNormal);
    } else if (auto* sphere = std::get_if<LuminaireSphere_t>(&result.m_Luminaire)) {
        sphere->m_vPosition = place(sphere->m_vPosition);
    } else if (auto* tube = std::get_if<LuminaireTube_t>(&result.m_Luminaire)) {
        for (Vector& end : tube->m_Endpoints) end = place(end);
        for (Vector& tangent : tube->m_Tangents) tangent = turn(tangent);
    }
    return result;
}
