/*
 * Builds the statistics window and reads the assets in short slices, so that it can be used
 * meanwhile. The constructor only lays out the widgets and queues Begin, which starts LoadStep;
 * that queues itself again until the tree is read or the user stops it, and FinishLoading then
 * computes the totals and the menu of kinds. The list and the grid share one m_Rows, so a change
 * is made there first, brought up to date with Update or SetFilter, and then shown with Refresh.
 */
#include "shiftwell/statistics/statsdialog.h"

#include "copyrename/messagebox.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/profile.h"
#include "shiftwell/statistics/statsgraph.h"
#include "shiftwell/statistics/statsgridview.h"
#include "shiftwell/statistics/statslistview.h"
#include "shiftwell/widgets/filterbox.h"
#include "shiftwell/widgets/imagecache.h"
#include "shiftwell/widgets/openwindows.h"
#include "shiftwell/widgets/waitcursor.h"

#include <algorithm>
#include <QCursor>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QStackedLayout>

// The lists that there can be, in the order of the menu.
static constexpr struct {
    // ShowKind takes its title from here without checking that it found one, so a kind it is given
    // needs an entry.
    StatsKind kind;
    const char *title, *action;
} kLists[] = {
    {StatsKind::Texture, "Texture Data", "Show Texture Data"},
    {StatsKind::Material, "Material Data", "Show Material Data"},
    {StatsKind::Mesh, "Mesh Data", "Show Mesh Data"},
    {StatsKind::Model, "Model Data", "Show Model Data"},
    {StatsKind::Map, "Map Data", "Show Map Data"},
    {StatsKind::Particles, "Particle Systems", "Show Particle Systems"},
};

// --- The window -----------------------------------------------------------------------------------------

CQAssetStatsDialog::CQAssetStatsDialog(const CUtlVector<IAsset*>& assets)
    : m_pAsset(assets.empty() ? nullptr : assets[0]), m_pTree(std::make_shared<CStatsTree>(m_pAsset)) {
    // The window deletes itself when closed, so it has to be created with new. Calls still queued
    // for it are then dropped by Qt.
    setAttribute(Qt::WA_DeleteOnClose);
    // Testing for exactly one asset also keeps the null m_pAsset of an empty list from being used;
    // the title then says "0 assets."
    setWindowTitle(tr("Asset Statistics (%1).")
                       .arg(assets.Count() == 1 ? QString(m_pAsset->GetDisplayName())
                                                : QString("%1 assets.").arg(assets.Count())));
    setWindowIcon(GetImageCache().GetIcon("game:tools/images/common/sort_default.png"));
    resize(1500, 900);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(CreateHead());
    layout->addWidget(m_pFilter = new CQFilterBox, 0, Qt::AlignHCenter);
    connect(m_pFilter, &CQFilterBox::FilterChanged, this, [this] {
        m_Rows.SetFilter(*m_pTree, m_pFilter->GetFilter());
        Refresh();
    });
    // The order of the pages matters: ShowGrid uses its bool as the index, so the list must be 0
    // and the grid 1.
    m_pPages = new QStackedLayout;
    m_pPages->addWidget(m_pList = new CQStatsListView(m_Rows));
    m_pPages->addWidget(m_pGrid = new CQStatsGridView(m_Rows));
    layout->addLayout(m_pPages, 1);
    connect(m_pList, &CQStatsListView::SortClicked, this, &CQAssetStatsDialog::SortBy);
    connect(m_pGrid, &CQStatsGridView::SortChosen, this, &CQAssetStatsDialog::SortBy);
    connect(m_pList, &CQStatsListView::MenuRequested, this, &CQAssetStatsDialog::ShowMenu);
    // The grid passes no row; -1 makes ShowMenu ask it for its selection.
    connect(m_pGrid, &CQStatsGridView::MenuRequested, this, [this] { ShowMenu(-1); });
    connect(m_pList, &CQStatsListView::ArrowClicked, this, [this](int row) {
        m_Rows.Toggle(row);
        m_Rows.Update(*m_pTree);
        Refresh();
    });
    Refresh(true);
    // Begin may open a message box or close the window, neither of which belongs in a constructor.
    // Queued, it runs from the event loop, once the caller has had the chance to show the window.
    QMetaObject::invokeMethod(this, &CQAssetStatsDialog::Begin, Qt::QueuedConnection);
}

QWidget* CQAssetStatsDialog::CreateHead() {
    m_pKindButton = new QPushButton(tr("Material Data"));
    m_pKindButton->setMinimumWidth(150);
    auto* title = new QLabel(tr("Statistics"));
    QFont font = title->font();
    font.setPixelSize(18);
    font.setBold(true);
    title->setFont(font);
    m_pResumeButton = new QPushButton(tr("Resume Loading"));
    m_pResumeButton->hide();
    connect(m_pResumeButton, &QPushButton::clicked, this, &CQAssetStatsDialog::LoadStep);

    auto *details = new QRadioButton(tr("details list")), *grid = new QRadioButton(tr("thumbnail grid"));
    details->setChecked(true);
    // The two buttons exclude each other once they share a parent, so the signal of this one tells
    // of a change in either direction.
    connect(grid, &QRadioButton::toggled, this, &CQAssetStatsDialog::ShowGrid);
    m_pZoomLabel = new QLabel;
    // Reserves the width of the text that ShowGrid puts in and takes out, so that the head doesn't
    // shift.
    m_pZoomLabel->setMinimumWidth(m_pZoomLabel->fontMetrics().horizontalAdvance(tr("Thumbnail Size:")));
    m_pZoomSlider = new QSlider(Qt::Horizontal);
    m_pZoomSlider->setRange(0, 3);
    m_pZoomSlider->setPageStep(1);
    // The value is set before the signal is connected: the slot uses m_pGrid, which the
    // constructor creates only after this head.
    m_pZoomSlider->setValue(1);
    m_pZoomSlider->setTickPosition(QSlider::TicksBelow);
    m_pZoomSlider->setMaximumWidth(100);
    m_pZoomSlider->setEnabled(false);
    connect(m_pZoomSlider, &QSlider::valueChanged, this, [this](int step) { m_pGrid->SetZoom(step); });

    auto* head = new QWidget;
    auto* layout = new QHBoxLayout(head);
    layout->setContentsMargins(20, 5, 20, 0);
    layout->addWidget(m_pKindButton);
    layout->addStretch();
    layout->addWidget(title);
    layout->addStretch();
    for (QWidget* widget : std::initializer_list<QWidget*>{m_pResumeButton, details, grid, m_pZoomLabel, m_pZoomSlider})
        layout->addWidget(widget);
    return head;
}

// --- Reading the assets ---------------------------------------------------------------------------------

void CQAssetStatsDialog::Begin() {
    if (!m_pAsset) return; // the window stays empty
    // Without a root there is nothing to read, so the window closes after the message, and the
    // return keeps LoadStep from starting.
    if (!m_pTree->GetRoot()) {
        ShowMessageBox(this,
                       QMessageBox::Information,
                       tr("Asset Statistics"),
                       tr("There are no statistics for %1.").arg(m_pAsset->GetName()));
        close();
        return;
    }
    const char* path = m_pAsset->GetFilePath(true);
    // An empty path counts as missing too. This is only a notice; the reading goes on afterwards.
    if (!*path || !g_pFullFileSystem->FileExists(path))
        ShowMessageBox(this,
                       QMessageBox::Information,
                       tr("Missing content source file"),
                       tr("<h3>Note: The source file for this asset (%1) is missing.<br>\n  </h3> ")
                           .arg(QString(m_pAsset->GetName()).toHtmlEscaped()));
    // The message box may have been open for long, so the host is checked again before the reading
    // starts.
    if (!IsHostGone()) LoadStep();
}

// Reads for one slice of 0.05 seconds and queues the next, so that input and painting get their
// turn in between. The resume button comes in here as well; the tree still has what was read
// before, and the work goes on from there.
void CQAssetStatsDialog::LoadStep() {
    static constexpr double kSliceSeconds = 0.05;
    const ToolsStallMonitorScope monitor("Loading Assets for Stats", std::chrono::seconds(5));
    m_pResumeButton->hide();
    if (!m_pProgress) m_pProgress = std::make_unique<CProgressThread>("Loading Assets for Stats");
    // When no node is left, the progress keeps its last text. The total is the number of nodes
    // known so far.
    if (const CStats_Base* next = m_pTree->GetNextNode()) {
        m_pProgress->SetDetail(next->GetShortName());
        m_pProgress->SetCounts(std::max(m_pTree->GetGatheredCount(), 1), int(m_pTree->GetNodes().size()));
    }
    // A stop is noticed between slices, so a request made during Load takes effect at the next
    // step.
    if (m_pProgress->IsStopRequested()) return FinishLoading(true);
    if (m_pTree->Load(kSliceSeconds)) return FinishLoading(false);
    QMetaObject::invokeMethod(this, &CQAssetStatsDialog::LoadStep, Qt::QueuedConnection);
}

void CQAssetStatsDialog::FinishLoading(bool isStopped) {
    // Dropped on each end, so that resuming makes a new one that doesn't carry the old request to
    // stop.
    m_pProgress = nullptr;
    {
        // This scope ends the wait cursor before the message box below opens.
        const WaitCursor wait;
        // Comes before the rows are filled, so that they show the new totals. After a stop these
        // cover only what has been read.
        m_pTree->ComputeTotals();
        CreateKindMenu();
        // CreateKindMenu calls ShowKind just the first time, so after a resume it is this call
        // that brings the new nodes into the rows.
        m_Rows.SetFilter(*m_pTree, m_pFilter->GetFilter());
        Refresh(true);
    }
    m_pResumeButton->setVisible(isStopped);
    if (isStopped)
        ShowMessageBox(
            this, QMessageBox::Information, tr("Load Interrupted"), tr("The load was interrupted by user request."));
}

void CQAssetStatsDialog::CreateKindMenu() {
    const auto hasKind = [&](StatsKind kind) {
        return std::ranges::any_of(m_pTree->GetNodes(), [&](const auto& stats) { return stats->kind == kind; });
    };
    // Has to be asked before the menu is deleted and replaced: a button without one means that
    // nothing has been chosen yet.
    const bool isFirst = !m_pKindButton->menu();
    delete m_pKindButton->menu(); // there may be more to choose from after a break
    auto* menu = new QMenu(this);
    // The action keeps a reference to the entry, which is fine because kLists is static and
    // outlives the loop.
    for (const auto& list : kLists)
        if (hasKind(list.kind))
            connect(menu->addAction(GetImageCache().GetIcon("game:tools/images/common/browse_sm.png"), tr(list.action)),
                    &QAction::triggered,
                    this,
                    [this, &list] { ShowKind(list.kind); });
    m_pKindButton->setMenu(menu);
    // A model opens with its model data; another asset opens with materials, or with textures if
    // it has no materials. After a resume the user's choice is left alone.
    if (isFirst)
        ShowKind(m_pTree->GetRoot()->kind == StatsKind::Model ? StatsKind::Model
                 : hasKind(StatsKind::Material)               ? StatsKind::Material
                                                              : StatsKind::Texture);
}

// --- What is shown --------------------------------------------------------------------------------------

void CQAssetStatsDialog::ShowKind(StatsKind kind) {
    // Choosing the same kind again changes nothing, so the column that the user sorts by is kept.
    if (kind == m_Rows.kind) return;
    m_Rows.kind = kind;
    // The old column may be one that is blank for the new kind, such as the shader for meshes, so
    // sorting goes back to memory.
    m_Rows.sortColumn = kStatsMemoryColumn;
    m_pKindButton->setText(tr(std::ranges::find(kLists, kind, &std::remove_cvref_t<decltype(kLists[0])>::kind)->title));
    m_Rows.SetFilter(*m_pTree, m_pFilter->GetFilter());
    Refresh(true);
}

void CQAssetStatsDialog::ShowGrid(bool isGrid) {
    m_pZoomSlider->setEnabled(isGrid);
    m_pZoomLabel->setText(isGrid ? tr("Thumbnail Size:") : "");
    m_pPages->setCurrentIndex(isGrid);
}

// Serves the heads of the list and the choice in the grid alike, so both show the same order.
void CQAssetStatsDialog::SortBy(int column) {
    m_Rows.SortBy(column);
    m_Rows.Update(*m_pTree);
    Refresh();
    m_pList->scrollToTop();
}

void CQAssetStatsDialog::Refresh(bool resizeColumns) {
    m_pList->Refresh(resizeColumns);
    m_pGrid->Refresh();
}

void CQAssetStatsDialog::ShowMenu(int row) {
    const std::vector<CStats_Base*> selected =
        row < 0 ? m_pGrid->GetSelected() : std::vector{m_Rows.GetRows()[row].stats};
    // A click in the grid with nothing selected ends here, before selected[0] is read.
    if (selected.empty()) return;
    CStats_Base& stats = *selected[0];
    QMenu menu;
    const auto add = [&](const char* icon, const QString& text, const auto& action) {
        connect(menu.addAction(GetImageCache().GetIcon(icon), text), &QAction::triggered, this, action);
    };
    const QString title =
        selected.size() > 1 ? tr("Multiple Files") : QString::fromStdString(K_UnqualifiedFileName(stats.name));
    menu.addAction(GetImageCache().GetIcon("game:tools/images/common/document_sm.png"), title)->setEnabled(false);
    menu.addSeparator();
    // For several nodes there are only the asset browser's actions, and nodes without an asset are
    // left out of them.
    if (selected.size() > 1) {
        menu.addAction(tr("Select a single object for additional options."))->setEnabled(false);
        CUtlVector<IAsset*> assets;
        for (const CStats_Base* each : selected)
            if (each->asset) assets.push_back(each->asset);
        AddBrowserActions(menu, assets);
        const NestedLoop loop(this, &menu);
        menu.exec(QCursor::pos());
        return;
    }
    const auto addExpand = [&](const char* icon, const QString& text, bool isTowardsUsers) {
        const StatsRows::Expansion_t& now = *m_Rows.GetRows()[row].expansion;
        // An entry is left out when it would change nothing: the row is already expanded that way,
        // or has no nodes there.
        const bool isThere = now.isExpanded && now.isTowardsUsers == isTowardsUsers;
        if (isThere || (isTowardsUsers ? stats.parents : stats.children).empty()) return;
        // The row and the direction are copied, as the parameters of addExpand are gone by the
        // time the entry is chosen.
        add(icon, text, [=, this, &stats] {
            // The list may have changed under the open menu, while assets are read.
            if (row >= int(m_Rows.GetRows().size()) || m_Rows.GetRows()[row].stats != &stats) return;
            m_Rows.Expand(row, isTowardsUsers);
            m_Rows.Update(*m_pTree);
            Refresh();
        });
    };
    // addExpand looks up the row by its index, so it can't be used for the grid's -1.
    if (row >= 0) {
        addExpand("game:tools/images/common/dropdown_menu_up.png", tr("Expand Parents"), true);
        addExpand("game:tools/images/common/dropdown_menu.png", tr("Expand Children"), false);
        menu.addSeparator();
    }
    // Capturing by reference is enough, since the entry is triggered inside menu.exec while this
    // function still runs. The graph gets its own share of the tree and so can outlive this
    // window.
    add("game:tools/images/common/curve_tangent_spline.png", tr("Dependency Graph"), [&] {
        OpenWindow(new CQStatsGraph(m_pTree, stats));
    });
    AddStatsActions(menu, stats);
    const NestedLoop loop(this, &menu);
    menu.exec(QCursor::pos());
}
