#pragma once
// Handles name elements, attributes and files. Keep these and ask the data model each time: a handle never comes to
// name another object when its own is gone.

#include "morv0/uniqueid.h"

#include <compare>
#include <cstdint>
#include <functional>

template <class T> struct DmHandle {
    uint32_t value = 0xffffffff; // no object

    explicit constexpr operator bool() const { return value != 0xffffffff; }
    constexpr auto operator<=>(const DmHandle&) const = default;
};
template <class T> struct std::hash<DmHandle<T>> {
    size_t operator()(DmHandle<T> handle) const { return handle.value * 0x9e3779b97f4a7c15u; }
};

class CDmAttribute;
class CDmElement;
struct DmFileRecord_t;

using DmElementHandle_t = DmHandle<CDmElement>;
using DmAttributeHandle_t = DmHandle<CDmAttribute>;
using DmFileId_t = DmHandle<DmFileRecord_t>; // elements without one are in no file, and have no undo

// An element's own id, the same in every session: documents refer to elements by it.
using DmElementId_t = UniqueId_t;
