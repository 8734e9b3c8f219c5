/*
 * Helpers for code that rewrites element documents: they report a refusal, read and remove
 * attributes, and follow references in both directions. GetElements and GetTree go from an owner
 * to what it holds, while GetReferrers and FindReferrer go back through the data model's record of
 * referring attributes. DropElement uses that record to cut an element off from the rest.
 */
#include "formatupdaters/editing.h"

#include "morv0/fatal.h"
#include "morv0/logging.h"

#include <algorithm>

// The result is false in every case, so that a caller can warn and fail in one return statement.
bool Refuse(const CDmElement& element, const char* reason) {
    Warning("Can't update %s \"%s\": %s\n", element.GetTypeString(), element.GetName(), reason);
    return false;
}

bool IsOneOf(TextView text, std::initializer_list<const char*> words) {
    return std::ranges::any_of(words, [&](const char* word) { return K_stricmp_fast(text, word) == 0; });
}

const char* GetText(const CDmElement& element, TextView name) {
    const CDmAttribute* attribute = element.GetAttribute(name);
    // An attribute of another type reads as "", just like a missing one.
    const bool isText = attribute && attribute->GetType() == DmAttributeType_t::String;
    return isText ? attribute->GetValue<CUtlSymbolLarge>().String() : "";
}

void RemoveAttributes(CDmElement& element, std::initializer_list<const char*> names) {
    for (const char* name : names) element.RemoveAttribute(name);
}

// --- References -----------------------------------------------------------------------------------------

CDmElement* CreateElement(DmFileId_t file, TextView type, TextView name) {
    CDmElement* element = g_pDataModel->GetElement(g_pDataModel->CreateElement(type, name, file));
    // Documents are updated by a tool of their own, whose caller learns that it gave up.
    if (!element) Plat_FatalErrorFunc("There are too many elements to update the document\n");
    return element;
}

void DropElement(CDmElement& element) {
    // Collected before anything is changed, because clearing a reference changes who refers to the
    // element.
    std::vector<CDmAttribute*> referrers;
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(element.GetHandle()))
        referrers.push_back(&attribute);
    for (CDmAttribute* attribute : referrers) {
        if (attribute->GetType() == DmAttributeType_t::Element) attribute->SetValue(DmElementHandle_t());
        ElementArray array(attribute);
        // Entries are emptied, not removed, so the array keeps its length and the other entries
        // their indexes.
        for (int i = 0; i < array.Count(); ++i)
            if (array[i] == element.GetHandle()) array.Set(i, {});
    }
    // Clears the references that go out as well, so that the dropped element no longer counts as a
    // referrer of others. The element itself isn't destroyed here.
    for (CDmAttribute* attribute = element.FirstAttribute(); attribute; attribute = attribute->NextAttribute())
        if (RefersToElements(attribute->GetType())) attribute->ResetToDefault();
}

std::vector<CDmElement*> GetElements(const CDmElement* owner, TextView array) {
    std::vector<CDmElement*> elements;
    if (!owner) return elements;
    // Handles without an element are skipped, so positions can differ from the array's: of a,
    // nothing, b the result has b at index 1.
    for (const DmElementHandle_t handle : owner->GetArray<DmElementHandle_t>(array))
        if (CDmElement* element = g_pDataModel->GetElement(handle)) elements.push_back(element);
    return elements;
}

void RemoveFromArray(CDmElement* owner, TextView array, DmElementHandle_t element) {
    if (!owner) return;
    ElementArray elements(owner, array);
    elements.Remove(elements.Find(element));
}

std::vector<CDmElement*> GetTree(CDmElement* root, const char* array, bool childrenFirst) {
    const auto isArray = [array](const CDmAttribute& attribute) {
        // The string_view makes this a comparison of characters instead of two pointers.
        return attribute.GetType() == DmAttributeType_t::ElementArray && std::string_view(attribute.GetName()) == array;
    };
    return DmWalk(root, {.childrenFirst = childrenFirst, .follow = isArray}).Collect();
}

std::vector<CDmElement*> GetReferrers(const CDmElement& target, TextView name, ReferrerFile file) {
    std::vector<CDmElement*> referrers;
    for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(target.GetHandle())) {
        CDmElement* owner = attribute.GetOwner();
        // Unless any file will do, an owner counts only if it is in the target's own file.
        if (attribute.GetName() == name && (file == ReferrerFile::Any || owner->GetFileId() == target.GetFileId()))
            referrers.push_back(owner);
    }
    return referrers;
}

CDmElement* FindReferrer(const CDmElement& target, TextView attribute, TextView type, ReferrerFile file) {
    // With several matches, the first in the data model's order wins.
    for (CDmElement* referrer : GetReferrers(target, attribute, file))
        if (IsType(referrer, type)) return referrer;
    return nullptr;
}
