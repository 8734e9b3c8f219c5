#pragma once
// Compiling for a report.

#include "morv0/strings.h"

// Compiles a source file and adds how that went: for a failure with all that the compiler had to say.
// A host without a compiler compiles its files later, so that is no failure.
bool CompileForReport(const CUtlString& path, const CUtlString& changelistDescription, CBufferString* report);
