#pragma once
// The window in which the references to some assets are led to another one. The assets themselves stay as they are.

#include "shiftwell/deletereplace/assetgraphdialog.h"

class CQAssetReplaceDialog final : public CQAssetGraphDialog {
    Q_OBJECT

public:
    CQAssetReplaceDialog();
    // Of several types only that of the first one can be replaced together.
    void SetAssets(CUtlVector<IAsset*> assets);

    // Which of the referring files change. Nothing of a read-only mod or of the core mod is marked together with
    // others.
    void MarkReferrer(CCopyRename_Base* referrer, bool isMarked);
    void MarkAllReferrers(bool areMarked);
    void OnRemapChosen(CCopyRename_Base* handler, const char* newName) override;

private:
    void OnLoaded() override;
    void RebuildGraph() override;
    bool Run(CopyRenameRequest_t& request) override;

    CUtlVector<CCopyRename_Base*> GetReplaced() const;
    void MarkNewReferrers(); // those that the user hasn't seen yet

    HandlerVisitSet m_KnownReferrers;
};

class CQReplaceGraphView final : public CQMarkGraphView {
    Q_OBJECT

public:
    explicit CQReplaceGraphView(CQAssetReplaceDialog* dialog);
    void FillMenu(QMenu* menu, CCopyRename_Base* handler) override;

private:
    CQAssetReplaceDialog* const m_pReplaceDialog;
};
