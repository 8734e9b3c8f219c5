#pragma once
// Puts the bones of a mask from one child's pose into that of the other.

#include "animgraph/parameters/variant.h"
#include "animgraph/poses/bonemask.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

class CBoneMaskUpdateNode : public CBinaryUpdateNode {
public:
    FIELDS(CBoneMaskUpdateNode)
    FIELD(int32_t, m_nWeightListIndex, -1)
    FIELD(float, m_flRootMotionBlend) // from child 1 to child 2, also of the feet
    FIELD(BoneMaskBlendSpace, m_blendSpace)
    FIELD(BinaryNodeChildOption, m_footMotionTiming)
    FIELD(bool, m_bUseBlendScale)
    FIELD(AnimValueSource, m_blendValueSource, AnimValueSource::Parameter)
    FIELD(CAnimParamHandle, m_hBlendParameter)
    END_FIELDS

    void UpdatePose(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
};
