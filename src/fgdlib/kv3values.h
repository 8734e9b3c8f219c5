#pragma once
// The values of keys whose types game data declares, as they stand in documents and as editors show them.
//
// A type has a depth: at depth 1 and below are the elements of arrays and maps.

#include "fgdlib/gamedata.h"
#include "toolattr/toolattr.h"

// What an editor needs to know of a type.
ToolAttrType_t GetFGDValueType(FGDType type);
int GetFGDEditKind(FGDType type);
const char* GetFGDEditor(FGDType type); // "" for the usual one

// Leaves `text` alone for types that have no text.
void FGDValueToText(const KeyValues3& value, FGDType type, CUtlString* text);
// Replaces the value. A text that doesn't fit gives 0 or something empty.
void InitFGDValue(KeyValues3& value, const CFGDGameData& gameData, const CFGDVariableType& type, int depth,
                  TextView text);
// The type of a value that no key declares.
CFGDVariableType FGDTypeOfValue(KV3BasicType type);

void InitDefaultFGDValue(KeyValues3& value, const CFGDGameData& gameData, const CFGDVariable& field, int depth = 0);
bool IsDefaultFGDValue(const KeyValues3& value, const CFGDGameData& gameData, const CFGDVariable& field, int depth = 0);
// The class that describes the members of a structure at that depth; null for other types and unknown classes.
const CFGDClass* GetFGDStructClass(const CFGDGameData& gameData, const CFGDVariableType& type, int depth);

// Gives a table the members that the class declares and that it lacks.
void ApplyClassDefaults(KeyValues3& table, const CFGDClass& fgdClass);
// The same after taking away what only the old class declares, unless somebody changed it.
void SwitchPolymorphicClass(KeyValues3& table, const CFGDClass& from, const CFGDClass& to);
