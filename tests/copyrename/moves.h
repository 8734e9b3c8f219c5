#pragma once
// Moving files in a test: which references follow, and what the report says.

#include "copyrename/loadcontext.h"

#include <initializer_list>
#include <utility>

// A request for pairs of old and new names in the mod "village". The files themselves stay where they are.
CopyRenameRequest_t MoveFiles(CCopyRename_LoadContext& context,
                              std::initializer_list<std::pair<const char*, const char*>> files);

// Rewrites the references of a file in its place. Empty when that failed, else the report.
std::string RewriteReferences(CCopyRename_LoadContext& context, const char* name, const CopyRenameRequest_t& request);
