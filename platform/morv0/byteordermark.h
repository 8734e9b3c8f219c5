#pragma once
// Some editors mark texts in UTF-8 by three bytes at their beginning. They mean nothing, but have to stay in the file.

#include <string_view>

constexpr std::string_view kByteOrderMark = "\xef\xbb\xbf";

inline std::string_view WithoutByteOrderMark(std::string_view text) {
    return text.substr(text.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0);
}
