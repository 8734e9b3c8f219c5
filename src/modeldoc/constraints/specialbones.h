#pragma once
// Bones that the model's author defines, and what they say about imported ones.

#include "modeldoc/bone.h"

// Its parent is given by name. When the model is compiled it becomes an ordinary bone below that one.
class CModelDocDefineBone final : public CModelDocBone {
public:
    FIELDS(CModelDocDefineBone)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Parent Bone", .editor = EDIT_BONE,
          .dirty = MODELDOC_BONE_NAME)
    END_FIELDS

    CModelDocBone* GetParentBone() const override; // null also when it would be its own ancestor
    void Validate(CModelDocErrorList& errors, int pass) const override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;

private:
    CModelDocBone* FindNamedParent() const;
    bool IsAbove(const CModelDocBone* bone) const; // or is that bone
};

class CModelDocBoneMarkup final : public CModelDocNode {
public:
    FIELDS(CModelDocBoneMarkup)
    FIELD(CUtlString, m_TargetBone, {}, .key = "target_bone", .label = "Target Bone", .editor = EDIT_BONE)
    FIELD(bool, m_bIgnoreTranslation, false, .key = "ignore_Translation", .label = "Ignore Animated Translation")
    FIELD(bool, m_bIgnoreRotation, false, .key = "ignore_rotation", .label = "Ignore Animated Rotation")
    FIELD(bool, m_bIgnoreScale, false, .key = "ignore_scale", .label = "Ignore Animated Scale")
    FIELD(bool, m_bDoNotDiscard, false, .key = "do_not_discard", .label = "Do Not Discard")
    END_FIELDS

    const char* GetTargetName() const override { return m_TargetBone.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocBoneMarkup::m_TargetBone, name); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
};
