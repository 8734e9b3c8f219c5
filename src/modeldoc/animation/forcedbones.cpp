/*
 * Registers the markup nodes that override a bone's transform, spin or scale, and gives them their
 * behaviour in the editor. The node table at the top ties each type name to its class, base, icon
 * and description. Below it, nodes with a bone name share one routine for their display text, and
 * both position nodes share one description of their viewport helper. The two scale range nodes
 * inherit their wizard step from a common abstract base. Nothing here changes animation data: the
 * code describes, shows and checks the nodes, whose values live in the fields declared in the
 * header.
 */
#include "modeldoc/animation/forcedbones.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"

// How scales change over a range of frames.
#define SCALE_RANGE_DESCRIPTION                                                                                        \
    " over the specified frame range by lerping between two scale values.  Frames outside of the start and end frame " \
    "are left as they are.<br><center><img "                                                                           \
    "src='game:tools/images/modeldoc_editor/docs_anim_force_bone_scale_lerp.png' "                                     \
    "/></center><br>The scale is the start scale at the start frame, lerps to the peak scale by the peak frame, "      \
    "stays "                                                                                                           \
    "there until the tail frame and lerps back to the start scale by the end frame.<br>Force bone scale nodes are "    \
    "processed in the order they appear under the animation file node, so where frame ranges overlap a later one "     \
    "overwrites the data of earlier ones."
// The compiler joins the two adjacent literals, so this text has to end without a space: the range
// text brings its own.
#define BONE_SCALE_DESCRIPTION "Overrides the bone scale of the specified bone" SCALE_RANGE_DESCRIPTION

// Fixes the base class to CModelDocAnimMarkupBase. The scale range nodes further down use
// MODEL_NODE directly, because one is abstract and the others derive from it.
#define FORCED_BONE(Type, Class, image, text)                                                                          \
    MODEL_NODE(Type, Class, CModelDocAnimMarkupBase, .icon = image, .description = text)
FORCED_BONE(AnimForceBonePosition, CModelDocAnimForceBonePosition, "animforceboneposition",
            "Force a single world-space bone transform")
FORCED_BONE(AnimForceBonePositionRange, CModelDocAnimForceBonePositionRange, "animforceboneposition",
            "Force a single world-space bone transform over a specified frame range")
FORCED_BONE(AnimForceBoneSpin, CModelDocAnimForceBoneSpin, "animforcebonespin",
            "Spin a bone around an axis of rotation. For quick procedural fans, propellers, etc")
FORCED_BONE(AnimForceBoneScale, CModelDocAnimForceBoneScale, "animforceboneposition",
            "Override bone scale information on an animation")
MODEL_NODE(AnimForceBoneScaleLerpBase, CModelDocAnimForceBoneScaleLerpBase, CModelDocAnimMarkupBase,
           .kind = MODELDOC_ABSTRACT, .description = BONE_SCALE_DESCRIPTION)
MODEL_NODE(AnimForceBoneScaleLerp, CModelDocAnimForceBoneScaleLerp, CModelDocAnimForceBoneScaleLerpBase,
           .icon = "animforceboneposition", .description = BONE_SCALE_DESCRIPTION)
MODEL_NODE(
    AnimForceBoneScaleSet, CModelDocAnimForceBoneScaleSet, CModelDocAnimForceBoneScaleLerpBase,
    .icon = "animforcebonescaleset",
    .description = "Overrides the bone scales of the bones in the specified bone scale list" SCALE_RANGE_DESCRIPTION)

static bool ShowBone(const CModelDocNode& node, const CUtlString& bone, CUtlString* text) {
    // A type name T and a bone "hip" give "T [hip]"; without a bone the brackets stay, empty.
    // `text` is written unchecked, so callers must pass a string.
    text->Format("%s [%s]", node.GetTypeName(), bone.Get());
    return true;
}
bool CModelDocAnimForceBonePosition::GetDisplayText(CUtlString* text, int) const {
    return ShowBone(*this, m_sBoneName, text);
}
bool CModelDocAnimForceBonePositionRange::GetDisplayText(CUtlString* text, int) const {
    return ShowBone(*this, m_sBoneName, text);
}
bool CModelDocAnimForceBoneSpin::GetDisplayText(CUtlString* text, int) const {
    return ShowBone(*this, m_sBoneName, text);
}
bool CModelDocAnimForceBoneScale::GetDisplayText(CUtlString* text, int) const {
    return ShowBone(*this, m_sBoneName, text);
}
bool CModelDocAnimForceBoneScaleLerp::GetDisplayText(CUtlString* text, int) const {
    return ShowBone(*this, m_sBoneName, text);
}

// "translation" and "rotation" are the field keys of both position classes, not member names. A
// key renamed in the header must be renamed here too, or the helper refers to a field that isn't
// there.
static constexpr const char* kPlaceHelper = R"({ transform = { origin_key = "translation" angles_key = "rotation" } })";
void CModelDocAnimForceBonePosition::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "locator_axis", HelperParameters(kPlaceHelper));
}
void CModelDocAnimForceBonePositionRange::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "locator_axis", HelperParameters(kPlaceHelper));
}

// Both scale range nodes inherit this, so they ask for their frames in the same way. The base
// class's version isn't called; this step is all that gets added here.
void CModelDocAnimForceBoneScaleLerpBase::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFrameRangeWizardStep(steps, "Specify the force bone scale frame range:")
        .SetMemberBool("prefer_full_timeline_default", true);
}

void CModelDocAnimForceBoneScaleSet::Validate(CModelDocErrorList& errors, int pass) const {
    // The base class sees every pass, while the checks below run in pass 1 alone, so that their
    // messages don't come once per pass.
    CModelDocAnimForceBoneScaleLerpBase::Validate(errors, pass);
    if (pass != 1) return;
    // An empty name doesn't end the check; the lookup below still runs.
    if (m_sScaleSetName.empty()) errors.ReportWarning(this, "No scale set specified");
    // Each step hands a null on to the next, so a missing document, a missing list and a missing
    // set all end in the one error below.
    const CModelDocNode* list = GetDocument() ? GetDocument()->FindSingletonNode("ScaleSetList") : nullptr;
    const CModelDocNode* scaleSet = list ? list->FindChildByName(m_sScaleSetName.Get(), true) : nullptr;
    // A child with the right name but another type is refused as well, since a name alone doesn't
    // make it a scale set.
    if (!scaleSet || !scaleSet->IsA("ScaleSet"))
        errors.ReportError(this, "Cannot find named scale set :: %s", m_sScaleSetName.Get());
}
