#pragma once
// Numbers that belong to bones or morphs, by their names in any letter case: weights and scales.

#include "morv0/text.h"

#include <map>

class KeyValues3;
struct CModelDocNameRemapTable;

using ModelDocNamedNumbers = std::map<CUtlString, float, NoCaseLess>;

// False when the table has none of the names. Of two that it makes equal, one stays.
bool RemapNames(ModelDocNamedNumbers& numbers, const CModelDocNameRemapTable& table);

// In documents: an array of tables with a name and a number, in the order of the letters' bytes. A file may say
// something else, with names that come again.
void SaveNamedNumbers(const ModelDocNamedNumbers& numbers, const char* nameKey, const char* numberKey,
                      KeyValues3& stored);
std::vector<std::pair<CUtlString, float>> LoadNamedNumbers(const KeyValues3& stored, const char* nameKey,
                                                           const char* numberKey);
