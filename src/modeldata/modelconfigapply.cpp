/*
 * Visits the elements of a configuration, and of those that it picks, for three purposes: to apply
 * them, to find out what they change, and to list what users can choose. Each public function
 * makes a fresh Walk and a context, then calls VisitConfig, which runs one member function on the
 * elements through VisitElements; picks call VisitConfig again. The context carries the output,
 * and the Walk what all visits share, such as the open configurations. Kept choices are read from
 * the state and, when applying, written to newState if there is one.
 */
#include "modeldata/modelconfigapply.h"

#include "modeldata/modelstate.h"
#include "morv0/random.h"

#include <algorithm>
#include <unordered_set>

// --- Walking through elements ---------------------------------------------------------------------------

namespace {

// One for each call of a public function. The limits hold for all picks together because each
// context refers to the same Walk.
struct Walk {
    std::vector<const CModelConfig*> open; // that are being visited, each picked by the one before
    int visits = 0;
    std::string way;                      // the keys of these picks
    std::unordered_set<std::string> keys; // under which picks have kept their choices
};

// What all three kinds of visits need. It has only references, so a copy works on the same Walk.
struct Context {
    const CModelConfigList& list;
    const KeyValues3& state;
    Walk& walk;
};

} // namespace

struct ModelConfigApplyContext_t : Context {
    ModelConfigResult_t& result;
    KeyValues3* newState;
    // An index and not a pointer, because the list of attached models grows during the visit.
    int attachedModel = -1; // that is being configured, or -1 for the model itself

    // Call it again after anything that may attach a model, since the entries may have moved.
    ModelConfigTargetState_t& Target() {
        return attachedModel < 0 ? result.m_Model : result.m_AttachedModels[attachedModel].m_State;
    }
};

struct ModelConfigAffectedContext_t : Context {
    ModelConfigAffectedState_t& affected;
};

struct ModelConfigOptionContext_t : Context {
    CUtlVector<ModelConfigUserOption_t>& options;
    const GetMaterialGroups_t& getMaterialGroups;

    void Add(ModelConfigUserOption_t option) { // elements of one name share their choices
        auto isSame = [&](auto& other) { return other.m_Key == option.m_Key; };
        // The first one stays: two attached models named "hat" both have the key "hat_color" and
        // show up as one option.
        if (std::ranges::none_of(options, isSame)) options.push_back(std::move(option));
    }
};

namespace {

using Elements = CUtlVector<std::unique_ptr<CModelConfigElement>>;
constexpr Color kWhite(255, 255, 255, 255);

// `Visit` is one of the element's functions.
template <auto Visit, class AnyContext>
void VisitElements(const Elements& elements, const std::string& parentKey, AnyContext& context) {
    // Keys spell the way through nested elements: a nameless third element below "hat" has the key
    // "hat.#2". Null elements are skipped but counted. Moving a nameless element changes its key,
    // and with it the kept choice that it finds.
    for (int i = 0; i < elements.Count(); ++i) {
        if (!elements[i]) continue;
        const CUtlString& name = elements[i]->m_ElementName;
        std::string key = parentKey.empty() ? "" : parentKey + '.';
        key += name.IsEmpty() ? '#' + std::to_string(i) : name.Get();
        (elements[i].get()->*Visit)(context, key);
    }
}

// Visits the elements of the first configuration with that name. False means that nothing was
// visited: there is no such configuration, it is already open, or a limit is reached.
template <auto Visit, class AnyContext> bool VisitConfig(std::string_view name, AnyContext& context) {
    const auto& configs = context.list.m_Configs;
    auto config = std::ranges::find_if(
        configs, [&](auto& other) { return other && K_stricmp_fast(other->m_ConfigName, name) == 0; });
    if (config == configs.end()) return false;
    // Configurations may pick one another in a circle, and each of them several others.
    constexpr size_t kMaxDepth = 10;
    // The depth alone isn't enough of a limit: with 4 picks in each configuration, the tenth level
    // would have 4^9 = 262144 visits.
    constexpr int kMaxVisits = 10000;
    Walk& walk = context.walk;
    // Visits are counted over the whole walk and never given back. A configuration may come up
    // repeatedly, but not inside itself.
    if (walk.open.size() >= kMaxDepth || ++walk.visits > kMaxVisits ||
        std::ranges::find(walk.open, config->get()) != walk.open.end())
        return false;
    walk.open.push_back(config->get());
    // Keys start anew in each configuration, so elements of one name in two of them share a key.
    // Random picks put Walk::way in front to tell theirs apart.
    VisitElements<Visit>((*config)->m_Elements, "", context);
    walk.open.pop_back();
    return true;
}

// The choice that the state holds, else the first. There is one.
const CUtlString& CurrentChoice(const CUtlVector<CUtlString>& choices, const KeyValues3& state,
                                const std::string& key) {
    // Find gives a negative index for a text that isn't in the list, and max makes it 0. With an
    // empty list even that would be out of range, so callers check first.
    return choices[std::max(choices.Find(std::string_view(state.GetMemberString(key))), 0)];
}

// Elements of one name share what users choose for the models that they attach.
std::string ColorKey(const CModelConfigElement& element) { return element.m_ElementName + "_color"; }
std::string MaterialGroupKey(const CModelConfigElement& element) { return element.m_ElementName + "_matgrp"; }

} // namespace

// --- Applying -------------------------------------------------------------------------------------------

std::optional<ModelConfigResult_t> ApplyModelConfig(const CModelConfigList& list, std::string_view name,
                                                    const KeyValues3& state, KeyValues3* newState) {
    // The result is missing only when the list has no configuration of that name. Picks further
    // down that lead nowhere don't count as failure.
    ModelConfigResult_t result;
    Walk walk;
    ModelConfigApplyContext_t context{{list, state, walk}, result, newState};
    if (!VisitConfig<&CModelConfigElement::Apply>(name, context)) return std::nullopt;
    return result;
}

void CModelConfigElement_SetMaterialGroup::Apply(ModelConfigApplyContext_t& context, const std::string&) const {
    // Replaces what earlier elements have set, so the order of visits decides.
    context.Target().m_MaterialGroup = m_MaterialGroupName;
}

void CModelConfigElement_SetMaterialGroupOnAttachedModels::Apply(ModelConfigApplyContext_t& context,
                                                                 const std::string&) const {
    // Names add up here, in the order of visits.
    context.Target().m_MaterialGroupsOnAttachedModels.push_back(m_MaterialGroupName);
}

void CModelConfigElement_SetRenderColor::Apply(ModelConfigApplyContext_t& context, const std::string&) const {
    context.Target().m_RenderColor = m_Color;
}

void CModelConfigElement_RandomColor::Apply(ModelConfigApplyContext_t& context, const std::string&) const {
    // Noted for the result as a whole, even when the colour is for an attached model.
    context.result.m_bUsesRandom = true;
    context.Target().m_RenderColor = m_Gradient.GetColor(RandomFloat());
}

void CModelConfigElement_SetBodygroup::Apply(ModelConfigApplyContext_t& context, const std::string&) const {
    SetBodyGroupChoice(context.Target().m_Bodygroups, m_GroupName, m_nChoice);
}

void CModelConfigElement_SetBodygroupOnAttachedModels::Apply(ModelConfigApplyContext_t& context,
                                                             const std::string&) const {
    SetBodyGroupChoice(context.Target().m_BodygroupsOnAttachedModels, m_GroupName, m_nChoice);
}

void CModelConfigElement_Command::Apply(ModelConfigApplyContext_t& context, const std::string&) const {
    // Goes to the current target, so a command nested in an attached model is listed with that
    // model.
    context.Target().m_Commands.push_back(this);
}

static void ApplyChoice(const CUtlString& choice, const std::string& key, ModelConfigApplyContext_t& context) {
    // While the choice of a pick "outfit" is visited, way ends in "outfit/", and a random pick
    // "hat" in there gets the key "outfit/hat". Cutting way back to its old length keeps this from
    // the elements that follow.
    std::string& way = context.walk.way;
    const size_t length = way.size();
    way += key + '/';
    VisitConfig<&CModelConfigElement::Apply>(choice, context);
    way.resize(length);
}

void CModelConfigElement_UserPick::Apply(ModelConfigApplyContext_t& context, const std::string& key) const {
    if (m_Choices.empty()) return;
    const CUtlString& choice = CurrentChoice(m_Choices, context.state, key);
    // Several picks may share the key but have different choices. Only the first writes, so a
    // later one whose list lacks the kept text can't replace it with its own first choice. The
    // first choice is written too when nothing was chosen.
    const bool isFirst = context.walk.keys.insert(key).second;
    if (isFirst && context.newState) context.newState->SetMemberString(key, choice);
    ApplyChoice(choice, key, context);
}

void CModelConfigElement_RandomPick::Apply(ModelConfigApplyContext_t& context, const std::string& key) const {
    if (m_Choices.empty()) return;
    // Set even when the choice turns out to be a kept one.
    context.result.m_bUsesRandom = true;
    // Without names, a pick and one to which another pick leads may have the same key. What users have chosen is a
    // text.
    const auto isUsersChoice = [&](const std::string& key) {
        const KeyValues3* kept = context.state.FindMember(key);
        return kept && kept->GetType() == KV3BasicType::String;
    };
    // Adds marks until the key is free, so a second pick "hat" gets "hat'". The order of visits is
    // fixed, so each pick finds its own key again as long as the elements and choices before it
    // stay the same.
    std::string ownKey = context.walk.way + key;
    while (isUsersChoice(ownKey) || !context.walk.keys.insert(ownKey).second) ownKey += '\'';
    const int shared = isUsersChoice(key) ? -1 : context.state.GetMemberInt(key, -1); // all that older states have
    // Looks under its own key, then under the plain one. -1 is no valid index, so with nothing
    // kept a choice is drawn below. The same goes for a kept 3 when there are just 3 choices, 0 to
    // 2.
    int choice = context.state.GetMemberInt(ownKey, shared);
    if (!m_Choices.IsValidIndex(choice)) choice = RandomInt(0, m_Choices.Count() - 1);
    // Written even if it was kept before, so that newState has it without help from the old state.
    if (context.newState) context.newState->SetMemberInt(ownKey, choice);
    ApplyChoice(m_Choices[choice], key, context);
}

void CModelConfigElement_AttachedModel::Apply(ModelConfigApplyContext_t& context, const std::string& key) const {
    // While nested elements are visited, the new entry is the target, and models attached there
    // get it as their parent. Afterwards the old index is put back for the elements that follow.
    const int parent = context.attachedModel;
    context.attachedModel = int(context.result.m_AttachedModels.size());
    ModelConfigTargetState_t& model = context.result.m_AttachedModels.emplace_back(this, parent).m_State;
    // What users chose is set before the nested elements, which may replace it. It also has to be
    // done by then because a nested attached model can move the entries and leave this reference
    // dangling.
    if (m_bUserSpecifiedColor) model.m_RenderColor = context.state.GetMemberColor(ColorKey(*this), kWhite);
    if (m_bUserSpecifiedMaterialGroup) model.m_MaterialGroup = context.state.GetMemberString(MaterialGroupKey(*this));
    VisitElements<&CModelConfigElement::Apply>(m_NestedElements, key, context);
    context.attachedModel = parent;
}

// --- What it changes ------------------------------------------------------------------------------------

namespace {

using enum ModelConfigAffects_t;

// For effects that both take place. It relies on the order of the enumerators: Never has to be the
// lowest and Always the highest.
ModelConfigAffects_t OneAfterTheOther(ModelConfigAffects_t a, ModelConfigAffects_t b) { return std::max(a, b); }
// For effects of which just one takes place: Always and Never give Sometimes, while two equal ones
// stay.
ModelConfigAffects_t OneOrTheOther(ModelConfigAffects_t a, ModelConfigAffects_t b) { return a == b ? a : Sometimes; }

// Applies the rule to each property. A body group that one side lacks counts as Never there, so
// missing groups are added first; otherwise those known only to the other side would be lost.
template <class Rule> void Combine(ModelConfigAffectedState_t& to, const ModelConfigAffectedState_t& other, Rule rule) {
    to.m_MaterialGroup = rule(to.m_MaterialGroup, other.m_MaterialGroup);
    to.m_RenderColor = rule(to.m_RenderColor, other.m_RenderColor);
    for (auto& [group, affects] : other.m_Bodygroups) to.m_Bodygroups.try_emplace(group, Never);
    for (auto& [group, affects] : to.m_Bodygroups) {
        auto found = other.m_Bodygroups.find(group);
        affects = rule(affects, found == other.m_Bodygroups.end() ? Never : found->second);
    }
}

} // namespace

void GetModelConfigAffectedState(const CModelConfigList& list, std::string_view name, const KeyValues3& state,
                                 ModelConfigAffectedState_t& affected) {
    // Findings are added to what affected already holds. With an unknown name it stays as it is.
    Walk walk;
    ModelConfigAffectedContext_t context{{list, state, walk}, affected};
    VisitConfig<&CModelConfigElement::CollectAffectedState>(name, context);
}

void CModelConfigElement::CollectAffectedState(ModelConfigAffectedContext_t& context, const std::string& key) const {
    VisitElements<&CModelConfigElement::CollectAffectedState>(m_NestedElements, key, context);
}

// What is nested changes the attached model.
void CModelConfigElement_AttachedModel::CollectAffectedState(ModelConfigAffectedContext_t&, const std::string&) const {}

void CModelConfigElement_SetMaterialGroup::CollectAffectedState(ModelConfigAffectedContext_t& context,
                                                                const std::string&) const {
    // Always means whenever this configuration is applied. A random pick that leads here weakens
    // it to Sometimes if its other choices differ.
    context.affected.m_MaterialGroup = Always;
}
void CModelConfigElement_SetRenderColor::CollectAffectedState(ModelConfigAffectedContext_t& context,
                                                              const std::string&) const {
    context.affected.m_RenderColor = Always;
}
void CModelConfigElement_RandomColor::CollectAffectedState(ModelConfigAffectedContext_t& context,
                                                           const std::string&) const {
    context.affected.m_RenderColor = Always;
}
void CModelConfigElement_SetBodygroup::CollectAffectedState(ModelConfigAffectedContext_t& context,
                                                            const std::string&) const {
    context.affected.m_Bodygroups[m_GroupName] = Always;
}

void CModelConfigElement_UserPick::CollectAffectedState(ModelConfigAffectedContext_t& context,
                                                        const std::string& key) const {
    // Only the current choice is asked, so the answer holds for this state and not for others.
    if (!m_Choices.empty())
        VisitConfig<&CModelConfigElement::CollectAffectedState>(CurrentChoice(m_Choices, context.state, key), context);
}

void CModelConfigElement_RandomPick::CollectAffectedState(ModelConfigAffectedContext_t& context,
                                                          const std::string&) const {
    // Empty until a first choice has been visited, whose findings are taken as they are. Starting
    // from a blank state would turn what all choices change into Sometimes, as Never and Always
    // differ.
    std::optional<ModelConfigAffectedState_t> all;
    for (const CUtlString& choice : m_Choices) {
        ModelConfigAffectedState_t one;
        // Copies the references of the context, so the Walk with its limits is shared, while the
        // findings go to a state of their own.
        ModelConfigAffectedContext_t oneContext{context, one};
        if (!VisitConfig<&CModelConfigElement::CollectAffectedState>(choice, oneContext)) continue;
        if (all)
            Combine(*all, one, &OneOrTheOther);
        else
            all = std::move(one);
    }
    // What was certain stays certain: Always from an earlier element and Sometimes from here give
    // Always.
    if (all) Combine(context.affected, *all, &OneAfterTheOther);
}

// --- What users choose ----------------------------------------------------------------------------------

CUtlVector<ModelConfigUserOption_t> GetModelConfigUserOptions(const CModelConfigList& list, std::string_view name,
                                                              const KeyValues3& state,
                                                              const GetMaterialGroups_t& getMaterialGroups) {
    // Stays empty for an unknown name.
    CUtlVector<ModelConfigUserOption_t> options;
    Walk walk;
    ModelConfigOptionContext_t context{{list, state, walk}, options, getMaterialGroups};
    VisitConfig<&CModelConfigElement::CollectUserOptions>(name, context);
    return options;
}

void CModelConfigElement::CollectUserOptions(ModelConfigOptionContext_t& context, const std::string& key) const {
    VisitElements<&CModelConfigElement::CollectUserOptions>(m_NestedElements, key, context);
}

// Nobody knows which of its configurations the options would be for.
void CModelConfigElement_RandomPick::CollectUserOptions(ModelConfigOptionContext_t&, const std::string&) const {}

void CModelConfigElement_UserPick::CollectUserOptions(ModelConfigOptionContext_t& context,
                                                      const std::string& key) const {
    // Doesn't go through Add, so picks with the same key are each listed. m_Text is what the state
    // holds, even if it is none of the choices and the first one is in effect.
    context.options.push_back(
        {.m_Label = m_ElementName, .m_Key = key, .m_Text = context.state.GetMemberString(key), .m_Choices = m_Choices});
    // Only options behind the current choice follow, so the list has to be made anew when a user
    // picks another.
    if (!m_Choices.empty())
        VisitConfig<&CModelConfigElement::CollectUserOptions>(CurrentChoice(m_Choices, context.state, key), context);
}

void CModelConfigElement_AttachedModel::CollectUserOptions(ModelConfigOptionContext_t& context,
                                                           const std::string& key) const {
    // Key and default are those that Apply uses, so the option shows the colour from which the
    // attached model starts.
    if (m_bUserSpecifiedColor) {
        const std::string colorKey = ColorKey(*this);
        context.Add({.m_Label = m_ElementName + " (Color)",
                     .m_Key = colorKey,
                     .m_Color = context.state.GetMemberColor(colorKey, kWhite)});
    }
    // The groups come from the model, so without one there is no option.
    if (m_bUserSpecifiedMaterialGroup && m_hModel) {
        const std::string groupKey = MaterialGroupKey(*this);
        CUtlVector<CUtlString> groups = context.getMaterialGroups(m_hModel);
        // With a single group there is nothing to choose.
        if (groups.Count() > 1)
            context.Add({.m_Label = m_ElementName + " (Material)",
                         .m_Key = groupKey,
                         .m_Text = context.state.GetMemberString(groupKey),
                         .m_Choices = std::move(groups)});
    }
    // Options of nested elements are listed along with the others, although their changes to the
    // attached model aren't reported.
    VisitElements<&CModelConfigElement::CollectUserOptions>(m_NestedElements, key, context);
}
