#pragma once
// Curves with fewer keys.

#include "curve.h"

// What a curve was made of near its end, whether or not the keys are still there.
template <class T> using CurveSamples = std::vector<std::pair<DmeTime_t, T>>;

// After a key was added at the end of a curve: one that may go, or -1. The others reproduce it then within the
// tolerance, and all samples that have gone before. `samples` is kept from one key to the next, and is empty at first.
template <class T> int FindRedundantKey(const LogCurve<T>& curve, float tolerance, CurveSamples<T>& samples);

// Adds a key at the end: later keys go, and so does one that is redundant then. A negative tolerance keeps it; one
// above 0 needs the samples, and so do curves.
template <class T>
void AppendNeededKey(CTypedLogLayerSampleData<T>& keys, CDmeCurveInfo* info, DmeTime_t time, const T& value,
                     int curveType, float tolerance, CurveSamples<T>* samples = nullptr);

// The keys that reproduce the curve within the tolerance. Equal values at both ends become one key unless they are
// kept, or the curve follows curve types.
template <class T> CTypedLogLayerSampleData<T> ReduceKeys(const LogCurve<T>& curve, bool keepFlatEnds, float tolerance);

template <class T> LogCurve<T> GetLogCurve(const CTypedLogLayerSampleData<T>& keys, CDmeCurveInfo* info) {
    return {.times = keys.m_Times, .values = keys.m_Values, .curveTypes = keys.m_CurveTypes, .info = info};
}
