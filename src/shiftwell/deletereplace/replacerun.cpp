/*
 * Turns the marks into entries of the request and works through them. AddEntries adds each asset
 * that has a target, followed by the referrers to rewrite, and bEditOnly tells the two kinds apart
 * afterwards. All entries are checked before the loop begins, which only describes the replaced
 * assets but rewrites the referrers. The entry of a replaced asset carries the new name as its
 * destination, though nothing is moved there.
 */
#include "shiftwell/deletereplace/replacerun.h"

#include "common/html.h"
#include "copyrename/names.h"
#include "shiftwell/deletereplace/referrerentries.h"
#include "shiftwell/runs/assetrun.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/report.h"

// Those that are marked. An asset that is built around the old one would contain itself.
static HandlerList GetChangingReferrers(const CCopyRename_Base& replaced, const CUtlString& newName,
                                        bool containItself) {
    // The flag splits the marked parents into two halves: false gives those to rewrite, true those
    // that must keep their reference. If a.kmat is replaced by b.kmat and b.kmat refers to a.kmat,
    // then b.kmat falls into the second half.
    HandlerList referrers;
    for (CCopyRename_Base* parent : replaced.m_Parents) {
        const bool wouldContainItself =
            IsSameAssetName(parent->m_sFileName, newName) || WouldContainItself(parent->m_sFileName, newName);
        if (parent->GetFileAction() == FileOp::RemapReferences && wouldContainItself == containItself)
            referrers.Add(parent);
    }
    return referrers;
}

static void AddEntries(const CUtlVector<CCopyRename_Base*>& replaced, const AssetMarks_t& marks,
                       CopyRenameRequest_t& request) {
    // Shared by all replaced assets, so that a file that refers to two of them gets one entry and
    // is rewritten once.
    HandlerList added;
    for (CCopyRename_Base* handler : replaced) {
        const CUtlString newName = marks.GetRemapTarget(*handler);
        // An asset without a target is left out, and so are its referrers, unless another asset
        // brings them in.
        if (newName.empty()) continue;
        request.entries.emplace_back(MakeEntry(handler)).destinationName = newName;
        HandlerList referrers = GetChangingReferrers(*handler, newName, false);
        AddViewersOfScenes(referrers);
        for (CCopyRename_Base* referrer : referrers)
            if (added.Add(referrer)) AddReferrerEntry(referrer, request);
    }
}

static void DescribeReplaced(CAssetRun& run, const CopyRenameFileEntry_t& entry) {
    CBufferString& report = run.m_Report;
    report.Append(FormatHtml("&nbsp;&nbsp;Not changing this file: %s<br>\n"
                             "&nbsp;&nbsp;Replacing references in other files.<br>\n",
                             entry.sourceName));
    ReportGoneAsset(run, entry);
    for (const CCopyRename_Base* referrer : GetChangingReferrers(*entry.handler, entry.destinationName, true)) {
        AddReportLine(
            report, ReportLine::Warning, "Keeps its reference, or it would contain itself", referrer->m_sFileName);
        run.CountWarning();
    }
    // That there are no code references is said only when these are known; otherwise finding none
    // would prove nothing.
    if (ReportCodeReferences(report, "Replacing references of", entry.sourceName, "may"))
        run.CountWarning();
    else if (AreCodeReferencesKnown())
        report.Append("&nbsp;&nbsp;Info: NO C++ code manifest references.<br>\n");
    run.CountDone();
}

AssetRunResult_t RunReplace(const CUtlVector<CCopyRename_Base*>& replaced, const AssetMarks_t& marks,
                            CopyRenameRequest_t& request, QWidget* parent) {
    AddEntries(replaced, marks, request);
    CAssetRun run(AssetRunKind::Replace, request, parent);
    // No asset has a target, so each gets an error line and the run finishes as failed without
    // touching a file.
    if (request.entries.empty()) {
        for (const CCopyRename_Base* handler : replaced)
            AddReportLine(
                run.m_Report, ReportLine::Error, "No replacement asset is selected for this one", handler->m_sFileName);
        run.Check(false);
        return run.Finish();
    }
    run.LoadCodeReferences();
    // A referrer must be fit for rewriting, and a replaced asset needs a replacement that exists.
    // If the check fails, the loop ends before its first entry, and Finish still gives the result.
    const bool canBegin = run.CheckFiles([&](const auto& entry) {
        return entry.bEditOnly ? CheckReferrer(run, request, entry) : CheckReplacement(run, entry.destinationName);
    });
    for (CopyRenameFileEntry_t& entry : request.entries) {
        if (!canBegin || !run.BeginFile(entry)) break;
        if (!entry.bEditOnly)
            DescribeReplaced(run, entry);
        else if (!RewriteReferrer(run, request, entry))
            break;
    }
    return run.Finish();
}
