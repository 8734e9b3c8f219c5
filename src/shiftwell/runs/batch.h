#pragma once
// Copying and moving assets without a window, for other tools and the command line.

#include "shiftwell/copyrename.h"

// For tools that bring complete lists of particle systems to copy: only the references inside the copies follow. Files
// of all other kinds are copied too, but count as failures, since they may still name the originals. A batch that moves
// anything goes through CopyOrMoveAssets.
void CopyFixupAndCompile(const CopyRenameBatch_t& batch, CopyRenameResult_t& result);

// What the dialogs do, for assets of any kind: files that belong to an asset go along, and every file of the content
// that refers to a moved one is rewritten. When a file is copied and moved at once, references follow the move.
void CopyOrMoveAssets(const CopyRenameBatch_t& batch, CopyRenameResult_t& result);

// False when a destination isn't an absolute path; the report says so.
bool CheckDestinationPaths(const CopyRenameBatch_t& batch, CopyRenameResult_t& result);
// The result of one that can't begin or go on, with the reason in its report.
void FailBatch(CopyRenameResult_t& result, const std::string& problem);
