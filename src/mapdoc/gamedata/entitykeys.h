#pragma once
// The keys of an entity, as the map's build gets them.

#include "morv0/keyvalues.h"

// A "/" in the name is a part of it, and no path.
inline void SetEntityKey(KeyValues& keys, std::string_view name, std::string_view value) {
    if (name.find('/') == name.npos)
        keys.SetString(name, value);
    else
        keys.AddSubKey(KeyValues(name, KeyValues::TYPE_STRING, value));
}
