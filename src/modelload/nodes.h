#pragma once
// What models are made of: the nodes of a document that aren't disabled.

#include "modeldoc/modeldoc.h"

template <class Node> CUtlVector<Node*> GetNodes(const CModelDoc& document) {
    return document.GetRootNode()->GetChildrenOfType<Node>(ModelDocDepth::All, FIND_ENABLED);
}
