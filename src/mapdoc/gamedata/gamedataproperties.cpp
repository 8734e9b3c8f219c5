// The keys of entities as properties: "spawnflags#2" is the third flag, and "tags#red" whether there is a tag "red".

#include "fgdlib/kv3attribute.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/mapassetclasses.h"
#include "mapdoc/mapworld.h"
#include "mapdoc/properties.h"
#include "morv0/containers.h"
#include "morv0/parse.h"
#include "morv0/tokenizer.h"

namespace {

// GetPropertyNames lists this only for dynamic tag lists. GetPropertyInfo marks it with addsTag,
// and StoreProperty drops writes to it, so the placeholder itself doesn't end up among the tags.
constexpr const char* kAddTag = "ATTR_NAME__ADD_CUSTOM_TAG"; // stands for a tag that the user is about to name

bool IsTagList(const CFGDVariable& variable) {
    return variable.m_Type.type == FGD_TAG_LIST || variable.m_Type.type == FGD_TAG_LIST_DYNAMIC;
}

// The span points into the game data's own list, so nothing is copied. A variable without choices
// gives an empty span, which lets callers loop or index-check without a test for null.
std::span<const CFGDChoice> GetChoices(const CFGDVariable& variable) {
    if (!variable.m_pChoices) return {};
    return variable.m_pChoices->choices;
}

// What a name with a "#" means.
struct PartOfKey {
    const CFGDVariable* variable = nullptr; // null: it is the name of a key
    // Points into the choices of the variable. It stays null for tags, so callers tell the two
    // kinds of part apart by this member.
    const CFGDChoice* flag = nullptr;
    std::string tag;
};

// Splits at the first "#" and looks up what stands before it. For "spawnflags#2" that is the
// variable "spawnflags" and the part "2", which gives choices[2]. The number is a position in the
// class's list; the bits come from the value of that choice.
PartOfKey FindPart(const CFGDClass* fgdClass, std::string_view name) {
    const size_t place = name.find('#');
    const CFGDVariable* variable =
        fgdClass && place != name.npos ? fgdClass->FindVariable(name.substr(0, place)) : nullptr;
    // Without a class, a "#" or a declared variable in front of it, the whole name counts as that
    // of an ordinary key.
    if (!variable) return {};
    const std::string part(name.substr(place + 1));
    // Any text is accepted here, whether the class declares such a tag or not, because users may
    // have tags of their own.
    if (IsTagList(*variable)) return {variable, nullptr, part};
    const std::span<const CFGDChoice> choices = GetChoices(*variable);
    // Text that is no integer becomes -1 and so fails the same range check as a number past the
    // last choice. Both then count as ordinary keys.
    const int bit = IsIntegerText(part) ? K_atoi(part) : -1;
    if (variable->m_Type.type != FGD_FLAGS || bit < 0 || size_t(bit) >= choices.size()) return {};
    return {variable, &choices[size_t(bit)], {}};
}

// Only the first character counts: "" and "0" are off, "1" is on. That fits the "1" and "0" that
// GetPropertyValue gives for parts.
bool IsOn(const char* value) { return *value && *value != '0'; }

} // namespace

// True also for a key that the class declares but the node doesn't store, and for a stored key
// that the class doesn't know. GetPropertyValue can therefore still return false for a name that
// passes here.
bool CMapGameDataNode::HasProperty(const char* name) {
    return CMapEntityIONode::HasProperty(name) || GetKeyValue(name) || FindPart(m_pClass, name).variable ||
           (m_pClass && m_pClass->FindVariable(name));
}

void CMapGameDataNode::GetPropertyNames(CUtlVector<CUtlString>& names) {
    CMapEntityIONode::GetPropertyNames(names);
    CUtlOrderedSet<std::string> known; // in lower case
    const auto add = [&](const CUtlString& name) {
        if (known.Add(LowerText(name))) names.push_back(name);
    };
    // What the base class has listed is entered first, so that a key that differs from it only in
    // letter case isn't listed a second time.
    for (const CUtlString& name : CUtlVector<CUtlString>(names)) known.Add(LowerText(name));
    // Added before the class's variables, which puts it ahead of them; their own "targetname" is
    // then dropped as a duplicate.
    if (HasProperty("targetname")) add("targetname");
    if (m_pClass)
        for (const CFGDVariable* variable : m_pClass->m_Variables) {
            // A key of flags or tags is listed by its parts and not under its plain name, though
            // HasProperty and GetPropertyValue accept the plain name too.
            const std::span<const CFGDChoice> choices = GetChoices(*variable);
            const char* key = variable->m_Name.c_str();
            if (variable->m_Type.type == FGD_FLAGS) {
                // The index has to be the position in the choices, since FindPart uses it to index
                // the same list.
                for (size_t i = 0; i < choices.size(); ++i) add(CUtlString::CreateFormatted("%s#%i", key, int(i)));
            } else if (IsTagList(*variable)) {
                for (const CFGDChoice& tag : choices) add(CUtlString::CreateFormatted("%s#%s", key, tag.text.c_str()));
                // Tags that are set and also declared come up in both loops; the set of known
                // names keeps only the first.
                for (const CUtlString& tag : GetKeyTags(key)) // with those of the user's own
                    add(CUtlString::CreateFormatted("%s#%s", key, tag.c_str()));
                if (variable->m_Type.type == FGD_TAG_LIST_DYNAMIC)
                    add(CUtlString::CreateFormatted("%s#%s", key, kAddTag));
            } else {
                add(variable->m_Name);
            }
        }
    // Keys that the class doesn't declare come last. The test also keeps out the plain name of a
    // flags or tags key, which is stored but was listed above by its parts.
    for (const auto& [key, value] : GetAllKeyValues())
        if (!m_pClass || !m_pClass->FindVariable(key)) add(key);
}

bool CMapGameDataNode::GetPropertyValue(const char* name, CUtlString& value) {
    if (CMapEntityIONode::GetPropertyValue(name, value)) return true;
    if (const PartOfKey part = FindPart(m_pClass, name); part.variable) {
        const char* key = part.variable->m_Name.c_str();
        const uint32_t bits = part.flag ? uint32_t(part.flag->value) : 0;
        // A flag may cover several bits and is on only when all of them are set: with the value 6,
        // a key of 2 gives 2 & 6 = 2, so "0". The test of bits itself keeps a choice with value 0
        // off, as the comparison would otherwise hold for every key.
        const bool isOn = part.flag ? bits && (GetKeyFlags(key) & bits) == bits : HasKeyTag(key, part.tag.c_str());
        value = isOn ? "1" : "0";
        return true;
    }
    const char* text = GetKeyValue(name);
    // The value is emptied even when there is no key; GetPropertyInfo relies on that, as it
    // ignores the result. The result depends on the pointer, so a key that is stored as "" still
    // counts as found.
    value = text ? text : "";
    return text;
}

bool CMapGameDataNode::StoreProperty(const char* name, const char* value) {
    if (CMapEntityIONode::StoreProperty(name, value)) return true;
    const PartOfKey part = FindPart(m_pClass, name);
    // A flag changes just its own bits in the key: turning on a choice with value 4 passes 4 to
    // SetKeyFlags. A name that is no part goes to SetOwnKey as a whole key, and a tag to SetKeyTag
    // unless it is the placeholder.
    if (part.flag)
        SetKeyFlags(part.variable->m_Name.c_str(), uint32_t(part.flag->value), IsOn(value));
    else if (!part.variable)
        SetOwnKey(*this, name, value);
    else if (part.tag != kAddTag)
        SetKeyTag(part.variable->m_Name.c_str(), part.tag.c_str(), IsOn(value));
    // True even for the placeholder, where nothing was stored.
    return true;
}

bool CMapGameDataNode::GetPropertyType(const char* name, CFGDVariableType& type) {
    if (CMapEntityIONode::GetPropertyType(name, type)) return true;
    // Each flag or tag is a switch of its own, whatever the type of the key that holds it.
    if (FindPart(m_pClass, name).variable) return type = {FGD_BOOLEAN, {}, {}}, true;
    if (const CFGDVariable* variable = m_pClass ? m_pClass->FindVariable(name) : nullptr)
        return type = variable->m_Type, true;
    // Undeclared keys are plain text, but only while they exist. For other names the false makes
    // GetPropertyInfo give up as well.
    if (!GetKeyValue(name)) return false;
    type = {FGD_STRING, {}, {}};
    return true;
}

// --- What editors are told ------------------------------------------------------------------------------

// Whether the condition that game data sets for a key holds: a value of another key, or a function of the entity.
static bool IsEnabled(CMapGameDataNode& node, const CFGDVariable& variable) {
    const KeyValues3* condition = variable.m_Metadata.FindMember("enabled");
    if (!condition) return true;
    CUtlString value;
    const char* other = condition->GetMemberString("variable");
    // When the other key has no value, this half of the condition is skipped and only the function
    // below can disable the key.
    if (*other && node.GetPropertyValue(other, value)) {
        const char* expected = condition->GetMemberString("value");
        const KeyValues3* values = condition->FindMember("values");
        // Without a list the other key's value is accepted unless "value" objects; with a list,
        // one entry has to match, so an empty list never holds.
        bool holds = !values;
        for (int i = 0; values && i < values->GetArrayElementCount(); ++i)
            holds |= !K_stricmp_fast(values->GetArrayElement(i)->GetString(), value);
        // A single "value" replaces the result of the list. With "value" as "1" and the other key
        // at "0", the key is disabled whatever the list says.
        if (*expected) holds = !K_stricmp_fast(expected, value);
        if (!holds) return false;
    }
    // Both halves have to hold: the function is asked only after the value has passed, and no
    // function means enabled.
    const char* function = condition->GetMemberString("function");
    return !*function || node.EvaluateEnableFunction(function);
}

static void DescribeLimits(const CFGDVariable& variable, MapPropertyInfo_t& info) {
    // Leaves the number as it was when the metadata lacks the member, and returns whether it was
    // there, so that a limit of 0 differs from no limit.
    const auto read = [&](const CKV3MemberName& name, double& number) {
        const KeyValues3* member = variable.m_Metadata.FindMember(name);
        if (member) number = member->GetDouble();
        return member != nullptr;
    };
    const bool hasMinimum = read("min", info.minimum), hasMaximum = read("max", info.maximum);
    read("step", info.step);
    if (hasMinimum || hasMaximum)
        info.constraint = hasMinimum && hasMaximum ? MapPropertyInfo_t::RANGE
                          : hasMinimum             ? MapPropertyInfo_t::MINIMUM
                                                   : MapPropertyInfo_t::MAXIMUM;
    // Runs after the limits because the type takes precedence: an integer with "min", "max" and
    // choices ends up as CHOICES, though its limits stay filled in.
    switch (variable.m_Type.Innermost()) {
    case FGD_INTEGER:
    case FGD_CHOICES:
    case FGD_GAMEUNITCLASS:
    case FGD_GAMEITEMCLASS:
        // Needs choiceCount, which GetPropertyInfo has to set before it calls this. Without
        // choices, the constraint from the limits remains.
        if (info.choiceCount > 0) info.constraint = MapPropertyInfo_t::CHOICES;
        break;
    case FGD_MATERIALGROUP:
    case FGD_ANIMGRAPH_ENUM:
    case FGD_ANIMGRAPH: info.constraint = MapPropertyInfo_t::CHOICES; break;
    case FGD_SUGGESTIONS:
    case FGD_SEQUENCE:
    case FGD_PARENT_ATTACHMENT:
    case FGD_NPC_ABILITY_NAME: info.constraint = MapPropertyInfo_t::SUGGESTIONS; break;
    default: break;
    }
}

bool CMapGameDataNode::GetPropertyInfo(const char* name, MapPropertyInfo_t& info) {
    if (CMapEntityIONode::GetPropertyInfo(name, info)) return true;
    // Also fills info.type, whose parameter is used for the editor hints at the end.
    if (!GetPropertyType(name, info.type)) return false;
    CUtlString value;
    GetPropertyValue(name, value);
    DescribeBinding(name, info);
    if (m_pClass) {
        info.locTokenSet = m_pClass->m_ContextName;
        // The name goes in whole, so that a flag gets a key of its own, such as
        // "Attribute.light.spawnflags#2" for a class "light".
        info.locKey = CUtlString::CreateFormatted("Attribute.%s.%s", m_pClass->m_Name.c_str(), name);
    }

    if (const PartOfKey part = FindPart(m_pClass, name); part.variable) {
        const CUtlString defaultText = part.variable->GetDefaultValueText();
        info.group = part.flag ? part.variable->m_Name : part.variable->m_LongName;
        info.addsTag = part.tag == kAddTag;
        if (part.flag) {
            info.displayName = part.flag->caption;
            // The "&" binds before the "?": a default of "5" gives "1" for a flag with value 4 and
            // "0" for one with value 2.
            info.defaultText = K_atoi(defaultText) & part.flag->value ? "1" : "0";
        } else if (info.addsTag) {
            info.displayName = "Add Custom Tag...";
            info.defaultText = "0";
        } else {
            for (const CFGDChoice& tag : GetChoices(*part.variable))
                if (!K_stricmp_fast(tag.text, part.tag)) info.displayName = tag.caption;
            // A tag that the class doesn't declare, or declares without a caption, is shown as its
            // own text.
            if (info.displayName.IsEmpty()) info.displayName = part.tag;
            // A default of "red,blue" makes "tags#red" on by default and "tags#green" off.
            for (const CUtlString& tag : K_SplitString(defaultText, ",")) // "1" when it is one of these
                if (!K_stricmp_fast(tag, part.tag)) info.defaultText = "1";
            if (info.defaultText.IsEmpty()) info.defaultText = "0";
        }
        // Both texts are "1" or "0" here, so a plain comparison will do.
        info.isDefault = value == info.defaultText;
        return true;
    }

    const CFGDVariable* variable = m_pClass ? m_pClass->FindVariable(name) : nullptr;
    info.isTyped = m_EntityProperties && m_EntityProperties->GetStoredType(name) != DmAttributeType_t::String;
    info.isDeclared = variable;
    // The rest comes from the declaration, so an undeclared key ends here with its type, its
    // binding and isTyped.
    if (!variable) return true;
    const KeyValues3& metadata = variable->m_Metadata;
    info.displayName = variable->m_LongName;
    info.group = metadata.GetMemberString("group");
    info.isImportant = metadata.GetMemberBool("important");
    info.isHidden = metadata.GetMemberBool("hidden");
    // A bias counts only between two limits, so one without both "min" and "max" is ignored.
    info.isBiased = metadata.GetMemberBool("biased") && metadata.FindMember("min") && metadata.FindMember("max");
    info.sortPriority = metadata.GetMemberInt("sort_priority");
    // Adds to what was set before and never clears it. A key whose condition fails is shown as
    // read-only, not hidden.
    info.isReadOnly |= metadata.GetMemberBool("readonly") || !IsEnabled(*this, *variable);
    info.choiceCount = int(GetChoices(*variable).size());
    info.defaultText = variable->GetDefaultValueText();
    // A key that isn't stored counts as default. Booleans are compared by meaning as well, so that
    // different spellings of the same truth value are equal.
    info.isDefault =
        !GetKeyValue(name) || !K_stricmp_fast(value, info.defaultText) ||
        (variable->m_Type.Innermost() == FGD_BOOLEAN && K_StringToBool(value) == K_StringToBool(info.defaultText));
    DescribeLimits(*variable, info);
    // Only one hint fits, so the type decides first and the filter from the metadata is used for
    // the remaining types. Here the hint is the type's parameter and the class, joined by "!".
    if (variable->m_Type.Innermost() == FGD_SUBCLASS_CHOICE)
        info.editorHint = CUtlString::CreateFormatted("%s!%s", info.type.parameter.c_str(), m_pClass->m_Name.c_str());
    else if (variable->m_Type.Innermost() == FGD_KDATA_CHOICE)
        info.editorHint = info.type.parameter;
    else if (const char* filter = metadata.GetMemberString("initial_filter_string"); *filter)
        info.editorHint = CUtlString::CreateFormatted("*initialFilterString=%s", filter);
    return true;
}

bool CMapGameDataNode::GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) {
    if (CMapEntityIONode::GetPropertyChoices(name, choices)) return true;
    const CFGDVariable* variable = m_pClass ? m_pClass->FindVariable(name) : nullptr;
    // False means that the key has no list at all; a declared list that is empty still returns
    // true.
    if (!variable || !variable->m_pChoices) return false;
    for (const CFGDChoice& choice : variable->m_pChoices->choices)
        choices.push_back({choice.text, choice.caption, choice.extraText, choice.userData});
    return true;
}

// True when a change of this key can alter other properties: because their "enabled" condition
// reads it, directly or through a function, or because it names an asset that declares nested
// values.
bool CMapGameDataNode::IsControllingProperty(const char* name) {
    if (!m_pClass) return false;
    for (const CFGDVariable* variable : m_pClass->m_Variables)
        if (const KeyValues3* condition = variable->m_Metadata.FindMember("enabled"))
            if (!K_stricmp_fast(condition->GetMemberString("variable"), name) ||
                EnableFunctionUses(condition->GetMemberString("function"), name))
                return true;
    return std::ranges::any_of(m_AssetKeys,
                               [name](const AssetKey_t& key) { return !K_stricmp_fast(key.variable->m_Name, name); });
}

// --- Values that assets declare -------------------------------------------------------------------------

namespace {

CMapGameDataNode* FindNode(const ToolAttrPath& path) {
    // The token has to be checked before the cast, which itself doesn't test what kind of object
    // the path holds. Callers must expect null, also for map nodes that have no game data.
    if (path.m_ClassToken != CUtlStringToken("CMapNode")) return nullptr;
    return ElementCast<CMapGameDataNode>(static_cast<CMapNode*>(path.m_pObject));
}

// The table of the nested keys that has a name, with the class of the asset that declares it, if there is one. All
// nodes share the attributes, so that the node comes with each call.
class NestedKeyTable final : public IKV3FGDTargetResolver {
public:
    // The game data is kept by reference and has to outlive the table; the name is a copy.
    NestedKeyTable(const CFGDGameData& gameData, const CUtlString& name) : m_GameData(gameData), m_Name(name) {}

    const CFGDGameData* GetGameData() override { return &m_GameData; }
    const CFGDClass* GetClass(const ToolAttrPath& path) override {
        if (const CMapGameDataNode* node = FindNode(path))
            for (const CMapGameDataNode::AssetKey_t& key : node->GetAssetKeys())
                if (!K_stricmp_fast(key.destination, m_Name)) return key.FindAssetClass(*node);
        return nullptr;
    }
    // For writing: creates the table when it is missing and marks the node as modified. Mere reads
    // have to go through FindRootTable, which does neither.
    KeyValues3* FindOrCreateRootTable(const ToolAttrPath& path) override {
        CMapGameDataNode* node = FindNode(path);
        return node ? node->GetNestedKeysForModify().FindOrCreateMember(m_Name) : nullptr;
    }
    const KeyValues3* FindRootTable(const ToolAttrPath& path, KV3RootQuery* = nullptr) override {
        const CMapGameDataNode* node = FindNode(path);
        return node ? node->GetNestedKeys().FindMember(m_Name) : nullptr;
    }

    // The attributes are created with this table as their resolver, so it must live as long as
    // they are in use.
    KV3AttributeCache m_Attributes;

private:
    const CFGDGameData& m_GameData;
    const CUtlString m_Name;
};

NestedKeyTable& GetNestedKeyTable(const CUtlString& name) {
    // Allocated once and not freed, so that attributes handed out to editors keep a valid table.
    // Names that differ only in letter case share one table.
    static auto& tables = *new std::map<std::string, std::unique_ptr<NestedKeyTable>, NoCaseLess>;
    std::unique_ptr<NestedKeyTable>& table = tables[name];
    if (!table) table = std::make_unique<NestedKeyTable>(GetMapAssetClasses().GetGameData(), name);
    return *table;
}

} // namespace

void CMapGameDataNode::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CMapEntityIONode::GetAttributes(path, attributes);
    // First the destinations of the asset keys, then stored tables that no such key claims, so
    // that values whose asset is gone still show up.
    std::vector<CUtlString> names;
    for (const AssetKey_t& key : m_AssetKeys) names.push_back(key.destination);
    for (int i = 0; i < m_NestedKeys.GetMemberCount(); ++i) {
        const CUtlString name = m_NestedKeys.GetMemberName(i);
        if (std::ranges::none_of(names, [&](const CUtlString& own) { return !K_stricmp_fast(own, name); }))
            names.push_back(name);
    }
    for (const CUtlString& name : names) {
        NestedKeyTable& table = GetNestedKeyTable(name);
        // Declared values get an attribute even when nothing is stored for them yet; a table
        // without a class goes straight on to its stored values.
        if (const CFGDClass* fgdClass = table.GetClass(path))
            for (const CFGDVariable* variable : fgdClass->m_Variables)
                attributes.push_back(table.m_Attributes.GetDeclared(*fgdClass, *variable, table));
        const KeyValues3* values = table.FindRootTable(path);
        // Stored values that no attribute covers take their type from the value itself. The search
        // runs over the whole list, so a name that the base class or an earlier table already has
        // isn't added again.
        for (int i = 0; values && i < values->GetMemberCount(); ++i)
            if (!FindToolAttribute(attributes, values->GetMemberName(i), false))
                attributes.push_back(table.m_Attributes.GetUndeclared(
                    *table.GetGameData(), values->GetMemberName(i), values->GetMember(i)->GetType(), table));
    }
}
