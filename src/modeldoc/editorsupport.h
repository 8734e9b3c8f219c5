#pragma once
// What types of nodes tell the host's editor.

#include "modeldoc/node.h"

// For members with a number out of a few: kJiggleTypes.choices = ListChoices<kTexts>, where the texts are an array.
template <const auto& Texts> void ListChoices(const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
    for (const char* text : Texts) choices.push_back({choices.Count(), text, "", uint64_t(choices.Count())});
}

// The parameters of a helper in the viewport. They name the attributes that it shows and changes:
//
//     AddHelper(factory, "locator_axis", HelperParameters(R"({ transform = { bone_key = "parent_bone" } })"));
KeyValues3 HelperParameters(const char* text);

// --- Questions before a node is made (CModelDocNode::GetCreationWizardSteps) ------------------------------

struct ModelDocWizardStep_t {
    CUtlString m_Kind;
    KeyValues3 m_Parameters{KV3BasicType::Table};
};

// All append a question, and return its parameters.
inline KeyValues3& AddWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt, const char* kind) {
    ModelDocWizardStep_t& step = steps.emplace_back();
    step.m_Kind = kind;
    step.m_Parameters.SetMemberString("wizard_prompt", prompt);
    return step.m_Parameters;
}

// `fileType` is the member's editor: EDIT_SOURCE_FILE and so on.
KeyValues3& AddFileBrowseWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt, const char* member,
                                    ModelDocEditKind_t fileType, bool namesNode);

// The members for the four frames of a range; without them the node has functions for its frames.
struct FrameRangeMembers_t {
    const char *start = "", *peak = "", *tail = "", *end = "";
};
KeyValues3& AddFrameRangeWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt,
                                    const FrameRangeMembers_t& members = {}, bool asCycles = false);

KeyValues3& AddParentPickerWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt, bool allowNone);

// The name of another node, for one of the members. The kind is a ModelDocReference_t.
KeyValues3& AddAttributePickerWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* prompt,
                                         const char* member, int kind, bool allowNone);

// --- Nodes with a list of names that the editor can fill --------------------------------------------------

// Which nodes the list gets at first: all of that kind.
void AddListContentWizardStep(CUtlVector<ModelDocWizardStep_t>& steps, const char* member, int kind);

enum ModelDocListButton_t : int { LIST_BUTTON_CLEAR, LIST_BUTTON_POPULATE }; // the second one is for the editor to do
CUtlVector<CModelDocNode::Button_t> GetListButtons();
