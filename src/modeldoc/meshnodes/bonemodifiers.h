/*
 * Declares the nodes whose Apply changes the bones of a mesh, its bind pose or both. Two of them
 * take a list of bone names, which they share through a common base and which editors reach
 * through an interface of its own. The others are set up by single fields or need none. Each finds
 * its bones by name when it is applied, so a node may name bones that a given mesh lacks.
 */
#pragma once
// Mesh modifiers that remove, rename and move the bones of a mesh. No vertex moves.

#include "mathlib/decl_types.h"
#include "modeldoc/meshmodifier.h"

// Declares the same override in each modifier below. It is undefined at the end, so it doesn't
// reach the files that include this one.
#define BONE_MODIFIER_APPLY                                                                                            \
    void Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) override;

// --- Removing -------------------------------------------------------------------------------------------

// Its list is edited through this interface; ask for it with dynamic_cast. Indices out of range change nothing.
class IModelDocBoneList {
public:
    // With AddBone the only call without an index, valid indices run from 0 to this count less
    // one.
    virtual int GetBoneCount() const = 0;
    virtual void AddBone(const char* name) = 0;
    virtual void RemoveBone(int index) = 0;
    virtual const char* GetBoneName(int index) const = 0; // "" out of range
    virtual void SetBoneName(int index, const char* name) = 0;

protected:
    // Protected and not virtual: a list can't be deleted through this interface, as it is part of
    // a node that is owned elsewhere.
    ~IModelDocBoneList() = default;
};

// Holds the bone names for the two modifiers that remove bones by name. It leaves Apply to them,
// so it can't be created itself.
class CModelDocBaseBoneListMeshModifier : public CModelDocBaseMeshModifier, public IModelDocBoneList {
public:
    // The list has no label, so it is saved after the labelled members, and it is edited through
    // the custom editor named below.
    FIELDS(CModelDocBaseBoneListMeshModifier)
    FIELD(CUtlVector<CUtlString>, m_BoneNames, {}, .key = "bone_names")
    END_FIELDS

    int GetBoneCount() const override { return m_BoneNames.Count(); }
    // Takes any name, also one that is already listed or that no mesh has. Apply passes over names
    // it doesn't find, so a repeated one does no harm.
    void AddBone(const char* name) override { MarkModified(), m_BoneNames.emplace_back(name); }
    void RemoveBone(int index) override;
    const char* GetBoneName(int index) const override;
    void SetBoneName(int index, const char* name) override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("BoneListEditor"); }
};

// Takes the whole branch below each named bone. The weights go to the parent of the named bone, or
// for a root to a bone outside its branch.
class CModelDocMeshModifier_RemoveBoneAndChildren final : public CModelDocBaseBoneListMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_RemoveBoneAndChildren)
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// Takes only the named bones themselves. Weights go to the parent, else to the children, else to
// any other bone.
class CModelDocMeshModifier_RemoveBoneKeepChildren final : public CModelDocBaseBoneListMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_RemoveBoneKeepChildren)
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// Keeps a bone without weights if one below it has some, since the kept bone hangs from it.
class CModelDocMeshModifier_RemoveUnskinnedBones final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_RemoveUnskinnedBones)
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// Removes the skinning and empties the bind pose, so bone modifiers that run after it find nothing
// to work on.
class CModelDocMeshModifier_DiscardSkeleton final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_DiscardSkeleton)
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// Replaces the skinning of all vertices and leaves the bind pose alone.
class CModelDocMeshModifier_SkinToSingleBone final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_SkinToSingleBone)
    FIELD(CUtlString, m_BoneName, {}, .key = "bone_name", .label = "Bone name", .editor = EDIT_BONE)
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// --- Renaming: stops at the first name that is taken ----------------------------------------------------

class CModelDocMeshModifier_LowercaseBoneNames final : public CModelDocBaseMeshModifier {
public:
    // Needs no settings. Two names that differ only in case clash, which is reported as an error.
    FIELDS(CModelDocMeshModifier_LowercaseBoneNames)
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// By default a bone without the prefix is an error that ends the renaming;
// m_bAllowNonMatchingBones passes over such bones instead.
class CModelDocMeshModifier_RenameBonePrefix final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_RenameBonePrefix)
    FIELD(CUtlString, m_PrefixToMatch, {}, .key = "prefix_to_match", .label = "Prefix to Match")
    FIELD(CUtlString, m_Replacement, {}, .key = "replacement", .label = "Replacement")
    FIELD(bool, m_bAllowNonMatchingBones, false, .key = "allow_nonmatching_bones", .label = "Allow Non-Matching Bones")
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// --- The bind pose --------------------------------------------------------------------------------------

class CModelDocMeshModifier_ReassignBoneParent final : public CModelDocBaseMeshModifier {
public:
    // Both bones must be in the bind pose, or nothing happens. The mesh and its weights aren't
    // touched.
    FIELDS(CModelDocMeshModifier_ReassignBoneParent)
    FIELD(CUtlString, m_strTargetBone, {}, .key = "target_bone", .label = "Target Bone", .editor = EDIT_BONE)
    FIELD(CUtlString, m_strNewParentBone, {}, .key = "new_parent_bone", .label = "New Parent Bone", .editor = EDIT_BONE)
    END_FIELDS
    BONE_MODIFIER_APPLY
};

// The place is relative to the bone. What stands below it stays.
class CModelDocMeshModifier_ForceRealignBone final : public CModelDocBaseMeshModifier {
public:
    // m_bAffectAnimation has no effect on Apply, which changes only the bind pose.
    FIELDS(CModelDocMeshModifier_ForceRealignBone)
    FIELD(CUtlString, m_strTargetBone, {}, .key = "target_bone", .label = "Target Bone", .editor = EDIT_BONE)
    FIELD(Vector, m_vecPosition, {}, .key = "position", .label = "Position")
    FIELD(QAngle, m_angAngle, {}, .key = "angle", .label = "Angle")
    FIELD(bool, m_bAffectAnimation, true, .key = "affect_animation", .label = "Counteract Animation") // for loaders
    END_FIELDS
    CTransform GetOffset() const { return {m_vecPosition, 1, AngleQuaternion(m_angAngle)}; }
    BONE_MODIFIER_APPLY
};

// Puts every bone without weights at one and the same place in the space of the model. Bones with
// weights stay, and a mesh without skinning is left alone.
class CModelDocMeshModifier_ForceUnweightedBindposeBonePositions final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_ForceUnweightedBindposeBonePositions)
    FIELD(Vector, m_vecPosition, {}, .key = "position", .label = "Position")
    FIELD(QAngle, m_angAngle, {}, .key = "angle", .label = "Angle")
    END_FIELDS
    BONE_MODIFIER_APPLY
};

#undef BONE_MODIFIER_APPLY
