#pragma once
// Deletes what is marked, after leading the references to it elsewhere where the user asked for that.

#include "shiftwell/deletereplace/deletemarks.h"
#include "shiftwell/runs/assetrun.h"

// Deletes all marked files that were loaded with the chosen ones. The request brings the settings and receives
// the files. Without a parent no window is shown.
AssetRunResult_t RunDelete(const CUtlVector<CCopyRename_Base*>& chosen, const AssetMarks_t& marks,
                           CopyRenameRequest_t& request, QWidget* parent);
