#pragma once
// Decoders for the numbers in compressed animations. Input and output must not overlap.

#include "mathlib/quaternion.h"

#include <cstdint>

// IEEE half precision.
void HalfToFloatArray(float* out, const uint16_t* halves, int count);

// Three 16-bit values a quaternion. Their low 15 bits hold the three smaller components; the top bits tell which one is
// missing and, in the last value, its sign.
void DecodeQuaternion48Array(Quaternion* out, const uint16_t* triples, int count);
