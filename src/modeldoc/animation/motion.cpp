/*
 * Registers the nodes that change the motion of a whole animation and holds the few methods they
 * need beyond their fields. The aligning node fills in its creation wizard, and the node that
 * discards motion renames the bones in its list. The rest stores a set of frame numbers as a
 * KeyValues3 array and reads it back; the two functions must agree on that layout.
 */
#include "modeldoc/animation/motion.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/nameremap.h"

// The first argument is the name of the node and need not match the class: DiscardMotion stands
// for CModelDocAnimDiscardMotion. The third has to be the class's real base, here the common one
// for markup.
MODEL_NODE(AnimSmoothLoop, CModelDocAnimSmoothLoop, CModelDocAnimMarkupBase, .icon = "animsmoothloop",
           .description = "Finds the difference between the last frame and the first frame in the animation and blends "
                          "that difference across the boundary.The specified range is from some negative value( number "
                          "of frames back from the last frame ) to 0, and from 0 to some positive number of frames "
                          "after the first frame.  This is useful when building a looping animation out of a portion "
                          "of a non - looping animation, or even cleaning up a animation that is supposed to loop but "
                          "has a slight hitch.")
MODEL_NODE(AnimStartLoop, CModelDocAnimStartLoop, CModelDocAnimMarkupBase, .icon = "animstartloop",
           .description = "Resets the starting frame of a looping animation.  This is useful when mixing multiple "
                          "animations and the animations need to all run together in phase, but the source animations "
                          "don't match.")
MODEL_NODE(AnimSubtract, CModelDocAnimSubtract, CModelDocAnimMarkupBase, .icon = "animsubtract",
           .description = "Subtracts a frame of the specified animation from all frames of this animation.")
MODEL_NODE(AnimSubtractModelSpace, CModelDocAnimSubtractModelSpace, CModelDocAnimMarkupBase, .icon = "animsubtract",
           .description = "Subtracts a frame of the specified animation from all frames of this animation in model "
                          "space.")
MODEL_NODE(AnimLinearDelta, CModelDocAnimLinearDelta, CModelDocAnimMarkupBase, .icon = "animlineardelta",
           .description = "Subtracts a linear blend of the first and last frames of the animation from itself.")
MODEL_NODE(AnimAlign, CModelDocAnimAlign, CModelDocAnimMarkupBase, .icon = "animalign", .description = "AlignTo")
MODEL_NODE(AnimOffset, CModelDocAnimOffset, CModelDocAnimMarkupBase, .icon = "animoffset",
           .description = "Transforms the animation by the specified values")
MODEL_NODE(ExtractMotion, CModelDocExtractMotion, CModelDocAnimMarkupBase, .icon = "extractmotion",
           .description = "Specify that root motion should be extracted from this animation, if no root bone is "
                          "specified, the first bone without a parent is used")
MODEL_NODE(DiscardMotion, CModelDocAnimDiscardMotion, CModelDocAnimMarkupBase, .icon = "anim_discard_motion",
           .description = "Specifies that the specified motion should be removed from the specified bones.  If no "
                          "bones are specified, motion is discarded from all root bones, i.e. bones without a parent.  "
                          "Motion is discarded for the specified channels by copying the first frame over all frames "
                          "of the specified motion.")

ENUM_ROWS(AnimMotionType_t, ANIM_MOTION_TYPES, .anyCase = true)
constinit const char CModelDocExtractMotion::kMotionTypeHelp[] =
    "Specify the motion type.  Choices are as follows: <br>\n\t<b>Single</b>: Extract motion from the first frame of "
    "the animation.<br>\n\t<b>Uniform</b>: Extract motion from every frame in the animation.<br>\n\t<b>Specified</b>: "
    "Specify the frame ranges with which to extract motion.<br>\n\t";

void CModelDocAnimAlign::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // The texts "align_to_anim" here and "bone" below are keys of fields in CModelDocAnimAlign.
    // Nothing ties them together at compile time, so a key changed in the header has to be changed
    // here too.
    AddAttributePickerWizardStep(steps, "Pick the animation to align to:", "align_to_anim", REFERENCE_ANIMATION, false);
    AddAttributePickerWizardStep(steps, "Pick the bone to align:", "bone", REFERENCE_BONE, false);
}

// The bones are a list of strings, which this override renames itself; what the base class refers
// to is left to the base.
bool CModelDocAnimDiscardMotion::RemapReferences(const CModelDocNameRemapTable& table) {
    const bool any = table.RemapStringList(m_sBoneNames, this);
    // The base call stands on the left of || so that it runs even when a bone was renamed. With
    // any first, a true value would skip it and leave the base's references under their old names.
    return CModelDocAnimMarkupBase::RemapReferences(table) || any;
}

// --- Sets of frames -------------------------------------------------------------------------------------

void SaveValue(const AnimFrameSet_t& frames, KeyValues3& stored, CKV3TransferSaveContext&) {
    // The array gets its full length first, because the loop fills elements by index. An empty set
    // gives an array of length 0.
    stored.SetArrayElementCount(int(frames.m_Frames.size()));
    int i = 0;
    // A std::set is walked in rising order, so 5 and -2 are stored as -2, 5 whatever the order in
    // which they were added.
    for (const int32_t frame : frames.m_Frames) stored.GetArrayElement(i++)->SetInt(frame, KV3SpecificType::Int32);
}

void LoadValue(AnimFrameSet_t& frames, const KeyValues3& stored, CKV3TransferLoadContext&) {
    // Without this, frames already in the set would mix with the stored ones.
    frames.m_Frames.clear();
    // The set sorts and drops repeats: a stored array of 7, 3, 3 loads as 3 and 7, and saving it
    // again writes two elements.
    for (int i = 0; i < stored.GetArrayElementCount(); ++i) frames.m_Frames.insert(stored.GetArrayElement(i)->GetInt());
}

// Adds to the frames that are there and replaces none. A set that already has 5 grows by one
// frame, and one with both numbers stays as it was.
void ChangeValue(AnimFrameSet_t& frames) { frames.m_Frames.insert({-2, 5}); }
