#pragma once
// The window in which assets are deleted. It shows what refers to them and what would be left without any use, and can
// lead the references to other assets.

#include "shiftwell/deletereplace/assetgraphdialog.h"

class CQAssetDeleteDialog final : public CQAssetGraphDialog {
    Q_OBJECT

public:
    CQAssetDeleteDialog();
    void SetAssets(const CUtlVector<IAsset*>& assets); // once

    // Marks files of the graph, and what only they need.
    void MarkForDelete(const CUtlVector<CCopyRename_Base*>& handlers);
    void Keep(CCopyRename_Base* handler); // with what it refers to
    void OnRemapChosen(CCopyRename_Base* handler, const char* newName) override;

private:
    void OnLoaded() override;
    void RebuildGraph() override;
    bool Run(CopyRenameRequest_t& request) override;

    CUtlVector<CCopyRename_Base*> m_NewlyMarked; // their referrers aren't loaded yet
};
