#pragma once
// What bones are called now, for all that names them.

#include "modeldoc/node.h"

#include <map>

struct CModelDocNameRemapTable {
    // Names are found in any letter case. False when the old name is there already, and keeps its first new one.
    bool Insert(const char* from, const char* to) { return m_Names.try_emplace(CUtlString(from), to).second; }
    // Whether the table has the text. The node that it belongs to is told before it changes; null: nobody.
    bool RemapString(CUtlString& text, CModelDocNode* node) const;
    bool RemapStringList(CUtlVector<CUtlString>& texts, CModelDocNode* node) const; // any of them

private:
    std::map<CUtlString, CUtlString, NoCaseLess> m_Names;
};
