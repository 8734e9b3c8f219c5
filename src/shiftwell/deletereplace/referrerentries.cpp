#include "shiftwell/deletereplace/referrerentries.h"

#include "shiftwell/runs/assetrun.h"
#include "shiftwell/runs/fileoperations.h"

CopyRenameFileEntry_t MakeEntry(CCopyRename_Base* handler) {
    CopyRenameFileEntry_t entry;
    entry.sourceName = entry.destinationName = handler->m_sFileName;
    entry.sourcePath = handler->m_sContentPath;
    entry.handler = handler;
    return entry;
}

void AddReferrerEntry(CCopyRename_Base* referrer, CopyRenameRequest_t& request) {
    CopyRenameFileEntry_t& entry = request.entries.emplace_back(MakeEntry(referrer));
    entry.destinationPath = entry.sourcePath;
    entry.bEditOnly = true;
}

static void DescribeReferrer(CAssetRun& run, const CopyRenameFileEntry_t& entry) {
    run.m_Report.AppendFormat("&nbsp;&nbsp;Edit: %s<br>\n", entry.sourceName.c_str());
}

bool CheckReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry) {
    DescribeReferrer(run, entry);
    return CheckFileOperation(EditFileInPlace, request, entry, &run.m_Report) &&
           entry.handler->CanFixup(request, run.m_Report);
}

bool RewriteReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry) {
    DescribeReferrer(run, entry);
    if (!run.Check(EditFileInPlace(request, entry, &run.m_Report))) return true; // ends the run with the next file
    if (!run.RewriteReferences(entry, request)) return false;
    run.CountDone();
    return true;
}
