/*
 * Declares the settings of a masked blend, a function that applies it to a pose at once, and an
 * operation that does so when a recipe is executed.
 */
#pragma once
// Puts some bones of one pose into another.

#include "animgraph/poserecipe.h"
#include "schemalib/decl.h"

// One table for the enum below and for its rows in the source file, so a new space is added here
// and handled in ApplyBoneMask.
#define BONE_MASK_BLEND_SPACES(ROW)                                                                                    \
    ROW(BlendSpace_Parent, 0, "Parent Space")                                                                          \
    ROW(BlendSpace_Model, 1, "Model Space")                                                                            \
    ROW(BlendSpace_Model_RotationOnly, 2, "Model Space, Rotation Only")                                                \
    ROW(BlendSpace_Model_TranslationOnly, 3, "Model Space, Translation Only")
ENUM(BoneMaskBlendSpace, int32_t, BONE_MASK_BLEND_SPACES)

struct BoneMaskBlend {
    int mask = -1; // of the model; one that doesn't exist masks nothing
    // Multiplies the mask's weight of each bone; 0 changes nothing.
    float weight = 1;
    BoneMaskBlendSpace space = BoneMaskBlendSpace::BlendSpace_Parent;
};
// Writes the result into pose; masked is only read.
void ApplyBoneMask(CPoseEvaluationContext& context, CAnimPose& pose, const CAnimPose& masked,
                   const BoneMaskBlend& blend);

class CBoneMaskPoseOperation final : public CPoseOperation {
public:
    FIELDS(CBoneMaskPoseOperation)
    END_FIELDS
    CBoneMaskPoseOperation(CPoseRecipe& recipe, CPoseHandle base, CPoseHandle masked, const BoneMaskBlend& blend);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    CPoseHandle m_hBase, m_hMasked;
    BoneMaskBlend m_Blend;
};
