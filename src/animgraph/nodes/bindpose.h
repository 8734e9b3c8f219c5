#pragma once
// Shows the pose that the model was made in.

#include "animgraph/updatenode.h"

class CBindPoseUpdateNode : public CLeafUpdateNode {
public:
    FIELDS(CBindPoseUpdateNode)
    END_FIELDS
    void UpdatePose(CAnimUpdateContext& context) const override;
};
