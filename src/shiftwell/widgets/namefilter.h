#pragma once
// The filter that the user types above a list of assets: "_color .psd | _ao -.ktex".
//
// A name passes when it contains all words of one alternative, and none of those that follow a '-'. Letter case makes
// no difference.

#include "morv0/text.h"

#include <span>

class NameFilter {
public:
    // False when nothing has changed.
    bool SetText(TextView text);
    bool IsEmpty() const { return m_Alternatives.empty(); } // then every name passes
    bool Matches(TextView name) const { return Matches({&name, 1}); }
    // For what has several texts: each word must be in one of them, and none that follows a '-' in any.
    bool Matches(std::span<const TextView> texts) const;
    // Whether words that follow a '-' rule it out, whatever else the texts hold.
    bool Excludes(std::span<const TextView> texts) const;
    // Whether a word is in the text that doesn't follow a '-'.
    bool IsWanted(TextView text) const;

private:
    struct Word {
        CUtlString text;
        bool isExcluded;
        bool IsIn(std::span<const TextView> texts) const;
    };
    CUtlString m_sText;
    std::vector<std::vector<Word>> m_Alternatives;
};
