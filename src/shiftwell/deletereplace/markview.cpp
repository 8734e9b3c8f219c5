/*
 * Turns clicks on the boxes of a graph into a context menu for the file behind the box. The mouse
 * handlers first ask the dialog to raise its remap window and mostly drop the event if it did.
 * Otherwise a click without a drag, a double click or a context menu event leads to OpenMenu,
 * which joins the entries of FillMenu with the host's own menu and waits until the menu closes.
 */
#include "shiftwell/deletereplace/markview.h"

#include "copyrename/names.h"
#include "copyrename/nestedloop.h"
#include "iface/assetbrowser.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/assetgraphdialog.h"
#include "shiftwell/widgets/imagecache.h"

#include <memory>
#include <QContextMenuEvent>
#include <QMenu>
#include <QMouseEvent>
#include <utility>

// --- The menu ---

void CQMarkGraphView::OpenMenu(const QPoint& globalPosition) {
    const CQAssetGraphItem* item = ItemAt(viewport()->mapFromGlobal(globalPosition));
    // A box that only counts further files has a null handler and gets no menu.
    CCopyRename_Base* handler = item ? m_pDialog->GetGraph().handlers[item->m_nBox] : nullptr;
    IAsset* asset = handler ? g_pAssetSystem->FindAsset(handler->m_sFileName.c_str()) : nullptr;
    // A file that the asset system doesn't know gets a menu only if its name is that of a hidden
    // file.
    if (m_bMenuOpen || !handler || (!asset && !IsNameOfHiddenFile(handler->m_sFileName))) return;

    QMenu menu;
    QPalette palette = menu.palette(); // a warning that can't be chosen must still be easy to read
    palette.setColor(QPalette::Disabled, QPalette::Text, palette.color(QPalette::Active, QPalette::Text).darker(125));
    palette.setColor(QPalette::Disabled, QPalette::Light, Qt::transparent); // its shadow
    menu.setPalette(palette);
    FillMenu(&menu, handler);
    menu.addSeparator();
    // QMenu::addMenu doesn't take ownership of a menu passed to it, so this pointer has to keep it
    // until exec is over.
    const std::unique_ptr<QMenu> hostMenu(
        asset && g_pAssetBrowserSystem ? g_pAssetBrowserSystem->CreateAssetContextMenu({asset}) : nullptr);
    if (hostMenu) {
        hostMenu->setTitle(tr("Additional Actions"));
        menu.addMenu(hostMenu.get());
    }
    const NestedLoop loop(this, &menu);
    // The view may be destroyed while exec runs its event loop. The pointer is null then, and the
    // members must not be touched.
    const QPointer<CQMarkGraphView> view(this);
    m_bMenuOpen = true;
    menu.exec(globalPosition);
    // One click can ask for a menu twice, as the system sees fit. The event loop is done with it by then.
    if (view)
        QMetaObject::invokeMethod(
            this, [this] { m_bMenuOpen = false; }, Qt::QueuedConnection);
}

static QIcon GetMenuIcon(const char* name) {
    return GetImageCache().GetIcon(("tools/images/common/" + std::string(name) + ".png").c_str());
}

void AddNote(QMenu* menu, const QString& text, const char* icon) {
    menu->addAction(icon ? GetMenuIcon(icon) : QIcon(), text)->setEnabled(false);
}

void AddAction(QMenu* menu, const QString& text, const char* icon, std::function<void()> action) {
    menu->addAction(GetMenuIcon(icon), text, std::move(action));
}

// --- The mouse ---

void CQMarkGraphView::wheelEvent(QWheelEvent* event) {
    if (!m_pDialog->RaiseRemapDialog()) CQAssetGraphView::wheelEvent(event);
}

void CQMarkGraphView::mousePressEvent(QMouseEvent* event) {
    if (m_pDialog->RaiseRemapDialog()) return;
    CQAssetGraphView::mousePressEvent(event);
    m_bPressed = true;
    m_PressPosition = event->globalPos();
}

void CQMarkGraphView::mouseMoveEvent(QMouseEvent* event) {
    CQAssetGraphView::mouseMoveEvent(event);
    // The distance is the sum of both axes: 4 across and 2 down is still a click, 4 and 3 is a
    // drag. Moving back doesn't make it a click again.
    if ((event->globalPos() - m_PressPosition).manhattanLength() > 6) m_bPressed = false;
}

void CQMarkGraphView::mouseReleaseEvent(QMouseEvent* event) {
    CQAssetGraphView::mouseReleaseEvent(event);
    // The exchange clears the flag, so one press opens a menu at most once.
    if (m_pDialog->RaiseRemapDialog() || !std::exchange(m_bPressed, false)) return;
    OpenMenu(event->globalPos());
}

void CQMarkGraphView::mouseDoubleClickEvent(QMouseEvent* event) {
    if (!m_pDialog->RaiseRemapDialog()) OpenMenu(event->globalPos());
}

void CQMarkGraphView::contextMenuEvent(QContextMenuEvent* event) {
    if (!m_pDialog->RaiseRemapDialog()) OpenMenu(event->globalPos());
}
