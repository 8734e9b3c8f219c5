#pragma once
// The two encodings of KV3 documents, without their first line; only for the sources of kv3text.h.

#include "morv0/kv3text.h"

#include <array>

// The characters of words, and of member names without quotation marks; those don't begin with a digit.
inline constexpr auto kKV3NameChars = [] {
    std::array<bool, 256> is{};
    for (int c = '0'; c <= '9'; ++c) is[c] = true;
    for (int c = 'a'; c <= 'z'; ++c) is[c] = is[UpperChar(char(c))] = true;
    is['_'] = is['.'] = true;
    return is;
}();
constexpr bool IsKV3NameChar(char c) { return kKV3NameChars[uint8_t(c)]; }

struct KV3Problem {
    int line = 0, column = 0; // 0 where there are none
    std::string reason;
};

// `value` is the part of `text` to read, and `root` belongs to a context.
bool ReadKV3Text(KeyValues3& root, std::string_view text, std::string_view value, KV3Problem* problem);
bool ReadKV3Binary(KeyValues3& root, std::string_view data, KV3Problem* problem);

// Append to `out`. The problem names the value as a path: "m_nodes[3].m_name".
bool WriteKV3Text(const KeyValues3& value, std::string* out, KV3Problem* problem);
bool WriteKV3Binary(const KeyValues3& value, std::string* out, KV3Problem* problem);
