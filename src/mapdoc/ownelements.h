#pragma once

#include "mapdoc/mapnode.h"

// The node with the elements that belong to it alone: its keys, its mesh, its connections. Other nodes aren't among
// them.
std::vector<CDmElement*> CollectOwnElements(CMapNode& node);
