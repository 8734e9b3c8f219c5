#pragma once
// Adds a pose that is a difference (child 2) to another (child 1).

#include "animgraph/updatenode.h"

class CAddUpdateNode : public CBinaryUpdateNode {
public:
    FIELDS(CAddUpdateNode)
    FIELD(BinaryNodeChildOption, m_footMotionTiming) // whose feet, or whose times of steps
    FIELD(bool, m_bApplyToFootMotion, true)
    FIELD(bool, m_bApplyChannelsSeparately, true)
    FIELD(bool, m_bUseModelSpace)
    END_FIELDS

    void UpdatePose(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
};
