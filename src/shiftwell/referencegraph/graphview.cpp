/*
 * Turns a graph into items of a scene and lets the mouse act on them. ShowGraph() empties the
 * scene, has the layout computed, adds the boxes and then the links, and fits the scene's
 * rectangle. The scene owns the items, while m_Items and m_pHoveredItem only point to them, so
 * they have to be reset whenever the scene is cleared. The mouse handlers let QGraphicsView act
 * first and then look up the box under the mouse, as scrolling or zooming may have changed it.
 */
#include "shiftwell/referencegraph/graphview.h"

#include "shiftwell/widgets/waitcursor.h"

#include <algorithm>
#include <QCursor>
#include <QMouseEvent>
#include <QWheelEvent>

// The list must not be empty, as its first size is read here.
CQAssetGraphView::CQAssetGraphView(std::initializer_list<int> fontSizes, int margin)
    : m_Fonts(fontSizes), m_nCaptionSize(*fontSizes.begin()), m_nMargin(margin) {
    setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    setDragMode(ScrollHandDrag);
    setMouseTracking(true);
    // Links span whole columns: a tree of the scene's regions would hold each of them thousands of times.
    m_Scene.setItemIndexMethod(QGraphicsScene::NoIndex);
    setScene(&m_Scene);
}

// --- What is shown ---

void CQAssetGraphView::Clear() {
    // Forgotten before the scene deletes the items; LightUpLinks() would otherwise go through the
    // links of a deleted box.
    m_pHoveredItem = nullptr;
    m_Items.clear();
    m_Scene.clear();
}

// Has to run again after items are added, since a rectangle set by hand doesn't grow with them.
void CQAssetGraphView::FitScene() {
    const QRectF rectangle = m_Scene.itemsBoundingRect().adjusted(-m_nMargin, -m_nMargin, m_nMargin, m_nMargin);
    m_Scene.setSceneRect(rectangle);
    setSceneRect(rectangle);
}

void CQAssetGraphView::ShowGraph(const AssetGraph_t& graph) {
    const WaitCursor wait;
    Clear();
    std::vector<GraphEdge_t> edges;
    for (const GraphLink_t& link : graph.links) edges.push_back(link.ends);
    const std::vector<int> levels = FindGraphLevels(int(graph.boxes.size()), edges, graph.chosen);
    const std::vector<GraphPosition_t> positions = PlaceGraph(levels, edges, graph.chosen, graph.spacing);

    for (int i = 0; i < int(graph.boxes.size()); ++i) {
        const GraphBox_t& box = graph.boxes[i];
        auto* item = new CQAssetGraphItem(box, i, m_Fonts.Choose(QString::fromStdString(box.label)));
        item->setPos(positions[i].x, positions[i].y);
        m_Scene.addItem(item);
        // Keeps m_Items[i] the item of box i, which the links below and ZoomToBox() count on.
        m_Items.push_back(item);
    }
    for (const GraphLink_t& link : graph.links)
        m_Scene.addItem(new CQAssetLink(link, m_Items[link.ends.from], m_Items[link.ends.to]));
    FitScene();
}

// A size of 0 stands for the first font size. Captions go with the next Clear().
void CQAssetGraphView::AddCaption(const QString& text, int y, int pixelSize) {
    QFont font;
    font.setPixelSize(pixelSize ? pixelSize : m_nCaptionSize);
    QGraphicsSimpleTextItem* item = m_Scene.addSimpleText(text, font);
    item->setBrush(Qt::lightGray);
    item->setPos(0, y);
    FitScene();
}

void CQAssetGraphView::ShowText(const QString& text) {
    Clear();
    resetTransform();
    AddCaption(text, 0);
    // After Clear() the caption is the only item, so front() is it.
    centerOn(m_Scene.items().front());
}

void CQAssetGraphView::ZoomToBox(int box) {
    static constexpr double kSmallest = 0.6;
    const QRectF graph = m_Scene.itemsBoundingRect().adjusted(-20, -20, 20, 20);
    // In a view of 1200 x 800, a graph of 1600 x 800 fits at 0.75 and is shown whole. One of 2400
    // x 1000 would need 0.5, so it is shown at 0.6 around the box. Small graphs are not enlarged
    // beyond 1.
    const double fitting = std::min(viewport()->width() / graph.width(), viewport()->height() / graph.height());
    const double zoom = std::clamp(fitting, kSmallest, 1.0);
    resetTransform();
    scale(zoom, zoom);
    if (fitting < kSmallest)
        centerOn(m_Items[box]);
    else
        centerOn(graph.center());
}

// --- What the mouse does ---

CQAssetGraphItem* CQAssetGraphView::ItemAt(const QPoint& position) const {
    // The icon and the texts of a box are items too.
    for (QGraphicsItem* item = itemAt(position); item; item = item->parentItem())
        if (auto* box = qgraphicsitem_cast<CQAssetGraphItem*>(item)) return box;
    // Reached over empty ground, links and captions.
    return nullptr;
}

void CQAssetGraphView::LightUpLinks(CQAssetGraphItem* item) {
    if (item == m_pHoveredItem) return;
    // Acts on whatever m_pHoveredItem is at the time of the call. The old links go dark before the
    // new ones light up, so a link between both boxes ends up lit.
    const auto setLit = [&](bool isLit) {
        if (m_pHoveredItem)
            for (CQAssetLink* link : m_pHoveredItem->m_Links) link->LightUp(isLit);
    };
    setLit(false);
    m_pHoveredItem = item;
    setLit(true);
}

void CQAssetGraphView::wheelEvent(QWheelEvent* event) {
    if (event->modifiers() != Qt::NoModifier) return QGraphicsView::wheelEvent(event);
    const double factor = event->angleDelta().y() > 0 ? 1.1 : 0.9;
    // The point under the mouse stays in place for this zoom only; other changes keep the anchor
    // that was set.
    const ViewportAnchor anchor = transformationAnchor();
    setTransformationAnchor(AnchorUnderMouse);
    scale(factor, factor);
    setTransformationAnchor(anchor);
    // Zooming can bring another box under a mouse that hasn't moved.
    LightUpLinks(ItemAt(event->position().toPoint()));
}

void CQAssetGraphView::mousePressEvent(QMouseEvent* event) {
    QGraphicsView::mousePressEvent(event);
    LightUpLinks(ItemAt(event->pos()));
}

void CQAssetGraphView::mouseMoveEvent(QMouseEvent* event) {
    QGraphicsView::mouseMoveEvent(event);
    LightUpLinks(ItemAt(event->pos()));
}

void CQAssetGraphView::enterEvent(QEvent* event) {
    QGraphicsView::enterEvent(event);
    LightUpLinks(ItemAt(viewport()->mapFromGlobal(QCursor::pos())));
}

void CQAssetGraphView::leaveEvent(QEvent* event) {
    QGraphicsView::leaveEvent(event);
    LightUpLinks(nullptr);
}
