#pragma once
// What the steps that bring documents up to date have in common.
//
// Steps know types and attributes by name only, since old documents hold what no class declares any more. An attribute
// of an unexpected type is left alone.

#include "datamodel/element.h"
#include "datamodel/graph.h"

#include <initializer_list>
#include <string_view>
#include <vector>

using ElementArray = CDmArrayRef<DmElementHandle_t>;

// A step that looks at one element at a time: at all that the root reaches, each before what it refers to. It returns
// nothing, or false to refuse the document.
template <auto Step> bool ForEachElement(CDmElement* root) {
    DmWalk walk(root);
    while (CDmElement* element = walk.Next()) {
        if constexpr (std::is_void_v<decltype(Step(*element))>)
            Step(*element);
        else if (!Step(*element))
            return false;
    }
    return true;
}

// Refuses a document and says why.
bool Refuse(const CDmElement& element, const char* reason);

// --- Types and values ---

// Whether the element's type is one of these. False for null.
template <class... Types> bool IsType(const CDmElement* element, const Types&... types) {
    const std::string_view type = element ? element->GetTypeString() : "";
    return ((type == types) || ...);
}
// Whether the text is one of these, in any case.
bool IsOneOf(TextView text, std::initializer_list<const char*> words);

// The text of a string attribute; "" when there is none.
const char* GetText(const CDmElement& element, TextView name);
void RemoveAttributes(CDmElement& element, std::initializer_list<const char*> names);

// --- References ---

// Takes the element out of the document: it refers to nothing any more, and references to it become empty. Steps never
// destroy elements, which others may be working on.
void DropElement(CDmElement& element);

// Never null.
CDmElement* CreateElement(DmFileId_t file, TextView type, TextView name);
inline CDmElement* CreateElement(const CDmElement& beside, TextView type, TextView name) {
    return CreateElement(beside.GetFileId(), type, name);
}

// The elements that an array refers to, without those that are gone. An owner or an attribute may be missing.
std::vector<CDmElement*> GetElements(const CDmElement* owner, TextView array);
void RemoveFromArray(CDmElement* owner, TextView array, DmElementHandle_t element); // its first place

// The element, and all that it reaches through arrays of that name, each once: before what it refers to, or after it.
std::vector<CDmElement*> GetTree(CDmElement* root, const char* array, bool childrenFirst = false);

// The elements that refer to the target through an attribute of that name, the newest reference first.
enum class ReferrerFile { Same, Any };
std::vector<CDmElement*> GetReferrers(const CDmElement& target, TextView attribute,
                                      ReferrerFile file = ReferrerFile::Same);
// The first of a type, or null.
CDmElement* FindReferrer(const CDmElement& target, TextView attribute, TextView type,
                         ReferrerFile file = ReferrerFile::Same);
