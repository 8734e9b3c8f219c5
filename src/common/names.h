#pragma once
// Operations on the names that people give to things. Letter case never tells two names apart.

#include "morv0/text.h"
#include "morv0/vector.h"

#include <functional>

// "Box" when it is free, else "Box1" and on. A number at the end counts on: after "Box007" comes "Box008". The
// beginning is cut where the name would reach `maxLength` characters; 0 is no limit.
std::string MakeUniqueName(const std::string& baseName, const std::function<bool(const std::string&)>& isTaken,
                           int maxLength = 0);
// A free number above one that is taken. Where hundreds follow that are taken, too, not every one is tried.
int64_t FindFreeNumber(int64_t taken, const std::function<bool(int64_t)>& isTaken);

// At most that many bytes of a text; no character is cut in two.
std::string_view FirstBytes(std::string_view text, size_t size);

// Unless it is empty, or there already.
void AppendNewName(CUtlVector<CUtlString>& names, const CUtlString& name);

// For sorted names: the empty one comes last.
bool CaseInsensitiveStringLess(const CUtlString& a, const CUtlString& b);

// "door=open" at '=' gives "door" and "open"; nothing when there is no separator.
std::optional<std::pair<std::string, std::string>> SplitAtSeparator(TextView text, char separator);
