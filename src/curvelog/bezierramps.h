#pragma once
// Samples of a cubic Bézier curve over time.

#include "curve.h"

// Appends points of the curve through four times and values, about two for each `interval`, and its last one. Only
// points later than those that are there already are added.
template <class T>
void SampleBezierSegment(DmeTime_t interval, const DmeTime_t (&times)[4], const T (&values)[4],
                         CTypedLogLayerSampleData<T>& samples);
