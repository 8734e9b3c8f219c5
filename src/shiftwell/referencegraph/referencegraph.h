#pragma once
// All that an asset refers to, and all that refers to it, step by step. The asset system and the dependency cache each
// have their own idea of that: lines and icons show where they differ.

#include "shiftwell/referencegraph/assetgraph.h"

class IAsset;

struct ReferenceGraph_t : AssetGraph_t {
    std::vector<IAsset*> assets; // of the boxes; the first is the one that was asked for
};

// The dependency cache must be up to date.
ReferenceGraph_t MakeReferenceGraph(IAsset* asset);
