/*
 * Keeps the look of one model copy and reports which parts of it a call has changed. Each setter
 * compares first and returns 0 or its own bit, so that callers can add up the results and apply
 * only what differs. Load and Parse replace the stored parts without reporting. The choices of
 * body groups are a plain list searched by name, which ComputeMeshGroupMask turns into the meshes
 * to show.
 */
#include "modeldata/modelstate.h"

#include "morv0/kv3text.h"

#include <algorithm>

// --- Choices of body groups -----------------------------------------------------------------------------

static int FindGroup(const BodyGroupChoices_t& choices, std::string_view group) {
    for (int i = 0; i < choices.Count(); ++i)
        if (K_stricmp_fast(choices[i].m_GroupName, group) == 0) return i;
    return -1;
}

// An unlisted group reads as 0, so callers can't tell it from one that is listed with choice 0.
static int GetChoice(const BodyGroupChoices_t& choices, std::string_view group) {
    const int found = FindGroup(choices, group);
    return found < 0 ? 0 : choices[found].m_nChoice;
}

bool SetBodyGroupChoice(BodyGroupChoices_t& choices, std::string_view group, int choice) {
    int found = FindGroup(choices, group);
    if (found >= 0 && choices[found].m_nChoice == choice) return false;
    // A group that isn't listed yet is added even for choice 0, and that counts as a change.
    if (found < 0) found = choices.AddToTail({CUtlString(group)});
    choices[found].m_nChoice = choice;
    return true;
}

bool BodyGroupChoicesDiffer(const BodyGroupChoices_t& a, const BodyGroupChoices_t& b) {
    return a.size() != b.size() || std::ranges::any_of(a, [&](const ModelConfigBodygroupChoice_t& choice) {
               return GetChoice(b, choice.m_GroupName) != choice.m_nChoice;
           });
}

BodyGroupChoices_t ReadBodyGroupChoices(const KeyValues3& table) {
    BodyGroupChoices_t choices;
    for (int i = 0; i < table.GetMemberCount(); ++i)
        choices.push_back({table.GetMemberName(i), table.GetMember(i)->GetInt()});
    return choices;
}

static KeyValues3 ReadText(std::string_view text) {
    KeyValues3 value;
    LoadKV3Text_NoHeader(&value, nullptr, text);
    return value;
}

BodyGroupChoices_t ParseBodyGroupChoices(std::string_view text) { return ReadBodyGroupChoices(ReadText(text)); }

uint64_t ComputeMeshGroupMask(const CModel* model, const BodyGroupChoices_t& choices) {
    if (!model) return ~0ull;
    uint64_t mask = model->m_nDefaultMeshGroupMask;
    for (int group = 0; group < model->m_BodyGroups.Count(); ++group) {
        // Looked up by the model's own group names, so choices for groups that this model lacks
        // have no effect. A choice out of range becomes 0: with 3 choices, both 3 and -1 do.
        int choice = GetChoice(choices, model->GetBodyGroupName(group));
        if (choice < 0 || choice >= model->GetBodyGroupChoiceCount(group)) choice = 0;
        // Clears all meshes of the group before adding those of the choice; meshes in no group
        // keep their default bit. From mask 0111, with group 0110 and choice 0100, comes 0101.
        mask = (mask & ~model->GetBodyGroupMask(group)) | model->GetBodyGroupChoiceMask(group, choice);
    }
    return mask;
}

// --- The state ------------------------------------------------------------------------------------------

uint32_t CModelState::Set(const CModelState& other) {
    // The single | matters: it runs all four setters, where || would stop at the first change and
    // leave the rest uncopied. A result of 10 means body groups and colour.
    return SetMaterialGroup(other.m_MaterialGroup) | SetBodyGroupChoices(other.m_BodyGroupChoices) |
           SetConfigState(other.m_ConfigState) | SetRenderColor(other.m_RenderColor);
}

uint32_t CModelState::SetConfigState(const KeyValues3& state) {
    if (m_ConfigState.IsEqual(state)) return 0;
    m_ConfigState = state;
    return MODEL_STATE_CONFIG;
}

uint32_t CModelState::SetBodyGroupChoices(const BodyGroupChoices_t& choices) {
    if (!BodyGroupChoicesDiffer(m_BodyGroupChoices, choices)) return 0;
    m_BodyGroupChoices = choices;
    return MODEL_STATE_BODY_GROUPS;
}

uint32_t CModelState::MergeBodyGroupChoices(const BodyGroupChoices_t& choices) {
    bool changed = false;
    // Here too |= calls the setter for each entry, even once something has changed. Merging hat 2
    // into hat 1, gloves 1 gives hat 2, gloves 1.
    for (const auto& [group, choice] : choices) changed |= SetBodyGroupChoice(m_BodyGroupChoices, group, choice);
    return changed ? uint32_t(MODEL_STATE_BODY_GROUPS) : 0;
}

uint32_t CModelState::SetMaterialGroup(const CUtlString& name) {
    // A name that differs only in letter case is no change, and the old spelling stays.
    if (K_stricmp_fast(m_MaterialGroup, name) == 0) return 0;
    m_MaterialGroup = name;
    return MODEL_STATE_MATERIAL_GROUP;
}

uint32_t CModelState::SetRenderColor(Color color) {
    if (m_RenderColor == color) return 0;
    m_RenderColor = color;
    return MODEL_STATE_RENDER_COLOR;
}

void CModelState::Load(const KeyValues3& stored) {
    const KeyValues3* config = stored.FindMember("config_state");
    const KeyValues3* groups = stored.FindMember("body_groups");
    // Members are assigned directly, so no change bits come out of this. A missing member resets
    // its part instead of keeping the old value: a table with only "material_group" empties the
    // configuration state and the body group choices. The colour isn't touched.
    m_MaterialGroup = stored.GetMemberString("material_group", "default");
    m_ConfigState = config ? *config : KeyValues3();
    m_BodyGroupChoices = groups ? ReadBodyGroupChoices(*groups) : BodyGroupChoices_t();
}

void CModelState::Parse(std::string_view text) { Load(ReadText(text)); }
