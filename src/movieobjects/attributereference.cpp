/*
 * Reads and writes an attribute's value through an element, an attribute name and an index, and
 * copies one such value to several places. Two free functions do the work for plain and array
 * attributes alike; the reference class looks up its attribute and passes it to them. The
 * connection operator reads its input once and writes that value to each output. A missing
 * element, attribute or value travels through as null and ends in no write.
 */
#include "movieobjects/attributereference.h"

#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeAttributeReference, CDmElement)
ELEMENT_CLASS(CDmeConnectionOperator, CDmeOperator)

// --- Values ---------------------------------------------------------------------------------------------

const void* GetAttributeValueAt(const CDmAttribute* attribute, int index, DmAttributeType_t& type) {
    // The type is written only when a value is found, so callers must test the returned pointer
    // before they rely on it.
    if (!attribute) return nullptr;
    // A plain attribute ignores the index: index 7 still gives its one value.
    if (!IsArrayType(attribute->GetType())) {
        type = attribute->GetType();
        return attribute->GetStorage();
    }
    // An array of 3 values accepts the indices 0 to 2; an index of 3 or -1 gives null.
    if (index < 0 || index >= attribute->GetElementCount()) return nullptr;
    type = ValueTypeOf(attribute->GetType());
    // The array wrapper takes a non-const attribute, hence the cast; the array is only read here.
    return CDmGenericArrayRef(const_cast<CDmAttribute*>(attribute)).GetElementAddress(index);
}

void SetAttributeValueAt(CDmAttribute* attribute, int index, DmAttributeType_t type, const void* value) {
    // Accepting a null value lets a caller pass on the result of a failed read without a test of
    // its own, as CDmeChannel::Pass does.
    if (!attribute || !value) return;
    if (IsArrayType(attribute->GetType()))
        CDmGenericArrayRef(attribute).Set(index, type, value);
    else
        attribute->SetValueOfType(type, value);
}

// --- CDmeAttributeReference -----------------------------------------------------------------------------

CDmAttribute* CDmeAttributeReference::GetReferencedAttribute() const {
    // The attribute is looked up by name on each call and not cached, so the result follows
    // changes of either field.
    const CDmElement* element = m_Element;
    return element && m_Attribute->IsValid() ? element->GetAttribute(m_Attribute.Get()) : nullptr;
}

const void* CDmeAttributeReference::GetReferencedValue(DmAttributeType_t& type) const {
    return GetAttributeValueAt(GetReferencedAttribute(), m_nIndex, type);
}

void CDmeAttributeReference::SetReferencedValue(DmAttributeType_t type, const void* value) {
    SetAttributeValueAt(GetReferencedAttribute(), m_nIndex, type, value);
}

// --- CDmeConnectionOperator -----------------------------------------------------------------------------

static void AddReferencedAttribute(const CDmeAttributeReference* reference, CUtlVector<CDmAttribute*>& attributes) {
    if (CDmAttribute* attribute = reference ? reference->GetReferencedAttribute() : nullptr)
        attributes.push_back(attribute);
}

void CDmeConnectionOperator::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    AddReferencedAttribute(m_Input, attributes);
}

void CDmeConnectionOperator::GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    for (int i = 0; i < m_Outputs.Count(); ++i) AddReferencedAttribute(m_Outputs.GetElement(i), attributes);
}

// The input attribute usually belongs to another element, so its own changed flag is checked in
// addition to the state of this operator.
bool CDmeConnectionOperator::IsDirty() {
    const CDmeAttributeReference* input = m_Input;
    const CDmAttribute* attribute = input ? input->GetReferencedAttribute() : nullptr;
    return CDmeOperator::IsDirty() || (attribute && attribute->IsFlagSet(DMATTRIBUTE_CHANGED_FOR_OPERATORS));
}

void CDmeConnectionOperator::Operate() {
    const CDmeAttributeReference* input = m_Input;
    DmAttributeType_t type = DmAttributeType_t::Unknown;
    const void* value = input ? input->GetReferencedValue(type) : nullptr;
    // Without an input value the outputs keep what they have; they are not reset.
    if (!value) return;
    for (int i = 0; i < m_Outputs.Count(); ++i)
        if (CDmeAttributeReference* output = m_Outputs.GetElement(i)) output->SetReferencedValue(type, value);
}

void CDmeConnectionOperator::OnDestruction() {
    // The reference elements are this operator's own and go with it, so they shouldn't be shared
    // with another operator.
    DestroyOwnedElements({m_Input.GetAttribute(), m_Outputs.GetAttribute()});
}
