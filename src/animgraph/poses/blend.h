#pragma once
// The weighted mean of poses.
//
//     CPoseBlend blend;
//     for (…) blend.Add(child->GetPoseHandle(context), weight);
//     SetPoseHandle(context, blend.Record(context, *this));

#include "animgraph/updatecontext.h"

// For the UpdatePose of nodes.
class CPoseBlend {
public:
    static constexpr int kMaxPoses = 32; // more push out the lightest

    void Add(CPoseHandle pose, float weight); // the same pose again adds to its weight
    // A single pose is passed on as it is; none at all gives an invalid handle.
    CPoseHandle Record(CAnimUpdateContext& context, const CAnimUpdateNodeBase& node) const;

private:
    CPoseHandle m_Poses[kMaxPoses];
    float m_Weights[kMaxPoses];
    int m_nCount = 0;
};

class CBlendPoseOperation final : public CPoseOperation {
public:
    FIELDS(CBlendPoseOperation)
    END_FIELDS
    CBlendPoseOperation(CPoseRecipe& recipe, std::span<const CPoseHandle> poses, std::span<const float> weights);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    std::span<const CPoseHandle> m_Poses;
    std::span<const float> m_Weights;
};

// For operations: the blend of up to kMaxPoses poses. One that doesn't exist counts as the bind pose.
CSmartPtr<CAnimPose> BlendPoses(CPoseEvaluationContext& context, std::span<const CPoseHandle> poses,
                                std::span<const float> weights);
