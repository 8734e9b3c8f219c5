#pragma once
// How one copy of a model looks: its materials, the choices of its body groups, its configurations and its colour.
//
// Entities in maps keep it as text, and model instances apply what has changed.

#include "mathlib/color.h"
#include "modeldata/model.h"
#include "modeldata/modelconfigapply.h"

// Each group once; one that isn't listed has choice 0. Names are in any letter case.
using BodyGroupChoices_t = CUtlVector<ModelConfigBodygroupChoice_t>;
bool SetBodyGroupChoice(BodyGroupChoices_t& choices, std::string_view group, int choice); // whether it changed
bool BodyGroupChoicesDiffer(const BodyGroupChoices_t& a, const BodyGroupChoices_t& b);
// From a table of them, or its text. None when that can't be read.
BodyGroupChoices_t ReadBodyGroupChoices(const KeyValues3& table);
BodyGroupChoices_t ParseBodyGroupChoices(std::string_view text);

// The groups of meshes that are shown. All without a model.
uint64_t ComputeMeshGroupMask(const CModel* model, const BodyGroupChoices_t& choices);

enum ModelStateChange_t : uint32_t {
    MODEL_STATE_CONFIG = 1,
    MODEL_STATE_BODY_GROUPS = 2,
    MODEL_STATE_MATERIAL_GROUP = 4,
    MODEL_STATE_RENDER_COLOR = 8,
};

class CModelState {
public:
    const KeyValues3& GetConfigState() const { return m_ConfigState; }
    const BodyGroupChoices_t& GetBodyGroupChoices() const { return m_BodyGroupChoices; }
    const CUtlString& GetMaterialGroup() const { return m_MaterialGroup; }
    Color GetRenderColor() const { return m_RenderColor; }

    // Each returns what has changed, a sum of ModelStateChange_t.
    uint32_t Set(const CModelState& other);
    uint32_t SetConfigState(const KeyValues3& state);
    uint32_t SetBodyGroupChoices(const BodyGroupChoices_t& choices);
    uint32_t MergeBodyGroupChoices(const BodyGroupChoices_t& choices); // groups that aren't listed stay
    uint32_t SetMaterialGroup(const CUtlString& name);
    uint32_t SetRenderColor(Color color);

    // All but the colour, as entities hold it, or from its text. What can't be read is as in a new state.
    void Load(const KeyValues3& stored);
    void Parse(std::string_view text);

private:
    KeyValues3 m_ConfigState;
    BodyGroupChoices_t m_BodyGroupChoices;
    CUtlString m_MaterialGroup = "default";
    Color m_RenderColor{255, 255, 255, 255};
};
