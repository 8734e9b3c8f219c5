#pragma once
// One run of an asset operation, for "Preview." and "Go!" alike: its progress window, its end after an error or a
// cancel, its report and the verdict.
//
//     CAssetRun run(AssetRunKind::Replace, m_Request, this);
//     if (run.CheckFiles([&](const CopyRenameFileEntry_t& entry) { … }))
//         for (CopyRenameFileEntry_t& entry : m_Request.entries) {
//             if (!run.BeginFile(entry)) break;
//             run.m_Report.AppendFormat("&nbsp;&nbsp;Edit: %s<br>\n", entry.sourceName.Get());
//             // A file that fails ends the run: no other begins.
//             if (!run.Check(EditFileInPlace(m_Request, entry, &run.m_Report))) continue;
//             if (!run.RewriteReferences(entry, m_Request)) break;
//             run.CountDone();
//         }
//     run.Finish();
//
// Copies and moves have their whole run in renamerun.h.

#include "copyrename/hostconnection.h"
#include "copyrename/request.h"

#include <functional>
#include <memory>
#include <QElapsedTimer>

class QProgressDialog;
class QString;
class QWidget;
class WaitCursor;

enum class AssetRunKind { Copy, Move, Delete, Replace };

struct AssetRunResult_t {
    bool isOk; // no errors, and the user let it end
    CUtlString report;
};

// Settles whether a run uses version control, once for all of its files: bUsePerforce says whether the user wants it.
// Where it can't be reached the user is asked whether to go on without it. False when nothing may run; without a parent
// nobody can be asked.
bool SettlePerforce(CopyRenameSettings_t& settings, QWidget* parent);

class CAssetRun : UsesHost {
public:
    // The request must stay. `parent` is the dialog; without one nothing is shown, and only the report tells.
    CAssetRun(AssetRunKind kind, CopyRenameRequest_t& request, QWidget* parent);
    ~CAssetRun();
    CAssetRun(const CAssetRun&) = delete;

    // Whether any run is going on. Its progress window lets events through, and a dialog must put those off that would
    // change its files.
    static bool IsActive() { return s_nActive > 0; }

    // No other run begins while it exists. For the search for referrers, which a run relies on.
    struct Turn {
        Turn() { ++s_nActive; }
        ~Turn() { --s_nActive; }
        Turn(const Turn&) = delete;
    };

    CBufferString m_Report; // its first lines are there

    // Asks the game's code which assets it names, which takes a while the first time.
    void LoadCodeReferences();
    // Asks `check` for each file before the first change. When any of them can't be done, the run ends here, and the
    // report holds what `check` wrote for these.
    bool CheckFiles(const std::function<bool(const CopyRenameFileEntry_t& entry)>& check);
    // Moves the progress on, begins the file's part of the report, chooses the changelist and marks the entry as
    // processed. False when the run is over, because an earlier file failed or the user has cancelled it; the report
    // says so then.
    bool BeginFile(CopyRenameFileEntry_t& entry);
    // The same for a later step with a file that has begun. `number` counts the files of this step from 1.
    bool ContinueFile(const char* action, const CopyRenameFileEntry_t& entry, int number);
    // Notes a failure: no further file begins. Answers what it is given.
    bool Check(bool succeeded) { return m_bOk &= succeeded, succeeded; }
    // For a run that ends after an error with some of its files in their places: the report tells how to go on.
    void AdviseToRepeat();
    // Leads the references in the entry's file to where `moves` takes its files. Leave the loop when it answers false.
    bool RewriteReferences(const CopyRenameFileEntry_t& entry, const CopyRenameRequest_t& moves);
    // The same for a file that may fail without ending the run.
    bool TryToRewriteReferences(const CopyRenameFileEntry_t& entry, const CopyRenameRequest_t& moves);
    // For a file that has gone: open maps that name it before they are saved take its new name.
    void LeadOpenMaps(const CopyRenameFileEntry_t& entry) const;
    void CountDone() { ++m_nDone; }
    void CountWarning() { ++m_nWarnings; }

    // Compiles what the entries have become, the last one first.
    void CompileFiles();
    // Adds the verdict, tells the asset system of all files that were written or removed, and shows the report in a
    // window of its own.
    AssetRunResult_t Finish();

    bool IsOk() const { return m_bOk; }
    int GetRewrittenCount() const { return m_nRewritten; } // files with references that have changed, or would

private:
    // False when the user has cancelled.
    bool ShowProgress(const char* action, const CUtlString& name, int number);
    bool ShowProgress(const QString& text, int number);
    void EndProgress();
    void ReportCancel();
    bool CompileEntry(const CopyRenameFileEntry_t& entry);
    void NotifyAssetSystem();
    void ShowDependentsNote() const;

    bool IsRename() const { return m_Kind == AssetRunKind::Copy || m_Kind == AssetRunKind::Move; }

    inline static int s_nActive = 0;

    const AssetRunKind m_Kind;
    CopyRenameRequest_t& m_Request;
    QWidget* const m_pParent;
    std::unique_ptr<QProgressDialog> m_pProgress;
    std::unique_ptr<WaitCursor> m_pWaitCursor;
    QElapsedTimer m_LastPaint;      // of the progress
    const char* m_Advice = nullptr; // on what is left to do, as HTML
    bool m_bOk = true, m_bCancelled = false;
    int m_nBegun = 0, m_nDone = 0, m_nRewritten = 0, m_nWarnings = 0;
};
