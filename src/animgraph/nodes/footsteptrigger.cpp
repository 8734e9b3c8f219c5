/*
 * Predicts the child's feet after its update and activates the tags of each trigger whose foot is
 * in the wanted phase, anew in every such update, while remembering step progress to notice steps
 * that fall between two updates.
 */
#include "animgraph/nodes/footsteptrigger.h"

#include "animgraph/nodes/predictedfeet.h"

ENUM_ROWS(StepPhase, STEP_PHASES)
CLASS(FootStepTrigger, void)
UPDATE_NODE_CLASS(CFootStepTriggerUpdateNode, CUnaryUpdateNode)

void CFootStepTriggerUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_progress = builder.AddSavedArray<float>("m_progress", m_triggers.Count(), 1);
}

void CFootStepTriggerUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    if (m_triggers.IsEmpty()) return;
    const CFootMotionArray feet = PredictFeet(context, m_pChildNode);
    for (int i = 0; i < m_triggers.Count(); ++i) {
        const FootStepTrigger& trigger = m_triggers[i];
        if (trigger.m_nFootIndex < 0 || trigger.m_nFootIndex >= feet.Count() || trigger.m_tags.IsEmpty()) continue;
        const CFootMotionState& foot = feet[trigger.m_nFootIndex];
        float& seen = context.Get(m_progress)[i];
        const float progress = foot.m_trajectory.m_flProgression;
        // A short step may begin and end between two updates.
        const bool isNewStep = foot.IsValid() && seen - progress > 0.5f;
        // The tolerance grows with the character's scale.
        const bool isInAir = foot.m_trajectory.m_vOffset.z > m_flTolerance * context.GetScale();
        seen = progress;
        // If progress falls from 0.9 to 0.1, the foot must have landed in between, so a ground
        // trigger fires although the foot is up again.
        if (trigger.m_triggerPhase == StepPhase::StepPhase_OnGround ? isInAir && !isNewStep : !isInAir) continue;
        for (int tag : trigger.m_tags) context.ActivateTag(tag, context.GetTime());
    }
}
