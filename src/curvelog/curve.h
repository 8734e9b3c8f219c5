#pragma once
// Keys as a curve over time, wherever they are kept.

#include "curvelog/layer.h"

#include <span>

// The last key at or before the time, or -1. The hint is where it is expected.
int FindKeyAtOrBefore(std::span<const DmeTime_t> times, DmeTime_t time, int hint = 0);

template <class T> struct CurvePoint {
    DmeTime_t time;
    T value;
    int curveType;
};

template <class T> struct LogCurve {
    std::span<const DmeTime_t> times;
    std::span<const VectorElement<T>> values = {};
    std::span<const int32_t> curveTypes = {};    // keys without one have the default type
    const CUtlBinaryBlock* compressed = nullptr; // then there are no values
    std::vector<CompressedPlace_t>* compressedPlaces = nullptr;
    CDmeCurveInfo* info = nullptr;            // null: without curve types
    T emptyValue = DmValueType<T>::Default(); // without keys

    int Count() const { return int(times.size()); }
    bool IsCurved() const { return kIsCurved<T> && info; } // else it is straight between keys, or held
    int GetCurveType(int key) const {
        const int type = size_t(key) < curveTypes.size() ? curveTypes[key] : 0;
        return type || !info ? type : info->m_nDefaultCurveType.Get();
    }
    T GetKeyValue(int key) const;
    CUtlVector<T> GetKeyValues() const; // of all keys: compressed ones can only be read from the beginning
    T GetValue(DmeTime_t time, int* hint = nullptr) const; // the hint moves to the key that was found
    // If there were only the other keys. The time lies before the last one.
    T GetValueSkippingKey(int key, DmeTime_t time) const;
    // Whether its neighbours reproduce a key within the tolerance. Where curve types change, they don't.
    bool IsRedundant(int key, float tolerance) const;

private:
    // Beyond the keys, the edges of the curve info.
    CurvePoint<T> GetPoint(int key) const requires kIsCurved<T>;
    T GetEdgeValue(bool right) const requires kIsCurved<T>;
    bool IsKeyOrActiveEdge(int key) const requires kIsCurved<T>;
    T FollowCurve(DmeTime_t time, const int (&keys)[4]) const requires kIsCurved<T>;
    T BlendKeys(DmeTime_t time, int key, int next) const;
};

// From the second point to the third one by their curve types.
template <class T> T InterpolateCurveSegment(const CurvePoint<T> (&points)[4], float fraction);

template <class T> LogCurve<T> GetLogCurve(const CDmeTypedLogLayer<T>& layer);
