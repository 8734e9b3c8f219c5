/*
 * Carries out a copy or move request in passes over all its files: check everything, copy to the
 * new places, rewrite references, then remove the originals of moved files. A pass starts only
 * when the one before it has succeeded, and each file's report lines are collected apart and
 * joined by file at the end. Files that other programs save in the meantime are led along after
 * the passes, and once more after a compile. Two views of the request decide what a file's
 * references turn into: the whole request for files that take part, and the moves alone for files
 * that merely refer to them.
 */
#include "shiftwell/rename/renamerun.h"

#include "common/html.h"
#include "copyrename/handler.h"
#include "copyrename/names.h"
#include "copyrename/openreferences.h"
#include "copyrename/visitor.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/referrerentries.h"
#include "shiftwell/deletereplace/sparedpictures.h"
#include "shiftwell/rename/renamecheck.h"
#include "shiftwell/rename/savedmeanwhile.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/fileoperations.h"
#include "shiftwell/runs/namesakes.h"
#include "shiftwell/runs/removalorder.h"
#include "shiftwell/runs/report.h"

#include <algorithm>

namespace {

bool IsRemapOnly(const CopyRenameFileEntry_t& entry) {
    return entry.handler->GetFileAction() == FileOp::RemapReferences;
}

// Files outside the operation follow the moves, and not the copies.
CopyRenameRequest_t SelectMoves(const CopyRenameRequest_t& request) {
    // Works on a copy, so the caller's request keeps its copies and edits. FixRenameIndex has to
    // come after the erasing, which shifts the entries.
    CopyRenameRequest_t moves = request;
    moves.bFixupOnly = true;
    std::erase_if(moves.entries, [](const auto& entry) { return !entry.bMove || entry.bEditOnly; });
    FixRenameIndex(moves);
    return moves;
}

// Every step goes over all files before the next one begins, so that each name leads to a file whatever stops the run:
// a moved file keeps its old place until nobody names that any more.
class RenameRun {
public:
    // The request must be complete here: m_Moves, m_Files and m_Order are made from its entries
    // once. Entries that LeadAlong appends later have no row in m_Files, which is why they are
    // added only after the passes that go by row. Whatever the report already holds stays in front
    // of this run's lines.
    RenameRun(CAssetRun& run, CopyRenameRequest_t& request, const ChangedPlaces_t& earlier)
        : m_Run(run), m_Report(run.m_Report), m_Request(request), m_Moves(SelectMoves(request)), m_Earlier(earlier),
          m_nReportBegin(run.m_Report.size()), m_Files(request.entries.size()), m_Order(request.entries),
          m_SavedMeanwhile(request) {
        // The comparison ignores case, so a change from "Rock" to "rock" alone doesn't count as a
        // rename, and then no reference is checked or rewritten.
        m_bRenames = std::ranges::any_of(request.entries, [](const auto& entry) {
            return K_stricmp_fast(entry.sourceName, entry.destinationName) != 0;
        });
        // An edited file stays where it is and so takes no new place. m_NewPlaces lets WillExist
        // answer for files that aren't written yet.
        for (const CopyRenameFileEntry_t& entry : request.entries) {
            if (!entry.bEditOnly) m_NewPlaces.insert(entry.destinationPath);
            if (entry.bMove && LeavesMods(entry)) m_Gone.insert(entry.handler);
        }
    }

    // The && chain stops at the first pass that fails, so no original is removed unless every
    // reference was rewritten. Late files are followed in either case, because some originals may
    // be gone already. The parts of each file go in at m_nReportBegin, ahead of the lines about
    // late files, and in the order copied, removed, rewritten, although the removal ran last.
    void Process() {
        if (Check() && CopyFiles() && RewriteReferences()) RemoveMovedFiles();
        if (!m_Run.IsOk()) m_Run.AdviseToRepeat();
        FollowLateReferences();
        CBufferString files;
        for (const File& file : m_Files)
            for (const std::string& part : {file.copied, file.removed, file.rewritten}) files.Append(part);
        m_Report.insert(m_nReportBegin, files);
    }

    // Others may have saved files since these were listed. They are led along however the run has ended. False when one
    // of them can't be.
    bool FollowLateReferences() {
        // A preview goes through the removal pass too and fills m_Removed, so bExecute has to be
        // asked as well. If no original has gone, the old names still lead to files.
        if (!m_Request.bExecute || m_Removed.empty()) return true;
        bool isDone = true;
        // The &= calls LeadAlong for every file, also after one has failed. Files that are still
        // being saved only give a warning and leave the result true.
        const auto leadAlong = [&](CCopyRename_Base* file) { isDone &= LeadAlong(file); };
        for (const CUtlString& name : m_SavedMeanwhile.ForEachFollower(leadAlong))
            Warn("Another program is still saving this file, which may name moved ones by their old names", name);
        return isDone;
    }

    // The window may stay open, and goes on with the others when it is asked again.
    void ForgetMovedFiles() const {
        // Late entries are only added and dropped at the end of the list, so the row numbers in
        // m_Removed still fit.
        for (const int row : m_Removed) m_Request.entries[row].handler->m_sContentPath.clear();
    }

private:
    // For a file that another program has saved.
    bool LeadAlong(CCopyRename_Base* file) {
        // Remembers the length of the report, so that the lines of an attempt that is given up can
        // be cut off again.
        const size_t before = m_Report.size();
        file->m_nFileAction = FileOp::RemapReferences;
        AddReferrerEntry(file, m_Request);
        // AddReferrerEntry has put the new entry last. The reference holds only as long as nothing
        // else is appended to the entries.
        CopyRenameFileEntry_t& entry = m_Request.entries.back();
        entry.bProcessed = true;
        m_Report.Append(FormatHtml("<br>==>%s<br>\n&nbsp;&nbsp;Was saved by another program meanwhile.<br>\n",
                                   K_UnqualifiedFileName(entry.sourceName)));
        // Each step runs only if the one before it succeeded. The references are rewritten by
        // m_Moves, since a file outside the operation must go on naming the originals of copies.
        const bool isFollowing = CheckReferrer(m_Run, m_Moves, entry) && EditFileInPlace(m_Request, entry, &m_Report) &&
                                 m_Run.TryToRewriteReferences(entry, m_Moves);
        if (isFollowing) {
            // Without this, the run's own write would look like one more save by another program,
            // and the file would be handed over again.
            m_SavedMeanwhile.NoteOwn(entry);
            m_Run.CountDone();
        } else if (m_SavedMeanwhile.WasSavedAgain(entry)) {
            // The attempt is undone in the report and in the request, and isn't a failure: the
            // newer save has another time than the noted one, so ForEachFollower either hands the
            // file over again or lists it as still being saved.
            m_Report.resize(before);
            m_Request.entries.pop_back();
            return true;
        } else {
            AddReportLine(
                m_Report, ReportLine::Error, "It still names moved files by their old names", entry.sourcePath);
        }
        return m_Run.Check(isFollowing);
    }

    struct File {
        std::string copied, removed, rewritten; // its parts of the report
        MovedFile_t before;                     // when it moves
        CUtlString leftReferrer;                // one whose reference doesn't follow the move
    };

    // If A is copied to B, a file that is copied along with it names B afterwards, while one that
    // is only remapped goes on naming A. If A is moved to B, both name B.
    const CopyRenameRequest_t& MovesFor(const CopyRenameFileEntry_t& entry) const {
        return IsRemapOnly(entry) ? m_Moves : m_Request;
    }

    // In a preview, the destination may still be on the disk although an earlier run will have
    // moved it away. Such a place is treated as left and not as a file to overwrite.
    FileOperation_t GetOperation(const CopyRenameFileEntry_t& entry) const {
        if (entry.bEditOnly) return EditFileInPlace;
        return m_Earlier.left.contains(entry.destinationPath) ? CopyToLeftPlace : CopyContentFile;
    }

    // --- Check ---

    bool Check() {
        // Conflicts lie between entries, so they are found for the whole list at once. The result
        // is read by row below.
        std::vector<const CopyRenameFileBase_t*> files;
        for (const CopyRenameFileEntry_t& entry : m_Request.entries) files.push_back(&entry);
        const std::vector<DestinationConflict> conflicts = FindDestinationConflicts(files);
        return m_Run.CheckFiles([&](const CopyRenameFileEntry_t& entry) {
            // This gives the row only because the callback gets references to the elements of
            // m_Request.entries themselves. A copy of an entry would give a meaningless number.
            const size_t row = &entry - m_Request.entries.data();
            // The state of the file is taken before any pass changes something. RewriteOriginal
            // and RemoveMovedFile get it later.
            if (entry.bMove) m_Files[row].before = ExamineMovedFile(entry);
            if (entry.bMove && !IsSameAssetName(entry.sourceName, entry.destinationName))
                m_Files[row].leftReferrer = FindReferrerKnownToHost(*entry.handler, FileOp::Move);
            Describe(entry);
            if (CheckFile(entry, conflicts[row])) return true;
            // CopyFiles reports the code references of files that get that far. For a file that
            // fails here, they are reported at once.
            ReportCode(entry);
            return false;
        });
    }

    // Stops at the first problem, so a file gets one reason at a time.
    bool CheckFile(const CopyRenameFileEntry_t& entry, DestinationConflict conflict) {
        const auto fail = [&](const char* problem, const CUtlString& path) {
            AddReportLine(m_Report, ReportLine::Error, problem, path);
            return false;
        };
        if (conflict != DestinationConflict::None) return fail(DescribeConflict(conflict), entry.destinationPath);
        if (!CanBeCalled(entry.sourceName, entry.destinationName))
            return fail("A file of this kind can't have this name", entry.destinationPath);
        // Only errors count here. A lesser problem lets the file pass, and CopyFiles warns of it.
        if (const NameProblem_t problem = CheckName(entry); problem.isError) return fail(problem.text, problem.path);
        // Another program may have removed it since it was loaded, or a run that was stopped has moved it.
        if (!g_pFullFileSystem->FileExists(entry.sourcePath.c_str()))
            return fail("Source File Does Not Exist", entry.sourcePath);
        // The destination must be closed in any case, the source only when it goes away, and the
        // referrers only when the name changes. A move that keeps the asset name leaves their
        // references right.
        const bool isRenamed = entry.bMove && !IsSameAssetName(entry.sourceName, entry.destinationName);
        if (!CheckClosed(entry.destinationPath, m_Report) ||
            (entry.bMove && !CheckClosed(entry.sourcePath, m_Report)) ||
            (isRenamed && !CheckOpenReferrers(entry.sourceName, m_Report)))
            return false;
        // The read-only test applies to plain copies alone, not to edits in place or to places
        // that an earlier run leaves.
        if (!CheckFileOperation(GetOperation(entry), m_Request, entry, &m_Report)) return false;
        if (GetOperation(entry) == CopyContentFile && !CanOverwrite(entry))
            return fail("Destination is read-only", entry.destinationPath);
        return CheckDisk(m_Request, entry, &m_Report) &&
               (!m_bRenames || entry.handler->CanFixup(MovesFor(entry), m_Report));
    }

    // A read-only file is replaced only where version control opens it.
    bool CanOverwrite(const CopyRenameFileEntry_t& entry) const {
        const char *source = entry.sourcePath.c_str(), *destination = entry.destinationPath.c_str();
        // Also passes when nothing is at the destination yet, and when source and destination are
        // the same file.
        return m_Request.bUsePerforce || !g_pFullFileSystem->FileExists(destination) ||
               g_pFullFileSystem->IsFileWritable(destination) || g_pFullFileSystem->IsSameFile(source, destination);
    }

    // Used twice: CheckFile looks at isError, and CopyFiles at the text, to warn of what is no
    // error. An edited file keeps its name and has no problem.
    NameProblem_t CheckName(const CopyRenameFileEntry_t& entry) const {
        if (entry.bEditOnly) return {};
        return CheckNewName(
            *entry.handler, entry, [&](const std::string& path) { return WillExist(path); }, m_Gone);
    }

    // Answers for the time after the copying, in a preview too. New places come first: a path that
    // an earlier run leaves and this one fills exists. The originals that this run is going to
    // remove still count, as they are on the disk.
    bool WillExist(const std::string& path) const {
        return m_NewPlaces.contains(path) || m_Earlier.taken.contains(path) ||
               (!m_Earlier.left.contains(path) && g_pFullFileSystem->FileExists(path.c_str()));
    }

    // --- Steps ---

    // Moves what was reported since to the file's own part.
    void Keep(std::string& part) {
        // Must follow each step directly, or its lines end up with the next file. If the report
        // had 200 characters at the start and a step adds 30, those 30 go to the part and the
        // report is back at 200.
        part.append(m_Report, m_nReportBegin);
        m_Report.resize(m_nReportBegin);
    }

    bool CopyFiles() {
        for (int row = 0; row < m_Request.entries.Count(); ++row) {
            CopyRenameFileEntry_t& entry = m_Request.entries[row];
            if (!m_Run.BeginFile(entry)) return false;
            Describe(entry);
            const NameProblem_t problem = CheckName(entry);
            // A failure is handed to m_Run and doesn't leave the loop by itself, so that the lines
            // of this file are still kept below.
            const bool isDone = m_Run.Check(GetOperation(entry)(m_Request, entry, &m_Report));
            if (problem.text) Warn(problem.text, problem.path);
            if (isDone) NoteInheritedFiles(entry), NoteLostFiles(entry);
            // Check has looked for this referrer before anything was changed. The warning makes
            // sense only when the file really got its new place.
            if (const CUtlString& name = m_Files[row].leftReferrer; isDone && !name.empty())
                Warn("Goes on naming this file by its old name, in a block that doesn't follow moves", name);
            Keep(m_Files[row].copied);
            ReportCode(entry);
            Keep(m_Files[row].rewritten);
        }
        return true;
    }

    // Images find by their names what belongs to them.
    void NoteInheritedFiles(const CopyRenameFileEntry_t& entry) {
        // Looks for files that are linked by name to the destination. Those that this run writes,
        // or that an earlier one takes away, aren't leftovers and are passed over.
        if (entry.bEditOnly || IsSameAssetName(entry.sourceName, entry.destinationName)) return;
        CUtlString names;
        for (const LinkedFile_t& file : FindLinkedFiles(entry.destinationName)) {
            const CUtlString path = file.GetNameFor(entry.destinationPath);
            if (!m_NewPlaces.contains(path) && !m_Earlier.left.contains(path))
                names += (names.empty() ? "" : ", ") + file.name;
        }
        if (!names.empty()) Warn("What belonged to a file of this name stays, and belongs to the new one now", names);
    }

    void NoteLostFiles(const CopyRenameFileEntry_t& entry) {
        if (!entry.bMove || IsSameAssetName(entry.sourceName, entry.destinationName)) return;
        // An image with slices needs a new name that can itself be read as a first slice, or the
        // others are no longer found from it.
        const bool hasSlices = std::ranges::any_of(FindLinkedFiles(entry.sourceName), &LinkedFile_t::isSlice);
        if (hasSlices && !ParseFirstSliceName(entry.destinationName))
            Warn("Without the number of a first slice, this image finds no others", entry.destinationName);
        // Now the other direction: this file belongs to an image that finds it by name. The name
        // that counts is the one the image has after the run, its new one if it moves too. An
        // image that stays "sky" goes on looking for the file linked to "sky", so it loses one
        // that alone is renamed to "sea".
        for (const CCopyRename_Base* image : entry.handler->m_Parents) {
            if (!entry.handler->BelongsTo(*image)) continue;
            const auto isOfImage = [&](const CopyRenameFileEntry_t& move) { return move.handler == image; };
            const auto move = std::ranges::find_if(m_Moves.entries, isOfImage);
            const bool stays = move == m_Moves.entries.end();
            const CUtlString &name = stays ? image->m_sFileName : move->destinationName,
                             &path = stays ? image->m_sContentPath : move->destinationPath;
            if (IsSameAssetName(entry.handler->GetLinkedFileName(name), entry.destinationName)) continue;
            // Two images may share a text file, which is copied for one of them.
            const CUtlString wanted = entry.handler->GetLinkedFileName(path);
            // The old place is asked for separately, because the original is still on the disk now
            // and WillExist would find it, although it goes in the last pass.
            if (wanted == entry.sourcePath || !WillExist(wanted))
                Warn("Is lost for this image, which finds it by its name", name);
        }
    }

    bool RewriteReferences() {
        for (int row = 0; row < m_Request.entries.Count(); ++row) {
            const CopyRenameFileEntry_t& entry = m_Request.entries[row];
            if (!m_Run.ContinueFile("Updating", entry, row + 1)) return false;
            // Without renames there is nothing to rewrite, but the loop still runs for the noting
            // and counting below.
            const bool isDone = !m_bRenames || m_Run.RewriteReferences(entry, MovesFor(entry));
            // Comes before the return, so that the lines of a failure stay with their file.
            Keep(m_Files[row].rewritten);
            if (!isDone) return false;
            // The copy was written by the run itself and must not be taken for another program's
            // save.
            m_SavedMeanwhile.NoteOwn(entry);
            // A moved file is done only when its original has gone, and is counted there.
            if (!entry.bMove) m_Run.CountDone();
        }
        return true;
    }

    // Takes the originals away in the order that m_Order gives. A stop leaves the loop but not the
    // method, so open maps are still led to the new places of the files that have gone.
    void RemoveMovedFiles() {
        const std::vector<int> order = m_Order.GetRows();
        if (m_bRenames && m_Request.bExecute && !RewriteCircles(order)) return;
        int number = 0;
        for (const int row : order) {
            const CopyRenameFileEntry_t& entry = m_Request.entries[row];
            if (!m_Run.ContinueFile("Removing", entry, ++number)) break;
            const bool isRemoved = m_Run.Check(RemoveMovedFile(m_Request, entry, m_Files[row].before, &m_Report));
            Keep(m_Files[row].removed);
            if (!isRemoved) continue; // ends the run with the next file
            m_Run.CountDone();
            m_Removed.push_back(row);
        }
        for (const int row : m_Removed) m_Run.LeadOpenMaps(m_Request.entries[row]);
    }

    // In a circle, some files go after one that they refer to. They are led to the new places before the first one
    // goes, so that whatever a run leaves that ends here can be moved again.
    bool RewriteCircles(const std::vector<int>& order) {
        // Plays the removal through without removing anything. If A and B refer to each other and
        // A goes first, then A is marked as gone when B's turn comes, and B's original is
        // rewritten to name A's new place.
        std::vector<bool> isGone(m_Request.entries.size());
        int number = 0;
        for (const int row : order) {
            ++number;
            const std::vector<int> references = m_Order.GetReferences(row);
            if (std::ranges::any_of(references, [&](int other) { return isGone[other]; }) &&
                !(m_Run.ContinueFile("Updating", m_Request.entries[row], number) && RewriteOriginal(row)))
                return false;
            isGone[row] = true;
        }
        return true;
    }

    // Makes an entry whose destination is its own source, so that the usual rewriting changes the
    // original where it lies. The entry in the request stays as it is.
    bool RewriteOriginal(int row) {
        CopyRenameFileEntry_t original = m_Request.entries[row];
        original.destinationName = original.sourceName;
        original.destinationPath = original.sourcePath;
        original.bMove = false;
        original.bEditOnly = true;
        CBufferString lines;
        const bool isRewritten = BeginChangingOriginal(m_Moves, original, m_Files[row].before, &lines) &&
                                 original.handler->DoFixup(m_Moves, original, lines);
        // The rewriting may have changed the file's time. The recorded state has to match again
        // before RemoveMovedFile gets it.
        m_Files[row].before.sourceTime = g_pFullFileSystem->GetFileTime(original.sourcePath.c_str());
        // The lines appear only after a failure, since a success here is no step that the user
        // asked for.
        if (!isRewritten) m_Files[row].removed += lines;
        return m_Run.Check(isRewritten);
    }

    // --- Report ---

    void Describe(const CopyRenameFileEntry_t& entry) {
        if (IsRemapOnly(entry)) {
            const CUtlVector<CCopyRename_Base*> children = entry.handler->GetDirectChildren();
            if (!children.empty())
                m_Report.Append(FormatHtml(children.size() == 1
                                               ? "&nbsp;&nbsp;&nbsp;&nbsp;[Fixup reference to %s]<br>"
                                               : "&nbsp;&nbsp;&nbsp;&nbsp;[Fixup references to %s and others]<br>",
                                           children[0]->m_sFileName));
        }
        if (entry.bEditOnly) {
            m_Report.Append(FormatHtml("&nbsp;&nbsp;Edit: %s<br>\n", entry.sourceName));
            return;
        }
        // When the names are the same, as between two mods, "To" would repeat the line above, so
        // the full paths are shown.
        const bool showPaths = IsSameAssetName(entry.sourceName, entry.destinationName);
        m_Report.Append(FormatHtml("&nbsp;&nbsp;%s: %s<br>&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br>\n",
                                   entry.bMove ? "Move" : "Copy",
                                   (showPaths ? entry.sourcePath : entry.sourceName),
                                   (showPaths ? entry.destinationPath : entry.destinationName)));
    }

    void ReportCode(const CopyRenameFileEntry_t& entry) {
        // Only a move makes the old name in code wrong. After a copy it still leads to the
        // original.
        if (entry.bMove && ReportCodeReferences(m_Report, "Renaming", entry.sourceName)) m_Run.CountWarning();
    }

    void Warn(const char* problem, const CUtlString& where) {
        AddReportLine(m_Report, ReportLine::Warning, problem, where);
        m_Run.CountWarning();
    }

    CAssetRun& m_Run;
    CBufferString& m_Report;
    CopyRenameRequest_t& m_Request;
    // Taken once at the start, so entries for late files never get into it.
    const CopyRenameRequest_t m_Moves;
    // Held by reference, so the caller's object must live as long as the run.
    const ChangedPlaces_t& m_Earlier;
    const size_t m_nReportBegin;
    std::vector<File> m_Files; // one for each entry
    const RemovalOrder m_Order;
    SavedMeanwhile m_SavedMeanwhile;
    PathSet m_NewPlaces;
    HandlerVisitSet m_Gone;
    // Only originals that really went are listed, also when the run stopped halfway. Later steps
    // go by this and not by the request.
    std::vector<int> m_Removed; // rows
    bool m_bRenames;            // else no reference changes, as when assets are copied to another mod
};

} // namespace

// The result is taken before the compile, so a failed compile alone doesn't make it false, while a
// late file that can't be led along does. ForgetMovedFiles comes last, because the second pass
// over late files still works with the handlers of the moved ones.
bool ProcessRenameRequest(CAssetRun& run, CopyRenameRequest_t& request, const ChangedPlaces_t& earlier) {
    RenameRun steps(run, request, earlier);
    steps.Process();
    bool isDone = run.IsOk();
    if (request.bCompile) run.CompileFiles();
    if (isDone && !run.IsOk() && request.bExecute)
        run.m_Report.Append(
            "<h3><font color = yellow>All files are in their places.<br>Only the compile isn't complete."
            "</font></h3>\n");
    if (request.bCompile) isDone &= steps.FollowLateReferences(); // it may have taken hours
    if (request.bExecute) steps.ForgetMovedFiles();
    return isDone;
}
