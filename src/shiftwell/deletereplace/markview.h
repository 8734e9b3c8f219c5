#pragma once
// The graph of the delete and the replace window: a click on a box opens a menu with what can be done to its file.

#include "shiftwell/referencegraph/graphview.h"

#include <functional>

class CCopyRename_Base;
class CQAssetGraphDialog;
class QMenu;

class CQMarkGraphView : public CQAssetGraphView {
    Q_OBJECT

public:
    using CQAssetGraphView::CQAssetGraphView;
    void SetDialog(CQAssetGraphDialog* dialog) { m_pDialog = dialog; }
    // This window's own part of the menu.
    virtual void FillMenu(QMenu* menu, CCopyRename_Base* handler) = 0;

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

    CQAssetGraphDialog* m_pDialog = nullptr;

private:
    void OpenMenu(const QPoint& globalPosition); // does nothing where no asset is

    bool m_bMenuOpen = false;
    bool m_bPressed = false; // and not dragged since
    QPoint m_PressPosition;
};

// Entries for such menus; icons are below tools/images/common/. A note can't be chosen.
void AddNote(QMenu* menu, const QString& text, const char* icon = nullptr);
void AddAction(QMenu* menu, const QString& text, const char* icon, std::function<void()> action);
