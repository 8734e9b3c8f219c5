/*
 * Answers a Qt view from a tree of nodes. Each valid index carries a pointer to its node, so no
 * search is needed, and an invalid index stands for the root, which has no row of its own. Names,
 * structure and drag data are made here, while counts and colours come from the derived class.
 */
#include "shiftwell/widgets/assettreemodel.h"

#include "morv0/text.h"

#include <QMimeData>
#include <QUrl>

const AssetTreeNode_t& CQAssetTreeModel::GetNode(const QModelIndex& index) const {
    return index.isValid() ? *static_cast<const AssetTreeNode_t*>(index.internalPointer()) : m_Tree.GetRoot();
}

void CQAssetTreeModel::ShowFullNames(bool areShown) {
    // Only texts change, not nodes, so the view just has to lay itself out again.
    emit layoutAboutToBeChanged();
    m_bFullNames = areShown;
    emit layoutChanged();
}

// --- Structure ---

QModelIndex CQAssetTreeModel::index(int row, int column, const QModelIndex& parent) const {
    // Keeps the row within the children, which are accessed without a check below.
    if (!hasIndex(row, column, parent)) return {};
    return createIndex(row, column, GetNode(parent).children[row].get());
}

QModelIndex CQAssetTreeModel::parent(const QModelIndex& index) const {
    AssetTreeNode_t* parent = GetNode(index).parent;
    // Nodes directly below the root answer an invalid index, which is how Qt marks the top level.
    return parent && parent->parent ? createIndex(parent->row, 0, parent) : QModelIndex();
}

int CQAssetTreeModel::rowCount(const QModelIndex& parent) const {
    // Only entries in column 0 have children; the other columns just show more about the same
    // node.
    return parent.column() > 0 ? 0 : int(GetNode(parent).children.size());
}

Qt::ItemFlags CQAssetTreeModel::flags(const QModelIndex& index) const {
    const bool isFile = index.isValid() && GetNode(index).kind == AssetTreeNode_t::File;
    return Qt::ItemIsSelectable | Qt::ItemIsEnabled | (isFile ? Qt::ItemIsDragEnabled : Qt::NoItemFlags);
}

// --- Content ---

QVariant CQAssetTreeModel::data(const QModelIndex& index, int role) const {
    const AssetTreeNode_t& node = GetNode(index);
    if (role == Qt::DisplayRole && index.column() == 0) {
        if (node.kind == AssetTreeNode_t::File)
            return QString::fromStdString(m_bFullNames ? node.name : K_UnqualifiedFileName(node.name));
        return QString::fromStdString(m_bFullNames && node.kind == AssetTreeNode_t::Folder ? node.GetPath()
                                                                                           : node.name);
    }
    if (role == Qt::DisplayRole && index.column() == 1) return GetCounts(node);
    if (role == Qt::ForegroundRole && index.column() == 0) return GetColor(node);
    return {};
}

QVariant CQAssetTreeModel::headerData(int section, Qt::Orientation orientation, int role) const {
    const char* titles[] = {m_pTitle, "File Count", "Mod", ""};
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole || section < 0 || section > 3) return {};
    return tr(titles[section]);
}

QMimeData* CQAssetTreeModel::mimeData(const QModelIndexList& indexes) const {
    QStringList names;
    QList<QUrl> urls;
    for (const QModelIndex& index : indexes) {
        // A selected row can come with an index for each of its columns, so just column 0 counts,
        // else a name would be listed several times. Folders and groups add nothing to the drag.
        if (index.column() != 0 || GetNode(index).kind != AssetTreeNode_t::File) continue;
        names += QString::fromStdString(GetNode(index).name);
        urls += QUrl("file:" + names.back());
    }
    auto* data = new QMimeData;
    data->setData("application/x-zephra2-assetname", names.join('\n').toUtf8());
    data->setText(names.join('\n'));
    data->setUrls(urls);
    return data;
}
