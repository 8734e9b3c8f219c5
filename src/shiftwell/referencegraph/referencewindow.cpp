/*
 * Connects the graph of one asset with the view that draws it. The window keeps the graph, and the
 * view turns the number of a box into an asset through it, so Rebuild() replaces both together. A
 * double click calls ShowAsset(), which queues Rebuild(). The view handles a left press on a box
 * as a drag and passes other presses on to its base class.
 */
#include "shiftwell/referencegraph/referencewindow.h"

#include "copyrename/assetscache.h"
#include "copyrename/nestedloop.h"
#include "iface/assetbrowser.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/widgets/imagecache.h"
#include "shiftwell/widgets/waitcursor.h"

#include <memory>
#include <QContextMenuEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QVBoxLayout>

// --- The window ---

CQCombinedAssetReferenceVisualization::CQCombinedAssetReferenceVisualization()
    : m_pView(new CQCombinedAssetGraphView(this)) {
    // The window deletes itself when closed, so it has to be created with new.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowIcon(GetImageCache().GetIcon("tools/images/assetbrowser/reference_visualization.png"));
    resize(1200, 800);
    (new QVBoxLayout(this))->addWidget(m_pView);
}

// Queued because Rebuild() deletes the items of the scene, while the double click that asks for it
// is still being handled by the view. The asset has to live until then.
void CQCombinedAssetReferenceVisualization::ShowAsset(IAsset* asset) {
    QMetaObject::invokeMethod(
        this, [=, this] { Rebuild(asset); }, Qt::QueuedConnection);
}

void CQCombinedAssetReferenceVisualization::Rebuild(IAsset* asset) {
    GetAssetsCache().UpdateCacheWithUI(this);
    // Without a current cache the graph would show differences that aren't there, so the window
    // closes instead.
    if (!GetAssetsCache().IsUpToDate()) {
        close();
        return;
    }
    const WaitCursor wait;
    setWindowTitle(tr("References: %1").arg(asset->GetDisplayName()));
    m_Graph = MakeReferenceGraph(asset);
    m_pView->ShowGraph(m_Graph);
    // Before ZoomToBox(), which counts the caption as part of what has to fit. Box 0 is the asset
    // itself.
    m_pView->AddCaption(asset->GetName(), 0, 40);
    m_pView->ZoomToBox(0);
}

// --- The mouse ---

CQCombinedAssetGraphView::CQCombinedAssetGraphView(CQCombinedAssetReferenceVisualization* window)
    : CQAssetGraphView({20, 18, 16, 14, 12, 10}, 150), m_pWindow(window) {}

void CQCombinedAssetGraphView::mousePressEvent(QMouseEvent* event) {
    // The base class doesn't get to see this press, else it would start to drag the whole view.
    m_pDraggedItem = event->button() == Qt::LeftButton ? ItemAt(event->pos()) : nullptr;
    m_LastPosition = event->pos();
    if (!m_pDraggedItem) CQAssetGraphView::mousePressEvent(event);
}

void CQCombinedAssetGraphView::mouseMoveEvent(QMouseEvent* event) {
    if (m_pDraggedItem) {
        // The step is taken in scene units, so the box keeps up with the mouse at any zoom: at
        // 0.5, 10 pixels move it by 20.
        m_pDraggedItem->setPos(m_pDraggedItem->pos() + mapToScene(event->pos()) - mapToScene(m_LastPosition));
        m_LastPosition = event->pos();
        for (CQAssetLink* link : m_pDraggedItem->m_Links) link->FollowBoxes();
    }
    CQAssetGraphView::mouseMoveEvent(event);
}

void CQCombinedAssetGraphView::mouseReleaseEvent(QMouseEvent* event) {
    // Ends the drag, and keeps the release from the base class as the press was.
    if (!std::exchange(m_pDraggedItem, nullptr)) CQAssetGraphView::mouseReleaseEvent(event);
}

void CQCombinedAssetGraphView::mouseDoubleClickEvent(QMouseEvent* event) {
    const CQAssetGraphItem* item = ItemAt(event->pos());
    if (!item) return CQAssetGraphView::mouseDoubleClickEvent(event);
    m_pWindow->ShowAsset(m_pWindow->GetGraph().assets[item->m_nBox]);
}

void CQCombinedAssetGraphView::contextMenuEvent(QContextMenuEvent* event) {
    const CQAssetGraphItem* item = ItemAt(event->pos());
    if (!item || !g_pAssetBrowserSystem) return;
    // The menu belongs to this function and is deleted when it returns.
    const std::unique_ptr<QMenu> menu(
        g_pAssetBrowserSystem->CreateAssetContextMenu({m_pWindow->GetGraph().assets[item->m_nBox]}));
    if (!menu) return;
    const NestedLoop loop(this, menu.get());
    menu->exec(event->globalPos());
}
