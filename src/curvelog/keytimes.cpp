// Edits of the times of keys.

#include "curvelog/curvetypes.h"
#include "keyedits.h"

// Writes all times in one step and leaves their order unchecked; a change that can make them equal
// needs EnforceIncreasingTimes afterwards.
static void ChangeTimes(CDmeLogLayer& layer, auto&& change) {
    if (!layer.CanChangeKeys()) return;
    std::vector<DmeTime_t> times(layer.m_Times.begin(), layer.m_Times.end());
    for (DmeTime_t& time : times) change(time);
    layer.m_Times.SetMultiple(0, times);
}

void CDmeLogLayer::ShiftKeyTimes(DmeTime_t offset) {
    ChangeTimes(*this, [&](DmeTime_t& time) { time = time + offset; });
}

// --- Backwards ------------------------------------------------------------------------------------------

static CurveInterpolation_t GetReversed(CurveInterpolation_t interpolation) {
    using enum CurveInterpolation_t;
    // EaseOut at t is 1 minus EaseIn at 1 - t, so each is the other one backwards; KochanekEarly
    // and KochanekLate have opposite bias.
    switch (interpolation) {
    case EaseIn: return EaseOut;
    case EaseOut: return EaseIn;
    case KochanekEarly: return KochanekLate;
    case KochanekLate: return KochanekEarly;
    default: return interpolation;
    }
}

// What arrived at a key now leaves it.
static void ReverseCurveTypes(CDmeLogLayer& layer) {
    const CDmeCurveInfo* info = layer.GetCurveInfo();
    std::vector<int32_t> types(layer.m_CurveTypes.begin(), layer.m_CurveTypes.end());
    for (int32_t& type : types) {
        // Type 0 must be resolved first, as it would go on meaning the default unreversed. Then
        // curve_easein_to_curve_hold, 0x020f, becomes curve_hold_to_curve_easeout, 0x0f03.
        const int old = type || !info ? type : info->m_nDefaultCurveType.Get();
        type = (old & ~0xffff) |
               MakeCurveType(GetReversed(GetLeavingInterpolation(old)), GetReversed(GetArrivingInterpolation(old)));
    }
    // Where both keys hold their value, the first one does. That was the one that is second now.
    using enum CurveInterpolation_t;
    for (size_t key = 0; key + 1 < types.size(); ++key)
        if (GetLeavingInterpolation(types[key]) == Hold && GetArrivingInterpolation(types[key + 1]) == Hold)
            types[key] = (types[key] & ~0xff) | int(Linear);
    layer.m_CurveTypes.SetMultiple(0, types);
}

// Held values lasted until the next key. That one comes first now, so that they begin right behind it.
static void ReverseHeldValues(CDmeLogLayer& layer) {
    WithLayer(layer, []<class T>(CDmeTypedLogLayer<T>& held) {
        if constexpr (!kIsBlended<T>) {
            std::vector<DmeTime_t> times(held.m_Times.begin(), held.m_Times.end());
            if (times.size() < 2) return;
            const DmeTime_t end = times.back();
            // Runs from the back so that each key reads its predecessor's time before that is
            // moved. Times 0, 10, 30 become 0, 1, 11, and a copy of the last value is added at 30.
            // Only increasing times stay apart this way.
            for (size_t key = times.size() - 1; key > 0; --key) times[key] = AddTicks(times[key - 1], 1);
            held.m_Times.SetMultiple(0, times);
            // The layer still ends where it did.
            if (times.back() < end) held.AppendKey(end, held.GetKeyValue(int(times.size()) - 1), 0, false);
        }
    });
}

void CDmeLogLayer::ScaleKeyTimes(float scale) {
    if (scale == 1 || !CanChangeKeys()) return; // late times would be rounded
    if (scale < 0) {
        CopyReversedLayer(*this, {}); // the last key comes first
        // What ran on beyond the last key now does so before the first.
        SetInfinite(m_bRightInfinite, m_bLeftInfinite);
        ReverseCurveTypes(*this);
    }
    // The order of the keys is already reversed, so only the size of the scale counts here.
    ChangeTimes(*this, [scale = std::abs(scale)](DmeTime_t& time) { time *= scale; });
    // A small scale can round neighbouring times to one; a scale of 0 leaves only the first key.
    EnforceIncreasingTimes(0, -1);
    if (scale < 0) ReverseHeldValues(*this);
}

// --- Order and range ------------------------------------------------------------------------------------

void CDmeLogLayer::EnforceIncreasingTimes(int first, int last) {
    if (last < 0 || last >= GetKeyCount()) last = GetKeyCount() - 1;
    if (first < 0 || first >= last) return;
    const DmeTime_t firstTime = m_Times[first], lastTime = m_Times[last];
    // In 0, 5, 5, 10 the second 5 becomes 6; in 0, 5, 5, 6 the first becomes 4; in 0, 1, 1, 2
    // there is no room and one goes, as does the later key of a pair in falling order.
    for (int key = last - 1; key >= first; --key) {
        const DmeTime_t time = m_Times[key], next = m_Times[key + 1];
        if (time < next) continue;
        // The first and the last key stay, so that the keys beyond these neighbours exist.
        if (time == next && next < lastTime && AddTicks(next, 1) < m_Times[key + 2])
            m_Times.Set(key + 1, AddTicks(next, 1));
        else if (time == next && time > firstTime && AddTicks(time, -1) > m_Times[key - 1])
            m_Times.Set(key, AddTicks(time, -1));
        else
            RemoveKeys(key + 1, 1);
    }
}

void CDmeLogLayer::TrimToTimeRange(DmeTime_t start, DmeTime_t end) {
    if (!PrepareForEdit()) return;
    WithLayer(*this, [&](auto& layer) {
        // The key nearest to an end outside the range moves there.
        const auto moveTo = [&](int key, DmeTime_t time) {
            // Read before the key moves, since the move changes the curve.
            const auto value = layer.GetValue(time);
            m_Times.Set(key, time);
            layer.m_Values.Set(key, value);
        };
        // For keys at 0, 10, 20, 30 and the range from 5 to 15, 0 moves to 5, 20 moves to 15 and
        // 30 goes.
        if (const int key = FindKeyAtOrBefore(start); key >= 0) {
            if (m_Times[key] != start) moveTo(key, start);
            RemoveKeys(0, key);
        }
        // Looked up only now, because removing keys at the front shifts the indices.
        int key = FindKeyAtOrBefore(end);
        if (key < 0 || key + 1 == GetKeyCount()) return;
        if (m_Times[key] != end) moveTo(++key, end);
        RemoveKeys(key + 1, GetKeyCount() - key - 1);
    });
}

void CDmeLogLayer::SpaceKeysByValueChange(const DmeTimeSelectionWindow_t& window, float strength,
                                          std::span<const LogAttribute_t> sources) {
    const TimeSelectionKeys keys = InsertTimeSelectionKeys(window, sources);
    const int first = keys.falloffLeft, last = keys.falloffRight;
    // The outer keys stay in place, so there must be one between them.
    if (first < 0 || last - first < 2) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        constexpr bool isMeasurable =
            kIsBlended<T> || std::is_same_v<T, int32_t> || std::is_same_v<T, Vector4D> || std::is_same_v<T, bool>;
        if constexpr (isMeasurable) {
            std::vector<double> changes{0}; // of the value, from the first key to each
            for (int key = first; key < last; ++key)
                changes.push_back(changes.back() + Distance<T>(layer.m_Values[key], layer.m_Values[key + 1]));
            const double total = changes.back();
            // A value that never changes gives no measure, and 0 to divide by.
            if (!(total > 0)) return;
            std::vector<DmeTime_t> times(m_Times.begin() + first, m_Times.begin() + last + 1);
            const double start = times.front().m_nTicks, duration = times.back().m_nTicks - start;
            for (size_t i = 1; i + 1 < times.size(); ++i) {
                // Each key heads for where its share of the change puts it. With times 0, 100, 200
                // and changes 0, 1, 4, the middle one aims at 50; strength 0.5 takes it to 75.
                const double way = start + std::floor(duration * changes[i] / total + 0.5) - times[i].m_nTicks;
                times[i] = AddTicks(times[i], int64_t(std::floor(way * strength + 0.5)));
            }
            m_Times.SetMultiple(first, times);
        }
    });
    // Rounding can put several keys on one time.
    EnforceIncreasingTimes(first, last);
}
