/*
 * Leads a window from loading a reference graph, through marking files in it, to a preview or a
 * real run. Load creates the context, and ContinueLoad works through it in queued steps until it
 * enables the buttons and calls the subclass's OnLoaded. The subclass builds each graph and hands
 * it to ShowGraph; Go prepares the request and leaves the work to the subclass's Run. After a run
 * that processed files, the context is released, which also stops further runs and rebuilds.
 */
#include "shiftwell/deletereplace/assetgraphdialog.h"

#include "common/html.h"
#include "copyrename/assetscache.h"
#include "copyrename/messagebox.h"
#include "shiftwell/runs/assetrun.h"
#include "shiftwell/runs/loadstep.h"
#include "shiftwell/widgets/imagecache.h"

#include <algorithm>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

template <class Widget> static Widget* MakeWidget(const QString& text, int pixelSize) {
    auto* widget = new Widget(text);
    QFont font = widget->font();
    font.setPixelSize(pixelSize);
    widget->setFont(font);
    return widget;
}

CQAssetGraphDialog::CQAssetGraphDialog(const AssetGraphTexts_t& texts, CQMarkGraphView* view)
    : m_pView(view), m_Texts(texts) {
    // Closing the window deletes it, so it has to be created with new.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowIcon(GetImageCache().GetIcon(texts.icon));
    resize(1200, 800);

    auto* settings = new QHBoxLayout;
    m_pChangelist = MakeWidget<QLineEdit>(tr("Copy Move and/or Delete Assets"), 16);
    m_pDisablePerforce = MakeWidget<QCheckBox>(tr("Disable Perforce Operations?"), 16);
    settings->addWidget(MakeWidget<QLabel>(tr("Perforce Changelist:"), 16));
    settings->addWidget(m_pChangelist);
    settings->addWidget(m_pDisablePerforce);

    auto* buttons = new QHBoxLayout;
    m_pPreviewButton = MakeWidget<QPushButton>(tr("Preview."), 20);
    m_pGoButton = MakeWidget<QPushButton>(tr("Go!"), 20);
    for (QPushButton* button : {m_pPreviewButton, m_pGoButton}) {
        button->setMinimumSize(150, 50);
        buttons->addWidget(button);
        // The button is captured by value because the loop variable is gone when the click comes.
        // The comparison makes one handler serve both buttons, with true for the preview.
        connect(button, &QPushButton::clicked, this, [=, this] { Go(button == m_pPreviewButton); });
    }
    SetButtonsEnabled(false);

    auto* layout = new QVBoxLayout(this);
    layout->addLayout(settings);
    layout->addWidget(view);
    layout->addLayout(buttons);
}

// The remap dialog was given this window, so it goes while the window's members still exist. The
// QPointer is null if the dialog is already gone, and deleting null does nothing.
CQAssetGraphDialog::~CQAssetGraphDialog() { delete m_pRemapDialog; }

void CQAssetGraphDialog::SetButtonsEnabled(bool isEnabled) {
    m_pPreviewButton->setEnabled(isEnabled);
    m_pGoButton->setEnabled(isEnabled);
}

void CQAssetGraphDialog::Activate() {
    // Clears just the minimized bit, so that a maximized window comes back maximized.
    setWindowState((windowState() & ~Qt::WindowMinimized) | Qt::WindowActive);
    activateWindow();
}

// --- Loading ---

void CQAssetGraphDialog::Load(const CUtlVector<IAsset*>& assets, FileOp mark) {
    m_pLoadContext = std::make_unique<CCopyRename_LoadContext>(assets);
    // The marks are set before the first loading step, because referrers are loaded for marked
    // files.
    for (CCopyRename_Base* handler : GetChosenHandlers(*m_pLoadContext)) handler->m_nFileAction = mark;
    m_pView->ShowText(m_Texts.loading);
    PostContinueLoad();
    Activate();
}

void CQAssetGraphDialog::PostContinueLoad() {
    // A queued call waits for a later turn of the event loop, so the window can paint and take
    // input between two steps. Qt drops the call if the window is destroyed first.
    QMetaObject::invokeMethod(this, &CQAssetGraphDialog::ContinueLoad, Qt::QueuedConnection);
}

void CQAssetGraphDialog::ContinueLoad() {
    // Loading rests while a run is active, but keeps its place in the queue and goes on by itself
    // afterwards.
    if (CAssetRun::IsActive()) return PostContinueLoad();
    // Starting at 5, five calls do nothing but queue the next one, and the sixth loads. The
    // counter then stays at 0, so loading after later marks begins without this delay.
    if (m_nTurnsBeforeLoad > 0) return --m_nTurnsBeforeLoad, PostContinueLoad();
    switch (ContinueLoading(*m_pLoadContext)) {
    case LoadStep::Loading: return PostContinueLoad();
    case LoadStep::Stopped: close(); return;
    case LoadStep::Ready: break;
    }
    // The parent links are refreshed after the cache, and only if it is up to date. Otherwise the
    // window closes rather than show a graph in which referrers may be missing.
    GetAssetsCache().UpdateCacheWithUI(this);
    if (GetAssetsCache().IsUpToDate()) m_pLoadContext->UpdateParentLinks();
    if (!GetAssetsCache().IsUpToDate() || !m_pLoadContext->GetRootHandler()) {
        close();
        return;
    }
    Activate();
    SetButtonsEnabled(true);
    OnLoaded();
}

// --- The graph ---

std::string CQAssetGraphDialog::GetRootName() const {
    return K_UnqualifiedFileName(m_pLoadContext->GetRootHandler()->m_sFileName);
}

void CQAssetGraphDialog::PostRebuildGraph() {
    // The former flag tells whether a rebuild is already queued, so marking several files during
    // one event leads to a single rebuild.
    if (std::exchange(m_bRebuildPending, true)) return;
    QMetaObject::invokeMethod(
        this,
        [this] {
            // ShowGraph clears the flag, so a graph shown in the meantime makes this call do
            // nothing. The context may have been released by a run since the call was queued.
            if (m_bRebuildPending && m_pLoadContext) RebuildGraph();
        },
        Qt::QueuedConnection);
}

void CQAssetGraphDialog::ShowGraph(HandlerGraph_t graph, FileOp mark) {
    m_bRebuildPending = false;
    // Zooming is for the first graph alone; later rebuilds leave the view where the user moved it.
    // The first graph needs at least one chosen box.
    const bool isFirst = m_Graph.boxes.empty();
    m_Graph = std::move(graph);
    m_pView->ShowGraph(m_Graph);
    if (isFirst) m_pView->ZoomToBox(m_Graph.chosen.front());

    CUtlString problems;
    CollectFixupProblems(mark, m_Graph.handlers, &problems);
    if (problems.empty()) return;
    // The names are escaped before line ends become break tags; the other way round, the tags
    // would be escaped and shown as text.
    ShowMessageBox(this,
                   QMessageBox::Information,
                   tr("Copy/Move fixup problem:"),
                   QString("<h3>The following file(s) contain references that were not found by the fixup code:<br>%1")
                       .arg(ReplaceText(EscapeHtml(problems), "\n", "<br>").c_str()));
}

// --- The remap dialog ---

bool CQAssetGraphDialog::RaiseRemapDialog() {
    if (!m_pRemapDialog) return false;
    m_pRemapDialog->raise();
    m_pRemapDialog->activateWindow();
    return true;
}

void CQAssetGraphDialog::OpenRemapDialog(CCopyRename_Base* handler) {
    if (IsHostGone() || RaiseRemapDialog()) return;
    m_pRemapDialog = new CQRemapDialog(handler, m_Marks.GetRemapTarget(*handler), this);
    m_pRemapDialog->show();
    RaiseRemapDialog(); // else it may open behind the graph
}

void CQAssetGraphDialog::OnRemapChosen(CCopyRename_Base*, const char*) {
    if (m_pRemapDialog) m_pRemapDialog->deleteLater(); // it is still at work
    // Cleared at once although the dialog lives on until its deferred deletion. Otherwise
    // RaiseRemapDialog would still find it and keep Go and OpenRemapDialog from proceeding.
    m_pRemapDialog = nullptr;
}

// --- The run ---

void CQAssetGraphDialog::Go(bool bPreviewOnly) {
    // An open remap dialog is brought to the front instead of starting the run, since its answer
    // may still change the marks.
    if (!m_pLoadContext || CAssetRun::IsActive() || !m_pLoadContext->IsLoadingDone() || RaiseRemapDialog()) return;
    CopyRenameRequest_t request;
    request.bExecute = !bPreviewOnly;
    request.bUsePerforce = !m_pDisablePerforce->isChecked();
    request.changelistDescription = m_pChangelist->text().toStdString();
    // Asked again because another run may have started while the Perforce settings were being
    // settled.
    if (!SettlePerforce(request, this) || CAssetRun::IsActive()) return;

    // Files may have been saved since the graph was made, and refer to others than it shows.
    const CAssetRun::Turn turn;
    GetAssetsCache().UpdateCacheWithUI(this);
    if (!GetAssetsCache().IsUpToDate()) return;
    m_pLoadContext->UpdateParentLinks();
    if (!m_pLoadContext->GetRootHandler()) {
        close();
        return;
    }
    SetButtonsEnabled(false);
    const bool isOk = Run(request);

    // Nothing has changed, and the marks stay, when the run was refused before its first file.
    if (bPreviewOnly || std::ranges::none_of(request.entries, &CopyRenameFileEntry_t::bProcessed))
        return SetButtonsEnabled(true);
    // The graph and the marks hold pointers to the context's handlers, so both are emptied before
    // the context is released. The buttons stay disabled, as there is nothing left to run.
    m_Graph = {};
    m_pView->ShowText(isOk ? m_Texts.done : tr("  Errors were reported. See the result window.   "));
    m_Marks = {};
    m_pLoadContext.reset();
}
