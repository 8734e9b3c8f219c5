#pragma once
// Asks through which of several maps, or models, an asset is to be shown.

#include "shiftwell/statistics/statsgraph.h"

#include <QDialog>

class CQStatsSelect final : public CQAssetGraphView {
    Q_OBJECT

public:
    CQStatsSelect(CStats_Base& stats, StatsKind kind);
    void Choose(CStats_Base& user); // nothing, when it isn't of the kind
    const std::vector<CStats_Base*>& GetChosenPath() const { return m_ChosenPath; }
    void ZoomToCandidate(); // the nearest one

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent*) override {}

private:
    void Rebuild();

    CStats_Base& m_Stats;
    const StatsKind m_Kind;
    StatsGraph_t m_Graph;
    std::vector<CStats_Base*> m_ChosenPath;
};

class CQStatsSelectDialog final : public QDialog {
    Q_OBJECT

public:
    CQStatsSelectDialog(CStats_Base& stats, StatsKind kind); // Map or Model
    // From what the user has chosen down to the asset; empty when that is nothing.
    const std::vector<CStats_Base*>& GetChosenPath() const { return m_pSelect->GetChosenPath(); }

private:
    CQStatsSelect* const m_pSelect;
};
