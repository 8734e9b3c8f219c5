/*
 * Shows the rows of the statistics as preview pictures with texts, below a button for the sort
 * order. The grid asks CQStatsGridView for a panel by row index and hands it back later; such
 * panels are hidden and kept, so that their previews can be used again. Sorting isn't done here:
 * the chosen column goes out as a signal, and Refresh then shows the rows as they have become. The
 * rows are only referenced, so they have to outlive the view.
 */
#include "shiftwell/statistics/statsgridview.h"

#include "copyrename/nestedloop.h"
#include "iface/assetpreview.h"
#include "iface/globals.h"

#include <algorithm>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>

static constexpr int kSizes[] = {80, 200, 300, 400}, kMargin = 20;

// --- A picture with its texts ---------------------------------------------------------------------------

class CQStatsGridPanel final : public QWidget, public UsesHost {
public:
    explicit CQStatsGridPanel(QWidget* parent) : QWidget(parent) {
        setObjectName("AssetGridPanel"); // for the host's style sheet
        // Without a preview system the panel still shows its texts, hence the checks for null
        // elsewhere.
        if (g_pAssetPreviewSystem) m_pPreview = g_pAssetPreviewSystem->CreateAssetPreview(this, true);
        if (m_pPreview) m_pPreview->SetShowName(false);
        // Clicks on the texts go through to the panel.
        for (QLabel** label : {&m_pSummary, &m_pName}) {
            *label = new QLabel(this);
            (*label)->setAttribute(Qt::WA_TransparentForMouseEvents);
        }
    }
    // Once the host has left, its preview system isn't called any more.
    ~CQStatsGridPanel() override {
        if (m_pPreview && !HasHostLeft()) g_pAssetPreviewSystem->DestroyAssetPreview(m_pPreview);
    }

    void Show(const CStats_Base* stats, int size) {
        m_nSize = size;
        // Geometry looks like its material.
        const CStats_Base* shown = stats && !stats->asset && !stats->children.empty() ? stats->children[0] : stats;
        // Comes before the return for null, so that an idle panel doesn't keep showing an asset.
        if (m_pPreview) m_pPreview->SetAsset(shown ? shown->asset : nullptr);
        if (!stats) return hide();
        m_pName->setText(QString::fromStdString(K_UnqualifiedFileName(stats->name)));
        m_pSummary->setText(QString::fromStdString(FormatStatsSummary(*stats)));
        Arrange();
        show();
    }

protected:
    void resizeEvent(QResizeEvent*) override { Arrange(); }

private:
    // With a size of 200 and a panel as wide, the picture is a square of 180 at (2, 2). The name
    // ends at 198, where the summary begins.
    void Arrange() {
        const int inner = m_nSize - kMargin;
        for (QLabel* label : {m_pSummary, m_pName}) label->setFixedWidth(inner);
        m_pName->move(4, width() - 2 - m_pName->sizeHint().height());
        m_pSummary->move(4, width() - 2);
        if (!m_pPreview) return;
        m_pPreview->GetWidget()->setFixedSize(inner, inner);
        m_pPreview->GetWidget()->move(2, 2);
    }

    IAssetPreview* m_pPreview = nullptr;
    QLabel *m_pSummary, *m_pName;
    int m_nSize = kSizes[1];
};

// --- The grid -------------------------------------------------------------------------------------------

CQStatsGridView::CQStatsGridView(const StatsRows& rows)
    : m_Rows(rows), m_pSortButton(new QPushButton), m_pGrid(new CQBaseGridView(this, this)) {
    auto* menu = new QMenu(this);
    for (int column = 0; column < kStatsColumnCount; ++column)
        connect(menu->addAction(g_StatsColumns[column].longName), &QAction::triggered, this, [=, this] {
            emit SortChosen(column);
        });
    m_pSortButton->setMenu(menu);
    m_pSortButton->setMinimumWidth(150);
    connect(m_pGrid, &CQBaseGridView::RightClick, this, &CQStatsGridView::MenuRequested);

    auto* line = new QHBoxLayout;
    line->addWidget(new QLabel(tr("Sort by:")));
    line->addWidget(m_pSortButton);
    line->addStretch();
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(line);
    layout->addWidget(m_pGrid, 1);
}

// The grid gives its panels back while this is still there.
CQStatsGridView::~CQStatsGridView() { delete m_pGrid; }

void CQStatsGridView::Refresh() {
    m_pSortButton->setText(QString(g_StatsColumns[m_Rows.sortColumn].longName) + (m_Rows.isAscending ? "▲" : "▼"));
    m_pGrid->Reset();
}

// The step is an index into kSizes and isn't checked; step 2 gives panels of 300. It is stored
// first because CreateWidget reads it for panels that the grid asks for from then on.
void CQStatsGridView::SetZoom(int step) {
    m_nZoom = step;
    m_pGrid->SetPanelSize(kSizes[step], kSizes[step]);
}

// The indices are sorted since the selection needn't be in row order. They refer to the current
// rows, so ask before the rows change.
std::vector<CStats_Base*> CQStatsGridView::GetSelected() const {
    std::vector<int> indices(m_pGrid->GetSelected().begin(), m_pGrid->GetSelected().end());
    std::ranges::sort(indices);
    std::vector<CStats_Base*> selected;
    for (const int index : indices) selected.push_back(m_Rows.GetRows()[index].stats);
    return selected;
}

// Makes a panel only when none is idle. The viewport is its parent and deletes it, so m_IdlePanels
// owns nothing; SetParentWidget has to be called before this.
QWidget* CQStatsGridView::CreateWidget(int index) {
    if (m_IdlePanels.empty()) m_IdlePanels.push_back(new CQStatsGridPanel(m_pViewport));
    CQStatsGridPanel* panel = m_IdlePanels.back();
    m_IdlePanels.pop_back();
    panel->Show(m_Rows.GetRows()[index].stats, kSizes[m_nZoom]);
    return panel;
}

// The cast holds because the grid returns only what CreateWidget gave it. Showing null hides the
// panel until its next use.
void CQStatsGridView::ReleaseWidget(QWidget* widget) {
    auto* panel = static_cast<CQStatsGridPanel*>(widget);
    panel->Show(nullptr, kSizes[m_nZoom]);
    m_IdlePanels.push_back(panel);
}
