#pragma once
// Directions about the up axis, in degrees, and places.

#include "mathlib/vector.h"

// From -180 up to but without 180.
inline float WrapHeading(float heading) { return heading - 360 * std::floor(heading / 360 + 0.5f); }
inline float GetHeading(const Vector& direction) { return std::atan2(direction.y, direction.x) * 57.295776f; }

// Nothing is so far away that distances to it are no numbers.
inline bool IsPlace(const Vector& position) { return position.Length() < 1e9f; }
