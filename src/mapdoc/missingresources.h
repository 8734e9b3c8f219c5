#pragma once
// Nodes may show resources that have no file yet, such as a map that somebody else is still making.

#include "morv0/text.h"

class CMapNode;

// Calls `show` when the resource is written, if the node is in a map then. True for the first node that misses it.
bool ShowWhenWritten(TextView resource, const CMapNode& node, void (*show)(CMapNode& node));
