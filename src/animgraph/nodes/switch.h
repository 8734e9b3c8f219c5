#pragma once
// For nodes that play one of their children: they answer as that child does.

#include "animgraph/updatecontext.h"

class CSwitchUpdateNode : public CAnimUpdateNodeBase {
public:
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;

protected:
    virtual const CAnimUpdateNodeBase* GetCurrentChild(CAnimUpdateContext& context) const = 0; // null: there is none
};
