#include "shiftwell/rename/renamerun.h"

#include "copyrename/handler.h"
#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/rename/renamecheck.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/fileoperations.h"
#include "shiftwell/runs/report.h"

#include <algorithm>

namespace {

bool IsRemapOnly(const CopyRenameFileEntry_t& entry) {
    return entry.handler->GetFileAction() == FileOp::RemapReferences;
}

// Files outside the operation follow the moves, and not the copies.
CopyRenameRequest_t SelectMoves(const CopyRenameRequest_t& request) {
    CopyRenameRequest_t moves = request;
    moves.bFixupOnly = true;
    moves.renameIndex.reset();
    std::erase_if(moves.entries, [](const auto& entry) { return !entry.bMove || entry.bEditOnly; });
    return moves;
}

// Every step goes over all files before the next one begins, so that each name leads to a file whatever stops the run:
// a moved file keeps its old place until nobody names that any more.
class RenameRun {
public:
    RenameRun(CAssetRun& run, CopyRenameRequest_t& request, const PathSet& leftPlaces)
        : m_Run(run), m_Report(run.m_Report), m_Request(request), m_Moves(SelectMoves(request)),
          m_LeftPlaces(leftPlaces), m_nReportBegin(run.m_Report.size()), m_Files(request.entries.size()) {
        m_bRenames = std::ranges::any_of(request.entries, [](const auto& entry) {
            return K_stricmp_fast(entry.sourceName, entry.destinationName) != 0;
        });
    }

    void Process() {
        if (Check() && CopyFiles() && RewriteReferences()) RemoveMovedFiles();
        CBufferString files;
        for (const File& file : m_Files)
            for (const std::string& part : {file.copied, file.removed, file.rewritten}) files.Append(part);
        m_Report.insert(m_nReportBegin, files);
    }

    // The window may stay open, and goes on with the others when it is asked again.
    void ForgetMovedFiles() const {
        for (CCopyRename_Base* file : m_Removed) file->m_sContentPath.clear();
    }

private:
    struct File {
        std::string copied, removed, rewritten; // its parts of the report
        MovedFile_t before;                     // when it moves
    };

    const CopyRenameRequest_t& MovesFor(const CopyRenameFileEntry_t& entry) const {
        return IsRemapOnly(entry) ? m_Moves : m_Request;
    }

    FileOperation_t GetOperation(const CopyRenameFileEntry_t& entry) const {
        if (entry.bEditOnly) return EditFileInPlace;
        return m_LeftPlaces.contains(entry.destinationPath) ? CopyToLeftPlace : CopyContentFile;
    }

    // --- Check ---

    bool Check() {
        std::vector<const CopyRenameFileBase_t*> files;
        for (const CopyRenameFileEntry_t& entry : m_Request.entries) files.push_back(&entry);
        const std::vector<DestinationConflict> conflicts = FindDestinationConflicts(files);
        return m_Run.CheckFiles([&](const CopyRenameFileEntry_t& entry) {
            const size_t row = &entry - m_Request.entries.data();
            if (entry.bMove) m_Files[row].before = ExamineMovedFile(entry);
            Describe(entry);
            if (CheckFile(entry, conflicts[row])) return true;
            ReportCode(entry);
            return false;
        });
    }

    bool CheckFile(const CopyRenameFileEntry_t& entry, DestinationConflict conflict) {
        const auto fail = [&](const char* problem, const CUtlString& path) {
            AddReportLine(m_Report, ReportLine::Error, problem, path);
            return false;
        };
        if (conflict != DestinationConflict::None) return fail(DescribeConflict(conflict), entry.destinationPath);
        if (!CanBeCalled(entry.sourceName, entry.destinationName))
            return fail("A file of this kind can't have this name", entry.destinationPath);
        // Another program may have removed it since it was loaded, or a run that was stopped has moved it.
        if (!g_pFullFileSystem->FileExists(entry.sourcePath.c_str()))
            return fail("Source File Does Not Exist", entry.sourcePath);
        if (entry.bMove && !CheckTrash(m_Request, entry, &m_Report)) return false;
        return CheckFileOperation(GetOperation(entry), m_Request, entry, &m_Report) &&
               (!m_bRenames || entry.handler->CanFixup(MovesFor(entry), m_Report));
    }

    // --- Steps ---

    // Moves what was reported since to the file's own part.
    void Keep(std::string& part) {
        part.append(m_Report, m_nReportBegin);
        m_Report.resize(m_nReportBegin);
    }

    bool CopyFiles() {
        for (int row = 0; row < m_Request.entries.Count(); ++row) {
            CopyRenameFileEntry_t& entry = m_Request.entries[row];
            if (!m_Run.BeginFile(entry)) return false;
            Describe(entry);
            m_Run.Check(GetOperation(entry)(m_Request, entry, &m_Report));
            Keep(m_Files[row].copied);
            ReportCode(entry);
            Keep(m_Files[row].rewritten);
        }
        return true;
    }

    bool RewriteReferences() {
        for (int row = 0; row < m_Request.entries.Count(); ++row) {
            const CopyRenameFileEntry_t& entry = m_Request.entries[row];
            if (!m_Run.ContinueFile("Updating", entry, row + 1)) return false;
            const bool isDone = !m_bRenames || m_Run.RewriteReferences(entry, MovesFor(entry));
            Keep(m_Files[row].rewritten);
            if (!isDone) return false;
            if (!entry.bMove) m_Run.CountDone();
        }
        return true;
    }

    void RemoveMovedFiles() {
        int number = 0;
        for (const int row : GetRemovalOrder()) {
            const CopyRenameFileEntry_t& entry = m_Request.entries[row];
            if (!m_Run.ContinueFile("Removing", entry, ++number)) return;
            const bool isRemoved = m_Run.Check(RemoveMovedFile(m_Request, entry, m_Files[row].before, &m_Report));
            Keep(m_Files[row].removed);
            if (!isRemoved) continue; // ends the run with the next file
            m_Run.CountDone();
            m_Removed.push_back(entry.handler);
        }
    }

    // A file goes before those that it refers to: what is left of a run that ends here is whole, too.
    std::vector<int> GetRemovalOrder() const {
        std::unordered_map<std::string, int> rows;
        for (int row = 0; row < m_Request.entries.Count(); ++row)
            if (m_Request.entries[row].bMove) rows.emplace(m_Request.entries[row].sourceName, row);

        std::vector<int> order, open; // ~row: all that the file refers to is in the order
        for (int row = m_Request.entries.Count(); row-- > 0;)
            if (m_Request.entries[row].bMove) open.push_back(row);
        std::vector<bool> isKnown(m_Request.entries.size());
        const auto follow = [&](const CUtlVector<CCopyRename_Base*>& files) {
            for (const CCopyRename_Base* file : files)
                if (const auto found = rows.find(file->m_sFileName); found != rows.end() && !isKnown[found->second])
                    open.push_back(found->second);
        };
        while (!open.empty()) {
            const int row = open.back();
            open.pop_back();
            if (row < 0) {
                order.push_back(~row);
            } else if (!isKnown[row]) {
                isKnown[row] = true;
                open.push_back(~row);
                follow(m_Request.entries[row].handler->GetDirectChildren());
                follow(m_Request.entries[row].handler->GetDirectAdditionalFiles());
            }
        }
        std::ranges::reverse(order);
        return order;
    }

    // --- Report ---

    void Describe(const CopyRenameFileEntry_t& entry) {
        if (IsRemapOnly(entry)) {
            const CUtlVector<CCopyRename_Base*> children = entry.handler->GetDirectChildren();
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
        const bool showPaths = IsSameAssetName(entry.sourceName, entry.destinationName);
        m_Report.AppendFormat("&nbsp;&nbsp;%s: %s<br>&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br>\n",
                              entry.bMove ? "Move" : "Copy",
                              (showPaths ? entry.sourcePath : entry.sourceName).c_str(),
                              (showPaths ? entry.destinationPath : entry.destinationName).c_str());
    }

    void ReportCode(const CopyRenameFileEntry_t& entry) {
        if (entry.bMove) ReportCodeReferences(m_Report, "Renaming", entry.sourceName);
    }

    CAssetRun& m_Run;
    CBufferString& m_Report;
    CopyRenameRequest_t& m_Request;
    const CopyRenameRequest_t m_Moves;
    const PathSet& m_LeftPlaces;
    const size_t m_nReportBegin;
    std::vector<File> m_Files; // one for each entry
    std::vector<CCopyRename_Base*> m_Removed;
    bool m_bRenames; // else no reference changes, as when assets are copied to another mod
};

} // namespace

void ProcessRenameRequest(CAssetRun& run, CopyRenameRequest_t& request, const PathSet& leftPlaces) {
    RenameRun steps(run, request, leftPlaces);
    steps.Process();
    if (request.bCompile) run.CompileFiles();
    if (request.bExecute) steps.ForgetMovedFiles();
}
