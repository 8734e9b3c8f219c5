#pragma once
// Lets a limb of the child's pose reach for a target.

#include "animgraph/poses/twoboneik.h"
#include "animgraph/updatenode.h"

class CTwoBoneIKUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CTwoBoneIKUpdateNode)
    FIELD(TwoBoneIKSettings_t, m_opFixedData)
    END_FIELDS
    void UpdatePose(CAnimUpdateContext& context) const override;
};
