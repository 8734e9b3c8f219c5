/*
 * Merges new keys into a layer in one pass over both, which needs the layer's times in ascending
 * order, and then replaces its arrays at once. An old key at the time of a new one is passed over.
 */
#include "keyedits.h"

template <class T> void SetKeys(CDmeTypedLogLayer<T>& layer, std::vector<std::pair<DmeTime_t, T>> keys) {
    if (!layer.PrepareForEdit()) return;
    const bool hasCurveTypes = layer.PrepareCurveTypes();
    // The stable sort keeps the given order at one time, and the loop then skips all but the last.
    std::ranges::stable_sort(keys, {}, &std::pair<DmeTime_t, T>::first);
    CTypedLogLayerSampleData<T> all;
    const auto add = [&](DmeTime_t time, const T& value, int curveType) {
        all.m_Times.push_back(time);
        all.m_Values.push_back(value);
        if (hasCurveTypes) all.m_CurveTypes.push_back(curveType);
    };
    int old = 0;
    for (size_t i = 0; i < keys.size(); ++i) {
        const DmeTime_t time = keys[i].first;
        if (i + 1 < keys.size() && keys[i + 1].first == time) continue;
        const auto addOldUntil = [&](auto isBefore) {
            for (; old < layer.GetKeyCount() && isBefore(layer.m_Times[old]); ++old)
                add(layer.m_Times[old], layer.m_Values[old], hasCurveTypes ? layer.m_CurveTypes[old] : 0);
        };
        addOldUntil([&](DmeTime_t t) { return t < time; });
        while (old < layer.GetKeyCount() && layer.m_Times[old] == time) ++old;
        add(time, keys[i].second, 0);
        if (i + 1 == keys.size()) addOldUntil([](DmeTime_t) { return true; });
    }
    // Without new keys the loop copies no old ones either, and storing would empty the layer.
    if (!keys.empty()) StoreKeys(layer, all);
}

#define INSTANTIATE(T, ...) template void SetKeys(CDmeTypedLogLayer<T>&, std::vector<std::pair<DmeTime_t, T>>);
LOG_VALUE_TYPES(INSTANTIATE)
