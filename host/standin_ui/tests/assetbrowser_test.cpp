/*
 * Runs the asset browser, its list and the preview against a workspace of three files. Changes go
 * the real way: a file is written or removed, the asset system is told, and the event loop then
 * delivers the queued refresh. Without processEvents the list would still show the old rows. Some
 * tests look into the widgets through findChild, so they depend on there being one tree view in a
 * list.
 */
#include "iface/assetbrowser.h"
#include "iface/assetpreview.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "morv0/files.h"
#include "standin/testworkspace.h"
#include "standin_ui/assetlist.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <QApplication>
#include <QLabel>
#include <QMenu>
#include <QPointer>
#include <QTreeView>

namespace {

class Browser : public testing::Test {
protected:
    // Declared before the application, which keeps a reference to it. The application in turn must
    // exist before any widget is made.
    int m_nArguments = 0;
    QApplication m_Application{m_nArguments, nullptr};
    TestWorkspace m_Workspace{{"content/village/models/crate.kmdl", ""},
                              {"content/village/models/cart.kmdl", ""},
                              {"content/village/materials/crate.kmat", ""}};
    int Shown(const IAssetBrowser* browser) {
        // The view's model is the filter, so this counts the rows that pass the search.
        return const_cast<IAssetBrowser*>(browser)->GetWidget()->findChild<QTreeView*>()->model()->rowCount();
    }
};

TEST_F(Browser, ShowsWhatFilterAndSearchAskFor) {
    const AssetType_t* models = g_pAssetSystem->GetAssetTypeForExtension("kmdl");
    // "CRATE" finds one, as case doesn't matter and the type filter drops the material. "kmat mod"
    // finds none, because no name holds both words. "ate" finds the two crates and not the cart.
    const struct {
        AssetBrowserFilter_t filter;
        const char* search;
        int shown;
    } cases[] = {
        {{}, "", 3}, {{{}, {models}}, "", 2}, {{{}, {models}}, "CRATE", 1}, {{}, "kmat mod", 0}, {{}, "ate", 2}};
    for (const auto& c : cases) {
        IAssetBrowser* browser = g_pAssetBrowserSystem->CreateAssetBrowser(nullptr, c.filter, c.search);
        EXPECT_EQ(Shown(browser), c.shown) << c.search;
        g_pAssetBrowserSystem->DestroyAssetBrowser(browser);
    }
}

TEST_F(Browser, SelectsAHiddenAssetAndFollowsTheFiles) {
    QWidget parent;
    // The search hides the cart, so selecting it has to clear the search first. The count of 4
    // further down confirms that: the three files and the new one.
    IAssetBrowser* browser = g_pAssetBrowserSystem->CreateAssetBrowser(&parent, {}, "kmat");
    IAsset* cart = g_pAssetSystem->FindAsset("models/cart.kmdl");
    EXPECT_EQ(browser->GetSelectedAsset(), nullptr);
    browser->SelectAsset(cart, true);
    EXPECT_EQ(browser->GetSelectedAsset(), cart);

    m_Workspace.Write("content/village/models/well.kmdl", "");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/models/well.kmdl");
    QApplication::processEvents();
    EXPECT_EQ(Shown(browser), 4);
    EXPECT_EQ(browser->GetSelectedAsset(), cart);

    // The menu has no parent, so the test must delete it.
    std::unique_ptr<QMenu> menu(g_pAssetBrowserSystem->CreateAssetContextMenu({cart}));
    EXPECT_FALSE(menu->actions().empty());
    EXPECT_EQ(g_pAssetBrowserSystem->CreateAssetContextMenu({}), nullptr);
    g_pAssetBrowserSystem->DestroyAssetBrowser(browser);
}

TEST_F(Browser, KeepsTheSelectionWhileFilesChange) {
    AssetList list(*g_pAssetSystem, {});
    list.findChild<QTreeView*>()->selectAll();
    const auto remove = [](const char* path) {
        std::filesystem::remove(ToNativePath(path));
        g_pAssetSystem->NotifyPathChanged(path);
        QApplication::processEvents();
    };
    remove("c:/content/village/models/crate.kmdl");
    EXPECT_EQ(list.SelectedAssets().size(), 2u);
    int changes = 0;
    // Connected after the first removal, so it counts the last two. One leaves a selected asset,
    // whose restoring emits the signal; the other empties the selection, which the list has to
    // report by itself.
    QObject::connect(&list, &AssetList::SelectionChanged, [&] { ++changes; });
    remove("c:/content/village/models/cart.kmdl");
    remove("c:/content/village/materials/crate.kmat");
    EXPECT_EQ(list.SelectedAssets().size(), 0u);
    EXPECT_GT(changes, 1);
}

TEST_F(Browser, ALongNameLeavesRoomForTheOtherColumns) {
    m_Workspace.Write("content/village/models/" + std::string(200, 'x') + ".kmdl", "");
    const AssetList list(*g_pAssetSystem, {});
    // The limit is 40 average characters and 24 pixels, so it holds for fonts of up to 14 pixels a
    // character: 40 * 14 + 24 = 584.
    EXPECT_LT(list.findChild<QTreeView*>()->columnWidth(0), 600);
}

TEST_F(Browser, PreviewSurvivesItsParent) {
    auto parent = std::make_unique<QWidget>();
    IAssetPreview* preview = g_pAssetPreviewSystem->CreateAssetPreview(parent.get());
    preview->SetAsset(g_pAssetSystem->FindAsset("models/cart.kmdl"));
    // The name's label was added after the picture's, so it is the last.
    EXPECT_EQ(parent->findChildren<QLabel*>().last()->text(), "cart.kmdl");
    preview->SetAsset(nullptr);
    // Deletes the preview's widget too. Destroying the preview afterwards must not delete it a
    // second time.
    parent.reset();
    g_pAssetPreviewSystem->DestroyAssetPreview(preview);
}

} // namespace
