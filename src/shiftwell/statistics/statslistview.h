#pragma once
// The statistics as a table. A click on a head sorts by it, one on an arrow expands the row, and one anywhere else
// opens the row's menu.

#include "shiftwell/statistics/statsrows.h"

#include <QAbstractTableModel>
#include <QTableView>

class CQStatsModel final : public QAbstractTableModel {
    Q_OBJECT

public:
    explicit CQStatsModel(const StatsRows& rows) : m_Rows(rows) {}
    void Refresh(); // after the rows have changed
    bool IsWide(int column) const { return m_nShownKinds & g_StatsColumns[column].kinds; }

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    const StatsRows& m_Rows;
    uint32_t m_nShownKinds = 0;
    int64_t m_nTextureMemory = 0; // of all items of the list
};

class CQStatsListView final : public QTableView {
    Q_OBJECT

public:
    explicit CQStatsListView(const StatsRows& rows);
    void Refresh(bool resizeColumns);

signals:
    void SortClicked(int column);
    void ArrowClicked(int row);
    void MenuRequested(int row);

protected:
    void changeEvent(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent*) override {} // rows aren't selected
    void mouseReleaseEvent(QMouseEvent*) override {}

private:
    void FitRowsToFont();

    const StatsRows& m_Rows;
    CQStatsModel m_Model;
};
