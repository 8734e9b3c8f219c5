/*
 * Holds together one operation on the files of a request: its progress dialog, its report and
 * whether it may go on. m_bOk links the steps: a failed check, a failed file or a cancel clears
 * it, nothing sets it again, and from then on no file begins and none is compiled. The caller
 * checks first, then calls BeginFile before each change, may compile, and ends with Finish, which
 * writes the verdict and tells the asset system. Painting the progress runs other events, so the
 * host may be gone after any such step, and the code asks for that again before it goes on.
 */
#include "shiftwell/runs/assetrun.h"

#include "common/html.h"
#include "copyrename/handler.h"
#include "copyrename/messagebox.h"
#include "copyrename/names.h"
#include "copyrename/visitor.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/p4.h"
#include "mapdoc/openmaps.h"
#include "morv0/logging.h"
#include "morv0/profile.h"
#include "shiftwell/rename/renamenotes.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/compile.h"
#include "shiftwell/runs/fileoperations.h"
#include "shiftwell/widgets/reportwindow.h"
#include "shiftwell/widgets/waitcursor.h"

#include <QProgressDialog>

namespace {

struct RunTexts {
    const char *resultTitle, *previewTitle;
    const char* logName;
    const char* stopped; // after an error
    const char* count;
};
constexpr const char kRenameStopped[] = "<br><font color = red>ERROR: Operation aborted due to errors.<br></font>\n";
constexpr const char kStopped[] = "<br><font color = red>NOTE: Stopping processing due to errors.<br></font>\n";
constexpr const char kRenameCount[] = "<h3>%d / %d files processed.</h3>\n";
constexpr const char kCount[] = "<hr><h3>%d / %d files processed.</h3><br>\n";
// The rows stand in the order of AssetRunKind, whose value is the index: Delete is 2 and takes the
// third row. A new kind needs its row at the same place.
constexpr RunTexts kTexts[] = {
    {"Copy Result", "Copy Preview", "CopyRename doing Fixup", kRenameStopped, kRenameCount},
    {"Move Result", "Move Preview", "CopyRename doing Fixup", kRenameStopped, kRenameCount},
    {"Delete Result", "Delete Preview", "Delete Assets doing Fixup", kStopped, kCount},
    {"Replace Result", "Replace Preview", "Replace Asset doing Fixup", kStopped, kCount},
};
constexpr const char kPreview[] = "<h2><font color=orange>(PREVIEW)</font></h2>\n";

} // namespace

bool SettlePerforce(CopyRenameSettings_t& settings, QWidget* parent) {
    if (!settings.bUsePerforce || IsPerforceAvailable()) return true;
    // Cleared before the question, so that whoever gets true as the answer goes on without version
    // control.
    settings.bUsePerforce = false;
    // A preview changes nothing, so it needs no consent.
    if (!g_pP4 || !settings.bExecute) return true;
    // Without a parent this is false at once, and the operation must not run.
    return parent && ShowMessageBox(parent,
                                    QMessageBox::Question,
                                    "Version Control",
                                    "<h3>Version control can't be reached.<br></h3>Change the files without it? The "
                                    "depot won't hear of the changes.",
                                    QMessageBox::Yes | QMessageBox::No,
                                    QMessageBox::No) == QMessageBox::Yes;
}

CAssetRun::CAssetRun(AssetRunKind kind, CopyRenameRequest_t& request, QWidget* parent)
    : m_Kind(kind), m_Request(request), m_pParent(parent) {
    ++s_nActive;
    FixRenameIndex(request);
    m_Report.Append("<tt>");
    if (!request.bExecute) m_Report.Append(kPreview);
    // A copy leaves its sources in place and gets no note on unknown files. For the other kinds
    // the note counts as one warning, however long it is, and the run can still succeed.
    if (kind == AssetRunKind::Copy) return;
    const CUtlString unknown = DescribeUnknownFiles();
    m_Report.Append(unknown);
    if (!unknown.empty()) CountWarning();
}

CAssetRun::~CAssetRun() {
    EndProgress();
    // The request outlives the run and is handed back without the index that the constructor set
    // up.
    m_Request.renameIndex.reset();
    --s_nActive;
}

// --- Progress ---

bool CAssetRun::ShowProgress(const char* action, const CUtlString& name, int number) {
    // With thousands of files, painting takes longer than the work. A click on "Cancel" waits no longer than this.
    constexpr int kFewFiles = 100, kPauseMilliseconds = 30;
    const int count = m_Request.entries.Count();
    // The first and the last file are always painted, and with up to 100 files each one is. Of
    // 5000 files, the second is skipped if it comes 10 ms after the last paint. A cancel that is
    // already known still ends the run here.
    if (m_pProgress && count > kFewFiles && number > 1 && number < count && !m_LastPaint.hasExpired(kPauseMilliseconds))
        return !IsHostGone() && !m_pProgress->wasCanceled();
    return ShowProgress(QString("%1 %2 of %3 files %4")
                            .arg(action)
                            .arg(number)
                            .arg(count)
                            .arg(QString::fromStdString(K_UnqualifiedFileName(name))),
                        number);
}

bool CAssetRun::ShowProgress(const QString& text, int number) {
    if (IsHostGone()) return false;
    // Without a window nobody can cancel, so the run goes on.
    if (!m_pParent) return true;
    if (!m_pProgress) {
        // QProgressDialog resets and hides itself when it reaches its maximum. With 10 files the
        // maximum is 11, so it stays up while the tenth is worked on.
        const int last = m_Request.entries.Count() + 1;
        m_pProgress = std::make_unique<QProgressDialog>(QString(), "Cancel", 0, last, m_pParent);
        m_pProgress->setWindowTitle(m_pParent->windowTitle());
        // Otherwise Qt would hold the window back for a few seconds.
        m_pProgress->setMinimumDuration(0);
        // For a modal dialog setValue also handles pending events. That is how a click on "Cancel"
        // gets through.
        m_pProgress->setWindowModality(Qt::WindowModal);
        m_pWaitCursor = std::make_unique<WaitCursor>();
    }
    m_pProgress->setLabelText(text);
    const NestedLoop loop(m_pParent, m_pProgress.get());
    // Each change lets the window paint itself and take a click.
    for (int value : {number - 1, number})
        if (!m_pProgress->wasCanceled()) m_pProgress->setValue(value);
    // Started after painting, so the pause is time for work, however slow the painting was.
    m_LastPaint.start();
    return !IsHostGone() && !m_pProgress->wasCanceled();
}

void CAssetRun::LoadCodeReferences() {
    // A cancel needs no report here: the dialog stays cancelled, and the next file gets the same
    // answer.
    if (ShowProgress("Checking for C++ references...", 1)) GetModuleManifests();
}

// Does no harm when nothing is shown. The next ShowProgress builds a new dialog, which knows
// nothing of an earlier cancel.
void CAssetRun::EndProgress() {
    m_pProgress.reset();
    m_pWaitCursor.reset();
}

// --- One file after another ---

bool CAssetRun::CheckFiles(const std::function<bool(const CopyRenameFileEntry_t& entry)>& check) {
    int number = 0;
    for (const CopyRenameFileEntry_t& entry : m_Request.entries) {
        if (!ShowProgress("Checking", entry.sourceName, ++number)) return ReportCancel(), false;
        // The heading is written first, so that it stands above what `check` adds. If the file
        // passes, both are cut off again: a report of 400 characters is back at 400.
        const size_t before = m_Report.size();
        m_Report.Append(FormatHtml("<br>==>%s<br>", K_UnqualifiedFileName(entry.sourceName)));
        if (check(entry))
            m_Report.resize(before);
        else
            m_bOk = false;
    }
    // BeginFile would write this line, but the caller does not get that far after a failed check.
    if (!m_bOk) m_Report.Append(kTexts[int(m_Kind)].stopped);
    return m_bOk;
}

bool CAssetRun::BeginFile(CopyRenameFileEntry_t& entry) {
    if (!ContinueFile("Processing", entry, m_nBegun + 1)) return false;
    // Counted only once the file may really begin. A cancel before the first file thus leaves 0,
    // which tells ReportCancel that nothing has changed.
    ++m_nBegun;
    entry.bProcessed = true;
    m_Report.Append(FormatHtml("<br>==>%s<br>", K_UnqualifiedFileName(entry.sourceName)));
    return true;
}

// An earlier failure is reported before the progress is touched, so it is not taken for a cancel.
// g_pP4 is used without a test, so bUsePerforce must have been settled with SettlePerforce before.
bool CAssetRun::ContinueFile(const char* action, const CopyRenameFileEntry_t& entry, int number) {
    if (!m_bOk) return m_Report.Append(kTexts[int(m_Kind)].stopped), false;
    if (!ShowProgress(action, entry.sourceName, number)) return ReportCancel(), false;
    // Each time: the host may have compiled something into another one.
    if (m_Request.bExecute && m_Request.bUsePerforce)
        g_pP4->SetChangelistDescription(m_Request.changelistDescription.c_str());
    return true;
}

void CAssetRun::ReportCancel() {
    EndProgress();
    m_bOk = false;
    m_Report.Append("<br><font color = red>ERROR: Operation Cancelled<br></font>\n");
    // With nothing changed there is nothing to revert or to repeat, and Finish shows no message
    // box.
    if (!m_Request.bExecute || m_nBegun == 0) return;
    m_bCancelled = true;
    if (m_Request.bUsePerforce)
        m_Advice = "You will need to manually <font color = red>p4 revert</font> the changes";
    else
        AdviseToRepeat();
}

void CAssetRun::AdviseToRepeat() {
    // The first advice stays. After a cancel with version control that is the one to revert.
    if (!m_Request.bExecute || m_nBegun == 0 || m_Advice) return;
    if (!IsRename())
        m_Advice = "The same operation completes the work.";
    else if (m_Kind == AssetRunKind::Copy || !m_Request.bCompile)
        m_Advice = "The same operation with \"Overwrite Existing Files?\" completes the work.";
    else
        m_Advice =
            "The same operation with \"Overwrite Existing Files?\" completes the work, but compiles only what it "
            "moves itself.";
}

bool CAssetRun::RewriteReferences(const CopyRenameFileEntry_t& entry, const CopyRenameRequest_t& moves) {
    return Check(TryToRewriteReferences(entry, moves));
}

// Leaves m_bOk alone; RewriteReferences adds that through Check. A file whose references have
// changed is counted even if the fixup then fails.
bool CAssetRun::TryToRewriteReferences(const CopyRenameFileEntry_t& entry, const CopyRenameRequest_t& moves) {
    Msg("%s for %s\n", kTexts[int(m_Kind)].logName, entry.destinationName.c_str());
    bool hasChanged = false;
    const bool isDone = entry.handler->DoFixup(moves, entry, m_Report, &hasChanged);
    m_nRewritten += hasChanged;
    return isDone;
}

void CAssetRun::LeadOpenMaps(const CopyRenameFileEntry_t& entry) const {
    // Only remembered here. The open maps follow in Finish, after the asset system has heard of
    // the changes.
    if (m_Request.bExecute && !IsHostGone()) RememberMovedResource(entry.sourceName, entry.destinationName);
}

// --- Compiling ---

void CAssetRun::CompileFiles() {
    // The numbers start from 1 again, so the compile gets a dialog of its own.
    EndProgress();
    m_Report.Append("<br>Compiling resulting files...<br>\n");
    const int count = m_Request.entries.Count();
    for (int number = 1; number <= count; ++number) {
        const ToolsStallMonitorScope scope("Compile assets.", std::chrono::milliseconds(5000));
        // Goes from the back: with 3 entries, number 1 is index 2 and number 3 is index 0.
        const CopyRenameFileEntry_t& entry = m_Request.entries[count - number];
        // Asked for each file, so one failed compile also keeps the rest from being compiled.
        if (!m_bOk) {
            m_Report.Append("<font color=red>Skipping compile due to earlier failures - see above.</font><br>\n");
            break;
        }
        if (entry.handler->IsContentFileMissing()) {
            m_Report.Append(FormatHtml("<font color=yellow>Warning: Asset content file does not exist %s.</font><br>\n",
                                       entry.sourceName));
            continue;
        }
        const CUtlString& name = entry.bEditOnly ? entry.sourceName : entry.destinationName;
        if (!ShowProgress("Compiling", name, number)) {
            m_Report.Append("<br><font color = yellow>Warning: Compiles Cancelled.<br></font>\n");
            // Does not go through ReportCancel: m_bCancelled stays as it is, and no box asks the
            // user to revert files that are in their places.
            m_bOk = false;
            break;
        }
        Msg("ZURE CopyRename Compiling %s\n", name.c_str());
        m_Report.Append(FormatHtml("%s: \n", name));
        Check(CompileEntry(entry));
        Msg("ZURE CopyRename END Compiling %s\n", name.c_str());
    }
    EndProgress();
}

bool CAssetRun::CompileEntry(const CopyRenameFileEntry_t& entry) {
    // The asset system still knows the file by its old name, unless it has seen the move by itself.
    const IAsset* asset = g_pAssetSystem->FindAsset(entry.sourceName.c_str());
    if (!asset) asset = g_pAssetSystem->FindAsset(entry.destinationName.c_str());
    // Additional and hidden files may be unknown to the asset system. They end as "Skipped."
    // below, which is no failure.
    if (!asset && !entry.handler->IsAdditionalFile() && !IsNameOfHiddenFile(entry.sourceName)) {
        m_Report.Append(
            "<font color=red>FAILED!<br>\n---- The host's asset system knows the file neither by its old nor by "
            "its new name ----<br></font>\n");
        return false;
    }
    const bool isCompiled = asset && asset->GetCompileInfo();
    if (asset && !m_Request.bExecute)
        m_Report.Append(
            FormatHtml("<font color=orange>PREVIEW: Would %s</font><br>\n", isCompiled ? "compile" : "SKIP compile"));
    else if (isCompiled)
        return CompileForReport(entry.destinationPath, m_Request.changelistDescription, &m_Report);
    else
        m_Report.Append("<font color=green>Skipped.</font><br>\n");
    return true;
}

// --- The end ---

AssetRunResult_t CAssetRun::Finish() {
    // Counts as failed even if all files went well, since neither the asset system nor a window
    // can be used any more.
    if (IsHostGone()) return {false, m_Report};
    const RunTexts& texts = kTexts[int(m_Kind)];
    if (m_Kind != AssetRunKind::Copy) ReportMissingTools(m_Report);
    m_Report.AppendFormat(texts.count, m_nDone, m_Request.entries.Count());
    if (!m_bOk) {
        // After a cancel the message box below gives the advice instead.
        if (m_Advice && !m_bCancelled) m_Report.AppendFormat("<h3>%s</h3>\n", m_Advice);
        m_Report.Append("<h2><font color=red>ERRORS REPORTED!</font></h2>\n");
    } else {
        if (m_nWarnings > 0)
            m_Report.AppendFormat("<h2><font color = yellow>WARNING: %d warnings reported, see above.</font></h2>\n",
                                  m_nWarnings);
        m_Report.Append("<h2><font color=green>SUCCESS!</font></h2>\n");
    }
    if (!m_Request.bExecute) m_Report.Append(kPreview);
    m_Report.Append("<br>\n</tt>\n");

    // Comes before the maps and the note on dependents, which looks the assets up by their new
    // names.
    if (m_Request.bExecute) NotifyAssetSystem();
    if (m_Request.bExecute && !IsHostGone()) LetOpenMapsFollowMovedResources();
    // NotifyAssetSystem has shown the progress again, and it must not stand in front of the
    // windows that follow.
    EndProgress();
    if (m_bCancelled && !IsHostGone())
        ShowMessageBox(m_pParent,
                       QMessageBox::Information,
                       "Processing Aborted",
                       QString("<h3>Operation was aborted.  %1<br></h3>").arg(m_Advice));
    if (m_pParent && !IsHostGone()) {
        if (m_Request.bExecute && m_bOk && IsRename()) ShowDependentsNote();
        if (!IsHostGone()) ShowReportWindow(m_Request.bExecute ? texts.resultTitle : texts.previewTitle, m_Report);
    }
    return {m_bOk, m_Report};
}

// Without this the next operation would not find who refers to the files.
void CAssetRun::NotifyAssetSystem() {
    int number = 0;
    for (const CopyRenameFileEntry_t& entry : m_Request.entries) {
        ++number;
        // An entry that never began has changed nothing that the asset system would have to hear
        // of.
        if (!entry.bProcessed) continue;
        ShowProgress("Updating", entry.sourceName, number); // there is nothing to cancel any more
        if (IsHostGone()) return;
        // A move changes two places, the one that is now empty and the new one. A copy leaves its
        // source as it was.
        if (entry.bMove) g_pAssetSystem->NotifyPathChanged(entry.sourcePath.c_str());
        if (!entry.destinationPath.empty()) g_pAssetSystem->NotifyPathChanged(entry.destinationPath.c_str());
    }
}

void CAssetRun::ShowDependentsNote() const {
    CUtlVector<IAsset*> dependents;
    for (const CopyRenameFileEntry_t& entry : m_Request.entries) {
        // The note needs no more than two dependents, so the search ends as soon as it has them. A
        // single one brings no note.
        if (dependents.size() > 1) break; // there may be thousands for each file
        if (const IAsset* asset = g_pAssetSystem->FindAsset(entry.destinationName.c_str()))
            asset->GetReferencersA(&dependents, true);
    }
    if (dependents.size() > 1)
        ShowMessageBox(m_pParent,
                       QMessageBox::Information,
                       "Processing Complete",
                       "<h3>Note: At this point files dependent on the modified files may be recompiled "
                       "automatically.<br>\n</h3> ");
}
