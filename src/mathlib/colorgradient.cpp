/*
 * Puts gradient stops in order after loading and blends the two neighbours of a position. GetColor
 * searches by halving, and so relies on the order that TidyStops makes.
 */
#include "mathlib/colorgradient.h"

#include "mathlib/clamp.h"

#include <algorithm>

CLASS(ColorGradientStop_t, void)
CLASS(CColorGradient, void, .load = CALL(CColorGradient::TidyStops))

void CColorGradient::TidyStops(CKV3TransferLoadContext&) {
    // Must come before the sort: NaN, which has no place in an order, becomes 0 here.
    for (ColorGradientStop_t& stop : m_Stops) stop.m_flPosition = ClampFloat(stop.m_flPosition, 0, 1);
    std::ranges::stable_sort(m_Stops, {}, &ColorGradientStop_t::m_flPosition);
}

Color CColorGradient::GetColor(float t) const {
    if (m_Stops.IsEmpty()) return {255, 255, 255, 255};
    const auto next = std::ranges::upper_bound(m_Stops, t, {}, &ColorGradientStop_t::m_flPosition);
    if (next == m_Stops.begin()) return next->m_Color;
    const ColorGradientStop_t& before = next[-1];
    // Past the last stop the span is 0, which selects the last colour below. A t of NaN ends there
    // too.
    const float span = next == m_Stops.end() ? 0 : next->m_flPosition - before.m_flPosition;
    if (!(span >= 1e-5f)) return before.m_Color;

    // Between stops at 0.2 and 0.6, t = 0.3 gives a part of 0.25.
    const float part = (t - before.m_flPosition) / span;
    Color color;
    for (int i = 0; i < 4; ++i) {
        const float from = before.m_Color[i], to = next->m_Color[i];
        color[i] = uint8_t((to - from) * part + from);
    }
    return color;
}
