#pragma once
// The graph of the delete window, with the menu that marks files for deletion.

#include "shiftwell/deletereplace/markview.h"

class CQAssetDeleteDialog;

class CQDeleteGraphView final : public CQMarkGraphView {
    Q_OBJECT

public:
    explicit CQDeleteGraphView(CQAssetDeleteDialog* dialog);
    void FillMenu(QMenu* menu, CCopyRename_Base* handler) override;

protected:
    void OpenMenu(const QPoint& globalPosition) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void AllowMenu();

    CQAssetDeleteDialog* const m_pDeleteDialog;
    inline static bool s_bMenuOpen = false; // one menu at a time, in all such windows
};
