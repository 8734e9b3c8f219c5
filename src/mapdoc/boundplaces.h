#pragma once
// Places of nodes that variables of the map give them. Who drags such a node changes the variable, as who types does.

#include "mapdoc/mapnode.h"

// Whether the property says where something is, or how it is turned.
bool IsPlaceKey(CMapNode& node, const char* key);
// Whether the place of the node, or of one below it, can't be changed: CMapNode::IsPropertyFixed.
bool IsPlaceFixed(CMapNode& node);
// After they were dragged, all together: several may be bound to the same variable.
void EditVariablesOfPlaces(std::span<CMapNode* const> dragged);
