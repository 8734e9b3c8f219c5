/*
 * Stores named, typed values and compares variables with them. Reading, setting and merging
 * attributes go through one search by name, so they agree on which entry a name means. Comparisons
 * are built from two questions, whether values are the same and whether one is greater.
 */
#include "smartprops/markup.h"

#include "morv0/text.h"
#include "smartprops/instancedata.h"

ENUM_ROWS(SmartPropComparison_t, SMARTPROP_COMPARISONS, .anyCase = true)
CLASS(MarkupAttribute_t, void)
CLASS(CMarkupAttributes, void)
CLASS(CSmartPropVariableValue, void, .metadata = {{"MPropertyCustomEditor", "SmartPropVariableValueEditor()"}})
CLASS(CSmartPropVariableComparison, void,
      .metadata = {{"MPropertyCustomEditor", "SmartPropVariableValueEditor( comparison )"}})

// --- Markup attributes ----------------------------------------------------------------------------------

const MarkupAttribute_t* CMarkupAttributes::Find(std::string_view name) const {
    for (const MarkupAttribute_t& attribute : m_Attributes)
        if (K_stricmp_fast(attribute.m_Name, name) == 0) return &attribute;
    return nullptr;
}

const MarkupAttribute_t& CMarkupAttributes::GetAttribute(std::string_view name) const {
    // Shared by all failed searches, so callers can read the result without a check for null. An
    // empty name counts as not found, even if an attribute has one.
    static const MarkupAttribute_t none{.m_DataType = SmartPropDataType_t::INVALID};
    const MarkupAttribute_t* found = name.empty() ? nullptr : Find(name);
    return found ? *found : none;
}

void CMarkupAttributes::SetAttribute(std::string_view name, SmartPropDataType_t type, const KeyValues3& value) {
    // The search is const, but this method isn't, so the entry may be changed. An existing one
    // keeps its place and the spelling of its name.
    auto* attribute = const_cast<MarkupAttribute_t*>(Find(name));
    if (!attribute) {
        attribute = &m_Attributes.emplace_back();
        attribute->m_Name = name;
    }
    attribute->m_DataType = type;
    attribute->m_Data = value;
}

void CMarkupAttributes::MergeAttributes(const CMarkupAttributes& other, bool keepExisting) {
    // Merging with itself would write to the list while reading it, and has nothing to add.
    if (&other == this) return;
    for (const MarkupAttribute_t& attribute : other.m_Attributes)
        if (!keepExisting || !HasAttribute(attribute.m_Name))
            SetAttribute(attribute.m_Name, attribute.m_DataType, attribute.m_Data);
}

// --- Comparisons ----------------------------------------------------------------------------------------

static bool IsGreater(const KeyValues3& a, const KeyValues3& b) {
    // Values of different types have no order: an integer 3 is neither greater nor less than a
    // text "5".
    if (a.GetType() != b.GetType()) return false;
    switch (a.GetType()) {
    case KV3BasicType::Bool: return a.GetBool() > b.GetBool();
    case KV3BasicType::Int: return a.GetInt64() > b.GetInt64();
    case KV3BasicType::UInt: return a.GetUInt64() > b.GetUInt64();
    case KV3BasicType::Double: return a.GetDouble() > b.GetDouble();
    case KV3BasicType::String: return K_stricmp_fast(a.GetString(), b.GetString()) > 0;
    default: return false;
    }
}

bool CSmartPropVariableComparison::Holds(const KeyValues3& value) const {
    switch (m_Comparison) {
    case SmartPropComparison_t::EQUAL: return AreSameValues(value, m_Value);
    case SmartPropComparison_t::NOT_EQUAL: return !AreSameValues(value, m_Value);
    // Less is greater with the sides swapped: for a value of 3 and an m_Value of 5, it asks
    // whether 5 is greater than 3.
    case SmartPropComparison_t::LESS: return IsGreater(m_Value, value);
    // Not written as "not greater", which would also hold for values that have no order.
    case SmartPropComparison_t::LESS_OR_EQUAL: return IsGreater(m_Value, value) || AreSameValues(value, m_Value);
    case SmartPropComparison_t::GREATER: return IsGreater(value, m_Value);
    case SmartPropComparison_t::GREATER_OR_EQUAL: return IsGreater(value, m_Value) || AreSameValues(value, m_Value);
    }
    // Reached only by a number that is none of the listed comparisons.
    return false;
}
