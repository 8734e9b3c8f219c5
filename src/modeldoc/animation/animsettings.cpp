/*
 * Registers five small kinds of node and gives them what their field tables can't express: labels,
 * list buttons, a wizard step, long help texts and output for the compiled model. The order list
 * is edited through buttons whose ids come from shared list code. The node for game keys keeps its
 * text unparsed and parses it anew in each method that needs it. Its Validate and
 * WriteModelKeyValues therefore have to apply the same test, so that what the one leaves out the
 * other warns about.
 */
#include "modeldoc/animation/animsettings.h"

#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "morv0/keyvalues.h"
#include "morv0/kv3text.h"

MODEL_NODE(ActivityModifier, CModelDocActivityModifier, CModelDocAnimMarkupBase, .icon = "activitymodifier",
           .description = "An extra string and weight to apply to the primary activity assigned to an animation",
           .traits = MODELDOC_TRAIT_3)
MODEL_NODE(AnimGameplayTiming, CModelDocAnimGameplayTiming, CModelDocNode, .parents = {"AnimFile"},
           .icon = "animgameplaytiming")
MODEL_NODE(AnimOrder, CModelDocAnimOrder, CModelDocNode, .features = FEATURE_TREL, .parents = {"AnimationList"},
           .icon = "animorder", .description = "Controls the order of sequences in the compiled model")
ENUM_ROWS(AclCompressionLevel_t, ACL_COMPRESSION_LEVELS, .anyCase = true,
          .fallback = int(AclCompressionLevel_t::medium))
MODEL_NODE(AclParameters, CModelDocAclParameters, CModelDocNode, .features = FEATURE_ACL,
           .parents = {"AnimationList", "AnimMarkupTarget"}, .icon = "acl",
           .description = "Parameters which control the ACL compression for animation.")
MODEL_NODE(RawGameKeys, CModelDocRawGameKeys, CModelDocGameData, .parents = {"AnimMarkupTarget"},
           .icon = "generic_game_keys")

bool CModelDocActivityModifier::GetDisplayText(CUtlString* text, int) const {
    *text = GetTypeName();
    // An activity named "run" gives the type name, a space and "run". Without a name the type
    // stands alone, with no space behind it.
    if (!m_sActivityName.empty()) *text += " " + m_sActivityName;
    return true;
}

bool CModelDocAnimGameplayTiming::GetDisplayText(CUtlString* text, int) const {
    // Returns before text is touched, so a node without an identifier leaves the caller's text as
    // it was.
    if (m_strGameplayIdentifier.empty()) return false;
    text->Format("%s: \"%s\"", GetTypeName(), m_strGameplayIdentifier.Get());
    return true;
}

// --- The order of animations ----------------------------------------------------------------------------

void CModelDocAnimOrder::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // The string is the .key of m_animOrder, so the two have to be renamed together.
    AddListContentWizardStep(steps, "anim_order", REFERENCE_ANIMATION);
}

// The ids of these shared buttons are the LIST_BUTTON values that ExecuteCustomButton compares
// with.
void CModelDocAnimOrder::GetCustomButtons(CUtlVector<Button_t>& buttons) const { buttons = GetListButtons(); }

bool CModelDocAnimOrder::ExecuteCustomButton(int id) {
    // The test for an empty list keeps a second click on the clear button from setting the field
    // again.
    if (id == LIST_BUTTON_CLEAR && !m_animOrder.empty()) Set(&CModelDocAnimOrder::m_animOrder, {});
    // Only the populate button gives false, as nothing here fills the list. Every other id gives
    // true, even when there was nothing to clear.
    return id != LIST_BUTTON_POPULATE;
}

// --- Compression ----------------------------------------------------------------------------------------

constinit const char CModelDocAclParameters::kLevelHelp[] =
    "Applies to skeletal animation only.<br><br>Specify how aggressively to attempt to reduce the memory footprint. "
    "Higher levels will try more permutations and bit rates. The higher the level, the slower the compression but the "
    "smaller the memory footprint. <br><b>NOTE</b>: Currently lowest, low and medium are all equivalent.";
constinit const char CModelDocAclParameters::kDistanceHelp[] =
    "Applies to skeletal animation only.<br><br>See the ACL documentation on skeletons. The error metric measures the "
    "error of a virtual vertex at this distance from the bone, in object space. The distance should enclose most "
    "visible vertices skinned to the bone: all vertices up to it keep an error below the error threshold.<br><br>About "
    "3 cm, or 1 inch in game units, gives cinematic quality for most characters. Finger tips and facial bones need "
    "less.<br><br><b>NOTE</b>: Errors accumulate down the hierarchy, so parents need a higher accuracy than their leaf "
    "bones.";
// 0.01 cm divided by 2.54 is about 0.0039 inches, which the text and the default of
// m_flErrorThreshold round to 0.004. Change both together.
constinit const char CModelDocAclParameters::kErrorHelp[] =
    "Applies to skeletal animation only.<br><br>See the ACL documentation on compressing a raw clip. The error "
    "threshold "
    "works with the error metric and the virtual vertex distance to guarantee a quality. The default of 0.01 cm, or "
    "0.004 inches in game units, is safe and shouldn't need to be changed unless other units are used.<br><br>Visible "
    "artefacts usually mean that the virtual vertex distance isn't conservative enough for the bones concerned.";
// Two fields show this text, m_flTracksPrecision and m_flTracksConstantThreshold, so an edit here
// changes the help of both.
constinit const char CModelDocAclParameters::kPrecisionHelp[] =
    "Applies to morph animation only.<br><br>This is the per component precision threshold to try and attain when "
    "optimizing the bit rate. If the error is below the precision threshold, we will remove bits until we reach it "
    "without exceeding it. If the error is above the precision threshold, we will add more bits until we lower it "
    "underneath.";

// --- Keys for the game ----------------------------------------------------------------------------------

void CModelDocRawGameKeys::WriteModelKeyValues(KeyValues3& keyValues) const {
    KeyValues3 parsed;
    CUtlString error;
    // The text is parsed into a value of its own, so text that fails leaves keyValues untouched.
    // The error is dropped here because Validate reports it.
    if (m_ModelSubkey.empty() || m_sKeyValueText.empty() || !LoadKV3Text_NoHeader(&parsed, &error, m_sKeyValueText))
        return;
    // A member that already has this name is reused, so two nodes with the same subkey write to
    // the same place.
    keyValues.FindOrCreateMember(m_ModelSubkey)->CopyFrom(parsed);
}

// Warns only when both fields are filled and the text doesn't parse. A node with either field
// empty writes nothing either, but gets no warning.
void CModelDocRawGameKeys::Validate(CModelDocErrorList& errors, int) const {
    KeyValues3 parsed;
    CUtlString error;
    if (!m_ModelSubkey.empty() && !m_sKeyValueText.empty() && !LoadKV3Text_NoHeader(&parsed, &error, m_sKeyValueText))
        errors.ReportWarning(this, "The compiled model won't have these game keys: %s", error.Get());
}

// The label is the name of the first key in the text. Text that parses but holds no key also gives
// "{error}", because front() needs an element.
bool CModelDocRawGameKeys::GetDisplayText(CUtlString* text, int) const {
    KeyValues parsed("");
    CUtlString error;
    const bool isValid =
        parsed.LoadFromBuffer("CModelDocRawGameKeys", m_sKeyValueText, &error) && !parsed.SubKeys().empty();
    *text = isValid ? parsed.SubKeys().front().GetName() : "{error}";
    return true;
}
