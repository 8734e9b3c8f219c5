#pragma once
// The rows of the statistics as a grid of pictures.

#include "shiftwell/statistics/statsrows.h"
#include "shiftwell/widgets/gridview.h"

#include <QWidget>

class CQStatsGridPanel;
class QPushButton;

class CQStatsGridView final : public QWidget, private IGridViewWidgetProvider {
    Q_OBJECT

public:
    explicit CQStatsGridView(const StatsRows& rows);
    ~CQStatsGridView() override;
    void Refresh();                                // after the rows have changed
    void SetZoom(int step);                        // 0 to 3
    std::vector<CStats_Base*> GetSelected() const; // in the order of the rows

signals:
    void SortChosen(int column);
    void MenuRequested(); // for what is selected

private:
    void SetParentWidget(QWidget* viewport) override { m_pViewport = viewport; }
    QWidget* CreateWidget(int index) override;
    void ReleaseWidget(QWidget* widget) override;
    int GetCount() override { return int(m_Rows.GetRows().size()); }
    bool IsHighlighted(int) override { return false; }

    const StatsRows& m_Rows;
    QWidget* m_pViewport = nullptr;
    std::vector<CQStatsGridPanel*> m_IdlePanels;
    QPushButton* m_pSortButton;
    CQBaseGridView* m_pGrid;
    int m_nZoom = 1;
};
