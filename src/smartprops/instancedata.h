#pragma once
// What a map keeps for each placed smart prop: the values that a user gave to its parameters, and for each element the
// random seed, the chosen child and the user's edits of its locators.
//
// An evaluation reads this and returns the element part as it should be kept: EvaluateSmartProp in evaluate.h.

#include "common/resourcename.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"
#include "schemalib/platform_types.h"

#include <limits>
#include <span>
#include <string_view>
#include <unordered_map>

enum class SmartPropDataType_t : int32_t;
struct SmartPropParameterDesc_t;

// The ids of the elements from the root to one of them, with the number of the instance behind each element that places
// several.
using SmartPropElementPath_t = CUtlVector<int32_t>;
struct SmartPropElementPathHash {
    size_t operator()(const SmartPropElementPath_t& path) const;
};

// A user's edit of one locator, relative to what the definition says.
struct SmartPropLocatorConfig_t {
    FIELDS(SmartPropLocatorConfig_t)
    FIELD(CUtlString, m_LocatorName)
    FIELD(CTransform, m_DeltaTransform)
    FIELD(Vector, m_vDeltaMin)
    FIELD(Vector, m_vDeltaMax)
    FIELD(float, m_flDeltaValue)
    END_FIELDS
    void OmitDefaults(CKV3TransferSaveContext& context) const;
};

struct SmartPropElementConfig_t {
    static constexpr int32_t UNSET = std::numeric_limits<int32_t>::min();
    static constexpr int32_t NO_CHILD = -1;

    FIELDS(SmartPropElementConfig_t)
    FIELD(SmartPropElementPath_t, m_ElementPath, {}, .key = "elementPath")
    FIELD(int32_t, m_nRandomSeed, UNSET, .key = "randomSeed")
    FIELD(int32_t, m_nChoiceValue, UNSET, .key = "choiceValue") // the id of the chosen child
    FIELD(CUtlVector<SmartPropLocatorConfig_t>, m_LocatorConfig)
    END_FIELDS
    void LoadOldChoice(CKV3TransferLoadContext& context);

    // By name, in any letter case.
    const SmartPropLocatorConfig_t* FindLocatorConfig(std::string_view name) const;
    SmartPropLocatorConfig_t& FindOrAddLocatorConfig(std::string_view name);
    void RemoveLocatorConfig(std::string_view name); // the last one takes its place

    bool m_bUsed = false; // by the last evaluation; others are not saved
};

// The configurations of many elements, in the order in which they were added.
class CSmartPropElementConfigs {
public:
    CSmartPropElementConfigs() = default;
    explicit CSmartPropElementConfigs(CUtlVector<SmartPropElementConfig_t> configs);

    const CUtlVector<SmartPropElementConfig_t>& GetAll() const { return m_Configs; }
    // The first of that path.
    const SmartPropElementConfig_t* Find(const SmartPropElementPath_t& path) const;
    SmartPropElementConfig_t* Find(const SmartPropElementPath_t& path);
    SmartPropElementConfig_t& FindOrAdd(const SmartPropElementPath_t& path);
    void ClearUsed();

    enum ResetFlags_t : uint32_t { RESET_SEEDS = 1, RESET_CHOICES = 2, RESET_LOCATORS = 4 };
    void Reset(uint32_t flags);

private:
    CUtlVector<SmartPropElementConfig_t> m_Configs;
    std::unordered_map<SmartPropElementPath_t, int, SmartPropElementPathHash> m_Index;
};

// Texts are the same whether or not they are marked as references: the default of a model is, and a chosen one isn't.
bool AreSameValues(const KeyValues3& a, const KeyValues3& b);

struct SmartPropParameterValue_t {
    FIELDS(SmartPropParameterValue_t)
    FIELD(int32_t, m_nParameterID, 0, .key = "parameterID") // -1: only known by name yet
    FIELD(CUtlString, m_ParameterName, {}, .key = "parameterName")
    FIELD(KeyValues3, m_Value, KeyValues3(), .key = "value")
    END_FIELDS
};

class CSmartPropParameterValues {
    FIELDS(CSmartPropParameterValues)
    FIELD(CUtlVector<SmartPropParameterValue_t>, m_Values, {}, .key = "values")
    END_FIELDS

    // Null when there is none of that id. Ids below 0 are none.
    const KeyValues3* Find(int32_t parameterID) const;
    // Nor one that can't be read as the type. It stays, since the parameter may get its former type back.
    const KeyValues3* Find(int32_t parameterID, SmartPropDataType_t type) const;
    // False when there is no such parameter, or when it has this value already.
    bool Set(int32_t parameterID, const KeyValues3& value);
    bool Remove(int32_t parameterID);
    // Brings the values in line with the parameters that the definition has now, one for each. A value stays with its
    // parameter when that got another id, or another name and the value still fits; new parameters get their defaults.
    // Values of other smart props only stay where the names are the same. Without `smartProp`, and in a loaded map,
    // which doesn't say whose they are, ids count when some of the names are still the same.
    void Sync(std::span<const SmartPropParameterDesc_t> parameters, const CResourceName& smartProp = {});
    // Whether they are known to be of another smart prop, and not of this one before it was moved.
    bool IsOfOther(std::span<const SmartPropParameterDesc_t> parameters, const CResourceName& smartProp) const;

    CResourceName m_SmartProp; // whose values these are; empty: unknown
    // Of parameters that are gone. They are saved, and return to a parameter of the same name and type.
    CUtlVector<SmartPropParameterValue_t> m_WaitingValues;
    // Those of other smart props, which the user may only have left to look at this one. No file has them.
    CUtlVector<SmartPropParameterValue_t> m_ValuesOfOthers;

private:
    bool CanKnowByID(std::span<const SmartPropParameterDesc_t> parameters, const CResourceName& smartProp) const;
};

class CSmartPropInstanceData {
public:
    CSmartPropElementConfigs m_ElementConfigs;
    CSmartPropParameterValues m_ParameterValues;

    // The members "configuration" and "parameters" of the context's current table.
    void Load(CKV3TransferLoadContext& context);
    void Save(CKV3TransferSaveContext& context) const;
};
