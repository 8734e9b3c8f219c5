/*
 * Holds what reading and writing documents have in common: which attributes stand with an element,
 * where the prefix element is kept, and how reading ends. In memory the prefix element hangs on
 * the root as an ordinary attribute, which IsInDocument leaves out. GetSavedAttributes builds on
 * that test, and CanBePrefixElement on its list.
 */
#include "datamodel/encodings.h"

#include "morv0/logging.h"

#include <algorithm>
#include <cstring>

CDmElement* GetPrefixElement(const CDmElement* root) {
    return root && root->HasAttribute(PREFIX_ATTRIBUTE, DmAttributeType_t::Element)
               ? root->GetValueElement(PREFIX_ATTRIBUTE)
               : nullptr;
}

void SetPrefixElement(CDmElement* root, const CDmElement* prefix) {
    if (!root || !prefix) return;
    // Null if the root has an attribute of this name but of another type; it is then left as it
    // is.
    if (CDmAttribute* attribute = root->GetOrCreateAttribute(PREFIX_ATTRIBUTE, DmAttributeType_t::Element))
        attribute->SetValue(prefix->GetHandle());
}

bool IsInDocument(const CDmAttribute& attribute) {
    return attribute.IsSaved() && std::strcmp(attribute.GetName(), PREFIX_ATTRIBUTE) != 0;
}

std::vector<CDmAttribute*> GetSavedAttributes(const CDmElement& element) {
    std::vector<CDmAttribute*> attributes;
    for (CDmAttribute* attribute = element.FirstAttribute(); attribute; attribute = attribute->NextAttribute())
        if (IsInDocument(*attribute)) attributes.push_back(attribute);
    // Elements list their newest attribute first.
    std::ranges::reverse(attributes);
    return attributes;
}

bool CanBePrefixElement(const CDmElement& element) {
    for (const CDmAttribute* attribute : GetSavedAttributes(element)) {
        if (!RefersToElements(attribute->GetType())) continue;
        Warning("Prefix element cannot contain element or element_array attributes. ('%s')\n", attribute->GetName());
        return false;
    }
    return true;
}

void SetLinkedType(CDmElement& element, TextView type) {
    if (!type.empty()) element.SetValue("_linked_type_", g_pDataModel->GetSymbol(type));
}

void FinishReading(std::span<const DmElementHandle_t> elements) {
    // Handles whose element has gone since are passed over.
    for (const DmElementHandle_t handle : elements)
        if (CDmElement* element = g_pDataModel->GetElement(handle)) element->FinishUnserialization();
}
