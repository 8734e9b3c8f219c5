/*
 * Shows the assets in a table that can be searched, sorted and selected from. AssetTableModel
 * holds the rows, SearchFilter hides and sorts them, and the tree view shows the result, so row
 * numbers of the view must be mapped to the source before the model is asked. News of changed
 * files may come on any thread; it is gathered by a flag, queued to the list's own thread and ends
 * in ReadAssets, which carries the selection over the reset of the model.
 */
#include "standin_ui/assetlist.h"

#include "morv0/text.h"

#include <algorithm>
#include <map>
#include <QAbstractTableModel>
#include <QHeaderView>
#include <QIcon>
#include <QLabel>
#include <QLineEdit>
#include <QShortcut>
#include <QSortFilterProxyModel>
#include <QTimer>
#include <QTreeView>
#include <QVBoxLayout>
#include <unordered_set>

// Rows are assets.
class AssetTableModel : public QAbstractTableModel {
public:
    // The order is that of the names in headerData. ColumnCount stays last, as it sizes the ranks
    // and ends the loops over columns.
    enum Column { Name, Type, Folder, Mod, ColumnCount };

    AssetTableModel(IAssetSystem& assets, const CUtlVector<const AssetType_t*>& types, QObject* parent)
        : QAbstractTableModel(parent), m_Assets(assets), m_Types(types) {
        Refresh();
    }

    // False when it holds the same assets as before. What it says of them never changes.
    bool Refresh() {
        CUtlVector<IAsset*> rows;
        m_Assets.GetAllAssets(&rows);
        if (!m_Types.empty())
            std::erase_if(rows, [&](const IAsset* asset) { return !m_Types.HasElement(asset->GetAssetType()); });
        // The same pointers in the same order need no reset, which would cost the view its
        // selection.
        if (rows == m_Rows) return false;
        beginResetModel();
        m_Rows = std::move(rows);
        // Must happen before endResetModel: the filter then sorts again and asks for ranks, and
        // old ones would belong to other rows.
        for (std::vector<int>& ranks : m_Ranks) ranks.clear();
        endResetModel();
        return true;
    }

    IAsset* At(int row) const { return m_Rows[size_t(row)]; }
    QModelIndex Find(const IAsset* asset) const {
        const int row = m_Rows.Find(asset);
        return row < 0 ? QModelIndex() : index(row, 0);
    }

    // Assets have no children, so the table is flat.
    int rowCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : m_Rows.Count(); }
    int columnCount(const QModelIndex& = {}) const override { return ColumnCount; }

    QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
        static const char* const names[] = {"Name", "Type", "Folder", "Mod"};
        return orientation == Qt::Horizontal && role == Qt::DisplayRole ? QVariant(names[section]) : QVariant();
    }

    // Needs a valid index. A type may be null, which leaves out the icon and the type's name.
    QVariant data(const QModelIndex& index, int role) const override {
        const IAsset* asset = At(index.row());
        const AssetType_t* type = asset->GetAssetType();
        if (role == Qt::DecorationRole && index.column() == Name && type) return Icon(type->icon);
        if (role == Qt::ToolTipRole) return QString(asset->GetName(false));
        if (role != Qt::DisplayRole) return {};
        switch (index.column()) {
        case Name: return QString(asset->GetDisplayName());
        case Type: return QString(type ? type->name : "");
        case Folder: return QString::fromStdString(GetFileFolder(asset->GetName(false)));
        default: break;
        }
        // Reached for the Mod column. The -1 stays if GetModIndex sets nothing.
        int mod = -1;
        asset->GetModIndex(&mod);
        return QString(m_Assets.GetModName(mod));
    }

    // Where a row stands when they are sorted by this column. To make texts for each comparison would take a second for
    // 100,000 assets, whenever a search ends.
    int GetRank(int row, int column) const {
        std::vector<int>& ranks = m_Ranks[column];
        // Empty means not made yet, or cleared by Refresh.
        if (ranks.empty()) ranks = RankRows(column);
        return ranks[size_t(row)];
    }

private:
    // Sorts the texts once and numbers them, with equal texts sharing a number. For rows "b", "A",
    // "a" the sorted order is A, a, b, and the ranks by row are 1, 0, 0. The first in order keeps
    // the 0 that the vector starts with.
    std::vector<int> RankRows(int column) const {
        std::vector<std::pair<QString, int>> texts; // and their rows
        for (int row = 0; row < m_Rows.Count(); ++row)
            texts.emplace_back(data(index(row, column), Qt::DisplayRole).toString(), row);
        const auto isLess = [](const auto& a, const auto& b) {
            return a.first.compare(b.first, Qt::CaseInsensitive) < 0;
        };
        std::ranges::sort(texts, isLess);
        std::vector<int> ranks(texts.size());
        for (size_t i = 1; i < texts.size(); ++i)
            ranks[texts[i].second] = ranks[texts[i - 1].second] + isLess(texts[i - 1], texts[i]);
        return ranks;
    }

    // The view asks for icons whenever it paints, so each is loaded once per name and then shared.
    QIcon Icon(const char* name) const {
        auto [place, isNew] = m_Icons.try_emplace(name);
        if (isNew) {
            place->second = QIcon(name);
            place->second.addFile(name, {}, QIcon::Selected); // keeps its colours
        }
        return place->second;
    }

    IAssetSystem& m_Assets;
    CUtlVector<const AssetType_t*> m_Types;
    CUtlVector<IAsset*> m_Rows;
    mutable std::map<std::string, QIcon> m_Icons;
    mutable std::vector<int> m_Ranks[ColumnCount]; // made when they are first asked for
};

namespace {

// Lets assets through whose name holds every word of the search.
class SearchFilter : public QSortFilterProxyModel {
public:
    using QSortFilterProxyModel::QSortFilterProxyModel;

    // Lower-cases the text and cuts it at spaces and tabs. The filter is then applied again, while
    // the model's ranks stay valid.
    void SetSearchText(const QString& text) {
        m_Words = K_SplitString(LowerText(text.toStdString()), " \t");
        invalidateFilter();
    }

private:
    // The row is one of the source model. The comparison is exact and the words are lower-case, so
    // it relies on names being lower-case too. With no words, all rows pass.
    bool filterAcceptsRow(int row, const QModelIndex&) const override {
        const std::string_view name = static_cast<AssetTableModel*>(sourceModel())->At(row)->GetName();
        return std::ranges::all_of(m_Words, [&](const CUtlString& word) { return name.find(word) != name.npos; });
    }

    // Both indexes belong to the source model. Comparing two numbers keeps sorting fast, however
    // long the texts are.
    bool lessThan(const QModelIndex& left, const QModelIndex& right) const override {
        const auto* assets = static_cast<AssetTableModel*>(sourceModel());
        return assets->GetRank(left.row(), left.column()) < assets->GetRank(right.row(), right.column());
    }

    std::vector<CUtlString> m_Words;
};

} // namespace

AssetList::AssetList(IAssetSystem& assets, const CUtlVector<const AssetType_t*>& types, QWidget* parent)
    : QWidget(parent), m_Assets(assets), m_pModel(new AssetTableModel(assets, types, this)),
      m_pFilter(new SearchFilter(this)), m_pSearch(new QLineEdit), m_pView(new QTreeView), m_pCount(new QLabel) {
    m_pFilter->setSourceModel(m_pModel);
    m_pFilter->setSortCaseSensitivity(Qt::CaseInsensitive);

    m_pSearch->setPlaceholderText(tr("Search by name or folder"));
    m_pSearch->setClearButtonEnabled(true);

    m_pView->setModel(m_pFilter);
    m_pView->setRootIsDecorated(false);
    m_pView->setUniformRowHeights(true);
    m_pView->setAlternatingRowColors(true);
    m_pView->setSortingEnabled(true);
    m_pView->sortByColumn(AssetTableModel::Name, Qt::AscendingOrder);
    m_pView->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_pView->setContextMenuPolicy(Qt::CustomContextMenu);
    // With characters of 7 pixels on average this is 280, and a column gets at most 280 + 24 =
    // 304.
    const int widest = 40 * fontMetrics().averageCharWidth(); // one long name must not push the others out of sight
    for (int column = 0; column < AssetTableModel::ColumnCount; ++column) {
        m_pView->resizeColumnToContents(column);
        m_pView->setColumnWidth(column, std::min(m_pView->columnWidth(column), widest) + 24);
    }

    // The layout makes the widgets children of this one, which therefore deletes them.
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_pSearch);
    layout->addWidget(m_pView);
    layout->addWidget(m_pCount);

    connect(m_pSearch, &QLineEdit::textChanged, this, &AssetList::SetSearchText);
    auto* down = new QShortcut(Qt::Key_Down, m_pSearch);
    // Down acts this way only while the search field has the focus; in the list it keeps moving
    // the selection.
    down->setContext(Qt::WidgetShortcut);
    connect(down, &QShortcut::activated, this, [this] {
        if (!m_pView->selectionModel()->hasSelection()) m_pView->setCurrentIndex(m_pFilter->index(0, 0));
        m_pView->setFocus();
    });
    connect(m_pView, &QTreeView::activated, this, &AssetList::AssetActivated);
    connect(m_pView, &QTreeView::customContextMenuRequested, this, [this](const QPoint& position) {
        if (m_pView->indexAt(position).isValid()) emit MenuRequested(m_pView->viewport()->mapToGlobal(position));
    });
    // setModel creates the selection model, so this connection has to come after it.
    connect(m_pView->selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        UpdateCount();
        emit SelectionChanged();
    });
    UpdateCount();
    // Comes last, because a notice may arrive on another thread as soon as the list is registered.
    m_Assets.AddAssetFileListener(this);
}

AssetList::~AssetList() { m_Assets.RemoveAssetFileListener(this); }

// The selection model's own list looks for each row in all ranges, which takes seconds for thousands of scattered ones.
std::set<int> AssetList::SelectedRows() const {
    // Rows as the filter numbers them. The set sorts them and drops duplicates.
    std::set<int> rows;
    for (const QItemSelectionRange& range : m_pView->selectionModel()->selection())
        for (int row = range.top(); row <= range.bottom(); ++row) rows.insert(row);
    return rows;
}

CUtlVector<IAsset*> AssetList::SelectedAssets() const {
    CUtlVector<IAsset*> assets;
    for (const int row : SelectedRows())
        assets.push_back(m_pModel->At(m_pFilter->mapToSource(m_pFilter->index(row, 0)).row()));
    return assets;
}

// An asset that the search hides becomes visible by clearing the search. That also happens when
// just one row is shown, so that the asset appears among its neighbours. An asset that the model
// lacks gives an invalid index, and nothing is scrolled.
void AssetList::SelectAsset(IAsset* asset) {
    const QModelIndex source = m_pModel->Find(asset);
    if (source.isValid() && (!m_pFilter->mapFromSource(source).isValid() || m_pFilter->rowCount() == 1))
        m_pSearch->clear();
    // Mapped again, because clearing the field has already run SetSearchText through textChanged
    // and changed the rows.
    const QModelIndex row = m_pFilter->mapFromSource(source);
    m_pView->setCurrentIndex(row);
    if (row.isValid()) m_pView->scrollTo(row, QAbstractItemView::PositionAtCenter);
}

// Before it is shown the view may not have its final size, so an earlier scroll to the centre
// can't be relied on.
void AssetList::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    const std::set<int> rows = SelectedRows();
    if (!rows.empty()) m_pView->scrollTo(m_pFilter->index(*rows.begin(), 0), QAbstractItemView::PositionAtCenter);
}

void AssetList::SetSearchText(const QString& text) {
    // When the text differs, this emits textChanged and calls this method once more. There the
    // text is already the same, so no further signal follows and the recursion ends.
    m_pSearch->setText(text);
    static_cast<SearchFilter*>(m_pFilter)->SetSearchText(text);
    UpdateCount();
}

void AssetList::SetPickOne(bool pickOne) {
    m_pView->setSelectionMode(pickOne ? QAbstractItemView::SingleSelection : QAbstractItemView::ExtendedSelection);
}

void AssetList::Refresh() {
    constexpr int kUnnoticed = 20; // milliseconds
    // Cleared before reading: a change that comes in meanwhile then queues another refresh and
    // isn't lost.
    m_bRefreshPending = false;
    QElapsedTimer timer;
    timer.start();
    ReadAssets();
    // A refresh of 15 ms asks for no pause, one of 500 ms for 2000, which leaves about four fifths
    // of the time to others. The pause counts from the end of the reading.
    m_nPause = timer.elapsed() < kUnnoticed ? 0 : 4 * timer.elapsed();
    m_LastRefresh.start();
}

// With a pause of 2000 ms and 700 gone since the last refresh, it waits another 1300. The first
// time there is nothing to wait for. While the timer runs the pending flag stays set, so further
// notices add no timers.
void AssetList::RefreshSoon() {
    const qint64 rest = m_LastRefresh.isValid() ? m_nPause - m_LastRefresh.elapsed() : 0;
    if (rest > 0)
        QTimer::singleShot(int(rest), this, &AssetList::Refresh);
    else
        Refresh();
}

void AssetList::ReadAssets() {
    // Taken before the model is refreshed, as its reset empties the selection. The old pointers
    // are only compared afterwards, not followed, since their assets may have gone.
    const CUtlVector<IAsset*> assets = SelectedAssets();
    const std::unordered_set<const IAsset*> selected(assets.begin(), assets.end());
    if (!m_pModel->Refresh()) return;

    // Neighbours are selected together: one range for each row would make the view slow.
    QItemSelection selection;
    const int count = selected.empty() ? 0 : m_pFilter->rowCount();
    const auto isSelected = [&](int row) {
        return row < count && selected.contains(m_pModel->At(m_pFilter->mapToSource(m_pFilter->index(row, 0)).row()));
    };
    // Each round finds one run of selected rows. With 1, 2 and 4 selected out of five, it adds 1
    // to 2 and then 4 to 4. The row that ends a run is known to be unselected and is skipped, and
    // isSelected stops at count.
    for (int row = 0, first = 0; row < count; first = ++row) {
        while (isSelected(row)) ++row;
        if (row > first)
            selection.select(m_pFilter->index(first, 0), m_pFilter->index(row - 1, AssetTableModel::ColumnCount - 1));
    }
    // Restoring at least one row emits selectionChanged by itself, and so SelectionChanged. The
    // count is still updated below for a list without selection.
    m_pView->selectionModel()->select(selection, QItemSelectionModel::Select);
    UpdateCount();
    if (selection.isEmpty() && !selected.empty()) emit SelectionChanged(); // the reset of a model doesn't tell
}

void AssetList::OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>&) {
    // exchange returns the old value, so the first of many notices queues a call and the others do
    // nothing until Refresh clears the flag. No widget is touched here, because this may be a
    // foreign thread.
    if (!m_bRefreshPending.exchange(true))
        QMetaObject::invokeMethod(this, &AssetList::RefreshSoon, Qt::QueuedConnection);
}

// Gives texts such as "2 of 3 assets, 1 selected"; parts that say nothing new are left out.
void AssetList::UpdateCount() {
    const int shown = m_pFilter->rowCount(), all = m_pModel->rowCount();
    QString text = shown == all ? tr("%1 assets").arg(all) : tr("%1 of %2 assets").arg(shown).arg(all);
    if (const size_t selected = SelectedRows().size()) text += tr(", %1 selected").arg(selected);
    m_pCount->setText(text);
}
