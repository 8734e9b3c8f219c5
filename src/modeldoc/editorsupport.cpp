/*
 * Builds the descriptions by which node types tell an editor about viewport helpers, creation
 * wizards and list buttons. The wizard functions append a step to the caller's list and fill its
 * parameters with the keys for that kind of question, most of them through AddWizardStep. Members
 * are passed by name, as text, so renaming a member means changing these calls too. Returned
 * parameters are part of the last step and should be used before another step is appended, which
 * may move them.
 */
#include "modeldoc/editorsupport.h"

#include "morv0/fatal.h"
#include "morv0/kv3text.h"

// The text is KV3 without a header. If it can't be read the program ends with the parser's
// message, so pass only text fixed in the code, not input from users.
KeyValues3 HelperParameters(const char* text) {
    KeyValues3 parameters;
    CUtlString error;
    if (!LoadKV3Text_NoHeader(&parameters, &error, text))
        Plat_FatalErrorFunc("Parameters of a helper can't be read: %s", error.Get());
    return parameters;
}

KeyValues3& AddFileBrowseWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt, const char* member,
                                    ModelDocEditKind_t fileType, bool namesNode) {
    KeyValues3& parameters = AddWizardStep(steps, prompt, "file_browse");
    parameters.SetMemberString("target_attribute", member);
    parameters.SetMemberInt("file_type", fileType);
    // Tells the editor whether the chosen file also gives the new node its name.
    parameters.SetMemberBool("autofill_name", namesNode);
    return parameters;
}

KeyValues3& AddFrameRangeWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt,
                                    const FrameRangeMembers_t& members, bool asCycles) {
    KeyValues3& parameters = AddWizardStep(steps, prompt, "frame_range");
    parameters.SetMemberString("start_attr", members.start);
    parameters.SetMemberString("peak_attr", members.peak);
    parameters.SetMemberString("tail_attr", members.tail);
    parameters.SetMemberString("end_attr", members.end);
    parameters.SetMemberBool("set_as_cycles", asCycles);
    return parameters;
}

KeyValues3& AddParentPickerWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt, bool allowNone) {
    KeyValues3& parameters = AddWizardStep(steps, prompt, "parent_picker");
    parameters.SetMemberBool("allow_none", allowNone);
    return parameters;
}

KeyValues3& AddAttributePickerWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt,
                                         const char* member, int kind, bool allowNone) {
    KeyValues3& parameters = AddWizardStep(steps, prompt, "attribute_picker");
    parameters.SetMemberString("target_attribute", member);
    parameters.SetMemberInt("pick_type", kind);
    parameters.SetMemberBool("allow_none", allowNone);
    return parameters;
}

void AddListContentWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* member, int kind) {
    // Doesn't use AddWizardStep, since this step has no prompt to store.
    ModelDocWizardStep_t& step = steps.emplace_back();
    step.m_Kind = "set_array_attr_from_pick_type";
    step.m_Parameters.SetMemberString("target_attribute", member);
    step.m_Parameters.SetMemberInt("pick_type", kind);
}

CUtlVector<CModelDocNode::Button_t> GetListButtons() {
    return {
        {"Clear", "Remove all values from the list", "tools/images/modeldoc_editor/delete_node.png", LIST_BUTTON_CLEAR},
        {"Populate",
         "Clears and populates the list from the current model",
         "tools/images/modeldoc_editor/wizard_sm.png",
         LIST_BUTTON_POPULATE}};
}
