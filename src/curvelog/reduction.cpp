#include "reduction.h"

#include "keyedits.h"

template <class T>
void AppendNeededKey(CTypedLogLayerSampleData<T>& keys, CDmeCurveInfo* info, DmeTime_t time, const T& value,
                     int curveType, float tolerance) {
    const auto keep = std::ranges::lower_bound(keys.m_Times, time) - keys.m_Times.begin();
    const auto append = [&](auto& array, const auto& last) {
        array.erase(array.begin() + keep, array.end());
        array.push_back(last);
    };
    append(keys.m_Times, time);
    append(keys.m_Values, value);
    if (info) append(keys.m_CurveTypes, curveType);

    const int before = keys.m_Times.Count() - 2;
    if (tolerance < 0 || !GetLogCurve(keys, info).IsRedundant(before, tolerance)) return;
    keys.m_Times.Remove(before);
    keys.m_Values.Remove(before);
    if (info) keys.m_CurveTypes.Remove(before);
}

// Straight lines between as few keys as possible: the key that is farthest from the line between two others is needed,
// unless it is near enough.
static std::vector<int> FindCorners(const LogCurve<float>& curve, int first, int last, float tolerance) {
    std::vector<int> corners{first, last};
    std::vector<std::pair<int, int>> lines{{first, last}};
    while (!lines.empty()) {
        const auto [from, to] = lines.back();
        lines.pop_back();
        float largest = tolerance;
        int corner = -1;
        for (int key = from + 1; key < to; ++key) {
            const float fraction = curve.times[key].GetFractionBetween(curve.times[from], curve.times[to], false);
            const float onLine = BlendValues(curve.values[from], curve.values[to], fraction);
            const float error = std::abs(curve.values[key] - onLine);
            if (error <= tolerance || error < largest) continue; // what is no number is needed
            largest = error;
            corner = key;
        }
        if (corner < 0) continue;
        corners.push_back(corner);
        lines.push_back({from, corner});
        lines.push_back({corner, to});
    }
    std::ranges::sort(corners);
    return corners;
}

template <class T>
CTypedLogLayerSampleData<T> ReduceKeys(const LogCurve<T>& curve, bool keepFlatEnds, float tolerance) {
    CTypedLogLayerSampleData<T> keys;
    const auto append = [&](int key, float toleranceOfOthers) {
        const int curveType = size_t(key) < curve.curveTypes.size() ? curve.curveTypes[key] : 0;
        AppendNeededKey<T>(keys, curve.info, curve.times[key], curve.values[key], curveType, toleranceOfOthers);
    };
    int first = 0, last = curve.Count() - 1;
    if (!keepFlatEnds) {
        while (first < last && IsSameValue(curve.values[first + 1], curve.values[first])) ++first;
        while (last > 0 && IsSameValue(curve.values[last - 1], curve.values[last])) --last;
    }
    if (last <= first) return append(0, -1), keys;
    if constexpr (std::is_same_v<T, float>)
        if (!curve.info) {
            for (const int key : FindCorners(curve, first, last, tolerance)) append(key, -1);
            return keys;
        }
    for (int key = first; key <= last; ++key) append(key, tolerance);
    return keys;
}

#define INSTANTIATE(T, ...)                                                                                            \
    template void AppendNeededKey(CTypedLogLayerSampleData<T>&, CDmeCurveInfo*, DmeTime_t, const T&, int, float);      \
    template CTypedLogLayerSampleData<T> ReduceKeys(const LogCurve<T>&, bool, float);
LOG_VALUE_TYPES(INSTANTIATE)

void CDmeLogLayer::RemoveRedundantKeys(bool keepFlatEnds, std::optional<float> tolerance) {
    if (!GetOwnerLog() || GetKeyCount() < 3) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        const float allowed = tolerance.value_or(LogValueType<T>::tolerance);
        if (!(allowed >= 0) || !layer.PrepareForEdit()) return;
        CTypedLogLayerSampleData<T> keys = ReduceKeys(GetLogCurve(layer), keepFlatEnds, allowed);
        if (keys.m_Times.Count() < layer.GetKeyCount()) StoreKeys(layer, keys);
    });
}
