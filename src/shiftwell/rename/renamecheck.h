#pragma once
// Where the files of a copy or a move go, and what stands in the way.

#include "shiftwell/copyrename.h"
#include "shiftwell/rename/renamelist.h"

struct RenameCheckOptions {
    CopyRenameRules_t rules;
    bool isAfterRun = false; // what stands at the destinations is what the run has put there
};

// Gives every line its destination, its problem and its message.
void CheckRenameList(RenameList& list, const RenameCheckOptions& options);

// Whether a file stays of its kind under the new name. Else it would be read as what it isn't, and so would those that
// follow it.
bool CanBeCalled(TextView oldName, TextView newName);

// Whether no line stops the operation.
bool CanRun(const RenameList& list);

// The request that carries the list out. `settings` are for all files.
CopyRenameRequest_t MakeRenameRequest(const RenameList& list, const CopyRenameSettings_t& settings);
