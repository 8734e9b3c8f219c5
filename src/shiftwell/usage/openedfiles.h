#pragma once
// The log of the files that a game has opened.

#include "morv0/strings.h"
#include "morv0/vector.h"

// The names of the opened assets, each once. The log lies in the current folder; without it there are none.
CUtlVector<CUtlString> ReadOpenedAssets(const char* logName);
