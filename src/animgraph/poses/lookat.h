#pragma once
// Turns a chain of bones (spine, neck, head) so that an attachment looks at a target.

#include "animgraph/poses/aim.h"

struct LookAtBone_t {
    FIELDS(LookAtBone_t)
    FIELD(int32_t, m_index, -1)
    FIELD(float, m_weight) // how far this bone and those after it turn together, from 0 to 1
    END_FIELDS
};

struct LookAtOpFixedSettings_t { // angles are degrees
    FIELDS(LookAtOpFixedSettings_t)
    FIELD(CAnimAttachment, m_attachment)
    FIELD(CAnimInputDamping, m_damping)
    FIELD(CUtlVector<LookAtBone_t>, m_bones)
    FIELD(float, m_flYawLimit, 45)
    FIELD(float, m_flPitchLimit, 45)
    FIELD(float, m_flHysteresisInnerAngle, 1)  // this close to the target, the look settles,
    FIELD(float, m_flHysteresisOuterAngle, 20) // until the target is so far away
    FIELD(bool, m_bRotateYawForward, true)     // never turns round behind the character
    FIELD(bool, m_bMaintainUpDirection)
    FIELD(bool, m_bTargetIsPosition, true)
    FIELD(bool, m_bUseHysteresis)
    END_FIELDS
};

class CLookAtPoseOperation final : public CPoseOperation {
public:
    FIELDS(CLookAtPoseOperation)
    END_FIELDS
    CLookAtPoseOperation(CPoseRecipe& recipe, CPoseHandle input, float weight, CAnimInstanceRecord<AimState_t> state,
                         const LookAtOpFixedSettings_t& settings, float timeScale);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    AimAngles UpdateAngles(CPoseEvaluationContext& context, const CTransform& attachment) const;

    CPoseHandle m_hInput;
    float m_flWeight;
    CAnimInstanceRecord<AimState_t> m_State;
    const LookAtOpFixedSettings_t& m_Settings;
    float m_flTimeScale;
};
