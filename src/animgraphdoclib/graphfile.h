#pragma once
// Animation-graph files: kanmgrph for graphs, ksubgrph for sub-graphs. Both are KV3 of the format animgraph27.
//
// What this version doesn't know is kept and saved again: members, objects of unknown classes, comments, and the form
// of values that haven't changed.

#include "animgraphdoclib/graph.h"

std::unique_ptr<CAnimGraphDoc_Graph> CreateAnimGraphDoc();

// Null after any error, each of which is a text of its own, and for a file that holds nothing. With `resolveSubGraphs`,
// the files of the sub-graphs inside are loaded too; their errors are added, and the document is there all the same.
std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphByName(const CUtlString& fileName, bool resolveSubGraphs,
                                                            CUtlVector<CUtlString>& errors);
std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphFromKV3(std::string_view text, bool resolveSubGraphs,
                                                             CUtlVector<CUtlString>& errors);

// False, with a text for people, when the document can't be saved; the old file is then as it was.
bool SaveAnimGraphFile(const CAnimGraphDoc_SubGraph* document, const CUtlString& fileName, CUtlString* error = nullptr);
bool SaveAnimGraphToKV3(const CAnimGraphDoc_SubGraph& document, KeyValues3& root, CUtlString* error = nullptr);
