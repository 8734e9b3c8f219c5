#pragma once
// Bends a limb of three bones so that its end reaches a target: an arm, or a leg.

#include "animgraph/attachment.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/poserecipe.h"

#define IK_END_EFFECTOR_TYPES(ROW)                                                                                     \
    ROW(IkEndEffector_Attachment, 0, "Attachment") ROW(IkEndEffector_Bone, 1, "Last Bone in Chain")
ENUM(IkEndEffectorType, int32_t, IK_END_EFFECTOR_TYPES)

#define IK_TARGET_TYPES(ROW)                                                                                           \
    ROW(IkTarget_Attachment, 0, "Attachment")                                                                          \
    ROW(IkTarget_Bone, 1, "Bone")                                                                                      \
    ROW(IkTarget_Parameter_ModelSpace, 2, "Parameter (Model Space)")                                                   \
    ROW(IkTarget_Parameter_WorldSpace, 3, "Parameter (World Space)")
ENUM(IkTargetType, int32_t, IK_TARGET_TYPES)

struct TwoBoneIKSettings_t {
    FIELDS(TwoBoneIKSettings_t)
    FIELD(IkEndEffectorType, m_endEffectorType, IkEndEffectorType::IkEndEffector_Bone)
    FIELD(CAnimAttachment, m_endEffectorAttachment)
    FIELD(IkTargetType, m_targetType, IkTargetType::IkTarget_Bone) // the solver gets the target itself
    FIELD(CAnimAttachment, m_targetAttachment)
    FIELD(int32_t, m_targetBoneIndex, -1)
    FIELD(CAnimParamHandle, m_hPositionParam)
    FIELD(CAnimParamHandle, m_hRotationParam)
    FIELD(bool, m_bAlwaysUseFallbackHinge)                 // instead of the axis that the limb bends about now
    FIELD(Vector, m_vLsFallbackHingeAxis, Vector(0, 1, 0)) // as the middle bone sees it
    FIELD(int32_t, m_nFixedBoneIndex, -1)
    FIELD(int32_t, m_nMiddleBoneIndex, -1)
    FIELD(int32_t, m_nEndBoneIndex, -1)
    FIELD(bool, m_bMatchTargetOrientation)
    FIELD(bool, m_bConstrainTwist) // counts only with the one above
    FIELD(float, m_flMaxTwist, 15) // degrees
    END_FIELDS
};

// The target is in the space of the model. A limb without bones or length stays as it is.
void SolveTwoBoneIK(CAnimPose& pose, const TwoBoneIKSettings_t& settings, const CTransform& target);

class CTwoBoneIKPoseOperation final : public CPoseOperation {
public:
    FIELDS(CTwoBoneIKPoseOperation)
    END_FIELDS
    // The parameters' values are for the target types that use them.
    CTwoBoneIKPoseOperation(CPoseRecipe& recipe, CPoseHandle input, const TwoBoneIKSettings_t& settings,
                            const Vector& position, const Quaternion& rotation);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    CTransform GetTarget(const CPoseEvaluationContext& context, const CAnimPose& pose) const;

    CPoseHandle m_hInput;
    const TwoBoneIKSettings_t& m_Settings;
    Vector m_vPosition;
    Quaternion m_qRotation;
};
