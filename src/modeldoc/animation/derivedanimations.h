#pragma once
// Animations that are made of others, or of the skeleton, when the model is compiled.

#include "modeldoc/animation/animation.h"

// Has a length and no frames: a container for layers.
class CModelDocEmptyAnim final : public CModelDocAnimBaseParams {
public:
    FIELDS(CModelDocEmptyAnim)
    FIELD(int32_t, m_nFrameCount, 1, .key = "frame_count", .label = "Frame Count", .accept = LIMITED(1, INT32_MAX))
    FIELD(int32_t, m_nFrameRate, 30, .key = "frame_rate", .label = "Frame Rate", .accept = LIMITED(1, INT32_MAX))
    END_FIELDS

    void WriteSourceKeyValues(KeyValues3& table) const override;
    void Validate(CModelDocErrorList& errors, int pass) const override;
};

// The model as it was when it was skinned.
class CModelDocAnimBindPose final : public CModelDocAnimBaseParams {
public:
    FIELDS(CModelDocAnimBindPose)
    END_FIELDS
    void WriteSourceKeyValues(KeyValues3& table) const override;
};

// One frame of another animation.
class CModelDocAnimFrame final : public CModelDocAnimBaseParams {
public:
    FIELDS(CModelDocAnimFrame)
    FIELD(CUtlString, m_sSrcAnimName, {}, .key = "src_anim_name", .label = "Source Animation Name",
          .help = "The animation from which to get a frame.", .editor = EDIT_ANIMATION)
    FIELD(ModelDocFrameReference_t, m_eFrameType, ModelDocFrameReference_t::FirstFrame, .key = "frame_type",
          .label = "Frame Type",
          .help = "The type of frame to get, first frame, last frame or a specific frame number.",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(int32_t, m_nFrame, 0, .key = "frame", .label = "Frame",
          .help = "If the type of frame to get is a specific frame number, this is the frame that is used.",
          .state = STATE(self.m_eFrameType == ModelDocFrameReference_t::Number ? Editable : ReadOnly))
    END_FIELDS

    void Validate(CModelDocErrorList& errors, int pass) const override;
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};

// The end of one animation blended into the start of another.
class CModelDocAnimCrossfade final : public CModelDocAnim {
public:
    FIELDS(CModelDocAnimCrossfade)
    FIELD(CUtlString, m_sAnimA, {}, .key = "anim_a", .label = "Anim A", .editor = EDIT_ANIMATION)
    FIELD(int32_t, m_nFramesFromEndOfA, 0, .key = "frames_from_end_of_a", .label = "Frames From End Of A")
    FIELD(CUtlString, m_sAnimB, {}, .key = "anim_b", .label = "Anim B", .editor = EDIT_ANIMATION)
    FIELD(int32_t, m_nFramesFromStartOfB, 0, .key = "frames_from_start_of_b", .label = "Frames From Start Of B")
    FIELD(bool, m_bFull, false, .key = "full", .label = "Final animation consists of A, Crossfade, B")
    END_FIELDS

    bool GetPreviewTitle(CUtlString*) const override { return false; }
    CModelDocAnim* CreateFilteredAnim(const char* name, const CBoneList* skeleton, CModelDoc& target,
                                      CModelDocErrorList& errors, AnimStreamCounts_t* counts) override;
    void FinishFilteredAnim(int pass) override;
};

// Markup for an animation that another node makes. The animation with the proxy's name gets it.
class CModelDocAnimProxy final : public CModelDocAnimMarkupTarget {
public:
    FIELDS(CModelDocAnimProxy)
    END_FIELDS
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};

// The game adds the animations of another model.
class CModelDocAnimIncludeModel final : public CModelDocNode {
public:
    FIELDS(CModelDocAnimIncludeModel)
    FIELD(CUtlString, m_Model, {}, .key = "model", .label = "Model",
          .help = "The resource name of the model to include.", .editor = EDIT_RESOURCE, .editorArgument = "kmdl")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
};
