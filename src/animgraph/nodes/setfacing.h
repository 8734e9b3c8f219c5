#pragma once
// Chooses what the character faces while the child plays.

#include "animgraph/movement/movement.h"

class CSetFacingUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CSetFacingUpdateNode)
    FIELD(FacingMode, m_facingMode)
    FIELD(bool, m_bResetChild)
    END_FIELDS
    void PreUpdate(CAnimUpdateContext& context) const override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
};
