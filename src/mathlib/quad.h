#pragma once
// Places in quads: the corners are given in the order of the outline.

#include "mathlib/vector.h"

// Where p lies in the quad a, b, c, d: u runs from the edge AD to BC, v from AB to DC. Returns 1 inside, 0 outside, and
// 2 with u = v = -99999 where no such place exists.
int InverseBilinear(const Vector& a, const Vector& b, const Vector& c, const Vector& d, const Vector& p, Vector2D& uv);

// The way back, in the plane.
void BilinearInterpolate2D(const Vector2D& p0, const Vector2D& p1, const Vector2D& p2, const Vector2D& p3,
                           const Vector2D& uv, Vector2D& out);
