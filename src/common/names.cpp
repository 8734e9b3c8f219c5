#include "common/names.h"

#include <algorithm>
#include <charconv>
#include <unordered_set>

std::string MakeUniqueName(TextView baseName, std::span<const CUtlString> existingNames, int maxLength) {
    const std::unordered_set<std::string_view, NoCaseHash, NoCaseEqual> taken(existingNames.begin(),
                                                                              existingNames.end());
    if (!taken.contains(baseName)) return std::string(baseName);

    // Leading zeros stay with the stem, and so do the first of more digits than a number can hold.
    constexpr size_t kMaxDigits = 18;
    size_t digits = baseName.size() - (baseName.find_last_not_of("0123456789") + 1);
    digits = std::min(digits, kMaxDigits);
    while (digits > 0 && baseName[baseName.size() - digits] == '0') --digits;
    std::string_view stem = baseName.substr(0, baseName.size() - digits);
    int64_t number = 0;
    std::from_chars(baseName.data() + stem.size(), baseName.data() + baseName.size(), number);
    if (baseName == "0") stem = {};

    for (size_t tries = 0; tries <= taken.size(); ++tries) {
        const std::string suffix = std::to_string(++number);
        if (maxLength > 0) stem = FirstBytes(stem, std::max<int>(maxLength - 1 - int(suffix.size()), 0));
        std::string name = std::string(stem) + suffix;
        if (!taken.contains(name)) return name;
    }
    return "";
}

std::string_view FirstBytes(std::string_view text, size_t size) {
    if (size >= text.size()) return text;
    while (size > 0 && (text[size] & 0xC0) == 0x80) --size; // the byte after the end continues a character
    return text.substr(0, size);
}

bool CaseInsensitiveStringLess(const CUtlString& a, const CUtlString& b) {
    return !a.IsEmpty() && (b.IsEmpty() || K_stricmp_fast(a, b) < 0);
}

std::optional<std::pair<std::string, std::string>> SplitAtSeparator(TextView text, char separator) {
    const size_t position = text.find(separator);
    if (position == std::string_view::npos) return {};
    return std::pair{std::string(text.substr(0, position)), std::string(text.substr(position + 1))};
}
