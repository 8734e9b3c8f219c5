/*
 * Finds where an attachment is in model space by blending the places that up to three bones give
 * it. The constructors fill the influence arrays, and both overloads of GetModelSpaceTransform
 * give BlendInfluences their own way to look up a bone.
 */
#include "animgraph/attachment.h"

CLASS(CAnimAttachment, void)

CAnimAttachment::CAnimAttachment(const CModel::Attachment_t& attachment) {
    m_numInfluences = std::min<uint8_t>(attachment.m_Attachment.m_nInfluences, 3);
    for (int i = 0; i < m_numInfluences; ++i) {
        m_influenceRotations[i] = attachment.m_Attachment.m_vInfluenceRotations[i];
        m_influenceOffsets[i] = attachment.m_Attachment.m_vInfluenceOffsets[i];
        m_influenceWeights[i] = attachment.m_Attachment.m_influenceWeights[i];
        // Anything below -1 becomes kModel, so that a -2 in the model's data isn't taken for
        // kFirstBone.
        m_influenceIndices[i] = std::max(attachment.m_InfluenceBones[i], kModel);
    }
}

CAnimAttachment::CAnimAttachment(int bone, const Vector& offset) {
    m_influenceOffsets[0] = offset;
    m_influenceIndices[0] = bone;
    m_influenceWeights[0] = 1;
    m_numInfluences = 1;
}

template <class GetBone> static CTransform BlendInfluences(const CAnimAttachment& attachment, const GetBone& getBone) {
    const int count = std::min<int>(attachment.m_numInfluences, 3);
    if (count == 0) return getBone(0);
    float factors[3];
    std::copy_n(attachment.m_influenceWeights, count, factors);
    // Each blend shrinks the shares of those before it, so the weights can't be used as they are:
    // 0.5 and 0.5 in a row would leave the first only 0.25.
    ComputeSequentialBlendFactors({factors, size_t(count)});

    CTransform result;
    for (int i = 0; i < count; ++i) {
        if (factors[i] == 0) continue;
        const int bone = attachment.m_influenceIndices[i];
        const CTransform base =
            bone == CAnimAttachment::kModel ? CTransform() : getBone(bone == CAnimAttachment::kFirstBone ? 0 : bone);
        const CTransform offset{attachment.m_influenceOffsets[i], 1, attachment.m_influenceRotations[i]};
        CTransformSlerpApprox(result, result, ConcatCTransforms(base, offset), factors[i]);
    }
    return result;
}

CTransform CAnimAttachment::GetModelSpaceTransform(const CAnimPose& pose) const {
    return BlendInfluences(*this, [&](int bone) {
        // A bone outside this pose counts as the model's origin.
        return bone >= 0 && bone < pose.GetBoneCount() ? pose.GetModelSpaceTransform(bone) : CTransform();
    });
}

CTransform CAnimAttachment::GetModelSpaceTransform(const IPoseAccessor& pose) const {
    return BlendInfluences(*this, [&](int bone) { return pose.GetModelSpaceTransform(bone); });
}
