#pragma once
// A tree of assets with its menu. Files can be dragged out of it.

#include "morv0/vector.h"

#include <QTreeView>

class CQAssetTreeModel;
class IAsset;
class QMenu;

class CQCombinedAssetTree final : public QTreeView {
    Q_OBJECT

public:
    CQCombinedAssetTree(CQAssetTreeModel* model, int countsWidth, QWidget* parent = nullptr);

    // The selected assets, or the one at the index when nothing is selected.
    CUtlVector<IAsset*> GetSelectedAssets(const QModelIndex& index = {}) const;
    void FillMenu(QMenu* menu, const QModelIndex& index);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    CQAssetTreeModel* const m_pModel;
};
