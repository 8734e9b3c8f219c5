/*
 * Reads and writes single bones of a pose relative to the parent, the model or the world. The
 * world-space functions go through the model-space ones, whose check of the bone index serves them
 * too.
 */
#include "animgraph/poseaccessor.h"

namespace IK {

void CAnimPoseWrapper::SetLocalTransform(int bone, const CTransform& transform) {
    if (HasBone(bone)) m_pPose->SetLocalTransform(bone, transform);
}

CTransform CAnimPoseWrapper::GetLocalTransform(int bone) const {
    return HasBone(bone) ? m_pPose->GetLocalTransforms()[bone] : CTransform();
}

void CAnimPoseWrapper::SetModelSpaceTransform(int bone, const CTransform& transform) {
    if (HasBone(bone)) m_pPose->SetModelSpaceTransform(bone, transform);
}

CTransform CAnimPoseWrapper::GetModelSpaceTransform(int bone) const {
    return HasBone(bone) ? m_pPose->GetModelSpaceTransform(bone) : CTransform();
}

void CAnimPoseWrapper::SetWorldSpaceTransform(int bone, const CTransform& transform) {
    // From world = root * model follows model = inverse(root) * world.
    CTransform inModel = ConcatCTransforms(InvertCTransform(m_RootTransform), transform);
    // The product of two rotations can drift from length 1, and the pose would keep that error.
    QuaternionNormalize(inModel.orientation);
    SetModelSpaceTransform(bone, inModel);
}

CTransform CAnimPoseWrapper::GetWorldSpaceTransform(int bone) const {
    return ConcatCTransforms(m_RootTransform, GetModelSpaceTransform(bone));
}

} // namespace IK
