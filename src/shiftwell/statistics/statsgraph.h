#pragma once
// Shows the statistics of an asset, of what it uses and of who uses it, as a graph.

#include "shiftwell/referencegraph/graphview.h"
#include "shiftwell/statistics/statseditors.h"

#include <QWidget>

struct StatsGraph_t : AssetGraph_t {
    std::vector<CStats_Base*> nodes; // of the boxes; the first is the one that was asked for
};
// `isLast` tells which users are shown, but not theirs. Without one, what the asset uses is shown too.
StatsGraph_t MakeStatsGraph(CStats_Base& stats, bool (*isLast)(const CStats_Base& user) = nullptr);

class CQStatsGraphView final : public CQAssetGraphView {
    Q_OBJECT

public:
    explicit CQStatsGraphView(CStats_Base& stats);

protected:
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    const StatsGraph_t m_Graph;
    StatsPreference_t m_Preferred; // when there is only one model, or one map
};

class CQStatsGraph final : public QWidget {
    Q_OBJECT

public:
    // Deletes itself when it is closed. The tree stays until then.
    CQStatsGraph(std::shared_ptr<const CStatsTree> tree, CStats_Base& stats);

private:
    const std::shared_ptr<const CStatsTree> m_pTree;
};
