/*
 * Tells how strongly a light reaches a point, which space it covers, and makes random rays that
 * leave it. Points pass between clip space and the world through the light's matrices, and the
 * window, bounds and side planes all come from the eight clip corners, whose order the index
 * tables here depend on. BarnLightAttenuation covers the fades along the depth, with distance and
 * with angle; the fade across the window is separate, in BarnLightWindowShape.
 * GenerateBarnLightRay starts from a point on the luminaire if SampleLuminaire finds one, and else
 * treats the light as a point or a plain window.
 */
#include "maplights/barnlight_evaluation.h"

#include "mathlib/clamp.h"
#include "mathlib/geometry.h"
#include "mathlib/map_size.h"
#include "mathlib/ray.h"
#include "morv0/mathfn.h"

#include <limits>

namespace {

constexpr float kTwoPi = 6.2831855f;
constexpr float kInfinitelyFar = std::numeric_limits<float>::max();

float Clamp01(float t) { return ClampFloat(t, 0, 1); }
// The clamp comes first because the cubic leaves the range outside 0 to 1: t = 2 would give -4.
float SmoothStep(float t) {
    t = Clamp01(t);
    return t * t * (3 - 2 * t);
}

// Around the near window, then around the far end.
constexpr Vector kClipCorners[] = {
    {-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}, {-1, -1, 1}, {1, -1, 1}, {1, 1, 1}, {-1, 1, 1}};

} // namespace

// Clip and world must be the same point in both spaces. Unless all fades are asked for, lights
// with an area go without the inverse square, and quads and disks without the angle fade too.
float BarnLightAttenuation(const BarnLightDesc_t& light, Vector* toLight, const Vector& clip, const Vector& world,
                           bool applyAllFades) {
    const LuminaireType_t type = light.m_nLuminaireType;
    const bool inverseSquare = applyAllFades || type == LuminaireType_t::PUNCTUAL;
    const bool angleFade = applyAllFades || (type != LuminaireType_t::QUAD && type != LuminaireType_t::DISK);

    float attenuation = 1;
    // A skirt of 4 reaches full strength at clip z 0.25 and half of it at 0.125; the far end
    // mirrors this.
    if (light.m_vSkirt.x > 0) attenuation = SmoothStep(light.m_vSkirt.x * clip.z);
    if (light.m_vSkirt.y > 0) attenuation *= SmoothStep((1 - clip.z) * light.m_vSkirt.y);
    const Vector4D& position = light.m_vLightPosition;
    // A directional light has no distance or angle to fade with, and its position is already the
    // direction to it.
    if (position.w == 0) {
        if (toLight) *toLight = position.XYZ();
        return attenuation;
    }

    const Vector d = position.XYZ() - world;
    const float distanceSqr = d.LengthSqr(), distance = std::sqrt(distanceSqr);
    // The strength stops growing inside the reference distance. With w = 100 it is 1 up to
    // distance 10 and 100 / 400 = 0.25 at 20; the maximum also keeps a distance of 0 from dividing
    // by 0.
    if (inverseSquare) attenuation *= position.w / std::max(position.w, distanceSqr);
    attenuation *= SmoothStep(distance * light.m_vDistanceFade.y + light.m_vDistanceFade.x);
    if (angleFade) {
        // For a light that is a line, the angle counts from the nearest point of the line. d runs
        // from the lit point to the light, so the lit point is the origin here.
        const Vector half = light.m_vAngleFade.z * QuaternionLeft(light.m_qOrientation);
        const Vector nearest = VectorNormalized(NearestPointOnSegment(d - half, d + half, {}));
        // This direction points back to the light, so the cosine is -1 straight ahead of it and y
        // is negative for a light that fades sideways. With x = -1 and y = -2, the fade is 1
        // straight ahead and 0 at 60 degrees.
        const float cosine = DotProduct(QuaternionForward(light.m_qOrientation), nearest);
        attenuation *= Clamp01(cosine * light.m_vAngleFade.y + light.m_vAngleFade.x);
    }
    if (toLight) *toLight = VectorNormalized(d);
    return attenuation;
}

float BarnLightWindowShape(const BarnLightDesc_t& light, const Vector2D& clip) {
    const float x = std::abs(clip.x), y = std::abs(clip.y), shape = light.m_flShape;
    const Vector2D& inner = light.m_vInnerRadius;
    // The two axes fade on their own and multiply. With an inner radius of 0.5, x = 0.75 gives
    // -0.25 / -0.5 = 0.5.
    if (shape == 0) return SmoothStep((x - 1) / (inner.x - 1)) * SmoothStep((y - 1) / (inner.y - 1));

    // Where the line from the middle through the point leaves a superellipse, as a multiple of the point.
    const float exponent = 2 / shape;
    // In the very middle the sum is 0 and the negative power would be infinite, which would make
    // the fade below NaN; the smallest float keeps it finite.
    auto edge = [&](float a, float b) {
        const float sum = K_powf(a, exponent) + K_powf(b, exponent);
        return K_powf(std::max(sum, std::numeric_limits<float>::min()), -0.5f * shape);
    };
    // Multiplying by the inner radii instead of dividing by them allows a radius of 0. For a
    // circle with inner radii of 0.5, the point (0.75, 0) has edges at 0.667 and 1.333, and the
    // fade is (1 - 1.333) / (0.667 - 1.333) = 0.5.
    const float innerEdge = edge(x * inner.y, y * inner.x) * inner.x * inner.y, outerEdge = edge(x, y);
    if (outerEdge > innerEdge) return SmoothStep((1 - outerEdge) / (innerEdge - outerEdge));
    // Both edges coincide, so there is no fade, only inside or outside.
    return outerEdge > 1 ? 1 : 0;
}

Vector BarnLightWorldToClip(const KMatrix& toClip, const Vector& world) {
    return KMatrixTransformPointProjective(toClip, world);
}

Vector BarnLightClipOriginToWorld(const BarnLightDesc_t& light) {
    return KMatrixTransformPointProjective(light.m_mFromClipSpace, {});
}

Vector4D BarnLightNearPlane(const KMatrix& fromClip) {
    const Vector a = KMatrixTransformPointProjective(fromClip, kClipCorners[0]),
                 b = KMatrixTransformPointProjective(fromClip, kClipCorners[1]),
                 c = KMatrixTransformPointProjective(fromClip, kClipCorners[2]);
    // The order of the factors sets the side: with an identity matrix the normal is (0, 0, -1),
    // out of the frustum.
    const Vector normal = VectorNormalized(CrossProduct(c - a, b - a));
    return {normal.x, normal.y, normal.z, DotProduct(normal, a)};
}

AABB_t BarnLightBounds(const BarnLightDesc_t& light) {
    const Vector first = KMatrixTransformPointProjective(light.m_mFromClipSpace, kClipCorners[0]);
    // Starts from a real corner, since a box starting at the origin would always contain the
    // origin.
    AABB_t bounds{first, first};
    for (const Vector& corner : kClipCorners)
        bounds.AddPoint(KMatrixTransformPointProjective(light.m_mFromClipSpace, corner));
    return bounds;
}

bool IsBarnLightGlobal(const BarnLightDesc_t& light) {
    if (light.m_vLightPosition.w != 0) return false;
    const AABB_t bounds = BarnLightBounds(light);
    // Each side may fall 1 unit short of the map's extent. Written as a negation, so that a NaN
    // bound counts as not reaching it.
    for (int i = 0; i < 3; ++i)
        if (!(bounds.m_vMinBounds[i] <= -(kMapExtent - 1) && bounds.m_vMaxBounds[i] >= kMapExtent - 1)) return false;
    return true;
}

float BarnLightMaxDistance(const BarnLightDesc_t& light) {
    if (light.m_vLightPosition.w == 0 || light.m_vDistanceFade.y == 0) return kInfinitelyFar;
    // Where distance·y + x falls to 0: x = 2 and y = -0.01 give 200.
    return -(light.m_vDistanceFade.x / light.m_vDistanceFade.y);
}

// The cosine, measured from the light's forward direction outwards, at which the angle fade
// reaches 0. BarnLightAttenuation measures towards the light, which turns the sign: hence x / y
// and not -x / y.
float BarnLightAngleFadeCosine(const BarnLightDesc_t& light) {
    const Vector& fade = light.m_vAngleFade;
    if (fade.y != 0) return fade.x / fade.y;
    // A constant fade has no edge. The results lie beyond any cosine, so that everything or
    // nothing is inside.
    return fade.x > 0 ? -1.1f : 1.1f;
}

namespace {

// L'Huilier's theorem; a, b and c are directions to the corners.
float SphericalTriangleArea(const Vector& a, const Vector& b, const Vector& c) {
    // Rounding can push the product of two unit vectors past 1, where the arc cosine is NaN.
    auto side = [](const Vector& v, const Vector& w) { return K_acosf(ClampFloat(DotProduct(v, w), -1, 1)); };
    const float ab = side(a, b), bc = side(b, c), ca = side(c, a);
    if (ab == 0 || bc == 0 || ca == 0) return 0;
    const float s = (ab + bc + ca) / 2;
    auto tangent = [s](float side) { return std::abs(K_tanf((s - side) / 2)); }; // never negative but for rounding
    // For an eighth of the sphere, each side is pi / 2 and s is 3 pi / 4; the root is 0.414, its
    // arc tangent pi / 8, and the area pi / 2.
    return 4 * K_atanf(std::sqrt(tangent(0) * tangent(ab) * tangent(bc) * tangent(ca)));
}

} // namespace

float BarnLightWindowSolidAngle(const KMatrix& fromClip, const Vector4D& lightPosition, float scale) {
    const Vector light = lightPosition.XYZ();
    Vector corners[4];
    for (int i = 0; i < 4; ++i) corners[i] = KMatrixTransformPointProjective(fromClip, kClipCorners[i]);
    // A directional light has no point to see the window from, so the window's area as seen along
    // the direction takes the place of the solid angle.
    if (lightPosition.w == 0)
        return DotProduct(light, CrossProduct(corners[1] - corners[0], corners[3] - corners[0])) * scale;
    for (Vector& corner : corners) corner = VectorNormalized(corner - light);
    // The window is split along the diagonal from corner 0 to corner 2.
    const float area = SphericalTriangleArea(corners[0], corners[1], corners[2]) +
                       SphericalTriangleArea(corners[0], corners[2], corners[3]);
    return area * lightPosition.w * scale;
}

// --- Rays -----------------------------------------------------------------------------------------------

namespace {

struct SurfacePoint {
    Vector point, normal;
};

// From 0 up to 1, without reaching it.
float Fraction(float t) { return ClampFloat(t, 0, 0.9999999f); }

// The axes may differ in length, which makes an ellipse; a turn of 1 is the full circle.
Vector OnCircle(const Vector& x, const Vector& y, float turn) {
    float sine, cosine;
    K_sincosf(turn * kTwoPi, &sine, &cosine);
    return cosine * x + sine * y;
}

// Only there because std::visit needs a case for each alternative; SampleLuminaire returns before
// reaching it.
SurfacePoint Sample(const std::monostate&, float, float) { return {}; }

SurfacePoint Sample(const LuminaireQuad_t& quad, float u0, float u1) {
    const Vector* p = quad.m_Positions;
    return {VectorLerp(VectorLerp(p[0], p[1], u0), VectorLerp(p[2], p[3], u0), u1), quad.m_vNormal};
}

SurfacePoint Sample(const LuminaireDisk_t& disk, float u0, float u1) {
    const Vector offset = OnCircle(disk.m_ScaledTangents[0], disk.m_ScaledTangents[1], u1);
    // The root spreads points evenly over the area: half of them fall within 0.707 of the radius,
    // which holds half the disk.
    return {disk.m_vCenter + std::sqrt(u0) * offset, disk.m_vNormal};
}

SurfacePoint Sample(const LuminaireSphere_t& sphere, float u0, float u1) {
    // Equal steps in height cover equal areas of a sphere. The ring's radius is sqrt(1 - z²) with
    // z = 1 - 2·u1: u1 = 0.1 gives z = 0.8 and radius 0.6.
    const float radius = 2 * std::sqrt(std::max(u1 - u1 * u1, 0.0f));
    const Vector normal = radius * OnCircle({1, 0, 0}, {0, 1, 0}, u0) + Vector{0, 0, 1 - 2 * u1};
    return {sphere.m_vPosition + sphere.m_flRadius * normal, normal};
}

SurfacePoint Sample(const LuminaireTube_t& tube, float u0, float u1) {
    const Vector *ends = tube.m_Endpoints, *tangents = tube.m_Tangents;
    const float caps = tube.m_flEndcapAreaPercentage;
    // u0 first chooses between side and caps by area, then is stretched to be used again. With a
    // share of 0.2, u0 = 0.6 lies on the side at half a turn, and 0.15 becomes 1.5: the second
    // cap, at 0.5. Without caps, the division by the share is not reached.
    if (u0 >= caps) {
        const Vector offset = tube.m_flRadius * OnCircle(tangents[0], tangents[1], Fraction((u0 - caps) / (1 - caps)));
        return {VectorLerp(ends[0], ends[1], u1) + offset, VectorNormalized(offset)};
    }
    const float onCaps = 2 * Fraction(u0 / caps);
    const int end = onCaps < 1 ? 0 : 1;
    const Vector offset =
        tube.m_flRadius * std::sqrt(Fraction(onCaps - float(end))) * OnCircle(tangents[0], tangents[1], u1);
    return {ends[end] + offset, VectorNormalized(ends[end] - ends[1 - end])};
}

// How far a ray gets inside the frustum. The near plane does not count.
float DistanceToFrustum(const KMatrix& fromClip, const Vector& origin, const Vector& direction) {
    // Left, bottom, right, top and far plane, by clip corner. They are endless planes, so the
    // nearest one ahead is the way out only for a ray that starts inside or on the near window.
    constexpr int sides[][3] = {{0, 3, 4}, {0, 1, 4}, {1, 2, 5}, {2, 3, 6}, {4, 5, 6}};
    float nearest = kLongestRay;
    for (const auto& [i, j, k] : sides) {
        const Vector a = KMatrixTransformPointProjective(fromClip, kClipCorners[i]),
                     b = KMatrixTransformPointProjective(fromClip, kClipCorners[j]),
                     c = KMatrixTransformPointProjective(fromClip, kClipCorners[k]);
        const Vector normal = VectorNormalized(CrossProduct(b - a, c - a));
        const float distance = IntersectRayWithPlane(origin, direction, normal, DotProduct(normal, a));
        if (distance > 0 && distance <= nearest) nearest = distance;
    }
    return nearest;
}

} // namespace

// On false, point and normal stay untouched.
bool SampleLuminaire(const BarnLightDesc_t& light, Vector& point, Vector* normal, float u0, float u1) {
    const bool hasArea = light.m_nLuminaireType != LuminaireType_t::PUNCTUAL &&
                         light.m_nLuminaireType <= LuminaireType_t::TUBE_WITH_END_CAPS;
    if (!hasArea || std::holds_alternative<std::monostate>(light.m_Luminaire)) return false;
    const SurfacePoint sample = std::visit([=](const auto& l) { return Sample(l, u0, u1); }, light.m_Luminaire);
    point = sample.point;
    if (normal) *normal = sample.normal;
    return true;
}

// Returns the ray's length, 0 if the sample gives no ray. With a luminaire, u0 and u1 choose the
// point on it, and u2 and u3 the direction or the point in the window; without one, u2 and u3 are
// unused.
float GenerateBarnLightRay(const BarnLightDesc_t& light, Vector& origin, Vector& direction, float u0, float u1,
                           float u2, float u3) {
    const KMatrix& fromClip = light.m_mFromClipSpace;
    const Vector position = light.m_vLightPosition.XYZ();
    const bool isDirectional = light.m_vLightPosition.w == 0;
    const float reach = BarnLightMaxDistance(light);

    Vector source, normal;
    if (SampleLuminaire(light, source, &normal, u0, u1)) {
        if (light.m_bLightInsideFrustum) {
            Vector x, y;
            BasisFromUnitNormal(normal, x, y);
            origin = source;
            // u3 is the cosine to the normal, which spreads directions evenly over the half
            // sphere.
            direction = std::sqrt(std::max(1 - u3 * u3, 0.0f)) * OnCircle(x, y, u2) + u3 * normal;
        } else {
            origin = KMatrixTransformPointProjective(fromClip, {2 * u2 - 1, 2 * u3 - 1, 0});
            // For a directional light the shape lies around the tip of the direction to the light,
            // so the way from it is the negated point.
            direction = isDirectional ? -source : VectorNormalized(origin - source);
            // This point of the surface faces away from the window.
            if (DotProduct(direction, normal) <= 0) return 0;
        }
        const float inside = DistanceToFrustum(fromClip, origin, direction);
        float enter, leave;
        if (isDirectional ||
            !IntersectRayWithSphere(origin, direction, position, std::min(reach, kLongestRay), enter, leave))
            return inside;
        // The ray also ends where it leaves the sphere of the light's reach.
        return std::min(inside, std::max(leave, 0.0f));
    }

    if (!light.m_bLightInsideFrustum) {
        origin = KMatrixTransformPointProjective(fromClip, {2 * u0 - 1, 2 * u1 - 1, 0});
        // Joining equal x and y on the near and far planes follows the frustum's own spread; the
        // length goes to the far end.
        direction = KMatrixTransformPointProjective(fromClip, {2 * u0 - 1, 2 * u1 - 1, 1}) - origin;
        return VectorNormalize(direction);
    }
    // Even steps in cosine cover the cone evenly: an edge at 0.5 and u0 = 0.5 give 0.75. Clamping
    // turns -1.1 into the full sphere.
    const float z = 1 - u0 + u0 * ClampFloat(BarnLightAngleFadeCosine(light), -1, 1);
    const Quaternion& q = light.m_qOrientation;
    origin = position;
    direction = std::sqrt(std::max(1 - z * z, 0.0f)) * OnCircle(QuaternionLeft(q), QuaternionUp(q), u1) +
                z * QuaternionForward(q);
    return reach;
}
