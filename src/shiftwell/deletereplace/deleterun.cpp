/*
 * Turns the marks of a delete window into a run that edits the remaining referrers first and then
 * deletes the marked files. AddEntries fills the request, and both the check and the loop in
 * RunDelete take the same entries from it. An entry with bEditOnly set goes through CheckReferrer
 * and RewriteReferrer, any other through CheckRemapTarget and DeleteFile. The destinationName of
 * an entry to delete carries the remap target, and one equal to sourceName means that there is
 * none. No file is changed unless the check of the files has passed.
 */
#include "shiftwell/deletereplace/deleterun.h"

#include "common/html.h"
#include "copyrename/handlermap.h"
#include "copyrename/openreferences.h"
#include "shiftwell/deletereplace/referrerentries.h"
#include "shiftwell/deletereplace/sparedpictures.h"
#include "shiftwell/runs/assetrun.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/fileoperations.h"
#include "shiftwell/runs/namesakes.h"
#include "shiftwell/runs/removalorder.h"
#include "shiftwell/runs/report.h"

#include <algorithm>

// The files whose references change come first: what they refer to is still there then.
static void AddEntries(const CUtlVector<CCopyRename_Base*>& chosen, const AssetMarks_t& marks,
                       CopyRenameRequest_t& request) {
    // The walk relies on Add passing over files that are listed already. Without that, a circle of
    // references would never end, and a file could get two entries.
    HandlerList files;
    for (CCopyRename_Base* handler : chosen) files.Add(handler);
    for (int i = 0; i < files.Count(); ++i) // grows meanwhile
        for (CCopyRename_Base* child : files[i]->GetDirectChildren()) files.Add(child);
    // Some may have been saved since, and lead no more to others that are marked.
    if (!chosen.empty())
        for (CCopyRename_Base* handler : chosen.front()->m_Handlers.GetAllHandlers()) files.Add(handler);

    // Collects the files to edit. Those that are deleted themselves are left out, since nobody
    // needs their references any more.
    HandlerList referrers;
    CUtlVector<CopyRenameFileEntry_t> deleted;
    for (CCopyRename_Base* handler : files) {
        if (handler->GetFileAction() != FileOp::Delete) continue;
        CopyRenameFileEntry_t& entry = deleted.emplace_back(MakeEntry(handler));
        entry.bMove = true;
        const CUtlString target = marks.GetRemapTarget(*handler);
        // Without a target, destinationName stays equal to sourceName, as MakeEntry has set it.
        if (target.empty()) continue;
        entry.destinationName = target;
        for (CCopyRename_Base* parent : GetFollowers(*handler))
            if (parent->GetFileAction() != FileOp::Delete) referrers.Add(parent);
    }
    // This has to come before the entries are made, because it can add further models to the list.
    AddViewersOfScenes(referrers);
    for (CCopyRename_Base* referrer : referrers) {
        // The mark is set on the handler itself, so it outlasts this function.
        referrer->m_nFileAction = FileOp::RemapReferences;
        AddReferrerEntry(referrer, request);
    }
    // In a circle, something is left that names a missing file when a run ends early. The same choice can delete it as
    // long as the chosen files are there.
    const RemovalOrder order(deleted);
    // Files were collected from the chosen ones downwards, so the reverse order deletes the chosen
    // ones last. If A was chosen and refers to B, which refers back to A, the list is A, B and the
    // run deletes B first. A is then still there to be chosen again.
    if (order.HasCircle())
        request.entries.insert(request.entries.end(), deleted.rbegin(), deleted.rend());
    else
        for (const int row : order.GetRows()) request.entries.push_back(deleted[row]);
}

// Answers whether the references can be led to the target, and reports why not. An entry without a
// target passes at once.
static bool CheckRemapTarget(CAssetRun& run, const CopyRenameFileEntry_t& entry) {
    const CUtlString& target = entry.destinationName;
    if (target == entry.sourceName) return true;
    const auto fail = [&](const char* problem) {
        AddReportLine(run.m_Report, ReportLine::Error, problem, target);
        return false;
    };
    if (!CheckReplacement(run, target) || !CheckOpenReferrers(entry.sourceName, run.m_Report)) return false;
    // The handler is null for a target that wasn't loaded along with the deleted file, and then
    // there is no mark to look at. A target that refers to the deleted file is refused because it
    // would end up referring to itself.
    CCopyRename_Base* handler = entry.handler->m_Handlers.FindHandler(target);
    if ((handler && handler->GetFileAction() == FileOp::Delete) || entry.handler->m_Parents.HasElement(handler))
        return fail("References can't be remapped to an asset that is deleted too, or that refers to the deleted one");
    // If a file M stays and refers to the deleted one, and the target contains M, then M would
    // contain the target and so itself.
    for (const CUtlString& referrer : GetStayingReferrers(*entry.handler))
        if (WouldContainItself(referrer, target))
            return fail(
                "References can't be remapped to an asset that contains one of the files with these references");
    return true;
}

// The tests are chained, so the first one that fails ends the check of this entry and the later
// ones report nothing.
static bool CheckEntry(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry) {
    if (entry.bEditOnly) return CheckReferrer(run, request, entry);
    // CheckFileOperation gets an operation with three parameters, so this fills in the fourth. It
    // passes null where DeleteFile passes the changelist description.
    const FileOperation_t deleteFile = [](const auto& settings, const auto& file, CBufferString* report) {
        return DeleteContentFile(settings, file, report, nullptr);
    };
    run.m_Report.Append(FormatHtml("&nbsp;&nbsp;DELETE: %s<br>\n", entry.sourcePath));
    return CheckClosed(entry.sourcePath, run.m_Report) && CheckRemapTarget(run, entry) &&
           CheckFileOperation(deleteFile, request, entry, &run.m_Report) && CheckDisk(request, entry, &run.m_Report);
}

// Answers whether it has warned, so that the caller can count it. With 18 referrers it names 15
// and adds a line for the other 3.
static bool ReportDanglingReferences(const CCopyRename_Base& handler, CBufferString& report) {
    static constexpr int kMaxShown = 15;
    const CUtlVector<CUtlString> referrers = GetDanglingReferrers(handler);
    if (referrers.empty()) return false;
    report.Append("<br>&nbsp;&nbsp;<font color = yellow>WARNING: This delete will result in dangling references in the "
                  "following assets:<br>");
    for (int i = 0; i < std::min(kMaxShown, referrers.Count()); ++i)
        report.Append(FormatHtml("&nbsp;&nbsp;%s<br>", referrers[i]));
    if (referrers.Count() > kMaxShown)
        report.AppendFormat("&nbsp;&nbsp;PLUS %d ADDITIONAL REFERENCES<br>", referrers.Count() - kMaxShown);
    report.Append("</font>\n");
    return true;
}

static void DeleteFile(CAssetRun& run, const CopyRenameRequest_t& request, const CopyRenameFileEntry_t& entry) {
    CBufferString& report = run.m_Report;
    report.Append(FormatHtml("&nbsp;&nbsp;DELETE: %s<br>\n", entry.sourcePath));
    // This must look before the deletion, after which the file would be missing in any case.
    ReportGoneAsset(run, entry);
    const bool isRemapped = entry.destinationName != entry.sourceName;
    if (isRemapped)
        report.Append(FormatHtml("&nbsp;&nbsp;&nbsp;&nbsp;Remap References to: %s<br>\n"
                                 "&nbsp;&nbsp;&nbsp;&nbsp;See above.<br>\n",
                                 entry.destinationName));
    // After a failed deletion nothing more is reported for this file, open maps are left alone,
    // and it doesn't count as done.
    if (!run.Check(DeleteContentFile(request, entry, &report, request.changelistDescription.c_str()))) return;
    if (isRemapped) run.LeadOpenMaps(entry);
    if (!isRemapped && ReportDanglingReferences(*entry.handler, report)) run.CountWarning();
    // There are three outcomes: references in code count as a warning, none are reported as such,
    // and when they aren't known the report says nothing about them.
    if (ReportCodeReferences(report, "Deleting", entry.sourceName))
        run.CountWarning();
    else if (AreCodeReferencesKnown())
        report.Append("<br>&nbsp;&nbsp;Info: NO C++ code manifest references.<br>\n");
    run.CountDone();
}

AssetRunResult_t RunDelete(const CUtlVector<CCopyRename_Base*>& chosen, const AssetMarks_t& marks,
                           CopyRenameRequest_t& request, QWidget* parent) {
    AddEntries(chosen, marks, request);
    CAssetRun run(AssetRunKind::Delete, request, parent);
    run.LoadCodeReferences();
    ReportSparedPictures(request, FileOp::Delete, run.m_Report);
    // When this is false, the loop below ends before its first file, but Finish still provides the
    // result.
    const bool canBegin = run.CheckFiles([&](const auto& entry) { return CheckEntry(run, request, entry); });
    for (CopyRenameFileEntry_t& entry : request.entries) {
        if (!canBegin || !run.BeginFile(entry)) break;
        // A failed deletion doesn't leave the loop here, as DeleteFile returns nothing; BeginFile
        // is asked again before the next entry. A failed rewrite ends the loop at once, before the
        // files that come later are deleted.
        if (!entry.bEditOnly)
            DeleteFile(run, request, entry);
        else if (!RewriteReferrer(run, request, entry))
            break;
    }
    return run.Finish();
}
