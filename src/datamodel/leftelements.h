#pragma once
// Elements to which one of another file doesn't refer any more. Undo may bring that reference back, also when their own
// file has been closed and opened meanwhile. So their ids are kept then, until nobody needs them.

#include "datamodel/handles.h"

#include <unordered_set>

inline auto& g_LeftElements = *new std::unordered_set<DmElementHandle_t>; // as long as the data model
