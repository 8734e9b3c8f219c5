#pragma once

#include "morv0/keyvalues3.h"

#include <functional>

// Calls `visit` for every string in a KV3 tree, in order, with the name of the member that holds it ("" for an element
// of an array). `enter`, when given, says of each table whether it is looked into.
void VisitKV3Strings(KeyValues3& value, const std::function<void(KeyValues3& text, const char* key)>& visit,
                     const std::function<bool(KeyValues3& table)>& enter = nullptr);
