/*
 * Declares the layer, cycle and IK lock markup as field descriptions plus a wizard override for
 * each kind that asks something. The layer base holds the name of the animation to overlay, the
 * blend base adds the flags, and the two final blend layers add a range, one in frames and one in
 * cycles. Cycle override and IK lock derive straight from the markup base, since they overlay no
 * other animation.
 */
#pragma once
// Markup for models without an animation graph: other animations that play on top of one, and what drives them.

#include "modeldoc/animation/markup.h"

// Refers to the other animation by name, which is empty until one is picked.
class CModelDocAnimLayerBase : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocAnimLayerBase)
    FIELD(CUtlString, m_sAnimName, {}, .key = "anim_name", .label = "Anim Name", .editor = EDIT_ANIMATION)
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// Holds what both blend layers share, so the range is the part in which they differ.
class CModelDocAnimBlendLayerBase : public CModelDocAnimLayerBase {
public:
    // All flags are off in a new node.
    FIELDS(CModelDocAnimBlendLayerBase)
    FIELD(bool, m_bSpline, false, .key = "spline", .label = "Spline")
    FIELD(bool, m_bXFade, false, .key = "xfade", .label = "Crossfade")
    FIELD(bool, m_bNoBlend, false, .key = "no_blend", .label = "No Blend")
    FIELD(bool, m_bLocalSpace, false, .key = "local_space", .label = "Local Space")
    END_FIELDS
};

// Fades in from the start to the peak, and out from the tail to the end.
class CModelDocAnimBlendLayer final : public CModelDocAnimBlendLayerBase {
public:
    // The frames start at -1 until they are set. GetFrameMembers is not overridden, so
    // GetMarkupFrames returns 0 for this type and SetMarkupFrames changes nothing; the fields are
    // reached by their keys instead.
    FIELDS(CModelDocAnimBlendLayer)
    FIELD(int32_t, m_nStartFrame, -1, .key = "start_frame", .label = "Start Frame")
    FIELD(int32_t, m_nPeakFrame, -1, .key = "peak_frame", .label = "Peak Frame")
    FIELD(int32_t, m_nTailFrame, -1, .key = "tail_frame", .label = "Tail Frame")
    FIELD(int32_t, m_nEndFrame, -1, .key = "end_frame", .label = "End Frame")
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// The same over the range of a pose parameter.
class CModelDocAnimBlendLayerPoseParam final : public CModelDocAnimBlendLayerBase {
public:
    // With the defaults 0, 0, 1, 1 both fades have no length, so a new layer covers the whole
    // cycle at full influence.
    FIELDS(CModelDocAnimBlendLayerPoseParam)
    FIELD(CUtlString, m_sPoseParamName, {}, .key = "pose_param_name", .label = "Pose Param",
          .editor = EDIT_POSE_PARAMETER)
    FIELD(float, m_flStartCycle, 0, .key = "start_cycle", .label = "Start Cycle")
    FIELD(float, m_flPeakCycle, 0, .key = "peak_cycle", .label = "Peak Cycle")
    FIELD(float, m_flTailCycle, 1, .key = "tail_cycle", .label = "Tail Cycle")
    FIELD(float, m_flEndCycle, 1, .key = "end_cycle", .label = "End Cycle")
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// The implicit values 0 and 1 are repeated in the row table in layers.cpp, so a new enumerator in
// front would mislabel the others.
enum class AnimCycleType_t : int32_t { PoseToCycle, AutoCycle };
ENUM_INFO(AnimCycleType_t)

class CModelDocAnimCycleOverride final : public CModelDocAnimMarkupBase {
public:
    // The accepted types are listed one by one, so another type has to be added here as well as to
    // the enum and its rows.
    FIELDS(CModelDocAnimCycleOverride)
    FIELD(AnimCycleType_t, m_eCycleType, AnimCycleType_t::PoseToCycle, .key = "cycle_type", .label = "Cycle Type",
          .accept = LIMITED(AnimCycleType_t::PoseToCycle, AnimCycleType_t::AutoCycle))
    FIELD(CUtlString, m_sPoseParamName, {}, .key = "pose_param_name", .label = "Pose Param",
          .editor = EDIT_POSE_PARAMETER)
    END_FIELDS

    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// Keeps the end of an IK chain where it is while the animation plays.
class CModelDocAnimIkLockLocal final : public CModelDocAnimMarkupBase {
public:
    // The two weights are separate, so position can be held while rotation is left free, or the
    // other way round.
    FIELDS(CModelDocAnimIkLockLocal)
    FIELD(CUtlString, m_sIkChainName, {}, .key = "ik_chain_name", .label = "IkChain", .editor = EDIT_IK_CHAIN)
    FIELD(float, m_flTranslationWeight, 1, .key = "translation_weight", .label = "Translation Weight")
    FIELD(float, m_flRotationWeight, 1, .key = "rotation_weight", .label = "Rotation Weight")
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};
