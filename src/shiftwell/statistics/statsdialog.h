#pragma once
// Shows what an asset and everything that it uses cost, as a table or as pictures.

#include "copyrename/hostconnection.h"
#include "copyrename/progress.h"
#include "shiftwell/statistics/statsrows.h"

#include <QWidget>

class CQFilterBox;
class CQStatsGridView;
class CQStatsListView;
class QLabel;
class QPushButton;
class QSlider;
class QStackedLayout;

class CQAssetStatsDialog final : public QWidget, public UsesHost {
    Q_OBJECT

public:
    // For the first of the assets; there must be one. Begins to read them soon.
    explicit CQAssetStatsDialog(const CUtlVector<IAsset*>& assets);

    const StatsRows& GetRows() const { return m_Rows; }
    void ShowKind(StatsKind kind);
    void ShowGrid(bool isGrid);

private:
    QWidget* CreateHead();
    void Begin();
    void LoadStep();
    void FinishLoading(bool isStopped);
    void CreateKindMenu();
    void SortBy(int column);
    void Refresh(bool resizeColumns = false);
    void ShowMenu(int row); // of the table; -1 for what is selected in the grid

    IAsset* const m_pAsset;                    // null: there is nothing to show
    const std::shared_ptr<CStatsTree> m_pTree; // graphs may need it longer
    StatsRows m_Rows;
    std::unique_ptr<CProgressThread> m_pProgress; // while assets are read

    QPushButton *m_pKindButton, *m_pResumeButton;
    CQFilterBox* m_pFilter;
    QLabel* m_pZoomLabel;
    QSlider* m_pZoomSlider;
    QStackedLayout* m_pPages;
    CQStatsListView* m_pList;
    CQStatsGridView* m_pGrid;
};
