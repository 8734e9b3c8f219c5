#pragma once
// Nodes that are dragged into another map get other numbers there. What refers to them by number follows, as far as it
// is dragged along in the same step.

#include "mapdoc/mapnode.h"

class CDraggedNodes {
public:
    CDraggedNodes(const CMapNode& top, CMapWorld& to); // before it leaves its map, with all below it
    void Follow() const;                               // once it is in the other one

private:
    size_t m_nFirst; // of those that are dragged now, among all of the step
};
