#pragma once
// Files that stay where they are while their references are led elsewhere, as entries of the delete and replace runs.

#include "copyrename/handler.h"

class CAssetRun;

CopyRenameFileEntry_t MakeEntry(CCopyRename_Base* handler); // goes nowhere
void AddReferrerEntry(CCopyRename_Base* referrer, CopyRenameRequest_t& request);

// Models replace materials by the names that these have in scenes. When such names change, the models change with them.
void AddViewersOfScenes(HandlerList& referrers);

// Warns when another window or program has moved or deleted the asset meanwhile.
void ReportGoneAsset(CAssetRun& run, const CopyRenameFileEntry_t& entry);
// Whether there is a file that can take the place of another one. It may have gone since the user has chosen it.
bool CheckReplacement(CAssetRun& run, const CUtlString& name);
// Whether a prefab or the like would lead to itself through the new reference.
bool WouldContainItself(TextView file, TextView newReference);

// Whether it can be rewritten, for CAssetRun::CheckFiles.
bool CheckReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry);
// For the loop over the entries, after BeginFile. False when the loop must end.
bool RewriteReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry);
