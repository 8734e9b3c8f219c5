#pragma once
// Files that a document names relative to the content folders, unless their path is absolute.

#include "morv0/strings.h"
#include "morv0/vector.h"

#include <optional>
#include <string>

// Nothing, with a text for people, when the file can't be read.
std::optional<std::string> ReadContentFile(const CUtlString& path, CUtlVector<CUtlString>& errors,
                                           const char* unreadable = "Failed to read file.  Filename: %s");
