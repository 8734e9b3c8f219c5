#pragma once
// All bones where their parents are: something to add layers to.

#include "animgraph/updatenode.h"

class CZeroPoseUpdateNode final : public CLeafUpdateNode {
public:
    FIELDS(CZeroPoseUpdateNode)
    END_FIELDS
    void UpdatePose(CAnimUpdateContext& context) const override;
};
