/*
 * Declares the data of constraints and of the nodes below them. A constraint finds its inputs and
 * outputs among its children by their class, and they know nothing of it. Inputs and outputs carry
 * a parent name, an offset from that parent and a weight, and hand out pointers to the offset
 * through GetPlaces. The kinds add only their own settings and each override ApplyScaleAndMirror;
 * none of them changes how bones are collected.
 */
#pragma once
// Constraints: bones or morphs of a model (the outputs) that follow other bones and attachments (the inputs). Both
// stand below the constraint, as nodes.

#include "mathlib/decl_types.h"
#include "modeldoc/placement.h"

// Has no stored fields of its own; the empty field block leaves them to the derived kinds.
class CModelDocAnimConstraintBase : public CModelDocNode {
public:
    FIELDS(CModelDocAnimConstraintBase)
    END_FIELDS

    // Append the bones that it reads, and those that it moves, without those that are there already.
    virtual void GetInputBoneNames(CUtlVector<CUtlString>& names) const;
    // Not virtual on purpose of the design below: a kind that moves other bones overrides
    // GetOutputs, and this and the display text follow.
    void GetOutputBoneNames(CUtlVector<CUtlString>& names) const;
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    // Callers get unset and repeated names too, so they have to filter them as GetOutputBoneNames
    // and GetDisplayText do.
    virtual CUtlVector<CUtlString> GetOutputs() const; // each, also without a name
};

// --- Inputs and outputs ---------------------------------------------------------------------------------

class CModelDocAnimConstraintBoneInput final : public CModelDocNode {
public:
    // The .key names are also used by the helper text in animconstraints.cpp. Of the three classes
    // with a weight like this, only this one gives it an editor range, 0 to 1.
    FIELDS(CModelDocAnimConstraintBoneInput)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Parent Bone", .editor = EDIT_BONE)
    FIELD(Vector, m_vRelativeOrigin, {}, .key = "relative_origin", .label = "Relative Origin")
    FIELD(QAngle, m_aRelativeAngles, {}, .key = "relative_angles", .label = "Relative Angles")
    FIELD(float, m_flWeight, 1, .key = "weight", .label = "Weight", .editor = EDIT_RANGE, .min = 0, .max = 1)
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // Not const, because it hands out the addresses of the node's own fields: whoever writes
    // through them changes the node. The pointers are good only as long as the node lives.
    ModelDocPlaces_t GetPlaces() override {
        return {.m_Parent = ModelDocPlacement::OfBone(*this, m_ParentBoneName.Get()),
                .m_Points = {&m_vRelativeOrigin},
                .m_pAngles = &m_aRelativeAngles,
                .m_bIsBone = true};
    }
    void Validate(CModelDocErrorList& errors, int pass) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// Same offset and weight as a bone input, but hung on an attachment. The bones behind it are found
// only when GetInputBoneNames looks the attachment up.
class CModelDocAnimConstraintAttachmentInput final : public CModelDocNode {
public:
    FIELDS(CModelDocAnimConstraintAttachmentInput)
    FIELD(CUtlString, m_ParentAttachmentName, {}, .key = "parent_attachment", .label = "Parent Attachment",
          .editor = EDIT_ATTACHMENT)
    FIELD(Vector, m_vRelativeOrigin, {}, .key = "relative_origin", .label = "Relative Origin")
    FIELD(QAngle, m_aRelativeAngles, {}, .key = "relative_angles", .label = "Relative Angles")
    FIELD(float, m_flWeight, 1, .key = "weight", .label = "Weight")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // The parent is looked up by name at each call, so take the places again after
    // m_ParentAttachmentName changes.
    ModelDocPlaces_t GetPlaces() override {
        return {.m_Parent = ModelDocPlacement::OfAttachment(*this, m_ParentAttachmentName.Get()),
                .m_Points = {&m_vRelativeOrigin},
                .m_pAngles = &m_aRelativeAngles,
                .m_bIsBone = true};
    }
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// Here m_ParentBoneName is the bone that the constraint moves, though it shares the key
// "parent_bone" with the bone input, where it is one that is read. GetOutputs collects it from
// here.
class CModelDocAnimConstraintSlave final : public CModelDocNode {
public:
    FIELDS(CModelDocAnimConstraintSlave)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Parent Bone", .editor = EDIT_BONE)
    FIELD(Vector, m_vRelativeOrigin, {}, .key = "relative_origin", .label = "Relative Origin")
    FIELD(QAngle, m_aRelativeAngles, {}, .key = "relative_angles", .label = "Relative Angles")
    FIELD(float, m_flWeight, 1, .key = "weight", .label = "Weight")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // Origin and angles are an offset on the moved bone, handed out as pointers in the same way as
    // for the inputs.
    ModelDocPlaces_t GetPlaces() override {
        return {.m_Parent = ModelDocPlacement::OfBone(*this, m_ParentBoneName.Get()),
                .m_Points = {&m_vRelativeOrigin},
                .m_pAngles = &m_aRelativeAngles,
                .m_bIsBone = true};
    }
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// --- Kinds. Those without settings of their own are rows of animconstraints.cpp ---------------------------

class CModelDocAnimConstraintAim final : public CModelDocAnimConstraintBase {
public:
    static const ToolAttrHooks kUpTypes;

    // A value of 4 or more is replaced by the current one: 7 offered while 2 is set leaves 2. The
    // field is unsigned, so one comparison covers the whole range. The up vector starts as Z.
    FIELDS(CModelDocAnimConstraintAim)
    FIELD(QAngle, m_AimOffset, {}, .key = "aim_offset", .label = "Aim Offset")
    FIELD(uint32_t, m_nUpType, 0, .key = "up_type", .label = "Up Type", .editor = EDIT_CHOICES,
          .accept = ACCEPT(if (value >= 4) value = self.m_nUpType), .hooks = &kUpTypes)
    FIELD(Vector, m_vUpVector, Vector(0, 0, 1), .key = "up_vector", .label = "Up Vector")
    END_FIELDS

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
};

// Names a constrained bone itself, but doesn't override GetOutputs, so m_sConstrainedBoneName
// isn't part of the output bones or the display text.
class CModelDocAnimConstraintParent final : public CModelDocAnimConstraintBase {
public:
    // The rotation is a Vector so that it isn't taken for a QAngle, which holds pitch, yaw and
    // roll. A turn of 30 degrees about Z is (0, 0, 30) here and (0, 30, 0) there; convert when
    // passing it on.
    FIELDS(CModelDocAnimConstraintParent)
    FIELD(CUtlString, m_sConstrainedBoneName, {}, .key = "constrained_bone", .label = "Constrained Bone",
          .editor = EDIT_BONE)
    FIELD(float, m_flWeight, 1, .key = "weight", .label = "Weight")
    FIELD(Vector, m_vTranslationOffset, {}, .key = "translation_offset", .label = "Translation Offset")
    // About X, Y and Z in degrees, which isn't the order of a QAngle.
    FIELD(Vector, m_eRotationOffsetXYZ, {}, .key = "rotation_offset_xyz", .label = "Euler Offset XYZ")
    END_FIELDS

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
};

// Both bind rotations are plain stored fields that start at zero. Nothing declared here updates
// them when a bone's bind pose changes.
class CModelDocAnimConstraintTwist final : public CModelDocAnimConstraintBase {
public:
    FIELDS(CModelDocAnimConstraintTwist)
    FIELD(bool, m_bInverse, false, .key = "inverse", .label = "Inverse")
    FIELD(QAngle, m_ParentBindRotation, {}, .key = "parent_bind_rotation", .label = "Parent Bind Rotation")
    FIELD(QAngle, m_ChildBindRotation, {}, .key = "child_bind_rotation", .label = "Child Bind Rotation")
    FIELD(Vector, m_vUpVector, Vector(0, 0, 1), .key = "up_vector", .label = "Up Vector")
    END_FIELDS

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
};

class CModelDocAnimConstraintTiltTwist final : public CModelDocAnimConstraintBase {
public:
    static const ToolAttrHooks kAxes;

    // Both fields take their choices from kAxes and start at 0. Unlike m_nUpType they have no
    // accept rule, so a reader shouldn't count on the number being in range.
    FIELDS(CModelDocAnimConstraintTiltTwist)
    FIELD(int32_t, m_nInputAxis, 0, .key = "input_axis", .label = "Input Axis", .editor = EDIT_CHOICES, .hooks = &kAxes)
    FIELD(int32_t, m_nSlaveAxis, 0, .key = "slave_axis", .label = "Slave Axis", .editor = EDIT_CHOICES, .hooks = &kAxes)
    END_FIELDS

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
};

// The morph is named by a field, not by an output node. GetOutputs isn't overridden, so the output
// bones and the display text still come from output nodes, and m_TargetMorphControl shows in
// neither.
class CModelDocAnimConstraintMorph final : public CModelDocAnimConstraintBase {
public:
    static const ToolAttrHooks kChannels;

    // Min and max are separate fields that start at 0 and 1; no rule here keeps them in order.
    FIELDS(CModelDocAnimConstraintMorph)
    FIELD(CUtlString, m_TargetMorphControl, {}, .key = "target_morph_control", .label = "Target Morph Control")
    FIELD(int32_t, m_nSlaveChannel, 0, .key = "slave_channel", .label = "Slave Channel", .editor = EDIT_CHOICES,
          .hooks = &kChannels)
    FIELD(float, m_flMin, 0, .key = "min_value", .label = "Min")
    FIELD(float, m_flMax, 1, .key = "max_value", .label = "Max")
    END_FIELDS

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
};
