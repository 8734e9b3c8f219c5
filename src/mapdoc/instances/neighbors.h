#pragma once
// What nodes refer to, as one sees it from where instances show them.

#include "mapdoc/instances/instance.h"

// Where the neighbour of a node is seen that is seen through these instances. Those that don't show the neighbour as
// well leave it in its place.
matrix3x4_t GetNeighborTransform(CMapInstancePath path, const CMapNode& neighbor);
