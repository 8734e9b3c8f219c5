/*
 * Presents one parameter of a smart prop as an editable attribute. The constructor derives the
 * attribute type and ranges from the description, and these decide which editor is offered. Values
 * pass through the node that the attribute path points at: texts are parsed by type and stored
 * under the parameter's ID, and reading falls back on the default when nothing is stored. Writing
 * works only for a parameter that already has a stored value.
 */
#include "mapdoc/smartprops/parameter.h"

#include "mapdoc/smartprops/smartprop.h"

namespace {

// How editors see the types of variables, and how many numbers they consist of.
struct TypeRow {
    ToolAttrType_t type;
    // Zero stands for a value that is not an array of numbers; such types are converted by their
    // own calls.
    int count = 0;
    bool isOfIntegers = false;
};
// The constructor uses the data type as an index into this table, so the rows must keep the order
// of that enumeration.
constexpr TypeRow kTypes[] = {
    // in the order of SmartPropDataType_t
    {TOOLATTR_UNTYPED},
    {TOOLATTR_STRING},
    {TOOLATTR_BOOL},
    {TOOLATTR_INT},
    {TOOLATTR_FLOAT},
    {TOOLATTR_VECTOR2D, 2},
    {TOOLATTR_VECTOR, 3},
    {TOOLATTR_VECTOR4D, 4},
    {TOOLATTR_COLOR, 3, true},
    {TOOLATTR_ANGLES, 3},
};

CMapSmartProp* FindNode(const ToolAttrPath& path) {
    // The object is an untyped pointer, so the class token has to be checked before the cast. A
    // map node that is no smart prop then gives null as well.
    const bool isNode = path.m_pObject && path.m_ClassToken == CUtlStringToken("CMapNode");
    return isNode ? ElementCast<CMapSmartProp>(static_cast<CMapNode*>(path.m_pObject)) : nullptr;
}

} // namespace

CMapSmartPropParameter::CMapSmartPropParameter(const SmartPropParameterDesc_t& description)
    : m_Description(description) {
    using enum SmartPropParameterKind_t;
    // Models, options and material groups are chosen by name, so they are strings whatever data
    // type the description has.
    m_Type = description.kind == PARAMETER_VALUE ? kTypes[int(description.dataType)].type : TOOLATTR_STRING;
    // An empty group name is replaced by the name under which GetStringChoices offers that choice,
    // so the default is found in the list.
    if (description.kind == PARAMETER_MATERIAL_GROUP && !*m_Description.defaultValue.GetString())
        m_Description.defaultValue.SetString("default");
    if (m_Type == TOOLATTR_INT)
        m_IntRange = {description.minimum.GetInt(), description.maximum.GetInt()};
    else if (m_Type == TOOLATTR_FLOAT)
        m_FloatRange = {description.minimum.GetFloat(), description.maximum.GetFloat()};
}

const ToolAttrIntRange_t* CMapSmartPropParameter::GetIntRange() {
    // Limits that are equal or reversed, such as 0 and 0, mean that there is no range, and
    // GetEditKind then falls back on the plain editor.
    return m_IntRange.minimum < m_IntRange.maximum ? &m_IntRange : nullptr;
}
const ToolAttrFloatRange_t* CMapSmartPropParameter::GetFloatRange() {
    return m_FloatRange.minimum < m_FloatRange.maximum ? &m_FloatRange : nullptr;
}

int CMapSmartPropParameter::GetEditKind() {
    using enum SmartPropParameterKind_t;
    switch (m_Description.kind) {
    case PARAMETER_VALUE: return GetIntRange() || GetFloatRange() ? EDIT_RANGE : EDIT_PLAIN;
    case PARAMETER_MODEL: return EDIT_RESOURCE;
    default: return EDIT_CHOICES;
    }
}

const char* CMapSmartPropParameter::GetEditSubType() {
    return m_Description.kind == SmartPropParameterKind_t::PARAMETER_MODEL ? "kmdl" : "";
}

bool CMapSmartPropParameter::GetStringChoices(void*, const ToolAttrPath& path,
                                              CUtlVector<ToolAttrStringChoice_t>& choices) {
    using enum SmartPropParameterKind_t;
    if (GetEditKind() != EDIT_CHOICES) return false;
    choices.clear();
    if (m_Description.kind == PARAMETER_OPTIONS) {
        for (int i = 0; i < m_Description.optionValues.Count(); ++i) {
            const CUtlString& value = m_Description.optionValues[i];
            // Display names may be fewer than the values or empty; the value itself is shown then.
            const bool hasName =
                m_Description.optionDisplayNames.IsValidIndex(i) && !m_Description.optionDisplayNames[i].IsEmpty();
            choices.push_back({value, hasName ? m_Description.optionDisplayNames[i] : value, {}});
        }
        return true;
    }
    // Offered first and even if no model can be asked; the loop below leaves out the model's own
    // group of that name.
    choices.push_back({"default", "default", {}});
    CMapSmartProp* node = FindNode(path);
    if (!node || !g_pMapModelFactory || m_Description.modelName.IsEmpty()) return true;
    // Created just to ask for its groups and released after the loop.
    if (const auto model = g_pMapModelFactory->CreateModel(m_Description.modelName.Get(), *node, 0, ""))
        for (const CUtlString& group : model->GetMaterialGroupNames())
            if (!group.IsEmpty() && K_stricmp_fast(group, "default") != 0) choices.push_back({group, group, {}});
    return true;
}

// --- The value ------------------------------------------------------------------------------------------

static const KeyValues3* FindValue(const ToolAttrPath& path, int parameter) { // null: there is none
    const CMapSmartProp* node = FindNode(path);
    return node ? node->GetSettings().m_ParameterValues.Find(parameter) : nullptr;
}

bool CMapSmartPropParameter::SetValue(const ToolAttrPath& path, const KeyValues3& value) {
    // A value that the node doesn't store is not added here, and the caller gets false.
    const KeyValues3* present = FindValue(path, m_Description.parameterID);
    if (!present) return false;
    // Counts as success but sends no notifications, since nothing changes.
    if (AreSameValues(*present, value)) return true;
    // Has to come before the settings are touched, so that listeners still meet the old value.
    path.NotifyPreChange(this);
    FindNode(path)->GetSettingsForModify().m_ParameterValues.Set(m_Description.parameterID, value);
    path.NotifyChanged(this);
    return true;
}

bool CMapSmartPropParameter::SetValueFromString(const ToolAttrPath& path, const char* text) {
    KeyValues3 value;
    // Always finds a row, since the type itself was taken from this table or is the string type,
    // which is in it. A colour, for instance, is read as 3 integers and a vector as 3 floats.
    const auto row = std::ranges::find(kTypes, m_Type, &TypeRow::type);
    switch (m_Type) {
    case TOOLATTR_UNTYPED: break;
    case TOOLATTR_STRING: value.SetString(text); break;
    case TOOLATTR_BOOL: value.SetBoolFromString(text); break;
    case TOOLATTR_INT: value.SetIntFromString(text); break;
    case TOOLATTR_FLOAT: value.SetDoubleFromString(text); break;
    default:
        row->isOfIntegers ? value.SetIntArrayFromString(row->count, text)
                          : value.SetFloatArrayFromString(row->count, text);
    }
    return SetValue(path, value);
}

// As the smart prop reads it.
const KeyValues3& CMapSmartPropParameter::GetValue(const ToolAttrPath& path) const {
    const CMapSmartProp* node = FindNode(path);
    const bool isPlain = m_Description.kind == SmartPropParameterKind_t::PARAMETER_VALUE;
    // Asks with the type that the parameter expects, unlike FindValue, which asks by ID alone.
    // Without a node or a stored value, the description's default is returned.
    const KeyValues3* stored =
        node ? node->GetSettings().m_ParameterValues.Find(
                   m_Description.parameterID, isPlain ? m_Description.dataType : SmartPropDataType_t::STRING)
             : nullptr;
    if (stored && m_Description.kind == SmartPropParameterKind_t::PARAMETER_MATERIAL_GROUP && !*stored->GetString()) {
        // Static because the method returns a reference, which must outlive the call.
        static const KeyValues3 s_DefaultGroup = [] {
            KeyValues3 name;
            name.SetString("default"); // as its choice is called
            return name;
        }();
        return s_DefaultGroup;
    }
    return stored ? *stored : m_Description.defaultValue;
}

void CMapSmartPropParameter::GetValueAsString(const ToolAttrPath& path, CUtlString* text) {
    const KeyValues3& value = GetValue(path);
    const auto row = std::ranges::find(kTypes, m_Type, &TypeRow::type);
    if (row->count == 0)
        value.ToUtlString(text);
    else
        row->isOfIntegers ? value.IntArrayToString(row->count, text) : value.FloatArrayToString(row->count, text);
}

bool CMapSmartPropParameter::RemoveValue(const ToolAttrPath& path) {
    // Once the value is removed, GetValue returns the default, but SetValue refuses new values
    // because nothing is stored any more.
    return FindValue(path, m_Description.parameterID) &&
           FindNode(path)->GetSettingsForModify().m_ParameterValues.Remove(m_Description.parameterID);
}

bool CMapSmartPropParameter::MatchesSnapshot(const ToolAttrPath& path, bool* valid) {
    if (valid) *valid = true;
    // A parameter without a stored value doesn't match, although GetValue would return the default
    // for it.
    return FindValue(path, m_Description.parameterID) && AreSameValues(GetValue(path), m_Description.defaultValue);
}

bool CMapSmartPropParameter::RestoreSnapshot(const ToolAttrPath& path) {
    // Stores the default as a value of its own instead of removing the entry, so later changes
    // remain possible.
    return SetValue(path, m_Description.defaultValue);
}

bool CMapSmartPropParameter::CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) {
    const KeyValues3* value = FindValue(source, m_Description.parameterID);
    // Works on a copy, because source and target may be the same node, whose settings change while
    // the value is being set.
    return value && SetValue(target, KeyValues3(*value));
}
