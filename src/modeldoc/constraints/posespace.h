/*
 * Gives two kinds of constraint nodes a common base that holds one record and passes settings
 * through to it. The editor's properties have no storage of their own: they read through
 * GetConstraint and write through GetConstraintForModify, which also marks the node as modified.
 * The record is saved, loaded and copied whole, so the properties are excluded from both storing
 * and copying.
 */
#pragma once
// Constraints that blend between example poses. Their nodes hold the record of the compiled model as it is, and show a
// few of its settings.

#include "modeldata/posespaceconstraints.h"
#include "modeldoc/constraints/animconstraints.h"

// Constraint is the record type. It has to offer the getters and setters for type and falloff that
// are used here, and s_classInfo for saving and loading.
template <class Constraint> class PoseSpaceConstraintNode : public CModelDocAnimConstraintBase {
public:
    const Constraint& GetConstraint() const { return m_Constraint; }
    // The comma runs MarkModified before the reference is handed out. Ask again for each edit
    // instead of keeping the reference, as later writes through it mark nothing.
    Constraint& GetConstraintForModify() { return MarkModified(), m_Constraint; }

    int32_t GetRbfType() const { return m_Constraint.GetRbfType(); }
    void SetRbfType(int32_t type) { GetConstraintForModify().SetRbfType(type); }
    float GetFalloff() const { return m_Constraint.GetFalloff(); }
    void SetFalloff(float distance) { GetConstraintForModify().SetFalloff(distance); }

    void SaveKV3(CKV3TransferSaveContext& context) const override;
    void LoadKV3(CKV3TransferLoadContext& context) override;
    // Takes the record over only if the source is built on the same record type.
    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;

    static const ToolAttrHooks kRbfTypes;

private:
    // Private, so that derived nodes can't change it without going through GetConstraintForModify.
    Constraint m_Constraint;
};

class CModelDocAnimConstraintPoseSpaceBone final : public PoseSpaceConstraintNode<CBoneConstraintPoseSpaceBone> {
public:
    // A type outside the list is replaced by the current one. The unsigned cast covers both ends
    // with one comparison, as -1 turns into 4294967295. The falloff must be above zero: 0 and -2
    // both become 1, and so does NaN, since the test is written as a negated comparison.
    FIELDS(CModelDocAnimConstraintPoseSpaceBone)
    PROP(int32_t, "rbf_type", GetRbfType, SetRbfType, .label = "Radial Basis Function Type", .notStored = true,
         .flags = TOOLATTR_NOT_COPIED, .editor = EDIT_CHOICES,
         .accept = ACCEPT(if (uint32_t(value) >= uint32_t(GetRbfTypeCount())) value = self.GetRbfType()),
         .hooks = &kRbfTypes)
    PROP(float, "falloff", GetFalloff, SetFalloff, .label = "Falloff", .notStored = true, .flags = TOOLATTR_NOT_COPIED,
         .accept = ACCEPT(if (!(value > 0)) value = 1))
    PROP(CUtlString, "attachment_name", GetAttachmentName, SetAttachmentName, .label = "Attachment Name",
         .notStored = true, .flags = TOOLATTR_NOT_COPIED, .editor = EDIT_ATTACHMENT)
    END_FIELDS

    CUtlString GetAttachmentName() const { return GetConstraint().GetAttachmentName(); }
    void SetAttachmentName(const CUtlString& name); // of the first target, which keeps its weight and offsets
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void GetInputBoneNames(CUtlVector<CUtlString>& names) const override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;

protected:
    // The bones that the constraint moves, in the order of the record's slaves. The transforms of
    // each example pose follow the same order.
    CUtlVector<CUtlString> GetOutputs() const override;
};

class CModelDocAnimConstraintPoseSpaceMorph final : public PoseSpaceConstraintNode<CBoneConstraintPoseSpaceMorph> {
public:
    // Type and falloff follow the same rules as in the bone variant. The names differ: here they
    // are single members of the record, and the setters have no hash to update.
    FIELDS(CModelDocAnimConstraintPoseSpaceMorph)
    PROP(int32_t, "rbf_type", GetRbfType, SetRbfType, .label = "Radial Basis Function Type", .notStored = true,
         .flags = TOOLATTR_NOT_COPIED, .editor = EDIT_CHOICES,
         .accept = ACCEPT(if (uint32_t(value) >= uint32_t(GetRbfTypeCount())) value = self.GetRbfType()),
         .hooks = &kRbfTypes)
    PROP(float, "falloff", GetFalloff, SetFalloff, .label = "Falloff", .notStored = true, .flags = TOOLATTR_NOT_COPIED,
         .accept = ACCEPT(if (!(value > 0)) value = 1))
    PROP(CUtlString, "bone_name", GetBoneName, SetBoneName, .label = "Bone Name", .notStored = true,
         .flags = TOOLATTR_NOT_COPIED, .editor = EDIT_BONE)
    PROP(CUtlString, "attachment_name", GetAttachmentName, SetAttachmentName, .label = "Attachment Name",
         .notStored = true, .flags = TOOLATTR_NOT_COPIED, .editor = EDIT_ATTACHMENT)
    PROP(bool, "clamp", GetClamp, SetClamp, .label = "Clamp", .notStored = true, .flags = TOOLATTR_NOT_COPIED)
    END_FIELDS

    CUtlString GetBoneName() const { return GetConstraint().m_sBoneName; }
    void SetBoneName(const CUtlString& name) { GetConstraintForModify().m_sBoneName = name; }
    CUtlString GetAttachmentName() const { return GetConstraint().m_sAttachmentName; }
    void SetAttachmentName(const CUtlString& name) { GetConstraintForModify().m_sAttachmentName = name; }
    bool GetClamp() const { return GetConstraint().m_bClamp; }
    void SetClamp(bool clamp) { GetConstraintForModify().m_bClamp = clamp; }
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
};
