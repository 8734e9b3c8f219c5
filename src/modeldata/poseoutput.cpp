/*
 * Reads bones and animated parameters out of a pose, a block of bytes whose layout the model
 * knows. Bone transforms lie at its start; a parameter lies at the model's offset for parameters
 * plus its own. Material attributes are read through GetPoseOutputFloat, one parameter for each
 * component, and so share its checks.
 */
#include "modeldata/poseoutput.h"

#include <cstring>

int CalcBoneTransformsFromPose(const ModelPoseOutput_t& pose, const CTransform& root, std::span<CTransform> bones,
                               BoneMask mask) {
    if (!pose.m_pModel) return 0;
    // A negative m_nBones becomes 0 before the cast, which would otherwise make it huge. Room for
    // 80 bones, data for 60 and an m_nBones of 50 give 50.
    const size_t available = std::min(pose.m_Data.size() / sizeof(CTransform), size_t(std::max(pose.m_nBones, 0)));
    const int count = int(std::min(bones.size(), available));
    for (int i = 0; i < count; ++i) {
        if (!IsBoneInMask(mask, i)) continue;
        CTransform local;
        // The bytes needn't be aligned for a CTransform, hence the copy.
        std::memcpy(&local, &pose.m_Data[i * sizeof(CTransform)], sizeof local);
        const int parent = pose.m_pModel->GetBoneParent(i);
        // The parent is read from the output, so it must be placed already: parents need lower
        // indices than their children.
        bones[i] = ConcatCTransforms(parent < 0 ? root : bones[parent], local);
    }
    return count;
}

float GetPoseOutputFloat(const ModelPoseOutput_t& pose, int parameter) {
    const CModel* model = pose.m_pModel;
    if (!model || !model->m_AnimParameters.IsValidIndex(parameter)) return 0;
    const CModel::AnimParameter_t& wanted = model->m_AnimParameters[parameter];
    const size_t offset = model->GetPoseDataOffset(CModel::ANIM_PARAMETERS) + wanted.m_nOffset;
    float value = 0;
    if (wanted.m_nType == CModel::kFloatParameter && offset + sizeof value <= pose.m_Data.size())
        std::memcpy(&value, &pose.m_Data[offset], sizeof value);
    return value;
}

Vector4D GetAnimatedMaterialAttribute(const ModelPoseOutput_t& pose, int attribute) {
    Vector4D value(0, 0, 0, 0);
    if (!pose.m_pModel || !pose.m_pModel->m_AnimatedMaterialAttributes.IsValidIndex(attribute)) return value;
    const CUtlVector<int>& parameters = pose.m_pModel->m_AnimatedMaterialAttributes[attribute].m_Parameters;
    if (parameters.Count() == 1) {
        const float all = GetPoseOutputFloat(pose, parameters[0]);
        return {all, all, all, all};
    }
    // Three parameters give (x, y, z, 0); those past the fourth are left out.
    for (int i = 0; i < std::min(parameters.Count(), 4); ++i) value[i] = GetPoseOutputFloat(pose, parameters[i]);
    return value;
}
