#pragma once
// Named values beside a definition: those that map nodes carry for smart props, and what filters compare with.

#include "smartprops/attribute.h"

#include <string_view>

// A named value of a map node. It takes the place of a variable's default when name and type are the same.
struct MarkupAttribute_t {
    FIELDS(MarkupAttribute_t)
    FIELD(CUtlString, m_Name)
    FIELD(SmartPropDataType_t, m_DataType, SmartPropDataType_t::STRING)
    FIELD(KeyValues3, m_Data)
    END_FIELDS
};

// The markup attributes of a node. Names are compared without regard to letter case, and the first of a name counts.
class CMarkupAttributes {
    FIELDS(CMarkupAttributes)
    FIELD(CUtlVector<MarkupAttribute_t>, m_Attributes)
    END_FIELDS

    bool IsEmpty() const { return m_Attributes.IsEmpty(); }
    bool HasAttribute(std::string_view name) const { return Find(name); }
    // One of type INVALID, without a value, when there is none of that name.
    const MarkupAttribute_t& GetAttribute(std::string_view name) const;
    void SetAttribute(std::string_view name, SmartPropDataType_t type, const KeyValues3& value);
    void MergeAttributes(const CMarkupAttributes& other, bool keepExisting);

private:
    const MarkupAttribute_t* Find(std::string_view name) const;
};

#define SMARTPROP_COMPARISONS(ROW)                                                                                     \
    ROW(EQUAL, 0, "=")                                                                                                 \
    ROW(NOT_EQUAL, 1, "!=")                                                                                            \
    ROW(LESS, 2, "<")                                                                                                  \
    ROW(LESS_OR_EQUAL, 3, "<=")                                                                                        \
    ROW(GREATER, 4, ">")                                                                                               \
    ROW(GREATER_OR_EQUAL, 5, ">=")
ENUM(SmartPropComparison_t, int32_t, SMARTPROP_COMPARISONS)

struct CSmartPropVariableValue {
    FIELDS(CSmartPropVariableValue)
    FIELD(CUtlString, m_Name)
    FIELD(KeyValues3, m_Value)
    END_FIELDS
};

struct CSmartPropVariableComparison {
    FIELDS(CSmartPropVariableComparison)
    FIELD(CUtlString, m_Name)
    FIELD(KeyValues3, m_Value)
    FIELD(SmartPropComparison_t, m_Comparison)
    END_FIELDS

    // Whether the comparison holds for a value of the variable. Only equality mixes signed and unsigned integers;
    // values of other types that differ are neither greater nor less.
    bool Holds(const KeyValues3& value) const;
};
