#pragma once

class CMapNode;
struct AABB_t;

// Something has come, gone or changed there: those who watch regions of the map hear of it in the next frame. The node
// is meant as it is now, wherever one sees it; or a box of its world, wherever one sees what lies beside the node.
void AddDirtyPlaces(const CMapNode& node);
void AddDirtyPlaces(const CMapNode& node, const AABB_t& box);

// The node is seen at other places: all that is seen below it hears of that once, and what tiles show there.
void TellOtherPlaces(CMapNode& top);
