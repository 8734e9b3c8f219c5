#pragma once
// Reads an element file just to look into it: a tree of plain records, without the classes, handles and undo of the
// data model, and fast enough for the whole content.
//
//     CDmxContext file;
//     if (!UnserializeDMX(path, nullptr, &file)) return false;
//     const CDmxElement* model = file.GetRoot()->FindElement("model");
//
// Elements may refer to each other in circles: see VisitDmxElements.

#include "datamodel/valuetypes.h"
#include "morv0/uniqueid.h"

#include <functional>
#include <memory_resource>
#include <span>

struct CDmxElement;

struct CDmxAttribute {
    std::string_view name;
    DmAttributeType_t type = DmAttributeType_t::Unknown;
    const void* values = nullptr; // one, or those of the array
    size_t count = 0;

    // What an attribute of this type holds: one value, or all of an array. Empty for every other type.
    template <class T> std::span<const T> GetValues() const { return ValuesOf<T>(DmValueType<T>::type); }
    std::span<const CDmxElement* const> GetElements() const { // some may be null
        return ValuesOf<const CDmxElement*>(DmAttributeType_t::Element);
    }
    std::span<const std::string_view> GetStrings() const {
        return ValuesOf<std::string_view>(DmAttributeType_t::String);
    }
    std::span<const std::string_view> GetBinaries() const {
        return ValuesOf<std::string_view>(DmAttributeType_t::Binary);
    }

private:
    template <class T> std::span<const T> ValuesOf(DmAttributeType_t valueType) const {
        if (type != valueType && type != ArrayTypeOf(valueType)) return {};
        return {static_cast<const T*>(values), count};
    }
};

struct CDmxElement {
    std::string_view type; // "DmeMaterial"
    UniqueId_t id;
    std::span<const CDmxAttribute> attributes; // by name, capitals first

    const CDmxAttribute* FindAttribute(std::string_view name) const; // or null
    // What a single element or text attribute holds; null and "" when there is none of that type.
    const CDmxElement* FindElement(std::string_view name) const;
    std::string_view FindString(std::string_view name) const;
};

enum class DmxContents {
    All,
    References, // only attributes that are texts or elements: large files consist of numbers
    Prefix,     // up to the end of the prefix element, in files that have one
};

// The text encoding that lists all elements one after the other. Who leaves it to the data model refuses it.
enum class DmxFlatText { Refuse, Accept };

// Owns one file's records: they live until the next file is read into it. For one thread at a time.
class CDmxContext {
public:
    CDmxContext() = default;
    CDmxContext(const CDmxContext&) = delete;

    // Null for a file without elements.
    const CDmxElement* GetRoot() const { return m_pRoot; }
    // What some files say about themselves before their root; else null.
    const CDmxElement* GetPrefixElement() const { return m_pPrefixElement; }

private:
    friend class DmxReader;
    friend bool UnserializeDMX(const char*, const char*, CDmxContext*, DmxContents, DmxFlatText);
    void Reset();

    CUtlBuffer m_File; // texts are read where they stand
    std::pmr::monotonic_buffer_resource m_Arena;
    const CDmxElement* m_pRoot = nullptr;
    const CDmxElement* m_pPrefixElement = nullptr;
};

// Reads the binary and the text encoding. False, with a warning in the log, for a file that can't be read; the context
// is then empty.
bool UnserializeDMX(const char* fileName, const char* pathID, CDmxContext* context,
                    DmxContents contents = DmxContents::All, DmxFlatText flatText = DmxFlatText::Refuse);

// Calls `visit` for the element and for those that it names, each once. `visit` names them by calling `next` with
// whatever it wants to know there: an element counts as another one when the state differs.
using DmxNextFn = std::function<void(const CDmxElement* element, bool state)>;
void VisitDmxElements(const CDmxElement* root, bool state,
                      const std::function<void(const CDmxElement& element, bool state, const DmxNextFn& next)>& visit);
// All elements that can be reached, each once.
void VisitDmxElements(const CDmxElement* root, const std::function<void(const CDmxElement& element)>& visit);
