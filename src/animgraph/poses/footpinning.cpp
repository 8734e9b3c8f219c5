#include "animgraph/poses/footpinning.h"

#include "animgraph/ik/ikchain.h"
#include "animgraph/poses/rotations.h"
#include "animgraph/updatecontext.h"

CLASS(FootPinningFootState_t, void)
CLASS(FootPinningPoseOpFixedData_t, void)
CLASS(CFootPinningPoseOperation, CPoseOperation)

CFootPinningPoseOperation::CFootPinningPoseOperation(CPoseRecipe& recipe, CPoseHandle input,
                                                     const FootPinningPoseOpFixedData_t& settings,
                                                     CAnimInstanceArray<FootPinningFootState_t> feet,
                                                     bool waitForGround)
    : m_hInput(input), m_Settings(settings), m_Feet(feet), m_bWaitForGround(waitForGround) {
    recipe.Use(input);
}

// Where the foot of the pose stands.
static FootBase_t GetFootBase(const CPoseEvaluationContext& context, const CAnimPose& pose,
                              const FootFixedData_t& foot) {
    if (!HasBone(pose, foot.m_nAnkleBoneIndex)) return {};
    const CTransform ankle =
        ConcatCTransforms(context.GetWorldTransform(), pose.GetModelSpaceTransform(foot.m_nAnkleBoneIndex));
    const Vector toe = ankle.TransformPoint(foot.m_vToeOffset);
    const Quaternion resting = pose.GetSkeleton()->m_modelSpaceTransforms[foot.m_nAnkleBoneIndex].orientation;
    const Vector up = QuaternionRotate(InverseRotation(resting), Vector(0, 0, 1));
    return {toe, toe - ankle.TransformPoint(foot.m_vHeelOffset), QuaternionRotate(ankle.orientation, up), 0};
}

static FootBase_t BlendFootBases(const FootBase_t& a, const FootBase_t& b, float t) {
    const Quaternion heading =
        RotationBetweenVectors(VectorNormalized(a.m_vHeelToToe), VectorNormalized(b.m_vHeelToToe));
    const Quaternion tilt = RotationBetweenVectors(QuaternionRotate(heading, a.m_vGroundNormal), b.m_vGroundNormal);
    const Quaternion turn = BlendRotations({}, QuaternionMultiply(tilt, heading), t);
    return {a.m_vToePosition + (b.m_vToePosition - a.m_vToePosition) * t,
            QuaternionRotate(turn, a.m_vHeelToToe),
            QuaternionRotate(turn, a.m_vGroundNormal),
            a.m_flPhase + (b.m_flPhase - a.m_flPhase) * t};
}

void CFootPinningPoseOperation::LimitLegTwist(const CPoseEvaluationContext& context, CAnimPose& pose,
                                              const FootFixedData_t& foot, float weight) const {
    const IKChainData* chain = FindLegChain(context, foot);
    if (!m_Settings.m_bApplyLegTwistLimits || !chain) return;
    const int thighBone = chain->m_Joints[0].m_Bone.m_nIndex, kneeBone = chain->m_Joints[1].m_Bone.m_nIndex,
              endBone = chain->m_Joints[2].m_Bone.m_nIndex;
    for (int bone : {thighBone, kneeBone, endBone})
        if (!HasBone(pose, bone)) return;

    CTransform thigh = pose.GetModelSpaceTransform(thighBone);
    const CTransform end = pose.GetModelSpaceTransform(endBone);
    const auto& resting = pose.GetSkeleton()->m_modelSpaceTransforms;
    const Vector hinge = chain->GetLimbHingeAxis();
    const Vector now = VectorNormalized(QuaternionRotate(pose.GetModelSpaceTransform(kneeBone).orientation, hinge));
    const Vector followingFoot =
        VectorNormalized(QuaternionRotate(end.orientation,
                                          QuaternionRotate(InverseRotation(resting[endBone].orientation),
                                                           QuaternionRotate(resting[kneeBone].orientation, hinge))));
    const Vector leg = VectorNormalized(thigh.position - end.position);
    const float twist = SignedAngleAroundAxis(followingFoot, now, leg) * kRadiansToDegrees;
    if (std::abs(twist) <= m_Settings.m_flMaxLegTwist) return;
    const float excess = twist - std::copysign(m_Settings.m_flMaxLegTwist, twist);
    thigh.orientation = BlendRotations(
        thigh.orientation, QuaternionMultiply(AxisAngleQuaternion(-excess, leg), thigh.orientation), weight);
    pose.SetModelSpaceTransform(thighBone, thigh);
    pose.SetModelSpaceTransform(endBone, end);
}

void CFootPinningPoseOperation::PlaceFoot(const CPoseEvaluationContext& context, CAnimPose& pose,
                                          const FootFixedData_t& foot, FootBase_t base, float weight) const {
    const CTransform& world = context.GetWorldTransform();
    if (m_Settings.m_bApplyFootRotationLimits)
        base = LimitFootRotation(context, pose, foot, base, m_Settings.m_nHipBoneIndex);
    const CTransform ankle = LimitAnkleToReach(pose, foot, GetAnkleOnFootBase(context, pose, foot, base, world));
    BendLeg(context, pose, foot, ankle, {.useFallbackHinge = true});
    LimitLegTwist(context, pose, foot, weight);
}

void CFootPinningPoseOperation::UpdateFoot(const CPoseEvaluationContext& context, CAnimPose& pose,
                                           const FootFixedData_t& foot, FootPinningFootState_t& state) const {
    const FootBase_t animated = GetFootBase(context, pose, foot);
    const float progress = state.m_blend.GetShareOf(m_Settings.m_flBlendTime);
    if (state.m_bPinned)
        PlaceFoot(context,
                  pose,
                  foot,
                  BlendFootBases(state.m_blendSourceFootBase, state.m_pinnedFootBase, progress),
                  progress);
    else if (progress < 1 && state.m_bWasPinned)
        PlaceFoot(context, pose, foot, BlendFootBases(state.m_blendSourceFootBase, animated, progress), 1 - progress);

    if (state.m_bPinned && HasBone(pose, foot.m_nIKAnchorBoneIndex)) {
        const Vector anchor = pose.GetModelSpaceTransform(foot.m_nIKAnchorBoneIndex).position;
        const CTransform ankle =
            GetAnkleOnFootBase(context, pose, foot, state.m_pinnedFootBase, context.GetWorldTransform());
        if ((anchor - ankle.position).Length() - foot.m_flMaxIKLength >= m_Settings.m_flLockBreakDistance)
            state.m_bLockBroken = true;
    }

    // A foot that stays behind so far above its animation stood on a lift that goes down.
    const float scale = context.GetWorldTransform().scale;
    const float above = state.m_pinnedFootBase.m_vToePosition.z - animated.m_vToePosition.z;
    if (state.m_bPinned && above > 0.25f * foot.m_flMaxIKLength * scale) state.m_bLockBroken = true;

    const float onGround = 1 * scale, atRest = 4 * scale; // units, and units a second
    const float height = animated.m_vToePosition.z - context.GetWorldTransform().position.z;
    const float moved = std::abs(height - std::exchange(state.m_flHeight, height));
    const bool isDown =
        std::abs(height - state.m_flStanceHeight) <= onGround && moved <= atRest * context.GetTimeSincePose();
    const bool canPin = state.m_bPinned || !m_bWaitForGround || isDown;
    const bool wanted = state.m_bLockRequested && !state.m_bLockBroken && canPin;
    if (!state.m_bPinned && !state.m_bLockRequested) state.m_bLockBroken = false;
    if (wanted == state.m_bPinned) return;
    if (wanted) state.m_pinnedFootBase = animated;
    state.m_bPinned = wanted;
    state.m_bWasPinned = true;
    state.m_blend.Start(*context.GetUpdateContext());
    state.m_blendSourceFootBase = GetFootBase(context, pose, foot);
}

CSmartPtr<CAnimPose> CFootPinningPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
    if (!context.GetUpdateContext() || !context.GetModel() || !pose->GetSkeleton()) return pose;
    const std::span<FootPinningFootState_t> feet = context.GetUpdateContext()->Get(m_Feet);
    for (size_t i = 0; i < feet.size(); ++i) {
        const FootFixedData_t& foot = m_Settings.m_footInfo[int(i)];
        if (foot.m_nFootIndex == -1) continue;
        FootPinningFootState_t state = feet[i];
        UpdateFoot(context, *pose, foot, state);
        if (!context.IsReadOnly()) feet[i] = state; // only the pose that is shown pins and releases
    }
    return pose;
}
