#pragma once
// Leads the references in marked files from some assets to those that replace them.

#include "shiftwell/deletereplace/deletemarks.h"
#include "shiftwell/runs/assetrun.h"

// The marks tell what takes the place of each asset, and the files to change are marked as RemapReferences. The request
// brings the settings and receives the files. Without a parent no window is shown.
AssetRunResult_t RunReplace(const CUtlVector<CCopyRename_Base*>& replaced, const AssetMarks_t& marks,
                            CopyRenameRequest_t& request, QWidget* parent);
