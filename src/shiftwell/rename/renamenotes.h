#pragma once
// What the copy and move window tells its user about the files, as HTML. "" when there is nothing to tell.

#include "shiftwell/rename/renamelist.h"

class IAsset;

// References that can't be followed, of the root and of what it refers to.
CUtlString DescribeBrokenReferences(CCopyRename_Base& root);
// Assets that were compiled into another mod than the one of their source.
CUtlString DescribeModMismatch(const CUtlVector<IAsset*>& assets);
// Who refers to the moved files: the game's code, and the files that were added to the list for it.
CUtlString DescribeMovedReferences(const RenameList& list, int referringFiles);
// Files that can't be opened and never could: they may refer to any other, and can't follow.
CUtlString DescribeUnknownFiles();
// The mods of the listed files, for one line of text.
CUtlString ListMods(const RenameList& list);
