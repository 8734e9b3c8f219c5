/*
 * Finds a declared member by its key and writes a text into it at the member's offset. Properties
 * are passed over, and the first match ends the search.
 */
#include "mapdoc/gamedata/fieldtext.h"

#include "morv0/parse.h"
#include "schemalib/valuetext.h"

const FieldInfo* SetFieldFromText(const ClassInfo& info, void* object, const char* key, const char* text) {
    for (const FieldInfo& field : info.fields) {
        if (field.property || K_stricmp_fast(field.Key(), key) != 0) continue;
        void* member = static_cast<char*>(object) + field.offset;
        if (field.type->kind == TypeKind::Bool)
            *static_cast<bool*>(member) = K_atoi(text) != 0;
        else
            ValueFromText(*field.type, member, text);
        return &field;
    }
    return nullptr;
}
