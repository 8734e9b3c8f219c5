#pragma once
// The bones that a render mesh is skinned to, and the attachments that hang on them.

#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

struct SkeletonBoneBounds_t {
    FIELDS(SkeletonBoneBounds_t)
    FIELD(Vector, m_vecCenter)
    FIELD(Vector, m_vecSize)
    END_FIELDS
};

struct RenderSkeletonBone_t {
    FIELDS(RenderSkeletonBone_t)
    FIELD(CUtlString, m_boneName)
    FIELD(CUtlString, m_parentName) // empty for a root
    FIELD(matrix3x4_t, m_invBindPose)
    FIELD(SkeletonBoneBounds_t, m_bbox)
    FIELD(float, m_flSphereRadius)
    END_FIELDS
};

class CRenderSkeleton {
    FIELDS(CRenderSkeleton)
    FIELD(CUtlVector<RenderSkeletonBone_t>, m_bones)
    FIELD(CUtlVector<int32_t>, m_boneParents)
    FIELD(int32_t, m_nBoneWeightCount, 4) // of each vertex
    END_FIELDS

    // -1 when there is none, and for the empty name. Letter case doesn't matter.
    int FindBone(std::string_view name) const;
};

// A place that follows up to three bones.
struct CAttachment {
    FIELDS(CAttachment)
    FIELD(CUtlString, m_name)
    FIELD(CUtlString[3], m_influenceNames)      // of the bones
    FIELD(Quaternion[3], m_vInfluenceRotations) // of the attachment, as each bone sees it
    FIELD(Vector[3], m_vInfluenceOffsets)
    FIELD(float[3], m_influenceWeights)
    FIELD(bool[3], m_bInfluenceRootTransform) // it follows the model itself instead
    FIELD(uint8_t, m_nInfluences)
    FIELD(bool, m_bIgnoreRotation)
    END_FIELDS

    void LoadInfluenceFlags(CKV3TransferLoadContext& context); // of older files
};
