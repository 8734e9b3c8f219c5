#pragma once
// What the readers of the two encodings share.

#include "datamodel/light/dmx.h"

#include <optional>

struct DmxTree {
    const CDmxElement* root = nullptr;
    const CDmxElement* prefixElement = nullptr;
};

// Nothing when the file is broken.
std::optional<DmxTree> ReadBinaryDmx(std::pmr::memory_resource& arena, CUtlBuffer& file, int version,
                                     DmxContents contents);
// `data` is the whole file; its texts are not copied. `start` is where the header line ends. The log gets the reason
// and the line.
std::optional<DmxTree> ReadTextDmx(std::pmr::memory_resource& arena, std::string_view data, size_t start,
                                   std::string_view fileName, DmxContents contents);

inline constexpr std::string_view kPrefixElementType = "$prefix_element$";

// How values lie in memory. Elements are pointers here, and texts and binaries are views.
struct DmxValueType_t {
    std::string_view name;
    size_t size = 0, alignment = 1;
    int floats = 0; // how many it consists of; 0 for other values
};
const DmxValueType_t& GetDmxValueType(DmAttributeType_t valueType);

template <class T> T* AllocateValues(std::pmr::memory_resource& arena, size_t count) {
    return static_cast<T*>(arena.allocate(count * sizeof(T), alignof(T)));
}

CDmxElement* NewDmxElement(std::pmr::memory_resource& arena, std::string_view type);
// Gives the element its attributes, and leaves the vector empty. The last one of a name counts.
void SetDmxAttributes(std::pmr::memory_resource& arena, CDmxElement& element, std::vector<CDmxAttribute>& attributes,
                      DmxContents contents);
