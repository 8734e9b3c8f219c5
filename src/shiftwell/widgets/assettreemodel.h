#pragma once
// Shows a tree of assets in a QTreeView. What its columns say is for the classes that derive from it.

#include "shiftwell/widgets/assettree.h"

#include <QAbstractItemModel>

class CQAssetTreeModel : public QAbstractItemModel {
    Q_OBJECT

public:
    const AssetTreeNode_t& GetNode(const QModelIndex& index) const; // the root for an invalid one

    // Paths instead of names in the first column.
    bool AreFullNamesShown() const { return m_bFullNames; }
    void ShowFullNames(bool areShown);

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& index) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 4; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;
    QStringList mimeTypes() const override { return {"text/plain", "text/uri-list"}; }
    QMimeData* mimeData(const QModelIndexList& indexes) const override;

protected:
    explicit CQAssetTreeModel(const char* title) : m_pTitle(title) {}
    virtual QString GetCounts(const AssetTreeNode_t& node) const = 0; // the second column
    virtual QVariant GetColor(const AssetTreeNode_t& node) const = 0;

    AssetTree m_Tree;

private:
    const char* const m_pTitle;
    bool m_bFullNames = false;
};
