/*
 * Gathers weighted poses, records them as one operation and later works out their mean. Add merges
 * and limits the inputs. Record passes a lone pose through or hands the arrays to
 * CBlendPoseOperation, whose Execute runs BlendPoses.
 */
#include "animgraph/poses/blend.h"

REFLECTED_CLASS(CBlendPoseOperation, CPoseOperation)

void CPoseBlend::Add(CPoseHandle pose, float weight) {
    for (int i = 0; i < m_nCount; ++i)
        if (m_Poses[i] == pose) {
            m_Weights[i] += weight;
            return;
        }
    if (m_nCount < kMaxPoses) {
        m_Poses[m_nCount] = pose;
        m_Weights[m_nCount++] = weight;
        return;
    }
    // All slots are filled here, so the search over the whole array reads no unset weight. A pose
    // that is pushed out takes its weight with it.
    float* lightest = std::ranges::min_element(m_Weights);
    if (weight <= *lightest) return;
    m_Poses[lightest - m_Weights] = pose;
    *lightest = weight;
}

CPoseHandle CPoseBlend::Record(CAnimUpdateContext& context, const CAnimUpdateNodeBase& node) const {
    if (m_nCount < 2) return m_nCount == 0 ? CPoseHandle() : m_Poses[0];
    return context.AddPoseOperation<CBlendPoseOperation>(
        node, std::span(m_Poses, size_t(m_nCount)), std::span(m_Weights, size_t(m_nCount)));
}

CBlendPoseOperation::CBlendPoseOperation(CPoseRecipe& recipe, std::span<const CPoseHandle> poses,
                                         std::span<const float> weights)
    : m_Poses(recipe.Copy(poses)), m_Weights(recipe.Copy(weights)) {
    for (CPoseHandle pose : poses) recipe.Use(pose);
}

CSmartPtr<CAnimPose> CBlendPoseOperation::Execute(CPoseEvaluationContext& context) const {
    return BlendPoses(context, m_Poses, m_Weights);
}

CSmartPtr<CAnimPose> BlendPoses(CPoseEvaluationContext& context, std::span<const CPoseHandle> poses,
                                std::span<const float> weights) {
    float factors[CPoseBlend::kMaxPoses];
    std::ranges::copy(weights, factors);
    // Blending poses in one by one gives the mean if each factor is a weight over the sum so far:
    // weights 1, 1, 2 need 1/2, then 2/4.
    ComputeSequentialBlendFactors({factors, weights.size()});

    // The first pose is the start, so there must be one; factors[0] goes unused.
    CSmartPtr<CAnimPose> result = context.GetWritablePose(poses[0]);
    for (size_t i = 1; i < poses.size(); ++i) {
        CSmartPtr<const CAnimPose> pose = context.GetPose(poses[i]);
        if (!pose) pose = context.AllocateBindPose();
        result->Blend(*pose, factors[i], context.AreMorphsWanted());
    }
    return result;
}
