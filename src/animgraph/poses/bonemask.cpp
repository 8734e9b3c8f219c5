/*
 * Blends one pose into another bone by bone, each by the blend's weight times the bone's weight in
 * a mask of the model, and then does the same with the morphs. The operation keeps two pose
 * handles and the blend; Execute fetches the poses and leaves the rest to ApplyBoneMask, which
 * changes the base pose in place.
 */
#include "animgraph/poses/bonemask.h"

#include "modeldata/model.h"
#include "reflection/typeinfo.h"

ENUM_ROWS(BoneMaskBlendSpace, BONE_MASK_BLEND_SPACES)
REFLECTED_CLASS(CBoneMaskPoseOperation, CPoseOperation)

void ApplyBoneMask(CPoseEvaluationContext& context, CAnimPose& pose, const CAnimPose& masked,
                   const BoneMaskBlend& blend) {
    using enum BoneMaskBlendSpace;
    const CModel* model = context.GetModel();
    const CModelAnimationData::WeightList_t* mask = model ? model->GetBoneMask(blend.mask) : nullptr;
    // Without a model or mask the pose stays as it is, morphs included. Past this line the model
    // can't be null.
    if (!mask) return;
    const int count = std::min(pose.GetLODBoneCount(), masked.GetBoneCount());
    for (int bone = 0; bone < count; ++bone) {
        const float t = blend.weight * mask->GetBoneWeight(bone);
        if (t == 0) continue;
        CTransform result;
        if (blend.space == BlendSpace_Parent) {
            CTransformSlerpApprox(result, pose.GetLocalTransforms()[bone], masked.GetLocalTransforms()[bone], t);
            pose.SetLocalTransform(bone, result);
            continue;
        }
        // Read inside the loop, so it comes after the writes to bones of lower index.
        const CTransform before = pose.GetModelSpaceTransform(bone);
        CTransformSlerpApprox(result, before, masked.GetModelSpaceTransform(bone), t);
        if (blend.space == BlendSpace_Model_RotationOnly) {
            result.position = before.position;
            result.scale = before.scale;
        } else if (blend.space == BlendSpace_Model_TranslationOnly) {
            // The scale stays blended here, while rotation only puts back both position and scale.
            result.orientation = before.orientation;
        }
        pose.SetModelSpaceTransform(bone, result);
    }
    if (!context.AreMorphsWanted()) return;
    const std::vector<float> shares = model->GetAnimationData()->GetControllerWeights(*mask);
    const std::span<float> morphs = pose.WriteMorphWeights();
    const std::span<const float> others = masked.GetMorphWeights();
    // The three lists may differ in length, so the shortest decides. With weight 0.5 and share
    // 0.5, a morph goes from 0.2 a quarter of the way to 0.6: 0.3. A full share copies the value,
    // which rounding could miss.
    for (size_t i = 0; i < std::min({shares.size(), morphs.size(), others.size()}); ++i)
        if (const float t = blend.weight * shares[i]; t != 0)
            morphs[i] = t == 1 ? others[i] : morphs[i] + (others[i] - morphs[i]) * t;
}

CBoneMaskPoseOperation::CBoneMaskPoseOperation(CPoseRecipe& recipe, CPoseHandle base, CPoseHandle masked,
                                               const BoneMaskBlend& blend)
    : m_hBase(base), m_hMasked(masked), m_Blend(blend) {
    recipe.Use(base);
    recipe.Use(masked);
}

CSmartPtr<CAnimPose> CBoneMaskPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hBase);
    // If the masked pose doesn't exist, the base goes out unchanged.
    if (CSmartPtr<const CAnimPose> masked = context.GetPose(m_hMasked)) ApplyBoneMask(context, *pose, *masked, m_Blend);
    return pose;
}
