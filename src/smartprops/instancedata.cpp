/*
 * Keeps what a map stores for a placed smart prop and matches it with the current definition. Load
 * fills the element configurations, which are found by path through an index of positions, and the
 * parameter values, some of which may only have a name. Sync gives these values to the parameters
 * of the definition by id, name and type. Values without a parameter go to a waiting list or,
 * after a change to another smart prop, to a list that Save leaves out. Save writes the
 * configurations marked as used, and the present values together with the waiting ones.
 */
#include "smartprops/instancedata.h"

#include "morv0/hash.h"
#include "morv0/text.h"
#include "schemalib/serialize.h"
#include "smartprops/variables.h"

#include <algorithm>

CLASS(SmartPropLocatorConfig_t, void, .save = CALL(SmartPropLocatorConfig_t::OmitDefaults))
CLASS(SmartPropElementConfig_t, void, .load = CALL(SmartPropElementConfig_t::LoadOldChoice))
CLASS(SmartPropParameterValue_t, void)
CLASS(CSmartPropParameterValues, void)

size_t SmartPropElementPathHash::operator()(const SmartPropElementPath_t& path) const {
    return MurmurHash2({reinterpret_cast<const char*>(path.data()), path.size() * sizeof(int32_t)});
}

// --- Locators -------------------------------------------------------------------------------------------

void SmartPropLocatorConfig_t::OmitDefaults(CKV3TransferSaveContext& context) const {
    // The members are already in the table here, and those that say nothing are taken out again.
    // The name stays, since the edit is found by it.
    KeyValues3& table = *context.CurrentObject();
    if (m_DeltaTransform == CTransform()) table.RemoveMember("m_DeltaTransform");
    if (m_vDeltaMin == Vector()) table.RemoveMember("m_vDeltaMin");
    if (m_vDeltaMax == Vector()) table.RemoveMember("m_vDeltaMax");
    if (m_flDeltaValue == 0) table.RemoveMember("m_flDeltaValue");
}

const SmartPropLocatorConfig_t* SmartPropElementConfig_t::FindLocatorConfig(std::string_view name) const {
    for (const SmartPropLocatorConfig_t& config : m_LocatorConfig)
        if (K_stricmp_fast(config.m_LocatorName, name) == 0) return &config;
    return nullptr;
}

SmartPropLocatorConfig_t& SmartPropElementConfig_t::FindOrAddLocatorConfig(std::string_view name) {
    // The cast only undoes the const of the shared search: this method isn't const, so the entry
    // may be changed.
    if (auto* found = FindLocatorConfig(name)) return const_cast<SmartPropLocatorConfig_t&>(*found);
    // Adding may move the entries, so references and pointers from earlier calls must not be used
    // after this.
    SmartPropLocatorConfig_t& added = m_LocatorConfig.emplace_back();
    added.m_LocatorName = name;
    return added;
}

void SmartPropElementConfig_t::RemoveLocatorConfig(std::string_view name) {
    // The distance from the start of the array is the index of the entry. Without a match nothing
    // happens.
    if (auto* found = FindLocatorConfig(name)) m_LocatorConfig.FastRemove(int(found - m_LocatorConfig.data()));
}

// --- Elements -------------------------------------------------------------------------------------------

void SmartPropElementConfig_t::LoadOldChoice(CKV3TransferLoadContext& context) {
    const KeyValues3& table = *context.CurrentObject();
    // Older files have the choice under "value". It is only read when "choiceValue" is missing, so
    // a newer member is never overwritten; with neither, the field stays as it is.
    const KeyValues3* value = table.FindMember("choiceValue") ? nullptr : table.FindMember("value");
    if (value) LoadValue(TypeOf<int32_t>::type, &m_nChoiceValue, *value, context);
}

CSmartPropElementConfigs::CSmartPropElementConfigs(CUtlVector<SmartPropElementConfig_t> configs)
    : m_Configs(std::move(configs)) {
    // try_emplace keeps the first position for a path that occurs twice; the later entry stays in
    // the list, but Find doesn't reach it. Positions stay right when the list grows, where
    // pointers would not.
    for (int i = 0; i < m_Configs.Count(); ++i) m_Index.try_emplace(m_Configs[i].m_ElementPath, i);
}

const SmartPropElementConfig_t* CSmartPropElementConfigs::Find(const SmartPropElementPath_t& path) const {
    auto found = m_Index.find(path);
    return found == m_Index.end() ? nullptr : &m_Configs[found->second];
}
SmartPropElementConfig_t* CSmartPropElementConfigs::Find(const SmartPropElementPath_t& path) {
    return const_cast<SmartPropElementConfig_t*>(std::as_const(*this).Find(path));
}

SmartPropElementConfig_t& CSmartPropElementConfigs::FindOrAdd(const SmartPropElementPath_t& path) {
    // The count before adding is the position that a new entry will get: with 3 entries, the new
    // one is indexed as 3 and then appended there. Index and list have to grow together. The
    // returned reference lasts until the next addition.
    auto [place, isNew] = m_Index.try_emplace(path, m_Configs.Count());
    if (isNew) m_Configs.emplace_back().m_ElementPath = path;
    return m_Configs[place->second];
}

void CSmartPropElementConfigs::ClearUsed() {
    // The entries stay and can still be found, so a later evaluation can pick up the old seed or
    // choice; one that isn't marked again is left out by Save.
    for (SmartPropElementConfig_t& config : m_Configs) config.m_bUsed = false;
}

void CSmartPropElementConfigs::Reset(uint32_t flags) {
    for (SmartPropElementConfig_t& config : m_Configs) {
        // The flags can be combined: 5 resets seeds and locators but keeps choices. Paths are left
        // alone, so the index remains valid.
        if (flags & RESET_SEEDS) config.m_nRandomSeed = SmartPropElementConfig_t::UNSET;
        if (flags & RESET_CHOICES) config.m_nChoiceValue = SmartPropElementConfig_t::UNSET;
        if (flags & RESET_LOCATORS) config.m_LocatorConfig.clear();
    }
}

// --- Parameters -----------------------------------------------------------------------------------------

bool AreSameValues(const KeyValues3& a, const KeyValues3& b) {
    return a.IsString() && b.IsString() ? TextView(a.GetString()) == b.GetString() : a.IsEqual(b);
}

static auto FindParameter(auto& values, int32_t parameterID) {
    return std::ranges::find_if(values, [&](const SmartPropParameterValue_t& value) {
        // Entries known only by name have the id -1. Without the first check, a search for -1
        // would return whichever of them comes first.
        return parameterID >= 0 && value.m_nParameterID == parameterID;
    });
}

const KeyValues3* CSmartPropParameterValues::Find(int32_t parameterID) const {
    auto found = FindParameter(m_Values, parameterID);
    return found == m_Values.end() ? nullptr : &found->m_Value;
}

// Looser than Fits below: this asks whether a value can be converted to the type, not whether it
// is stored as that type.
static bool CanBeRead(const KeyValues3& value, SmartPropDataType_t type) {
    if (type == SmartPropDataType_t::STRING) return value.IsString();
    const int count = GetComponentCount(type);
    // An array is not taken for a single number, even when it has just one member.
    if (count == 1 && value.IsArray()) return false;
    // A color may come without its fourth component.
    if (type == SmartPropDataType_t::COLOR && CanBeRead(value, SmartPropDataType_t::VECTOR3)) return true;
    KeyValues3 parsed;
    if (value.IsString() && type == SmartPropDataType_t::BOOL) return parsed.SetBoolFromString(value.GetString());
    if (value.IsString()) {
        // Numbers may be written as text: "1 2 3" can be read as a VECTOR3, but "1 2" can't, as
        // the number of words has to be that of the components. The parsed result is thrown away,
        // since only success matters.
        const std::vector<CUtlString> words = K_SplitString(value.GetString(), " ");
        return int(words.size()) == count &&
               std::ranges::all_of(words, [&](const CUtlString& word) { return parsed.SetDoubleFromString(word); });
    }
    // There is room for four numbers, so no type that gets here may have more components.
    std::array<float, 4> numbers;
    return value.GetFloatArray(std::span(numbers).first(size_t(count)));
}

const KeyValues3* CSmartPropParameterValues::Find(int32_t parameterID, SmartPropDataType_t type) const {
    const KeyValues3* value = Find(parameterID);
    return value && CanBeRead(*value, type) ? value : nullptr;
}

bool CSmartPropParameterValues::Set(int32_t parameterID, const KeyValues3& value) {
    auto found = FindParameter(m_Values, parameterID);
    if (found == m_Values.end() || AreSameValues(found->m_Value, value)) return false;
    found->m_Value = value;
    return true;
}

bool CSmartPropParameterValues::Remove(int32_t parameterID) {
    auto found = FindParameter(m_Values, parameterID);
    if (found == m_Values.end()) return false;
    m_Values.erase(found);
    return true;
}

static bool Fits(const KeyValues3& value, const SmartPropParameterDesc_t& parameter) {
    // Parameters of the other kinds have texts as their values, whatever their data type says.
    if (parameter.kind != SmartPropParameterKind_t::PARAMETER_VALUE) return value.IsString();
    switch (parameter.dataType) {
    case SmartPropDataType_t::INVALID: return false;
    case SmartPropDataType_t::STRING: return value.IsString();
    case SmartPropDataType_t::BOOL: return value.GetType() == KV3BasicType::Bool;
    case SmartPropDataType_t::INTEGER: return value.GetType() == KV3BasicType::Int;
    case SmartPropDataType_t::FLOAT: return value.GetType() == KV3BasicType::Double;
    // Any array will do for the types with several components; neither its length nor its members
    // are looked at.
    default: return value.IsArray();
    }
}

// What tells whose a value is, the surest first: one parameter's name may be what another one is shown as.
static constexpr struct OwnerSign {
    // When false, ids are ignored and the name decides alone.
    bool sameID;
    const CUtlString SmartPropParameterDesc_t::*sameName; // null: the value fits the type
} kOwnerSigns[] = {
    {true, &SmartPropParameterDesc_t::name},
    {true, &SmartPropParameterDesc_t::displayName},
    {false, &SmartPropParameterDesc_t::name},
    {false, &SmartPropParameterDesc_t::displayName},
    {true, nullptr},
};

static bool HasSign(const OwnerSign& sign, const SmartPropParameterValue_t& value,
                    const SmartPropParameterDesc_t& parameter) {
    // An id below 0 is unknown and so can't be the same as another.
    if (sign.sameID && (value.m_nParameterID < 0 || value.m_nParameterID != parameter.parameterID)) return false;
    if (!sign.sameName) return Fits(value.m_Value, parameter);
    const CUtlString& name = parameter.*sign.sameName;
    // Two empty names only count as the same for the first sign, where the id agrees as well. That
    // sign is recognized by its address, so signs have to be passed as references into the table,
    // not as copies.
    return K_stricmp_fast(value.m_ParameterName, name) == 0 && (!name.IsEmpty() || &sign == kOwnerSigns);
}

// As it is called, or shown.
static bool HasName(const SmartPropParameterDesc_t& parameter, const CUtlString& name) {
    return !name.IsEmpty() && (!K_stricmp_fast(parameter.name, name) || !K_stricmp_fast(parameter.displayName, name));
}

// A file may have got another one's place while the map was closed, and has other parameters under the same ids.
bool CSmartPropParameterValues::CanKnowByID(std::span<const SmartPropParameterDesc_t> parameters,
                                            const CResourceName& smartProp) const {
    // When both names are known they settle it, and the guesses below are not needed.
    if (!m_SmartProp.IsEmpty() && !smartProp.IsEmpty()) return m_SmartProp == smartProp;
    if (m_Values.size() == 1 && parameters.size() == 1) return true;
    // One value that agrees in id and name is enough to trust the ids of the rest. A value without
    // a name can't contradict, so its id suffices.
    return std::ranges::any_of(m_Values, [&](const SmartPropParameterValue_t& value) {
        return std::ranges::any_of(parameters, [&](const SmartPropParameterDesc_t& parameter) {
            return value.m_nParameterID >= 0 && value.m_nParameterID == parameter.parameterID &&
                   (value.m_ParameterName.IsEmpty() || HasName(parameter, value.m_ParameterName));
        });
    });
}

// One that was only moved still has the parameters that it had.
bool CSmartPropParameterValues::IsOfOther(std::span<const SmartPropParameterDesc_t> parameters,
                                          const CResourceName& smartProp) const {
    if (m_SmartProp.IsEmpty() || smartProp.IsEmpty() || m_SmartProp == smartProp) return false;
    // Order doesn't matter, but each pair of id and name must have its counterpart. Values (1, a),
    // (2, b) and parameters (2, b), (1, a) mean the same smart prop under a new name; (3, c)
    // instead of (2, b) means another one.
    return !std::ranges::is_permutation(
        m_Values,
        parameters,
        {},
        [](const auto& value) { return std::pair(value.m_nParameterID, std::string_view(value.m_ParameterName)); },
        [](const auto& parameter) { return std::pair(parameter.parameterID, std::string_view(parameter.name)); });
}

// Older files have whole numbers for some that needn't be.
static bool FitsAgain(const KeyValues3& value, const SmartPropParameterDesc_t& parameter) {
    return Fits(value, parameter) ||
           (parameter.dataType == SmartPropDataType_t::FLOAT && value.GetType() == KV3BasicType::Int);
}

void CSmartPropParameterValues::Sync(std::span<const SmartPropParameterDesc_t> parameters,
                                     const CResourceName& smartProp) {
    // This and CanKnowByID read m_Values and m_SmartProp, so both have to run before the values
    // are moved away and the name is replaced.
    const bool isOther = IsOfOther(parameters, smartProp);
    std::span<const OwnerSign> signs = kOwnerSigns;
    // The last sign goes by id and type alone, which proves nothing when the ids may be those of
    // another smart prop.
    if (!CanKnowByID(parameters, smartProp)) signs = signs.first(signs.size() - 1);
    CUtlVector<SmartPropParameterValue_t> old = std::move(m_Values);
    // Present values take the positions below this count, and the waiting ones follow. Values of
    // other smart props join only on a change of smart prop, as it may be a return to one of them.
    const size_t presentCount = old.size();
    old.insert(old.end(), m_WaitingValues.begin(), m_WaitingValues.end());
    if (isOther) old.insert(old.end(), m_ValuesOfOthers.begin(), m_ValuesOfOthers.end());

    // For each old value the parameter that it goes to, or null. A value gets at most one
    // parameter, and a parameter at most one value.
    std::vector<const SmartPropParameterDesc_t*> owners(old.size());
    const auto hasValue = [&](const SmartPropParameterDesc_t& parameter) {
        return std::ranges::find(owners, &parameter) != owners.end();
    };
    const auto findOwners = [&](size_t begin, size_t end) {
        // Signs are the outer loop, so a surer one is tried on all pairs before a weaker one. If
        // (1, width), (2, height) meet the parameters (1, height), (2, width), the values follow
        // their names before the ids could mislead.
        for (const OwnerSign& sign : signs)
            for (const SmartPropParameterDesc_t& parameter : parameters)
                for (size_t i = begin; i < end; ++i)
                    if (!owners[i] && !hasValue(parameter) && HasSign(sign, old[int(i)], parameter) &&
                        (i < presentCount || FitsAgain(old[int(i)].m_Value, parameter)))
                        owners[i] = &parameter;
    };
    // Present values choose first, and older ones only get what remains. Those must also fit the
    // type, while a present value may stay with a parameter whose type changed.
    findOwners(0, presentCount);
    findOwners(presentCount, old.size());

    m_Values = {};
    m_WaitingValues = {};
    // What finds no parameter goes here. Both lists were copied to `old` if they are about to be
    // cleared; without a change of smart prop, the values of others stay untouched.
    CUtlVector<SmartPropParameterValue_t>& left = isOther ? m_ValuesOfOthers : m_WaitingValues;
    left = {};
    for (size_t i = 0; i < owners.size(); ++i) {
        auto& [id, name, value] = old[int(i)];
        // Id and name are taken from the parameter, so that a renamed or renumbered one is up to
        // date from now on.
        if (owners[i])
            m_Values.push_back({owners[i]->parameterID, owners[i]->name, std::move(value)});
        else if (!name.IsEmpty() && std::ranges::none_of(parameters, [&](const auto& parameter) {
                     // If a parameter of this name could take the value, it already has a better
                     // one, so this one is dropped. Others are kept with the id -1, to be found by
                     // name only.
                     return HasName(parameter, name) && FitsAgain(value, parameter);
                 }))
            left.push_back({-1, name, std::move(value)});
    }
    // Looks at the owners, not at m_Values, so the defaults added here don't affect the check.
    for (const SmartPropParameterDesc_t& parameter : parameters)
        if (!hasValue(parameter)) m_Values.push_back({parameter.parameterID, parameter.name, parameter.defaultValue});
    m_SmartProp = smartProp;
}

// --- Documents ------------------------------------------------------------------------------------------

void CSmartPropInstanceData::Load(CKV3TransferLoadContext& context) {
    static const KeyValues3 nothing;
    const KeyValues3& table = *context.CurrentObject();

    CUtlVector<SmartPropElementConfig_t> configs;
    // The context's path names the member while it is read, so each push needs its pop.
    context.PushMemberName("configuration");
    LoadValue(
        TypeOf<decltype(configs)>::type, &configs, *table.FindMember("configuration", nullptr, &nothing), context);
    context.PopMemberPath();
    // Nothing has been evaluated yet, and Save would drop what isn't marked.
    for (SmartPropElementConfig_t& config : configs) config.m_bUsed = true;
    m_ElementConfigs = CSmartPropElementConfigs(std::move(configs));

    // Also clears the waiting values, those of others and the smart prop's name from before.
    m_ParameterValues = {};
    if (const KeyValues3* byName = table.FindMember("parameterValues")) { // older files
        for (int i = 0; i < byName->GetMemberCount(); ++i)
            m_ParameterValues.m_Values.push_back({-1, byName->GetMemberName(i), *byName->GetMember(i)});
    } else if (const KeyValues3* parameters = table.FindMember("parameters")) {
        context.PushMemberName("parameters");
        LoadObjectValue(m_ParameterValues, *parameters, context);
        context.PopMemberPath();
        auto& values = m_ParameterValues.m_Values;
        const auto isKnown = [](const SmartPropParameterValue_t& value) { return value.m_nParameterID >= 0; };
        // They stay present values, which Sync serves first and without asking for a fitting type.
        if (std::ranges::none_of(values, isKnown)) return; // of an older file, which was saved without its smart prop
        // Ids 4, -1, 7 become 4, 7 and then -1, each group in its former order. The second group
        // is copied before it is erased, as erasing ends its iterators.
        const auto waiting = std::ranges::stable_partition(values, isKnown);
        m_ParameterValues.m_WaitingValues.assign(waiting.begin(), waiting.end());
        values.erase(waiting.begin(), waiting.end());
    }
}

void CSmartPropInstanceData::Save(CKV3TransferSaveContext& context) const {
    KeyValues3& table = *context.CurrentObject();
    CUtlVector<SmartPropElementConfig_t> used;
    std::ranges::copy_if(m_ElementConfigs.GetAll(), std::back_inserter(used), &SmartPropElementConfig_t::m_bUsed);
    if (!used.IsEmpty()) SaveValue(TypeOf<decltype(used)>::type, &used, *table.AddMember("configuration"), context);
    // Works on a copy, as this method is const. The waiting values are written into the same list
    // and keep the id -1, by which Load separates them again.
    CSmartPropParameterValues all = m_ParameterValues;
    all.m_Values.insert(all.m_Values.end(), all.m_WaitingValues.begin(), all.m_WaitingValues.end());
    SaveObjectValue(all, false, *table.AddMember("parameters"), context);
}
