#pragma once
// Hashes and checksums. Stored files depend on their values.

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace murmur {
constexpr uint32_t kMultiplier = 0x5bd1e995;
constexpr uint32_t kNameSeed = 0x31415926; // of the names that stand for members, types and tokens

template <class ByteAt> constexpr uint32_t Hash(size_t length, uint32_t seed, ByteAt byteAt) {
    uint32_t hash = seed ^ uint32_t(length);
    size_t i = 0;
    for (; i + 4 <= length; i += 4) {
        uint32_t block = byteAt(i) | byteAt(i + 1) << 8 | byteAt(i + 2) << 16 | byteAt(i + 3) << 24;
        block *= kMultiplier;
        block ^= block >> 24;
        hash = hash * kMultiplier ^ block * kMultiplier;
    }
    if (i < length) {
        for (size_t k = length; k-- > i;) hash ^= byteAt(k) << 8 * (k - i);
        hash *= kMultiplier;
    }
    hash ^= hash >> 13;
    hash *= kMultiplier;
    return hash ^ hash >> 15;
}
} // namespace murmur

constexpr uint32_t MurmurHash2(std::string_view bytes, uint32_t seed = murmur::kNameSeed) {
    return murmur::Hash(bytes.size(), seed, [&](size_t i) { return uint32_t(uint8_t(bytes[i])); });
}

// MurmurHash2 of the text with its ASCII letters in lower case; 0 for the empty text.
constexpr uint32_t MurmurHash2LowerCase(std::string_view text, uint32_t seed = murmur::kNameSeed) {
    if (text.empty()) return 0;
    return murmur::Hash(text.size(), seed, [&](size_t i) {
        uint32_t c = uint8_t(text[i]);
        return c | uint32_t(c - 'A' < 26) << 5; // without a branch: documents are full of names
    });
}
static_assert(MurmurHash2LowerCase("m_Name") == 0x898ab0d4);

// The 64-bit variant that is made of two 32-bit halves.
uint64_t MurmurHash64B(std::string_view bytes, uint32_t seed);

// Each advances the state over the data. A checksum begins with all bits set and is the complement of the last state.
void CRC32_ProcessBuffer(uint32_t* state, const void* data, size_t length);
void CRC64_ProcessBuffer(uint64_t* state, const void* data, size_t length);

using MD5Value_t = std::array<uint8_t, 16>;

MD5Value_t MD5(std::string_view bytes);
