/*
 * Compares, searches, splits and rewrites texts, and checks and repairs UTF-8. The comparisons
 * that ignore case rest on LowerChar, so they fold ASCII letters and leave other bytes alone.
 * K_stricmp_fast carries the prefix and suffix tests, and FindText carries both searching and
 * replacing. Positions and lengths are in bytes, and no state is kept between calls.
 */
#include "morv0/text.h"

#include "morv0/hash.h"
#include "morv0/parse.h"

#include <algorithm>
#include <array>

static bool SameNoCase(char a, char b) { return LowerChar(a) == LowerChar(b); }

std::string LowerText(TextView text) {
    std::string lower(text);
    std::transform(lower.begin(), lower.end(), lower.begin(), LowerChar);
    return lower;
}

std::string UpperText(TextView text) {
    std::string upper(text);
    std::transform(upper.begin(), upper.end(), upper.begin(), UpperChar);
    return upper;
}

std::string TrimText(TextView text) {
    const auto first = std::find_if_not(text.begin(), text.end(), IsWhitespaceChar);
    // For a text of nothing but white space, first is at the end and last at the beginning, so the
    // check below yields an empty string rather than a reversed range.
    const auto last = std::find_if_not(text.rbegin(), text.rend(), IsWhitespaceChar).base();
    return first < last ? std::string(first, last) : std::string();
}

// --- Comparing without regard to case ---

int K_stricmp_fast(TextView a, TextView b) {
    const size_t shared = std::min(a.size(), b.size());
    // Bytes are compared as unsigned, so those from 0x80 on sort after ASCII whether or not char
    // is signed.
    for (size_t i = 0; i < shared; ++i)
        if (const int difference = uint8_t(LowerChar(a[i])) - uint8_t(LowerChar(b[i]))) return difference;
    return int(a.size() > b.size()) - int(a.size() < b.size());
}

bool StartsWithNoCase(TextView text, TextView prefix) {
    return text.size() >= prefix.size() && K_stricmp_fast(text.substr(0, prefix.size()), prefix) == 0;
}

bool EndsWithNoCase(TextView text, TextView suffix) {
    // The size check comes first because the subtraction would wrap around for a suffix longer
    // than the text.
    return text.size() >= suffix.size() && K_stricmp_fast(text.substr(text.size() - suffix.size()), suffix) == 0;
}

static size_t FindText(std::string_view text, std::string_view part, bool caseSensitive, size_t from = 0) {
    if (caseSensitive) return text.find(part, from);
    const auto found = std::search(text.begin() + from, text.end(), part.begin(), part.end(), SameNoCase);
    // An empty part is found at `from`, even at the end of the text, as std::string_view::find has
    // it.
    return found == text.end() && !part.empty() ? std::string_view::npos : found - text.begin();
}

size_t K_stristr_fast(TextView text, TextView part) { return FindText(text, part, false); }

size_t NoCaseHash::operator()(std::string_view text) const { return MurmurHash2LowerCase(text); }

// --- Patterns and parts ---

int K_CompareNameWithWildcards(TextView pattern, TextView name, bool caseSensitive) {
    // A '*' first stands for nothing; on a mismatch the last one takes one more character and
    // matching resumes behind it. For "a*bc" and "abbc" the '*' starts empty at 1, the 'c' fails
    // against the second 'b', `next` becomes 2, and "bc" then fits. Earlier stars need no second
    // try, since the last one can take up what they would have.
    size_t p = 0, n = 0;
    size_t star =
        std::string_view::npos; // the last '*' seen, and the part of the name that it stands for ends at `next`
    size_t next = 0;
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            next = n;
        } else if (p < pattern.size() && (caseSensitive ? pattern[p] == name[n] : SameNoCase(pattern[p], name[n]))) {
            ++p, ++n;
        } else if (star != std::string_view::npos) {
            p = star + 1;
            n = ++next;
        } else {
            return 1;
        }
    }
    // The name is used up; what remains of the pattern may only be stars, which can stand for
    // nothing.
    return pattern.find_first_not_of('*', p) != std::string_view::npos;
}

std::optional<std::string> K_StringAfterPrefix(TextView text, TextView prefix) {
    if (!StartsWithNoCase(text, prefix)) return {};
    return std::string(text.substr(prefix.size()));
}

int K_IndexAfterPrefix(TextView text, TextView prefix) {
    const std::optional<std::string> rest = K_StringAfterPrefix(text, prefix);
    if (!rest || rest->empty() || rest->find_first_not_of("0123456789") != std::string::npos) return -1;
    const int64_t index = K_StringToInt64(*rest);
    return index <= INT32_MAX ? int(index) : -1;
}

std::vector<CUtlString> K_SplitString(TextView text, std::string_view separators) {
    std::vector<CUtlString> pieces;
    for (size_t begin; (begin = text.find_first_not_of(separators)) != std::string_view::npos;) {
        text.remove_prefix(begin);
        const size_t length = std::min(text.find_first_of(separators), text.size());
        pieces.emplace_back(text.substr(0, length));
        text.remove_prefix(length);
    }
    return pieces;
}

std::string ReplaceText(TextView text, TextView find, TextView replacement, bool caseSensitive) {
    std::string result;
    size_t begin = 0;
    // An empty `find` would match again and again without moving on, so it leaves the text as it
    // is.
    if (!find.empty()) {
        for (size_t at; (at = FindText(text, find, caseSensitive, begin)) != std::string_view::npos;) {
            result.append(text.substr(begin, at - begin)).append(replacement);
            begin = at + find.size();
        }
    }
    return result.append(text.substr(begin));
}

// --- Texts for people ---

std::string K_PrettifyNum(int64_t number) {
    std::string text = std::to_string(number);
    const int firstDigit = number < 0;
    // Commas go in from the right, so the places still to come don't shift: 1234567 gets them at 4
    // and then at 1. The bound keeps one from following a minus sign directly: -123456 becomes
    // -123,456.
    for (int i = int(text.size()) - 3; i > firstDigit; i -= 3) text.insert(i, 1, ',');
    return text;
}

std::string K_PrettifyMem(double bytes, int decimals, bool binaryUnits) {
    const double step = binaryUnits ? 1024 : 1000;
    const std::array units{"bytes", "KB", "MB", "GB", "TB"};
    size_t unit = 0;
    // Stops at the last unit, so larger sizes stay in TB with a number above the step.
    for (; unit + 1 < units.size() && (bytes >= step || bytes <= -step); ++unit) bytes /= step;
    return CUtlString::CreateFormatted("%.*f %s", unit == 0 ? 0 : decimals, bytes, units[unit]);
}

std::string K_TryAndMakeFriendlyNameFromCppName(TextView name) {
    // What a member's name says about its type: m_flBlendTime.
    static constexpr std::array<std::string_view, 19> kTypePrefixes{
        "a", "ang", "b", "e", "f", "fl", "h", "i", "n", "p", "psz", "q", "s", "str", "sz", "u", "v", "vec", "vm"};
    const auto isUpper = [](char c) { return c >= 'A' && c <= 'Z'; };
    const auto isLower = [](char c) { return c >= 'a' && c <= 'z'; };

    if (name.starts_with("m_")) {
        name.remove_prefix(2);
        const size_t capital = std::find_if(name.begin(), name.end(), isUpper) - name.begin();
        // m_flBlendTime loses "fl", while m_nameTag keeps "name", which is not in the list.
        if (capital < name.size() && std::ranges::count(kTypePrefixes, name.substr(0, capital)))
            name.remove_prefix(capital);
    }
    std::string friendly;
    for (size_t i = 0; i < name.size(); ++i) {
        const bool beginsWord = i + 1 < name.size() && isLower(name[i + 1]);
        // A capital begins a word after a small letter or before one, so HTTPServer becomes "HTTP
        // Server".
        const bool newWord = i > 0 && isUpper(name[i]) && (isLower(name[i - 1]) || beginsWord);
        if ((name[i] == '_' || newWord) && !friendly.empty() && friendly.back() != ' ') friendly += ' ';
        if (name[i] == '_') continue;
        friendly += friendly.empty() || friendly.back() == ' ' ? UpperChar(name[i]) : name[i];
    }
    return TrimText(friendly);
}

// --- UTF-8 ---

// The length of the valid character at the beginning of the text, or 0.
static size_t ValidCharacterLength(std::string_view text) {
    const uint8_t lead = text[0];
    // 0x80 to 0xbf can't begin a character, 0xc0 and 0xc1 would begin overlong forms, and leads
    // from 0xf5 on lie beyond U+10FFFF.
    const size_t length = lead < 0x80 ? 1 : lead < 0xc2 ? 0 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : lead < 0xf5 ? 4 : 0;
    if (length > text.size()) return 0;
    for (size_t i = 1; i < length; ++i)
        if ((text[i] & 0xc0) != 0x80) return 0;
    // Longer forms than needed, halves of UTF-16 pairs, and what lies behind the last character.
    const uint8_t second = length > 2 ? text[1] : 0x80;
    // E0 80 80 would be a long form of U+0000, ED A0 80 is the surrogate U+D800, and F4 90 80 80
    // would be U+110000.
    const bool valid = !(lead == 0xe0 && second < 0xa0) && !(lead == 0xed && second > 0x9f) &&
                       !(lead == 0xf0 && second < 0x90) && !(lead == 0xf4 && second > 0x8f);
    return valid ? length : 0;
}

bool K_UnicodeValidate(TextView text) {
    for (size_t length; !text.empty(); text.remove_prefix(length))
        if ((length = ValidCharacterLength(text)) == 0) return false;
    return true;
}

std::string K_UnicodeRepair(TextView text) {
    std::string repaired;
    while (!text.empty()) {
        const size_t length = ValidCharacterLength(text);
        repaired += length ? text.substr(0, length) : "?";
        text.remove_prefix(std::max<size_t>(length, 1));
    }
    return repaired;
}
