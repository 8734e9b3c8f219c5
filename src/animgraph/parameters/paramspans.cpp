/*
 * Drives graph parameters from animation curves: Update splits a step into parts and, for each
 * part, hands the context the sampled value of the non-empty curves whose range touches it.
 */
#include "animgraph/parameters/paramspans.h"

#include "animgraph/updatecontext.h"

#include <algorithm>

CLASS(ParamSpanSample_t, void)
CLASS(ParamSpan_t, void)
CLASS(CParamSpanUpdater, void)

CAnimVariant ParamSpan_t::GetValue(float cycle) const {
    if (m_samples.IsEmpty()) return {};
    auto next = std::ranges::find_if(m_samples, [&](const ParamSpanSample_t& each) { return each.m_flCycle > cycle; });
    if (next == m_samples.begin()) return next->m_value;
    const ParamSpanSample_t& sample = next[-1];
    if (next == m_samples.end()) return sample.m_value;
    // The search leaves sample at or before cycle and next after it, so the divisor is above zero
    // even where samples share a cycle. With samples at 0.2 and 0.6, cycle 0.3 gives t = 0.25.
    return BlendVariants(
        sample.m_value, next->m_value, (cycle - sample.m_flCycle) / (next->m_flCycle - sample.m_flCycle));
}

void CParamSpanUpdater::Update(CAnimUpdateContext& context, const CycleStep& step) const {
    if (m_spans.IsEmpty()) return;
    for (int i = 0; i < CountParts(step); ++i) {
        const CyclePart part = GetPart(step, i);
        for (const ParamSpan_t& span : m_spans)
            if (!span.m_samples.IsEmpty() && part.low <= span.m_flEndCycle && part.high >= span.m_flStartCycle)
                context.SetParameterValue(span.m_hParam, span.GetValue(step.to < step.from ? part.low : part.high));
    }
}
