#pragma once
// Documents (KeyValues3) in element files: tables become elements, values become attributes.
//
// Numbers of 64 bits and more than single precision have no place there: integers keep their bits, fractions are
// rounded.

#include "datamodel/element.h"
#include "morv0/keyvalues3.h"

// As the element's attribute of that name, in place of any other.
void StoreKV3ToAttribute(const KeyValues3& value, TextView name, CDmElement& element);
// False, with the value as it was, when there is no such attribute.
bool LoadAttributeToKV3(const CDmElement& element, TextView name, KeyValues3& value);
// With the elements that only it refers to.
void RemoveAttributeWithElements(CDmElement& element, TextView name);
