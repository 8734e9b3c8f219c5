#pragma once
// Activates tags while a foot is on the ground, or while it isn't.

#include "animgraph/updatenode.h"

#define STEP_PHASES(ROW) ROW(StepPhase_OnGround, 0, "On Ground") ROW(StepPhase_InAir, 1, "In the Air")
ENUM(StepPhase, int32_t, STEP_PHASES)

struct FootStepTrigger {
    FIELDS(FootStepTrigger)
    FIELD(CUtlVector<int32_t>, m_tags)
    FIELD(int32_t, m_nFootIndex, -1)
    FIELD(StepPhase, m_triggerPhase)
    END_FIELDS
};

class CFootStepTriggerUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CFootStepTriggerUpdateNode)
    FIELD(CUtlVector<FootStepTrigger>, m_triggers)
    FIELD(float, m_flTolerance) // how high a foot may be that counts as on the ground
    END_FIELDS

    void PostUpdate(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;

private:
    CAnimInstanceArray<float> m_progress; // of the step that each trigger saw last
};
