#include "curvelog/timeselection.h"

#include "curvelog/curvetypes.h"

#include <algorithm>

namespace {

// How far t is on the way, also between times that lie too far apart for ticks of 32 bits.
float Fraction(DmeTime_t t, DmeTime_t from, DmeTime_t to) {
    return float((double(t.m_nTicks) - from.m_nTicks) / (double(to.m_nTicks) - from.m_nTicks));
}

template <class Ramp> float GetWeight(const DmeTimeSelectionWindow_t& window, DmeTime_t time, Ramp&& ramp) {
    if (!window.Contains(time)) return 0;
    if (time < window.m_holdLeft)
        return ramp(Fraction(time, window.m_falloffLeft, window.m_holdLeft), window.m_interpolatorLeft);
    if (time > window.m_holdRight)
        return ramp(Fraction(time, window.m_falloffRight, window.m_holdRight), window.m_interpolatorRight);
    return 1;
}

} // namespace

float GetTimeSelectionWeight(const DmeTimeSelectionWindow_t& window, DmeTime_t time) {
    return GetWeight(window, time, [](float fraction, int interpolation) {
        static constexpr Vector ramp[]{{0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {1, 1, 0}};
        const float weight = CurveInterpolate(CurveInterpolation_t(interpolation), ramp, fraction).y;
        return weight > 0 ? std::min(weight, 1.0f) : 0.0f;
    });
}

float GetTimeSelectionRamp(const DmeTimeSelectionWindow_t& window, DmeTime_t time) {
    // A key at the very end of a hard edge holds the curve outside.
    if (time == window.m_falloffRight && !window.IsOpenRight() && window.m_falloffLeft < time) return 0;
    return GetWeight(window, time, [](float fraction, int) { return fraction; });
}
