#pragma once
// Animation-graph files: kanmgrph for graphs, ksubgrph for sub-graphs. Both are KV3 of the format animgraph27.
//
// What this version doesn't know is kept and saved again: members, objects of unknown classes, comments, and the form
// of values that haven't changed.

#include "animgraphdoclib/graph.h"

std::unique_ptr<CAnimGraphDoc_Graph> CreateAnimGraphDoc();

// Null for a file that can't be read, and for one that holds nothing. What the file says in a way that this version
// can't read is a text in `errors` too, but the document is there all the same; saved again, it still says so. With
// `resolveSubGraphs`, the files of the sub-graphs inside are loaded too.
std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphByName(const CUtlString& fileName, bool resolveSubGraphs,
                                                            CUtlVector<CUtlString>& errors);
std::unique_ptr<CAnimGraphDoc_SubGraph> LoadAnimGraphFromKV3(std::string_view text, bool resolveSubGraphs,
                                                             CUtlVector<CUtlString>& errors);

// Of parameters and tags it saves what RefreshLocalParametersAndTags last found: editors call that before. False, with
// a text for people, when the document can't be saved; the old file is then as it was.
bool SaveAnimGraphFile(const CAnimGraphDoc_SubGraph* document, const CUtlString& fileName, CUtlString* error = nullptr);
bool SaveAnimGraphToKV3(const CAnimGraphDoc_SubGraph& document, KeyValues3& root, CUtlString* error = nullptr);
