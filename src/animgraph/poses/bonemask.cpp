#include "animgraph/poses/bonemask.h"

#include "modeldata/model.h"

ENUM_ROWS(BoneMaskBlendSpace, BONE_MASK_BLEND_SPACES)

void ApplyBoneMask(CAnimPose& pose, const CAnimPose& masked, const CModel* model, const BoneMaskBlend& blend) {
    using enum BoneMaskBlendSpace;
    if (!model || !model->m_BoneMasks.IsValidIndex(blend.mask)) return;
    const int count = std::min(pose.GetLODBoneCount(), masked.GetBoneCount());
    for (const CModel::BoneMask_t::Bone_t& entry : model->m_BoneMasks[blend.mask].m_Bones) {
        const int bone = entry.m_nBone;
        if (bone < 0 || bone >= count) continue;
        const float t = blend.weight * entry.m_flWeight;
        CTransform result;
        if (blend.space == BlendSpace_Parent) {
            CTransformSlerpApprox(result, pose.GetLocalTransforms()[bone], masked.GetLocalTransforms()[bone], t);
            pose.SetLocalTransform(bone, result);
            continue;
        }
        const CTransform before = pose.GetModelSpaceTransform(bone);
        CTransformSlerpApprox(result, before, masked.GetModelSpaceTransform(bone), t);
        if (blend.space == BlendSpace_Model_RotationOnly) {
            result.position = before.position;
            result.scale = before.scale;
        } else if (blend.space == BlendSpace_Model_TranslationOnly) {
            result.orientation = before.orientation;
        }
        pose.SetModelSpaceTransform(bone, result);
    }
}

CBoneMaskPoseOperation::CBoneMaskPoseOperation(CPoseRecipe& recipe, CPoseHandle base, CPoseHandle masked,
                                               const BoneMaskBlend& blend)
    : m_hBase(base), m_hMasked(masked), m_Blend(blend) {
    recipe.Use(base);
    recipe.Use(masked);
}

CSmartPtr<CAnimPose> CBoneMaskPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hBase);
    if (CSmartPtr<const CAnimPose> masked = context.GetPose(m_hMasked))
        ApplyBoneMask(*pose, *masked, context.GetModel(), m_Blend);
    return pose;
}
