#pragma once
// What of a map lies under the mouse.

#include "toolrender/hittest.h"

class CMapNode;

inline constexpr uint32_t HITTEST_ANY_SCOPE = 0x80; // also what can't be edited now

// Asks the node, its helpers and all below it that is visible. The matrix leads from the world to the query's space.
void HitTestTree(CMapNode& node, CHitTestQuery& query, const matrix3x4_t& transform = g_MatrixIdentity);

// Only open instances let one through to what they show. What lies behind a closed one on the hit's path is hit as that
// instance, and a tile as its place on the node that shows it: the face of a mesh, the cell of a grid.
void StopAtClosedInstance(HitTestResult_t& hit);

// A box in a space of its own; the matrix leads from there to the query's. Through the edges, what is inside can be
// hit.
void HitTestBox(CHitTestQuery& query, const AABB_t& box, void* owner, const matrix3x4_t& space);
void HitTestBoxEdges(CHitTestQuery& query, const AABB_t& box, void* owner, const matrix3x4_t& space);
