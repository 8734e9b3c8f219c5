#pragma once
// The bones of a mesh and where they were when it was skinned: its bind pose.
//
// Whoever changes a loaded mesh gets its bind pose beside it, and may edit both. Bones are found by name in any letter
// case, and named by their index otherwise; -1 is none. A bone may stand before its parent.

#include "mathlib/transform.h"
#include "morv0/strings.h"
#include "morv0/text.h"
#include "morv0/vector.h"

#include <functional>
#include <span>

class CModelSkeleton;
struct CScaleAndMirrorSettings;

class CBoneList {
public:
    CBoneList() = default;
    explicit CBoneList(const CModelSkeleton& model); // in its bind pose

    struct Bone_t {
        CUtlString name;
        int parent = -1;
        CTransform transform; // relative to the parent
        bool operator==(const Bone_t&) const = default;
    };

    int Count() const { return m_Bones.Count(); }
    bool IsEmpty() const { return m_Bones.empty(); }
    void Clear() { m_Bones.clear(); }
    const Bone_t& operator[](int bone) const { return m_Bones[bone]; }
    auto begin() const { return m_Bones.begin(); }
    auto end() const { return m_Bones.end(); }
    bool operator==(const CBoneList&) const = default;

    int FindBone(TextView name) const;
    bool IsDescendantOf(int bone, int ancestor) const; // the bone itself is none
    bool HasDescendantOutside(int bone, std::span<const int> bones) const;
    // All bones in an order in which none stands before its parent. The list's own order, when that is one.
    CUtlVector<int> GetParentsFirst() const;
    // Of all names and transforms; 0 for an empty list.
    uint32_t GetChecksum() const;
    // "name: " and the rotation, the position and the scale of each bone, for diagnostics.
    CUtlString GetText() const;

    // --- Changes: those that can't be made return false or -1, and change nothing -------------------------

    // The new bone's index. One whose parent isn't there yet becomes a root.
    int AddBone(TextView name, int parent, const CTransform& transform);
    // Of the bone with that name, which is added when it isn't there.
    void SetTransform(TextView name, const CTransform& transform);
    // Adds copies without parents of those whose names pass.
    void AddBones(const CBoneList& source, const std::function<bool(const CUtlString& name)>& filter);
    // False when a bone has exactly the new name.
    bool RenameBone(TextView from, TextView to);
    // The bone stays at its place in the model. False when the parent stands below the bone.
    bool SetParent(int bone, int parent);
    // The children go to the bone's parent: with their place in the model, or with that relative to their parent.
    void RemoveBones(std::span<const int> bones, bool keepPlaces);
    CUtlVector<int> RemoveWithDescendants(int bone); // what their indices were, in ascending order
    // Of the whole skeleton. Bones are also flipped forward here, since a bind pose must agree with the model's
    // skeleton.
    void ScaleAndMirror(const CScaleAndMirrorSettings& settings);

    // --- Places in the model ------------------------------------------------------------------------------

    CTransform GetModelTransform(int bone) const; // the identity for a bone that isn't there
    CUtlVector<CTransform> GetModelTransforms() const;
    // What stands below the bone moves with it.
    void SetModelTransform(int bone, const CTransform& transform);
    void SetModelTransforms(std::span<const CTransform> transforms); // one for each bone
    // Bones that the other list has too go to the place in the model that it holds. The others stay as they are,
    // relative to their parents.
    void SetPlaces(const CBoneList& places);
    void MoveRoots(const Vector& offset);
    // What is `transform` seen from one bone, as another sees it; -1 is the model.
    CTransform ChangeParent(const CTransform& transform, int from, int to) const;

private:
    CUtlVector<Bone_t> m_Bones;
};
