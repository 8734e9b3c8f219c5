#pragma once
// Orientations from directions: +x is forward, +y left and +z up.

#include "mathlib/transform.h"

// The direction closest to v that is perpendicular to `axis`, which has length 1. Any perpendicular one for a v along
// the axis.
Vector MakePerpendicular(const Vector& v, const Vector& axis);
// One of the two directions is kept, and the other is made perpendicular to it.
Quaternion OrientationFromForwardUp(const Vector& forward, const Vector& up, bool prioritizeUp);
// Of scale 1, whatever the length of the axes.
CTransform TransformFromBasis(const Vector& forward, const Vector& left, const Vector& up, const Vector& position);
