/*
 * Brings bones such as a foot back to a remembered place after other operations have moved the
 * skeleton. IKLockInPlace stores a target in model space in the pose's m_IKLocks, beside one
 * snapshot of the whole local pose. IKRestoreAll works through the locks in order on a copy of the
 * local transforms, writes the copy to the pose and empties the list, so whatever moves the bones
 * goes between the two calls.
 */
#include "animgraph/bonesetup/modeltransforms.h"
#include "animgraph/bonesetup/operations.h"
#include "animgraph/ik/iksolvers.h"

namespace PoseOperations {

void IKLockInPlace(CBoneSetupPose& pose, int bone, float weight, float rotationWeight, bool positiveAxis) {
    const CModel* model = pose.GetModel();
    // IKRestoreAll indexes with the parent and grandparent unchecked, so a bone without them must
    // not get a lock.
    if (!model || model->GetBoneParent(model->GetBoneParent(bone)) < 0) return; // no limb ends here
    // The first lock takes the snapshot, and locks added before the next restore read the same
    // one.
    if (pose.m_IKLocks.empty()) {
        pose.m_LockedTransforms.resize(model->GetNumBones());
        pose.GetBoneTransforms(pose.m_LockedTransforms);
    }
    ModelTransforms transforms(*model, pose.m_LockedTransforms);
    pose.m_IKLocks.push_back({bone, weight, rotationWeight, transforms[bone], positiveAxis});
}

void IKRestoreAll(CBoneSetupPose& pose) {
    if (pose.m_IKLocks.empty()) return;
    const CModel& model = *pose.GetModel();
    std::vector<CTransform> local(model.GetNumBones());
    pose.GetBoneTransforms(local);
    ModelTransforms transforms(model, local);

    for (const PoseIKLock_t& lock : pose.m_IKLocks) {
        const int bone = lock.m_nBone, middle = model.GetBoneParent(bone), root = model.GetBoneParent(middle);
        const CTransform& captured = lock.m_CapturedTransform;
        const auto bendTo = [&](const Vector& target) {
            CTransform limb[] = {transforms[root], transforms[middle], transforms[bone]};
            IK::BendLimb(limb[0], limb[1], limb[2], target, lock.m_bPositiveAxis);
            transforms.Set(root, limb[0]);
            transforms.Set(middle, limb[1]);
            transforms.Set(bone, limb[2]);
        };
        const Quaternion orientation = local[bone].orientation;
        const bool isWhole = lock.m_flWeight == 1 && lock.m_flRotationWeight == 1;
        if (isWhole) {
            bendTo(captured.position);
            transforms.Set(bone, captured);
        } else {
            if (lock.m_flWeight > 0) bendTo(VectorLerp(transforms[bone].position, captured.position, lock.m_flWeight));
            if (lock.m_flRotationWeight > 0) transforms.Set(bone, {transforms[bone].position, 1, captured.orientation});
        }
        // This also feeds transforms, which still reads local for bones not computed yet, such as
        // a toe that a later lock uses.
        for (int joint : {root, middle, bone}) local[joint] = transforms.GetLocal(joint);
        if (isWhole) {
            // With the bone back on its captured transform, the old local transforms put the bones
            // below it back in place too.
            for (int below : model.GetBoneDescendants(bone))
                if (below != bone) local[below] = pose.m_LockedTransforms[below];
        } else if (lock.m_flRotationWeight > 0) {
            // The captured orientation went in fully above, so it is weighted here: a local turn
            // from 0 to 60 degrees at weight 0.5 ends near 30.
            CTransform from, to;
            from.orientation = orientation, to.orientation = local[bone].orientation;
            CTransformSlerpApprox(from, from, to, lock.m_flRotationWeight);
            local[bone].orientation = from.orientation;
        }
    }
    pose.m_IKLocks.clear();
    pose.SetBoneTransforms(local);
}

} // namespace PoseOperations
