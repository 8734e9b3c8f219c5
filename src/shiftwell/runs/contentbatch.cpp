// Fills the same list as the copy and move window, from plain names.

#include "common/html.h"
#include "copyrename/assetscache.h"
#include "copyrename/loadcontext.h"
#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/rename/renamecheck.h"
#include "shiftwell/rename/renamerun.h"
#include "shiftwell/runs/batch.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/fileoperations.h"
#include "shiftwell/runs/loadstep.h"
#include "shiftwell/runs/namesakes.h"

#include <algorithm>
#include <set>

namespace {

using Files = std::span<const CopyRenameFileBase_t>;

// Resets every handler to Keep, then marks the listed ones, so that whatever the context loaded
// besides them stays untouched. A file without content gets a warning and no line, and the others
// still go on. The names have to be those whose assets the context was made from, since the
// handlers found are used without a test.
RenameList ListFiles(Files files, CCopyRename_LoadContext& context, CBufferString& report) {
    for (CCopyRename_Base* handler : context.GetAllHandlers()) handler->m_nFileAction = FileOp::Keep;
    RenameList list;
    for (const CopyRenameFileBase_t& file : files) {
        CCopyRename_Base* handler = context.FindHandler(file.sourceName);
        if (handler->IsContentFileMissing()) {
            report.Append(FormatHtml(
                "<font color = yellow>&nbsp;&nbsp;WARNING: Asset content file does not exist %s<br></font>\n",
                file.sourceName));
            continue;
        }
        handler->m_nFileAction = file.bMove ? FileOp::Move : FileOp::Copy;
        AssetFileToRename_t& line = list.lines.emplace_back();
        line.handler = handler;
        // Each line counts for itself here. The line is already in the list, so its index is the
        // count less one: 2 for the third.
        line.countingLine = list.lines.Count() - 1;
        line.sourcePath = file.sourcePath;
        line.destinationName = file.destinationName;
        line.destinationPath = file.destinationPath;
    }
    return list;
}

// Answers what stands in the way; "" when the run took place. A preview adds the places that its files leave and take.
std::string Run(Files files, const CopyRenameSettings_t& settings, CopyRenameResult_t& result,
                ChangedPlaces_t& earlier) {
    CUtlVector<IAsset*> assets;
    for (const CopyRenameFileBase_t& file : files) {
        assets.push_back(g_pAssetSystem->FindAsset(file.sourceName.c_str()));
        if (!assets.back()) return "There is no asset " + file.sourceName + ".";
    }
    // A single moved file makes the whole run a move, with the search for referring files that a
    // pure copy goes without.
    const bool moves = std::ranges::any_of(files, &CopyRenameFileBase_t::bMove);

    CCopyRename_LoadContext context(assets);
    if (!WaitForLoading(context)) return "Loading was stopped.";
    RenameList list = ListFiles(files, context, *result.report);
    if (moves) {
        // Called for its side effect: it fills the index in which code references are looked up,
        // and that lookup doesn't load anything itself.
        GetModuleManifests();
        GetAssetsCache().UpdateCacheWithUI(nullptr);
        // A move on a stale cache could miss files that refer to the assets and leave them with
        // the old names, so the run ends before it changes anything.
        if (!GetAssetsCache().IsUpToDate()) return "It is not known which files refer to the assets.";
        context.UpdateParentLinks();
        if (!context.GetRootHandler()) return "Loading was stopped.";
        // Has to come before the request is made from the list, or the referring files would not
        // be part of it.
        AddReferringFiles(list);
    }
    CopyRenameRequest_t request = MakeRenameRequest(list, settings);
    CAssetRun run(moves ? AssetRunKind::Move : AssetRunKind::Copy, request, nullptr);
    ProcessRenameRequest(run, request, earlier);
    run.Finish();
    // A preview leaves the disk as it was, so the next run has to be told what would be free or
    // occupied by then. An entry that is only edited takes no new place.
    if (!settings.bExecute)
        for (const CopyRenameFileEntry_t& entry : request.entries) {
            if (entry.bMove) earlier.left.insert(entry.sourcePath);
            if (!entry.bEditOnly) earlier.taken.insert(entry.destinationPath);
        }
    result.report->Append(run.m_Report);
    result.bSuccess = run.IsOk();
    // Added up over the runs, while bSuccess is replaced by each; that is enough, since RunAll
    // stops at the first failure.
    result.nFixedUp += run.GetRewrittenCount();
    return "";
}

// One run after another.
void RunAll(std::span<const Files> runs, const CopyRenameSettings_t& settings, CopyRenameResult_t& result) {
    result.bSuccess = true;
    result.nFixedUp = 0;
    ChangedPlaces_t earlier;
    for (const Files files : runs) {
        // The runs are consecutive pieces of one list, so the start address tells the first apart.
        // Only there is it certain that nothing has changed yet; a later run may follow others
        // that were carried out.
        const bool isFirst = files.data() == runs.front().data();
        const std::string problem = Run(files, settings, result, earlier);
        if (!problem.empty()) FailBatch(result, problem + (isFirst ? " Nothing was changed." : ""));
        if (!result.bSuccess) return;
    }
}

// Mip images and their like go where their image goes. One that is named itself goes where that says.
void AddLinkedFiles(CUtlVector<CopyRenameFileBase_t>& files) {
    std::set<std::pair<std::string, bool>> named;         // and whether it moves
    std::set<std::pair<std::string, std::string>> placed; // and where it goes: two images may share a text file
    std::unordered_set<std::string> moved;
    // All named files are gathered before links are followed, so the order in which the caller
    // lists an image and its linked file doesn't matter.
    for (const CopyRenameFileBase_t& file : files) {
        const std::string name = NormalizeFileName(file.sourceName);
        named.emplace(name, file.bMove);
        placed.emplace(name, LowerText(file.destinationPath));
        if (file.bMove) moved.insert(name);
    }
    const auto isMoved = [&](const std::string& name) { return moved.contains(NormalizeFileName(name)); };
    // Taken before the loop appends to the list, so links of the added files aren't followed in
    // turn. The loop goes by index because push_back may move the elements.
    const size_t count = files.size();
    for (size_t i = 0; i < count; ++i) {
        const IAsset* image = g_pAssetSystem->FindAsset(files[i].sourceName.c_str());
        if (!image || !*image->GetFilePath(true)) continue;
        for (const LinkedFile_t& link : FindLinkedFiles(files[i].sourceName)) {
            CopyRenameFileBase_t file = files[i];
            file.sourceName = link.name;
            file.sourcePath = g_pAssetSystem->FindAsset(link.name.c_str())->GetFilePath(true);
            file.destinationName = link.GetNameFor(file.destinationName);
            file.destinationPath = link.GetNameFor(file.destinationPath);
            // Skips a linked file that the caller has named for the same action, one that already
            // goes to this destination, and one that would land on itself. A file named only for a
            // copy can still move along with its image.
            if (named.contains({link.name, file.bMove}) ||
                !placed.emplace(link.name, LowerText(file.destinationPath)).second ||
                K_stricmp_fast(file.sourcePath, file.destinationPath) == 0)
                continue;
            // A linked file moves once at most: the first image that may take it inserts it into
            // `moved`, and for a later one the insertion fails and bMove becomes false, which
            // makes a copy. FindSecondMove has already run by then and doesn't see these entries.
            file.bMove = file.bMove && LeavesWithImage(link.name, files[i].sourceName, isMoved) &&
                         moved.insert(link.name).second;
            files.push_back(std::move(file));
        }
    }
}

// The copies of files that also move come first, since references follow the move. Answers how many there are.
size_t PutCopiesOfMovedFilesFirst(CUtlVector<CopyRenameFileBase_t>& files) {
    std::unordered_set<std::string> moved;
    for (const CopyRenameFileBase_t& file : files)
        if (file.bMove) moved.insert(GetAssetNameKey(file.sourceName));
    // The partition returns the rest, so the difference is the number of copies in front. Move A,
    // copy B, copy A becomes copy A, move A, copy B, and the answer is 1.
    const auto others = std::ranges::stable_partition(files, [&](const CopyRenameFileBase_t& file) {
        return !file.bMove && moved.contains(GetAssetNameKey(file.sourceName));
    });
    return files.size() - others.size();
}

// A file may go where an earlier one was. That is only free at the end of a run, so the next one begins there. So do
// the others after the first `copies` files.
std::vector<Files> SplitIntoRuns(Files all, size_t copies) {
    std::vector<const CopyRenameFileBase_t*> files;
    for (const CopyRenameFileBase_t& file : all) files.push_back(&file);
    const std::vector<DestinationConflict> conflicts = FindDestinationConflicts(files);
    const bool isPossible = std::ranges::all_of(conflicts, [](DestinationConflict conflict) {
        return conflict == DestinationConflict::None || conflict == DestinationConflict::LeftAtTheEnd;
    });
    // Splitting helps only where a place becomes free at the end of a run. With a conflict of
    // another kind everything stays in one run, the copies in front included.
    if (!isPossible) return {all};
    std::vector<Files> runs;
    for (size_t begin = 0, end; begin < all.size(); begin = end) {
        // A run has at least one file and ends before index `copies` or before a file that waits
        // for a place. With five files, one copy and such a file at index 3, the runs are 0, then
        // 1 to 2, then 3 to 4. When `copies` is 0 it never matches, since `end` starts at 1.
        end = begin + 1;
        while (end < all.size() && end != copies && conflicts[end] != DestinationConflict::LeftAtTheEnd) ++end;
        runs.push_back(all.subspan(begin, end - begin));
    }
    return runs;
}

// Answers what is asked twice; "" when all is fine.
std::string FindSecondMove(Files files) {
    // Only moves are counted, by asset key, so two spellings with the same key are one file.
    // Copies of it may be as many as the caller likes.
    std::unordered_set<std::string> moved;
    for (const CopyRenameFileBase_t& file : files)
        if (file.bMove && !moved.insert(GetAssetNameKey(file.sourceName)).second) return file.sourceName;
    return "";
}

} // namespace

void FailBatch(CopyRenameResult_t& result, const std::string& problem) {
    result.bSuccess = false;
    result.report->Append("<font color=red>ERROR: " + EscapeHtml(problem) + "</font><br>\n");
}

bool CheckDestinationPaths(const CopyRenameBatch_t& batch, CopyRenameResult_t& result) {
    for (const CopyRenameFileBase_t& file : batch.entries)
        if (!file.destinationPath.empty() && !K_IsAbsolutePath(file.destinationPath)) { // empty: the source is missing
            FailBatch(result,
                      "The path of a destination isn't absolute: " + file.destinationPath + ". Nothing was changed.");
            return false;
        }
    return true;
}

void CopyOrMoveAssets(const CopyRenameBatch_t& batch, CopyRenameResult_t& result) {
    result.bSuccess = true;
    result.nFixedUp = 0;
    // With these, files would move and leave the references to them behind.
    if (batch.bListOnly || batch.bFixupOnly)
        return FailBatch(result, "bListOnly and bFixupOnly are for the library's own requests. Nothing was changed.");
    CopyRenameSettings_t settings = batch;
    if (!SettlePerforce(settings, nullptr))
        return FailBatch(result, "Version control can't be reached. Nothing was changed.");

    if (!CheckDestinationPaths(batch, result)) return;
    if (const std::string twice = FindSecondMove(batch.entries); !twice.empty())
        return FailBatch(result, twice + " can't move to two places. Nothing was changed.");

    CUtlVector<CopyRenameFileBase_t> files = batch.entries;
    AddLinkedFiles(files);
    const size_t copies = PutCopiesOfMovedFilesFirst(files);
    // The runs are views into `files`, which must not grow or be reordered from here on.
    const std::vector<Files> runs = SplitIntoRuns(files, copies);
    if (runs.size() > 1 && settings.bExecute) {
        // What stands in the way of the last one has to be known before the first one changes anything.
        CopyRenameSettings_t preview = settings;
        preview.bExecute = false;
        CBufferString report;
        // The trial run writes to a report of its own, which is shown only if it fails. Otherwise
        // the user would read every step twice.
        CopyRenameResult_t outcome{.report = &report};
        RunAll(runs, preview, outcome);
        if (!outcome.bSuccess) {
            result.report->Append(report);
            return FailBatch(result, "Nothing was changed.");
        }
    }
    RunAll(runs, settings, result);
}
