#pragma once
// Files that stay where they are while their references are led elsewhere, as entries of the delete and replace runs.

#include "copyrename/handler.h"

class CAssetRun;

CopyRenameFileEntry_t MakeEntry(CCopyRename_Base* handler); // goes nowhere
void AddReferrerEntry(CCopyRename_Base* referrer, CopyRenameRequest_t& request);

// Whether it can be rewritten, for CAssetRun::CheckFiles.
bool CheckReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry);
// For the loop over the entries, after BeginFile. False when the loop must end.
bool RewriteReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry);
