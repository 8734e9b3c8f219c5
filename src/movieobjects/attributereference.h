#pragma once
// References to attributes, and the operator that copies a value from one attribute to others.

#include "movieobjects/operator.h"

// An attribute of an element, or one value of an array attribute.
class CDmeAttributeReference : public CDmElement {
    FIELDS(CDmeAttributeReference)
    FIELD(CDmMemberElement<>, m_Element, {}, .key = "element",
          .elementFlags = DMATTRIBUTE_NOTIFY | DMATTRIBUTE_NEVER_FOLLOW)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Attribute, {}, .key = "attribute",
          .elementFlags = DMATTRIBUTE_NOTIFY | DMATTRIBUTE_STRUCTURE)
    FIELD(CDmMemberVar<int32_t>, m_nIndex, 0, .key = "index", .elementFlags = DMATTRIBUTE_STRUCTURE)
    END_FIELDS

    CDmAttribute* GetReferencedAttribute() const; // null when there is none
    // The value and its type; null when there is none, also for an index outside the array.
    const void* GetReferencedValue(DmAttributeType_t& type) const;
    // Converts as CDmAttribute::SetValueOfType does.
    void SetReferencedValue(DmAttributeType_t type, const void* value);
};

class CDmeConnectionOperator : public CDmeOperator {
    FIELDS(CDmeConnectionOperator)
    FIELD(CDmMemberElement<CDmeAttributeReference>, m_Input, {}, .key = "input", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElementArray<CDmeAttributeReference>, m_Outputs, {}, .key = "outputs")
    END_FIELDS

    bool IsDirty() override; // also when the input has a new value
    void Operate() override;
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void OnDestruction() override;
};

// For elements that name an attribute and a place in it, as these and channels do.
const void* GetAttributeValueAt(const CDmAttribute* attribute, int index, DmAttributeType_t& type);
void SetAttributeValueAt(CDmAttribute* attribute, int index, DmAttributeType_t type, const void* value);
