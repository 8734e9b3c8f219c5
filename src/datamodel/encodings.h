#pragma once
// How elements stand in documents. Both encodings are read and written with nothing but the data model's own
// operations.

#include "datamodel/documents.h"
#include "datamodel/element.h"

#include <memory>
#include <span>

std::unique_ptr<IDmSerializer> MakeBinarySerializer(bool sequentialIds);

enum class KeyValues2Mode {
    Nested, // elements stand where they are referred to; those with several referrers stand by themselves
    Flat,   // all stand by themselves
    NoIds,  // nested, and only those with several referrers have an id
};
std::unique_ptr<IDmSerializer> MakeKeyValues2Serializer(KeyValues2Mode mode);

// An element with further attributes of the document, which stands before it and can be read alone. In memory the root
// refers to it.
inline constexpr const char* PREFIX_ELEMENT = "$prefix_element$";
inline constexpr const char* PREFIX_ATTRIBUTE = "$prefix_attribute$";
CDmElement* GetPrefixElement(const CDmElement* root);
void SetPrefixElement(CDmElement* root, const CDmElement* prefix);

// Whether a document keeps the attribute where its element stands.
bool IsInDocument(const CDmAttribute& attribute);
// All such attributes, the oldest first.
std::vector<CDmAttribute*> GetSavedAttributes(const CDmElement& element);
// False, with a warning, when the prefix element refers to elements.
bool CanBePrefixElement(const CDmElement& element);

// Elements read from old documents may be linked to a type of another document.
void SetLinkedType(CDmElement& element, TextView type);

// Ends the reading of elements: they and their referrers hear of it.
void FinishReading(std::span<const DmElementHandle_t> elements);
