#pragma once
// Poses that never change while a graph runs. They are computed when the graph is compiled.

#include "animgraph/ids.h"
#include "mathlib/decl_types.h"
#include "morv0/refcount.h"

class CModel;

struct CCachedPose {
    FIELDS(CCachedPose)
    FIELD(CUtlVector<CTransform>, m_transforms) // relative to the parent bones
    FIELD(CUtlVector<float>, m_morphWeights)
    FIELD(int32_t, m_hSequence, -1) // the animation that was sampled
    FIELD(float, m_flCycle)
    END_FIELDS
};

class CStaticPoseCache : public CRefMT {
public:
    FIELDS(CStaticPoseCache)
    FIELD(CUtlVector<CCachedPose>, m_poses) // a static pose handle's index is the place here
    FIELD(int32_t, m_nBoneCount)
    FIELD(int32_t, m_nMorphCount)
    END_ROOT

    const CCachedPose* GetCachedPose(CPoseHandle handle) const { // null when there is none
        return handle.m_nIndex < m_poses.size() ? &m_poses[handle.m_nIndex] : nullptr;
    }
};

class CStaticPoseCacheBuilder : public CStaticPoseCache {
public:
    FIELDS(CStaticPoseCacheBuilder)
    END_FIELDS

    void SetModel(const CModel* model);
    // Adds each pose once. Invalid for an animation that the model doesn't have, and when there are too many.
    CPoseHandle AddPose(int sequence, float cycle);

private:
    const CModel* m_pModel = nullptr;
};
