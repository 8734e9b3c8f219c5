#pragma once
// What types of nodes tell the host's editor.

#include "modeldoc/node.h"

// For members with a number out of a few: kJiggleTypes.choices = ListChoices<kTexts>, where the texts are an array.
template <const auto& Texts> void ListChoices(const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
    for (const char* text : Texts) choices.push_back({choices.Count(), text, "", 0});
}

// The parameters of a helper in the viewport. They name the attributes that it shows and changes:
//
//     AddHelper(factory, "locator_axis", HelperParameters(R"({ transform = { bone_key = "parent_bone" } })"));
KeyValues3 HelperParameters(const char* text);

// --- Questions before a node is made (CModelDocNode::PickInitialValues), in the order of the calls ------

inline KeyValues3& AskUser(KeyValues3& prompts, const char* question, const char* text) {
    KeyValues3& parameters = *prompts.AddMember(question);
    parameters.SetMemberString("wizard_prompt", text);
    return parameters;
}

inline void AskForName(KeyValues3& prompts, const char* text) { AskUser(prompts, "name_prompt", text); }

inline void AskForParent(KeyValues3& prompts, const char* text, bool allowNone) {
    AskUser(prompts, "parent_picker", text).SetMemberBool("allow_none", allowNone);
}

// The name of another node, for one of its members.
inline void AskForReference(KeyValues3& prompts, const char* text, const char* member, int kind, bool allowNone) {
    KeyValues3& parameters = AskUser(prompts, "attribute_picker", text);
    parameters.SetMemberString("target_attribute", member);
    parameters.SetMemberInt("pick_type", kind);
    parameters.SetMemberBool("allow_none", allowNone);
}

// `type` is the member's editor: EDIT_SOURCE_FILE and so on.
inline void AskForFile(KeyValues3& prompts, const char* text, const char* member, ModelDocEditKind_t type,
                       bool namesNode) {
    KeyValues3& parameters = AskUser(prompts, "file_browse", text);
    parameters.SetMemberString("target_attribute", member);
    parameters.SetMemberInt("file_type", type);
    parameters.SetMemberBool("autofill_name", namesNode);
}

// The members for the four frames of a range; without them the node has functions for its frames.
struct FrameRangeMembers_t {
    const char *start = "", *peak = "", *tail = "", *end = "";
};
inline void AskForFrameRange(KeyValues3& prompts, const char* text, const FrameRangeMembers_t& members = {},
                             bool asCycles = false) {
    KeyValues3& parameters = AskUser(prompts, "frame_range", text);
    parameters.SetMemberString("start_attr", members.start);
    parameters.SetMemberString("peak_attr", members.peak);
    parameters.SetMemberString("tail_attr", members.tail);
    parameters.SetMemberString("end_attr", members.end);
    parameters.SetMemberBool("set_as_cycles", asCycles);
}

// --- Nodes with a list of names that the editor can fill --------------------------------------------------

// Asks which nodes the list gets at first: all of that kind.
inline void AskForListContent(KeyValues3& prompts, const char* member, int kind) {
    KeyValues3& parameters = *prompts.AddMember("set_array_attr_from_pick_type");
    parameters.SetMemberString("target_attribute", member);
    parameters.SetMemberInt("pick_type", kind);
}

enum ModelDocListButton_t : int { LIST_BUTTON_CLEAR, LIST_BUTTON_POPULATE }; // the second one is for the editor to do
CUtlVector<CModelDocNode::Button_t> GetListButtons();
