/*
 * Keeps the list of shown configurations of one model instance and turns each into attached models
 * and into changes of the instance's own look. Show adds, alters or removes an entry; Attach runs
 * the configuration and builds its models; Refresh does that again for each entry. The instance
 * owns the built models in m_Children, and an entry holds plain pointers to them, so both must be
 * cut down together, as Release does. ApplyTo and GetAffectedState only read what the entries
 * hold.
 */
#include "toolmodels/previews/attachedpreviews.h"

#include "toolmodels/previews/configmodel.h"

CModelAttachedPreviews::~CModelAttachedPreviews() {
    for (Preview_t& preview : m_Previews) Release(preview);
}

// Names are compared without regard to case. An entry that is already shown is attached anew only
// when choices come with the call; otherwise nothing changes and the answer is false.
bool CModelAttachedPreviews::Show(std::string_view config, bool isShown, const KeyValues3* choices) {
    auto preview = std::ranges::find_if(
        m_Previews, [&](const Preview_t& other) { return K_stricmp_fast(other.config, config) == 0; });
    const bool isKnown = preview != m_Previews.end();
    if (!isShown) {
        if (!isKnown) return false;
        Release(*preview);
        m_Previews.erase(preview);
        return true;
    }
    if (isKnown && !choices) return false;
    // The iterator is the end here, so the entry is appended, and it is valid again after the
    // insertion.
    if (!isKnown) preview = m_Previews.insert(preview, {.config = CUtlString(config)});
    if (choices) preview->choices = *choices;
    Attach(*preview);
    return true;
}

void CModelAttachedPreviews::Refresh() {
    for (Preview_t& preview : m_Previews) Attach(preview);
}

// Entries are applied in the order in which they were first shown, so a later one wins over an
// earlier one, and an unset material group or colour leaves what is there.
void CModelAttachedPreviews::ApplyTo(CModelState& state) const {
    for (const Preview_t& preview : m_Previews) {
        state.MergeBodyGroupChoices(preview.state.m_Bodygroups);
        if (preview.state.m_MaterialGroup) state.SetMaterialGroup(*preview.state.m_MaterialGroup);
        if (preview.state.m_RenderColor) state.SetRenderColor(*preview.state.m_RenderColor);
    }
}

ModelConfigAffectedState_t CModelAttachedPreviews::GetAffectedState() const {
    ModelConfigAffectedState_t affected;
    const CModel* model = m_Model.GetModelData();
    if (!model || !model->m_pConfigurations) return affected;
    for (const Preview_t& preview : m_Previews)
        GetModelConfigAffectedState(*model->m_pConfigurations, preview.config, preview.choices, affected);
    return affected;
}

void CModelAttachedPreviews::Release(Preview_t& preview) {
    // Those that hang on others came later.
    for (; !preview.models.empty(); preview.models.pop_back())
        std::erase_if(m_Model.m_Children, [&](const auto& child) { return child.get() == preview.models.back(); });
    preview.state = {};
}

// Blanks around names and empty parts are dropped: "a, ,b" calls for "a" and then for "b".
template <class Call> static void ForEachName(const CUtlString& list, Call&& call) {
    for (const CUtlString& part : K_SplitString(list, ","))
        if (const CUtlString name = TrimText(part); !name.IsEmpty()) call(name);
}

// What one model, or the configuration itself, changes on the others.
static void ChangeOther(const ModelConfigTargetState_t& changes, const CModelConfigElement_AttachedModel* element,
                        CToolModelInstance_ConfigNode& other) {
    const CModel* model = other.GetModelData();
    // Models of the same file as the element are left alone, which also covers the attached model
    // itself. The configuration's own changes come without an element and reach them all.
    if (!model || (element && element->m_hModel == other.GetModel())) return;
    CModelState state = other.GetModelState();
    state.MergeBodyGroupChoices(changes.m_BodygroupsOnAttachedModels);
    const auto setMaterialGroup = [&](const CUtlString& group) {
        // A group that this model lacks is skipped, so one list can serve different models.
        if (model->FindMaterialGroupIndex(CUtlStringToken(group)) >= 0) state.SetMaterialGroup(group);
    };
    for (const CUtlString& group : changes.m_MaterialGroupsOnAttachedModels) setMaterialGroup(group);
    // The element's own list counts only when the applied state names no body groups for others;
    // the material groups below work likewise.
    if (element && changes.m_BodygroupsOnAttachedModels.empty())
        ForEachName(element->m_BodygroupOnOtherModels, [&](const CUtlString& group) {
            if (model->FindBodyGroupIndex(group) >= 0) state.MergeBodyGroupChoices({{"default", 1}, {group, 1}});
        });
    if (element && changes.m_MaterialGroupsOnAttachedModels.empty())
        ForEachName(element->m_MaterialGroupOnOtherModels, setMaterialGroup);
    other.SetModelState(state);
}

void CModelAttachedPreviews::Attach(Preview_t& preview) {
    Release(preview);
    const CModel* model = m_Model.GetModelData();
    // The entry stays in the list with its choices, so a later Refresh can attach it once the
    // model has its data.
    if (!model || !model->m_pConfigurations) return;
    const bool isSpawned = K_stricmp_fast(preview.config, "@spawn") == 0;
    const KeyValues3 choices = isSpawned ? m_Model.GetModelState().GetConfigState() : preview.choices;
    KeyValues3 made = choices;
    const auto result = ApplyModelConfig(*model->m_pConfigurations, preview.config, choices, &made);
    if (!result) return;
    // Keeps the completed choices, so that the next Refresh starts from the same ones instead of
    // drawing new ones by chance. For "@spawn" they are read from the model state each time.
    preview.choices = std::move(made);
    preview.state = result->m_Model;
    for (const ModelConfigAttachedModel_t& attached : result->m_AttachedModels) {
        // Parents come first, and are counted from the first model of this configuration.
        CToolModelInstance_ConfigNode* const sibling =
            attached.m_nParent < 0 ? nullptr : preview.models[size_t(attached.m_nParent)];
        auto child = std::make_unique<CToolModelInstance_ConfigNode>(m_Model, sibling, attached);
        preview.models.push_back(child.get());
        m_Model.m_Children.push_back(std::move(child));
    }
    // A second pass, since a model may change others that are made before or after it. The
    // configuration's changes come first, then those of the attached models in order, each on top
    // of the last.
    for (CToolModelInstance_ConfigNode* other : preview.models) {
        ChangeOther(result->m_Model, nullptr, *other);
        for (const ModelConfigAttachedModel_t& attached : result->m_AttachedModels)
            ChangeOther(attached.m_State, attached.m_pElement, *other);
    }
}
