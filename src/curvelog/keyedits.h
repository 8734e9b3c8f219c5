#pragma once
// Changes of many keys at once. Undo keeps each array once, however many keys there are.

#include "curve.h"
#include "valuemath.h"
#include "visit.h"

#include <utility>
#include <vector>

inline constexpr int64_t kMostSamples = 1 << 24; // more are a mistake of the caller

// Replaces all keys. Of a layer that is compressed, the old values go as well.
template <class T> void StoreKeys(CDmeTypedLogLayer<T>& layer, CTypedLogLayerSampleData<T>& keys) {
    if (!layer.CanChangeKeys()) return;
    layer.m_Compressed = CUtlBinaryBlock();
    layer.m_Values.SwapArray(keys.m_Values);
    layer.m_Times.SwapArray(keys.m_Times);
    layer.m_CurveTypes.SwapArray(keys.m_CurveTypes);
    layer.PrepareCurveTypes();
}

// Replaces some keys by others; these have curve type 0 unless they bring theirs.
template <class T>
void ReplaceKeys(CDmeTypedLogLayer<T>& layer, int first, int count, CTypedLogLayerSampleData<T>& keys) {
    if (!layer.PrepareForEdit()) return;
    const auto replace = [&](auto& array, const auto& values) {
        const int added = values.Count() - count;
        if (added > 0) array.InsertMultipleBefore(first + count, added);
        array.SetMultiple(first, values);
        if (added < 0) array.RemoveMultiple(first + values.Count(), -added);
    };
    const bool hasCurveTypes = layer.PrepareCurveTypes();
    replace(layer.m_Times, keys.m_Times);
    replace(layer.m_Values, keys.m_Values);
    keys.m_CurveTypes.SetCount(keys.m_Times.Count());
    if (hasCurveTypes) replace(layer.m_CurveTypes, keys.m_CurveTypes);
}

// Adds keys with curve type 0, or replaces those at their times. Of several at one time the last one stays.
template <class T> void SetKeys(CDmeTypedLogLayer<T>& layer, std::vector<std::pair<DmeTime_t, T>> keys);

// Gives the keys from first to before end the values that `newValue` makes of their index and their value. All that it
// reads of the layer is as it was before.
template <class T, class NewValue>
void EditValues(CDmeTypedLogLayer<T>& layer, int first, int end, NewValue&& newValue) {
    if (!layer.PrepareForEdit()) return;
    first = std::max(first, 0);
    std::vector<VectorElement<T>> values;
    for (int key = first; key < std::min(end, layer.GetKeyCount()); ++key)
        values.push_back(newValue(key, T(layer.m_Values[key])));
    layer.m_Values.SetMultiple(first, values);
}
