/*
 * Splits the filter text at '|' into alternatives and at spaces into words, then tests texts
 * against the stored words. The queries read only what the last SetText left.
 */
#include "shiftwell/widgets/namefilter.h"

#include <algorithm>

bool NameFilter::SetText(TextView text) {
    if (text == m_sText) return false;
    m_sText = text;
    m_Alternatives.clear();
    for (const CUtlString& alternative : K_SplitString(text, "|")) {
        std::vector<Word> words;
        for (const CUtlString& word : K_SplitString(alternative, " ")) {
            const bool isExcluded = word.starts_with('-');
            words.push_back({word.substr(isExcluded), isExcluded});
        }
        // An alternative without words would match everything, as all of no words are found.
        if (!words.empty()) m_Alternatives.push_back(std::move(words));
    }
    return true;
}

bool NameFilter::Word::IsIn(std::span<const TextView> texts) const {
    return std::ranges::any_of(texts, [&](TextView each) { return K_stristr_fast(each, text) != std::string::npos; });
}

bool NameFilter::Matches(std::span<const TextView> texts) const {
    return IsEmpty() || std::ranges::any_of(m_Alternatives, [&](const std::vector<Word>& words) {
               // A wanted word must be found and an excluded one must not, hence the inequality.
               return std::ranges::all_of(words, [&](const Word& word) { return word.IsIn(texts) != word.isExcluded; });
           });
}

// A single alternative without a matching excluded word is enough for false.
bool NameFilter::Excludes(std::span<const TextView> texts) const {
    return !IsEmpty() && std::ranges::all_of(m_Alternatives, [&](const std::vector<Word>& words) {
        return std::ranges::any_of(words, [&](const Word& word) { return word.isExcluded && word.IsIn(texts); });
    });
}

// Unlike Matches, this is false for an empty filter.
bool NameFilter::IsWanted(TextView text) const {
    return std::ranges::any_of(m_Alternatives, [&](const std::vector<Word>& words) {
        return std::ranges::any_of(words, [&](const Word& word) { return !word.isExcluded && word.IsIn({&text, 1}); });
    });
}
