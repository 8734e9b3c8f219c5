#pragma once
// Turns a character towards a target. Angles are degrees; pitches count upwards.

#include "animgraph/attachment.h"
#include "animgraph/movement/damping.h"
#include "animgraph/poserecipe.h"
#include "animgraph/savedgames/instancedata.h"

struct AimAngles {
    FIELDS(AimAngles)
    FIELD(float, pitch)
    FIELD(float, yaw)
    END_FIELDS
};
AimAngles GetAimAngles(const Vector& direction); // from -180 to 180; straight ahead for a direction of length 0
Vector GetAimDirection(const AimAngles& angles);

// What nodes that aim remember. They say where the target is; the pose operations do the rest.
struct AimState_t {
    FIELDS(AimState_t)
    FIELD(AimAngles, m_angles)
    FIELD(Vector, m_vTarget, Vector(1, 0, 0))         // a place in the model, or a direction
    FIELD(Vector, m_vWorldDirection, Vector(1, 0, 0)) // that was aimed at last
    FIELD(bool, m_bReset)                             // the next pose aims at the target at once
    FIELD(bool, m_bHysteresisLocked)
    END_FIELDS
};

// --- By poses that aim in several directions ------------------------------------------------------------

#define AIM_MATRIX_BLEND_MODES(ROW)                                                                                    \
    ROW(AimMatrixBlendMode_None, 0, "None")                                                                            \
    ROW(AimMatrixBlendMode_Additive, 1, "Additive")                                                                    \
    ROW(AimMatrixBlendMode_ModelSpaceAdditive, 2, "Model-Space Additive")                                              \
    ROW(AimMatrixBlendMode_BoneMask, 3, "Bone Mask")
ENUM(AimMatrixBlendMode, int32_t, AIM_MATRIX_BLEND_MODES)

struct AimMatrixOpFixedSettings_t {
    FIELDS(AimMatrixOpFixedSettings_t)
    FIELD(CAnimAttachment, m_attachment) // that points at the target
    FIELD(CAnimInputDamping, m_damping)
    FIELD(CPoseHandle[10], m_poseCacheHandles) // pitched down, level, up, each turned left, ahead, right
    FIELD(AimMatrixBlendMode, m_eBlendMode)
    FIELD(float, m_fAngleIncrement, 45) // from one pose to the next
    FIELD(int32_t, m_nSequenceMaxFrame)
    FIELD(int32_t, m_nBoneMaskIndex, -1)
    FIELD(bool, m_bTargetIsPosition, true)
    END_FIELDS
};

class CAimMatrixPoseOperation final : public CPoseOperation {
public:
    FIELDS(CAimMatrixPoseOperation)
    END_FIELDS
    CAimMatrixPoseOperation(CPoseRecipe& recipe, CPoseHandle input, CAnimInstanceRecord<AimState_t> state,
                            const AimMatrixOpFixedSettings_t& settings, float timeScale);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    AimAngles UpdateAngles(CPoseEvaluationContext& context, const CAnimPose& pose) const;

    CPoseHandle m_hInput;
    CAnimInstanceRecord<AimState_t> m_State;
    const AimMatrixOpFixedSettings_t& m_Settings;
    float m_flTimeScale;
};
