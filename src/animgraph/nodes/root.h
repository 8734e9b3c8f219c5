#pragma once
// The top of a graph. What its child makes is the character's pose.

#include "animgraph/updatenode.h"

class CRootUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CRootUpdateNode)
    END_FIELDS

    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext&) const override { return 0; }
    float GetDuration(CAnimUpdateContext&) const override { return 0; }
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext&) const override { return {}; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext&, float) const override { return {}; }
};
