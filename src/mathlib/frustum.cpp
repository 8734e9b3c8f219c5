/*
 * Builds the six planes of a camera's view and converts them to and from a layout of four planes
 * side by side. A point is inside a plane when its dot product with the normal is at least the
 * distance. The order right, left, top, bottom, near, far links all functions here: the first four
 * go to `sides`, the last two to `depth`.
 */
#include "mathlib/frustum.h"

#include "mathlib/angles.h"
#include "morv0/mathfn.h"

void BuildPerspectiveFrustumPlanes(const Vector& origin, const Vector& forward, const Vector& left, const Vector& up,
                                   float zNear, float zFar, float fovXDegrees, float aspect, FrustumPlanes_t& out) {
    // For 90 degrees tanX is 1, and an aspect of 2 makes tanY 0.5.
    const float tanX = K_tanf(fovXDegrees * kDegreesToHalfRadians), tanY = tanX / aspect;
    const float depth = DotProduct(forward, origin);
    // The side planes all pass through the camera, so the origin gives their distance.
    auto side = [&](Vector normal) {
        VectorNormalize(normal);
        return Plane_t{normal, DotProduct(normal, origin)};
    };
    out = {{side(tanX * forward + left),
            side(tanX * forward - left),
            side(tanY * forward - up),
            side(tanY * forward + up),
            {forward, zNear + depth},
            {-forward, -zFar - depth}}};
}

void BuildPerspectiveSimdFrustum(SimdFrustum_t& out, const Vector& origin, const Vector& forward, const Vector& left,
                                 const Vector& up, float zNear, float zFar, float fovXDegrees, float aspect) {
    FrustumPlanes_t planes;
    BuildPerspectiveFrustumPlanes(origin, forward, left, up, zNear, zFar, fovXDegrees, aspect, planes);
    PlanesToSimdFrustum(out, planes);
}

void PlanesToSimdFrustum(SimdFrustum_t& out, const FrustumPlanes_t& frustum) {
    // Also zeroes lanes 2 and 3 of `depth`, which no plane fills. Their normal and distance of 0
    // shut out no point.
    out = {};
    for (int i = 0; i < 6; ++i) {
        const Plane_t& plane = frustum.planes[i];
        SimdPlanes_t& target = i < 4 ? out.sides : out.depth;
        const int lane = i % 4;
        for (int axis = 0; axis < 3; ++axis) {
            target.normal[axis][lane] = plane.normal[axis];
            // A component of -0 is not below 0 and gets an empty mask.
            target.negative[axis][lane] = plane.normal[axis] < 0 ? ~0u : 0u;
            target.magnitude[axis][lane] = std::abs(plane.normal[axis]);
        }
        target.distance[lane] = plane.distance;
    }
}

// Reads only normals and distances; masks and magnitudes follow from the normals.
void SimdFrustumToPlanes(const SimdFrustum_t& frustum, FrustumPlanes_t& out) {
    for (int i = 0; i < 6; ++i) {
        const SimdPlanes_t& source = i < 4 ? frustum.sides : frustum.depth;
        const int lane = i % 4;
        out.planes[i] = {{source.normal[0][lane], source.normal[1][lane], source.normal[2][lane]},
                         source.distance[lane]};
    }
}

bool SimdFrustumCorners(const SimdFrustum_t& frustum, Vector corners[8]) {
    FrustumPlanes_t f;
    SimdFrustumToPlanes(frustum, f);
    const auto& [right, left, top, bottom, zNear, zFar] = f.planes;
    // Bit 0 of i selects right, bit 1 top and bit 2 far, so corner 5 is far, right, bottom. On
    // failure the corners found earlier have already been written.
    for (int i = 0; i < 8; ++i)
        if (!IntersectThreePlanes(i & 4 ? zFar : zNear, i & 1 ? right : left, i & 2 ? top : bottom, corners[i]))
            return false;
    return true;
}
