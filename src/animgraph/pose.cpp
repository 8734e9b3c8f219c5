/*
 * Holds a skeleton's pose and computes its model-space transforms on demand. Writing a local
 * transform marks the bone and those below it as stale; reading a model-space transform climbs to
 * the nearest fresh ancestor and stores the results on the way back. Poses from a pool return to
 * its free list when their last reference goes, while others are deleted.
 */
#include "animgraph/pose.h"

#include <algorithm>
#include <limits>

CAnimPose& CAnimPose::operator=(const CAnimPose& other) {
    // The reference count and the pool aren't copied: they belong to this object and not to what
    // it holds.
    m_Local = other.m_Local;
    m_Model = other.m_Model;
    m_IsStale = other.m_IsStale;
    m_Morphs = other.m_Morphs;
    m_nLOD = other.m_nLOD;
    return *this;
}

void CAnimPose::SetSkeleton(CSmartPtr<CAnimSkeleton> skeleton) {
    if (m_pSkeleton == skeleton) return;
    m_pSkeleton = std::move(skeleton);
    const size_t bones = m_pSkeleton ? m_pSkeleton->m_parents.size() : 0;
    const size_t morphs = m_pSkeleton ? m_pSkeleton->m_morphNames.size() : 0;
    if (bones != m_Local.size()) {
        m_Local.resize(bones);
        m_Model.resize(bones);
        // Resizing keeps the local transforms of the leading bones, but all model-space results
        // have to be computed again.
        m_IsStale.assign(bones, true);
    }
    if (morphs != m_Morphs.size()) m_Morphs.assign(morphs, std::numeric_limits<float>::quiet_NaN());
}

void CAnimPose::SetToBindPose() {
    for (size_t i = 0; i < m_Local.size(); ++i) {
        m_Local[i] =
            i < m_pSkeleton->m_localSpaceTransforms.size() ? m_pSkeleton->m_localSpaceTransforms[i] : CTransform();
    }
    m_IsStale.assign(m_Local.size(), true);
    // Stored model-space transforms save the computation, but only if there is one for each bone;
    // otherwise the flags set above stay.
    if (m_pSkeleton && m_pSkeleton->m_modelSpaceTransforms.size() == m_Model.size()) {
        std::ranges::copy(m_pSkeleton->m_modelSpaceTransforms, m_Model.begin());
        m_IsStale.assign(m_Local.size(), false);
    }
    std::ranges::fill(m_Morphs, 0.0f);
}

void CAnimPose::SetToIdentity() {
    std::ranges::fill(m_Local, CTransform());
    std::ranges::fill(m_Model, CTransform());
    m_IsStale.assign(m_Local.size(), false);
    std::ranges::fill(m_Morphs, 0.0f);
}

int CAnimPose::GetLODBoneCount() const {
    // Level -1 is no valid index and so yields all bones.
    if (!m_pSkeleton || !m_pSkeleton->m_lodBoneCounts.IsValidIndex(m_nLOD)) return GetBoneCount();
    return std::clamp<int>(m_pSkeleton->m_lodBoneCounts[m_nLOD], 0, GetBoneCount());
}

std::span<CTransform> CAnimPose::WriteLocalTransforms() {
    // The flags are set now and not on writing. Whoever keeps the span and writes after a
    // model-space read has to call this again.
    m_IsStale.assign(m_Local.size(), true);
    return m_Local;
}

void CAnimPose::MarkBelow(int bone) {
    m_IsStale[bone] = true;
    // A stale child is skipped because the bones below it are stale already.
    for (int child : m_pSkeleton->m_children[bone])
        if (!m_IsStale[child]) MarkBelow(child);
}

void CAnimPose::SetLocalTransform(int bone, const CTransform& transform) {
    m_Local[bone] = transform;
    if (!m_IsStale[bone]) MarkBelow(bone);
}

const CTransform& CAnimPose::GetModelSpaceTransform(int bone) const {
    if (m_IsStale[bone]) {
        const int parent = m_pSkeleton->m_parents[bone];
        // The parent is made fresh before this bone, so a fresh bone never has a stale one above
        // it.
        m_Model[bone] = parent < 0 ? m_Local[bone] : ConcatCTransforms(GetModelSpaceTransform(parent), m_Local[bone]);
        m_IsStale[bone] = false;
    }
    return m_Model[bone];
}

void CAnimPose::SetModelSpaceTransform(int bone, const CTransform& transform) {
    const int parent = m_pSkeleton->m_parents[bone];
    m_Local[bone] =
        parent < 0 ? transform : ConcatCTransforms(InvertCTransform(GetModelSpaceTransform(parent)), transform);
    // Marks the bones below while the old flag still tells whether that is needed; the bone itself
    // becomes fresh afterwards. Its parent is fresh already, through the call above.
    if (!m_IsStale[bone]) MarkBelow(bone);
    m_Model[bone] = transform;
    m_IsStale[bone] = false;
}

std::span<const CTransform> CAnimPose::GetModelSpaceTransforms() const {
    for (int i = 0; i < GetBoneCount(); ++i) GetModelSpaceTransform(i);
    return m_Model;
}

void CAnimPose::Blend(const CAnimPose& other, float t, bool morphs) {
    // Bones past this count keep their local transforms.
    const int count = std::min(GetLODBoneCount(), other.GetBoneCount());
    CTransformSlerpApproxArrayInPlace(WriteLocalTransforms().data(), other.m_Local.data(), count, t);
    if (!morphs) return;
    for (size_t i = 0; i < std::min(m_Morphs.size(), other.m_Morphs.size()); ++i)
        m_Morphs[i] = m_Morphs[i] * (1 - t) + other.m_Morphs[i] * t;
}

// --- The pool -------------------------------------------------------------------------------------------

void CAnimPose::GiveBack() const {
    if (!m_pPool) {
        delete this;
        return;
    }
    // The pool may go with its last pose, and takes this one along.
    const CSmartPtr<CAnimPosePool> pool = std::move(m_pPool);
    // Declared after pool, so the mutex is unlocked before the reference goes that may destroy it.
    std::lock_guard lock(pool->m_Mutex);
    pool->m_Free.push_back(this);
}

CSmartPtr<CAnimPose> CAnimPosePool::Take() {
    CAnimPose* pose;
    {
        std::lock_guard lock(m_Mutex);
        if (m_Free.empty()) {
            // Blocks are added but not removed while the pool lives, and growing the list doesn't
            // move the poses, so pointers in m_Free stay valid.
            m_Blocks.push_back(std::make_unique<CAnimPose[]>(kBlockSize));
            for (int i = 0; i < kBlockSize; ++i) {
                m_Blocks.back()[i].SetSkeleton(m_pSkeleton);
                m_Blocks.back()[i].SetToIdentity();
                m_Free.push_back(&m_Blocks.back()[i]);
            }
        }
        pose = const_cast<CAnimPose*>(m_Free.back());
        m_Free.pop_back();
    }
    // Needed before the first reference is dropped: GiveBack() deletes a pose without a pool, and
    // this one is part of an array. Free poses hold no reference, so they don't keep the pool
    // alive.
    pose->m_pPool = CSmartPtr<CAnimPosePool>(this);
    return pose;
}

void ComputeSequentialBlendFactors(std::span<float> weights) {
    float rest = 1;
    // Goes backwards, as each factor depends on the weights after it: 0.2, 0.3, 0.5 become 1, 0.6,
    // 0.5. Blending with these leaves the first with 1 * 0.4 * 0.5 = 0.2.
    for (size_t i = weights.size(); i-- > 0;) {
        weights[i] /= rest;
        // A weight of 1 or more would bring rest to zero or below and spoil the divisions that
        // follow.
        if (weights[i] < 1) rest *= 1 - weights[i];
    }
}

bool IsFinite(const CTransform& transform) {
    const auto* numbers = reinterpret_cast<const float*>(&transform); // the scale isn't used
    // Index 3 is the scale; the reading relies on the transform being eight floats in a row.
    return std::ranges::all_of(std::initializer_list<int>{0, 1, 2, 4, 5, 6, 7},
                               [&](int i) { return std::isfinite(numbers[i]); });
}
