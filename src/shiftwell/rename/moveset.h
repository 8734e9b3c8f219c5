#pragma once
// Which files a copy or a move takes along.

#include "copyrename/loadcontext.h"
#include "shiftwell/widgets/namefilter.h"

// Gives a file and all that it leads to an operation. Files that the filter hides stay, and so do default materials and
// the files of the core mod; answers the names of these. A tree whose root lies in the core mod may take core files
// along.
CUtlVector<CUtlString> SetFileOpRecursive(CCopyRename_Base& root, FileOp operation, const NameFilter& filter);

// What a move takes along at first: the chosen files, and of what they refer to everything in their own mods that no
// file needs that stays, nor one whose reference doesn't follow. A map leaves its contents where they are.
void SelectInitialMoveSet(CCopyRename_LoadContext& context, const NameFilter& filter);

// Files with very many references to them stay after all. Answers what to tell the user as HTML, "" when there are
// none.
CUtlString KeepMuchReferencedFiles(const CCopyRename_LoadContext& context);
