#pragma once
// The filter that the user types above a list of assets: "_color .psd | _ao -.ktex".
//
// A name passes when it contains all words of one alternative, and none of those that follow a '-'. Letter case makes
// no difference.

#include "morv0/text.h"

class NameFilter {
public:
    // False when nothing has changed.
    bool SetText(TextView text);
    bool IsEmpty() const { return m_Alternatives.empty(); } // then every name passes
    bool Matches(TextView name) const;

private:
    struct Word {
        CUtlString text;
        bool isExcluded;
    };
    CUtlString m_sText;
    std::vector<std::vector<Word>> m_Alternatives;
};
