#pragma once
// A name as a number, for look-ups that don't care about letter case.

#include "morv0/hash.h"
#include "morv0/text.h"

#include <compare>
#include <cstdint>
#include <string>

// While set, every token that is made from a text is registered with it, so that it can be shown to people.
extern bool g_bUpdateStringTokenDatabase;

void RegisterStringToken(uint32_t token, TextView text);
// The text that was first registered for the token, or "".
std::string FindStringTokenText(uint32_t token);

struct CUtlStringToken {
    uint32_t m_nHashCode = 0; // 0 stands for the empty text

    constexpr CUtlStringToken() = default;
    constexpr explicit CUtlStringToken(uint32_t hash) : m_nHashCode(hash) {}
    constexpr explicit CUtlStringToken(std::string_view text) : m_nHashCode(MurmurHash2LowerCase(text)) {
        if (!std::is_constant_evaluated() && g_bUpdateStringTokenDatabase && m_nHashCode)
            RegisterStringToken(m_nHashCode, text);
    }
    constexpr explicit CUtlStringToken(const char* text) : CUtlStringToken(TextView(text)) {}

    auto operator<=>(const CUtlStringToken&) const = default;
};

template <> struct std::hash<CUtlStringToken> {
    size_t operator()(CUtlStringToken token) const { return token.m_nHashCode; }
};
