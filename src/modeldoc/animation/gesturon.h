/*
 * Declares the markup that tells the facial-animation tool how to treat an animation. An empty
 * base gives the two kinds a common type, one holding a key type with its frames and the other a
 * folder name. The classes hold data only, described through field macros.
 */
#pragma once
// What the facial-animation tool needs to know about gestures and postures.

#include "modeldoc/node.h"

// Adds no fields; the allowed parents are set where this type is registered, and the rows of the
// derived kinds name none.
class CModelDocGesturonMarkupBase : public CModelDocNode {
public:
    FIELDS(CModelDocGesturonMarkupBase)
    END_FIELDS
};

// The numbers are the enum's values: posture is 0, yet a new keys node starts as gesture, which is
// 1.
#define GESTURON_KEY_TYPES(ROW) ROW(posture, 0, "Posture") ROW(gesture, 1, "Gesture")
ENUM(GesturonKeyType_t, int32_t, GESTURON_KEY_TYPES)

// The frames between which the tool plays and loops the animation.
class CModelDocGesturonKeys final : public CModelDocGesturonMarkupBase {
public:
    // The frame fields start at -1, which lies before frame 0. Keys differ from member names, so
    // m_nInFrame goes by "entry" and m_nOutFrame by "exit".
    FIELDS(CModelDocGesturonKeys)
    FIELD(GesturonKeyType_t, m_eKeyType, GesturonKeyType_t::gesture, .key = "key_type", .label = "Type",
          .help = "Type of gesturon keys, Gesture or Posture", .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(int32_t, m_nInFrame, -1, .key = "entry", .label = "InFrame",
          .help = "InFrame frame, also called \"apex\" and \"in\", can be aliased via \"entrytag\" in sequence KV")
    FIELD(int32_t, m_nAccentFrame, -1, .key = "accent", .label = "Accent",
          .help = "Accent frame of the gesture/posture, unused")
    FIELD(int32_t, m_nLoopStartFrame, -1, .key = "start_loop", .label = "Start Loop",
          .help = "Frame where looping starts, also called \"loop\", can be aliased via \"startloop\" in sequence KV")
    FIELD(int32_t, m_nLoopEndFrame, -1, .key = "end_loop", .label = "End Loop",
          .help = "Frame where looping ends, also called \"endloop\" and \"end\", can be aliased via \"endloop\" in "
                  "sequence KV")
    FIELD(int32_t, m_nOutFrame, -1, .key = "exit", .label = "Exit",
          .help = "Frame where looping ends, also called \"end\" and \"out\", can be aliased via \"exittags\" in "
                  "sequence KV")
    FIELD(int32_t, m_nThumbnailFrame, -1, .key = "thumbnail_frame", .label = "Thumbnail",
          .help = "Frame to be used at the thumbnail pose in Gesturon")
    END_FIELDS
};

// The folder that the tool shows the animation in.
class CModelDocGesturonMarkupFolder final : public CModelDocGesturonMarkupBase {
public:
    // The folder is plain text and starts empty.
    FIELDS(CModelDocGesturonMarkupFolder)
    FIELD(CUtlString, m_sFolderName, {}, .key = "folder_name", .label = "Gesturon Folder Name")
    END_FIELDS
};
