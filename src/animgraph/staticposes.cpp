/*
 * Builds the cache of static poses: SetModel picks the model and its sizes, then AddPose samples a
 * sequence at a cycle once and hands out its place in the list as the handle.
 */
#include "animgraph/staticposes.h"

#include "animgraph/bonesetup/bonesetup.h"

CLASS(CCachedPose, void, .storesClassName = true)
CLASS(CStaticPoseCache, void)
CLASS(CStaticPoseCacheBuilder, CStaticPoseCache)

void CStaticPoseCacheBuilder::SetModel(const CModel* model) {
    m_pModel = model;
    m_nBoneCount = model ? model->GetNumBones() : 0;
    m_nMorphCount = model ? model->m_Morphs.Count() : 0;
}

CPoseHandle CStaticPoseCacheBuilder::AddPose(int sequence, float cycle) {
    if (!m_pModel || !m_pModel->IsValidSequence(sequence)) return {};
    for (int i = 0; i < m_poses.Count(); ++i)
        if (m_poses[i].m_hSequence == sequence && m_poses[i].m_flCycle == cycle)
            return {uint16_t(i), PoseType_t::POSETYPE_STATIC};
    // The index has 16 bits. Stopping at 65535 poses makes 65534 the last one, so 0xffff is never
    // handed out.
    if (m_poses.Count() >= 0xffff) return {};

    CCachedPose pose;
    pose.m_transforms.resize(m_nBoneCount);
    pose.m_morphWeights.resize(m_nMorphCount);
    pose.m_hSequence = sequence;
    pose.m_flCycle = cycle;
    SampleSequence(*m_pModel, sequence, cycle, pose.m_transforms, pose.m_morphWeights);
    m_poses.push_back(std::move(pose));
    return {uint16_t(m_poses.Count() - 1), PoseType_t::POSETYPE_STATIC};
}
