#pragma once
// What child 1 has over child 2: the difference of their poses and motions.

#include "animgraph/updatenode.h"

class CSubtractUpdateNode final : public CBinaryUpdateNode {
public:
    FIELDS(CSubtractUpdateNode)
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
