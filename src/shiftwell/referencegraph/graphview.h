#pragma once
// Shows a reference graph. The wheel zooms, dragging moves the view, and the links of the box under the mouse light up.
// What else the user can do with a box is for the classes that derive from the view.

#include "shiftwell/referencegraph/graphitems.h"

#include <QGraphicsView>

class CQAssetGraphView : public QGraphicsView {
    Q_OBJECT

public:
    // The first font size is also that of captions.
    CQAssetGraphView(std::initializer_list<int> fontSizes, int margin);

    void ShowGraph(const AssetGraph_t& graph);
    void AddCaption(const QString& text, int y, int pixelSize = 0);
    void ShowText(const QString& text); // in place of a graph
    // As much of the graph as can still be read, and this box in any case.
    void ZoomToBox(int box);

protected:
    // The box at a place of the view, or null.
    CQAssetGraphItem* ItemAt(const QPoint& position) const;
    void LightUpLinks(CQAssetGraphItem* item);

    void wheelEvent(QWheelEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void enterEvent(QEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    void Clear();
    void FitScene();

    QGraphicsScene m_Scene;
    const LabelFonts m_Fonts;
    const int m_nCaptionSize, m_nMargin;
    std::vector<CQAssetGraphItem*> m_Items;
    CQAssetGraphItem* m_pHoveredItem = nullptr;
};
