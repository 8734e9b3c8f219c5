#pragma once
// Curves with fewer keys.

#include "curve.h"

// Adds a key at the end: later keys go, and so does the one before when its neighbours reproduce it within the
// tolerance. A negative tolerance keeps it.
template <class T>
void AppendNeededKey(CTypedLogLayerSampleData<T>& keys, CDmeCurveInfo* info, DmeTime_t time, const T& value,
                     int curveType, float tolerance);

// The keys that reproduce the curve within the tolerance. Equal values at both ends become one key unless they are
// kept.
template <class T> CTypedLogLayerSampleData<T> ReduceKeys(const LogCurve<T>& curve, bool keepFlatEnds, float tolerance);

template <class T> LogCurve<T> GetLogCurve(const CTypedLogLayerSampleData<T>& keys, CDmeCurveInfo* info) {
    return {.times = keys.m_Times, .values = keys.m_Values, .curveTypes = keys.m_CurveTypes, .info = info};
}
