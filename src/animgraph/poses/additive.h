#pragma once
// Poses that are differences: what one pose has over another, and what that makes of a third.

#include "animgraph/poserecipe.h"
#include "animgraph/savedgames/instancedata.h"

enum class AdditiveMode {
    WholeTransforms,
    SeparateChannels, // moves and turns each bone by itself; scales stay
    ModelSpace,       // differences have the axes of the model; bones lose their scale
};
constexpr AdditiveMode GetAdditiveMode(bool applyChannelsSeparately, bool useModelSpace) {
    if (useModelSpace) return AdditiveMode::ModelSpace;
    return applyChannelsSeparately ? AdditiveMode::SeparateChannels : AdditiveMode::WholeTransforms;
}

void AddPose(CAnimPose& base, const CAnimPose& difference, AdditiveMode mode, bool morphs);
// Adding the result to the reference gives the pose again.
void SubtractPose(CAnimPose& pose, const CAnimPose& reference, AdditiveMode mode, bool morphs);

// Without a second pose, the first stays as it is.
class CAddPoseOperation final : public CPoseOperation {
public:
    FIELDS(CAddPoseOperation)
    END_FIELDS
    CAddPoseOperation(CPoseRecipe& recipe, CPoseHandle base, CPoseHandle difference, AdditiveMode mode);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    CPoseHandle m_hBase, m_hDifference;
    AdditiveMode m_eMode;
};

class CSubtractPoseOperation final : public CPoseOperation {
public:
    FIELDS(CSubtractPoseOperation)
    END_FIELDS
    CSubtractPoseOperation(CPoseRecipe& recipe, CPoseHandle pose, CPoseHandle reference, AdditiveMode mode);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    CPoseHandle m_hPose, m_hReference;
    AdditiveMode m_eMode;
};

// Hides a sudden change of pose: what the previous pose had over the current one is kept, and fades.
class CDifferenceBlendPoseOperation final : public CPoseOperation {
public:
    FIELDS(CDifferenceBlendPoseOperation)
    END_FIELDS
    // The kept difference belongs to the node, with a transform for each bone. It is only taken anew when there is a
    // previous pose. Once a shown pose has done so, `isNew` is false. 0 is all of it, 1 nothing: how far it has faded
    // now, and the old one when a new one comes.
    CDifferenceBlendPoseOperation(CPoseRecipe& recipe, CPoseHandle current, CPoseHandle previous,
                                  CAnimInstanceArray<CTransform> difference, CAnimInstanceRecord<bool> isNew,
                                  float decay, float decayOfOld);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    CPoseHandle m_hCurrent, m_hPrevious;
    CAnimInstanceArray<CTransform> m_Difference;
    CAnimInstanceRecord<bool> m_IsNew;
    float m_flDecay, m_flDecayOfOld;
};
