// Evenly spaced keys.

#include "keyedits.h"

void CDmeLogLayer::ResampleLayer(const CDmeLogLayer& source, DmeTime_t start, DmeTime_t end, bool shiftToZero,
                                 DmeTime_t step) {
    // The ticks are widened before subtracting, so a span from far below 0 to far above it can't
    // overflow.
    const int64_t duration = int64_t(end.m_nTicks) - start.m_nTicks;
    // The step is tested first, which keeps the division from a zero step and the loop below from
    // never ending.
    if (step.m_nTicks <= 0 || duration / step.m_nTicks > kMostSamples) return;
    WithLayers(*this, source, [&]<class T>(CDmeTypedLogLayer<T>& layer, const CDmeTypedLogLayer<T>& from) {
        CTypedLogLayerSampleData<T> keys;
        // The end itself gets no key: from 100 to 350 with a step of 100 the keys are at 100, 200
        // and 300.
        for (int64_t ticks = 0; ticks < duration; ticks += step.m_nTicks) {
            const DmeTime_t time = AddTicks(start, ticks);
            keys.m_Times.push_back(shiftToZero ? time - start : time);
            keys.m_Values.push_back(from.GetValue(time));
        }
        // Only if both layers have a curve info do the new keys get types, and then the default
        // type of this layer, not those of the source's keys.
        if (const CDmeCurveInfo* info = GetCurveInfo(); info && from.GetCurveInfo())
            keys.m_CurveTypes.assign(keys.m_Times.size(), info->m_nDefaultCurveType);
        StoreKeys(layer, keys);
    });
}

// Replaces the keys from start to end by samples at whole multiples of the interval plus the
// offset, all in seconds. Both ends get a key as well: with an interval of 1 and no offset, 0.5 to
// 2.5 becomes 0.5, 1, 2 and 2.5. The result is the first and last index of the new keys, or
// nothing if the range is refused.
std::optional<CDmeLogLayer::KeyRange> CDmeLogLayer::ResampleRangeAtInterval(double interval, double offset,
                                                                            bool boundedOnly, DmeTime_t start,
                                                                            DmeTime_t end) {
    if (!PrepareForEdit()) return {};
    // This has to come before the open ends are looked up, as they read the first and last key.
    if (m_Times.IsEmpty() && !boundedOnly) return KeyRange();
    const bool isOpenStart = start <= kSmallestTime, isOpenEnd = end == kLargestTime || end == kInvalidTime;
    if (boundedOnly && (isOpenStart || isOpenEnd)) return {};
    if (isOpenStart) start = m_Times[0];
    if (isOpenEnd) end = m_Times[GetKeyCount() - 1];
    const double count = (end.GetSeconds() - start.GetSeconds()) / interval;
    // An interval below one tick would give many samples at the same time. A zero interval fails
    // here too, so it doesn't matter that the count is infinite or not a number then.
    const bool isPossible = interval * DmeTime_t::TICKS_PER_SECOND >= 1 && std::isfinite(interval + offset);
    if (!isPossible || start > end || count > double(kMostSamples)) return {};

    // From the last sample that isn't after the start to the first one that isn't before the end.
    const auto sampleTime = [&](double number) { return DmeTime_t::FromSeconds(number * interval + offset); };
    double first = std::floor((start.GetSeconds() - offset) / interval);
    // The floor is taken in seconds but sample times are whole ticks, so the next sample may
    // already be on the start.
    if (sampleTime(first + 1) <= start) ++first;
    double last = std::ceil((end.GetSeconds() - offset) / interval);
    if (sampleTime(last - 1) >= end) --last;

    return WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) -> std::optional<KeyRange> {
        CTypedLogLayerSampleData<T> keys;
        for (double number = first; number <= last; ++number) {
            const DmeTime_t time = std::clamp(sampleTime(number), start, end);
            // Clamped samples can meet: if start and end are both 1.5, the samples 1 and 2 become
            // one key at 1.5.
            if (!keys.m_Times.empty() && keys.m_Times.back() == time) continue;
            keys.m_Times.push_back(time);
            keys.m_Values.push_back(layer.GetValue(time));
        }
        const int firstKey = int(std::ranges::lower_bound(m_Times, start) - m_Times.begin());
        // All samples have been read by now, so they come from the old keys only.
        ReplaceKeys(layer, firstKey, FindKeyAtOrBefore(end) + 1 - firstKey, keys);
        return KeyRange{firstKey, firstKey + int(keys.m_Times.size()) - 1};
    });
}

void CDmeLogLayer::ResampleAtFrameRate(DmeFramerate_t rate) {
    if (!PrepareForEdit() || m_Times.IsEmpty() || !rate.m_nNumerator || !rate.m_nDenominator) return;
    const int64_t frames = (m_Times[GetKeyCount() - 1] - m_Times[0]).CurrentFrame(rate, 1);
    if (frames > kMostSamples) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        CTypedLogLayerSampleData<T> keys;
        DmeTime_t time = m_Times[0];
        // With 2 counted frames the keys are at frames 0 to 3, so the last one isn't before the
        // old end because of a part of a frame.
        for (int64_t i = 0; i < frames + 2; ++i) {
            keys.m_Times.push_back(time);
            keys.m_Values.push_back(layer.GetValue(time));
            const DmeTime_t next = time.NextFrameTime(rate);
            if (next <= time) break; // at the end of time
            time = next;
        }
        StoreKeys(layer, keys);
    });
}
