#pragma once
// What a configuration makes of a model, what it can change, and what users can choose in it.
//
// Choices are kept in a table, each under the key of its element: "arms.gloves" is the element "gloves" in "arms", and
// "#2" the third element, when it has no name. Names of configurations are found in any letter case.

#include "mathlib/color.h"
#include "modeldata/modelconfig.h"
#include "morv0/text.h"

#include <functional>
#include <map>
#include <optional>

// --- Applying -------------------------------------------------------------------------------------------

struct ModelConfigBodygroupChoice_t {
    CUtlString m_GroupName;
    int m_nChoice = 0;
};

// For one model. What isn't set stays as it is.
struct ModelConfigTargetState_t {
    std::optional<CUtlString> m_MaterialGroup;
    std::optional<Color> m_RenderColor;
    CUtlVector<ModelConfigBodygroupChoice_t> m_Bodygroups; // each group once
    CUtlVector<const CModelConfigElement_Command*> m_Commands;
    CUtlVector<ModelConfigBodygroupChoice_t> m_BodygroupsOnAttachedModels;
    CUtlVector<CUtlString> m_MaterialGroupsOnAttachedModels;
};

struct ModelConfigAttachedModel_t {
    const CModelConfigElement_AttachedModel* m_pElement = nullptr; // tells which model, where and how
    int m_nParent = -1; // the attached model that it hangs on, or -1 for the model itself
    ModelConfigTargetState_t m_State;
};

// Points into the configurations: it is valid for as long as they stay as they are.
struct ModelConfigResult_t {
    ModelConfigTargetState_t m_Model;
    std::vector<ModelConfigAttachedModel_t> m_AttachedModels;
    bool m_bUsesRandom = false;
};

// Nothing when there is no such configuration. `newState` gets the picks that were made: a model that is configured
// again with them looks the same.
std::optional<ModelConfigResult_t> ApplyModelConfig(const CModelConfigList& list, std::string_view name,
                                                    const KeyValues3& state, KeyValues3* newState = nullptr);

// --- What it changes ------------------------------------------------------------------------------------

enum class ModelConfigAffects_t : uint8_t { Never, Sometimes, Always }; // sometimes: as a random pick turns out

// Of the model itself.
struct ModelConfigAffectedState_t {
    ModelConfigAffects_t m_MaterialGroup{};
    ModelConfigAffects_t m_RenderColor{};
    std::map<CUtlString, ModelConfigAffects_t, NoCaseLess> m_Bodygroups; // those that it may set
};

// Adds what this configuration does.
void GetModelConfigAffectedState(const CModelConfigList& list, std::string_view name, const KeyValues3& state,
                                 ModelConfigAffectedState_t& affected);

// --- What users choose ----------------------------------------------------------------------------------

struct ModelConfigUserOption_t {
    CUtlString m_Label;
    CUtlString m_Key;               // of the choice in the state
    std::optional<Color> m_Color{}; // set when the choice is a colour; otherwise it is one of the texts
    CUtlString m_Text{};
    CUtlVector<CUtlString> m_Choices{};
};

// `getMaterialGroups` names the material groups of an attached model.
using GetMaterialGroups_t = std::function<CUtlVector<CUtlString>(const CStrongHandle<InfoForResourceTypeCModel>&)>;
CUtlVector<ModelConfigUserOption_t> GetModelConfigUserOptions(const CModelConfigList& list, std::string_view name,
                                                              const KeyValues3& state,
                                                              const GetMaterialGroups_t& getMaterialGroups);
