#pragma once
// Shows who refers to whom around one asset. A double click on another one goes there, and boxes can be dragged out of
// the way.

#include "shiftwell/referencegraph/graphview.h"
#include "shiftwell/referencegraph/referencegraph.h"

#include <QWidget>

class CQCombinedAssetReferenceVisualization;

class CQCombinedAssetGraphView final : public CQAssetGraphView {
    Q_OBJECT

public:
    explicit CQCombinedAssetGraphView(CQCombinedAssetReferenceVisualization* window);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    CQCombinedAssetReferenceVisualization* const m_pWindow;
    CQAssetGraphItem* m_pDraggedItem = nullptr;
    QPoint m_LastPosition;
};

class CQCombinedAssetReferenceVisualization final : public QWidget {
    Q_OBJECT

public:
    CQCombinedAssetReferenceVisualization();
    void ShowAsset(IAsset* asset); // soon
    const ReferenceGraph_t& GetGraph() const { return m_Graph; }

    QSize sizeHint() const override { return {640, 480}; }

private:
    void Rebuild(IAsset* asset);

    CQCombinedAssetGraphView* const m_pView;
    ReferenceGraph_t m_Graph;
};
