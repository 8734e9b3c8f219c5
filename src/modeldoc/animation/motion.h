/*
 * Declares the markup nodes that loop, subtract, align, offset and extract or discard motion, all
 * derived from CModelDocAnimMarkupBase. They are mostly data: the fields say what to do, and the
 * few overrides serve the editor or renaming. Other animations and bones are given by name. The
 * set of frames used for motion extraction is a type of its own, with its storing and loading
 * functions in motion.cpp.
 */
#pragma once
// Markup that changes the motion of a whole animation: where it loops, what is subtracted from it, how it moves its
// root.

#include "mathlib/decl_types.h"
#include "modeldoc/animation/animation.h"
#include "modeldoc/animation/markup.h"

#include <set>

// --- Loops and deltas -----------------------------------------------------------------------------------

class CModelDocAnimSmoothLoop final : public CModelDocAnimMarkupBase {
public:
    // Both are whole numbers of frames and start at 0, which leaves no range to blend over until
    // they are set.
    FIELDS(CModelDocAnimSmoothLoop)
    FIELD(int32_t, m_nFramesFromStart, 0, .key = "frames_from_start", .label = "Frames From Start")
    FIELD(int32_t, m_nFramesFromEnd, 0, .key = "frames_from_end", .label = "Frames From End")
    END_FIELDS
};

class CModelDocAnimStartLoop final : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocAnimStartLoop)
    FIELD(int32_t, m_nStartLoopFrame, 0, .key = "start_loop_frame", .label = "Start Loop Frame")
    END_FIELDS
};

class CModelDocAnimSubtract final : public CModelDocAnimMarkupBase {
public:
    // The named animation is the one that is subtracted, not the one that changes. A pose equal to
    // the chosen frame comes out as no difference at all.
    FIELDS(CModelDocAnimSubtract)
    FIELD(CUtlString, m_sAnimName, {}, .key = "anim_name", .label = "Anim Name", .editor = EDIT_ANIMATION)
    FIELD(int32_t, m_nFrame, 0, .key = "frame", .label = "Frame")
    END_FIELDS
};

// Has the same fields and keys as CModelDocAnimSubtract. The space in which the frame is
// subtracted is chosen by the type of the node and not by a flag.
class CModelDocAnimSubtractModelSpace final : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocAnimSubtractModelSpace)
    FIELD(CUtlString, m_sAnimName, {}, .key = "anim_name", .label = "Anim Name", .editor = EDIT_ANIMATION)
    FIELD(int32_t, m_nFrame, 0, .key = "frame", .label = "Frame")
    END_FIELDS
};

// Going by the node's description, a value of 0, 3, 10 over three frames has the blend 0, 5, 10
// taken away and becomes 0, -2, 0. The first and last frames thus end with no difference.
class CModelDocAnimLinearDelta final : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocAnimLinearDelta)
    FIELD(bool, m_bSpline, false, .key = "spline", .label = "Spline")
    END_FIELDS
};

// --- Places ---------------------------------------------------------------------------------------------

// Puts a bone where it is in a frame of another animation.
class CModelDocAnimAlign final : public CModelDocAnimMarkupBase {
public:
    // A new node aligns along X and Y alone, with height and all rotations left as they are. Each
    // frame number can be edited only while the type beside it is Number. The types therefore mark
    // the shown attributes as dirty, so that a change of type reaches the state of the number.
    FIELDS(CModelDocAnimAlign)
    FIELD(bool, m_bAlignTX, true, .key = "align_tx", .label = "Align TX")
    FIELD(bool, m_bAlignTY, true, .key = "align_ty", .label = "Align TY")
    FIELD(bool, m_bAlignTZ, false, .key = "align_tz", .label = "Align TZ")
    FIELD(bool, m_bAlignRX, false, .key = "align_rx", .label = "Align RX")
    FIELD(bool, m_bAlignRY, false, .key = "align_ry", .label = "Align RY")
    FIELD(bool, m_bAlignRZ, false, .key = "align_rz", .label = "Align RZ")
    FIELD(ModelDocFrameReference_t, m_eAlignFrameType, {}, .key = "align_frame_type", .label = "Align Frame Type",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(int32_t, m_nFrame, 0, .key = "frame", .label = "Frame",
          .state = STATE(self.m_eAlignFrameType == ModelDocFrameReference_t::Number ? Editable : ReadOnly))
    FIELD(CUtlString, m_sAlignToAnimName, {}, .key = "align_to_anim", .label = "Align To Anim Name",
          .editor = EDIT_ANIMATION)
    FIELD(ModelDocFrameReference_t, m_eAlignToFrameType, {}, .key = "align_to_frame_type",
          .label = "Align To Frame Type", .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(int32_t, m_nAlignToFrame, 0, .key = "align_to_frame", .label = "Align To Frame",
          .state = STATE(self.m_eAlignToFrameType == ModelDocFrameReference_t::Number ? Editable : ReadOnly))
    FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

class CModelDocAnimOffset final : public CModelDocAnimMarkupBase {
public:
    // The rotation is a Vector and not a QAngle, so x is the turn around the X axis. In a QAngle
    // the first member is pitch, a turn around Y, and copying one into the other member by member
    // would mix up the axes.
    FIELDS(CModelDocAnimOffset)
    FIELD(Vector, m_vTranslation, {}, .key = "translation", .label = "Translation")
    FIELD(Vector, m_eRotation, {}, .key = "rotation_xyz", .label = "Euler XYZ") // degrees around each axis
    END_FIELDS
};

// --- The motion of the root -----------------------------------------------------------------------------

// Frames of an animation, each once and in their order.
struct AnimFrameSet_t {
    // The key is signed, so numbers below 0 can be held as well.
    std::set<int32_t> m_Frames;
    // Compares the frames one by one; sets filled in a different order are equal. Being defaulted,
    // it also covers members added later.
    bool operator==(const AnimFrameSet_t&) const = default;
};
// Has its body in motion.cpp, next to SaveValue and LoadValue for the same type.
void ChangeValue(AnimFrameSet_t& frames);
// Has to come before CModelDocExtractMotion, which uses the type in a field.
CUSTOM_TYPE(AnimFrameSet_t)

#define ANIM_MOTION_TYPES(ROW) ROW(Uniform, 0, "Uniform") ROW(Single, 1, "Single") ROW(Specified, 2, "Specified")
ENUM(AnimMotionType_t, int32_t, ANIM_MOTION_TYPES)

// The game moves the model as the root bone moves in the animation.
class CModelDocExtractMotion final : public CModelDocAnimMarkupBase {
public:
    // Declared without a length, which is enough to pass it as a pointer in the field below. Its
    // text is defined in motion.cpp, and sizeof works only after that definition.
    static const char kMotionTypeHelp[];

    // Movement over the ground, X and Y, is extracted by default; height and the turn around Z
    // have to be asked for. There are no switches for RX and RY. The motion type starts as
    // Uniform, the row numbered 0.
    FIELDS(CModelDocExtractMotion)
    FIELD(bool, m_bExtractTX, true, .key = "extract_tx", .label = "Extract TX")
    FIELD(bool, m_bExtractTY, true, .key = "extract_ty", .label = "Extract TY")
    FIELD(bool, m_bExtractTZ, false, .key = "extract_tz", .label = "Extract TZ")
    FIELD(bool, m_bExtractRZ, false, .key = "extract_rz", .label = "Extract RZ")
    FIELD(bool, m_bLinear, false, .key = "linear", .label = "Linear")
    FIELD(bool, m_bQuadratic, false, .key = "quadratic", .label = "Quadratic", .hidden = true)
    FIELD(CUtlString, m_sRootBoneName, {}, .key = "root_bone_name", .label = "Root Bone Name", .editor = EDIT_BONE)
    FIELD(AnimMotionType_t, m_eMotionType, {}, .key = "motion_type", .label = "Motion Type", .help = kMotionTypeHelp)
    // Where the motion may change, when its type is Specified.
    FIELD(AnimFrameSet_t, m_MotionSamples, {}, .key = "motion_samples", .flags = TOOLATTR_SAVED_WHEN_CHANGED)
    END_FIELDS
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ExtractMotionEditor"); }
};

// Some bones stay where they are in the first frame.
class CModelDocAnimDiscardMotion final : public CModelDocAnimMarkupBase {
public:
    // With every switch off, a new node discards nothing. With m_bDiscardTX on, a bone whose X
    // goes 2, 5, 9 gets 2, 2, 2, since the first frame is copied over the others.
    FIELDS(CModelDocAnimDiscardMotion)
    FIELD(bool, m_bDiscardTX, false, .key = "discard_tx", .label = "Discard X Translation")
    FIELD(bool, m_bDiscardTY, false, .key = "discard_ty", .label = "Discard Y Translation")
    FIELD(bool, m_bDiscardTZ, false, .key = "discard_tz", .label = "Discard Z Translation")
    FIELD(bool, m_bDiscardRX, false, .key = "discard_rx", .label = "Discard X Rotation")
    FIELD(bool, m_bDiscardRY, false, .key = "discard_ry", .label = "Discard Y Rotation")
    FIELD(bool, m_bDiscardRZ, false, .key = "discard_rz", .label = "Discard Z Rotation")
    FIELD(CUtlVector<CUtlString>, m_sBoneNames, {}, .key = "bone_names", .label = "Bone Names",
          .help =
              "Bones to discard the specified motion from.  If no bones are specified, motion is discarded from all "
              "root bones, i.e. bones without a parent.",
          .editor = EDIT_BONE)
    END_FIELDS
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
};
