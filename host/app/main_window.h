#pragma once
// The host's window: the workspace's assets, and the asset tool's operations on those that are selected.

#include <QMainWindow>

class AssetList;
class IShiftwellSystem;
class QApplication;
class StandInHost;

class MainWindow : public QMainWindow {
    Q_OBJECT

public:
    MainWindow(const StandInHost& host, IShiftwellSystem& system);

protected:
    void changeEvent(QEvent* event) override;

private:
    void AddOperations(const StandInHost& host, IShiftwellSystem& system);

    AssetList* m_pList;
};

// Dark, like the editors that the tool's windows belong to.
void SetToolStyle(QApplication& application);
