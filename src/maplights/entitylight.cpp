/*
 * Prepares the lights of entities and answers questions about them: how far they reach, which
 * views cover them, where their rays start and where shadow rays should end. The setters come
 * first, then FinalizeEntityLight, which derives flags, cone values, range and bounds from them
 * and has to run again when they change. The functions for views, rays and shadows read the
 * finished light and leave it as it is. m_vDirection points towards a directional light, but along
 * the rays of spot and orthographic ones.
 */
#include "maplights/entitylight.h"

#include "maplights/lightview.h"
#include "mathlib/angles.h"
#include "mathlib/geometry.h"
#include "mathlib/map_size.h"
#include "mathlib/roots.h"
#include "morv0/mathfn.h"

#include <limits>

static constexpr float kTwoPi = 6.2831855f;
static constexpr float kOutsideMap = 2000000; // directional lights stand here
static constexpr Vector kAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}};

// Scales both colours by the attenuation at 100 units, so that the light has its given colour
// there: a quadratic factor of 1 multiplies them by 10000. A second call would scale them again.
void SetEntityLightAttenuation(EntityLightDesc_t& light, float quadratic, float linear, float constant) {
    auto visible = [](float a) { return a < 0.001f ? 0 : a; };
    quadratic = visible(quadratic), linear = visible(linear), constant = visible(constant);
    // Without any factor the attenuation would be 0, and dividing by it would fail.
    if (quadratic == 0 && linear == 0 && constant == 0) constant = 1;
    light.m_flQuadraticAttenuation = quadratic;
    light.m_flLinearAttenuation = linear;
    light.m_flConstantAttenuation = constant;
    const float at100 = quadratic * 10000 + linear * 100 + constant;
    light.m_vColor *= at100;
    light.m_vSecondaryColor *= at100;
}

void SetEntityLightSourceRadius(EntityLightDesc_t& light, float radius) {
    light.m_flSourceSize = radius;
    light.m_flSourceExtra = 0;
    light.m_bCapsule = false;
}

// For light from infinitely far away the size is an offset per unit of distance: 0.5 degrees give
// 0.0087. EntityLightShadowTarget adds it to the direction.
void SetEntityLightAngularDiameter(EntityLightDesc_t& light, float degrees) {
    SetEntityLightSourceRadius(light, K_tanf(degrees * kDegreesToRadians));
}

// Finds the distance at which brightness * (1 / attenuation - m_flRangeNormalizer) falls to the
// threshold, by solving k * attenuation = 1. Brightness 100, threshold 1 and a quadratic factor of
// 1 give k = 0.01 and a distance of 10. Black lights and equations without a solution give 0.
float EntityLightRangeForThreshold(const EntityLightDesc_t& light, float threshold) {
    const float brightness = DotProduct(light.m_vColor, {0.2126f, 0.7152f, 0.0722f});
    if (!(brightness > 0)) return 0;
    const float k = threshold / brightness + light.m_flRangeNormalizer;
    float root1, root2;
    if (!SolveQuadratic(k * light.m_flQuadraticAttenuation,
                        k * light.m_flLinearAttenuation,
                        k * light.m_flConstantAttenuation - 1,
                        root1,
                        root2))
        return 0;
    return std::max({root1, root2, 0.0f});
}

// --- Bounds ---------------------------------------------------------------------------------------------

static AABB_t Around(const Vector& point, float radius) {
    const Vector r{radius, radius, radius};
    return {point - r, point + r};
}

// Encloses the cone in a square block instead of following its round end. At 60 degrees and a
// range of 100 the block is 86.6 wide to each side and runs from depth 50 to 100, joined with the
// box around the source.
static AABB_t SpotBounds(const EntityLightDesc_t& light) {
    AABB_t bounds = Around(light.m_vPosition, light.m_bCapsule ? 0 : light.m_flSourceSize);
    float sine, cosine;
    K_sincosf(light.m_flOuterConeAngle * kDegreesToRadians, &sine, &cosine);
    Vector left, up;
    ForwardToLeftUp(light.m_vDirection, left, up);
    left *= light.m_flRange * sine;
    up *= light.m_flRange * sine;
    // The rim of the cone, and the round end that rises above it.
    for (float depth : {cosine, 1.0f}) {
        const Vector center = light.m_vPosition + light.m_vDirection * (light.m_flRange * depth);
        for (const Vector& corner : {left + up, left - up, up - left, -left - up}) bounds.AddPoint(center + corner);
    }
    // The block's corners stick out beyond the range, so the result is cut to the box that the
    // range allows.
    const AABB_t reach = Around(light.m_vPosition, light.m_flRange);
    return {VectorMax(bounds.m_vMinBounds, reach.m_vMinBounds), VectorMin(bounds.m_vMaxBounds, reach.m_vMaxBounds)};
}

static AABB_t OrthographicBounds(const EntityLightDesc_t& light) {
    const Vector right = CrossProduct(light.m_vDirection, light.m_vUp) * (light.m_flOrthoWidth / 2);
    const Vector up = light.m_vUp * (light.m_flOrthoHeight / 2);
    AABB_t bounds;
    for (const Vector& center : {light.m_vPosition, light.m_vPosition + light.m_vDirection * light.m_flRange})
        for (const Vector& corner : {right + up, right - up, up - right, -right - up}) bounds.AddPoint(center + corner);
    return bounds;
}

static AABB_t EntityLightBounds(const EntityLightDesc_t& light) {
    switch (light.m_nType) {
    case EntityLightType_t::Point: {
        AABB_t bounds = Around(light.m_vPosition, light.m_flRange);
        // For a capsule m_vUp is the whole way from one end to the other, not a unit vector.
        if (light.m_bCapsule) bounds.AddBox(Around(light.m_vPosition + light.m_vUp, light.m_flRange));
        return bounds;
    }
    case EntityLightType_t::Directional: return Around({}, kMapExtent);
    case EntityLightType_t::Spot: return SpotBounds(light);
    case EntityLightType_t::Orthographic: return OrthographicBounds(light);
    case EntityLightType_t::None: break;
    }
    return EntityLightDesc_t().m_Bounds;
}

// The steps depend on each other: the range needs the attenuation, the normalizer needs the final
// range, and the bounds need both range and type. An intensityThreshold of 0 leaves the range as
// given.
void FinalizeEntityLight(EntityLightDesc_t& light, float intensityThreshold) {
    const bool isPoint = light.m_nType == EntityLightType_t::Point, isSpot = light.m_nType == EntityLightType_t::Spot;
    const float constant = light.m_flConstantAttenuation, linear = light.m_flLinearAttenuation,
                quadratic = light.m_flQuadraticAttenuation;
    // Bits 1, 2 and 4 tell which attenuation factors are in use and are rebuilt here; 8 is set in
    // any case and the higher bits are kept. A light with only a quadratic factor gets 4 and 8.
    light.m_nFlags =
        (light.m_nFlags & ~7u) | 8u | (constant != 0 ? 1u : 0u) | (linear != 0 ? 2u : 0u) | (quadratic != 0 ? 4u : 0u);

    light.m_flCosInner = light.m_flCosOuter = light.m_flTanOuter = 1;
    if (isSpot || light.m_bCapsule) {
        const float outer = light.m_flOuterConeAngle * kDegreesToRadians;
        light.m_flCosInner = K_cosf(light.m_flInnerConeAngle * kDegreesToRadians);
        light.m_flCosOuter = K_cosf(outer);
        light.m_flTanOuter = K_tanf(std::min(outer, 1.5706964f)); // just below a right angle
        const float width = light.m_flCosInner - light.m_flCosOuter;
        // With this scale (cosine - m_flCosOuter) * m_flConeScale runs from 0 at the outer angle
        // to 1 at the inner one. Angles of 0 and 60 degrees give 1 / (1 - 0.5) = 2; equal angles
        // give 1 instead of a division by 0.
        light.m_flConeScale = width > 1e-10f ? 1 / width : 1;
    }
    if (light.m_nType == EntityLightType_t::Directional) light.m_vPosition = light.m_vDirection * kOutsideMap;

    // EntityLightRangeForThreshold reads this, so a value from an earlier call must not remain.
    light.m_flRangeNormalizer = 0;
    if ((isPoint || isSpot) && constant == 0 && intensityThreshold > 0) {
        const float visible = EntityLightRangeForThreshold(light, intensityThreshold);
        // A given range can only be shortened; 0 means that none was given.
        light.m_flRange = light.m_flRange > 0 ? std::min(light.m_flRange, visible) : visible;
    }
    const float range = light.m_flRange;
    if (!(constant > 0) && range > 0) {
        // The strength left at the range, 1 / 10000 for a range of 100 and a quadratic factor of
        // 1. Subtracted from the falloff, it lets the light end at 0 there. The epsilon prevents a
        // division by 0 when both terms vanish.
        light.m_flRangeNormalizer =
            1 / (range * range * quadratic + range * linear + std::numeric_limits<float>::epsilon());
    }
    light.m_Bounds = EntityLightBounds(light);
}

// --- Views and rays -------------------------------------------------------------------------------------

int EntityLightViews(const EntityLightDesc_t& light, float farDistance, CLightView views[6]) {
    // A distance that is not above 0 asks for the light's own.
    if (!(farDistance > 0)) farDistance = light.m_flMaxDistance > 0 ? light.m_flMaxDistance : light.m_flRange;
    auto perspective = [&](CLightView& view, const Vector& forward, float fov) {
        Vector left, up;
        ForwardToLeftUp(forward, left, up);
        view = {};
        view.SetupPerspective(light.m_vPosition, light.m_flNearDistance, farDistance, fov, 1, forward, left, up);
    };
    switch (light.m_nType) {
    case EntityLightType_t::Spot:
        // The cone angle is measured from the middle, so the field of view is twice that, after
        // the cap.
        perspective(views[0], light.m_vDirection, 2 * std::min(light.m_flOuterConeAngle, kWidestSpotView));
        return 1;
    case EntityLightType_t::Orthographic: {
        CLightView& view = views[0] = {};
        view.m_vOrigin = light.m_vPosition;
        view.m_angAngles = VectorAnglesWithUp(light.m_vDirection, light.m_vUp);
        view.m_flFov = CLightView::kOrthographic;
        view.m_flOrthoWidth = light.m_flOrthoWidth;
        view.m_flOrthoHeight = light.m_flOrthoHeight;
        view.m_flAspect = light.m_flOrthoWidth / light.m_flOrthoHeight;
        view.m_flZNear = 0;
        view.m_flZFar = farDistance;
        view.Update();
        return 1;
    }
    case EntityLightType_t::Point:
        // The views follow kAxes, so view i + 3 looks opposite to view i.
        for (int i = 0; i < 6; ++i) perspective(views[i], kAxes[i], 95); // a little overlap
        return 6;
    default: return 0;
    }
}

// The square root spreads points evenly over the area: u0 = 0.25 gives radius 0.5, which encloses
// a quarter of the disk. With u0 = 1 the point lies on the rim, which the ray code uses to get a
// plain direction around an axis.
Vector DiskOffset(float u0, float u1, const Vector& t0, const Vector& t1) {
    float sine, cosine;
    K_sincosf(u1 * kTwoPi, &sine, &cosine);
    return std::sqrt(u0) * (cosine * t0 + sine * t1);
}

// Shirley and Chiu, "A Low Distortion Map Between Disk and Square", 1997.
Vector2D SquareToConcentricDisc(float u, float v) {
    const float a = 2 * u - 1, b = 2 * v - 1;
    // The middle has no angle, and the division below would be 0 / 0.
    if (a == 0 && b == 0) return {};
    const bool wide = std::abs(a) > std::abs(b);
    // The coordinate that is larger in size becomes the radius with its sign, so a negative one
    // lands on the opposite side. For a = 1 and b = 0.5 the radius is 1 and the angle an eighth of
    // pi. At a = b both branches give a quarter of pi, so the wedges join.
    const float radius = wide ? a : b;
    float sine, cosine;
    K_sincosf(0.7853982f * (wide ? b / a : 2 - a / b), &sine, &cosine);
    return {radius * cosine, radius * sine};
}

bool GenerateEntityLightRay(const EntityLightDesc_t& light, Vector& origin, Vector& direction, float u0, float u1,
                            const Vector& sceneCenter, float sceneRadius) {
    Vector x, y;
    switch (light.m_nType) {
    case EntityLightType_t::Point: {
        // Equals sqrt(1 - z * z) for z = 1 - 2 * u1. An even spread of z covers the sphere evenly;
        // u1 = 0.5 lies on the equator with radius 1.
        const float radius = 2 * std::sqrt(std::max(u1 - u1 * u1, 0.0f));
        origin = light.m_vPosition;
        direction = radius * DiskOffset(1, u0, {1, 0, 0}, {0, 1, 0}) + Vector{0, 0, 1 - 2 * u1};
        return true;
    }
    case EntityLightType_t::Spot: {
        // Runs evenly from 1 on the axis to m_flCosOuter at the edge, which spreads the rays
        // evenly over the cone's solid angle. FinalizeEntityLight must have set m_flCosOuter.
        const float cosine = u0 * light.m_flCosOuter + (1 - u0);
        BasisFromUnitNormal(light.m_vDirection, x, y);
        origin = light.m_vPosition;
        direction =
            std::sqrt(std::max(1 - cosine * cosine, 0.0f)) * DiskOffset(1, u1, x, y) + cosine * light.m_vDirection;
        return true;
    }
    case EntityLightType_t::Directional:
        BasisFromUnitNormal(light.m_vDirection, x, y);
        // Starts on a disk that touches the scene's sphere on the side of the light. Here u1
        // chooses the radius and u0 the angle.
        origin = sceneCenter + sceneRadius * (light.m_vDirection + 0.5f * DiskOffset(u1, u0, x, y));
        direction = -light.m_vDirection;
        return true;
    case EntityLightType_t::Orthographic: {
        const Vector right = VectorNormalized(CrossProduct(light.m_vDirection, light.m_vUp));
        origin = light.m_vPosition + right * ((u0 - 0.5f) * light.m_flOrthoWidth) +
                 light.m_vUp * ((u1 - 0.5f) * light.m_flOrthoHeight);
        direction = light.m_vDirection;
        return true;
    }
    default: return false;
    }
}

Vector EntityLightShadowTarget(const EntityLightDesc_t& light, const Vector& shaded, const Vector2D& jitter) {
    const float size = light.m_flSourceSize;
    // Capsules and lights without a size are aimed at as if they were points.
    const bool jittered = jitter != kNoJitter && !light.m_bCapsule && size > 0;
    const Vector right = CrossProduct(light.m_vDirection, light.m_vUp);
    switch (light.m_nType) {
    case EntityLightType_t::Directional: {
        Vector direction = light.m_vDirection;
        if (jittered) direction += size * DiskOffset(jitter.x, jitter.y, right, light.m_vUp);
        // The target is a point far along the direction, because a directional light has no
        // position to aim at.
        return shaded + kLongestRay * direction;
    }
    case EntityLightType_t::Orthographic: {
        Vector direction = -light.m_vDirection;
        if (jittered) {
            direction += size * DiskOffset(jitter.x, jitter.y, right, light.m_vUp);
            VectorNormalize(direction);
        }
        // Goes from the shaded point to the plane through the light's position. Without jitter a
        // point 50 units in front has distance -50 and approach -1, so it moves 50 units. A
        // direction parallel to the plane never meets it and leaves the point where it is.
        const float approach = DotProduct(light.m_vDirection, direction);
        const float distance = DotProduct(light.m_vDirection, light.m_vPosition - shaded);
        return approach != 0 ? shaded + direction * (distance / approach) : shaded;
    }
    case EntityLightType_t::Point:
    case EntityLightType_t::Spot: {
        if (!jittered) return light.m_vPosition;
        // On the part of the emitting sphere that the point sees.
        Vector toShaded = shaded - light.m_vPosition, x, y;
        // VectorNormalize returns the old length, so this is the sine of the angle under which the
        // sphere is seen. Inside the sphere it is capped at 1, which shrinks the disk to nothing
        // and gives the surface point nearest to the shaded one.
        const float sine = std::min(size / VectorNormalize(toShaded), 1.0f);
        BasisFromUnitNormal(toShaded, x, y);
        // The disk is bounded by the rim of the visible cap. Size 3 at distance 5 gives a sine of
        // 0.6 and a disk radius of 3 * 0.8 = 2.4.
        const Vector2D disk = SquareToConcentricDisc(jitter.x, jitter.y) * (size * std::sqrt(1 - sine * sine));
        const Vector offset = disk.x * x + disk.y * y;
        // Lifts the disk point onto the sphere, towards the shaded point: at the rim above by
        // sqrt(9 - 5.76) = 1.8. The lower limit of 0 catches rounding.
        return light.m_vPosition + offset + toShaded * std::sqrt(std::max(size * size - offset.LengthSqr(), 0.0f));
    }
    default: return {};
    }
}
