#pragma once
// The files that maps or the game need although the excluded patterns keep them out of a depot.

#include "shiftwell/widgets/assettreemodel.h"

class CAssetsCache;

class CQCombinedAssetTreeModel final : public CQAssetTreeModel {
    Q_OBJECT

public:
    CQCombinedAssetTreeModel() : CQAssetTreeModel("Required Files Excluded From Depot") {}
    // The entries with their EAssetUsageFlags. What is selected or expanded stays so, where it is still there.
    void Rebuild(const CAssetsCache& used);

private:
    QString GetCounts(const AssetTreeNode_t& node) const override;
    QVariant GetColor(const AssetTreeNode_t& node) const override;
    QModelIndex FindSameNode(const AssetTree& tree, const QModelIndex& old) const;
};
