/*
 * Registers the constraint nodes and works out which bones a constraint reads and moves. Nothing
 * is cached: each call walks the input and output nodes below the constraint, so the answer
 * follows edits at once. GetOutputs is the one source for both the list of moved bones and the
 * text shown for a constraint. The inputs and outputs themselves add helpers and a short text, and
 * the arrays at the end supply the choices for fields declared in the header.
 */
#include "modeldoc/constraints/animconstraints.h"

#include "common/names.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/modeldoc.h"

// The kinds of constraints name this list as their parent, while inputs and outputs name the
// abstract AnimConstraintBase, from which the kinds derive.
PLAIN_MODEL_NODE(AnimConstraintList, "Node", .kind = MODELDOC_SINGLETON, .parents = {"RootNode"},
                 .icon = "anim_constraint_list")
MODEL_NODE(AnimConstraintBase, CModelDocAnimConstraintBase, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .icon = "anim_constraint_base")

#define IN_CONSTRAINT(Type, Class, image, text)                                                                        \
    MODEL_NODE(Type, Class, CModelDocNode, .parents = {"AnimConstraintBase"}, .icon = image, .description = text)
IN_CONSTRAINT(AnimConstraintBoneInput, CModelDocAnimConstraintBoneInput, "anim_constraint_bone_input",
              "animation constraint slave")
IN_CONSTRAINT(AnimConstraintAttachmentInput, CModelDocAnimConstraintAttachmentInput, "anim_constraint_attachment_input",
              "animation constraint attachment input")
IN_CONSTRAINT(AnimConstraintSlave, CModelDocAnimConstraintSlave, "anim_constraint_output", "animation constraint slave")

#define CONSTRAINT(Type, Class, image, text)                                                                           \
    MODEL_NODE(Type,                                                                                                   \
               Class,                                                                                                  \
               CModelDocAnimConstraintBase,                                                                            \
               .parents = {"AnimConstraintList"},                                                                      \
               .icon = image,                                                                                          \
               .description = text)
CONSTRAINT(AnimConstraintAim, CModelDocAnimConstraintAim, "anim_constraint_aim", "animation constraint aim")
CONSTRAINT(AnimConstraintParent, CModelDocAnimConstraintParent, "anim_constraint_parent", "animation constraint parent")
CONSTRAINT(AnimConstraintTwist, CModelDocAnimConstraintTwist, "anim_constraint_twist", "animation constraint twist")
CONSTRAINT(AnimConstraintTiltTwist, CModelDocAnimConstraintTiltTwist, "anim_constraint_tilt_twist",
           "animation constraint tilt twist")
CONSTRAINT(AnimConstraintMorph, CModelDocAnimConstraintMorph, "anim_constraint_morph", "animation constraint morph")
PLAIN_MODEL_NODE(AnimConstraintOrient, "AnimConstraintBase", .parents = {"AnimConstraintList"},
                 .icon = "anim_constraint_orient", .description = "animation constraint orient")
PLAIN_MODEL_NODE(AnimConstraintPoint, "AnimConstraintBase", .parents = {"AnimConstraintList"},
                 .icon = "anim_constraint_point", .description = "animation constraint point")

// --- What a constraint reads and moves ------------------------------------------------------------------

void CModelDocAnimConstraintBase::GetInputBoneNames(CUtlVector<CUtlString>& names) const {
    // Inputs are looked for at every depth, not just among direct children. Two inputs on the same
    // bone give its name once.
    for (const auto* input : GetChildrenOfType<CModelDocAnimConstraintBoneInput>(ModelDocDepth::All))
        AppendNewName(names, input->m_ParentBoneName);
    // These name an attachment, so its bones have to be asked for. An input whose attachment isn't
    // found adds nothing and reports nothing here.
    for (const auto* input : GetChildrenOfType<CModelDocAnimConstraintAttachmentInput>(ModelDocDepth::All))
        if (const auto* attachment = FindAttachment(GetDocument(), input->m_ParentAttachmentName.Get()))
            attachment->GetBoneNames(names);
}

CUtlVector<CUtlString> CModelDocAnimConstraintBase::GetOutputs() const {
    CUtlVector<CUtlString> names;
    // Repeated and empty names are kept, because GetDisplayText has to tell an output without a
    // bone from no output at all.
    for (const auto* output : GetChildrenOfType<CModelDocAnimConstraintSlave>(ModelDocDepth::All))
        names.push_back(output->m_ParentBoneName);
    return names;
}

void CModelDocAnimConstraintBase::GetOutputBoneNames(CUtlVector<CUtlString>& names) const {
    // Goes through the virtual GetOutputs, so a kind that overrides that one changes this result
    // as well.
    for (const CUtlString& name : GetOutputs()) AppendNewName(names, name);
}

// "Aim :: hand_l, hand_r"
bool CModelDocAnimConstraintBase::GetDisplayText(CUtlString* text, int) const {
    const CUtlVector<CUtlString> outputs = GetOutputs();
    // Without output nodes `text` is left untouched and the caller learns that there is none.
    // Outputs that all lack a name still give true, with just "Aim :: ".
    if (outputs.empty()) return false;
    std::string_view kind = GetTypeName();
    // "AnimConstraintTiltTwist" becomes "TiltTwist". The second test keeps a type called just like
    // the prefix from ending up with no text.
    if (constexpr std::string_view prefix = "AnimConstraint"; kind.starts_with(prefix) && kind != prefix)
        kind.remove_prefix(prefix.size());
    *text = std::string(kind) + " :: ";
    const char* separator = "";
    for (const CUtlString& name : outputs) {
        if (name.empty()) continue;
        *text += separator + name;
        // Set only after a name was written, so skipped names leave no stray comma: "", "hand_l",
        // "hand_r" gives "hand_l, hand_r".
        separator = ", ";
    }
    return true;
}

// --- Inputs and outputs ---------------------------------------------------------------------------------

static void SetPlaceText(CUtlString* text, const char* kind, const CUtlString& name) {
    // An unset name shows as "Output :: <NONE>", so the node can still be told apart in a list.
    text->Format("%s :: %s", kind, name.empty() ? "<NONE>" : name.Get());
}

static constexpr const char* kOnBone =
    R"({ transform = { bone_key = "parent_bone" origin_key = "relative_origin" angles_key = "relative_angles" } })";

void CModelDocAnimConstraintBoneInput::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "locator_axis", HelperParameters(kOnBone));
}

void CModelDocAnimConstraintBoneInput::Validate(CModelDocErrorList& errors, int) const {
    // A warning, not an error. Attachment inputs and outputs don't override Validate, so this text
    // comes only from bone inputs.
    if (m_ParentBoneName.empty()) errors.ReportWarning(this, "Constraint missing parent bone");
}

bool CModelDocAnimConstraintBoneInput::GetDisplayText(CUtlString* text, int) const {
    SetPlaceText(text, "Bone Input", m_ParentBoneName);
    return true;
}

void CModelDocAnimConstraintAttachmentInput::CreateHelpers(IModelDocHelperFactory& factory) {
    // Differs from kOnBone in the parent: "attachment_key" instead of "bone_key". The origin and
    // angles are relative to that attachment.
    AddHelper(factory,
              "locator_axis",
              HelperParameters(R"({ transform = { attachment_key = "parent_attachment" origin_key = "relative_origin"
                  angles_key = "relative_angles" } })"));
}

bool CModelDocAnimConstraintAttachmentInput::GetDisplayText(CUtlString* text, int) const {
    SetPlaceText(text, "Attachment Input", m_ParentAttachmentName);
    return true;
}

void CModelDocAnimConstraintSlave::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "locator_axis", HelperParameters(kOnBone));
}

bool CModelDocAnimConstraintSlave::GetDisplayText(CUtlString* text, int) const {
    SetPlaceText(text, "Output", m_ParentBoneName);
    return true;
}

// --- Kinds ----------------------------------------------------------------------------------------------

static constexpr const char* kUpTypeTexts[] = {"Object Rotation", "Vector", "Object", "Parent Rotation"};
static constexpr const char* kAxisTexts[] = {"X - Forward", "Y - Left", "Z - Up"};
static constexpr const char* kChannelTexts[] = {"TX", "TY", "TZ", "RX", "RY", "RZ"};
// kUpTypeTexts has four entries, and the accept rule of m_nUpType turns away 4 and above. A fifth
// text needs a higher limit there.
const ToolAttrHooks CModelDocAnimConstraintAim::kUpTypes{.choices = ListChoices<kUpTypeTexts>};
// One list for two fields, m_nInputAxis and m_nSlaveAxis; a change of its order shows in both.
const ToolAttrHooks CModelDocAnimConstraintTiltTwist::kAxes{.choices = ListChoices<kAxisTexts>};
// Like the two above, defined here while the header only takes its address, so the texts can
// change without touching the header.
const ToolAttrHooks CModelDocAnimConstraintMorph::kChannels{.choices = ListChoices<kChannelTexts>};
