/*
 * Changes poses by how bones lie in the model instead of on their parents. Both operations read
 * the local transforms into arrays, change those and write them back with SetBoneTransforms, which
 * reaches the bones of the pose's level of detail. Transform moves the roots and lets the rest
 * follow, while Worldspace mixes orientations in model space and converts them to local ones
 * again.
 */
#include "animgraph/bonesetup/modeltransforms.h"
#include "animgraph/bonesetup/operations.h"

#include <algorithm>

namespace PoseOperations {

// Whether the animation of a pose moves the bone at all.
static bool IsAnimated(const CBoneSetupPose& pose, int bone) {
    const CModelAnimationData* data = pose.GetAnimationData();
    // Presence belongs to a whole channel, and the position channel alone decides here.
    return data && data->m_Bones.IsValidIndex(bone) && pose.IsPresent(data->m_Bones[bone].m_Position.m_nChannel);
}

static std::vector<CTransform> GetTransforms(const CBoneSetupPose& pose) {
    std::vector<CTransform> transforms(pose.GetModel()->GetNumBones());
    pose.GetBoneTransforms(transforms);
    return transforms;
}

void Transform(CBoneSetupPose& pose, const CBoneSetupPose& other, const Vector& position, const Quaternion& rotation) {
    if (!pose.GetAnimationData()) return;
    Copy(pose, other);
    std::vector<CTransform> transforms = GetTransforms(pose);
    for (int bone = 0; bone < int(transforms.size()); ++bone)
        if (pose.GetModel()->GetBoneParent(bone) < 0 && IsAnimated(other, bone))
            transforms[bone] = ConcatCTransforms({position, 1, rotation}, transforms[bone]);
    pose.SetBoneTransforms(transforms);
}

void Worldspace(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other, float weight) {
    // Written as a negation so that a NaN weight is turned away too.
    if (!(weight > 0) || !weights || weights->m_BoneWeights.empty() || !pose.GetAnimationData()) return;
    const CModel& model = *pose.GetModel();
    const std::vector<CTransform> before = GetTransforms(pose), wanted = GetTransforms(other);
    std::vector<CTransform> now = before;
    ModelTransforms modelBefore(model, before), modelWanted(model, wanted), modelNow(model, now);
    const auto weightOf = [&](int bone) {
        return bone < 0 ? 0 : std::min(weight, 1.0f) * weights->m_BoneWeights[bone];
    };

    // Parents have to come before their children in m_Bones: modelNow keeps what it has computed,
    // so a parent that changed later would be missed.
    for (int bone : pose.GetAnimationData()->m_LODs[pose.GetLOD()].m_Bones) {
        const int parent = model.GetBoneParent(bone);
        const float share = weightOf(bone), parentShare = weightOf(parent);
        // A bone with no share under a weighted parent still goes on, because it has to be turned
        // back. If the hip turns by 60 degrees, an unweighted knee gets -60.
        if (share == 0 && parentShare == 0) continue;
        if (share == 1 && parentShare == 1) { // the parent is already turned as in the other pose
            now[bone] = wanted[bone];
            continue;
        }
        if (!IsAnimated(other, bone)) continue;
        CTransform turned = modelBefore[bone];
        CTransformSlerpApprox(turned, turned, modelWanted[bone], share);
        const Quaternion orientation = turned.orientation;
        turned = modelBefore[bone];
        turned.orientation = orientation;
        // The position set here may no longer fit the turned parents, but only orientations are
        // taken from modelNow, and those don't depend on it.
        modelNow.Set(bone, turned);
        now[bone].orientation = modelNow.GetLocal(bone).orientation;
    }
    pose.SetBoneTransforms(now);
}

} // namespace PoseOperations
