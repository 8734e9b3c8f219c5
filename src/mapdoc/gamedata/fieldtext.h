#pragma once
// Declared members by their keys, with texts as values, as old configurations and entities have them.

#include "schemalib/values.h"

// The member with that key, in any letter case, takes the value. Bools are true for every number but 0. Returns null
// when there is no such member.
const FieldInfo* SetFieldFromText(const ClassInfo& info, void* object, const char* key, const char* text);

// The same for a key of an entity. One that is missing or empty has its default.
template <class Keys> void SetKeyFromText(Keys& keys, const char* key, const char* text) {
    const FieldInfo* field = SetFieldFromText(Keys::s_classInfo, &keys, key, text);
    if (!field || *text) return;
    const Keys defaults;
    const auto member = [field](auto& object) { return (char*)&object + field->offset; };
    CopyValue(*field->type, member(keys), member(defaults));
}
