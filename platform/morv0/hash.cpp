/*
 * Computes hashes and running checksums over raw bytes and keeps nothing between calls. A checksum
 * may be fed in pieces, in order, through the caller's state, while the hashes need all their
 * bytes at once.
 */
#include "morv0/hash.h"

#include <cstring>
#include <md5.h>
#include <zlib.h>

uint64_t MurmurHash64B(std::string_view bytes, uint32_t seed) {
    uint32_t halves[2]{seed ^ uint32_t(bytes.size()), 0};
    int half = 0; // blocks take turns
    for (; bytes.size() >= 4; bytes.remove_prefix(4), half ^= 1) {
        uint32_t block;
        memcpy(&block, bytes.data(), 4);
        block *= murmur::kMultiplier;
        block ^= block >> 24;
        halves[half] = halves[half] * murmur::kMultiplier ^ block * murmur::kMultiplier;
    }
    auto& [high, low] = halves;
    // The one to three bytes left over go to the low half, whoever's turn it is: of 11 bytes, 0 to
    // 3 enter high, 4 to 7 low, and 8 to 10 low again.
    if (!bytes.empty()) {
        for (size_t i = bytes.size(); i-- > 0;) low ^= uint32_t(uint8_t(bytes[i])) << 8 * i;
        low *= murmur::kMultiplier;
    }
    high = (high ^ low >> 18) * murmur::kMultiplier;
    low = (low ^ high >> 22) * murmur::kMultiplier;
    high = (high ^ low >> 17) * murmur::kMultiplier;
    low = (low ^ high >> 19) * murmur::kMultiplier;
    return uint64_t(high) << 32 | low;
}

void CRC32_ProcessBuffer(uint32_t* state, const void* data, size_t length) {
    // zlib takes and returns finished checksums, so the state is complemented on the way in and
    // out. For a null buffer it returns its initial value, which would wipe the state, so empty
    // data stays away from it.
    if (length > 0) *state = ~uint32_t(crc32_z(~*state, static_cast<const Bytef*>(data), length));
}

void CRC64_ProcessBuffer(uint64_t* state, const void* data, size_t length) {
    static constexpr auto kTable = [] {
        std::array<uint64_t, 256> table{};
        for (uint64_t i = 0; i < 256; ++i) {
            table[i] = i;
            for (int bit = 0; bit < 8; ++bit) table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xc96c5795d7870f42 : 0);
        }
        return table;
    }();
    for (const uint8_t* byte = static_cast<const uint8_t*>(data); length-- > 0; ++byte)
        *state = *state >> 8 ^ kTable[uint8_t(*state ^ *byte)];
}

MD5Value_t MD5(std::string_view bytes) {
    MD5Value_t digest;
    MD5_CTX context;
    MD5Init(&context);
    MD5Update(&context, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
    MD5Final(digest.data(), &context);
    return digest;
}
