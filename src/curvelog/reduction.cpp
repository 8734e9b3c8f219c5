#include "reduction.h"

#include "keyedits.h"

// Before another one of this value. Between two times, a straight line is nowhere farther from a value than at these; a
// curve is, and is looked at from time to time.
template <class T> static void ThinOutStillSamples(CurveSamples<T>& samples, const T& value, bool isStraight) {
    constexpr size_t kMostStill = 16;
    size_t still = 0; // how many at the end have the value
    while (still < samples.size() && samples.rbegin()[still].second == value) ++still;
    if (still < 3) return;
    const auto first = samples.end() - still;
    const auto getGap = [](auto sample) { return sample[0].first.m_nTicks - sample[-1].first.m_nTicks; };
    if (isStraight || getGap(samples.end() - 1) < getGap(first + 1))
        samples.pop_back();
    else if (still >= kMostStill)
        for (size_t i = (still - 1) / 2; i > 0; --i) samples.erase(first + (2 * i - 1));
}

// Forgets what isn't on the way to the last key any more, as after an undo, and adds that key.
template <class T> static void AddLastKey(const LogCurve<T>& curve, CurveSamples<T>& samples) {
    const int last = curve.Count() - 1;
    const std::pair before(curve.times[last - 1], curve.GetKeyValue(last - 1));
    while (!samples.empty() && samples.back().first > before.first) samples.pop_back();
    if (samples.empty() || samples.back() != before) samples = {before};
    const T value = curve.GetKeyValue(last);
    ThinOutStillSamples(samples, value, !curve.info);
    // The keys of a rest may be far apart, and the curve may not swing out between them. Where samples come regularly,
    // they are enough.
    const int gap = (curve.times[last] - before.first).m_nTicks;
    const bool isRest = curve.IsCurved() && IsSameValue(value, before.second);
    if (isRest && (samples.size() < 2 || gap / 4 > (before.first - samples.end()[-2].first).m_nTicks))
        for (const int third : {1, 2}) samples.push_back({before.first + DmeTime_t{gap / 3 * third}, value});
    samples.push_back({curve.times[last], value});
}

template <class T> int FindRedundantKey(const LogCurve<T>& curve, float tolerance, CurveSamples<T>& samples) {
    constexpr size_t kMostSamples = 100; // between two keys: each is looked at again when another one comes
    const int last = curve.Count() - 1;
    // A straight line that reproduces a key exactly reproduces all that has gone before as well. A curve may not.
    if (!curve.IsCurved() && (!kHasTolerance<T> || tolerance == 0))
        return curve.IsRedundant(last - 1, 0) ? last - 1 : -1;
    if (last < 1) return -1;
    AddLastKey(curve, samples);

    // With curve types, the way to a key depends on the key after it, and the way from it on the one before it. So the
    // last two keys stay, and two ways on each side of `key` count.
    const int key = curve.info ? last - 2 : last - 1;
    if (key < 1) return -1;
    const DmeTime_t begin = curve.times[std::max(0, curve.info ? key - 2 : key - 1)], end = curve.times[last];
    std::erase_if(samples, [&](const auto& sample) { return sample.first < begin; });
    const auto isReproduced = [&](const auto& sample) {
        const bool isKey = sample.first == curve.times[key + 1] || sample.first >= end; // that stays
        return isKey || AreWithin(sample.second, curve.GetValueSkippingKey(key, sample.first), tolerance);
    };
    const bool isRedundant = samples.size() < kMostSamples && curve.IsRedundant(key, tolerance) &&
                             std::ranges::all_of(samples, isReproduced);
    return isRedundant ? key : -1;
}

template <class T>
void AppendNeededKey(CTypedLogLayerSampleData<T>& keys, CDmeCurveInfo* info, DmeTime_t time, const T& value,
                     int curveType, float tolerance, CurveSamples<T>* samples) {
    const auto keep = std::ranges::lower_bound(keys.m_Times, time) - keys.m_Times.begin();
    const auto append = [&](auto& array, const auto& last) {
        array.erase(array.begin() + keep, array.end());
        array.push_back(last);
    };
    append(keys.m_Times, time);
    append(keys.m_Values, value);
    if (info) append(keys.m_CurveTypes, curveType);

    CurveSamples<T> none;
    const int redundant =
        tolerance < 0 ? -1 : FindRedundantKey(GetLogCurve(keys, info), tolerance, samples ? *samples : none);
    if (redundant < 0) return;
    keys.m_Times.Remove(redundant);
    keys.m_Values.Remove(redundant);
    if (info) keys.m_CurveTypes.Remove(redundant);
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
    CurveSamples<T> samples;
    const auto append = [&](int key, float toleranceOfOthers) {
        const int curveType = size_t(key) < curve.curveTypes.size() ? curve.curveTypes[key] : 0;
        AppendNeededKey<T>(
            keys, curve.info, curve.times[key], curve.values[key], curveType, toleranceOfOthers, &samples);
    };
    int first = 0, last = curve.Count() - 1;
    if (!keepFlatEnds && !curve.IsCurved()) { // before its first key, and beside others, a curve doesn't stay there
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
    template int FindRedundantKey(const LogCurve<T>&, float, CurveSamples<T>&);                                        \
    template void AppendNeededKey(                                                                                     \
        CTypedLogLayerSampleData<T>&, CDmeCurveInfo*, DmeTime_t, const T&, int, float, CurveSamples<T>*);              \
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
