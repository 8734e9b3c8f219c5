#pragma once
// Blends for models without an animation graph: pose parameters, which a game sets, and animations along one or two of
// them.

#include "modeldoc/animation/animation.h"

class CModelDocPoseParam final : public CModelDocNode {
public:
    FIELDS(CModelDocPoseParam)
    FIELD(float, m_flMin, 0, .key = "poseparam_min", .label = "Min")
    FIELD(float, m_flMax, 1, .key = "poseparam_max", .label = "Max")
    FIELD(bool, m_bLooping, false, .key = "poseparam_looping", .label = "Looping")
    FIELD(float, m_flLoop, 0, .key = "poseparam_loop", .label = "Loop")
    END_FIELDS
    void Validate(CModelDocErrorList& errors, int pass) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// An animation, and the value of the pose parameter at which it plays alone.
struct ModelDocBlendItem_t {
    FIELDS(ModelDocBlendItem_t)
    FIELD(CUtlString, m_Name, {}, .key = "name")
    FIELD(float, m_flWeight, 0, .key = "weight")
    END_FIELDS
    bool operator==(const ModelDocBlendItem_t&) const = default;
};

#define BLEND_ANIM_EVENTS_HELP                                                                                         \
    "By default, only the animation events on the first child animation are considered, if true all animation events " \
    "which have a non-zero blend weight are used to detect animation events"

class CModelDoc1DBlend final : public CModelDocAnimBaseParams {
public:
    FIELDS(CModelDoc1DBlend)
    FIELD(bool, m_bBlendAnimEvents, false, .key = "blend_anim_events", .label = "Blend Anim Events",
          .help = BLEND_ANIM_EVENTS_HELP, .metadata = {{"animgraph_incompatible"}})
    FIELD(CUtlString, m_sPoseParamName, {}, .key = "poseParam")
    FIELD(CUtlVector<ModelDocBlendItem_t>, m_BlendList, {}, .key = "blendList")
    END_FIELDS

    int AddBlendItem(const char* name, float weight); // its index
    void SetPoseParamName(const char* name) { Set(&CModelDoc1DBlend::m_sPoseParamName, name); }

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("1DBlendEditor"); }
    void GetReferencedAnimationNames(CUtlVector<CUtlString>& names) const override;
    void Validate(CModelDocErrorList& errors, int pass) const override;
};

// A grid of animations. The weights are the values of the pose parameters at which the rows and columns play alone, and
// ascend: a row or column whose weight changes moves to its place.
class CModelDoc2DBlend final : public CModelDocAnimBaseParams {
public:
    FIELDS(CModelDoc2DBlend)
    FIELD(bool, m_bBlendAnimEvents, false, .key = "blend_anim_events", .label = "Blend Anim Events",
          .help = BLEND_ANIM_EVENTS_HELP, .metadata = {{"animgraph_incompatible"}})
    FIELD(CUtlString, m_sRowPoseParamName, {}, .key = "row_pose_param_name")
    FIELD(CUtlString, m_sColumnPoseParamName, {}, .key = "col_pose_param_name")
    FIELD(CUtlVector<float>, m_RowWeights, {}, .key = "row_weight_list")
    FIELD(CUtlVector<float>, m_ColumnWeights, {}, .key = "col_weight_list")
    FIELD(CUtlVector<CUtlVector<CUtlString>>, m_BlendAnims, {}, .key = "blend_anim_list") // rows; files may have any
    END_FIELDS

    void SetRowPoseParamName(const char* name) { Set(&CModelDoc2DBlend::m_sRowPoseParamName, name); }
    void SetColumnPoseParamName(const char* name) { Set(&CModelDoc2DBlend::m_sColumnPoseParamName, name); }
    // New ones have the weight of the last one, and no animations.
    void SetRowCount(int count);
    void SetColumnCount(int count);
    void SetRowWeight(int row, float weight);
    void SetColumnWeight(int column, float weight);
    int AddRow(float weight); // their former count, not where the new one is now
    int AddColumn(float weight);
    void SetBlendAnim(int row, int column, const char* name);

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("2DBlendEditor"); }
    void GetReferencedAnimationNames(CUtlVector<CUtlString>& names) const override;
    void Validate(CModelDocErrorList& errors, int pass) const override;
};
