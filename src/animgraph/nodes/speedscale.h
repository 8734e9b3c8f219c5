#pragma once
// Plays the child at the speed that a parameter says. Without a parameter it doesn't play.

#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"

class CSpeedScaleUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CSpeedScaleUpdateNode)
    FIELD(CAnimParamHandle, m_paramIndex)
    END_FIELDS

    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;

private:
    float GetScale(CAnimUpdateContext& context) const;
};
