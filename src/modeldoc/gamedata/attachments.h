#pragma once
// Attachments: named places on a model's bones, for effects, weapons and whatever else a game puts there.

#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "modeldoc/bonerelative.h"

class CModelDocAttachmentBase : public CModelDocBoneRelativeNode {
public:
    FIELDS(CModelDocAttachmentBase)
    FIELD(Vector, m_vRelativeOrigin, {}, .key = "relative_origin", .label = "Relative Origin")
    FIELD(QAngle, m_aRelativeAngles, {}, .key = "relative_angles", .label = "Relative Angles")
    FIELD(float, m_flWeight, 1, .key = "weight", .label = "Weight")
    END_FIELDS

    ModelDocPlaces_t GetPlaces() override { return {GetPlacement(), {&m_vRelativeOrigin}, &m_aRelativeAngles}; }
};

// Nodes of the type "AttachmentInfluence" below it are further bones that it follows.
class CModelDocAttachment final : public CModelDocAttachmentBase {
public:
    FIELDS(CModelDocAttachment)
    FIELD(bool, m_bIgnoreRotation, false, .key = "ignore_rotation", .label = "Ignore Rotation")
    END_FIELDS

    // Appends the bones that it follows, the heaviest first, without those that are there already.
    void GetBoneNames(CUtlVector<CUtlString>& names) const;

    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "attachment"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// Null when there is none of that name.
const CModelDocAttachment* FindAttachment(const CModelDoc* document, const char* name);

// --- For the editor's preview only ----------------------------------------------------------------------

class CModelDocAttachmentCamera final : public CModelDocNode {
public:
    FIELDS(CModelDocAttachmentCamera)
    FIELD(int32_t, m_nFov, 54, .key = "fov", .label = "FOV")
    FIELD(int32_t, m_nScreenWidth, 512, .key = "screen_width_for_aspect", .label = "Screen Width for Aspect")
    FIELD(int32_t, m_nScreenHeight, 384, .key = "screen_height_for_aspect", .label = "Screen Height for Aspect")
    FIELD(float, m_flPreviewScale, 0.3f, .key = "preview_scale", .label = "Preview Scale")
    FIELD(Color, m_BackgroundColor, Color(70, 70, 70, 255), .key = "background_color", .label = "Background Color")
    END_FIELDS
};

class CModelDocAttachmentPreviewModel final : public CModelDocNode {
public:
    static const ToolAttrHooks kAttachmentsOfModel;

    FIELDS(CModelDocAttachmentPreviewModel)
    FIELD(CUtlString, m_ModelName, {}, .key = "model_name", .label = "Model", .editor = EDIT_RESOURCE,
          .editorArgument = "kmdl")
    FIELD(CUtlString, m_LocalAttachmentOffsetName, {}, .key = "local_attachment_offset_name",
          .label = "Local Attachment Offset", .editor = EDIT_CHOICES, .hooks = &kAttachmentsOfModel)
    END_FIELDS
};

// The attachments of a compiled model, which is loaded for that. False when it can't be.
bool GetAttachmentChoices(const char* modelName, CUtlVector<ToolAttrStringChoice_t>& choices);
