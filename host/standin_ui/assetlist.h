#pragma once
// A searchable list of the workspace's assets: the main part of the asset browser, and of the host's window.

#include "iface/assetbrowser.h"
#include "iface/assetsystem.h"

#include <atomic>
#include <QElapsedTimer>
#include <QWidget>
#include <set>

class AssetTableModel;
class QLabel;
class QLineEdit;
class QSortFilterProxyModel;
class QTreeView;

class AssetList : public QWidget, private IAssetFileListener {
    Q_OBJECT

public:
    // `types` empty shows all kinds of assets.
    AssetList(IAssetSystem& assets, const CUtlVector<const AssetType_t*>& types, QWidget* parent = nullptr);
    ~AssetList() override;

    CUtlVector<IAsset*> SelectedAssets() const; // in the order of the list
    void SelectAsset(IAsset* asset);            // and scrolls to it, with others around it
    void SetSearchText(const QString& text);    // shown are assets whose name holds every word of it
    void SetPickOne(bool pickOne);
    // Reads the assets again; the selection stays. Happens by itself when the asset system hears of changed files.
    void Refresh();
    // The same after a pause when it takes long and has just been done: a run may change thousands of files, one after
    // the other, and most of the time belongs to that.
    void RefreshSoon();

signals:
    void SelectionChanged();
    void AssetActivated(); // double click or Return
    void MenuRequested(const QPoint& globalPosition);

protected:
    void showEvent(QShowEvent* event) override; // with the selected asset in sight

private:
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override; // on any thread
    void ReadAssets();
    void UpdateCount();
    std::set<int> SelectedRows() const;

    IAssetSystem& m_Assets;
    std::atomic<bool> m_bRefreshPending = false;
    QElapsedTimer m_LastRefresh;
    qint64 m_nPause = 0; // after it, in milliseconds
    AssetTableModel* m_pModel;
    QSortFilterProxyModel* m_pFilter;
    QLineEdit* m_pSearch;
    QTreeView* m_pView;
    QLabel* m_pCount;
};
