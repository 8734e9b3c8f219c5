// Edits that move the values of keys towards a curve.

#include "keyedits.h"
#include "morv0/logging.h"

// The masks of some edits concern vectors only.
template <class T> static T SelectVectorComponents(const T& changed, const T& kept, int mask) {
    return std::is_same_v<T, Vector> ? SelectComponents(changed, kept, mask) : changed;
}

// Puts the keys from start to end on an even blend between the layer's values at these two times.
// With 0 at time 0 and 10 at 100, a key at 25 becomes 2.5. Holding the start gives the masked
// components the start's value all along, holding the end that of the end; if both are set, the
// start wins. The result is false if no key is in the range.
bool CDmeLogLayer::InterpolateValuesOverRange(DmeTime_t start, DmeTime_t end, int componentMask, bool holdEnd,
                                              bool holdStart) {
    const int first = int(std::ranges::lower_bound(m_Times, start) - m_Times.begin());
    const int afterLast = FindKeyAtOrBefore(end) + 1;
    // The range is checked first, so a call with nothing to change doesn't prepare an edit.
    if (start >= end || first >= afterLast || !PrepareForEdit()) return false;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        // Both are read before any key changes, since keys on the ends are edited too.
        T from = layer.GetValue(start), to = layer.GetValue(end);
        if (holdStart)
            to = SelectComponents(from, to, componentMask);
        else if (holdEnd)
            from = SelectComponents(to, from, componentMask);
        EditValues(layer, first, afterLast, [&](int key, const T& value) {
            const float fraction = m_Times[key].GetFractionBetween(start, end, false);
            return SelectComponents(BlendValues(from, to, fraction), value, componentMask);
        });
    });
    return true;
}

// Makes a key at each time in the window that the layer or the samples have, then moves the values
// towards the samples by the strength times the window's ramp. Old keys at 10 and 20 with samples
// at 10 and 15 give keys at 10, 15 and 20.
void CDmeLogLayer::BlendInSamples(const DmeTimeSelectionWindow_t& window, const CLogLayerSampleData& samples,
                                  float strength, int componentMask) {
    if (GetKeyCount() == 0 || samples.m_Times.empty()) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        LogCurve<T> sampleCurve{.times = samples.m_Times};
        if constexpr (kIsBlended<T>) { // of other types only the times matter
            const auto* typed = dynamic_cast<const CTypedLogLayerSampleData<T>*>(&samples);
            // Samples of another type or with fewer values than times are refused before the edit
            // is prepared.
            if (!typed || typed->m_Values.size() < samples.m_Times.size()) return;
            sampleCurve.values = typed->m_Values;
        }
        if (!PrepareForEdit()) return;
        const bool hasCurveTypes = PrepareCurveTypes();
        const auto inWindow = [&](std::span<const DmeTime_t> times) {
            const auto first = std::ranges::lower_bound(times, window.m_falloffLeft);
            // If the window's right side is before its left, this gives an empty span instead of a
            // reversed one.
            return std::span(first, std::max(first, std::ranges::upper_bound(times, window.m_falloffRight)));
        };
        // This is a view into the layer's own times, which is why the index of its first key
        // follows from the pointers. It must not be used after the keys are replaced.
        const std::span<const DmeTime_t> oldTimes = inWindow(m_Times);
        const int first = int(oldTimes.data() - m_Times.Get().data());
        CTypedLogLayerSampleData<T> keys;
        // Both lists have to be sorted. A time that is in both comes out once.
        std::ranges::set_union(oldTimes, inWindow(samples.m_Times), std::back_inserter(keys.m_Times));
        int old = first;
        for (const DmeTime_t time : keys.m_Times) {
            const bool isOld = old < GetKeyCount() && m_Times[old] == time;
            // An old key starts from its stored value and a new one from the curve, so a new key
            // that the window gives no weight lies on the curve as it was.
            T value = isOld ? T(layer.m_Values[old]) : layer.GetValue(time);
            if constexpr (kIsBlended<T>) {
                const float weight = strength * GetTimeSelectionRamp(window, time);
                value = SelectVectorComponents(
                    BlendValues(value, sampleCurve.GetValue(time), weight), value, componentMask);
            }
            keys.m_Values.push_back(value);
            keys.m_CurveTypes.push_back(isOld && hasCurveTypes ? m_CurveTypes[old] : 0);
            // The merged times hold every old time in the window in order, so moving on only after
            // a match never skips a key.
            old += isOld;
        }
        ReplaceKeys(layer, first, int(oldTimes.size()), keys);
    });
}

// The value at a time between the samples at `next` and before it.
template <class T>
static T InterpolateSamples(const CDmeTypedLogLayer<T>& layer, std::span<const DmeTime_t> times, size_t next,
                            DmeTime_t time) {
    // `next` must be at least 1 and below the number of times. The caller ensures it by leaving
    // out keys that have no sample on one side.
    const DmeTime_t from = times[next - 1], to = times[next];
    if constexpr (kIsCurved<T>) {
        static constexpr int smooth = 0x101;
        // Without a sample beyond, the curve comes from the side or goes there.
        const T start = layer.GetValue(from), end = layer.GetValue(to);
        // Between 100 and 160 the points that stand in for missing samples are at 40 and 220, with
        // the values of their neighbours.
        CurvePoint<T> points[]{{from - (to - from), start, smooth},
                               {from, start, smooth},
                               {to, end, smooth},
                               {to + (to - from), end, smooth}};
        if (next >= 2) points[0] = {times[next - 2], layer.GetValue(times[next - 2]), smooth};
        if (next + 1 < times.size()) points[3] = {times[next + 1], layer.GetValue(times[next + 1]), smooth};
        return InterpolateCurveSegment(points, time.GetFractionBetween(from, to, false));
    } else {
        static bool isReported = false;
        // The flag exists once for each value type, so each type is reported only the first time.
        if (!std::exchange(isReported, true))
            Warning("CDmeLog: interpolable type %s doesn't have an interpolation function!", DmValueType<T>::name);
        return layer.GetValue(from);
    }
}

// Moves the keys from `first` up to but not including `end` towards a smooth curve through the
// layer's own values at the given times. This flattens what the keys do between those times.
void CDmeLogLayer::BlendKeysTowardSampleCurve(int first, int end, std::span<const DmeTime_t> times,
                                              const DmeTimeSelectionWindow_t& window, float strength,
                                              int componentMask) {
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        if constexpr (kIsBlended<T>)
            EditValues(layer, first, end, [&](int key, const T& value) {
                const DmeTime_t time = m_Times[key];
                const size_t next = std::ranges::lower_bound(times, time) - times.begin();
                // `next` is 0 for a key at or before the first sample time and the size for one
                // after the last. These keys have no segment around them and stay, as do keys on
                // the outer edges of the window.
                if (time <= window.m_falloffLeft || time >= window.m_falloffRight || next == 0 || next == times.size())
                    return value;
                const T target = InterpolateSamples(layer, times, next, time);
                const float weight = strength * GetTimeSelectionRamp(window, time);
                return SelectVectorComponents(BlendValues(value, target, weight), value, componentMask);
            });
    });
}
