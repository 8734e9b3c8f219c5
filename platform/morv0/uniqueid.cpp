#include "morv0/uniqueid.h"

#include "morv0/fatal.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <sys/random.h>

// Which byte each pair of digits stands for.
constexpr std::array<uint8_t, 16> kTextOrder{3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};

static bool HasDashBefore(size_t pair) { return pair == 4 || pair == 6 || pair == 8 || pair == 10; }

UniqueId_t CreateUniqueId() {
    // Several at once, since documents need a million. Up to 256 bytes always come in one piece.
    thread_local std::array<UniqueId_t, 16> stock;
    thread_local size_t left = 0;
    if (left == 0) {
        if (getrandom(stock.data(), sizeof(stock), 0) != sizeof(stock)) Plat_FatalErrorFunc("No random numbers\n");
        left = stock.size();
    }
    UniqueId_t id = stock[--left];
    id.m_Value[7] = (id.m_Value[7] & 0x0f) | 0x40; // marks it as a random one, for other programs
    id.m_Value[8] = (id.m_Value[8] & 0x3f) | 0x80;
    return id;
}

std::string UniqueIdToString(const UniqueId_t& id) {
    std::string text;
    for (size_t pair = 0; pair < kTextOrder.size(); ++pair) {
        const uint8_t byte = id.m_Value[kTextOrder[pair]];
        if (HasDashBefore(pair)) text += '-';
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

bool UniqueIdFromString(UniqueId_t* id, TextView text) {
    if (text.size() != 36) return false;
    UniqueId_t result;
    const char* digits = text.data();
    for (size_t pair = 0; pair < kTextOrder.size(); ++pair, digits += 2) {
        if (HasDashBefore(pair) && *digits++ != '-') return false;
        if (std::from_chars(digits, digits + 2, result.m_Value[kTextOrder[pair]], 16).ptr != digits + 2) return false;
    }
    *id = result;
    return true;
}

size_t std::hash<UniqueId_t>::operator()(const UniqueId_t& id) const {
    size_t words[2]; // random already
    memcpy(words, id.m_Value.data(), sizeof(words));
    return words[0] ^ words[1];
}
