#pragma once
// The part of space that a camera sees, as six planes whose normals point inside.

#include "mathlib/plane.h"

#include <cstdint>

struct FrustumPlanes_t {
    Plane_t planes[6]; // right, left, top, bottom, near, far
};

// Up to four planes side by side, with what a box test needs to find a box's foremost corner without branching.
struct alignas(16) SimdPlanes_t {
    float normal[3][4] = {}; // x, y and z of each plane
    float distance[4] = {};
    uint32_t negative[3][4] = {}; // all bits set where the normal's component is below 0
    float magnitude[3][4] = {};   // the components without their sign
};

struct SimdFrustum_t {
    SimdPlanes_t sides; // right, left, top, bottom
    SimdPlanes_t depth; // near, far
};

// forward, left and up have length 1; aspect is width over height.
void BuildPerspectiveFrustumPlanes(const Vector& origin, const Vector& forward, const Vector& left, const Vector& up,
                                   float zNear, float zFar, float fovXDegrees, float aspect, FrustumPlanes_t& out);
void BuildPerspectiveSimdFrustum(SimdFrustum_t& out, const Vector& origin, const Vector& forward, const Vector& left,
                                 const Vector& up, float zNear, float zFar, float fovXDegrees, float aspect);
void PlanesToSimdFrustum(SimdFrustum_t& out, const FrustumPlanes_t& planes);
void SimdFrustumToPlanes(const SimdFrustum_t& frustum, FrustumPlanes_t& out);

// The near corners left bottom, right bottom, left top, right top, then the far ones. False when planes don't meet.
bool SimdFrustumCorners(const SimdFrustum_t& frustum, Vector corners[8]);
