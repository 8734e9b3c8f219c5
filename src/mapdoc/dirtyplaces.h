#pragma once

class CMapNode;
struct AABB_t;

// Something has come, gone or changed there: those who watch regions of the map hear of it in the next frame. The node
// is meant as it is now, wherever one sees it; or a box of its world, wherever one sees what lies beside the node.
void AddDirtyPlaces(const CMapNode& node);
void AddDirtyPlaces(const CMapNode& node, const AABB_t& box);
