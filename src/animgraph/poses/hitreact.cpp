#include "animgraph/poses/hitreact.h"

#include "animgraph/poses/rotations.h"
#include "animgraph/updatecontext.h"
#include "mathlib/springs.h"
#include "modeldata/model.h"

CLASS(HitReactFixedSettings_t, void)
CLASS(HitReactHit_t, void)
CLASS(CHitReactPoseOperation, CPoseOperation)

CHitReactPoseOperation::CHitReactPoseOperation(CPoseRecipe& recipe, CPoseHandle input,
                                               const HitReactFixedSettings_t& settings,
                                               CAnimInstanceArray<HitReactHit_t> hits)
    : m_hInput(input), m_Settings(settings), m_Hits(hits) {
    recipe.Use(input);
}

float CHitReactPoseOperation::GetBoneWeight(const CPoseEvaluationContext& context, int bone) const {
    const CModel* model = context.GetModel();
    const CModelAnimationData::WeightList_t* mask = model ? model->GetBoneMask(m_Settings.m_nWeightListIndex) : nullptr;
    return mask ? mask->GetBoneWeight(bone) : 1;
}

// How far a spring at rest is out some time after an impulse.
static float GetSpringOffset(float impulse, float time, float strength) {
    float offset = 0;
    CriticallyDampedSpring(offset, impulse, time, strength);
    return offset;
}

static Quaternion Turn(const Vector& axis, float radians) {
    return AxisAngleQuaternion(radians * kRadiansToDegrees, axis);
}

void CHitReactPoseOperation::ApplyHit(const CPoseEvaluationContext& context, CAnimPose& pose,
                                      const HitReactHit_t& hit) const {
    const CAnimSkeleton& skeleton = *pose.GetSkeleton();
    const int hipBone = m_Settings.m_nHipBoneIndex;
    const float elapsed = std::max(context.GetTime() - hit.m_flHitTime, 0.0f);
    const Vector place = pose.GetModelSpaceTransform(hit.m_nHitBoneIndex).TransformPoint(hit.m_vOffset);
    const Vector direction =
        QuaternionRotate(InverseRotation(context.GetWorldTransform().orientation), hit.m_vDirection);
    const float force = m_Settings.m_flMinImpactForce +
                        (m_Settings.m_flMaxImpactForce - m_Settings.m_flMinImpactForce) * hit.m_flStrength;

    if (elapsed > m_Settings.m_flHipDipDelay && hipBone >= 0 && hipBone < pose.GetBoneCount()) {
        CTransform hip = pose.GetModelSpaceTransform(hipBone);
        hip.position +=
            VectorNormalized(direction - Vector(0, 0, 2)) *
            GetSpringOffset(force * m_Settings.m_flHipDipImpactScale, elapsed, m_Settings.m_flHipDipSpringStrength);
        pose.SetModelSpaceTransform(hipBone, hip);
    }

    const float bend = GetSpringOffset(force, elapsed, m_Settings.m_flSpringStrength);
    const float whipTime = elapsed - m_Settings.m_flWhipDelay;
    const float whip =
        whipTime > 0
            ? GetSpringOffset(force * m_Settings.m_flWhipImpactScale, whipTime, m_Settings.m_flWhipSpringStrength)
            : 0;
    Quaternion bentSoFar;
    int below = -1; // the bone of the chain that comes next
    for (int steps = std::min(m_Settings.m_nEffectedBoneCount, pose.GetBoneCount()) - 1; steps >= 0;
         --steps) { // from the top down to the hit bone
        int bone = hit.m_nHitBoneIndex;
        below = -1;
        for (int i = 0; i < steps; ++i) {
            below = bone;
            if (skeleton.m_parents[bone] < 0) break; // a short chain ends at the root
            bone = skeleton.m_parents[bone];
        }
        CTransform transform = pose.GetModelSpaceTransform(bone);
        const Vector toPlace = place - transform.position;
        const float distance = toPlace.Length();
        // A hit still closer to the joint would turn it without limit.
        const float fade = (std::max(distance, 1.0f) - 1) * m_Settings.m_flDistanceFadeScale + 1;
        if (!(distance > 1e-5f) || fade == 0) continue;
        Vector axis = CrossProduct(toPlace / distance, direction);
        if (!(VectorNormalize(axis) > 0)) axis = {0, 0, 1};

        const float angle =
            bend / fade * GetBoneWeight(context, bone) * std::pow(m_Settings.m_flPropagationScale, float(steps));
        const Quaternion turn = Turn(axis, angle);
        bentSoFar = QuaternionMultiply(turn, bentSoFar);
        transform.orientation = QuaternionMultiply(turn, transform.orientation);
        if (bone == hipBone) transform.position += direction * (angle * m_Settings.m_flHipBoneTranslationScale);
        pose.SetModelSpaceTransform(bone, transform);

        // What hangs on the bone lags behind, and more than that: the turn is taken back twice.
        for (int child : skeleton.m_children[bone]) {
            if (child == below) continue;
            const float weight = GetBoneWeight(context, child);
            const Quaternion back = BlendRotations({}, InverseRotation(bentSoFar), std::min(weight, 1.0f));
            CTransform hanging = pose.GetModelSpaceTransform(child);
            hanging.orientation =
                QuaternionMultiply(Turn(axis, whip / fade * weight),
                                   QuaternionMultiply(back, QuaternionMultiply(back, hanging.orientation)));
            pose.SetModelSpaceTransform(child, hanging);
        }
    }
}

CSmartPtr<CAnimPose> CHitReactPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
    if (!context.GetUpdateContext() || !pose->GetSkeleton()) return pose;
    for (const HitReactHit_t& hit : context.GetUpdateContext()->Get(m_Hits)) {
        const bool hasBone = hit.m_nHitBoneIndex >= 0 && hit.m_nHitBoneIndex < pose->GetBoneCount();
        if (hit.m_flHitTime != -1 && hasBone) ApplyHit(context, *pose, hit);
    }
    return pose;
}
