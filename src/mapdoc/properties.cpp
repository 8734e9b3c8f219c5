// The attributes of a node by their names, with texts as values, and the variables of the map that drive them.

#include "mapdoc/properties.h"

#include "mapdoc/boundplaces.h"
#include "mapdoc/mapdoc.h"

// Three sources are asked in order, and the first that answers decides: the metadata, the edit
// kind, then the type of the value. An integer with EDIT_CHOICES is therefore FGD_CHOICES and not
// FGD_INTEGER.
static FGDType GetFGDType(IBaseToolAttr& attribute) {
    const KeyValues3& metadata = *attribute.GetMetadata();
    // A missing entry reads as -1 and fails the range check, as does a number past the end of the
    // enum, so the cast gets valid values only. CMapGroupProxy's "TargetGroup" uses this entry to
    // be an FGD_NODE_ID although it is an int.
    if (const int type = metadata.GetMemberInt("fgd_type", -1); type >= 0 && type < FGD_TYPE_COUNT)
        return FGDType(type);
    switch (attribute.GetEditKind()) {
    case EDIT_CHOICES: return FGD_CHOICES;
    case EDIT_SUGGESTIONS: return FGD_SUGGESTIONS;
    case EDIT_TEXT_BLOCK: return FGD_TEXT_BLOCK;
    case EDIT_SOUND: return FGD_SOUND;
    case EDIT_DATA_CHOICE: return FGD_KDATA_CHOICE;
    case EDIT_RESOURCE: return FGD_RESOURCE;
    }
    // Edit kinds that the switch above doesn't name end here. A float with EDIT_RANGE is still
    // FGD_FLOAT, and its limits are told by GetPropertyInfo.
    switch (attribute.GetType()) {
    case TOOLATTR_BOOL: return FGD_BOOLEAN;
    case TOOLATTR_INT:
    case TOOLATTR_UINT64: return FGD_INTEGER;
    case TOOLATTR_FLOAT: return FGD_FLOAT;
    case TOOLATTR_VECTOR: return FGD_VECTOR;
    case TOOLATTR_VECTOR2D: return FGD_VECTOR2D;
    case TOOLATTR_VECTOR4D: return FGD_VECTOR4D;
    case TOOLATTR_ANGLES: return FGD_ANGLE;
    case TOOLATTR_COLOR: return FGD_COLOR255;
    case TOOLATTR_COLOR_ALPHA: return FGD_COLOR255ALPHA;
    case TOOLATTR_STRING: return FGD_STRING;
    case TOOLATTR_FLAGS: return FGD_FLAGCHOICES;
    default: return FGD_NONE;
    }
}

bool CMapNode::HasProperty(const char* name) { return FindAttribute(name); }

void CMapNode::GetPropertyNames(CUtlVector<CUtlString>& names) {
    for (IBaseToolAttr* attribute : GetToolAttributes(GetClassInfo(), g_MapNodeAttributes))
        names.push_back(attribute->GetName());
}

// True with an empty text can also mean that the attribute has no text form. False means that
// there is no such attribute.
bool CMapNode::GetPropertyValue(const char* name, CUtlString& value) {
    value.clear();
    IBaseToolAttr* attribute = FindAttribute(name);
    if (!attribute) return false;
    if (IToolAttr_Value* facet = attribute->AsValue()) facet->GetValueAsString(GetPath(), &value);
    return true;
}

// The value of a bound property goes to the variable in the root's set and not to the attribute. A
// key whose variable the root doesn't have counts as unbound here and is written directly.
bool CMapNode::SetPropertyValue(const char* name, const char* value) {
    CMapVariableSet* variables = FindVariablesOf(name);
    if (!variables) return SetOwnProperty(name, value);
    if (IsPropertyFixed(name)) return false;
    variables->SetVariableValue(GetBoundVariable(name), value);
    return true;
}

bool CMapNode::SetOwnProperty(const char* name, const char* value) {
    // The former state is put back instead of false, so that a nested call doesn't end the mark of
    // the outer one.
    const bool wasSetting = std::exchange(m_bSetsOwnProperty, true);
    const bool isSet = StoreProperty(name, value);
    m_bSetsOwnProperty = wasSetting;
    return isSet;
}

bool CMapNode::StoreProperty(const char* name, const char* value) {
    IBaseToolAttr* attribute = FindAttribute(name);
    IToolAttr_Value* facet = attribute ? attribute->AsValue() : nullptr;
    return facet && facet->SetValueFromString(GetPath(), value); // lists and structures have no text
}

// An attribute restores itself without a detour over text. The second way is for names without an
// attribute, and it needs a GetPropertyInfo that knows them: the one below returns false, and then
// nothing is written.
bool CMapNode::ResetPropertyToDefault(const char* name) {
    if (IBaseToolAttr* attribute = FindAttribute(name)) return attribute->RestoreSnapshot(GetPath());
    MapPropertyInfo_t info;
    return GetPropertyInfo(name, info) && SetPropertyValue(name, info.defaultText.c_str());
}

bool CMapNode::GetPropertyType(const char* name, CFGDVariableType& type) {
    type = {};
    IBaseToolAttr* attribute = FindAttribute(name);
    if (attribute) type = {GetFGDType(*attribute), {}, attribute->GetEditSubType()};
    return attribute;
}

// On false, `info` is untouched. On true, some fields are written only where they apply, such as
// the bound variable, the choice count and the limits, so callers should pass a fresh struct.
bool CMapNode::GetPropertyInfo(const char* name, MapPropertyInfo_t& info) {
    IBaseToolAttr* attribute = FindAttribute(name);
    if (!attribute) return false;
    const ToolAttrPath path = GetPath();
    GetPropertyType(name, info.type);
    info.displayName = attribute->GetDisplayName(path);
    info.group = attribute->GetGroup();
    info.locTokenSet = attribute->GetLocTokenSet();
    info.locKey = attribute->GetLocKey();
    info.allowsLinking = attribute->GetMetadata()->GetMemberBool("allow_linking");
    info.affectsChildren = attribute->GetMetadata()->GetMemberBool("affects_children");
    info.isDefault = attribute->MatchesSnapshot(path, nullptr);
    if (IToolAttr_Value* facet = attribute->AsValue()) {
        // The default text is read by the same facet from the defaults object found for this node,
        // through that object's path.
        auto* defaults = static_cast<CMapNode*>(g_MapNodeAttributes.findDefaults(this));
        facet->GetValueAsString(defaults->GetPath(), &info.defaultText);
        CUtlVector<ToolAttrStringChoice_t> choices;
        if (facet->GetStringChoices(nullptr, path, choices)) info.choiceCount = choices.Count();
    }
    info.isImportant = attribute->IsImportant();
    info.isReadOnly = !attribute->IsWritable(path);
    // Must follow the assignment of isReadOnly, because DescribeBinding only adds to it.
    DescribeBinding(name, info);
    info.isHidden = attribute->IsHidden(path);
    info.sortPriority = attribute->GetSortPriority();
    switch (attribute->GetEditKind()) {
    case EDIT_RANGE:
        info.constraint = MapPropertyInfo_t::RANGE;
        // A range is either of integers or of floats. With neither, the limits stay as they were,
        // which is 0 in a fresh struct.
        if (const ToolAttrIntRange_t* range = attribute->AsValue()->GetIntRange())
            info.minimum = range->minimum, info.maximum = range->maximum, info.step = range->step;
        else if (const ToolAttrFloatRange_t* floats = attribute->AsValue()->GetFloatRange())
            info.minimum = floats->minimum, info.maximum = floats->maximum, info.step = floats->step;
        break;
    case EDIT_CHOICES: info.constraint = MapPropertyInfo_t::CHOICES; break;
    case EDIT_SUGGESTIONS: info.constraint = MapPropertyInfo_t::SUGGESTIONS; break;
    }
    return true;
}

bool CMapNode::GetPropertyChoices(const char* name, CUtlVector<ToolAttrStringChoice_t>& choices) {
    IBaseToolAttr* attribute = FindAttribute(name);
    IToolAttr_Value* facet = attribute ? attribute->AsValue() : nullptr;
    return facet && facet->GetStringChoices(nullptr, GetPath(), choices);
}

// --- Variables ------------------------------------------------------------------------------------------

// The entry of the one list beside the first equal one of the other.
static const char* FindPartner(const char* text, std::span<const CUtlSymbolLarge> texts,
                               std::span<const CUtlSymbolLarge> partners) {
    // The lists are read in parallel, and entries beyond the shorter one are ignored. With the
    // keys {"origin", "angles"} and the single name {"spot"}, "Origin" finds "spot" and "angles"
    // finds nothing.
    for (size_t i = 0; i < std::min(texts.size(), partners.size()); ++i)
        if (!K_stricmp_fast(texts[i].String(), text)) return partners[i].String();
    return nullptr;
}

// Entry i of m_VariableNames drives the key at entry i of m_VariableTargetKeys. Code that changes
// one list has to change the other at the same index.
const char* CMapNode::GetBoundVariable(const char* key) const {
    return FindPartner(key, m_VariableTargetKeys, m_VariableNames);
}
// One variable may drive several keys. This gives the first, GetBoundKeys all of them.
const char* CMapNode::GetBoundKey(const char* variable) const {
    return FindPartner(variable, m_VariableNames, m_VariableTargetKeys);
}

std::vector<CUtlSymbolLarge> CMapNode::GetBoundKeys(const char* variable) const {
    std::vector<CUtlSymbolLarge> keys;
    for (int i = 0; i < std::min(m_VariableNames.Count(), m_VariableTargetKeys.Count()); ++i)
        if (!K_stricmp_fast(m_VariableNames[i].String(), variable)) keys.push_back(m_VariableTargetKeys[i]);
    return keys;
}

// Not null only if the key is bound, the node has a root with a variable set, and that set has the
// variable. Callers rely on this: after a result, GetBoundVariable(key) can't be null.
CMapVariableSet* CMapNode::FindVariablesOf(const char* key) const {
    const char* variable = GetBoundVariable(key);
    const CMapRootElement* root = variable ? GetRootElement() : nullptr;
    CMapVariableSet* variables = root ? root->m_Variables.Get() : nullptr;
    return variables && variables->FindVariable(variable) >= 0 ? variables : nullptr;
}

// Fixed means that a bound property can't be set through its variable now: either the variable is
// overridden, or the owning world is moved or turned and the key is one of place. An unbound
// property is never fixed.
bool CMapNode::IsPropertyFixed(const char* name) {
    const CMapVariableSet* variables = FindVariablesOf(name);
    if (!variables) return false;
    const CMapWorld* world = GetOwningWorld();
    const bool isMoved = world->GetOrigin() != Vector() || world->GetAngles() != QAngle();
    return variables->IsOverridden(GetBoundVariable(name)) || (isMoved && IsPlaceKey(*this, name));
}

void CMapNode::DescribeBinding(const char* name, MapPropertyInfo_t& info) {
    if (const char* variable = GetBoundVariable(name)) info.boundVariable = variable;
    info.isReadOnly |= IsPropertyFixed(name);
}

// Afterwards the key has exactly one binding, since earlier ones are dropped first. If the root
// has no value for the variable, the binding is still stored and the property keeps the value that
// it has.
void CMapNode::BindVariable(const char* key, const char* variable) {
    const CMapRootElement* root = GetRootElement();
    // Lives until the end of the method, so it spans both the change of the lists and the write by
    // ApplyVariableValue.
    const CMapOwnValues ownValues(root);
    // Backwards, so that a removal doesn't shift entries that are still to be looked at.
    for (int i = m_VariableTargetKeys.Count() - 1; i >= 0; --i)
        if (!K_stricmp_fast(m_VariableTargetKeys[i].String(), key))
            m_VariableTargetKeys.Remove(i), m_VariableNames.Remove(i);
    m_VariableTargetKeys.AddToTail(g_pDataModel->GetSymbol(key));
    m_VariableNames.AddToTail(g_pDataModel->GetSymbol(variable));
    const char* value = root && root->m_Variables ? root->m_Variables->GetVariableValue(variable) : nullptr;
    if (value) ApplyVariableValue(variable, value);
}

void CMapNode::RemoveVariableBinding(const char* variable) {
    // Nothing is set up when there is nothing to remove.
    if (!IsVariableBound(variable)) return;
    const CMapOwnValues ownValues(GetRootElement()); // the property keeps the map's
    for (int i = m_VariableNames.Count() - 1; i >= 0; --i)
        if (!K_stricmp_fast(m_VariableNames[i].String(), variable))
            m_VariableTargetKeys.Remove(i), m_VariableNames.Remove(i);
}

// Only the bindings go; no property is written.
void CMapNode::ClearVariableBindings() {
    m_VariableTargetKeys.RemoveAll();
    m_VariableNames.RemoveAll();
}

// Either the key is "targetname" itself or its type, at the innermost level, is FGD_TARGET_SOURCE.
bool CMapNode::IsEntityNameKey(const char* key) {
    CFGDVariableType type;
    return !K_stricmp_fast(key, "targetname") || (GetPropertyType(key, type) && type.Innermost() == FGD_TARGET_SOURCE);
}

void CMapNode::ApplyVariableValue(const char* variable, const char* value, bool withEntityNames) {
    // GetBoundKeys returns a copy, so the loop stays valid even if a change handler alters the
    // bindings.
    for (const CUtlSymbolLarge bound : GetBoundKeys(variable)) {
        const char* key = bound.String();
        if (!withEntityNames && IsEntityNameKey(key)) continue;
        // Read before the write, as the handler is told both the old and the new text.
        CUtlString oldValue;
        GetPropertyValue(key, oldValue);
        // SetPropertyValue would send the value back to the variable, so the attribute is written
        // directly. The handler is called only if the write succeeded and the texts differ by more
        // than case.
        if (SetOwnProperty(key, value) && K_stricmp_fast(oldValue, value) != 0)
            OnPropertyChangedByVariable(key, oldValue.c_str(), value);
    }
}
