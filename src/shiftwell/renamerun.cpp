/*
 * Carries a copy or a move through all of its entries, from the first check to the compile. The
 * helper first drops the entries without a content file and then picks the moves from what is
 * left, so both lists agree. All entries are checked before the first one is processed. A failed
 * check stops nothing by itself: it is noted in the shared run, whose BeginFile then refuses the
 * first file. After that each file is described, edited, copied or moved, and has its references
 * rewritten if the request changes a name at all.
 */
#include "shiftwell/renamerun.h"

#include "copyrename/handler.h"
#include "copyrename/names.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/p4.h"
#include "shiftwell/codereferences.h"
#include "shiftwell/fileoperations.h"
#include "shiftwell/report.h"

#include <algorithm>

namespace {

bool IsRemapOnly(const CopyRenameFileEntry_t& entry) {
    return entry.handler->GetFileAction() == FileOp::RemapReferences;
}

// Files outside the operation follow the moves, and not the copies.
CopyRenameRequest_t SelectMoves(const CopyRenameRequest_t& request) {
    CopyRenameRequest_t moves = request;
    moves.bFixupOnly = true;
    // The index was copied from the full list and must not be used with the shortened one.
    moves.renameIndex.reset();
    // Of a move, a copy and an edit-only entry, the move alone remains: an edited file stays where
    // it is, so no reference has to follow it.
    std::erase_if(moves.entries, [](const auto& entry) { return !entry.bMove || entry.bEditOnly; });
    return moves;
}

class RenameRun {
public:
    RenameRun(CAssetRun& run, CopyRenameRequest_t& request) : m_Run(run), m_Report(run.m_Report), m_Request(request) {
        DropMissingFiles();
        m_Moves = SelectMoves(request);
        // One changed name is enough to switch the rewriting on for all files. This is judged
        // after the drop, so a dropped entry has no say in it.
        m_bRenames = std::ranges::any_of(request.entries, [](const auto& entry) {
            return K_stricmp_fast(entry.sourceName, entry.destinationName) != 0;
        });
    }

    // Finds out what will not work while nothing has changed yet.
    void CheckFiles() {
        // Every entry is pushed, left-out ones too, so a position in `conflicts` is also the
        // position in the request.
        std::vector<const CopyRenameFileBase_t*> files;
        for (const CopyRenameFileEntry_t& entry : m_Request.entries) files.push_back(&entry);
        const CUtlVector<int> conflicts = FindDestinationConflicts(files);
        for (int i = 0; i < m_Request.entries.Count(); ++i) {
            const CopyRenameFileEntry_t& entry = m_Request.entries[i];
            if (IsLeftOut(entry)) continue;
            // The loop goes on after a failure, so that one report shows the trouble of all files.
            // A file with a conflict gets no second check.
            if (m_Run.Check(!conflicts.HasElement(i)))
                m_Run.Check(CheckFile(entry));
            else
                ReportExistingDestination(entry, &m_Report);
        }
    }

    // False when no other file may follow.
    bool ProcessFile(const CopyRenameFileEntry_t& entry) {
        Describe(entry);
        if (IsLeftOut(entry)) {
            m_Report.AppendFormat("<font color = yellow>WARNING: File is in Read Only path. Cannot fix references: <br>"
                                  "&nbsp;&nbsp;%s<br></font>\n",
                                  entry.destinationPath.c_str());
            // Not an error: the run stays good and the next file may begin.
            return true;
        }
        if (entry.bEditOnly)
            m_Run.Check(EditFileInPlace(m_Request, entry, &m_Report));
        else if (m_Run.Check(ExecuteFileCopyOrMove(m_Request, entry, &m_Report)) && entry.bMove)
            DeleteCompiledFile(entry);
        if (entry.bMove) ReportCodeReferences(m_Report, "Renaming", entry.sourceName);
        if (!m_Run.IsOk()) return true; // the next file ends the run
        if (m_bRenames) return m_Run.RewriteReferences(entry, MovesFor(entry));
        m_Run.CountDone();
        return true;
    }

private:
    // A file that is only remapped keeps its reference to a copied asset, as the original is still
    // there. A file that is itself copied or moved is led to the copies as well.
    const CopyRenameRequest_t& MovesFor(const CopyRenameFileEntry_t& entry) const {
        return IsRemapOnly(entry) ? m_Moves : m_Request;
    }

    static bool IsLeftOut(const CopyRenameFileEntry_t& entry) {
        return entry.bEditOnly && g_pFullFileSystem->IsFileInReadOnlySearchPath(entry.destinationPath.c_str());
    }

    bool CheckFile(const CopyRenameFileEntry_t& entry) {
        // Another program may have removed it since it was loaded, or a run that was stopped has moved it.
        if (!g_pFullFileSystem->FileExists(entry.sourcePath.c_str())) {
            AddReportLine(m_Report, ReportLine::Error, "Source File Does Not Exist", entry.sourcePath);
            return false;
        }
        // The check is given the same function that ProcessFile will call for this entry.
        const FileOperation_t operation = entry.bEditOnly ? EditFileInPlace : ExecuteFileCopyOrMove;
        return CheckFileOperation(operation, m_Request, entry, &m_Report) &&
               (!m_bRenames || entry.handler->CanFixup(MovesFor(entry), m_Report));
    }

    // No reference may be led to a file that will not be there.
    void DropMissingFiles() {
        std::erase_if(m_Request.entries, [&](const CopyRenameFileEntry_t& entry) {
            if (!entry.handler->IsContentFileMissing()) return false;
            m_Report.AppendFormat(
                "<font color = yellow>&nbsp;&nbsp;WARNING: Asset content file does not exist %s<br></font>\n",
                entry.sourceName.c_str());
            return true;
        });
    }

    void Describe(const CopyRenameFileEntry_t& entry) {
        if (IsRemapOnly(entry)) {
            const CUtlVector<CCopyRename_Base*> children = entry.handler->GetDirectChildren();
            // Without children there is no line. One child is named alone; of three, the first is
            // named "and others".
            if (!children.empty())
                m_Report.AppendFormat(children.size() == 1
                                          ? "&nbsp;&nbsp;&nbsp;&nbsp;[Fixup reference to %s]<br>"
                                          : "&nbsp;&nbsp;&nbsp;&nbsp;[Fixup references to %s and others]<br>",
                                      children[0]->m_sFileName.c_str());
        }
        if (entry.bEditOnly) {
            m_Report.AppendFormat("&nbsp;&nbsp;Edit: %s<br>\n", entry.sourceName.c_str());
            return;
        }
        // Equal names would read "Copy: a To: a", so the full paths are shown instead.
        const bool showPaths = IsSameAssetName(entry.sourceName, entry.destinationName);
        m_Report.AppendFormat("&nbsp;&nbsp;%s: %s<br>&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br>\n",
                              entry.bMove ? "Move" : "Copy",
                              (showPaths ? entry.sourcePath : entry.sourceName).c_str(),
                              (showPaths ? entry.destinationPath : entry.destinationName).c_str());
    }

    void DeleteCompiledFile(const CopyRenameFileEntry_t& entry) {
        if (!m_Request.bUsePerforce || !g_pP4) return;
        const IAsset* asset = g_pAssetSystem->FindAsset(entry.sourceName.c_str());
        // The old name is used because the asset system is told of the move only in Finish.
        const CUtlString path = asset ? asset->GetFilePath(false) : "";
        if (path.empty()) return;
        if (m_Request.bExecute) g_pP4->Delete(path.c_str());
        m_Report.AppendFormat("%s P4 delete of game file:<br>&nbsp;&nbsp;%s<br></font>\n",
                              m_Request.bExecute ? "<br><font>\n" : "<br><font color = orange>PREVIEW: \n",
                              path.c_str());
    }

    CAssetRun& m_Run;
    CBufferString& m_Report;
    CopyRenameRequest_t& m_Request;
    CopyRenameRequest_t m_Moves;
    bool m_bRenames = false; // else no reference changes, as when assets are copied to another mod
};

} // namespace

void ProcessRenameRequest(CAssetRun& run, CopyRenameRequest_t& request) {
    // This may shorten `request`, so it has to come before the loop over the entries.
    RenameRun files(run, request);
    files.CheckFiles();
    for (CopyRenameFileEntry_t& entry : request.entries)
        if (!run.BeginFile(entry) || !files.ProcessFile(entry)) break;
    // Also called after a failure: the report then says that the compile was skipped.
    if (request.bCompile) run.CompileFiles();
}
