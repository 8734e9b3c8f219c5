#pragma once
// Curves in animations that drive parameters of the graph.

#include "animgraph/cycles.h"
#include "animgraph/parameters/variant.h"

class CAnimUpdateContext;

struct ParamSpanSample_t {
    FIELDS(ParamSpanSample_t)
    FIELD(CAnimVariant, m_value)
    FIELD(float, m_flCycle)
    END_FIELDS
};

struct ParamSpan_t {
    FIELDS(ParamSpan_t)
    FIELD(CUtlVector<ParamSpanSample_t>, m_samples) // in the order of their cycles
    FIELD(CAnimParamHandle, m_hParam)
    FIELD(AnimParamType_t, m_eParamType)
    FIELD(float, m_flStartCycle)
    FIELD(float, m_flEndCycle)
    END_FIELDS

    CAnimVariant GetValue(float cycle) const; // without a type when there are no samples
};

struct CParamSpanUpdater {
    FIELDS(CParamSpanUpdater)
    FIELD(CUtlVector<ParamSpan_t>, m_spans)
    END_FIELDS

    // Sets the parameters of all curves on the way, as they are at its end.
    void Update(CAnimUpdateContext& context, const CycleStep& step) const;
};
