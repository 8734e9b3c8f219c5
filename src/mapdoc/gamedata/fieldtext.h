#pragma once
// Declared members by their keys, with texts as values, as old configurations and entities have them.

#include "schemalib/decl.h"

// The member with that key, in any letter case, takes the value. Bools are true for every number but 0. Returns null
// when there is no such member.
const FieldInfo* SetFieldFromText(const ClassInfo& info, void* object, const char* key, const char* text);
