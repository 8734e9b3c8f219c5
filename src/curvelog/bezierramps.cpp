/*
 * Pulls the keys of a log layer toward smooth ramps at the edges of a time window. For a falloff,
 * an Edge picks four control points and SampleBezierSegment turns them into times and values.
 * BlendKeysTowardBezierRamps reads the samples of both sides as one curve and blends the keys
 * toward it. Samples have to rise in time, so the left side is added before the right, and a
 * sample that isn't later than the last is dropped.
 */
#include "bezierramps.h"

#include "keyedits.h"

// Blends only two values at a time, so it also works for rotations, colors and times. With 0, 0,
// 1, 1 and t = 0.5 the rounds give 0, 0.5, 1, then 0.25, 0.75, then 0.5.
template <class T> static T BezierValue(const T (&p)[4], float t) {
    const T left = BlendValues(p[0], p[1], t), middle = BlendValues(p[1], p[2], t), right = BlendValues(p[2], p[3], t);
    return BlendValues(BlendValues(left, middle, t), BlendValues(middle, right, t), t);
}

template <class T>
void SampleBezierSegment(DmeTime_t interval, const DmeTime_t (&times)[4], const T (&values)[4],
                         CTypedLogLayerSampleData<T>& samples) {
    const auto append = [&](DmeTime_t time, const T& value) {
        if (!samples.m_Times.empty() && time <= samples.m_Times.back()) return;
        samples.m_Times.push_back(time);
        samples.m_Values.push_back(value);
    };
    const double duration = double(times[3].m_nTicks) - times[0].m_nTicks;
    // Over 100 ticks with an interval of 10 this is 40; i then runs through 1, 3 and so on to 39.
    // The limit is applied before the conversion to int, which a huge quotient would overflow.
    const double wanted = interval.m_nTicks > 0 ? duration / interval.m_nTicks * 4 : 0;
    const int count = int(std::min(wanted, double(kMostSamples)));
    if (count < 2) append(times[0], values[0]);
    for (int i = 1; i < count; i += 2) {
        const float t = float(i) * (1 / float(count - 1));
        append(BezierValue(times, t), BezierValue(values, t));
    }
    append(times[3], values[3]);
}
#define INSTANTIATE(T, ...)                                                                                            \
    template void SampleBezierSegment(DmeTime_t, const DmeTime_t(&)[4], const T(&)[4], CTypedLogLayerSampleData<T>&);
LOG_VALUE_TYPES(INSTANTIATE)

namespace {

// One edge of a window. The curve leaves the outer end as the layer does there and comes to rest at the hold time.
template <class T> struct Edge {
    const CDmeTypedLogLayer<T>& layer;
    const DmeTime_t outer, hold;
    const int64_t step; // negative on the right
    const T outerValue = layer.GetValue(outer);

    // Where the layer would be if it went on as it does at the outer end.
    T Extrapolate(DmeTime_t time) const {
        const int direction = step > 0 ? 1 : -1;
        const DmeTime_t from = AddTicks(outer, direction);
        // At least two ticks in, so that it differs from the other point of the slope. With a step
        // of 10 and the outer end at 100, the slope is taken from 101 to 109, or from 99 to 91 on
        // the right.
        const DmeTime_t to = AddTicks(outer, direction * std::max<int64_t>(2, std::abs(step) - 1));
        const T start = layer.GetValue(from), end = layer.GetValue(to);
        const float times = float((double(time.m_nTicks) - outer.m_nTicks) / (double(to.m_nTicks) - from.m_nTicks));
        if constexpr (std::is_same_v<T, QuaternionStorage>) {
            return ExtrapolateQuaternion(outerValue, start, end, to - from, time - outer);
        } else if constexpr (std::is_same_v<T, DmeTime_t>) {
            return TimeFromTicks(outerValue.m_nTicks + (double(end.m_nTicks) - start.m_nTicks) * times);
        } else if constexpr (std::is_same_v<T, Color>) {
            Color color;
            for (int i = 0; i < 4; ++i) color[i] = RoundToByte(outerValue[i] + float(end[i] - start[i]) * times);
            return color;
        } else {
            return outerValue + (end - start) * times;
        }
    }

    // Whether the layer has left the straight way at a time.
    bool HasTurned(DmeTime_t time) const {
        const T straight = Extrapolate(time), actual = layer.GetValue(time);
        float tolerance = 1; // degree
        // For a float that is 50 away from outerValue the tolerance is 0.5. The lower limit keeps
        // it from vanishing near outerValue.
        if constexpr (!std::is_same_v<T, QuaternionStorage>)
            tolerance = std::max((std::is_same_v<T, float> ? 0.01f : 0.05f) * Distance(actual, outerValue), 0.01f);
        // The second half keeps a level start from counting as a turn, because there the straight
        // way stays at outerValue.
        return Distance(straight, actual) >= tolerance && Distance(straight, outerValue) >= tolerance;
    }

    // Up to a third of the way to the hold time, as long as the layer goes straight on.
    DmeTime_t FindTangent() const {
        const int64_t third = (int64_t(hold.m_nTicks) - outer.m_nTicks) / 3;
        const auto nearer = [&](int64_t ticks) { return step > 0 ? std::min(ticks, third) : std::max(ticks, third); };
        // With outer at 0, hold at 300 and a step of 10, third is 100 and the way starts at 30. If
        // the layer has first turned at 60, it ends at 50. On the right these distances are
        // negative.
        int64_t way = nearer(3 * step);
        while (kIsCurved<T> && way != third && !HasTurned(AddTicks(outer, nearer(way + step))))
            way = nearer(way + step);
        return AddTicks(outer, way);
    }

    // Ends at the hold time, or, with a curve on the other side, in the middle between the two.
    void Sample(const T& holdValue, const CurvePoint<T>* middle, CTypedLogLayerSampleData<T>& samples) const {
        const DmeTime_t tangent = FindTangent();
        // Without a middle, the last two control points share the hold value, which makes the
        // curve arrive level. For outer 0 and hold 300 this is 200.
        const DmeTime_t rest = AddTicks(outer, (int64_t(hold.m_nTicks) - outer.m_nTicks) * 2 / 3);
        DmeTime_t times[]{outer, tangent, middle ? hold : rest, middle ? middle->time : hold};
        T values[]{outerValue, Extrapolate(tangent), holdValue, middle ? middle->value : holdValue};
        // A right edge is built from its outer end inward, but samples must rise in time: 600,
        // 500, 400, 300 becomes 300, 400, 500, 600.
        if (step < 0) {
            std::ranges::reverse(times);
            std::ranges::reverse(values);
        }
        SampleBezierSegment({int32_t(std::abs(step))}, times, values, samples);
    }
};

} // namespace

void CDmeLogLayer::BlendKeysTowardBezierRamps(int first, int last, DmeTime_t step,
                                              const DmeTimeSelectionWindow_t& window, float strength,
                                              int componentMask) {
    const bool isOpenLeft = window.IsOpenLeft(), isOpenRight = window.IsOpenRight();
    const auto hasManySteps = [&](DmeTime_t from, DmeTime_t to) {
        return (int64_t(to.m_nTicks) - from.m_nTicks) / step.m_nTicks > kMostSamples;
    };
    // The step has to be checked before hasManySteps divides by it. That limit in turn bounds the
    // step-by-step search in FindTangent.
    if (last - first < 2 || (isOpenLeft && isOpenRight) || step.m_nTicks <= 0) return;
    if (hasManySteps(window.m_falloffLeft, window.m_holdLeft) ||
        hasManySteps(window.m_holdRight, window.m_falloffRight))
        return;
    if (!PrepareForEdit()) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        if constexpr (kIsBlended<T>) {
            const T left = layer.GetValue(window.m_holdLeft), right = layer.GetValue(window.m_holdRight);
            // Where both ramps meet when neither side is open. With one side open, the other
            // side's ramp ends at its hold time.
            const CurvePoint<T> middle{
                BlendValues(window.m_holdLeft, window.m_holdRight, 0.5f), BlendValues(left, right, 0.5f), 0};
            CTypedLogLayerSampleData<T> samples;
            const auto addSample = [&](DmeTime_t time, const T& value) {
                if (!samples.m_Times.empty() && time <= samples.m_Times.back()) return;
                samples.m_Times.push_back(time);
                samples.m_Values.push_back(value);
            };
            // Without a falloff one point is enough. On an open left side it takes the value at
            // the right hold time, from which the right ramp sets out.
            if (window.m_holdLeft > window.m_falloffLeft)
                Edge<T>{layer, window.m_falloffLeft, window.m_holdLeft, step.m_nTicks}.Sample(
                    left, isOpenRight ? nullptr : &middle, samples);
            else
                addSample(window.m_falloffLeft, isOpenLeft ? right : layer.GetValue(window.m_falloffLeft));
            if (window.m_falloffRight > window.m_holdRight)
                Edge<T>{layer, window.m_falloffRight, window.m_holdRight, -int64_t(step.m_nTicks)}.Sample(
                    right, isOpenLeft ? nullptr : &middle, samples);
            else
                addSample(window.m_falloffRight, isOpenRight ? left : layer.GetValue(window.m_falloffRight));

            const LogCurve<T> curve{.times = samples.m_Times, .values = samples.m_Values};
            EditValues(layer, first, last + 1, [&](int key, const T& value) {
                const DmeTime_t time = m_Times[key];
                // A key on the first sample keeps its value, while one on the last sample is still
                // blended.
                if (time <= curve.times.front() || time > curve.times.back()) return value;
                // A key of 10 with the curve at 20 and a strength of 0.25 becomes 12.5. The mask
                // counts only for Vector; other types take the whole blend.
                const T blend = BlendValues(value, curve.GetValue(time), strength);
                return std::is_same_v<T, Vector> ? SelectComponents(blend, value, componentMask) : blend;
            });
        }
    });
}
