/*
 * Declares the data of markup nodes that force a bone's transform, spin or scale, either on a
 * whole animation, on one frame or over a range of frames. The FIELD rows define each member
 * together with its default, its key and how the editor shows it, so the key is what other code
 * and helpers refer to. Nodes that depend on frames hand pointers to their frame members to the
 * base class through GetFrameMembers, which lets code that knows only the base reach them. The
 * nodes for scale ranges share their four frames through an abstract base and add only what is
 * scaled and by how much.
 */
#pragma once
// Markup that gives a bone another place or size than the animation does.

#include "mathlib/decl_types.h"
#include "modeldoc/animation/markup.h"

// Has no frame fields and so doesn't override GetFrameMembers, unlike the other classes here.
class CModelDocAnimForceBonePosition final : public CModelDocAnimMarkupBase {
public:
    // The viewport helper made in CreateHelpers finds the place and the angles by the keys
    // "translation" and "rotation", so these must stay in step with it.
    FIELDS(CModelDocAnimForceBonePosition)
    FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(Vector, m_vTranslation, {}, .key = "translation", .label = "Translation")
    FIELD(QAngle, m_angRotation, {}, .key = "rotation", .label = "Rotation")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // The implementation ignores the column and gives the same text for all of them.
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// The position node with a frame range added. Its first three fields repeat the keys of
// CModelDocAnimForceBonePosition, which is why one helper description serves both.
class CModelDocAnimForceBonePositionRange final : public CModelDocAnimMarkupBase {
public:
    // All four frames default to 0, so a new node covers no more than frame 0 until they are set.
    FIELDS(CModelDocAnimForceBonePositionRange)
    FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(Vector, m_vTranslation, {}, .key = "translation", .label = "Translation")
    FIELD(QAngle, m_angRotation, {}, .key = "rotation", .label = "Rotation")
    FIELD(int32_t, m_nStartFrame, 0, .key = "start_frame", .label = "Start Frame Number")
    FIELD(int32_t, m_nPeakFrame, 0, .key = "peak_frame", .label = "Peak Frame Number")
    FIELD(int32_t, m_nTailFrame, 0, .key = "tail_frame", .label = "Tail Frame Number")
    FIELD(int32_t, m_nEndFrame, 0, .key = "end_frame", .label = "End Frame Number")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    // The pointers lead into this node, so whoever holds them can change the frames, and they are
    // valid only as long as the node lives. A frame field added to the class has to be listed here
    // too, or code that works through the base won't see it.
    CUtlVector<int32_t*> GetFrameMembers() override {
        return {&m_nStartFrame, &m_nPeakFrame, &m_nTailFrame, &m_nEndFrame};
    }
};

// Turns a bone about an axis that can be tilted by an offset, within its own four frames. It has
// no viewport helper of its own.
class CModelDocAnimForceBoneSpin final : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocAnimForceBoneSpin)
    FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(float, m_flSpinDegrees, 0, .key = "spin_degrees", .label = "Spin Degrees")
    FIELD(QAngle, m_angLocalAxisOfRotationOffset, {}, .key = "local_axis_rotation_offset",
          .label = "Offset Axis of Rotation")
    FIELD(int32_t, m_nStartFrame, 0, .key = "start_frame", .label = "Start Frame Number")
    FIELD(int32_t, m_nPeakFrame, 0, .key = "peak_frame", .label = "Peak Frame Number")
    FIELD(int32_t, m_nTailFrame, 0, .key = "tail_frame", .label = "Tail Frame Number")
    FIELD(int32_t, m_nEndFrame, 0, .key = "end_frame", .label = "End Frame Number")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    // Lists the frames in the order start, peak, tail, end, as the other range nodes do.
    CUtlVector<int32_t*> GetFrameMembers() override {
        return {&m_nStartFrame, &m_nPeakFrame, &m_nTailFrame, &m_nEndFrame};
    }
};

// --- Sizes ----------------------------------------------------------------------------------------------

class CModelDocAnimForceBoneScale final : public CModelDocAnimMarkupBase {
public:
    // The scale defaults to 1, the unit scale; 0 would shrink the bone to a point.
    FIELDS(CModelDocAnimForceBoneScale)
    FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(int32_t, m_nFrame, 0, .key = "frame", .label = "Frame Number")
    FIELD(float, m_flScale, 1, .key = "scale", .label = "Scale")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    // A list of one, as this node concerns a single frame and has no range.
    CUtlVector<int32_t*> GetFrameMembers() override { return {&m_nFrame}; }
};

// Scales change from the start to the peak, and back from the tail to the end. Other frames stay as they are.
class CModelDocAnimForceBoneScaleLerpBase : public CModelDocAnimMarkupBase {
public:
    // With frames 10, 20, 30 and 40, a start scale of 1 and a peak scale of 2, frame 15 gets 1.5,
    // frames 20 to 30 get 2, frame 35 gets 1.5 again, and frames 9 and 41 keep what they had. The
    // scales themselves come from the derived classes.
    FIELDS(CModelDocAnimForceBoneScaleLerpBase)
    FIELD(int32_t, m_nStartFrame, 0, .key = "start_frame", .label = "Start Frame Number",
          .help = "At this frame the scale is the start scale, and from here to the peak frame it lerps to the peak "
                  "scale.  Frames before it are left as they are.")
    FIELD(int32_t, m_nPeakFrame, 0, .key = "peak_frame", .label = "Peak Frame Number",
          .help = "Between the start frame and this one the scale lerps from the start scale to the peak scale, which "
                  "it keeps until the tail frame.")
    FIELD(int32_t, m_nTailFrame, 0, .key = "tail_frame", .label = "Tail Frame Number",
          .help = "Between the peak frame and this one the scale is the peak scale.  From here to the end frame it "
                  "lerps back to the start scale.")
    FIELD(int32_t, m_nEndFrame, 0, .key = "end_frame", .label = "End Frame Number",
          .help = "At this frame the scale is the start scale again.  Frames after it are left as they are.")
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

protected:
    // Stands in the base so that both derived nodes expose the same four frames without repeating
    // them.
    CUtlVector<int32_t*> GetFrameMembers() override {
        return {&m_nStartFrame, &m_nPeakFrame, &m_nTailFrame, &m_nEndFrame};
    }
};

// The variant for one bone, with both scales stored in the node itself.
class CModelDocAnimForceBoneScaleLerp final : public CModelDocAnimForceBoneScaleLerpBase {
public:
    // Both scales default to 1. That isn't the same as having no node: inside the range the bone's
    // scale is still overwritten, with 1.
    FIELDS(CModelDocAnimForceBoneScaleLerp)
    FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name",
          .help = "The name of the bone whose scale value is overwritten.", .editor = EDIT_BONE)
    FIELD(float, m_flStartScale, 1, .key = "start_scale", .label = "Start Scale", .help = "The starting scale value.")
    FIELD(float, m_flPeakScale, 1, .key = "peak_scale", .label = "Peak Scale", .help = "The peak scale value.")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// The bones and scales of a ScaleSet.
class CModelDocAnimForceBoneScaleSet final : public CModelDocAnimForceBoneScaleLerpBase {
public:
    // Stores just the name of the set, not its contents, so a set that is renamed or removed
    // leaves this node pointing at nothing. Validate looks the name up below the document's
    // ScaleSetList and reports an error when it finds no ScaleSet.
    FIELDS(CModelDocAnimForceBoneScaleSet)
    FIELD(CUtlString, m_sScaleSetName, {}, .key = "scale_set", .label = "Scale Set",
          .help = "The name of the scale set which will be applied to the animation at compile time.",
          .editor = EDIT_SCALE_SET)
    END_FIELDS
    void Validate(CModelDocErrorList& errors, int pass) const override;
};
