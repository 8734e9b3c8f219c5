/*
 * Runs the window for copying or moving assets, from loading the files to the run itself. Longer
 * work is done in steps that the window posts to itself as events, and they wait while a run is
 * active. Once the files are loaded, choices change the handlers or the list, which is rebuilt
 * when its files may differ and otherwise just checked again. Go stores the settings and posts the
 * run, which reads the files again before it makes its request. The Re-Run button is state as
 * well: while it isn't hidden, the list is checked as one after a run.
 */
#include "shiftwell/rename/renamedialog.h"

#include "common/contentpaths.h"
#include "copyrename/assetscache.h"
#include "copyrename/messagebox.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "shiftwell/deletereplace/sparedpictures.h"
#include "shiftwell/rename/moveset.h"
#include "shiftwell/rename/renamelistview.h"
#include "shiftwell/rename/renamenotes.h"
#include "shiftwell/rename/renameoptions.h"
#include "shiftwell/rename/renamerun.h"
#include "shiftwell/runs/codereferences.h"
#include "shiftwell/runs/loadstep.h"
#include "shiftwell/widgets/filterbox.h"

#include <algorithm>
#include <QCheckBox>
#include <QCoreApplication>
#include <QEvent>
#include <QHBoxLayout>
#include <QIcon>
#include <QLabel>
#include <QPushButton>
#include <QTimer>

namespace {

void SetFont(QWidget* widget, int pixelSize, bool isBold) {
    QFont font = widget->font();
    font.setPixelSize(pixelSize);
    font.setBold(isBold);
    widget->setFont(font);
}

QPushButton* CreateButton(const QString& text) {
    auto* button = new QPushButton(text);
    SetFont(button, 20, false);
    button->setMinimumSize(150, 50);
    return button;
}

void ShowStatus(QLabel* label, const QString& text, const QColor& color) {
    QPalette palette = label->palette();
    palette.setColor(label->foregroundRole(), color);
    label->setPalette(palette);
    label->setText(text);
    label->show();
}

// UpdateList compares two such sets to see whether other files are renamed now than at the last
// rebuild.
HandlerVisitSet GetRenamedFiles(const RenameList& list) {
    HandlerVisitSet files;
    for (const AssetFileToRename_t& line : list.lines)
        if (line.IsRenamed()) files.insert(line.handler);
    return files;
}

QString ToQt(const std::string& text) { return QString::fromStdString(text); }

} // namespace

// --- The window ---

CQRenameDialog::CQRenameDialog(const CUtlVector<IAsset*>& assets, bool isMove)
    : m_bMove(isMove), m_flStartTime(Plat_FloatTime()), m_Assets(assets), m_LoadContext(assets),
      m_pOptions(new CQRenameOptions), m_pFilter(new CQFilterBox), m_pListView(new CQRenameListView(isMove)) {
    // With this, close() deletes the window later, from the event loop, so a method can still
    // return after it. It also means that the window has to be made with new.
    setAttribute(Qt::WA_DeleteOnClose);
    // There must be at least one asset, as the first is asked for its name and path. One asset
    // gives its file name, two give "2 assets."
    const QString count = assets.size() == 1 ? ToQt(K_UnqualifiedFileName(assets[0]->GetName()))
                                             : QString("%1 assets.").arg(assets.Count());
    setWindowTitle((isMove ? tr("Asset Move (%1)") : tr("Asset Copy (%1)")).arg(count));
    setWindowIcon(QIcon("game:tools/images/common/arrow_right.png"));
    resize(1100, 700);

    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(4);
    layout->addWidget(m_pOptions);
    layout->addLayout(CreateFilesLine());
    layout->addWidget(m_pFilter, 0, Qt::AlignRight);
    layout->addWidget(m_pListView, 1);
    layout->addLayout(CreateBottomBar());
    ConnectWidgets();
    m_pOptions->setEnabled(false); // until the files are known
    m_pFilter->setEnabled(false);
    // Needs the widgets of the bottom bar. As nothing is loaded yet, it turns Preview and Go off
    // and hides the status.
    UpdateGoState();

    if (!g_pFullFileSystem->FileExists(assets[0]->GetFilePath(true)))
        ShowNote(tr("Missing content source file"),
                 tr("<h3>Note: The source file for this asset (%1) is missing.<br>\n  </h3> ")
                     .arg(QString(assets[0]->GetDisplayName()).toHtmlEscaped())
                     .toStdString());
    // Posted at the end, so that loading starts neither inside the constructor nor while the note
    // above is open.
    PostStep(LoadFiles);
}

CQRenameDialog::~CQRenameDialog() = default;

QLayout* CQRenameDialog::CreateFilesLine() {
    auto* title = new QLabel(tr("Files"));
    SetFont(title, 20, true);
    m_pColorize = new QCheckBox(tr("Colorize Duplicate Files"));
    m_pCollapse = new QCheckBox(tr("Collapse Duplicate Files"));
    auto* layout = new QHBoxLayout;
    // This box and the one on the right get the same stretch, which keeps the title near the
    // middle.
    layout->addWidget(m_pCollapse, 1, Qt::AlignLeft);
    layout->addWidget(title);
    layout->addWidget(m_pColorize, 1, Qt::AlignRight);
    return layout;
}

// Makes widgets that ConnectWidgets and UpdateGoState use, so it has to run before them.
QLayout* CQRenameDialog::CreateBottomBar() {
    m_pStatus = new QLabel;
    SetFont(m_pStatus, 20, false);
    m_pPreview = CreateButton(tr("Preview."));
    m_pReRun = new QPushButton(tr("Enable Re-Run"));
    m_pReRun->setMinimumSize(150, 50);
    // Hidden explicitly, so isHidden() is true from the start. The checks ask for that and not for
    // isVisible(), which is also false while the window itself isn't shown.
    m_pReRun->hide();
    m_pGo = CreateButton(tr("Go!"));
    auto* layout = new QHBoxLayout;
    layout->addStretch();
    for (QWidget* widget : std::initializer_list<QWidget*>{m_pStatus, m_pPreview, m_pReRun}) {
        layout->addSpacing(20);
        layout->addWidget(widget);
    }
    layout->addWidget(m_pGo);
    return layout;
}

void CQRenameDialog::ConnectWidgets() {
    connect(m_pOptions, &CQRenameOptions::Changed, this, &CQRenameDialog::OnOptionsChanged);
    connect(m_pFilter, &CQFilterBox::FilterChanged, this, [this] {
        // The next rebuild takes this flag and resets it, so a change of the filter is passed on
        // once.
        m_bFilterIsNew = true;
        RequestRebuild();
    });
    connect(m_pColorize, &QCheckBox::toggled, this, &CQRenameDialog::RequestRebuild);
    connect(m_pCollapse, &QCheckBox::toggled, this, &CQRenameDialog::RequestRebuild);

    connect(m_pListView, &CQRenameListView::AllOperationsChosen, this, &CQRenameDialog::SetAllFilesToOp);
    connect(m_pListView, &CQRenameListView::OperationChosen, this, &CQRenameDialog::SetFileOp);
    connect(m_pListView, &CQRenameListView::SwitchClicked, this, &CQRenameDialog::ToggleFilesBelow);
    connect(m_pListView, &CQRenameListView::NameLocked, this, [this](int line, bool isTyped) {
        // The number is an index into m_List.lines, so the rows on view must be those of the
        // current list. RebuildFileList therefore ends with UpdateList, which shows the list it
        // has just replaced.
        m_List.lines[line].isNameTyped = isTyped;
        UpdateList();
    });
    connect(m_pListView, &CQRenameListView::NameTyped, this, [this](int line, const QString& name) {
        m_List.lines[line].destinationName = name.toStdString();
        UpdateList();
    });

    connect(m_pPreview, &QPushButton::clicked, this, [this] { Go(true); });
    connect(m_pGo, &QPushButton::clicked, this, [this] { Go(false); });
    connect(m_pReRun, &QPushButton::clicked, this, [this] {
        // Has to be hidden before UpdateList, which reads it: from here on, files at the
        // destinations are existing files again and no longer the run's own, and Go can be
        // enabled.
        m_pReRun->hide();
        m_pPreview->show();
        UpdateList();
    });
}

// Shows nothing for an empty text, so callers can pass a description on without testing it. The
// answer is false when the host has gone, perhaps while the box was open; callers with more to do
// must then return at once.
bool CQRenameDialog::ShowNote(const QString& title, const CUtlString& html, const QString& details) {
    if (!html.empty())
        ShowMessageBox(
            this, QMessageBox::Information, title, ToQt(html), QMessageBox::Ok, QMessageBox::NoButton, details);
    return !IsHostGone();
}

void CQRenameDialog::ShowCoreFiles() {
    constexpr int kNamed = 20; // a box is as high as its text, and a map may use hundreds
    // Taking the names empties the member, so a second note in the queue shows nothing. With 25
    // names, the text has the first 20 and "and 5 others", and the details have all 25. With 20 or
    // fewer there are no details.
    const QStringList names = std::exchange(m_CoreFiles, {});
    if (names.isEmpty()) return;
    const int others = names.size() - kNamed;
    QString text = names.mid(0, kNamed).join(", ");
    if (others > 0) text += tr(" and %1 others").arg(others);
    ShowNote(tr("Core assets"),
             tr("<h3>Note: The following files are in content/core, or materials/default: <br><br>%1<br><br>\n"
                "They have been set to keep rather than copy or move.<br>\n"
                "They can be individually set to move or copy if necessary.<br>\n  </h3> ")
                 .arg(text.toHtmlEscaped())
                 .toStdString(),
             others > 0 ? names.join('\n') : "");
}

// --- Steps ---

void CQRenameDialog::PostStep(Step step) { QCoreApplication::postEvent(this, new QEvent(QEvent::Type(step))); }

// The steps double as event types. They are dealt with here, and true keeps them from going on to
// QWidget.
bool CQRenameDialog::event(QEvent* event) {
    switch (const int type = event->type(); type) {
    case RebuildList:
    case RunRequest:
    case LoadFiles:
    case ShowCoreNote:
    case ComeToFront: DoStep(Step(type)); return true;
    default: return QWidget::event(event);
    }
}

void CQRenameDialog::DoStep(Step step) {
    // The progress window of a run lets events through, and the files must stay as they are meanwhile.
    if (CAssetRun::IsActive()) {
        // Tries again after 50 ms, so that the step isn't lost. As `this` is the context of the
        // timer, nothing is called once the window is deleted.
        QTimer::singleShot(50, this, [this, step] { PostStep(step); });
        return;
    }
    switch (step) {
    case RebuildList:
        // Several requests may be in the queue. The first rebuild clears the flag, so three
        // requests cost one rebuild and the other two events do nothing.
        if (m_bRebuildPending && m_bIsLoaded) RebuildFileList();
        break;
    case RunRequest:
        if (!MustWait(step)) ProcessFiles();
        break;
    case LoadFiles:
        if (!MustWait(step)) ContinueLoadingFiles();
        break;
    case ShowCoreNote: ShowCoreFiles(); break;
    case ComeToFront:
        setWindowState((windowState() & ~Qt::WindowMinimized) | Qt::WindowActive);
        activateWindow();
        break;
    }
}

// Puts a step off by posting it again. With 4 turns set, four calls answer true and count down to
// 0, and the fifth lets the step run. Other events, such as painting the status text, can be
// served in between.
bool CQRenameDialog::MustWait(Step step) {
    if (m_nTurnsToWait <= 0) return false;
    --m_nTurnsToWait;
    PostStep(step);
    return true;
}

// --- Loading ---

void CQRenameDialog::ContinueLoadingFiles() {
    // Only a move has to know who refers to the files.
    if (m_bMove && !GetAssetsCache().IsUpToDate()) {
        // The update may end with the cache still out of date. A move can't go on without it, so
        // loading stops and the window closes.
        GetAssetsCache().UpdateCacheWithUI(this);
        if (!GetAssetsCache().IsUpToDate()) {
            m_LoadContext.StopLoading();
            close();
            return;
        }
    }
    // Loads one portion per event. While there is more, the step is posted again, which gives
    // other events their turn.
    switch (ContinueLoading(m_LoadContext)) {
    case LoadStep::Loading: PostStep(LoadFiles); break;
    case LoadStep::Ready: OnFilesLoaded(); break;
    case LoadStep::Stopped: close(); break;
    }
}

void CQRenameDialog::OnFilesLoaded() {
    CCopyRename_Base& root = *m_LoadContext.GetRootHandler();
    m_LoadContext.EndLoadProgress();
    if (!ShowNote(tr("Copy/Move fixup problem:"), DescribeBrokenReferences(root)) ||
        !ShowNote(tr("WARNING content and game files are in different mods:"), DescribeModMismatch(m_Assets)))
        return;

    root.m_nFileAction = FileOp::Copy;
    m_pOptions->SetDefaults(m_Assets[0]->GetName(), m_bMove);
    // The note and the defaults above were the last to need the assets; what follows must not read
    // them.
    m_Assets.Purge();
    // If this changes the box, its signal asks for a rebuild. The direct rebuild below clears that
    // request, so the posted event finds nothing to do.
    m_pColorize->setChecked(m_bMove);
    m_LoadContext.FinishLoading();
    Msg("ZURE Initial Load Elapsed time %f seconds\n", Plat_FloatTime() - m_flStartTime);

    // Must be set before the rebuild, since UpdateList returns at once without it and the list
    // wouldn't be shown.
    m_bIsLoaded = true;
    m_pOptions->setEnabled(true);
    m_pFilter->setEnabled(true);
    if (m_bMove) SelectInitialMoveSet(m_LoadContext, m_pFilter->GetFilter());
    RebuildFileList();
    PostStep(ComeToFront); // it may have been covered while the files were loaded
    if (m_bMove) CheckForMoves();
}

// --- The file list ---

void CQRenameDialog::RequestRebuild() {
    m_bRebuildPending = true;
    PostStep(RebuildList);
}

// Lists the files anew from the operations in the handlers and shows the result. Answers how many
// files refer to the moved ones, which is 0 as long as moves haven't been checked. The old list is
// passed in for the making of the new one and replaced when that is complete.
int CQRenameDialog::RebuildFileList() {
    m_bRebuildPending = false;
    const RenameListOptions options{.filter = m_pFilter->GetFilter(),
                                    .isFilterNew = std::exchange(m_bFilterIsNew, false),
                                    .collapseDuplicates = m_pCollapse->isChecked()};
    RenameList list = ListFilesToRename(*m_LoadContext.GetRootHandler(), options, m_List);
    // The options are told before their rules are read for the check below, as a new suggestion
    // may change these.
    m_pOptions->SuggestReplacement(list.commonName);
    m_pOptions->SetOriginalMods(ToQt(ListMods(list)));

    // Gives the lines their destinations before the renamed files are gathered and the referring
    // ones added. UpdateList then checks once more, with the added lines.
    CheckRenameList(list, {.rules = m_pOptions->GetRules(), .isAfterRun = !m_pReRun->isHidden()});
    m_RenamedFiles = GetRenamedFiles(list);
    const int referringFiles = m_bMovesChecked ? AddReferringFiles(list) : 0;
    m_List = std::move(list);
    UpdateList();
    return referringFiles;
}

// The light way to refresh: the lines stay, and just their destinations, problems and rows are
// renewed.
void CQRenameDialog::UpdateList() {
    if (!m_bIsLoaded) return;
    CheckRenameList(m_List, {.rules = m_pOptions->GetRules(), .isAfterRun = !m_pReRun->isHidden()});
    m_pListView->ShowList(m_List, m_pFilter->GetFilter(), m_pColorize->isChecked());
    // A typed name or a new option can change which files are renamed, say from one to two. Then
    // the referring files added by the last rebuild may no longer fit, and the list has to be made
    // again.
    if (m_bMovesChecked && GetRenamedFiles(m_List) != m_RenamedFiles) RequestRebuild();
    UpdateGoState();
}

// Preview needs a loaded list without blocked lines. Go also needs the Re-Run button to be hidden,
// so after a completed run it stays off until that button is clicked.
void CQRenameDialog::UpdateGoState() {
    const bool canRun = m_bIsLoaded && CanRun(m_List);
    m_pStatus->setVisible(m_bIsLoaded && !canRun);
    if (m_bIsLoaded && !canRun) ShowStatus(m_pStatus, tr("Resolve Errors Before Proceeding"), Qt::red);
    m_pPreview->setEnabled(canRun);
    m_pGo->setEnabled(canRun && m_pReRun->isHidden());
}

void CQRenameDialog::OnOptionsChanged() {
    // m_bCopyToMod remembers that the option has been acted on. So the files are set to Copy when
    // it is turned on, and not again with each later change of another option. Turning it off
    // leaves the operations as they are. If it is on before the files are loaded, the next change
    // after that acts on it.
    if (!m_pOptions->IsCopyToMod())
        m_bCopyToMod = false;
    else if (!m_bCopyToMod && m_bIsLoaded)
        CopyAllToMod();
    UpdateList();
}

// --- Operations ---

void CQRenameDialog::CopyAllToMod() {
    m_bCopyToMod = true;
    m_List.unfiltered.clear();
    NoteCoreFiles(SetFileOpRecursive(*m_LoadContext.GetRootHandler(), FileOp::Copy, m_pFilter->GetFilter()));
    RequestRebuild();
}

void CQRenameDialog::NoteCoreFiles(const CUtlVector<CUtlString>& names) {
    m_CoreFiles.clear();
    for (const CUtlString& name : names) m_CoreFiles += ToQt(name);
    // Just posted, because the caller still has to ask for its rebuild, and a box opened here
    // would hold that up.
    PostStep(ShowCoreNote);
}

void CQRenameDialog::SetAllFilesToOp(FileOp operation) {
    if (!m_bIsLoaded) return;
    if (m_bCopyToMod && operation == FileOp::Move) {
        ShowNote(tr("Copy To Mod."), "Copy to mod selected. This forces all operations to copy.");
        return;
    }
    m_List.unfiltered.clear(); // what the user chooses doesn't go with the filter
    const CUtlVector<CUtlString> kept =
        SetFileOpRecursive(*m_LoadContext.GetRootHandler(), operation, m_pFilter->GetFilter());
    // After Keep there is nothing to tell, since staying is what was asked for.
    if (operation != FileOp::Keep) NoteCoreFiles(kept);
    RequestRebuild();
    // Can go ahead of the rebuild just requested, as the operations are already in the handlers.
    // When it gets as far as its report, it rebuilds the list itself and the request lapses.
    if (operation == FileOp::Move) CheckForMoves();
}

void CQRenameDialog::SetFileOp(int line, FileOp operation) {
    CCopyRename_Base& file = *m_List.lines[line].handler;
    const FileOp old = file.GetFileAction();
    // Say the file has Edit and the user picks Keep: the operation becomes Edit, equals the old
    // one, and the branch below just refreshes the row. Without this, the file would lose its
    // Edit.
    if (operation == FileOp::Keep && old == FileOp::Edit) operation = old; // "Keep" stands for both
    const bool isRefused = m_bCopyToMod && operation != FileOp::Copy;
    if (isRefused || (operation == FileOp::Move && !m_bMove) || operation == old) {
        UpdateList(); // the row shows the old operation again
        if (isRefused) ShowNote(tr("Copy To Mod."), "Copy to mod selected. This forces all operations to copy.");
        return;
    }
    file.m_nFileAction = operation;
    m_List.unfiltered.erase(&file);
    if (operation != FileOp::Move) return RequestRebuild();
    RebuildFileList(); // first: the files that belong to this one move too
    ReportMovedAssetReferences();
}

void CQRenameDialog::ToggleFilesBelow(int line) {
    CCopyRename_Base& file = *m_List.lines[line].handler;
    if (m_bCopyToMod || file.GetFileAction() == FileOp::RemapReferences) return;
    // Keep becomes Edit, and what the file had otherwise, a Copy for instance, becomes Keep. The
    // old operation isn't remembered.
    file.m_nFileAction = file.GetFileAction() == FileOp::Keep ? FileOp::Edit : FileOp::Keep;
    m_List.unfiltered.erase(&file);
    RequestRebuild();
}

// --- Moves ---

void CQRenameDialog::CheckForMoves() {
    Msg("ZURE CheckForMoves \n");
    // Rebuilds leave the referring files out until ReportMovedAssetReferences has read the files
    // again.
    m_bMovesChecked = false;
    if (ShowNote(tr("Multiple References"), KeepMuchReferencedFiles(m_LoadContext))) ReportMovedAssetReferences();
}

// Brings the files up to date with what has been saved. False has two meanings: if the cache
// couldn't be updated, the window stays as it is; if the load was aborted or has no root, the
// window closes. Callers must stop in both cases.
bool CQRenameDialog::ReadSavedFiles() {
    if (m_bMove) {
        GetAssetsCache().UpdateCacheWithUI(this);
        if (!GetAssetsCache().IsUpToDate()) return false;
        m_LoadContext.UpdateParentLinks();
    } else {
        m_LoadContext.ReloadSavedFiles();
    }
    if (!m_LoadContext.IsAborted() && m_LoadContext.GetRootHandler()) return true;
    Msg("ZURE CheckForMoves ABORT\n");
    // Events may still come before the window is deleted, and this keeps them from working on the
    // list.
    m_bIsLoaded = false;
    close();
    return false;
}

void CQRenameDialog::ReportMovedAssetReferences() {
    if (!ReadSavedFiles()) return;
    GetModuleManifests();
    // Set before the rebuild, which then adds the referring files and counts them for the note
    // below.
    m_bMovesChecked = true;
    const int referringFiles = RebuildFileList();
    Msg("ZURE CFMOVE Elapsed time %f seconds\n", Plat_FloatTime() - m_flStartTime);
    m_LoadContext.EndLoadProgress();
    ShowNote(tr("Moved Asset References"), DescribeMovedReferences(m_List, referringFiles));
}

// --- The run ---

// Files may have been saved since the list was made, and refer to others.
bool CQRenameDialog::UpdateFiles() {
    if (!ReadSavedFiles()) return false;
    // A move gets its referring files listed for the run even if the earlier report was cut short.
    // A copy goes without them.
    m_bMovesChecked = m_bMove;
    RebuildFileList();
    m_LoadContext.EndLoadProgress();
    // Asked again, because the files read just now may have brought errors that weren't there when
    // Go was clicked.
    return CanRun(m_List);
}

void CQRenameDialog::Go(bool isPreview) {
    CopyRenameSettings_t settings = m_pOptions->GetSettings();
    settings.bExecute = !isPreview;
    const AssetPathClass_t pathClass = ClassifyNewAssetPath(settings.overrideContentFolder);
    if (!settings.overrideContentFolder.empty() && pathClass != ASSET_PATH_CONTENT) {
        const QString question =
            tr("WARNING: Override mod content folder is invalid: %1<br>\n"
               "(Should generally be an absolute folder path within the content tree of this game)<br>\n"
               "<font color=red><h2>Proceed? This may result in failed perforce operations!</h2></font>")
                .arg(GetAssetPathClassDescription(pathClass));
        if (ShowMessageBox(this,
                           QMessageBox::Question,
                           tr("Rename Failure"),
                           question,
                           QMessageBox::Yes | QMessageBox::No,
                           QMessageBox::No) != QMessageBox::Yes)
            return;
    }
    // Up to here the window is unchanged, so a refusal leaves it ready for another try. After
    // this, Preview and Go are out of reach until ProcessFiles brings them back.
    if (!SettlePerforce(settings, this)) return;
    m_Settings = settings;
    m_pPreview->hide();
    m_pGo->setEnabled(false);
    // This number is just for show. ProcessFiles makes a request of its own after reading the
    // files again, and that one may have another count.
    const int count = MakeRenameRequest(m_List, settings).entries.Count();
    ShowStatus(m_pStatus, tr("Processing %1 files ").arg(count), Qt::white);
    m_nTurnsToWait = 4;
    PostStep(RunRequest);
}

void CQRenameDialog::ProcessFiles() {
    // Held to the end of the method, so around the new reading of the files as well as the run.
    const CAssetRun::Turn turn;
    if (!UpdateFiles()) {
        // The host must be asked about first, since the lines below touch the widgets. If it is
        // still there, the buttons that Go took away are restored.
        if (IsHostGone()) return;
        m_pPreview->show();
        return UpdateGoState();
    }
    const bool isPreview = !m_Settings.bExecute;
    CopyRenameRequest_t request = MakeRenameRequest(m_List, m_Settings);
    // A preview starts with false and so can't end as done, which keeps the window open and offers
    // Preview again.
    bool isDone = !isPreview;
    {
        CAssetRun run(m_bMove ? AssetRunKind::Move : AssetRunKind::Copy, request, this);
        if (m_bMove) ReportSparedPictures(request, FileOp::Move, run.m_Report);
        // With &= the request is processed in a preview, too; && would skip the call there.
        isDone &= ProcessRenameRequest(run, request);
        if (isPreview && m_bMovesChecked && std::ranges::any_of(m_List.lines, &AssetFileToRename_t::IsMoved) &&
            GetAssetsCache().IsUpToDate())
            run.m_Report.Append("<h2><br>All Assets have been checked for moves. [PREVIEW]<br></h2>\n");
        if (!isPreview) m_pStatus->clear();
        // The run object goes with the end of this block, before the window decides whether to
        // close or to rebuild its list.
        run.Finish();
    }
    if (IsHostGone()) return;
    // Neither a preview nor an unfinished run gets in here, so the window stays for another try.
    if (isDone && !m_List.lines.empty() && m_List.lines[0].GetOperation() == FileOp::Move) {
        // The files have left the places that this window knows.
        m_bIsLoaded = false;
        m_LoadContext.CancelLoading();
        close();
        return;
    }
    // After a completed copy, Re-Run takes the place of Preview. By being shown it also tells the
    // next check that the files at the destinations are the run's own, so they don't block the
    // lines as existing files.
    m_pReRun->setVisible(isDone);
    m_pPreview->setVisible(!isDone);
    // A preview just needs its buttons back. After a run the list is made again, so that it shows
    // the files as they are now.
    if (isPreview)
        UpdateGoState();
    else
        RequestRebuild();
}
