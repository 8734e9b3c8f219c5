/*
 * Finds where rays, segments, moving points and swept boxes meet spheres, boxes, triangles, planes
 * and one another. Nothing is kept between calls. The segment test for spheres cuts the range of
 * the endless line to 0 to 1. A swept box becomes a plain ray against a box grown by the extents,
 * so one clipping loop serves both, and the trace is built from the fractions and the face that
 * this loop leaves behind.
 */
#include "mathlib/ray.h"

#include "mathlib/clamp.h"

bool IntersectRayWithSphere(const Vector& origin, const Vector& delta, const Vector& center, float radius, float& t1,
                            float& t2) {
    // Putting origin + t · delta into the sphere's equation gives a quadratic in t. From x = -10
    // with delta 20 and radius 5 about 0: a = 400, b = -400, c = 75, root = 200, so t1 = 0.25 and
    // t2 = 0.75.
    const Vector toOrigin = origin - center;
    const float a = delta.LengthSqr(), c = toOrigin.LengthSqr() - radius * radius;
    // Without movement there is nothing to divide by; what counts then is whether the origin lies
    // in the sphere.
    if (!(a > 0)) {
        t1 = t2 = 0;
        return c <= 0;
    }
    const float b = 2.0f * DotProduct(toOrigin, delta);
    const float discriminant = b * b - 4.0f * a * c;
    if (discriminant < 0) return false;
    const float root = std::sqrt(discriminant), scale = 0.5f / a;
    t1 = (-b - root) * scale;
    t2 = (root - b) * scale;
    return true;
}

bool IntersectSegmentWithSphere(const Vector& origin, const Vector& delta, const Vector& center, float radius,
                                float& t1, float& t2) {
    float enter, leave;
    // enter and leave are read only after the call has succeeded, so it must stay first. A range
    // from -0.5 to 0.5 is a start inside and becomes 0 to 0.5.
    if (!IntersectRayWithSphere(origin, delta, center, radius, enter, leave) || enter > 1 || leave < 0) return false;
    t1 = std::max(enter, 0.0f);
    t2 = std::min(leave, 1.0f);
    return true;
}

bool IntersectMovingPointWithSphere(const Vector& start, const Vector& delta, const Vector& center, float radius,
                                    Vector* entry) {
    if ((start - center).LengthSqr() <= radius * radius) {
        if (entry) *entry = start;
        return true;
    }
    const float lengthSqr = delta.LengthSqr();
    if (lengthSqr < 1e-5f) return false;
    const float t = DotProduct(delta, center - start) / lengthSqr;
    if (!(t >= 0)) return false;
    // When the closest point lies beyond the end of the movement, the end itself must be in the
    // sphere.
    if ((start + std::min(t, 1.0f) * delta - center).LengthSqr() > radius * radius) return false;
    if (entry) {
        // Half the chord back from the closest point of the whole line, so t is not limited here:
        // radius 5 and a line passing at 3 give a step of 4.
        const Vector closest = start + t * delta;
        *entry = closest - std::sqrt(radius * radius - (closest - center).LengthSqr()) * VectorNormalized(delta);
    }
    return true;
}

bool IntersectRayWithAABB(const Vector& start, const Vector& delta, const Vector& mins, const Vector& maxs,
                          float tolerance, BoxTraceResult_t& result) {
    result = {};
    for (int side = 0; side < 6; ++side) {
        const int axis = side % 3;
        // How far the start and the end are outside this face.
        const float d1 = side < 3 ? mins[axis] - start[axis] : start[axis] - maxs[axis];
        const float d2 = side < 3 ? d1 - delta[axis] : d1 + delta[axis];
        if (d1 > 0) result.startInside = false;
        // Outside one face at both ends means outside all the way. Equal distances end here or at
        // the next test, so d1 - d2 is never 0 below.
        if (d1 > 0 && d2 > 0) {
            result.hitSide = -1;
            return false;
        }
        if (d1 <= 0 && d2 <= 0) continue;
        if (d1 > d2) {
            // From 10 outside to 10 inside with tolerance 1 gives 9 / 20 = 0.45. The last face
            // entered counts, since the ray is inside only after passing them all.
            const float enter = std::max(d1 - tolerance, 0.0f) / (d1 - d2);
            if (enter > result.t1) {
                result.t1 = enter;
                result.hitSide = side;
            }
        } else {
            const float leave = (d1 + tolerance) / (d1 - d2);
            if (leave < result.t2) {
                result.t2 = leave;
                if (result.hitSide < 0) result.hitSide = side;
            }
        }
    }
    // From outside, the ray must enter its last face before it leaves the first. From inside no
    // face is entered and t1 stays -1, which IntersectRayWithBox relies on.
    return result.startInside || (result.t1 < result.t2 && result.t1 >= 0);
}

bool IsBoxIntersectingRay(const BoxBounds_t& box, const Vector& origin, const Vector& delta) {
    float near = 0, far = 1;
    for (int axis = 0; axis < 3; ++axis) {
        const float toMin = box.mins[axis] - origin[axis], toMax = box.maxs[axis] - origin[axis];
        if ((toMin > 0 && toMin > delta[axis]) || (toMax < 0 && toMax < delta[axis])) return false;
        if (delta[axis] == 0) continue; // between the faces all the way
        const float t1 = toMin / delta[axis], t2 = toMax / delta[axis];
        // The ray is in the box while it is between the faces of every axis, so the ranges are
        // intersected. min and max sort the faces for either direction of travel.
        near = std::max(near, std::min(t1, t2));
        far = std::min(far, std::max(t1, t2));
    }
    return near <= far;
}

bool IntersectRayWithBox(const Ray_t& ray, const Vector& mins, const Vector& maxs, float tolerance,
                         RayBoxTrace_t& trace, float* fractionLeftSolid) {
    if (ray.isRay) return IntersectRayWithBox(ray.start, ray.delta, mins, maxs, tolerance, trace, fractionLeftSolid);
    // Half size 2 against a box from 0 to 10 acts like the centre against one from -2 to 12. The
    // plane distance is that of the grown box.
    const bool hit = IntersectRayWithBox(
        ray.start, ray.delta, mins - ray.extents, maxs + ray.extents, tolerance, trace, fractionLeftSolid);
    trace.start += ray.startOffset;
    trace.end += ray.startOffset;
    return hit;
}

bool IntersectRayWithBox(const Vector& start, const Vector& delta, const Vector& mins, const Vector& maxs,
                         float tolerance, RayBoxTrace_t& trace, float* fractionLeftSolid) {
    // Filled in before the test, so that a miss describes the whole ray. The plane and hitAxis are
    // not written then.
    trace.start = start;
    trace.end = start + delta;
    trace.startSolid = false;
    trace.fraction = 1;
    trace.contents = 0;

    BoxTraceResult_t box;
    if (!IntersectRayWithAABB(start, delta, mins, maxs, tolerance, box)) return false;
    trace.startSolid = box.startInside;
    trace.contents = 1;
    if (box.t1 < box.t2 && box.t1 >= 0) {
        trace.fraction = box.startInside ? 0 : box.t1;
        trace.end = start + trace.fraction * delta;
        const int axis = box.hitSide % 3;
        const bool minFace = box.hitSide < 3;
        trace.planeNormal = {};
        trace.planeNormal[axis] = minFace ? -1 : 1;
        // The plane is normal · p = distance: a min face at x = 4 has the normal -1 and the
        // distance -4.
        trace.planeDistance = minFace ? -mins[axis] : maxs[axis];
        trace.hitAxis = axis;
        return true;
    }
    // Only a start inside gets here. With no face entered, the plane is simply one through the
    // start facing +X.
    trace.fraction = 0;
    if (fractionLeftSolid) *fractionLeftSolid = box.t2;
    trace.end = start;
    trace.planeDistance = start.x;
    trace.planeNormal = {1, 0, 0};
    trace.hitAxis = 0;
    trace.start = start + box.t2 * delta;
    return true;
}

// Möller and Trumbore, "Fast, Minimum Storage Ray/Triangle Intersection", 1997.
float IntersectRayWithTriangle(const Ray_t& ray, const Vector& a, const Vector& b, const Vector& c, bool oneSided) {
    const Vector edge1 = b - a, edge2 = c - a;
    if (oneSided && DotProduct(ray.delta, CrossProduct(edge2, edge1)) >= 0) return -1;
    const Vector p = CrossProduct(ray.delta, edge2);
    const float determinant = DotProduct(edge1, p);
    if (std::abs(determinant) < 1e-6f) return -1;
    const Vector toStart = ray.start - a;
    // The hit point is a + u · edge1 + v · edge2, inside while u and v are at least 0 and their
    // sum is at most 1. The negated tests reject NaN too.
    const float u = DotProduct(toStart, p) / determinant;
    if (!(u >= 0 && u <= 1)) return -1;
    const Vector q = CrossProduct(toStart, edge1);
    const float v = DotProduct(ray.delta, q) / determinant;
    if (!(v >= 0 && u + v <= 1)) return -1;

    float tolerance = 0;
    if (!ray.isRay) {
        const Vector reach = ray.delta * ray.extents;
        // The box's reach along the ray as a fraction of its length: delta (10, 0, 0) and extents
        // of 2 give 20 / 100 = 0.2. Only t gets this slack; u and v still judge the path of the
        // centre.
        tolerance = (std::abs(reach.x) + std::abs(reach.y) + std::abs(reach.z)) / std::max(ray.delta.LengthSqr(), 1.0f);
        tolerance += 0.001f;
    }
    const float t = DotProduct(edge2, q) / determinant;
    if (!(t >= -tolerance && t <= 1 + tolerance)) return -1;
    return ClampFloat(t, 0, 1);
}

float IntersectRayWithPlane(const Vector& start, const Vector& direction, const Vector& normal, float distance) {
    const float approach = DotProduct(direction, normal);
    return approach == 0 ? 0 : (distance - DotProduct(start, normal)) / approach;
}

bool IntersectRayWithRay(const RayLine_t& ray0, const RayLine_t& ray1, float& t0, float& t1) {
    const Vector d0 = VectorNormalized(ray0.direction), d1 = VectorNormalized(ray1.direction);
    const Vector across = CrossProduct(d0, d1);
    const float lengthSqr = across.LengthSqr();
    if (lengthSqr == 0) {
        t0 = t1 = 0;
        return false;
    }
    const Vector w = ray1.origin - ray0.origin;
    // Distances, as the directions have length 1; they may be negative. Skew lines get them too,
    // though the result is false.
    t0 = DotProduct(w, CrossProduct(d1, across)) / lengthSqr;
    t1 = DotProduct(w, CrossProduct(d0, across)) / lengthSqr;
    return ray0.origin + t0 * d0 == ray1.origin + t1 * d1;
}

bool IntersectRayWithRay2D(const RayLine2D_t& ray0, const RayLine2D_t& ray1, float& t0, float& t1) {
    const Vector2D &d0 = ray0.direction, &d1 = ray1.direction, w = ray1.origin - ray0.origin;
    const float determinant = d1.y * d0.x - d1.x * d0.y;
    if (std::abs(determinant) < 1e-6f) return false;
    t0 = (w.x * d1.y - w.y * d1.x) / determinant;
    // The larger component loses least.
    t1 = std::abs(d1.x) > std::abs(d1.y) ? (t0 * d0.x - w.x) / d1.x : (t0 * d0.y - w.y) / d1.y;
    return true;
}
