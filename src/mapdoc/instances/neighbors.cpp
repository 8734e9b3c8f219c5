/*
 * Drops the innermost instances until one shows the neighbour, then applies the remaining path.
 */
#include "mapdoc/instances/neighbors.h"

matrix3x4_t GetNeighborTransform(CMapInstancePath path, const CMapNode& neighbor) {
    while (!path.empty() && !neighbor.HasAncestor(path.back()->GetTarget())) path.pop_back();
    return GetInstancePathTransform(path, &neighbor);
}
