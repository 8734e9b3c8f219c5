#include "standin/assetnames.h"

#include "standin/assettypes.h"

#include <algorithm>
#include <array>

namespace {

constexpr auto kPathCharacters = [] {
    std::array<bool, 256> allowed{};
    for (int c = 'a'; c <= 'z'; ++c) allowed[c] = allowed[c - 'a' + 'A'] = true;
    for (int c = '0'; c <= '9'; ++c) allowed[c] = true;
    for (int c = 0x80; c < 256; ++c) allowed[c] = true; // letters of other languages
    for (char c : {'_', '-', '.', '/', '\\', '+', '$', '(', ')'}) allowed[uint8_t(c)] = true;
    return allowed;
}();

constexpr bool IsExtensionCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

} // namespace

void FindAssetNames(std::string_view data, const AssetNameFn& isAsset, const AssetNameFn& missing) {
    constexpr size_t kLongestExtension = 11;
    // Besides those that are marked: what a model replaces by something else, and what its notes tell of that.
    constexpr std::string_view kOnlyNamed[] = {"resource_name:\"", "from = \"", " renaming material ", ".kmat to "};
    size_t used = 0; // the end of the last name
    for (size_t dot = data.find('.'); dot != data.npos; dot = data.find('.', dot + 1)) {
        size_t end = dot + 1;
        while (end < data.size() && end - dot <= kLongestExtension + 1 && IsExtensionCharacter(data[end])) ++end;
        if (end == dot + 1 || !FindAssetKind(data.substr(dot + 1, end - dot - 1))) continue;
        size_t begin = dot;
        while (begin > used && kPathCharacters[uint8_t(data[begin - 1])]) --begin;
        if (begin == dot) continue;
        size_t first = begin; // of all between the quotation marks
        if (begin > used && end < data.size() && data[end] == '"') {
            const size_t mark = data.find_last_of("\"\r\n", begin - 1);
            if (mark != data.npos && mark >= used && data[mark] == '"') first = mark + 1;
        }
        const auto ask = [&](const AssetNameFn& function, size_t start) {
            const auto isBefore = [&](std::string_view words) { return data.substr(0, start).ends_with(words); };
            return function(data.substr(start, end - start), std::ranges::any_of(kOnlyNamed, isBefore));
        };
        if (!ask(isAsset, first) && (first == begin || !ask(isAsset, begin)) && missing) ask(missing, first);
        used = end;
    }
}
