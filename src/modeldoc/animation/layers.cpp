/*
 * Registers the markup that layers animations without an animation graph, and builds the questions
 * asked when such a node is created. A derived wizard either calls a base version first, which
 * puts the base's questions in front, or leaves it out to drop them. Each picker step names the
 * field it is for by its key, so those strings have to match the keys declared in layers.h.
 */
#include "modeldoc/animation/layers.h"

#include "modeldoc/animation/animgraph.h"
#include "modeldoc/editorsupport.h"

#include <algorithm>

// The concrete types below all carry REPLACED_BY_ANIMGRAPH in their forced traits, which
// CModelDocAnimMarkupBase::Validate tests before it warns. A new kind without that trait gets no
// warning. The plain nodes have no class of their own and name their base type as a string.
MODEL_NODE(AnimLayerBase, CModelDocAnimLayerBase, CModelDocAnimMarkupBase, .kind = MODELDOC_ABSTRACT,
           .description = "An animation to composite over top of this animation.  The cycle of the composited "
                          "animation will be the same as this animation.")
PLAIN_MODEL_NODE(AnimAddLayer, "AnimLayerBase", .icon = "addlayer",
                 .description = "An animation to composite overtop of this animation.  The cycle of the composited "
                                "animation will be the same as this animation.\nShould not be used with AnimGraph",
                 .forcedTraits = REPLACED_BY_ANIMGRAPH)
MODEL_NODE(AnimBlendLayerBase, CModelDocAnimBlendLayerBase, CModelDocAnimLayerBase, .kind = MODELDOC_ABSTRACT,
           .description = "Base class for BlendLayers which are animations which composite overtop of another "
                          "animation.\nShould not be used with AnimGraph.")
MODEL_NODE(AnimBlendLayer, CModelDocAnimBlendLayer, CModelDocAnimBlendLayerBase, .icon = "blendlayer",
           .description = "An animation to composite overtop of this animation.  Various parameters control the "
                          "composite.\nShould not be used with AnimGraph.",
           .forcedTraits = REPLACED_BY_ANIMGRAPH)
MODEL_NODE(AnimBlendLayerPoseParam, CModelDocAnimBlendLayerPoseParam, CModelDocAnimBlendLayerBase,
           .icon = "blendlayerposeparam",
           .description = "An animation to composite overtop of its parent animation.  The cycle of this animation is "
                          "driven by a pose parameter.\nShould not be used with AnimGraph.",
           .forcedTraits = REPLACED_BY_ANIMGRAPH)
PLAIN_MODEL_NODE(AnimAutoLayer, "AnimMarkupBase", .icon = "autolayer",
                 .description = "An animation which always plays as a layer on top of everything.\nShould not be used "
                                "with AnimGraph.\n",
                 .forcedTraits = REPLACED_BY_ANIMGRAPH)
MODEL_NODE(AnimCycleOverride, CModelDocAnimCycleOverride, CModelDocAnimMarkupBase, .icon = "cycleoverride",
           .description = "Changes how the cycle time is computed.  Mainly used with autolayer.\nShould not be used "
                          "with AnimGraph.",
           .forcedTraits = REPLACED_BY_ANIMGRAPH)
MODEL_NODE(AnimIkLockLocal, CModelDocAnimIkLockLocal, CModelDocAnimMarkupBase, .features = FEATURE_ANIMGRAPH,
           .parents = {"AnimFile"}, .icon = "animiklocklocal",
           .description = "Keep track of the position/orientation of the specific chain before the sequence is "
                          "applied, then after it's applied, do a local IK rule to move it back into "
                          "position/orientation. The weights are floating point values form 0.0 to 1.0, if both are 0 "
                          "this node does nothing.\nShould not be used with AnimGraph.",
           .forcedTraits = REPLACED_BY_ANIMGRAPH)

static constexpr EnumRow kCycleTypes[] = {{0, "Pose To Cycle", "Pose To Cycle"}, {1, "Auto Cycle", "Auto Cycle"}};
// The numbers in the rows have to equal the enumerators in layers.h: 0 is PoseToCycle and 1 is
// AutoCycle. The texts contain spaces, so they differ from the enumerators' names. Being
// constinit, the table is ready before any dynamic initialization runs.
constinit const EnumInfo enumInfo_AnimCycleType_t{
    "AnimCycleType_t", sizeof(AnimCycleType_t), kCycleTypes, {.anyCase = true}};

// --- What a user is asked -------------------------------------------------------------------------------

void CModelDocAnimLayerBase::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Does not call the markup base, so the general frame range question is left out for layers;
    // the blend layers add a range of their own.
    AddAttributePickerWizardStep(steps, "Pick the animaton to overlay:", "anim_name", REFERENCE_ANIMATION, false);
}

void CModelDocAnimBlendLayer::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Asks for the animation first, then for the frames within it.
    CModelDocAnimLayerBase::GetCreationWizardSteps(steps);
    // The order is start, peak, tail, end, as in the rest of the markup code.
    AddFrameRangeWizardStep(
        steps, "Pick the influence frame range:", {"start_frame", "peak_frame", "tail_frame", "end_frame"});
}

void CModelDocAnimBlendLayerPoseParam::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Same first question as the other layers; the pose parameter comes next, before the range
    // that is expressed in its terms.
    CModelDocAnimLayerBase::GetCreationWizardSteps(steps);
    AddAttributePickerWizardStep(steps,
                                 "Pick the pose parameter that will drive the cycle:",
                                 "pose_param_name",
                                 REFERENCE_POSE_PARAMETER,
                                 false);
    // These keys belong to float fields that hold cycles, not whole frames, and this is the one
    // range step here that passes true at the end.
    AddFrameRangeWizardStep(
        steps, "Pick the influence frame range:", {"start_cycle", "peak_cycle", "tail_cycle", "end_cycle"}, true);
}

void CModelDocAnimCycleOverride::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Unlike the layers, this keeps the general frame range question of the markup base.
    CModelDocAnimMarkupBase::GetCreationWizardSteps(steps);
    // No step asks for the cycle type, so a new node keeps PoseToCycle, the type that needs this
    // parameter.
    AddAttributePickerWizardStep(steps,
                                 "Pick the pose param that will drive the animation cycle:",
                                 "pose_param_name",
                                 REFERENCE_POSE_PARAMETER,
                                 false);
}

void CModelDocAnimIkLockLocal::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // Only the chain is asked for. There is no frame range to pick, and both weights keep their
    // default of 1.
    AddAttributePickerWizardStep(steps, "Pick the IK Chain to lock:", "ik_chain_name", REFERENCE_IK_CHAIN, false);
}
