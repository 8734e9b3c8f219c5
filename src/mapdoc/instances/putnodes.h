#pragma once
// Nodes that were put into a closed prefab. Undo brings the node itself back as long as the prefab's map has it. A
// newer version of that map, which was edited in another document, has a copy: then undo moves that, and the copy
// stands in for the node from then on, also when its creation is undone. What is done again joins the newest map.

#include <cstdint>

class CMapNode;
class CMapPrefab;
class CMapRootElement;

// In the step that has moved the node out of `parent`.
void RecordPutNode(CMapPrefab& prefab, const CMapNode& parent, const CMapNode& node);
// The same for one that goes from one map into another of which one is open for editing in the other.
void RecordDraggedNode(CMapRootElement& from, CMapRootElement& to, const CMapNode& node, uint64_t oldID);
// While a step is undone, the parent has got or lost a child that is there no longer.
void FollowLostNodes(const CMapNode& parent);
