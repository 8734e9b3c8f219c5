#pragma once
// The bones of a model, and the pose that its meshes were bound to.

#include "mathlib/transform.h"
#include "morv0/strings.h"
#include "morv0/stringtoken.h"
#include "morv0/vector.h"

#include <span>
#include <vector>

// Bones by number, 32 a word: bone b is bit b % 32 of word b / 32. Empty: all bones.
using BoneMask = std::span<const uint32_t>;
bool IsBoneInMask(BoneMask mask, int bone);

// A parent comes before its children; one that doesn't counts as none. Queries with an index that doesn't exist give
// -1, 0 or the identity.
class CModelSkeleton {
public:
    struct Bone_t {
        CUtlStringToken m_Name;
        int m_nParent = -1; // of a root
        CUtlString m_sName{};
        CTransform m_BindPose{}; // relative to the parent
        float m_flSphereRadius = 0;
        uint32_t m_nFlags = 0; // ModelSkeletonData_t::BoneFlags_t
    };
    CUtlVector<Bone_t> m_Bones;
    // The first so many bones are used at each level of detail. The first entry only tells that there is a level 0,
    // which uses all.
    uint16_t m_LODBoneCounts[8] = {};

    int GetNumBones() const { return m_Bones.Count(); }
    int GetNumBonesForLOD(int level) const;               // all for levels that don't exist
    int FindBoneIndexByToken(CUtlStringToken name) const; // -1 when there is none
    int FindBoneIndex(std::string_view name) const { return FindBoneIndexByToken(CUtlStringToken(name)); }
    const char* GetBoneName(int bone) const; // "root" for one that doesn't exist
    int GetBoneParent(int bone) const;
    std::vector<int> GetBoneDescendants(int bone) const; // in ascending order
    // Sets the elements of the bone and of all below it, as far as there are elements.
    void MarkBoneAndDescendants(int bone, std::vector<bool>& bones) const;

    // --- The bind pose -----------------------------------------------------------------------------------

    CTransform GetBindLocalTransform(int bone) const; // relative to the parent
    // In the model, which stands at `root`.
    CTransform GetBindModelTransform(const CTransform& root, int bone) const;
    // Of the first bones, as many as there are and fit.
    void ComputeBindPoseTransforms(const CTransform& root, std::span<CTransform> out) const;
    // The same for the bones from `first` on.
    void ComputeBindPoseMatrices(const CTransform& root, int first, std::span<matrix3x4_t> out) const;
    void ComputeBindPoseMatrices(const matrix3x4_t& root, int first, std::span<matrix3x4_t> out) const;
};
