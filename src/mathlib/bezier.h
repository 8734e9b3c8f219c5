#pragma once
// Cubic Bézier curves: from the first of four points to the last, pulled towards the two in between.

#include "mathlib/vector.h"

Vector BezierPoint(const Vector control[4], float u);
Vector BezierDerivative(const Vector control[4], float u);

// Evenly spaced in u, both ends included; nothing for fewer than 2. Tangents may be null.
void SampleCubicBezier(const Vector control[4], Vector* positions, int count, Vector* tangents = nullptr);

// The length, within about tolerance percent. sampleCount receives the number of samples that this took, 2 to 128, or
// 256 when that was not enough; it may be null.
float MeasureCubicBezierLength(const Vector control[4], float tolerance, int* sampleCount = nullptr);
