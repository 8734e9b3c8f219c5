#pragma once

#include "mapdoc/mapnode.h"

// The node with the elements that belong to it alone: its keys, its mesh, its connections. Other nodes aren't among
// them.
std::vector<CDmElement*> CollectOwnElements(CMapNode& node);
// The children that stand in the node, each once, and those that undo may bring back. Damaged files and steps of undo
// may name others, too: where a node stands is said by the node.
std::vector<DmElementHandle_t> FindOwnChildren(const CMapNode& node);
