#pragma once
// The run of a copy or a move: every file goes to its place, and every reference to it follows.

#include "shiftwell/assetrun.h"

// Carries out the run's request, the compile included. `request` is the one that the run was made with; entries whose
// source is missing are dropped from it. Call Finish afterwards.
void ProcessRenameRequest(CAssetRun& run, CopyRenameRequest_t& request);
