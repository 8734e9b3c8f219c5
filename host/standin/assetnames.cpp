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

// The text after the opening quotation mark, or after the first of three, between which it has several lines.
size_t FindTextEnd(std::string_view data, size_t begin) {
    if (data.substr(begin).starts_with("\"\"")) return std::min(data.find("\"\"\"", begin + 2), data.size());
    while (begin < data.size() && data[begin] != '"') begin += data[begin] == '\\' ? 2 : 1;
    return std::min(begin, data.size());
}

// What people and programs note in a model may name anything, whether it is still there or not.
class Notes {
public:
    explicit Notes(std::string_view data) : m_Data(data) { FindNext(0); }

    // Where the note ends that this position lies in, or the position itself. Positions must ascend.
    size_t Skip(size_t position) {
        while (m_nEnd <= position) FindNext(m_nEnd);
        return position < m_nBegin ? position : m_nEnd;
    }

private:
    void FindNext(size_t from) {
        constexpr std::string_view kBegin = "note = \"";
        do m_nBegin = m_Data.find(kBegin, from), from = m_nBegin + 1;
        while (m_nBegin != m_Data.npos && m_nBegin > 0 && IsExtensionCharacter(m_Data[m_nBegin - 1]));
        m_nEnd = m_nBegin == m_Data.npos ? m_Data.npos : FindTextEnd(m_Data, m_nBegin + kBegin.size());
    }

    const std::string_view m_Data;
    size_t m_nBegin, m_nEnd;
};

// Whether a comment has begun in the last line of the text. Binary data has neither lines nor comments.
bool EndsInComment(std::string_view text) {
    constexpr size_t kLongestLine = 1000;
    size_t begin = text.size();
    while (begin > 0 && (uint8_t(text[begin - 1]) >= ' ' || text[begin - 1] == '\t'))
        if (text.size() - --begin > kLongestLine) return false;
    if (begin > 0 && text[begin - 1] != '\n' && text[begin - 1] != '\r') return false;
    bool isQuoted = false;
    for (size_t i = begin; i < text.size(); ++i) {
        const bool isAfterWord = i > begin && uint8_t(text[i - 1]) > ' ';
        if (text[i] == '"')
            isQuoted = !isQuoted;
        else if (text[i] == '\\' && isQuoted)
            ++i;
        else if (!isQuoted && !isAfterWord && text.substr(i).starts_with("//"))
            return true;
    }
    return false;
}

} // namespace

void FindAssetNames(std::string_view data, const AssetNameFn& isAsset, const AssetNameFn& missing) {
    constexpr size_t kLongestExtension = 11;
    // Besides those that are marked: what a model replaces by something else.
    constexpr std::string_view kOnlyNamed[] = {"resource_name:\"", "from = \""};
    Notes notes(data);
    size_t used = 0; // the end of the last name
    for (size_t dot = data.find('.'); dot != data.npos; dot = data.find('.', dot + 1)) {
        if (const size_t end = notes.Skip(dot); end != dot) {
            used = dot = end;
            continue;
        }
        size_t end = dot + 1;
        while (end < data.size() && end - dot <= kLongestExtension + 1 && IsExtensionCharacter(data[end])) ++end;
        if (end == dot + 1 || !FindAssetKind(data.substr(dot + 1, end - dot - 1))) continue;
        if (EndsInComment(data.substr(0, dot))) {
            used = end;
            continue;
        }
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
