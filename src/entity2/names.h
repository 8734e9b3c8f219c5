#pragma once
// Texts of entities: kept once, and compared without regard to case. Any thread may ask.

#include "morv0/symbols.h"

CUtlSymbolLarge InternEntityText(TextView text); // the null symbol for the empty text
