#pragma once
// The reference graphs of the delete and the replace window: what will happen to each file, and which references break.

#include "shiftwell/deletereplace/deletemarks.h"
#include "shiftwell/referencegraph/assetgraph.h"

struct HandlerGraph_t : AssetGraph_t {
    std::vector<CCopyRename_Base*> handlers; // of the boxes; null for one that only counts further files
};

// The chosen assets with all that they refer to, and the files that refer to any of these. Where many do, the last box
// counts those that aren't shown.
HandlerGraph_t MakeDeleteGraph(const CUtlVector<CCopyRename_Base*>& chosen, const AssetMarks_t& marks);
// The chosen assets and who refers to them.
HandlerGraph_t MakeReplaceGraph(const CUtlVector<CCopyRename_Base*>& chosen, const AssetMarks_t& marks);

// Adds the references that can't be followed of those files that refer to one with this mark.
void CollectFixupProblems(FileOp mark, const std::vector<CCopyRename_Base*>& handlers, CUtlString* text);
