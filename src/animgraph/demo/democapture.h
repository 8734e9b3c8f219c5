/*
 * Holds the settings that say which bones and chains of bones a recording contains and how large
 * an error its tracks may have. The recorder copies them when it is constructed, looks the named
 * bones up when recording starts, and hands the error limits to the code that reduces and writes
 * the tracks. The conditional states here only govern what an editor shows.
 */
#pragma once
// What of a character's animation is recorded, and how exactly.

#include "schemalib/decl.h"

// The bone is looked up by this name when recording starts. A name without a bone still takes its
// place in the recording, with empty tracks.
struct BoneDemoCaptureSettings_t {
    FIELDS(BoneDemoCaptureSettings_t)
    FIELD(CUtlString, m_boneName, {}, .label = "Bone", .metadata = {{"MPropertyAttributeChoiceName", "Bone"}})
    END_FIELDS
};

// The order counts: IsOneBone and the playback test for one-bone modes with >= OneBone, and the
// reader of a stream refuses numbers above OneBone_Translate. The numbers are written into
// recordings, so a change would give existing streams another meaning.
#define IK_CHANNEL_MODES(ROW)                                                                                          \
    ROW(TwoBone, 0, "Two Bone")                                                                                        \
    ROW(TwoBone_Translate, 1, "Two Bone + Translate")                                                                  \
    ROW(OneBone, 2, "One Bone")                                                                                        \
    ROW(OneBone_Translate, 3, "One Bone + Translate")
ENUM(IKChannelMode, int32_t, IK_CHANNEL_MODES)

// A chain of bones that is recorded as the place it reaches for.
struct IKDemoCaptureSettings_t {
    // The mode decides which names are used. One-bone modes take the start and end bone from here,
    // the others take the first three joints of the model's chain with the given name. Without a
    // parent bone, the target is in the space of the model.
    FIELDS(IKDemoCaptureSettings_t)
    FIELD(CUtlString, m_parentBoneName, {}, .label = "Target Parent",
          .metadata = {{"MPropertyAttributeChoiceName", "Bone"}})
    FIELD(IKChannelMode, m_eMode, {}, .label = "Solver Mode", .changed = CHANGED(2))
    FIELD(CUtlString, m_ikChainName, {}, .label = "IK Chain", .state = STATE(self.IsOneBone() ? Hidden : Editable),
          .metadata = {{"MPropertyAttributeChoiceName", "IKChain"}})
    FIELD(CUtlString, m_oneBoneStart, {}, .label = "Start Bone", .state = STATE(self.IsOneBone() ? Editable : Hidden),
          .metadata = {{"MPropertyAttributeChoiceName", "Bone"}})
    FIELD(CUtlString, m_oneBoneEnd, {}, .label = "End Bone", .state = STATE(self.IsOneBone() ? Editable : Hidden),
          .metadata = {{"MPropertyAttributeChoiceName", "Bone"}})
    END_FIELDS
    bool IsOneBone() const { return m_eMode >= IKChannelMode::OneBone; }
};

#define DEMO_BONE_SELECTIONS(ROW)                                                                                      \
    ROW(CaptureAllBones, 0, "Capture All Bones") ROW(CaptureSelectedBones, 1, "Capture Selected Bones")
ENUM(EDemoBoneSelectionMode, int32_t, DEMO_BONE_SELECTIONS)

struct CAnimDemoCaptureSettings {
    using Selection = EDemoBoneSelectionMode;
    static constexpr const char *kSpline = "+Spline Settings", *kQuantization = "+Quantization Settings";

    // For bones, the errors in rotation and scale come first, and the translations are then
    // recomputed to make up for them. The base sequence is not part of a recording: whoever plays
    // one uses the sequence of its own settings.
    FIELDS(CAnimDemoCaptureSettings)
    FIELD(float, m_flMaxSplineErrorRotation, 0.03f, .label = "Max Rotation Error", .group = kSpline)
    FIELD(float, m_flMaxSplineErrorTranslation, 0.5f, .label = "Max Translation Error", .group = kSpline)
    FIELD(float, m_flMaxSplineErrorScale, 0.01f, .label = "Max Scale Error", .group = kSpline)
    FIELD(float, m_flIkRotation_MaxSplineError, 0.03f, .label = "Max IK Rotation Error", .group = kSpline)
    FIELD(float, m_flIkTranslation_MaxSplineError, 0.3f, .label = "Max IK Translation Error", .group = kSpline)
    FIELD(float, m_flMaxQuantizationErrorRotation, 0.01f, .label = "Max Rotation Error", .group = kQuantization)
    FIELD(float, m_flMaxQuantizationErrorTranslation, 0.1f, .label = "Max Translation Error", .group = kQuantization)
    FIELD(float, m_flMaxQuantizationErrorScale, 0.01f, .label = "Max Scale Error", .group = kQuantization)
    FIELD(float, m_flIkRotation_MaxQuantizationError, 0.01f, .label = "Max IK Rotation Error", .group = kQuantization)
    FIELD(float, m_flIkTranslation_MaxQuantizationError, 0.1f, .label = "Max IK Translation Error",
          .group = kQuantization)
    FIELD(CUtlString, m_baseSequence, {}, .label = "Base Sequence", .group = "+Base Pose",
          .metadata = {{"MPropertyAttributeChoiceName", "Sequence"}})
    FIELD(int32_t, m_nBaseSequenceFrame, 0, .label = "Base Sequence Frame", .group = "+Base Pose")
    FIELD(Selection, m_boneSelectionMode, Selection::CaptureSelectedBones, .label = "Bone Selection Mode",
          .group = "+Bones", .changed = CHANGED(2))
    FIELD(CUtlVector<BoneDemoCaptureSettings_t>, m_bones, {}, .label = "Bones", .group = "+Bones",
          .state = STATE(self.m_boneSelectionMode == Selection::CaptureSelectedBones ? Editable : Hidden))
    FIELD(CUtlVector<IKDemoCaptureSettings_t>, m_ikChains, {}, .label = "IK Chains")
    END_FIELDS
};
