#pragma once
// Reads the keys of an entity into a structure that declares them. Keys that are missing or empty keep their default.

#include "mapdoc/gamedata/fieldtext.h"
#include "mapdoc/gamedata/gamedatanode.h"

template <class Keys> Keys ReadEntityKeys(const CMapGameDataNode& entity) {
    Keys keys;
    for (const FieldInfo& field : Keys::s_classInfo.fields)
        if (const char* text = entity.GetKeyValue(field.Key()); text && *text)
            SetFieldFromText(Keys::s_classInfo, &keys, field.Key(), text);
    return keys;
}

int FindLightCookie(const char* name); // the renderer's number of the texture; -1: none
