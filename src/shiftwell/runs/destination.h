#pragma once
// Where assets go: the active mod, and the names and paths that rename rules make.

#include "morv0/text.h"
#include "shiftwell/copyrename.h"

// The active mod's content folder as the file system gives it, and the mod's name. "" when no mod is open.
void GetFirstContentSearchPath(CUtlString* out);
void GetContentModName(CUtlString* out);

// The full path of a file in the content; the name alone when there is none.
CUtlString FindContentPath(TextView name);

// What the rules make of a name, and the full path that a file gets with it. The path is "" when the source doesn't lie
// in the content and the rules name no other folder.
CUtlString MakeDestinationName(const CopyRenameRules_t& rules, TextView sourceName, TextView nameSuffix);
CUtlString MakeDestinationPath(const CopyRenameRules_t& rules, TextView destinationName, TextView sourceName,
                               TextView sourcePath);

// Where `sourceName` goes when it is called `destinationName`: below the rules' content folder, or below the one that
// the source lies in. The destination path is "" when there is neither, never a relative path.
void ComposeDestinationPaths(const CopyRenameRules_t& rules, const char* destinationName, const char* sourceName,
                             CUtlString* outName, CUtlString* outSourcePath, CUtlString* outDestinationPath);
// The same for the name that the rules make of the source's. `nameSuffix` follows a generated base name.
void ComposeDestinationName(const CopyRenameRules_t& rules, const char* sourceName, const char* nameSuffix,
                            CUtlString* outName, CUtlString* outSourcePath, CUtlString* outDestinationPath);
