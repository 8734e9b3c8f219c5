/*
 * Finds the value of a log layer at any time. GetLogCurve makes a view of the layer that points
 * into it, so the view must not outlive the layer. GetValue looks up the key at or before the
 * time. Without curve info it blends that key with the next one; with it, FollowCurve gathers four
 * points, GetPoint stands in for those beyond the keys, and InterpolateCurveSegment computes the
 * value. Key values go through GetKeyValue, which unpacks compressed ones. IsRedundant asks the
 * same machinery what the curve would be without a key.
 */
#include "curve.h"

#include "compression.h"
#include "curvelog/curvetypes.h"
#include "curvelog/log.h"
#include "valuemath.h"

// Gives -1 if there are no keys or the time is before the first. Of several keys at the same time,
// the last is found, by way of the hint as well as by the search. The hint may be any number,
// since it is checked before use.
int FindKeyAtOrBefore(std::span<const DmeTime_t> times, DmeTime_t time, int hint) {
    const int count = int(times.size());
    for (const int key : {hint, hint + 1}) // films are played forwards
        if (key >= 0 && key < count && times[key] <= time && (key + 1 == count || time < times[key + 1])) return key;
    return int(std::ranges::upper_bound(times, time) - times.begin()) - 1;
}

// --- Between two keys -----------------------------------------------------------------------------------

template <class T>
static T Interpolate(CurveInterpolation_t interpolation, const CurvePoint<T> (&points)[4], float fraction) {
    if constexpr (std::is_same_v<T, QuaternionStorage>) {
        // Rotations take only the two inner points into account, so neighbours and their times
        // don't shape them.
        return CurveInterpolateQuaternion(interpolation, points[1].value, points[2].value, fraction);
    } else {
        // Each number by itself over time, in seconds from the first key on: floats can't hold late times exactly.
        const auto overTime = [&](auto component) {
            Vector p[4];
            for (int i = 0; i < 4; ++i)
                p[i] = {
                    float(points[i].time.GetSeconds() - points[1].time.GetSeconds()), component(points[i].value), 0};
            // x is the time and y the number, so the result's y is the value. The second point,
            // the key before the time, has x = 0.
            return CurveInterpolate(interpolation, p, fraction).y;
        };
        if constexpr (std::is_same_v<T, float>) {
            return overTime([](float value) { return value; });
        } else {
            using enum CurveInterpolation_t;
            // These two work on each number over time. The others take the three numbers as one
            // point, and the times of the keys matter only through the fraction.
            if (interpolation != CatmullRomNormalizeX && interpolation != Decay) {
                const Vector p[]{points[0].value, points[1].value, points[2].value, points[3].value};
                return CurveInterpolateNoNormalize(interpolation, p, fraction);
            }
            return {overTime([](const Vector& value) { return value.x; }),
                    overTime([](const Vector& value) { return value.y; }),
                    overTime([](const Vector& value) { return value.z; })};
        }
    }
}

// The first half of the key before and the second half of the key after decide the shape. If they
// differ, both curves are computed and blended by the fraction: at 0.25, the leaving one still
// counts for three quarters. Hold comes first, and a leaving Hold wins over an arriving one.
template <class T> T InterpolateCurveSegment(const CurvePoint<T> (&points)[4], float fraction) {
    const CurveInterpolation_t leaving = GetLeavingInterpolation(points[1].curveType);
    const CurveInterpolation_t arriving = GetArrivingInterpolation(points[2].curveType);
    if (leaving == CurveInterpolation_t::Hold) return points[1].value;
    if (arriving == CurveInterpolation_t::Hold) return points[2].value;
    // Exactly, so that a rest needs few keys. Of floats, one type gives the slope and not the value.
    const auto isStill = [&](const CurvePoint<T>& point) { return IsSameValue(point.value, points[1].value); };
    constexpr auto kSlope = CurveInterpolation_t::CatmullRomTangent;
    const bool hasSlope = std::is_same_v<T, float> && (leaving == kSlope || arriving == kSlope);
    if (!hasSlope && std::ranges::all_of(points, isStill)) return points[1].value;
    const T value = Interpolate(leaving, points, fraction);
    return leaving == arriving ? value : BlendValues(value, Interpolate(arriving, points, fraction), fraction);
}
// The template's body is in this file alone, so other files can link only to these three.
template float InterpolateCurveSegment(const CurvePoint<float> (&)[4], float);
template Vector InterpolateCurveSegment(const CurvePoint<Vector> (&)[4], float);
template QuaternionStorage InterpolateCurveSegment(const CurvePoint<QuaternionStorage> (&)[4], float);

template <class T> T LogCurve<T>::BlendKeys(DmeTime_t time, int key, int next) const {
    // Types that can't be blended keep the earlier key's value up to the next key. As there is no
    // else, the line below is still compiled for them, and BlendValues has to accept them.
    if constexpr (!kIsBlended<T>) return GetKeyValue(key);
    return BlendValues(GetKeyValue(key), GetKeyValue(next), time.GetFractionBetween(times[key], times[next], false));
}

// --- Along curve types ----------------------------------------------------------------------------------

template <class T> T LogCurve<T>::GetEdgeValue(bool right) const requires kIsCurved<T> {
    // An active edge has its own value. An inactive one gets the default value, but only if edge
    // info is in use; otherwise it is zero.
    const auto* edges = ElementCast<CDmeTypedCurveInfo<T>>(info);
    if (!edges || !edges->m_bUseEdgeInfo) return ZeroValue<T>();
    if (right ? edges->m_bRightEdgeActive : edges->m_bLeftEdgeActive)
        return right ? edges->m_RightEdgeValue : edges->m_LeftEdgeValue;
    return edges->m_DefaultEdgeZeroValue;
}

// A time of zero means that no right edge is set. FollowCurve and GetPoint both rely on this.
template <class T> static DmeTime_t GetRightEdgeTime(CDmeCurveInfo* info) {
    const auto* edges = ElementCast<CDmeTypedCurveInfo<T>>(info);
    return edges ? edges->m_RightEdgeTime.Get() : DmeTime_t();
}

// Any index is allowed: negative ones stand for the left edge at time zero, those from Count() on
// for the right edge. It needs info, as the default curve type is read from it.
template <class T> CurvePoint<T> LogCurve<T>::GetPoint(int key) const requires kIsCurved<T> {
    if (key >= 0 && key < Count()) return {times[key], GetKeyValue(key), GetCurveType(key)};
    const bool isRight = key >= 0;
    CurvePoint<T> point{{}, GetEdgeValue(isRight), 0};
    if (isRight) point.time = GetRightEdgeTime<T>(info);
    // Without a set time, the right edge lies one tick behind the last key, so that the way to it
    // has a length.
    if (isRight && point.time == DmeTime_t() && !times.empty()) point.time = AddTicks(times.back(), 1);
    if (const auto* edges = ElementCast<CDmeTypedCurveInfo<T>>(info))
        if (isRight ? edges->m_bRightEdgeActive : edges->m_bLeftEdgeActive)
            point.curveType = isRight ? edges->m_nRightEdgeCurveType : edges->m_nLeftEdgeCurveType;
    if (point.curveType == 0) point.curveType = info->m_nDefaultCurveType;
    // An edge without a rotation takes that of the nearest key, or the empty value if there are no
    // keys.
    if constexpr (std::is_same_v<T, QuaternionStorage>) // all 0 is no rotation
        if (point.value == ZeroValue<T>()) point.value = Count() ? GetKeyValue(isRight ? Count() - 1 : 0) : emptyValue;
    return point;
}

template <class T> bool LogCurve<T>::IsKeyOrActiveEdge(int key) const requires kIsCurved<T> {
    if (key >= 0 && key < Count()) return true;
    const auto* edges = ElementCast<CDmeTypedCurveInfo<T>>(info);
    return edges && edges->m_bUseEdgeInfo && (key < 0 ? edges->m_bLeftEdgeActive : edges->m_bRightEdgeActive);
}

// The keys are the one before the time, the one after it, and their neighbours.
template <class T> T LogCurve<T>::FollowCurve(DmeTime_t time, const int (&keys)[4]) const requires kIsCurved<T> {
    const DmeTime_t rightEdge = GetRightEdgeTime<T>(info);
    // Past the right edge, floats stay at the edge's value, while other types fall back to their
    // default.
    if (rightEdge != DmeTime_t() && time > rightEdge)
        return std::is_same_v<T, float> ? GetEdgeValue(true) : DmValueType<T>::Default();
    // Without a right edge, the last key's value holds from that key on.
    if (rightEdge == DmeTime_t() && keys[2] >= Count()) return Count() ? GetKeyValue(Count() - 1) : emptyValue;

    // Where the left edge lies behind the first key, no way leads from one to the other.
    const auto* edges = ElementCast<CDmeTypedCurveInfo<T>>(info);
    // The second call has key 0 as its earlier point, so it can't come here again.
    if (keys[1] < 0 && Count() && times[0] <= DmeTime_t() && !(edges && edges->m_bUseEdgeInfo))
        return FollowCurve(times[0], {-1, 0, 1, 2});

    CurvePoint<T> points[]{GetPoint(keys[0]), GetPoint(keys[1]), GetPoint(keys[2]), GetPoint(keys[3])};
    // The curve doesn't bend towards what isn't there, nor towards the other side of a step, a tick away.
    if (!IsKeyOrActiveEdge(keys[0]) || points[1].time <= AddTicks(points[0].time, 1)) points[0] = points[1];
    if (!IsKeyOrActiveEdge(keys[3]) || points[3].time <= AddTicks(points[2].time, 1)) points[3] = points[2];
    // Before the left edge, the curve stays there.
    const bool isOnTheWay = points[1].time < points[2].time && points[1].time < time;
    // The fraction is 0 if the points lie in the wrong order or at the same time, which also
    // avoids a division by an empty span.
    const T value = InterpolateCurveSegment(
        points, isOnTheWay ? time.GetFractionBetween(points[1].time, points[2].time, false) : 0.0f);
    if constexpr (std::is_same_v<T, float>) { // what is no number becomes the minimum
        const float min = info->m_flMinValue, max = info->m_flMaxValue;
        return value >= min ? std::min(value, max) : min;
    }
    return value;
}

// --- Values ---------------------------------------------------------------------------------------------

template <class T> T LogCurve<T>::GetKeyValue(int key) const {
    if (!compressed) return values[key];
    if constexpr (kIsCompressible<T>) {
        Vector channels;
        // The places are found at the first read and kept in the layer, although this method is
        // const. They are built only while the list is empty, so a changed block needs an emptied
        // list.
        if (compressedPlaces->empty()) *compressedPlaces = FindCompressedPlaces(*compressed, Count());
        DecompressChannels(*compressed, key, {&channels, 1}, *compressedPlaces);
        return FromChannels<T>(channels);
    }
    return ZeroValue<T>();
}

template <class T> CUtlVector<T> LogCurve<T>::GetKeyValues() const {
    CUtlVector<T> all;
    if constexpr (kIsCompressible<T>)
        if (compressed) {
            std::vector<Vector> channels(times.size());
            // Unpacks all keys in one pass, which is cheaper than a call of GetKeyValue for each.
            DecompressChannels(*compressed, 0, channels);
            for (const Vector& key : channels) all.push_back(FromChannels<T>(key));
            return all;
        }
    for (int key = 0; key < Count(); ++key) all.push_back(GetKeyValue(key));
    return all;
}

template <class T> T LogCurve<T>::GetValue(DmeTime_t time, int* hint) const {
    const int key = FindKeyAtOrBefore(times, time, hint ? *hint : 0);
    // The hint is left alone before the first key, so it never becomes -1 here.
    if (hint && key >= 0) *hint = key;
    if constexpr (kIsCurved<T>)
        if (info) return FollowCurve(time, {key - 1, key, key + 1, key + 2});
    if (times.empty()) return emptyValue;
    // Before the first key and from the last one on, the nearest key's value holds.
    return key < 0 || key + 1 == Count() ? GetKeyValue(std::max(key, 0)) : BlendKeys(time, key, key + 1);
}

template <class T> T LogCurve<T>::GetValueSkippingKey(int key, DmeTime_t time) const {
    // Turns an index into the curve without the key into one of the real curve: without key 3, 2
    // stays 2 and 3 becomes 4.
    const auto skip = [&](int other) { return other < key ? other : other + 1; };
    const int found = time == times[key] ? key - 1 : FindKeyAtOrBefore(times, time, key - 1);
    // For key 1 of three at its own time, found is 0 and before is 0, so the blend runs from key 0
    // to key 2. Without info, a key is needed on both sides.
    const int before = std::max(found < key ? found : found - 1, 0);
    if constexpr (kIsCurved<T>)
        if (info) return FollowCurve(time, {skip(before - 1), skip(before), skip(before + 1), skip(before + 2)});
    return BlendKeys(time, skip(before), skip(before + 1));
}

template <class T> bool LogCurve<T>::IsRedundant(int key, float tolerance) const {
    // The first and the last key are never redundant, since nothing on their far side could
    // replace them.
    if (key < 1 || key + 1 >= Count()) return false;
    // With curve info, a key between different curve types stays, even if its value would fit: it
    // marks where the shape changes.
    const bool isSameCurve = GetCurveType(key - 1) == GetCurveType(key) && GetCurveType(key) == GetCurveType(key + 1);
    return (isSameCurve || !info) && AreWithin(GetKeyValue(key), GetValueSkippingKey(key, times[key]), tolerance);
}

// A layer that isn't in a log of its own type gets no info and is read by plain blending. The
// empty value is fetched only if there are no keys.
template <class T> LogCurve<T> GetLogCurve(const CDmeTypedLogLayer<T>& layer) {
    const auto* log = ElementCast<CDmeTypedLog<T>>(layer.GetOwnerLog());
    LogCurve<T> curve{.times = layer.GetKeyTimes(),
                      .values = layer.m_Values,
                      .curveTypes = layer.m_CurveTypes,
                      .compressed = layer.IsCompressed() ? &layer.m_Compressed.Get() : nullptr,
                      .compressedPlaces = &layer.m_CompressedPlaces,
                      .info = log ? log->m_CurveInfo.Get() : nullptr};
    if (log && curve.times.empty()) curve.emptyValue = log->GetEmptyValue();
    return curve;
}

// The members of LogCurve are defined in this file, so each type of values has to be instantiated
// here for others to link to it.
#define INSTANTIATE(T, ...)                                                                                            \
    template struct LogCurve<T>;                                                                                       \
    template LogCurve<T> GetLogCurve(const CDmeTypedLogLayer<T>&);
LOG_VALUE_TYPES(INSTANTIATE)
