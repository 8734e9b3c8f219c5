#pragma once
// 16-byte identifiers that are unique without any coordination.

#include "morv0/text.h"

#include <array>
#include <compare>
#include <cstdint>
#include <string>

struct UniqueId_t {
    std::array<uint8_t, 16> m_Value{}; // all zeros: no id

    auto operator<=>(const UniqueId_t&) const = default;
    explicit operator bool() const { return *this != UniqueId_t(); }
};

UniqueId_t CreateUniqueId();

// "e21c7f3c-8a33-41c5-9977-a76d3a32aa0d". The first three groups are numbers stored from their lowest byte on, the
// others are bytes: this one begins with the bytes 3c 7f 1c e2.
std::string UniqueIdToString(const UniqueId_t& id);
// False, and the id unchanged, when the text has any other form.
bool UniqueIdFromString(UniqueId_t* id, TextView text);

template <> struct std::hash<UniqueId_t> { size_t operator()(const UniqueId_t& id) const; };
