#pragma once
// Names an entity: its place among all entities, and a serial number that tells it from earlier ones in that place.

#include "morv0/strings.h"

#include <compare>
#include <cstdint>

struct CEntityHandle {
    static constexpr uint32_t INVALID = 0xFFFFFFFF;

    constexpr CEntityHandle() = default;
    constexpr explicit CEntityHandle(uint32_t value) : m_nValue(value) {}
    constexpr CEntityHandle(uint32_t index, uint32_t serial) : m_nValue(serial << 15 | (index & 0x7FFF)) {}

    constexpr bool IsValid() const { return m_nValue < 0xFFFFFFFE; }
    constexpr uint32_t GetIndex() const { return m_nValue & 0x7FFF; }
    constexpr uint32_t GetSerial() const { return m_nValue >> 15; }
    auto operator<=>(const CEntityHandle&) const = default;

    uint32_t m_nValue = INVALID;
};

// How handles travel over the network: 24 bits, with the low bits of the serial number only. Entities beyond the
// 16,384th have no such form and become null.
inline constexpr uint32_t NULL_NETWORK_HANDLE = 0xFFFFFF;
uint32_t EncodeEntityHandle(CEntityHandle handle);
// The whole serial number, when that entity is there.
CEntityHandle DecodeEntityHandle(uint32_t networkValue);
CUtlString EntityHandleToString(uint32_t networkValue); // "12 (s/n 3)" or "NULL"
