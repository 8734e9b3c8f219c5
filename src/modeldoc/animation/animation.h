#pragma once
// The animations of a model: what all kinds have in common, and the one that holds its frames itself.
//
// When the host compiles a model, most kinds make nodes of type Anim, or describe to it what it is to make.

#include "animframes/animframes.h"
#include "modeldoc/compile.h"
#include "modeldoc/errorlist.h"

class CBoneList;

// Which frame of an animation is meant.
#define MODELDOC_FRAME_REFERENCES(ROW)                                                                                 \
    ROW(Number, 0, "Number") ROW(FirstFrame, 1, "First Frame") ROW(LastFrame, 2, "Last Frame")
ENUM(ModelDocFrameReference_t, int32_t, MODELDOC_FRAME_REFERENCES)

class CModelDocAnimBase : public CModelDocNode {
public:
    FIELDS(CModelDocAnimBase)
    END_FIELDS

    const char* GetReferenceName(int kind) const override { return kind == REFERENCE_ANIMATION ? GetName() : nullptr; }
    // The animations that it is made of, as its members name them.
    virtual void GetReferencedAnimationNames(CUtlVector<CUtlString>& names) const;
    // Adds what the compiler needs to make the animation, for kinds that have no frames.
    virtual void WriteSourceKeyValues(KeyValues3& /*table*/) const {}
};

// An animation that may have markup.
class CModelDocAnimMarkupTarget : public CModelDocAnimBase {
public:
    FIELDS(CModelDocAnimMarkupTarget)
    END_FIELDS
};

// How the game plays an animation.
class CModelDocAnimBaseParams : public CModelDocAnimMarkupTarget {
public:
    static const char kActivityHelp[], kWeightListHelp[], kDeltaHelp[], kWorldSpaceHelp[], kCompressionHelp[];

    FIELDS(CModelDocAnimBaseParams)
    FIELD(CUtlString, m_sActivityName, {}, .key = "activity_name", .label = "Activity Name", .help = kActivityHelp,
          .editor = EDIT_ACTIVITY, .metadata = {{"animgraph_incompatible"}})
    FIELD(int32_t, m_nActivityWeight, 1, .key = "activity_weight", .label = "Activity Weight",
          .help = "How often this animation is chosen among those of the same activity.",
          .metadata = {{"animgraph_incompatible"}})
    FIELD(CUtlString, m_sWeightListName, {}, .key = "weight_list_name", .label = "WeightList Name",
          .help = kWeightListHelp, .editor = EDIT_WEIGHT_LIST, .metadata = {{"animgraph_incompatible"}})
    FIELD(float, m_flFadeInTime, 0.2f, .key = "fade_in_time", .label = "Fade In Time",
          .help = "Time in seconds from the start of the animation over which it will fade int when it starts playing.")
    FIELD(float, m_flFadeOutTime, 0.2f, .key = "fade_out_time", .label = "Fade Out Time",
          .help = "Time in seconds from the end of the animation over which it will fade out when it stops playing.")
    FIELD(bool, m_bLooping, false, .key = "looping", .label = "Looping", .help = "Specify whether the animation loops.")
    FIELD(bool, m_bDelta, false, .key = "delta", .label = "Delta", .help = kDeltaHelp,
          .metadata = {{"animgraph_incompatible"}})
    FIELD(bool, m_bWorldSpace, false, .key = "worldSpace", .label = "WorldSpace", .help = kWorldSpaceHelp,
          .metadata = {{"animgraph_incompatible"}})
    FIELD(bool, m_bHidden, false, .key = "hidden", .label = "Hidden",
          .help = "Specify whether the animation should be hidden from the compiled view outliner on the right and "
                  "pulldowns.")
    FIELD(bool, m_bAnimMarkupOrdered, false, .key = "anim_markup_ordered", .label = "Anim Markup Ordered",
          .help = "Specify that the animation markup child nodes for this animation should be processed in the order "
                  "they appear.")
    FIELD(bool, m_bDisableCompression, false, .key = "disable_compression", .label = "Disable Compression",
          .help = kCompressionHelp)
    FIELD(bool, m_bAnimGraphAdditive, false, .key = "animgraph_additive", .label = "AnimGraph Additive",
          .help = "If animation has been subtracted in ModelDoc to create an additive animation to be used with "
                  "AnimGraph, set this to true")
    END_FIELDS

    void Validate(CModelDocErrorList& errors, int pass) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// How many streams of each kind an animation has.
struct AnimStreamCounts_t {
    int bones = 0, morphs = 0, userAnimations = 0;
};

// Its frames aren't saved with the document: nodes of this type are made from files when the model is compiled.
class CModelDocAnim : public CModelDocAnimBaseParams {
public:
    FIELDS(CModelDocAnim)
    END_FIELDS
    CAnimFrameData m_Frames; // whoever changes them calls MarkModified first

    // Copies the settings of the node, and of the frames what CAnimFrameData::CopyFlags say.
    void CopyFromAnim(const CModelDocAnim& source, uint32_t flags, uint32_t frameFlags);

    // Makes an animation in the target that has a stream for each bone of the skeleton, each morph control and each
    // user animation of the model; what this one lacks is filled in. Null, and an error, when that can't be.
    virtual CModelDocAnim* CreateFilteredAnim(const char* name, const CBoneList* skeleton, CModelDoc& target,
                                              CModelDocErrorList& errors, AnimStreamCounts_t* counts);
    // Called for all of them in pass 1, when the target has every animation.
    virtual void FinishFilteredAnim(int /*pass*/) {}

    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;
    bool GetPreviewTitle(CUtlString* title) const override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void Translate(const Vector& delta) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
};

// In any letter case; null when there is none, or only one of another type.
CModelDocAnim* FindAnimation(const CModelDoc* document, const char* name);
