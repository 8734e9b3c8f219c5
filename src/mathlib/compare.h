#pragma once
// Floats that are equal but for rounding.

// At most maxUlps representable numbers lie from one to the other. 0 and -0 are equal, 0 and a number next to it of the
// other sign are not, and neither is anything that is not a number.
bool AlmostEqual(float a, float b, int maxUlps);

// The tolerance is relative to the power of two at or above the larger value. Values below about 0.00001 are compared
// less strictly, and below about 0.000004 all are equal.
bool AlmostEqualRelative(float a, float b, float tolerance);
