/*
 * Sets parameters from animation curves for a move between two cycles, shifting the interval by a
 * whole cycle per pass, clamping it to 0 to 1 and sampling the curves it touches.
 */
#include "animgraph/paramspans.h"

#include "animgraph/updatecontext.h"

#include <algorithm>
#include <cmath>

CLASS(ParamSpanSample_t, void)
CLASS(ParamSpan_t, void)
CLASS(CParamSpanUpdater, void)

CAnimVariant ParamSpan_t::GetValue(float cycle) const {
    if (m_samples.IsEmpty()) return {};
    auto next = std::ranges::find_if(m_samples, [&](const ParamSpanSample_t& each) { return each.m_flCycle > cycle; });
    // Both ends are checked before neighbours are read: next[-1] needs a sample before next, and
    // the blend needs one at next.
    if (next == m_samples.begin()) return next->m_value;
    const ParamSpanSample_t& sample = next[-1];
    if (next == m_samples.end()) return sample.m_value;
    return BlendVariants(
        sample.m_value, next->m_value, (cycle - sample.m_flCycle) / (next->m_flCycle - sample.m_flCycle));
}

void CParamSpanUpdater::Update(CAnimUpdateContext& context, float fromCycle, float toCycle) const {
    // An infinite or NaN cycle makes the difference non-finite, and the parameters stay as they
    // are.
    if (m_spans.IsEmpty() || !std::isfinite(toCycle - fromCycle)) return;
    float low = std::min(fromCycle, toCycle), high = std::max(fromCycle, toCycle);
    const float step = fromCycle > toCycle ? 1 : -1;
    // The cap also keeps the cast within the range of int.
    const int loops = int(std::min(high - low, 1000.0f)); // more are as good as endless
    for (int i = 0; i <= loops; ++i, low += step, high += step) {
        const float begin = std::clamp(low, 0.0f, 1.0f), end = std::clamp(high, 0.0f, 1.0f);
        for (const ParamSpan_t& span : m_spans)
            if (!span.m_samples.IsEmpty() && begin <= span.m_flEndCycle && end >= span.m_flStartCycle)
                context.SetParameterValue(span.m_hParam, span.GetValue(end));
    }
}
