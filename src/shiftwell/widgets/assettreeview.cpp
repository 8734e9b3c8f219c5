/*
 * Shows a tree of assets from which files can be dragged, and builds its context menu. A request
 * for the menu passes the index under the mouse to FillMenu, which looks up the selected assets,
 * or the one at the index, and adds their actions, the switch for full names and the commands to
 * expand and collapse.
 */
#include "shiftwell/widgets/assettreeview.h"

#include "copyrename/nestedloop.h"
#include "iface/assetbrowser.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/widgets/assettreemodel.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QMouseEvent>

CQCombinedAssetTree::CQCombinedAssetTree(CQAssetTreeModel* model, int countsWidth, QWidget* parent)
    : QTreeView(parent), m_pModel(model) {
    setModel(model);
    setVerticalScrollMode(ScrollPerPixel);
    setAlternatingRowColors(true);
    setDragDropMode(DragOnly);
    setSelectionMode(ExtendedSelection);
    setTextElideMode(Qt::ElideLeft);
    setUniformRowHeights(true); // else every row is measured
    const int widths[] = {450, countsWidth, 100, 10};
    for (int column = 0; column < 4; ++column) setColumnWidth(column, widths[column]);
}

void CQCombinedAssetTree::mousePressEvent(QMouseEvent* event) {
    // A left press outside the rows just clears the selection; other presses there still reach the
    // base class.
    if (event->button() == Qt::LeftButton && !indexAt(event->pos()).isValid())
        clearSelection();
    else
        QTreeView::mousePressEvent(event);
}

CUtlVector<IAsset*> CQCombinedAssetTree::GetSelectedAssets(const QModelIndex& index) const {
    QModelIndexList rows = selectionModel()->selectedRows();
    if (rows.isEmpty() && index.isValid()) rows += index;
    CUtlVector<IAsset*> assets;
    for (const QModelIndex& row : rows)
        if (const AssetTreeNode_t& node = m_pModel->GetNode(row); node.kind == AssetTreeNode_t::File)
            if (IAsset* asset = g_pAssetSystem->FindAsset(node.name.c_str())) assets.push_back(asset);
    return assets;
}

void CQCombinedAssetTree::FillMenu(QMenu* menu, const QModelIndex& index) {
    const auto addNote = [&](const QString& text) {
        // A disabled action serves as a plain line of text.
        menu->addAction(text)->setEnabled(false);
        menu->addSeparator();
    };
    const CUtlVector<IAsset*> assets = GetSelectedAssets(index);
    if (!assets.empty() && g_pAssetBrowserSystem) {
        g_pAssetBrowserSystem->AddAssetActions(menu, assets);
        menu->addSeparator();
        addNote(" ");
    }
    addNote(tr("Hierarchy Commands:"));
    const bool areShown = m_pModel->AreFullNamesShown();
    addNote(areShown         ? tr("Showing full asset paths")
            : assets.empty() ? tr("Only showing leaf names of assets")
                             : tr("Showing leaf name of: %1").arg(assets.front()->GetName()));
    // The state is captured by value when the menu is filled, so the action does what its text
    // says.
    menu->addAction(areShown ? tr("Only show asset leaf names") : tr("Show full asset paths"),
                    [=, this] { m_pModel->ShowFullNames(!areShown); });
    menu->addSeparator();

    const AssetTreeNode_t& node = m_pModel->GetNode(index);
    if (index.isValid() && node.kind != AssetTreeNode_t::File) {
        // The persistent index follows its row if the model changes while the menu is open.
        menu->addAction(tr("Expand %1 recursively").arg(node.name.c_str()),
                        [this, row = QPersistentModelIndex(index)] { expandRecursively(row); });
        menu->addSeparator();
    }
    menu->addAction(tr("Expand all folders"), this, &QTreeView::expandAll);
    menu->addAction(tr("Collapse all folders"), this, &QTreeView::collapseAll);
}

void CQCombinedAssetTree::contextMenuEvent(QContextMenuEvent* event) {
    QMenu menu;
    // The model gives children to column 0 only, so a click in another column is moved there
    // before it is used to expand a folder.
    FillMenu(&menu, indexAt(event->pos()).siblingAtColumn(0));
    const NestedLoop loop(this, &menu);
    menu.exec(event->globalPos());
}
