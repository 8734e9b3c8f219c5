// Which assets maps need. Data definitions are lists of references here, and stand for maps and all else.

#include "shiftwell/usage/assetusage.h"

#include "copyrename/messagebox.h"
#include "fresh_cache.h"
#include "iface/globals.h"
#include "shiftwell/usage/moveunuseddialog.h"
#include "shiftwell/usage/openedfiles.h"
#include "shiftwell/widgets/assettreeview.h"
#include "standin/testworkspace.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <QApplication>
#include <QMenu>
#include <QMimeData>

namespace {

TEST(AssetUsage, PatternsMatchPartsOfThePath) {
    const TestWorkspace workspace{{"content/village/a.txt", ""}};
    // The second case has backslashes and capitals, and still has to match both "/square/" and
    // "/game/village/materials/". The third contains "/village/" as well, but is expected to be
    // ignored and nothing else. An empty path has no flags.
    const AssetPatterns_t patterns{{"/square/", "/village/"}, {"/game/village/materials/"}, {"/maps/personal/"}};
    const struct {
        const char* path;
        uint32_t flags;
    } cases[] = {
        {"c:/game/village/Materials/a.kmat_c", ASSET_EXCLUDED},
        {"c:\\game\\village\\materials\\SQUARE\\a.kmat_c", ASSET_EXCLUDED | ASSET_IN_ASSET_FOLDER},
        {"c:/content/village/maps/personal/a.kmap", ASSET_IGNORED},
        {"c:/content/village/models/editor/a.kmdl", ASSET_IN_ASSET_FOLDER},
        {"c:/content/village/models/village/a.kmdl", ASSET_IN_ASSET_FOLDER},
        {"", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(FindPathFlags(c.path, patterns), c.flags) << c.path;
}

// The map is square.kdata. It needs square/bench.kdata, which needs bench_wood.kdata, and also
// lamp.kdata, shared.kdata and sky.kmat, which leads to stars.kmat. harbour.kdata is no part of
// it, but uses shared.kdata and square/sign.kdata. Nothing refers to square/old.kdata. The cache
// is built last, when all the files are there.
struct Content : TestWorkspace {
    Content()
        : TestWorkspace{{"content/village/square.kdata", "square/bench.kdata\nlamp.kdata\nshared.kdata\nsky.kmat\n"},
                        {"game/village/sky.kmat_c", "stars.kmat\n"},
                        {"game/village/stars.kmat_c", ""},
                        {"content/village/square/bench.kdata", "bench_wood.kdata\n"},
                        {"content/village/bench_wood.kdata", ""},
                        {"content/village/square/old.kdata", ""},
                        {"content/village/square/sign.kdata", ""},
                        {"content/village/lamp.kdata", ""},
                        {"content/village/shared.kdata", ""},
                        {"content/village/harbour.kdata", "shared.kdata\nsquare/sign.kdata\n"},
                        {"content/village/characters/ann.kdata", "hat.kdata\n"},
                        {"content/village/hat.kdata", ""}} {
        BuildFreshCache();
    }
};

// The indices are those of the global cache, not of usage.used. A space follows each name, so the
// order counts and an empty list gives "".
std::string Names(const CUtlVector<int>& list) {
    std::string names;
    for (int i : list) names += GetAssetsCache().GetEntry(i)->name + ' ';
    return names;
}

TEST(AssetUsage, ListsWhatCouldMoveOrGo) {
    const Content content;
    // The only asset folder is square/. bench is in it and used by the map: good. old is in it and
    // used by nothing. sign is in it, but used by harbour alone. bench_wood is outside and used by
    // bench alone, so it could move in. lamp, which is on the list of opened files, and shared,
    // which harbour uses too, are not expected as movable. gone.kdata has no file and adds
    // nothing.
    const AssetUsage_t usage = FindAssetUsage(
        {g_pAssetSystem->FindAsset("square.kdata")}, {{"/square/"}, {"/village/"}, {}}, {"lamp.kdata", "gone.kdata"});
    EXPECT_EQ(Names(usage.good), "square/bench.kdata ");
    EXPECT_EQ(Names(usage.unused), "square/old.kdata ");
    EXPECT_EQ(Names(usage.usedOutside), "square/sign.kdata ");
    EXPECT_EQ(Names(usage.movable), "bench_wood.kdata ");
    EXPECT_EQ(usage.used->FindEntryOrNull("harbour.kdata"), nullptr);
    const CacheFile_t* stars = usage.used->FindEntryOrNull("stars.kmat"); // only its compiled file is there
    ASSERT_TRUE(stars);
    // The flags are compared as a whole: being used by the map is all that is known of it.
    EXPECT_EQ(stars->flags, ASSET_USED_BY_MAP);
    // No map refers to hat.kdata, and it isn't on the list of opened files. It is needed because
    // characters/ann.kdata refers to it.
    EXPECT_TRUE(usage.used->FindEntryOrNull("hat.kdata")->flags & ASSET_NEEDED_BY_GAME);
}

TEST(AssetUsage, WhatTheGameOpensBringsAllThatItRefersTo) {
    const TestWorkspace workspace{{"content/village/characters/ann.kdata", "hat.kdata\n"},
                                  {"content/village/hat.kdata", "feather.kdata\n"},
                                  {"content/village/feather.kdata", ""}};
    BuildFreshCache();
    // feather.kdata is two references away from characters/ann.kdata. That is too far as long as
    // ann.kdata is merely in characters, but not once it is on the list of opened files.
    EXPECT_FALSE(FindAssetUsage({}, {{}, {"/game/village/"}, {}}, {}).used->FindEntryOrNull("feather.kdata"));
    EXPECT_TRUE(FindAssetUsage({}, {{}, {"/game/village/"}, {}}, {"characters/ann.kdata"})
                    .used->FindEntryOrNull("feather.kdata"));
}

TEST(AssetUsage, WhatAHiddenFileNeedsIsUsed) {
    // Both folders have a lamp.kdata, and only the one in yard refers to the lantern. If just the
    // other one were read, square/lantern.kdata would be listed as unused.
    const TestWorkspace workspace{{"content/village/lamp.kdata", ""},
                                  {"content/yard/lamp.kdata", "square/lantern.kdata\n"},
                                  {"content/village/square/lantern.kdata", ""}};
    BuildFreshCache();
    EXPECT_EQ(Names(FindAssetUsage({}, {{"/square/"}, {}, {}}, {}).unused), "");
}

TEST(AssetUsage, OpenedFilesAreNamedLikeTheirSources) {
    const Content content;
    const std::string log = content.NativePath("opened_files.txt");
    // The stream is a temporary, so the file is closed and complete after this statement. The
    // lines cover a Windows line end, a name without the rest, an empty line, a name that only its
    // path explains, and a failure without a path.
    std::ofstream(log) << "lamp.kdata_c,OK,c:/game/village/lamp.kdata_c\r\n"
                          "lamp.kdata\n\n"
                          "pak:hat,OK,"
                       << content.NativePath("game/village/hat.kdata_c")
                       << "\n"
                          "nothing,Failed,\n";
    // lamp.kdata is in the log twice, compiled and as a source, but is expected once. hat.kdata
    // gets its name from the path, as "pak:hat" has no extension.
    EXPECT_EQ(ReadOpenedAssets(log.c_str()), (CUtlVector<CUtlString>{"lamp.kdata", "hat.kdata"}));
    EXPECT_TRUE(ReadOpenedAssets("no_such_log.txt").empty());
}

// --- The window ---

class MoveUnused : public testing::Test {
protected:
    MoveUnused() {
        // Set before the window is made, so that no message box can wait for a click in its
        // constructor either.
        g_MessageBoxAnswer = [](const QString&, const QString&) { return QMessageBox::Ok; };
        m_pDialog =
            std::make_unique<CQMoveUnusedDialog>(CUtlVector<IAsset*>{g_pAssetSystem->FindAsset("square.kdata")});
        // The unique_ptr owns the window. If closing deleted it as well, it would be deleted
        // twice.
        m_pDialog->setAttribute(Qt::WA_DeleteOnClose, false);
        m_pDialog->show();
        QApplication::processEvents();
    }
    ~MoveUnused() override { g_MessageBoxAnswer = nullptr; }

    // The order matters: QApplication keeps a reference to the count, widgets need the
    // application, and the window looks up an asset of m_Content. They are destroyed the other way
    // round, the window first.
    int m_nArguments = 0;
    QApplication m_Application{m_nArguments, nullptr};
    Content m_Content;
    std::unique_ptr<CQMoveUnusedDialog> m_pDialog;
};

TEST_F(MoveUnused, Reports) {
    // Parts of the report are compared, not the whole, so other sections can change without
    // breaking this test.
    const CBufferString report = m_pDialog->WriteReport();
    for (const char* line :
         {"<h2>Map:</h2><h3><br>square.kdata<br></h3>",
          "<h2>1 Good Assets in asset folders:</h2>\nsquare/bench.kdata&nbsp;<br>",
          "used OUTSIDE OF asset folders and kmap:</h2>\nsquare/sign.kdata&nbsp;<br>Referenced by:<br>"
          "&nbsp;&nbsp;harbour.kdata<br>"})
        EXPECT_NE(report.find(line), report.npos) << line << '\n' << report;
    const CBufferString list = m_pDialog->WriteExcludeList();
    EXPECT_NE(list.find("+/maps/square.kpk<br>+/maps/square.nav<br>"), list.npos) << list;
}

TEST_F(MoveUnused, ReportsOnWhatWasSavedWhileTheWindowIsOpen) {
    // The file is written without a word to the asset system or the window. The report has to
    // notice by itself that old.kdata is used now, which makes two good assets with bench.kdata.
    m_Content.Write("content/village/square.kdata", "square/bench.kdata\nsquare/old.kdata\n");
    const CBufferString report = m_pDialog->WriteReport();
    EXPECT_NE(report.find("<h2>2 Good Assets in asset folders:"), report.npos) << report;

    // All that the map needs would seem to be unused.
    std::filesystem::rename(m_Content.NativePath("content/village/square.kdata"),
                            m_Content.NativePath("content/village/plaza.kdata"));
    QString boxes;
    g_MessageBoxAnswer = [&](const QString&, const QString& text) { return boxes += text, QMessageBox::Ok; };
    // The list is empty rather than wrong, and the message box names the map that can't be found.
    EXPECT_EQ(m_pDialog->WriteExcludeList(), "");
    EXPECT_TRUE(boxes.contains("</h3>square.kdata<br>")) << boxes.toStdString();
}

TEST_F(MoveUnused, TreesKeepWhatIsExpandedAndSelected) {
    CQCombinedAssetTreeModel model;
    CQCombinedAssetTree tree(&model, 200);
    // Fills the model from a cache that holds just these names. That cache is gone when the lambda
    // returns, so the model can't go on using it.
    const auto rebuild = [&](std::initializer_list<const char*> names) {
        CAssetsCache used;
        for (const char* name : names)
            used.GetEntry(used.FindOrAddEntry(name))->flags = ASSET_EXCLUDED | ASSET_USED_BY_MAP;
        model.Rebuild(used);
    };
    AssetTree paths;
    // A slash at the end makes no difference, so a folder can't get into the tree twice.
    EXPECT_EQ(paths.FindOrAddFolder("square/"), paths.FindOrAddFolder("square"));
    rebuild({"characters/ann.kdata", "lamp.kdata", "square/old.kdata"});
    tree.expandAll();
    const QModelIndex village = model.index(0, 0);
    // All three files have ASSET_USED_BY_MAP and none is needed by the game.
    EXPECT_EQ(village.siblingAtColumn(1).data(), "KMAP 3 Char/Wpn 0");
    // Persistent indices follow their items when rows are added or removed. A plain one such as
    // village may be stale after the next rebuild, and isn't used after it. The rows below village
    // are "Files:" with lamp.kdata, then characters, then square.
    QPersistentModelIndex files = model.index(0, 0, village), square = model.index(2, 0, village);
    QPersistentModelIndex old = model.index(0, 0, model.index(0, 0, square));
    EXPECT_EQ(files.data(), "Files:");
    EXPECT_EQ(old.data(), "old.kdata");
    tree.selectionModel()->select(old, QItemSelectionModel::Select | QItemSelectionModel::Rows);
    EXPECT_EQ(tree.GetSelectedAssets().front()->GetName(), std::string("square/old.kdata"));
    // A folder that is dragged along adds nothing to the text.
    const std::unique_ptr<QMimeData> dragged(model.mimeData({village, old}));
    EXPECT_EQ(dragged->text(), "square/old.kdata");

    rebuild({"square/bench.kdata", "square/old.kdata"});
    // Without lamp.kdata there is no file directly in village, so its "Files:" row goes and square
    // moves up from row 2 to row 1.
    EXPECT_FALSE(files.isValid());
    EXPECT_EQ(square.row(), 1); // characters is empty, but still there
    EXPECT_TRUE(tree.isExpanded(square));
    // bench.kdata now sorts before it, and the index has followed from row 0.
    EXPECT_EQ(old.row(), 1);
    rebuild({});
    EXPECT_FALSE(old.isValid());
    EXPECT_TRUE(tree.GetSelectedAssets().empty());
    QMenu menu;
    // square has no files left, but its folder and the index to it are still valid.
    tree.FillMenu(&menu, square);
    EXPECT_TRUE(std::ranges::any_of(menu.actions(),
                                    [](QAction* action) { return action->text() == "Expand square recursively"; }));
}

TEST_F(MoveUnused, FullTreeCountsFilesOnce) {
    // The 3000 bytes make square the largest folder, whatever the few bytes in the others add up
    // to. The asset system has to be told of the new file.
    m_Content.Write("content/village/square/big.kdata", std::string(3000, ' '));
    g_pAssetSystem->NotifyPathChanged("c:/content/village/square/big.kdata");
    CQFullAssetTreeModel model;
    // The second time would double the numbers if the model kept those of the first.
    for (int i = 0; i < 2; ++i)
        model.Rebuild({"square/old.kdata"},
                      [](const CUtlString& path) { return path.find("sign.kdata") != path.npos; });
    // Files directly in village have no row here, so square and characters are all. Without both
    // rows the checks below would be pointless, hence ASSERT.
    ASSERT_EQ(model.rowCount(), 2);
    EXPECT_EQ(model.index(0, 0).data(), "square"); // the largest comes first
    // Of bench, old, sign and big the predicate leaves out sign, hence 3. Only old is in the list
    // of references, hence 1 below.
    EXPECT_TRUE(model.index(0, 1).data().toString().startsWith("#3 / "))
        << model.index(0, 1).data().toString().toStdString();
    EXPECT_TRUE(model.index(0, 1).data().toString().contains("Refs #1 / "));
    EXPECT_NE(model.WriteFolderReport().find("characters : "), std::string::npos) << model.WriteFolderReport();
}

} // namespace
