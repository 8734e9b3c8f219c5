#include "animgraph/poses/footplacement.h"

#include "animgraph/convars.h"
#include "animgraph/ik/ikchain.h"
#include "animgraph/poses/rotations.h"
#include "animgraph/poses/twoboneik.h"
#include "mathlib/ray.h"

CLASS(FootBase_t, void)
CLASS(FootFixedData_t, void)

static const Vector kUp(0, 0, 1);

static float Remap(float x, float low, float high) { return std::clamp((x - low) / (high - low), 0.0f, 1.0f); }

// Turns a towards b, but only about the axis.
static Quaternion RotationAboutAxis(const Vector& a, const Vector& b, const Vector& axis) {
    return AxisAngleQuaternion(SignedAngleAroundAxis(a, b, axis) * kRadiansToDegrees, axis);
}

// --- The leg --------------------------------------------------------------------------------------------

const IKChainData* FindLegChain(const CPoseEvaluationContext& context, const FootFixedData_t& foot) {
    if (!context.GetModel() || foot.m_ikChainIndex < 0) return nullptr;
    const CUtlVector<IKChainData>& chains = GetIKChains(*context.GetModel());
    const bool isLeg = chains.IsValidIndex(foot.m_ikChainIndex) && chains[foot.m_ikChainIndex].m_Joints.Count() >= 3;
    return isLeg ? &chains[foot.m_ikChainIndex] : nullptr;
}

void BendLeg(const CPoseEvaluationContext& context, CAnimPose& pose, const FootFixedData_t& foot,
             const CTransform& ankle, const LegIKOptions& options) {
    const IKChainData* chain = FindLegChain(context, foot);
    if (!chain || !HasBone(pose, foot.m_nTargetBoneIndex) || !HasBone(pose, foot.m_nAnkleBoneIndex)) return;
    TwoBoneIKSettings_t settings;
    settings.m_bAlwaysUseFallbackHinge = options.useFallbackHinge;
    settings.m_vLsFallbackHingeAxis = chain->GetLimbHingeAxis();
    settings.m_nFixedBoneIndex = chain->m_Joints[0].m_Bone.m_nIndex;
    settings.m_nMiddleBoneIndex = chain->m_Joints[1].m_Bone.m_nIndex;
    settings.m_nEndBoneIndex = chain->m_Joints[2].m_Bone.m_nIndex;
    settings.m_bMatchTargetOrientation = true;
    settings.m_bConstrainTwist = options.limitTwist;
    settings.m_flMaxTwist = options.maxTwist;
    SolveTwoBoneIK(pose, settings, ankle);
    pose.SetModelSpaceTransform(foot.m_nTargetBoneIndex, pose.GetModelSpaceTransform(foot.m_nAnkleBoneIndex));
}

// --- The ankle ------------------------------------------------------------------------------------------

namespace {

// The points of a foot that stand on the ground, for an ankle with some orientation.
struct Sole {
    Vector toe, heel;
    Vector Direction() const { return VectorNormalized(toe - heel); }
};
Sole GetSole(const FootFixedData_t& foot, const CTransform& ankle) {
    return {ankle.TransformPoint(foot.m_vToeOffset), ankle.TransformPoint(foot.m_vHeelOffset)};
}

struct AnkleRotation {
    const FootFixedData_t& foot;
    CTransform ankle;      // as it was animated
    Vector toe, heelToToe; // of the base, in the model
    Vector groundNormal;
    Vector localUp; // the model's up, as the resting ankle sees it
    Vector legRoot; // where the leg begins
    float freedom;  // 1 in the middle of a step

    Quaternion Find() const;

private:
    Quaternion RollToGround(const Quaternion& orientation) const {
        if (!animgraph_footlock_ground_roll.GetOrDefault()) return orientation;
        const Vector axis = GetSole(foot, {ankle.position, 1, orientation}).Direction();
        return QuaternionMultiply(RotationAboutAxis(QuaternionRotate(orientation, localUp), groundNormal, axis),
                                  orientation);
    }
};

// The foot lies on the base when the animated one is flat, and keeps its own pitch when that is steep.
Quaternion AnkleRotation::Find() const {
    const Vector wanted = VectorNormalized(heelToToe);
    const float steepness = std::min(std::abs(GetSole(foot, ankle).Direction().z), 1.0f);

    // The foot swings with the leg.
    const Quaternion legSwing = RotationBetweenVectors(
        VectorNormalized(ankle.TransformPoint(foot.m_vToeOffset) - legRoot), VectorNormalized(toe - legRoot));
    const Quaternion swung = BlendRotations(ankle.orientation,
                                            QuaternionMultiply(legSwing, ankle.orientation),
                                            std::max(Remap(steepness, 0, 0.3f), freedom));

    // Then it turns to the base's heading and pitch. A foot that stands on its toes counts from behind.
    const Sole sole = GetSole(foot, {ankle.position, 1, swung});
    Vector direction = sole.Direction();
    const Vector toAnkle = VectorNormalized(ankle.position - sole.toe);
    const Vector upFromSole = CrossProduct(direction, CrossProduct(toAnkle, direction));
    const float soleSteepness = std::abs(direction.z);
    if (upFromSole.z < 0) direction = -direction;
    const Quaternion yaw = RotationAboutAxis(direction, wanted, kUp);
    const Quaternion pitch = RotationBetweenVectors(QuaternionRotate(yaw, direction), wanted);
    const Quaternion headed = QuaternionMultiply(yaw, swung);
    const Quaternion flat = RollToGround(QuaternionMultiply(pitch, headed));

    const float keepsSwing = std::min(2 * soleSteepness, 1.0f);
    const Quaternion onToes = BlendRotations(headed, swung, keepsSwing);
    const Quaternion steep = BlendRotations(RollToGround(onToes), onToes, std::max(keepsSwing, freedom));
    return BlendRotations(flat, steep, std::max(Remap(steepness, 0, 0.5f), freedom));
}

} // namespace

CTransform GetAnkleOnFootBase(const CPoseEvaluationContext& context, const CAnimPose& pose, const FootFixedData_t& foot,
                              const FootBase_t& base, const CTransform& world) {
    if (!HasBone(pose, foot.m_nTargetBoneIndex) || !HasBone(pose, foot.m_nAnkleBoneIndex)) return {};
    CTransform ankle = pose.GetModelSpaceTransform(foot.m_nAnkleBoneIndex);
    const IKChainData* chain = FindLegChain(context, foot);
    if (!chain || !pose.GetSkeleton()) return ankle;

    const CTransform toModel = InvertCTransform(world);
    const Vector toe = toModel.TransformPoint(base.m_vToePosition);
    const Vector heelToToe = QuaternionRotate(toModel.orientation, base.m_vHeelToToe) * toModel.scale;
    const Vector normal = QuaternionRotate(toModel.orientation, base.m_vGroundNormal);
    const Vector length = foot.m_vToeOffset - foot.m_vHeelOffset;
    if (std::max({std::abs(length.x), std::abs(length.y), std::abs(length.z)}) > 0.001f) {
        const int legRoot = chain->m_Joints[0].m_Bone.m_nIndex;
        const Quaternion resting = pose.GetSkeleton()->m_modelSpaceTransforms[foot.m_nAnkleBoneIndex].orientation;
        const float middle = 2 * base.m_flPhase - 1;
        const AnkleRotation rotation{
            .foot = foot,
            .ankle = ankle,
            .toe = toe,
            .heelToToe = heelToToe,
            .groundNormal = normal,
            .localUp = QuaternionRotate(InverseRotation(resting), kUp),
            .legRoot = HasBone(pose, legRoot) ? pose.GetModelSpaceTransform(legRoot).position : Vector(),
            .freedom = 1 - middle * middle * middle * middle,
        };
        ankle.orientation = rotation.Find();
        ankle.scale = 1;
    }
    // The lower end of the foot touches the ground.
    const Sole sole = GetSole(foot, ankle);
    const bool onHeel = DotProduct(normal, sole.toe - toe) >= DotProduct(normal, sole.heel - toe);
    ankle.position += onHeel ? toe - heelToToe - sole.heel : toe - sole.toe;
    ankle.scale = 1;
    return ankle;
}

CTransform LimitAnkleToReach(const CAnimPose& pose, const FootFixedData_t& foot, CTransform ankle) {
    if (!HasBone(pose, foot.m_nIKAnchorBoneIndex) || !HasBone(pose, foot.m_nAnkleBoneIndex) || !pose.GetSkeleton())
        return ankle;
    const Vector anchor = pose.GetModelSpaceTransform(foot.m_nIKAnchorBoneIndex).position;
    const Vector animated = pose.GetModelSpaceTransform(foot.m_nAnkleBoneIndex).position;
    const float reach = std::max(foot.m_flMaxIKLength, (animated - anchor).Length()); // it may stretch its leg further
    if (!((ankle.position - anchor).Length() > reach)) return ankle;
    // As far as the leg gets on the way there from below its top.
    const float restingHeight = pose.GetSkeleton()->m_modelSpaceTransforms[foot.m_nAnkleBoneIndex].position.z;
    const Vector start(anchor.x, anchor.y, restingHeight), way = ankle.position - start;
    float enter = 0, leave = 0;
    if (IntersectSegmentWithSphere(start, way, anchor, reach, enter, leave))
        ankle.position = start + way * std::max(enter, leave);
    return ankle;
}

float GetRestingYaw(const CModel* model, int foot) {
    return model && model->m_Feet.IsValidIndex(foot) ? model->m_Feet[foot].GetRestingYaw() : 0;
}

FootBase_t LimitFootRotation(const CPoseEvaluationContext& context, const CAnimPose& pose, const FootFixedData_t& foot,
                             FootBase_t base, int hipBone) {
    if (!HasBone(pose, hipBone) || !pose.GetSkeleton()) return base;
    const Quaternion hip =
        ConcatCTransforms(context.GetWorldTransform(), pose.GetModelSpaceTransform(hipBone)).orientation;
    const Quaternion resting = pose.GetSkeleton()->m_modelSpaceTransforms[hipBone].orientation;
    const Vector footForward = VectorYawRotate({1, 0, 0}, GetRestingYaw(context.GetModel(), foot.m_nFootIndex));
    const Vector forward = QuaternionRotate(hip, QuaternionRotate(InverseRotation(resting), footForward));
    const float angle = SignedAngleAroundAxis(forward, base.m_vHeelToToe, kUp) * kRadiansToDegrees;
    const float allowed = std::max(std::min(angle, foot.m_flMaxRotationLeft), -foot.m_flMaxRotationRight);
    if (std::abs(allowed - angle) > 0.001f) base.m_vHeelToToe = VectorYawRotate(base.m_vHeelToToe, allowed - angle);
    return base;
}
