/*
 * Shows the graph of what uses an asset, and keeps the path from the map or model that the user
 * clicks down to that asset. A click goes to Choose, which finds the path, and on to Rebuild,
 * which colours the graph anew. The dialog puts a prompt and buttons around this view and hands
 * out its path.
 */
#include "shiftwell/statistics/statsselectdialog.h"

#include "morv0/text.h"
#include "shiftwell/widgets/openwindows.h"

#include <algorithm>
#include <QDialogButtonBox>
#include <QLabel>
#include <QMouseEvent>
#include <QTimer>
#include <QVBoxLayout>

static constexpr QRgb kPlain = 0xffffffff, kPlainLink = 0xffc8c8c8, kCandidate = 0xffffff00, kChosen = 0xff00ff00;

CQStatsSelect::CQStatsSelect(CStats_Base& stats, StatsKind kind)
    : CQAssetGraphView({18, 16, 14, 12, 10, 8}, 150), m_Stats(stats), m_Kind(kind),
      // A map may be a part of another one, which can be chosen as well.
      m_Graph(MakeStatsGraph(stats, [](const CStats_Base&) { return false; })) {
    if (kind == StatsKind::Model)
        m_Graph = MakeStatsGraph(stats, [](const CStats_Base& user) { return user.kind == StatsKind::Model; });
    setMinimumSize(386, 386);
    Rebuild();
}

void CQStatsSelect::Rebuild() {
    const auto getColor = [&](const CStats_Base* stats) {
        // The asset itself is green from the start. Candidates are yellow only until one is
        // chosen; then its path is green and the others turn plain.
        const bool isChosen = std::ranges::find(m_ChosenPath, stats) != m_ChosenPath.end();
        if (isChosen || stats == &m_Stats) return kChosen;
        return m_ChosenPath.empty() && stats->kind == m_Kind ? kCandidate : kPlain;
    };
    // boxes[i] belongs to nodes[i]. mousePressEvent relies on the same order to get from a box to
    // its asset.
    for (size_t i = 0; i < m_Graph.nodes.size(); ++i) m_Graph.boxes[i].look.fill = getColor(m_Graph.nodes[i]);
    for (GraphLink_t& link : m_Graph.links) {
        const QRgb color = getColor(m_Graph.nodes[link.ends.from]);
        link.color = color == kPlain ? kPlainLink : color;
    }
    ShowGraph(m_Graph);
    AddCaption(QString::fromStdString(m_Stats.name), 8);
}

void CQStatsSelect::Choose(CStats_Base& user) {
    // Choosing something of another kind clears the path, so the candidates turn yellow again.
    m_ChosenPath = user.kind == m_Kind ? FindStatsPath(user, m_Stats) : std::vector<CStats_Base*>();
    Rebuild();
}

void CQStatsSelect::ZoomToCandidate() {
    const auto candidate = std::ranges::find(m_Graph.nodes, m_Kind, &CStats_Base::kind);
    // The first node of the kind is taken, so the order of the graph decides which one that is.
    // Without any, box 0 is shown.
    ZoomToBox(candidate == m_Graph.nodes.end() ? 0 : int(candidate - m_Graph.nodes.begin()));
}

void CQStatsSelect::mousePressEvent(QMouseEvent* event) {
    CQAssetGraphView::mousePressEvent(event);
    // A click beside the boxes leaves the choice as it is.
    if (const CQAssetGraphItem* item = ItemAt(event->pos())) Choose(*m_Graph.nodes[item->m_nBox]);
}

CQStatsSelectDialog::CQStatsSelectDialog(CStats_Base& stats, StatsKind kind)
    : m_pSelect(new CQStatsSelect(stats, kind)) {
    setWindowTitle(tr("Select For Preview of: %1").arg(K_UnqualifiedFileName(stats.name).c_str()));
    auto* prompt =
        new QLabel(kind == StatsKind::Model ? tr("Multiple models contain the asset, Select Model for Preview:")
                                            : tr("Multiple maps contain the asset, Select Map for Preview:"));
    QFont font = prompt->font();
    font.setPixelSize(26);
    prompt->setFont(font);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(prompt);
    // The view was made without a parent. Through the layout it becomes a child of the dialog,
    // which deletes it.
    layout->addWidget(m_pSelect, 1);
    layout->addWidget(buttons);
    resize(1300, 700);
    FitToScreen(*this);
    // With m_pSelect as its context the call is dropped if the view is destroyed before the timer
    // fires.
    QTimer::singleShot(0, m_pSelect, [this] { m_pSelect->ZoomToCandidate(); }); // once the window has its size
}
