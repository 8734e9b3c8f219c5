#pragma once
// Boxes, level and turned: do they overlap each other, a sphere, a triangle or a point?

#include "mathlib/aabb.h"
#include "mathlib/angles.h"
#include "mathlib/matrix.h"
#include "mathlib/quaternion.h"
#include "mathlib/vector.h"

// Touching is enough here.
bool IsBoxIntersectingBox(const Vector& mins1, const Vector& maxs1, const Vector& mins2, const Vector& maxs2);
// Negative scales mirror the box, whose lower corner is another one then.
void ScaleOrMirrorBox(AABB_t& box, const Vector& scales);
// The tolerance enlarges the box.
bool TriangleIntersectsAABB(const Vector& boxCenter, const Vector& boxExtents, const Vector& a, const Vector& b,
                            const Vector& c, float tolerance);

// A box anywhere in space.
struct OrientedBox_t {
    Quaternion orientation;
    Vector center;
    Vector halfExtents;
};
Vector OrientedBoxClosestPoint(const OrientedBox_t& box, const Vector& point); // the point itself, when it is inside
bool OrientedBoxIntersectsSphere(const OrientedBox_t& box, const Vector& center, float radius);
bool OrientedBoxesIntersect(const OrientedBox_t& a, const OrientedBox_t& b);

// Boxes as objects have them: mins and maxs relative to an origin, turned about it.
bool IsPointInBox(const Vector& point, const Vector& origin, const QAngle& angles, const Vector& mins,
                  const Vector& maxs);
bool IsOBBIntersectingOBB(const Vector& origin1, const QAngle& angles1, const Vector& mins1, const Vector& maxs1,
                          const Vector& origin2, const QAngle& angles2, const Vector& mins2, const Vector& maxs2,
                          float tolerance = 0);
// Finds a direction along which the boxes lie apart; false when they overlap by more than the tolerance.
bool ComputeSeparatingPlane(const Vector& origin1, const QAngle& angles1, const Vector& mins1, const Vector& maxs1,
                            const Vector& origin2, const QAngle& angles2, const Vector& mins2, const Vector& maxs2,
                            float tolerance, Vector& axis);
// The same for the matrices that lead to the centre of box 1 and from the centre of box 2.
bool ComputeSeparatingAxis(const matrix3x4_t& worldToBox1, const matrix3x4_t& box2ToWorld, const Vector& halfExtents1,
                           const Vector& halfExtents2, float tolerance, Vector& axis);
