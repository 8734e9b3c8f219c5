/*
 * Shows the rows of the statistics as a table. The model reads each cell straight from the shared
 * rows and keeps just two results of its own: which kinds are shown, and the sum of texture memory
 * for the header. The view changes no rows; it turns clicks into signals, and whoever changes the
 * rows calls Refresh afterwards. That resets the model first and then sets the widths, because
 * columns that apply to none of the shown kinds shrink to a narrow strip.
 */
#include "shiftwell/statistics/statslistview.h"

#include "shiftwell/widgets/rowscrollbar.h"

#include <algorithm>
#include <QHeaderView>
#include <QMouseEvent>

static constexpr int kNarrowWidth = 25, kRowHeight = 18, kCellMargin = 5;

// --- The cells ------------------------------------------------------------------------------------------

void CQStatsModel::Refresh() {
    beginResetModel();
    // One bit for each kind, so a kind with the value 2 sets 4. The list's own kind is always in,
    // which keeps its columns wide even when there are no rows.
    m_nShownKinds = 1u << int(m_Rows.kind);
    std::vector<CStats_Base*> items;
    for (const StatsRows::Row_t& row : m_Rows.GetRows()) {
        m_nShownKinds |= 1u << int(row.stats->kind);
        // Rows with lines count for the kinds above, but not for the memory.
        if (row.lines.empty()) items.push_back(row.stats);
    }
    m_nTextureMemory = SumTextureMemory(items);
    endResetModel();
}

// Qt asks this for cells as well; a table has nothing below them, so a valid parent gives 0.
int CQStatsModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_Rows.GetRows().size());
}

int CQStatsModel::columnCount(const QModelIndex& parent) const { return parent.isValid() ? 0 : kStatsColumnCount; }

QVariant CQStatsModel::data(const QModelIndex& index, int role) const {
    const CStats_Base& stats = *m_Rows.GetRows()[index.row()].stats;
    const int column = index.column();
    const bool isText = column == 0 || column == kStatsColumnCount - 1;
    const std::string_view name = g_StatsColumns[column].longName;
    // Goes by the names in g_StatsColumns, line break included. If one is changed there, its cells
    // lose their emphasis without any error.
    const bool isStrong =
        stats.kind == StatsKind::Mesh && (name == "Triangles" || name == "Area" || name == "Texel\nDensity");
    switch (role) {
    case Qt::DisplayRole:
        return QString::fromStdString(column == 0 ? std::string(m_Rows.GetNameText(index.row()))
                                                  : g_StatsColumns[column].getText(stats));
    case Qt::ToolTipRole: return g_StatsColumns[column].toolTip;
    case Qt::TextAlignmentRole: return int((isText ? Qt::AlignLeft : Qt::AlignRight) | Qt::AlignVCenter);
    case Qt::BackgroundRole:
        // A match hides the stripes of alternating rows.
        if (m_Rows.IsMatch(stats, column)) return QColor(0, 70, 0);
        return index.row() % 2 == 0 ? QColor(50, 50, 50) : QColor(20, 20, 20);
    // Strong cells stay white even if the mesh is hidden; orange shows in the others.
    case Qt::ForegroundRole: return QColor(isStrong ? Qt::white : stats.isHidden ? QColor(255, 165, 0) : Qt::lightGray);
    case Qt::FontRole: {
        QFont font;
        font.setBold(isStrong);
        return font;
    }
    default: return {};
    }
}

QVariant CQStatsModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal) return {};
    const StatsColumn_t& column = g_StatsColumns[section];
    const bool isSorted = section == m_Rows.sortColumn;
    if (role == Qt::ToolTipRole) return column.toolTip;
    if (role == Qt::FontRole) {
        QFont font;
        font.setPixelSize(12);
        font.setBold(isSorted);
        return font;
    }
    if (role != Qt::DisplayRole) return {};
    QString text = IsWide(section) ? column.longName : column.shortName;
    if (section == 0) text += tr(" (Right click)");
    if (isSorted) text += m_Rows.isAscending ? "▲" : "▼";
    if (section == 0) text += QString(" - %1").arg(m_Rows.GetRows().size());
    // The sum is in bytes: 1572864 becomes "1.5MB", on a second line.
    if (section == kStatsMemoryColumn) text += QString("\n%1MB").arg(double(m_nTextureMemory) / 1024 / 1024, 0, 'f', 1);
    return text;
}

// --- The table ------------------------------------------------------------------------------------------

CQStatsListView::CQStatsListView(const StatsRows& rows) : m_Rows(rows), m_Model(rows) {
    setModel(&m_Model);
    setStyleSheet("QTableView { background-color: rgb(50, 50, 50); }"
                  "QHeaderView::section { background-color: rgb(0, 0, 90); color: rgb(220, 220, 220); }");
    setShowGrid(false);
    setWordWrap(false);
    setSelectionMode(NoSelection);
    setFocusPolicy(Qt::NoFocus);
    // The view takes ownership of the scroll bar.
    setVerticalScrollBar(new RowScrollBar);
    setVerticalScrollMode(ScrollPerItem);
    setHorizontalScrollMode(ScrollPerPixel);
    verticalHeader()->hide();
    verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    FitRowsToFont();
    // Otherwise the header's own minimum could keep narrowed columns wider than this.
    horizontalHeader()->setMinimumSectionSize(kNarrowWidth);
    horizontalHeader()->setFixedHeight(34);
    horizontalHeader()->setStretchLastSection(true);
    horizontalHeader()->setSectionsClickable(true);
    // sizeHintForColumn keeps to this limit too, so that Refresh needn't measure all of a long
    // list.
    horizontalHeader()->setResizeContentsPrecision(100); // the first rows tell enough
    connect(horizontalHeader(), &QHeaderView::sectionClicked, this, &CQStatsListView::SortClicked);
}

// A font 24 high gives rows of 24, while one of 12 keeps the 18 of kRowHeight.
void CQStatsListView::FitRowsToFont() {
    const int height = std::max(kRowHeight, fontMetrics().height());
    verticalHeader()->setMinimumSectionSize(height);
    verticalHeader()->setDefaultSectionSize(height);
}

void CQStatsListView::changeEvent(QEvent* event) {
    QTableView::changeEvent(event);
    if (event->type() == QEvent::FontChange) FitRowsToFont();
}

void CQStatsListView::Refresh(bool resizeColumns) {
    // Has to be read before the model is refreshed, since that replaces the shown kinds IsWide
    // goes by.
    std::array<bool, kStatsColumnCount> wasWide;
    for (int column = 0; column < kStatsColumnCount; ++column) wasWide[column] = m_Model.IsWide(column);
    m_Model.Refresh();
    // Widths that the user has chosen stay while the columns do.
    for (int column = 0; column < kStatsColumnCount; ++column) {
        if (!resizeColumns && wasWide[column] == m_Model.IsWide(column)) continue;
        const int wide = g_StatsColumns[column].width;
        // The first column takes its fixed width, however long the names are. Another with a width
        // of 40 and a content of 52 gets 62, with a margin on both sides.
        const int needed = column == 0 ? wide : sizeHintForColumn(column) + 2 * kCellMargin;
        setColumnWidth(column, m_Model.IsWide(column) ? std::max(wide, needed) : kNarrowWidth);
    }
}

void CQStatsListView::mousePressEvent(QMouseEvent* event) {
    const QModelIndex index = indexAt(event->pos());
    if (!index.isValid()) return;
    const QString name = QString::fromStdString(m_Rows.GetNameText(index.row()));
    // The arrow that isn't there gives -1, so the larger index is the one in the text. In "  ►
    // rock" that is 2, and the first three characters are measured to find where the arrow ends.
    const int arrow = std::max(name.indexOf("▼"), name.indexOf("►"));
    const int arrowEnd = visualRect(index).left() + kCellMargin + fontMetrics().horizontalAdvance(name.left(arrow + 1));
    // Left of the arrow's end counts as the arrow, indentation included. A right click there still
    // opens the menu, and other buttons do nothing. The base class isn't called, so it starts no
    // selection or drag.
    if (event->button() == Qt::LeftButton && index.column() == 0 && m_Rows.GetRows()[index.row()].isExpandable &&
        event->pos().x() < arrowEnd)
        emit ArrowClicked(index.row());
    else if (event->button() == Qt::LeftButton || event->button() == Qt::RightButton)
        emit MenuRequested(index.row());
}
