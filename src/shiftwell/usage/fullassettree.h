#pragma once
// The folders of the whole content, with how much of each the game has opened.

#include "morv0/strings.h"
#include "morv0/vector.h"
#include "shiftwell/widgets/assettreemodel.h"

class CQFullAssetTreeModel final : public CQAssetTreeModel {
    Q_OBJECT

public:
    CQFullAssetTreeModel() : CQAssetTreeModel("Referenced Files in entire Depot") {}
    // Assets for which `isExcluded` answers true for their path are left out.
    void Rebuild(const CUtlVector<CUtlString>& openedAssets, const std::function<bool(const CUtlString&)>& isExcluded);

    // Which folders could go, the largest first.
    CBufferString WriteFolderReport() const;

private:
    QString GetCounts(const AssetTreeNode_t& node) const override;
    QVariant GetColor(const AssetTreeNode_t& node) const override;
};
