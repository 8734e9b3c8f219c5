#pragma once
// Poses of a skeleton: a transform for each bone and a weight for each morph.

#include "modeldata/animskeleton.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

class CAnimPosePool;

// Transforms relative to the model are computed when they are asked for. One thread at a time uses a pose. The last
// reference may be dropped on any thread, and may outlive the graph instance that made the pose. What is virtual or
// inline can also be called by programs that don't link this library.
class CAnimPose {
public:
    CAnimPose() = default;
    virtual ~CAnimPose() = default;
    CAnimPose(const CAnimPose&) = delete;
    // All but the skeleton, which has to have as many bones.
    CAnimPose& operator=(const CAnimPose& other);

    void AddRef() const { m_nRefs.fetch_add(1, std::memory_order_relaxed); }
    void Release() const {
        if (m_nRefs.fetch_sub(1, std::memory_order_acq_rel) == 1) GiveBack();
    }
    int GetRefCount() const { return m_nRefs.load(std::memory_order_relaxed); }

    // Keeps what has the same size.
    void SetSkeleton(CSmartPtr<CAnimSkeleton> skeleton);
    const CAnimSkeleton* GetSkeleton() const { return m_pSkeleton.Get(); }
    void SetToBindPose();
    void SetToIdentity();

    int GetBoneCount() const { return int(m_Local.size()); }
    // The first so many bones matter at the pose's level of detail.
    int GetLODBoneCount() const;
    void SetLOD(int level) { m_nLOD = level; } // -1: all bones
    int GetLOD() const { return m_nLOD; }

    std::span<const CTransform> GetLocalTransforms() const { return m_Local; } // relative to the parent bones
    std::span<CTransform> WriteLocalTransforms(); // all transforms relative to the model are computed anew
    void SetLocalTransform(int bone, const CTransform& transform);

    virtual const CTransform& GetModelSpaceTransform(int bone) const;
    void SetModelSpaceTransform(int bone, const CTransform& transform); // takes the bones below along
    virtual std::span<const CTransform> GetModelSpaceTransforms() const;

    std::span<const float> GetMorphWeights() const { return m_Morphs; } // no number: not set
    std::span<float> WriteMorphWeights() { return m_Morphs; }

    // Towards the other pose, as far as the level of detail goes.
    void Blend(const CAnimPose& other, float t, bool morphs);

private:
    friend CAnimPosePool;
    void MarkBelow(int bone);
    virtual void GiveBack() const; // to the pool, when it has one

    std::vector<CTransform> m_Local;
    mutable std::vector<CTransform> m_Model;
    mutable std::vector<bool> m_IsStale; // when a bone's is set, so are those of all bones below it
    std::vector<float> m_Morphs;
    CSmartPtr<CAnimSkeleton> m_pSkeleton;
    int m_nLOD = -1;

    mutable std::atomic<int> m_nRefs{0};
    mutable CSmartPtr<CAnimPosePool> m_pPool; // while somebody uses the pose
};

// Poses that are used again instead of being freed. They come as they were left.
class CAnimPosePool final : public CRefMT {
public:
    explicit CAnimPosePool(CSmartPtr<CAnimSkeleton> skeleton) : m_pSkeleton(std::move(skeleton)) {}
    CSmartPtr<CAnimPose> Take();
    int GetPoseCount() const { return int(m_Blocks.size()) * kBlockSize; }

private:
    friend CAnimPose;
    static constexpr int kBlockSize = 6;

    const CSmartPtr<CAnimSkeleton> m_pSkeleton;
    std::mutex m_Mutex;
    std::vector<std::unique_ptr<CAnimPose[]>> m_Blocks;
    std::vector<const CAnimPose*> m_Free; // the last one is taken first
};

// For blending one thing after the other into a result, so that each ends up with its weight: turns the weights into
// how far the result goes towards each.
void ComputeSequentialBlendFactors(std::span<float> weights);

bool IsFinite(const CTransform& transform); // no part of it is infinite or no number
