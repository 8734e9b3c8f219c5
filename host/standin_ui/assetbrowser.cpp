/*
 * Offers the asset browser interface on top of AssetList, and builds the menus for selected
 * assets. The system object makes browsers and takes them back for deletion; a browser passes its
 * calls on to one list widget. That widget may also belong to a Qt parent, so either side can
 * delete it first. Creating the system also registers the game folders with Qt, which lets icon
 * names with the "game:" prefix be loaded.
 */
#include "standin/assetbrowser.h"

#include "iface/filesystem.h"
#include "morv0/files.h"
#include "morv0/text.h"
#include "standin/host.h"
#include "standin_ui/assetlist.h"

#include <QClipboard>
#include <QDesktopServices>
#include <QDir>
#include <QGuiApplication>
#include <QMenu>
#include <QPointer>
#include <QUrl>

namespace {

class AssetBrowser final : public IAssetBrowser {
public:
    // A search text that is given and not empty goes before the one in the filter.
    AssetBrowser(IAssetSystem& assets, QWidget* parent, const AssetBrowserFilter_t& filter, const char* searchText)
        : m_pList(new AssetList(assets, filter.types, parent)) {
        m_pList->SetSearchText(searchText && *searchText ? searchText : filter.text.c_str());
    }
    // Deletes nothing when the parent was faster, since the QPointer is null by then. The methods
    // that use the list need it alive.
    ~AssetBrowser() { delete m_pList.data(); }

    QWidget* GetWidget() override { return m_pList; }
    IAsset* GetSelectedAsset() override {
        const CUtlVector<IAsset*> selected = m_pList->SelectedAssets();
        return selected.empty() ? nullptr : selected.front();
    }
    void SelectAsset(IAsset* asset, bool) override { m_pList->SelectAsset(asset); }
    void SetBrowserFlag(bool pickOne) override { m_pList->SetPickOne(pickOne); }
    void RefreshBrowser() override { m_pList->Refresh(); }

private:
    QPointer<AssetList> m_pList; // its parent may have deleted it already
};

class AssetBrowserSystem final : public IAssetBrowserSystem {
public:
    explicit AssetBrowserSystem(StandInHost& host) : m_Host(host) {
        // "game:tools/images/…" is how the tools name their pictures.
        CBufferString folders;
        // The folders come as one text separated by semicolons, and Qt tries them in that order.
        host.Get<IFileSystem>()->GetSearchPath("GAME", false, &folders, -1);
        QStringList native;
        for (const CUtlString& folder : K_SplitString(folders, ";"))
            native += QString::fromStdString(ToNativePath(folder));
        QDir::setSearchPaths("game", native);
    }

    // The caller owns the menu, which has no parent. No assets give no menu, so the result has to
    // be checked for null.
    QMenu* CreateAssetContextMenu(const CUtlVector<IAsset*>& assets, int flags) override {
        if (assets.empty()) return nullptr;
        auto* menu = new QMenu;
        AddAssetActions(menu, assets, flags);
        return menu;
    }

    void AddAssetActions(QMenu* menu, const CUtlVector<IAsset*>& assets, int) override {
        if (assets.empty()) return;
        // The actions run later, so they keep copies of the texts and no pointers to assets.
        QStringList names;
        for (const IAsset* asset : assets) names += asset->GetName();
        menu->addAction(QObject::tr("Copy Name"), [names] { QGuiApplication::clipboard()->setText(names.join('\n')); });

        const IAsset* first = assets.front();
        // The path for true is preferred; when it is empty, the one for false is taken. Of several
        // assets, the first decides which folder is opened.
        const char* file = *first->GetFilePath(true) ? first->GetFilePath(true) : first->GetFilePath(false);
        const QString folder = QString::fromStdString(ToNativePath(GetFileFolder(file)));
        menu->addAction(QObject::tr("Show in Folder"),
                        [folder] { QDesktopServices::openUrl(QUrl::fromLocalFile(folder)); });
    }

    IAssetBrowser* CreateAssetBrowser(QWidget* parent, const AssetBrowserFilter_t& filter,
                                      const char* searchText) override {
        return new AssetBrowser(*m_Host.Get<IAssetSystem>(), parent, filter, searchText);
    }
    // The cast isn't checked: the browser must come from CreateAssetBrowser. Null is harmless.
    void DestroyAssetBrowser(IAssetBrowser* browser) override { delete static_cast<AssetBrowser*>(browser); }

private:
    StandInHost& m_Host;
};

} // namespace

std::shared_ptr<IAssetBrowserSystem> MakeAssetBrowserSystem(StandInHost& host) {
    return std::make_shared<AssetBrowserSystem>(host);
}
