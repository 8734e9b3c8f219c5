#pragma once
// Script files that a document refers to. Whoever names the same file shares its text, which is read again once nobody
// has held it any more.

#include "morv0/refcount.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

#include <map>
#include <memory>

class CAnimGraphDoc_ScriptEditManager : public CRefMT {
public:
    // The path is relative to the content folders. Null, with a text for people, when the file can't be read; an empty
    // path is no error.
    std::shared_ptr<const CUtlString> GetScriptFile(const CUtlString& path, CUtlVector<CUtlString>& errors);

private:
    std::map<CUtlString, std::weak_ptr<const CUtlString>> m_Files;
};
