#pragma once
// The run of a copy or a move: every file goes to its place, and every reference to it follows.
//
// Whatever ends a run early (an error, the user, the end of the program), each name in the content still leads to a
// file, and the same run with bOverwrite completes the work.

#include "shiftwell/runs/assetrun.h"

#include <set>

using PathSet = std::set<std::string, NoCaseLess>;
struct ChangedPlaces_t {
    PathSet left, taken;
};

// Carries out the run's request, the compile included. `request` is the one that the run was made with. Call Finish
// afterwards. `earlier`: for a preview, the paths that earlier runs will have changed. True when all files are in their
// places, whether they compile or not.
bool ProcessRenameRequest(CAssetRun& run, CopyRenameRequest_t& request, const ChangedPlaces_t& earlier = {});
