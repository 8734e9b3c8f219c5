#pragma once
// Slows the character down where the ground is steep.

#include "animgraph/updatenode.h"

class CSlowDownOnSlopesUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CSlowDownOnSlopesUpdateNode)
    FIELD(float, m_flSlowDownStrength, 1)
    END_FIELDS

    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;

private:
    float GetSpeedFactor(CAnimUpdateContext& context) const; // from 0 to 1
};
