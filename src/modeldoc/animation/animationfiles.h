#pragma once
// Animations that come from files of other programs. When the model is compiled, each makes an Anim with the frames of
// its file.

#include "modeldoc/animation/animation.h"

#include <algorithm>

// A frame of the file that is shown longer. No number is below 0, whatever a document says.
struct AnimHoldFrame_t {
    FIELDS(AnimHoldFrame_t)
    PROP(int32_t, "frame", GetFrame, SetFrame)
    PROP(int32_t, "frame_count", GetFrameCount, SetFrameCount)
    END_FIELDS
    int32_t m_nFrame = 0, m_nFrameCount = 0;

    bool operator==(const AnimHoldFrame_t&) const = default;
    int32_t GetFrame() const { return m_nFrame; }
    void SetFrame(int32_t frame) { m_nFrame = std::max(frame, 0); }
    int32_t GetFrameCount() const { return m_nFrameCount; }
    void SetFrameCount(int32_t count) { m_nFrameCount = std::max(count, 0); }
};

class CModelDocAnimFile : public CModelDocAnimBaseParams {
public:
    FIELDS(CModelDocAnimFile)
    FIELD(CUtlString, m_SourceFilename, {}, .key = "source_filename", .label = "Source File",
          .help = "The filename of the input animation file.", .editor = EDIT_ANIMATION_FILE)
    FIELD(bool, m_bImportBoneScales, false, .key = "import_bone_scales", .label = "Import Bone Scales",
          .help = "Whether or not to import bone scales.  False by default (i.e. override bone scales to 1.0) for "
                  "legacy compatibility.  Only applicable to fbx files.")
    FIELD(int32_t, m_nStartFrame, -1, .key = "start_frame", .label = "Start Frame",
          .help = "The frame at which to start using animation data.  By default it's 0, the first frame of the "
                  "animation.",
          .hidden = true)
    FIELD(int32_t, m_nEndFrame, -1, .key = "end_frame", .label = "End Frame",
          .help = "The frame at which to end using animation data.  By default it's the last frame of the animation.",
          .hidden = true)
    FIELD(float, m_flFrameRate, -1, .key = "framerate", .label = "Framerate",
          .help = "Specify the framerate at which to play back the animation.  It is filled in from the data in the "
                  "animation file so normally it doesn't need to be modified.",
          .hidden = true)
    FIELD(bool, m_bReverse, false, .key = "reverse", .label = "Reverse",
          .help = "Reverse the direction of the animation.  This happens after the frame range is truncated.")
    FIELD(CUtlVector<AnimHoldFrame_t>, m_AnimHoldList, {}, .key = "anim_hold_list",
          .flags = TOOLATTR_SAVED_WHEN_CHANGED)
    END_FIELDS

    void Validate(CModelDocErrorList& errors, int pass) const override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override {
        names.emplace_back("AnimFileReferenceEditor");
    }
    bool IsAttributeHiddenByNode(IBaseToolAttr& attribute) const override;
    void GetTagOptions(CUtlVector<CUtlString>& tags) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    int GetSourceReference(CUtlString* file) const override;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;

protected:
    virtual ModelDocLoadMode_t GetSourceLoadMode() const { return MODELDOC_LOAD_ANIMATIONS; }

private:
    bool CheckLength(const CModelDocAnim& take, CModelDocErrorList& errors) const;
    void TakeFrames(const CModelDocAnim& take, CModelDocAnim& animation, CModelDocErrorList& errors) const;
};

// Plays backwards.
class CModelDocAnimFileReverse final : public CModelDocAnimFile {
public:
    FIELDS(CModelDocAnimFileReverse)
    END_FIELDS
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};

// From a file that holds the meshes of each frame.
class CModelDocGeoCacheAnimFile final : public CModelDocAnimFile {
public:
    FIELDS(CModelDocGeoCacheAnimFile)
    PROP(CUtlString, "source_filename", GetFile, SetFile, .label = "Source File", .notStored = true,
         .editor = EDIT_GEOMETRY_CACHE_FILE) // in place of that of other files
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

protected:
    ModelDocLoadMode_t GetSourceLoadMode() const override { return MODELDOC_LOAD_GEOMETRY_CACHE; }

private:
    CUtlString GetFile() const { return m_SourceFilename; }
    void SetFile(const CUtlString& file) { Set(&CModelDocGeoCacheAnimFile::m_SourceFilename, file); }
};

// Gives the bones of a file's animation their names in the model, as the modifiers for the animation say, and turns
// those that modifiers of meshes have turned.
void AdaptBones(const CModelDocNode& animation, CAnimFrameData& frames, ModelDocCompileExpansion& out);

// The animation of a file that the host has loaded. Null, with a message, when it has none, or several.
const CModelDocAnim* GetOnlyAnimation(const CModelDoc* file, CModelDocErrorList& errors);
