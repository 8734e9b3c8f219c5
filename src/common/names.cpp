/*
 * Numbers, cuts, compares and splits names. MakeUniqueName parts a taken name into a stem and the
 * number at its end, and has FindFreeNumber look for a number whose composed name is free.
 * FirstBytes shortens the stem where the length is limited.
 */
#include "common/names.h"

#include <algorithm>
#include <charconv>
#include <utility>

std::string MakeUniqueName(const std::string& baseName, const std::function<bool(const std::string&)>& isTaken,
                           int maxLength) {
    if (!isTaken(baseName)) return baseName;

    // Leading zeros stay with the stem, and so do the first of more digits than a number can hold.
    constexpr size_t kMaxDigits = 18;
    // For digits alone npos + 1 wraps to 0, and the whole name counts as digits.
    size_t digits = baseName.size() - (baseName.find_last_not_of("0123456789") + 1);
    digits = std::min(digits, kMaxDigits);
    while (digits > 0 && baseName[baseName.size() - digits] == '0') --digits;
    std::string_view stem = std::string_view(baseName).substr(0, baseName.size() - digits);
    int64_t taken = 0;
    // Without digits this leaves 0, so "Box" goes on with 1. "Box007" has the stem "Box00" and the
    // number 7.
    std::from_chars(baseName.data() + stem.size(), baseName.data() + baseName.size(), taken);
    // The zero went to the stem, which would make "01" of the next name instead of "1".
    if (baseName == "0") stem = {};
    const auto compose = [&](int64_t number) {
        const std::string suffix = std::to_string(number);
        // With maxLength 8 and the suffix "12", five bytes of the stem stay, which makes seven in
        // all.
        const int room = maxLength > 0 ? std::max<int>(maxLength - 1 - int(suffix.size()), 0) : int(stem.size());
        return std::string(FirstBytes(stem, room)) + suffix;
    };

    return compose(FindFreeNumber(taken, [&](int64_t number) { return isTaken(compose(number)); }));
}

// Goes up by 1 a hundred times, then by 2, 4, 8 and so on, and halves the last gap. `taken` stays
// a taken number below `free`, so the result is free, but lower free ones may have been jumped
// over.
int64_t FindFreeNumber(int64_t taken, const std::function<bool(int64_t)>& isTaken) {
    int64_t free = taken + 1;
    for (int64_t tries = 0, step = 1; isTaken(free); step = ++tries < 100 ? 1 : step * 2)
        taken = std::exchange(free, free + step);
    while (free - taken > 1) {
        const int64_t middle = (taken + free) / 2;
        (isTaken(middle) ? taken : free) = middle;
    }
    return free;
}

std::string_view FirstBytes(std::string_view text, size_t size) {
    if (size >= text.size()) return text;
    while (size > 0 && (text[size] & 0xC0) == 0x80) --size; // the byte after the end continues a character
    return text.substr(0, size);
}

// Two empty names aren't less than each other, as sorting requires.
bool CaseInsensitiveStringLess(const CUtlString& a, const CUtlString& b) {
    return !a.IsEmpty() && (b.IsEmpty() || K_stricmp_fast(a, b) < 0);
}

// Only the first separator splits: "a=b=c" gives "a" and "b=c".
std::optional<std::pair<std::string, std::string>> SplitAtSeparator(TextView text, char separator) {
    const size_t position = text.find(separator);
    if (position == std::string_view::npos) return {};
    return std::pair{std::string(text.substr(0, position)), std::string(text.substr(position + 1))};
}

void AppendNewName(CUtlVector<CUtlString>& names, const CUtlString& name) {
    const auto isName = [&](const CUtlString& other) { return K_stricmp_fast(other, name) == 0; };
    if (!name.empty() && std::ranges::none_of(names, isName)) names.push_back(name);
}
