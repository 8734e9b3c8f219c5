#pragma once
// The documents that are open in editors of this process. The next save of one writes the names that it has in memory,
// so whoever moves, replaces or deletes files asks here first. Maps are in mapdoc/openmaps.h.

#include "morv0/keyvalues3.h"
#include "morv0/text.h"

#include <functional>
#include <string>

// For documents that users edit, and not only tools. `getContent` gives what saving would write now.
using GetDocumentContentFn = std::function<void(KeyValues3& root)>;
void AddOpenDocument(const void* document, GetDocumentContentFn getContent);
void RemoveOpenDocument(const void* document);
// The file that it was loaded from or saved to. It counts from the content folders unless the path is absolute.
void SetOpenDocumentPath(const void* document, TextView path);
std::string GetOpenDocumentPath(const void* document); // "" while it has no file

bool IsDocumentOpen(TextView path);
// Shows the documents that this thread has opened; others may change at any time. The path is "" as long as there is no
// file.
void VisitOpenDocuments(const std::function<void(const std::string& path, KeyValues3& content)>& visit);
