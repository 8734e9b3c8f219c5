/*
 * Holds what runs need to edit the files that refer to a deleted or replaced one: making their
 * entries, checking them and rewriting them. AddReferrerEntry makes an entry that is edited in
 * place, CheckReferrer tests it without changing it, and RewriteReferrer makes the change.
 * WouldContainItself and CheckReplacement judge whether an asset can take the place of another.
 */
#include "shiftwell/deletereplace/referrerentries.h"

#include "common/html.h"
#include "copyrename/assetscache.h"
#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/runs/assetrun.h"
#include "shiftwell/runs/fileoperations.h"
#include "shiftwell/runs/report.h"

#include <unordered_set>

// Both names start out the same, which stands for a file that keeps its name. A caller that wants
// references led elsewhere overwrites destinationName.
CopyRenameFileEntry_t MakeEntry(CCopyRename_Base* handler) {
    CopyRenameFileEntry_t entry;
    entry.sourceName = entry.destinationName = handler->m_sFileName;
    entry.sourcePath = handler->m_sContentPath;
    entry.handler = handler;
    return entry;
}

void AddReferrerEntry(CCopyRename_Base* referrer, CopyRenameRequest_t& request) {
    CopyRenameFileEntry_t& entry = request.entries.emplace_back(MakeEntry(referrer));
    // Source and destination are the same file, since it is edited where it is.
    entry.destinationPath = entry.sourcePath;
    entry.bEditOnly = true;
}

// Models added here are visited too, so viewers of viewers are found. Deleted ones need no edit
// and are left out.
void AddViewersOfScenes(HandlerList& referrers) {
    for (int i = 0; i < referrers.Count(); ++i) // grows meanwhile
        for (CCopyRename_Base* model : referrers[i]->GetViewersOfMaterials())
            if (model->GetFileAction() != FileOp::Delete) referrers.Add(model);
}

// Warns only if the file isn't on disk and the asset system has no path for it either. The run
// goes on regardless.
void ReportGoneAsset(CAssetRun& run, const CopyRenameFileEntry_t& entry) {
    const IAsset* asset = g_pAssetSystem->FindAsset(entry.sourceName.c_str());
    if (g_pFullFileSystem->FileExists(entry.sourcePath.c_str()) || (asset && *asset->GetFilePath(false))) return;
    AddReportLine(run.m_Report, ReportLine::Warning, "There is no such file any more", entry.sourceName);
    run.CountWarning();
}

bool CheckReplacement(CAssetRun& run, const CUtlString& name) {
    const IAsset* asset = g_pAssetSystem->FindAsset(name.c_str());
    // An asset that isn't known gives an empty path and so ends in the error below.
    const CUtlString path = asset ? asset->GetFilePath(true) : "";
    if (!path.empty() && g_pFullFileSystem->FileExists(path.c_str())) return true;
    AddReportLine(run.m_Report, ReportLine::Error, "The asset that was to take the place has gone", name);
    return false;
}

// Searches from the new reference through all that it refers to, directly or not, for the file
// itself. If the file is A, the new reference B, and B contains C which contains A, the answer is
// true.
bool WouldContainItself(TextView file, TextView newReference) {
    // Others may well refer to each other in circles, as models and their animation graphs do.
    const FileKind_t* kind = FindFileKind(file);
    if (!kind->containsOthers) return false;
    std::unordered_set<std::string> visited;
    std::vector<std::string> open{std::string(newReference)};
    while (!open.empty()) {
        const std::string name = open.back();
        open.pop_back();
        // Only files of the same kind are followed. The visited set ends the search when they
        // refer to each other in a circle.
        if (FindFileKind(name) != kind || !visited.insert(name).second) continue;
        if (IsSameAssetName(name, file)) return true;
        for (const CUtlString& inside : GetAssetsCache().GetReferences(name)) open.push_back(inside);
    }
    return false;
}

static void DescribeReferrer(CAssetRun& run, const CopyRenameFileEntry_t& entry) {
    run.m_Report.Append(FormatHtml("&nbsp;&nbsp;Edit: %s<br>\n", entry.sourceName));
}

// Stops at the first test that fails, so CanFixup is asked only about a file that can be edited
// and written.
bool CheckReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry) {
    DescribeReferrer(run, entry);
    return CheckClosed(entry.sourcePath, run.m_Report) &&
           CheckFileOperation(EditFileInPlace, request, entry, &run.m_Report) &&
           CheckDisk(request, entry, &run.m_Report) && entry.handler->CanFixup(request, run.m_Report);
}

// Returns false only if the rewriting fails, which ends the caller's loop at once. A file counts
// as done only when both steps succeeded.
bool RewriteReferrer(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry) {
    DescribeReferrer(run, entry);
    if (!run.Check(EditFileInPlace(request, entry, &run.m_Report))) return true; // ends the run with the next file
    if (!run.RewriteReferences(entry, request)) return false;
    run.CountDone();
    return true;
}
