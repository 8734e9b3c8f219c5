/*
 * To its parent the node is a pose without a length: the cycle comes from outside, so time alone
 * brings it no nearer to an end.
 */
#pragma once
// Shows the child at the cycle that a value gives, instead of playing it.

#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

class CCycleControlUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CCycleControlUpdateNode)
    FIELD(AnimValueSource, m_valueSource, AnimValueSource::Parameter)
    FIELD(CAnimParamHandle, m_paramIndex)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void Update(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext&) const override { return 0; }
    bool IsFinished(CAnimUpdateContext&) const override { return false; }
    // Agrees with IsFinished: a parent that waits for the end gets none, even at cycle 1.
    float GetTimeRemaining(CAnimUpdateContext&) const override { return FLT_MAX; }
};
