#pragma once
// Distances and closest points, triangles, boxes, and frames around a direction.

#include "mathlib/vector.h"

class CUniformRandomStreamImpl;

// The point nearest to p on the line through a and b, or on the segment between them. t tells how far it lies from a
// (0) to b (1); it may be null. Where a and b are one point, that is the result.
void ClosestPointOnLine(const Vector& p, const Vector& a, const Vector& b, Vector& closest, float* t = nullptr);
void ClosestPointOnSegment(const Vector& p, const Vector& a, const Vector& b, Vector& closest, float* t = nullptr);
void ClosestPointOnSegment2D(const Vector2D& p, const Vector2D& a, const Vector2D& b, Vector2D& closest,
                             float* t = nullptr);
float DistanceSqrToLine(const Vector& p, const Vector& a, const Vector& b, float* t = nullptr);
float DistanceToLine2D(const Vector2D& p, const Vector2D& a, const Vector2D& b, float* t = nullptr);
float DistanceToSegment(const Vector& p, const Vector& a, const Vector& b, float* t = nullptr);
// As ClosestPointOnSegment, exact for segments of any length.
Vector NearestPointOnSegment(const Vector& a, const Vector& b, const Vector& p);

struct SegmentClosestPoints_t {
    Vector pointA;
    float fractionA = 0; // along the first segment
    Vector pointB;
    float fractionB = 0;
};
SegmentClosestPoints_t ClosestPointsBetweenSegments(const Vector& a0, const Vector& a1, const Vector& b0,
                                                    const Vector& b1);

// 0 inside the box.
float DistanceSqrToAABB(const Vector& mins, const Vector& maxs, const Vector& p);
// Corner 0 is mins; the bits 4, 2 and 1 of a corner's number choose maxs for x, y and z.
void BoxCorners(const Vector& mins, const Vector& maxs, Vector corners[8]);

Vector ClosestPointOnTriangle(const Vector& p, const Vector& a, const Vector& b, const Vector& c);
float TriangleArea(const Vector& a, const Vector& b, const Vector& c);
// The weights of a, b and c at p, each positive; true when p lies in the triangle.
bool BarycentricCoordinates(const Vector& a, const Vector& b, const Vector& c, const Vector& p, float& u, float& v,
                            float& w);
// The directions in which the texture coordinates x and y of a triangle grow, of length 1, or 0 where they don't.
void TriangleTangentSpace(const Vector& p0, const Vector& p1, const Vector& p2, const Vector2D& t0, const Vector2D& t1,
                          const Vector2D& t2, Vector& sDir, Vector& tDir);

// Two directions perpendicular to a third and to each other. The first form normalises forward, and then
// tangent x bitangent = forward; the others expect length 1.
void VectorPerpendicularBasis(Vector& forward, Vector& tangent, Vector& bitangent);
void BasisFromUnitNormal(const Vector& n, Vector& b1, Vector& b2);
void TangentFromNormal(const Vector& n, Vector& tangent);

// Any direction, each as likely as the others; its length is 1 within 0.001.
Vector RandomUnitVector(CUniformRandomStreamImpl& stream);
