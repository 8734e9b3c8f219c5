#pragma once
// Puts the feet farther apart, or closer together.

#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"

class CStanceScaleUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CStanceScaleUpdateNode)
    FIELD(CAnimParamHandle, m_hParam) // 1 changes nothing
    END_FIELDS

    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
};
