/*
 * Fits a plane to a polygon, cuts polygons by a plane and finds the point where three planes meet.
 * Clipping first sorts the points by side, so that polygons wholly on one side are done early.
 * Only a polygon with points on both sides is walked edge by edge.
 */
#include "mathlib/plane.h"

#include <limits>

// Newell's method: every edge adds the areas that it spans on the three coordinate planes.
void ComputePolygonPlane(const Vector points[], int count, Vector& normal, float& d) {
    Vector area, sum;
    for (int i = 0; i < count; ++i) {
        const Vector &p = points[i], &q = points[i + 1 == count ? 0 : i + 1];
        area += {(p.y - q.y) * (p.z + q.z), (p.z - q.z) * (p.x + q.x), (p.x - q.x) * (p.y + q.y)};
        sum += p;
    }
    // The length is twice the polygon's area. The epsilon makes a polygon without area give a zero
    // normal instead of a division by 0.
    const float length = area.Length() + std::numeric_limits<float>::epsilon();
    normal = area / length;
    // The offset is that of the mean of all points, so no single corner decides it.
    d = -DotProduct(area, sum) / (float(count) * length);
}

// out must not overlap in: a point and a crossing may be written for one point read.
int ClipPolyToPlane(const Vector in[], int count, Vector out[], const Vector& normal, float distance, float epsilon) {
    const Plane_t plane{normal, distance};
    // 1 in front, -1 behind, 0 on the plane.
    auto sideOf = [epsilon](float d) { return d > epsilon ? 1 : d < -epsilon ? -1 : 0; };
    bool anyFront = false, anyBack = false;
    for (int i = 0; i < count; ++i) {
        const int side = sideOf(plane.DistanceTo(in[i]));
        anyFront |= side > 0;
        anyBack |= side < 0;
    }
    if (!anyFront) return 0;
    if (!anyBack) {
        std::copy_n(in, count, out);
        return count;
    }

    int written = 0;
    for (int i = 0; i < count; ++i) {
        const Vector &point = in[i], &next = in[i + 1 == count ? 0 : i + 1];
        const float d = plane.DistanceTo(point), nextD = plane.DistanceTo(next);
        const int side = sideOf(d), nextSide = sideOf(nextD);
        if (side >= 0) out[written++] = point;
        // Only an edge from one side to the other has a crossing. A point on the plane has side 0
        // and was already kept itself. With distances 3 and -1 the crossing lies at 3 / 4 of the
        // edge.
        if (side * nextSide >= 0) continue;
        Vector crossing = VectorLerp(point, next, d / (d - nextD));
        // Planes along the axes cut at exactly the same coordinate everywhere, so that the pieces fit together.
        for (int axis = 0; axis < 3; ++axis)
            if (std::abs(normal[axis]) == 1) crossing[axis] = normal[axis] * distance;
        out[written++] = crossing;
    }
    return written;
}

bool IntersectThreePlanes(const Plane_t& a, const Plane_t& b, const Plane_t& c, Vector& point) {
    const Vector bc = CrossProduct(b.normal, c.normal);
    const float determinant = DotProduct(a.normal, bc);
    // The determinant nears 0 when two planes are parallel or all three share a direction. Written
    // this way, the test also rejects NaN.
    if (!(std::abs(determinant) >= std::numeric_limits<float>::epsilon())) return false;
    point = (a.distance * bc + b.distance * CrossProduct(c.normal, a.normal) +
             c.distance * CrossProduct(a.normal, b.normal)) /
            determinant;
    return true;
}
