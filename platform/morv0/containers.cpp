#include "morv0/containers.h"

uint32_t HashInt(uint32_t a) {
    a = (a + 0x7ed55d16) + (a << 12);
    a = (a ^ 0xc761c23c) ^ (a >> 19);
    a = (a + 0x165667b1) + (a << 5);
    a = (a + 0xd3a2646c) ^ (a << 9);
    a = (a + 0xfd7046c5) + (a << 3);
    return (a ^ 0xb55a4f09) ^ (a >> 16);
}

// FNV-1a, whose low bits alone would spread badly over a table.
static constexpr uint32_t kHashStart = 0x811c9dc5;
static uint32_t HashByte(uint32_t hash, uint8_t byte) { return (hash ^ byte) * 0x01000193; }
static uint32_t FinishHash(uint32_t hash) { return ((hash << 17) ^ hash) + (hash >> 21); }

uint32_t HashString(std::string_view text) {
    uint32_t hash = kHashStart;
    for (char c : text) hash = HashByte(hash, uint8_t(c));
    return FinishHash(hash);
}

uint32_t HashIdPath(const uint32_t* ids, int count) {
    uint32_t hash = kHashStart;
    for (int i = 0; i < count; ++i)
        for (int shift = 24; shift >= 0; shift -= 8) hash = HashByte(hash, uint8_t(ids[i] >> shift));
    return FinishHash(hash);
}
