/*
 * Answers questions about a hierarchy of bones and turns its bind pose, stored relative to
 * parents, into transforms and matrices in the model. Walks up or down the hierarchy go through
 * GetBoneParent, which accepts only a parent with a lower index. That is why one forward pass is
 * enough to reach all descendants, and why a walk upwards ends. Both matrix overloads rest on
 * ComputeBindPoseTransforms.
 */
#include "modeldata/modelskeleton.h"

#include <algorithm>

bool IsBoneInMask(BoneMask mask, int bone) {
    if (mask.empty()) return true;
    const size_t word = size_t(bone) / 32;
    // Bone 37 is bit 5 of word 1. The bounds test comes first, so a bone past the end of a short
    // mask isn't in it; a negative one turns into a huge word index and is refused the same way.
    return word < mask.size() && mask[word] >> (bone % 32) & 1;
}

int CModelSkeleton::GetNumBonesForLOD(int level) const {
    return level >= 1 && level <= 7 ? std::min<int>(m_LODBoneCounts[level], GetNumBones()) : GetNumBones();
}

int CModelSkeleton::FindBoneIndexByToken(CUtlStringToken name) const {
    for (int i = 0; i < GetNumBones(); ++i)
        if (m_Bones[i].m_Name == name) return i;
    return -1;
}

const char* CModelSkeleton::GetBoneName(int bone) const {
    return m_Bones.IsValidIndex(bone) ? m_Bones[bone].m_sName.Get() : "root";
}

int CModelSkeleton::GetBoneParent(int bone) const {
    const int parent = m_Bones.IsValidIndex(bone) ? m_Bones[bone].m_nParent : -1;
    // A parent of 5 or 7 for bone 5 makes that bone a root. Without this, bad data could send the
    // loop in GetBindModelTransform round forever.
    return parent >= 0 && parent < bone ? parent : -1;
}

void CModelSkeleton::MarkBoneAndDescendants(int bone, std::vector<bool>& bones) const {
    const int count = std::min(int(bones.size()), GetNumBones());
    if (bone < 0 || bone >= count) return;
    bones[bone] = true;
    // Parents have lower indices, so a parent's mark is final when its children are reached. Marks
    // that the caller already had on bones before this one don't spread, but those on later bones
    // do.
    for (int i = bone + 1; i < count; ++i)
        if (const int parent = GetBoneParent(i); parent >= bone && bones[parent]) bones[i] = true;
}

std::vector<int> CModelSkeleton::GetBoneDescendants(int bone) const {
    std::vector<bool> isBelow(m_Bones.size());
    MarkBoneAndDescendants(bone, isBelow);
    std::vector<int> descendants;
    // Starts after the bone, which is marked too but isn't its own descendant.
    for (int i = bone + 1; i < GetNumBones(); ++i)
        if (isBelow[i]) descendants.push_back(i);
    return descendants;
}

// --- The bind pose --------------------------------------------------------------------------------------

CTransform CModelSkeleton::GetBindLocalTransform(int bone) const {
    return m_Bones.IsValidIndex(bone) ? m_Bones[bone].m_BindPose : CTransform();
}

CTransform CModelSkeleton::GetBindModelTransform(const CTransform& root, int bone) const {
    // Goes from the bone up, putting each parent in front: for the chain 0, 2, 5 it makes B5, B2 *
    // B5, then B0 * B2 * B5, and `root` goes in front last.
    CTransform transform = GetBindLocalTransform(bone);
    while ((bone = GetBoneParent(bone)) >= 0) transform = ConcatCTransforms(m_Bones[bone].m_BindPose, transform);
    return ConcatCTransforms(root, transform);
}

void CModelSkeleton::ComputeBindPoseTransforms(const CTransform& root, std::span<CTransform> out) const {
    const int count = std::min(int(out.size()), GetNumBones());
    for (int i = 0; i < count; ++i) {
        const int parent = GetBoneParent(i);
        // The parent's entry was written earlier in this loop, so `out` must not be reordered or
        // filled from the end.
        out[i] = ConcatCTransforms(parent < 0 ? root : out[parent], m_Bones[i].m_BindPose);
    }
}

void CModelSkeleton::ComputeBindPoseMatrices(const CTransform& root, int first, std::span<matrix3x4_t> out) const {
    if (first < 0 || first >= GetNumBones()) return;
    // Bones before `first` are computed as well, since later ones build on them. With 12 bones,
    // `first` 10 and room for 4, this makes 12 transforms and writes 2 matrices; the rest of `out`
    // is left alone. The check above keeps the subtraction from wrapping.
    std::vector<CTransform> bones(first + std::min(out.size(), m_Bones.size() - first));
    ComputeBindPoseTransforms(root, bones);
    for (size_t i = first; i < bones.size(); ++i)
        out[i - first] = QuaternionMatrixUniformScale(bones[i].orientation, bones[i].position, bones[i].scale);
}

void CModelSkeleton::ComputeBindPoseMatrices(const matrix3x4_t& root, int first, std::span<matrix3x4_t> out) const {
    CTransform transform;
    CTransformFromAxes(transform, root.Column(0), root.Column(1), root.Column(2), root.Position());
    ComputeBindPoseMatrices(transform, first, out);
}
