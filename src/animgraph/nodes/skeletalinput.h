#pragma once
// Shows the pose of a tracked hand.

#include "animgraph/handsettings.h"
#include "animgraph/updatenode.h"

class CSkeletalInputUpdateNode final : public CLeafUpdateNode {
public:
    FIELDS(CSkeletalInputUpdateNode)
    FIELD(SkeletalInputOpFixedSettings_t, m_fixedOpData)
    END_FIELDS
    void UpdatePose(CAnimUpdateContext& context) const override;
};
