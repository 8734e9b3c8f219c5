#pragma once
// Planes, and what they cut.
//
// Two forms are in use. Plane_t and whatever speaks of a distance mean the plane normal·p = distance, with the front
// where normal·p is greater. ComputePolygonPlane gives the offset d of normal·p + d = 0.

#include "mathlib/vector.h"

struct Plane_t {
    Vector normal;
    float distance = 0;

    constexpr bool operator==(const Plane_t&) const = default;
    constexpr float DistanceTo(const Vector& p) const { return DotProduct(normal, p) - distance; }
};

// The plane that fits a polygon of at least three points, which need not lie in one plane exactly. The normal looks at
// whoever sees the points run counter-clockwise.
void ComputePolygonPlane(const Vector points[], int count, Vector& normal, float& d);

// Keeps the part of a polygon in front of the plane and returns its number of points; 0 when nothing is in front.
// Points within epsilon count as on the plane. out has room for count + 1 points for a convex polygon, and for
// count + count / 2 in general.
int ClipPolyToPlane(const Vector in[], int count, Vector out[], const Vector& normal, float distance, float epsilon);

// False when the planes do not meet in a single point.
bool IntersectThreePlanes(const Plane_t& a, const Plane_t& b, const Plane_t& c, Vector& point);
