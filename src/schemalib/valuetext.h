#pragma once
// Single values as people read and type them: "12", "true", "1 0.5 -2".
//
// For bools, numbers, enumerations, texts, floats (vectors, angles, matrices), colours and names of resources; see
// HasValueText.

#include "morv0/text.h"
#include "schemalib/type.h"

struct ValueTextStyle {
    const char* floatFormat = "%g"; // printf's, for a double
    bool boolWords = false;         // "true" instead of "1"
    bool fullColors = true;         // the alpha is written even when it is 255
};

bool HasValueText(const TypeInfo& type);

std::string ValueToText(const TypeInfo& type, const void* value, const ValueTextStyle& style = {});
// False for a text that is no such value; what could be read of it is in the value then, and the rest is 0. An unknown
// name of an enumeration gives the enumeration's fallback. The alpha of a colour may be missing.
bool ValueFromText(const TypeInfo& type, void* value, TextView text);
