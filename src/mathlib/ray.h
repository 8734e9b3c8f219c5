#pragma once
// What rays, segments and moving boxes hit.
//
// A ray is a start and a delta; results tell where along the delta something happens, from 0 to 1 within its length.

#include "mathlib/vector.h"

#include <cstdint>

// Spheres. The first form has no ends, the second gives fractions within the segment. They are written on a hit only.
bool IntersectRayWithSphere(const Vector& origin, const Vector& delta, const Vector& center, float radius, float& t1,
                            float& t2);
bool IntersectSegmentWithSphere(const Vector& origin, const Vector& delta, const Vector& center, float radius,
                                float& t1, float& t2);
// The point where something moving enters the sphere; its start, when it is inside already.
bool IntersectMovingPointWithSphere(const Vector& start, const Vector& delta, const Vector& center, float radius,
                                    Vector* entry = nullptr);

struct BoxTraceResult_t {
    float t1 = -1; // where the ray enters
    float t2 = 1;  // where it leaves
    // The face at t1, or the first one left by a ray from inside: 0 to 2 the min faces of X, Y and Z, 3 to 5 the max
    // faces, -1 none.
    int hitSide = -1;
    bool startInside = true;
};
// A positive tolerance stops the ray that far before the face.
bool IntersectRayWithAABB(const Vector& start, const Vector& delta, const Vector& mins, const Vector& maxs,
                          float tolerance, BoxTraceResult_t& result);

// Any contact at all, without details.
struct BoxBounds_t {
    Vector mins, maxs;
};
bool IsBoxIntersectingRay(const BoxBounds_t& box, const Vector& origin, const Vector& delta);

// A ray, or a box swept along one.
struct Ray_t {
    VectorAligned start; // the centre of the box
    VectorAligned delta;
    VectorAligned startOffset; // from the centre to the point that the trace speaks of
    VectorAligned extents;     // half the size of the box
    bool isRay = true;         // no extents
    bool isSwept = true;       // delta is not 0
};

struct RayBoxTrace_t {
    Vector start;
    Vector end; // where it stops
    Vector planeNormal;
    float planeDistance = 0;
    uint64_t contents = 0; // 1: solid
    float fraction = 1;
    int hitAxis = 0;
    bool startSolid = false;
};
// A ray from inside is stopped at once; its start moves to the point where it would leave the box, and
// fractionLeftSolid, which may be null, tells where that is. Without a hit the trace reaches the end of the ray.
bool IntersectRayWithBox(const Ray_t& ray, const Vector& mins, const Vector& maxs, float tolerance,
                         RayBoxTrace_t& trace, float* fractionLeftSolid = nullptr);
bool IntersectRayWithBox(const Vector& start, const Vector& delta, const Vector& mins, const Vector& maxs,
                         float tolerance, RayBoxTrace_t& trace, float* fractionLeftSolid = nullptr);

// The fraction at which the triangle is hit, or -1. One-sided triangles are hit from the side on which a, b and c run
// clockwise. Swept boxes hit a little beyond the triangle's plane as well.
float IntersectRayWithTriangle(const Ray_t& ray, const Vector& a, const Vector& b, const Vector& c, bool oneSided);

// 0 for a ray along the plane normal·p = distance.
float IntersectRayWithPlane(const Vector& start, const Vector& direction, const Vector& normal, float distance);

struct RayLine_t {
    Vector origin, direction;
};
// How far along their directions, taken with length 1, the rays are closest. True only when they meet exactly.
bool IntersectRayWithRay(const RayLine_t& ray0, const RayLine_t& ray1, float& t0, float& t1);

struct RayLine2D_t {
    Vector2D origin, direction;
};
// The fractions at which the lines cross; false for parallel ones.
bool IntersectRayWithRay2D(const RayLine2D_t& ray0, const RayLine2D_t& ray1, float& t0, float& t1);
