#pragma once
// The graph of the delete window, with the menu that marks files for deletion.

#include "shiftwell/deletereplace/markview.h"

class CQAssetDeleteDialog;

class CQDeleteGraphView final : public CQMarkGraphView {
    Q_OBJECT

public:
    explicit CQDeleteGraphView(CQAssetDeleteDialog* dialog);
    void FillMenu(QMenu* menu, CCopyRename_Base* handler) override;

private:
    CQAssetDeleteDialog* const m_pDeleteDialog;
};
