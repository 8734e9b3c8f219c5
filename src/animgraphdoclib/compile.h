#pragma once
// Makes a running graph of a document.

#include "animgraph/graph.h"
#include "animgraphdoclib/graph.h"

// Problems go to the document's log, and what has them is left out. Without a model there are no animations to find.
CSmartPtr<CAnimUpdateSharedData> CompileAnimGraph(const CAnimGraphDoc_Graph& document, const CModel* model);
