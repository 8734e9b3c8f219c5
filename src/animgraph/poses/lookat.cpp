/*
 * Turns bones of the input pose so that an attachment looks at a target. Execute gets the look
 * from UpdateAngles as pitch and yaw in the attachment's own frame, scales it by the weight, makes
 * one model-space turn of it and deals that out among the bones. The AimState_t record carries the
 * look from one pose to the next as a world direction; a read-only context reads it but doesn't
 * write it back.
 */
#include "animgraph/poses/lookat.h"

#include "animgraph/poses/rotations.h"
#include "animgraph/updatecontext.h"

CLASS(LookAtBone_t, void)
CLASS(LookAtOpFixedSettings_t, void)
CLASS(CLookAtPoseOperation, CPoseOperation)

CLookAtPoseOperation::CLookAtPoseOperation(CPoseRecipe& recipe, CPoseHandle input, float weight,
                                           CAnimInstanceRecord<AimState_t> state,
                                           const LookAtOpFixedSettings_t& settings, float timeScale)
    : m_hInput(input), m_flWeight(weight), m_State(state), m_Settings(settings), m_flTimeScale(timeScale) {
    recipe.Use(input);
}

static float DistanceBetween(const AimAngles& a, const AimAngles& b) {
    return std::hypot(a.yaw - b.yaw, a.pitch - b.pitch);
}

// Where the attachment looks now. Only the pose that is shown moves it on.
AimAngles CLookAtPoseOperation::UpdateAngles(CPoseEvaluationContext& context, const CTransform& attachment) const {
    AimState_t state = context.GetUpdateContext()->Get(m_State);
    const Quaternion world = ConcatCTransforms(context.GetWorldTransform(), attachment).orientation;
    const AimAngles ahead = GetAimAngles(
        m_Settings.m_bTargetIsPosition ? InvertCTransform(attachment).TransformPoint(state.m_vTarget)
                                       : QuaternionRotate(InverseRotation(attachment.orientation), state.m_vTarget));
    const float pitchLimit = std::abs(m_Settings.m_flPitchLimit), yawLimit = std::abs(m_Settings.m_flYawLimit);
    const AimAngles target{std::clamp(ahead.pitch, -pitchLimit, pitchLimit),
                           std::clamp(ahead.yaw, -yawLimit, yawLimit)};
    AimAngles& now = state.m_angles;
    // After a reset the look jumps straight to the target and starts out locked, so nothing is
    // damped from the old direction.
    if (state.m_bReset) {
        now = target;
        state.m_bReset = false;
        state.m_bHysteresisLocked = true;
    } else {
        // The look is kept in world space, so a locked one holds its direction while the character
        // turns under it. Here it becomes angles of the attachment again.
        now = GetAimAngles(QuaternionRotate(InverseRotation(world), state.m_vWorldDirection));
        // With an inner angle of 1 and an outer one of 20, a locked look stays put while the
        // target is 19 degrees off, follows it from 20 on, and locks again once it is within 1.
        if (DistanceBetween(target, now) >= m_Settings.m_flHysteresisOuterAngle) state.m_bHysteresisLocked = false;
        if (!m_Settings.m_bUseHysteresis || !state.m_bHysteresisLocked) {
            const auto damp = [&](float from, float to) {
                return m_Settings.m_damping.GetDampedValue(from, to, context.GetTimeSincePose(), m_flTimeScale);
            };
            if (!m_Settings.m_bRotateYawForward) now.yaw = YawNearReference(now.yaw, target.yaw);
            now = {damp(now.pitch, target.pitch), damp(now.yaw, target.yaw)};
            if (DistanceBetween(target, now) <= m_Settings.m_flHysteresisInnerAngle) state.m_bHysteresisLocked = true;
        }
    }
    state.m_vWorldDirection = QuaternionRotate(world, GetAimDirection(now));
    if (!context.IsReadOnly()) context.GetUpdateContext()->Get(m_State) = state;
    return now;
}

CSmartPtr<CAnimPose> CLookAtPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
    if (!(m_flWeight > 0) || !context.GetUpdateContext()) return pose;
    const CTransform attachment = m_Settings.m_attachment.GetModelSpaceTransform(*pose);
    const Quaternion toAttachment = InverseRotation(attachment.orientation);
    const AimAngles look = UpdateAngles(context, attachment);

    const Vector forward = GetAimDirection({look.pitch * m_flWeight, look.yaw * m_flWeight});
    const Quaternion turned =
        QuaternionMultiply(attachment.orientation, RotationBetweenVectors(Vector(1, 0, 0), forward));
    // Undoing the attachment's old rotation first makes this a turn in model space, which can be
    // applied to a bone whatever its own axes are.
    Quaternion turn = QuaternionMultiply(turned, toAttachment);
    if (m_Settings.m_bMaintainUpDirection) {
        const Vector up(0, 0, 1), axis = QuaternionForward(turned);
        const float roll = SignedAngleAroundAxis(QuaternionRotate(turn, up), up, axis);
        turn = QuaternionMultiply(AxisAngleQuaternion(roll * kRadiansToDegrees, axis), turn);
    }

    // Weights of 1, 0.5 and 0.2 in list order give the last bone a share of 0.2, the middle one
    // 0.3 and the first 0.5, which add up to the first weight. A bone that the pose lacks still
    // counts in weightBelow, so its share is dropped and not passed on to the next.
    float weightBelow = 0;
    for (int i = m_Settings.m_bones.Count() - 1; i >= 0; --i) {
        const LookAtBone_t& bone = m_Settings.m_bones[i];
        const float share = std::clamp(bone.m_weight - weightBelow, 0.0f, 1.0f);
        weightBelow = bone.m_weight;
        if (bone.m_index < 0 || bone.m_index >= pose->GetBoneCount()) continue;
        CTransform transform = pose->GetModelSpaceTransform(bone.m_index);
        transform.orientation =
            BlendRotations(transform.orientation, QuaternionMultiply(turn, transform.orientation), share);
        pose->SetModelSpaceTransform(bone.m_index, transform);
    }
    return pose;
}
