/*
 * Tests the cache that knows which content files refer to which, and the parent links that a load
 * context draws from it. The cache tests change a workspace, let a cache update itself and compare
 * how many lists were read, or the links from Graph, with what the change calls for. A further
 * CAssetsCache on the same workspace stands for the next start of the program and has to live on
 * what an earlier one saved. The ParentLinks tests update the shared cache first, then call
 * UpdateParentLinks and look at m_Parents.
 */
#include "copyrename/assetscache.h"

#include "copyrename/messagebox.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "list_handler.h"
#include "morv0/hash.h"
#include "moves.h"
#include "standin/testworkspace.h"
#include "virtual_display.h"

#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <QApplication>
#include <set>

namespace {

constexpr const char kFile[] = "game/village/dev/move_assetcache_temp.data";

// 40 lists that name each other and an image, as one start of the program after the other finds them.
struct Content : TestWorkspace {
    Content() : TestWorkspace{{"content/village/wood.tga", ""}, {"content/village/wood_mip1.tga", ""}} {
        // List 1 names 107 and 104 (1 * 7 and 1 * 1 + 3), and only list 23 names 101, since 23 * 7
        // = 161 wraps to 1.
        for (int i = 0; i < 40; ++i)
            Write("content/village/" + Name(i),
                  CUtlString::CreateFormatted("%s\n%s\nwood.tga\n", Name(i * 7).c_str(), Name(i * i + 3).c_str()));
        Reopen();
    }
    // All names have three digits, 100 to 139, which the test that patches bytes relies on.
    static std::string Name(int i) { return std::to_string(100 + i % 40) + ".kdata"; }
};

std::map<std::string, std::string> Graph(CAssetsCache& cache) {
    std::map<std::string, std::string> graph;
    for (const CacheFile_t& entry : cache.GetEntries()) {
        // The set sorts the links, so the cache may keep them in any order; a link that occurs
        // twice counts once. An entry without links gets no line.
        std::set<std::string> links;
        for (int child : entry.children) links.insert(cache.GetEntry(child)->name + ' ');
        for (int parent : entry.parents) links.insert("<- " + cache.GetEntry(parent)->name + ' ');
        for (const std::string& link : links) graph[entry.name] += link;
    }
    return graph;
}

// How many lists a new start of the program has to read.
int Update(CAssetsCache& cache) {
    g_nFilesListed = 0;
    cache.UpdateCacheWithUI(nullptr);
    EXPECT_TRUE(cache.IsUpToDate());
    return g_nFilesListed;
}

TEST(AssetsCache, ReadsOnlyWhatHasChanged) {
    Content content;
    std::map<std::string, std::string> graph;
    {
        CAssetsCache cache;
        EXPECT_EQ(Update(cache), 40);
        graph = Graph(cache);
        EXPECT_EQ(graph["101.kdata"], "104.kdata 107.kdata <- 123.kdata wood.tga ");
        EXPECT_EQ(graph["wood_mip1.tga"], "<- wood.tga ");
        EXPECT_EQ(cache.GetReferrers("WOOD.tga").Count(), 40);
        EXPECT_EQ(Update(cache), 0);
    }
    content.Reopen();
    {
        CAssetsCache cache;
        // This cache is new and reads no list, so all it knows comes from the file that the first
        // one saved.
        EXPECT_EQ(Update(cache), 0);
        EXPECT_EQ(Graph(cache), graph);
    }
    content.Write("content/village/101.kdata", "<<< broken: c:/content/village/105.kdata, Wood_mip1.tga.");
    g_pFullFileSystem->RemoveFile("c:/content/village/102.kdata");
    content.Reopen();
    CAssetsCache cache;
    // These are 101 itself and 106, the one list that names 102 (6 * 7 = 42 wraps to 2).
    EXPECT_EQ(Update(cache), 2) << "and the one that names the file that has gone";
    // 104, 107 and wood.tga are from the last good listing, 105 and wood_mip1.tga from the broken
    // text.
    EXPECT_EQ(Graph(cache)["101.kdata"], "104.kdata 105.kdata 107.kdata <- 123.kdata wood.tga wood_mip1.tga ")
        << "a file that can't be read still refers to what it did, and to what its text names";
    // The deleted file keeps an entry, without time and children, while 106 still names it.
    EXPECT_EQ(cache.FindEntryOrNull("102.kdata")->fileTime, 0);
    EXPECT_TRUE(cache.FindEntryOrNull("102.kdata")->children.empty());

    // While the program runs, the asset system tells of changes.
    content.Write("content/village/103.kdata", "new.kdata\n");
    content.Write("content/village/wood.txt", "");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/103.kdata");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/wood.txt");
    EXPECT_FALSE(cache.IsUpToDate());
    // 103 was changed and 101 is tried again; wood.txt is no list and doesn't count, though it
    // gets its link.
    EXPECT_EQ(Update(cache), 2) << "and the file that couldn't be read";
    EXPECT_EQ(Graph(cache)["new.kdata"], "<- 103.kdata ");
    EXPECT_EQ(Graph(cache)["wood.txt"], "<- wood.tga ");
}

// Three mods have an a.kdata, and the one in village hides those in extra and core. Hidden
// referrers are given by their full path, in lower case.
TEST(AssetsCache, KnowsWhatHiddenFilesReferTo) {
    const TestWorkspace workspace{
        {"gameinfo.gi", R"("GameInfo" { "mods" { "village" "" "core" "readonly" "extra" "" } })"},
        {"content/village/props/a.kdata", ""},
        {"content/village/wood.tga", ""},
        {"content/extra/Props/A.kdata", "../wood.tga\n./b.kdata\n"},
        {"content/extra/Props/b.kdata", ""},
        {"content/core/props/a.kdata", "wood.tga\n"}};
    const auto referrers = [](CAssetsCache& cache) {
        std::multiset<std::string> names;
        for (const char* name : {"wood.tga", "props/b.kdata"})
            for (const CUtlString& referrer : cache.GetReferrers(name)) names.insert(referrer);
        return names;
    };
    const std::string hidden = "c:/content/extra/props/a.kdata", fixed = "c:/content/core/props/a.kdata";
    const std::multiset<std::string> all{hidden, hidden, fixed};
    {
        CAssetsCache cache;
        // Hidden lists are read as well: two a.kdata besides that of village, and b.kdata.
        EXPECT_EQ(Update(cache), 4);
        EXPECT_EQ(referrers(cache), all);
        EXPECT_EQ(Update(cache), 0);
    }
    CAssetsCache cache;
    EXPECT_EQ(Update(cache), 0);
    EXPECT_EQ(referrers(cache), all);
    // With the other two gone, the file in extra is the one that props/a.kdata means, and core's
    // reference to wood.tga has vanished.
    for (const char* mod : {"village", "core"}) {
        const std::string path = std::string("c:/content/") + mod + "/props/a.kdata";
        g_pFullFileSystem->RemoveFile(path.c_str());
        g_pAssetSystem->NotifyPathChanged(path.c_str());
    }
    Update(cache);
    EXPECT_EQ(referrers(cache), (std::multiset<std::string>{"props/a.kdata", "props/a.kdata"})) << "it has a name now";
}

// What a name means can depend on which files there are.
TEST(AssetsCache, ExaminesAgainWhoLookedForAFileInVain) {
    TestWorkspace workspace{{"content/village/props/house.kdata", "../shared/wood.tga\n+latch.lua\n"},
                            {"content/village/props/other.kdata", "../shared/brick.tga\n"}};
    const auto change = [&](const char* name, bool isThere) {
        const std::string path = std::string("content/village/") + name;
        if (isThere)
            workspace.Write(path, "");
        else
            g_pFullFileSystem->RemoveFile(("c:/" + path).c_str());
        g_pAssetSystem->NotifyPathChanged(("c:/" + path).c_str());
    };
    CAssetsCache& cache = GetAssetsCache();
    EXPECT_EQ(Update(cache), 2);
    // Loaded while both files are missing, so the link to wood.tga has to come in later through
    // UpdateParentLinks.
    CCopyRename_LoadContext window("props/house.kdata");
    FinishLoading(window);
    // Only house.kdata has looked for these, so one list is read and other.kdata is left alone.
    for (const char* name : {"shared/wood.tga", "props/latch.lua"}) {
        change(name, true);
        EXPECT_EQ(Update(cache), 1) << name;
        EXPECT_EQ(Graph(cache)[name], "<- props/house.kdata ");
    }
    change("elsewhere.tga", true);
    EXPECT_EQ(Update(cache), 0);
    window.UpdateParentLinks();
    EXPECT_TRUE(window.GetRootHandler()->GetDirectChildren().HasElement(window.FindHandler("shared/wood.tga")));

    workspace.Reopen(); // the next start of the program finds the same
    CAssetsCache next;
    EXPECT_EQ(Update(next), 0);
    change("shared/wood.tga", false);
    EXPECT_EQ(Update(next), 1);
    // other.kdata looks for brick.tga in shared, yet a file of that name in another folder is
    // enough to have it read again.
    change("brick.tga", true);
    EXPECT_EQ(Update(next), 1);
    ForgetAssetsCache();
}

// Files of older versions of the program: one byte of each entry says how its references were found.
TEST(AssetsCache, ExaminesAgainWhatWasListedByOtherRules) {
    const Content content;
    CAssetsCache first, second;
    Update(first);
    std::string data = content.Read(kFile);
    // Overwrites the byte before each three-digit name: the match is at the dot, so the name
    // starts 3 bytes before it.
    for (size_t at = 0; (at = data.find(".kdata", at)) != data.npos; ++at) data[at - 4] = 2;
    // The last 8 bytes are a hash of all before them. It is made anew, so that the file counts as
    // whole and only the changed byte can cause the reading.
    const uint64_t hash = MurmurHash64B(data.substr(0, data.size() - 8), 0);
    std::memcpy(&data[data.size() - 8], &hash, 8);
    content.Write(kFile, data);
    EXPECT_EQ(Update(second), 40);
}

TEST(AssetsCache, SurvivesADamagedFile) {
    const Content content;
    CAssetsCache first;
    Update(first);
    const std::map<std::string, std::string> graph = Graph(first);
    const std::string whole = content.Read(kFile);
    // True if a cache that starts from this data ends with all the original links; further entries
    // don't matter.
    const auto hasFoundAll = [&](const std::string& data) {
        content.Write(kFile, data);
        CAssetsCache cache;
        Update(cache);
        std::map<std::string, std::string> found = Graph(cache);
        return std::ranges::all_of(graph, [&](const auto& file) { return found[file.first] == file.second; });
    };
    for (size_t length = 0; length < whole.size(); length += 37) ASSERT_TRUE(hasFoundAll(whole.substr(0, length)));
    // The number of files, that of the first one's references, which follows its name and time, and anything else.
    std::vector<size_t> places = {4, whole.find(".kdata") + 7 + 8};
    for (size_t at = 0; at + 4 < whole.size(); at += 41) places.push_back(at);
    // Each place gets both patterns, each time in a fresh copy, so that only one spot is damaged
    // at a time.
    for (size_t at : places)
        for (const std::string& bytes : {std::string("\xff\xff\xff\x7f"), std::string(4, '\0')})
            ASSERT_TRUE(hasFoundAll(std::string(whole).replace(at, 4, bytes))) << at;
}

TEST(AssetsCache, GoesOnWhereItWasStopped) {
    const VirtualDisplay display;
    ASSERT_TRUE(display.IsRunning());
    int count = 3;
    const char* arguments[] = {"test", "-platform", "xcb", nullptr};
    const QApplication application(count, const_cast<char**>(arguments));
    const Content content;
    CAssetsCache whole;
    Update(whole);
    for (int stopAfter : {0, 9, 30}) {
        // Empties the saved file, or this round would start with what the last one knew and have
        // nothing to read.
        content.Write(kFile, "");
        User user;
        // Clicks when the count reaches stopAfter, and from then on holds up the reading.
        g_OnFileListed = [&](int before) {
            if (before == stopAfter) user.ClickStop();
            // The others wait for the click, which takes its time on a busy machine.
            if (before >= stopAfter) std::this_thread::sleep_for(std::chrono::milliseconds(300));
        };
        g_nFilesListed = 0;
        CAssetsCache stopped;
        stopped.UpdateCacheWithUI(nullptr);
        // The hook refers to the local user and would also click during the next update.
        g_OnFileListed = nullptr;
        EXPECT_FALSE(stopped.IsUpToDate());

        CAssetsCache next;
        // What was read before the click must have been saved: stopped after 9, at most 31 are
        // left. Lists that were finished during the stop may make it fewer.
        EXPECT_LE(Update(next), 40 - stopAfter);
        EXPECT_EQ(Graph(next), Graph(whole));
    }
}

TEST(AssetsCache, AsksForPatienceWhenMuchHasChanged) {
    Content content;
    for (int i = 0; i < 300; ++i) content.Write("content/village/more/" + std::to_string(i) + ".kdata", "");
    content.Reopen();
    int count = 3;
    const char* arguments[] = {"test", "-platform", "offscreen", nullptr};
    const QApplication application(count, const_cast<char**>(arguments));
    QWidget window;
    QStringList titles;
    g_MessageBoxAnswer = [&](const QString& title, const QString&) { return titles << title, QMessageBox::Ok; };
    CAssetsCache cache, second;
    cache.UpdateCacheWithUI(&window);
    EXPECT_EQ(titles.join(", "), "Update Content Dependencies, Dependencies Updated");
    second.UpdateCacheWithUI(&window);
    // The second cache finds nothing to read, so it shows no box and the two titles remain.
    EXPECT_EQ(titles.count(), 2);
    g_MessageBoxAnswer = nullptr;
}

TEST(ParentLinks, LeadToAllThatReferToAMovedFile) {
    const TestWorkspace workspace{{"content/village/wall.kdata", "wood.tga\n"},
                                  {"content/village/door.kdata", "wood.tga\nfar.kdata\n"},
                                  {"content/village/far.kdata", "farther.kdata"},
                                  {"content/village/farther.kdata", ""},
                                  {"content/village/wood.tga", ""}};
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    CCopyRename_LoadContext context("wall.kdata");
    FinishLoading(context);
    const CCopyRename_Base* wood = context.FindHandler("wood.tga");
    context.UpdateParentLinks();
    EXPECT_EQ(Names(wood->m_Parents), "wall.kdata ") << "it stays, but the links among the files are there";

    // Once the file is to move, its referrers from outside the context are brought in: door.kdata
    // comes, with far.kdata as a merely named child, and the search ends there.
    context.FindHandler("wood.tga")->m_nFileAction = FileOp::Move;
    context.UpdateParentLinks();
    EXPECT_EQ(Names(wood->m_Parents), "door.kdata wall.kdata ");
    EXPECT_EQ(context.FindHandler("far.kdata")->m_nState, ECopyRenameState::Cached);
    EXPECT_FALSE(context.FindHandler("farther.kdata")) << "it has nothing to do with the move";
    EXPECT_TRUE(context.GetRootHandler());
}

TEST(ParentLinks, LeadToFilesThatWereOnlyNamedSoFar) {
    const TestWorkspace workspace{{"content/village/wall.kdata", "wood.tga\n"},
                                  {"content/village/door.kdata", "wood.tga\n"},
                                  {"content/village/house.kdata", "wall.kdata\ndoor.kdata\n"},
                                  {"content/village/wood.tga", ""}};
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    CCopyRename_LoadContext context("wall.kdata");
    FinishLoading(context);
    context.GetRootHandler()->m_nFileAction = FileOp::Move;
    context.UpdateParentLinks(); // brings the house, which names the door
    // door.kdata is known by name already, and must still become a parent of the image.
    context.FindHandler("wood.tga")->m_nFileAction = FileOp::Move;
    context.UpdateParentLinks();
    EXPECT_EQ(Names(context.FindHandler("wood.tga")->m_Parents), "door.kdata wall.kdata ");
}

TEST(ParentLinks, LeadToWhatOtherProgramsHaveSavedMeanwhile) {
    const TestWorkspace workspace{{"content/village/wall.kdata", "door.kdata\nstairs.kdata\n"},
                                  {"content/village/door.kdata", "brass.kdata\n"},
                                  {"content/village/brass.kdata", ""},
                                  {"content/village/wood.tga", ""}};
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    CCopyRename_LoadContext context({g_pAssetSystem->FindAsset("wall.kdata"), g_pAssetSystem->FindAsset("wood.tga")});
    FinishLoading(context);
    context.FindHandler("wood.tga")->m_nFileAction = FileOp::Move;

    // All three files come to name wood.tga, each from another state: door was loaded, roof
    // unknown, stairs named but missing.
    workspace.Write("content/village/door.kdata", "wood.tga\nbrass.kdata\nlock.kdata\n");
    workspace.Write("content/village/roof.kdata", "wood.tga\n");
    workspace.Write("content/village/stairs.kdata", "wood.tga\n"); // there was none
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    context.UpdateParentLinks();
    EXPECT_EQ(Names(context.FindHandler("wood.tga")->m_Parents), "door.kdata roof.kdata stairs.kdata ");
    EXPECT_EQ(context.FindHandler("lock.kdata")->GetFileAction(), FileOp::Keep) << "the user never saw it";

    // door lets go of wood.tga and must drop out. roof can't be read as a list, but its text still
    // names the image, so it stays a parent.
    workspace.Write("content/village/door.kdata", "brass.kdata\n");
    workspace.Write("content/village/roof.kdata", "<<<<< broken wood.tga\n");
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    context.UpdateParentLinks();
    EXPECT_EQ(Names(context.FindHandler("wood.tga")->m_Parents), "roof.kdata stairs.kdata ");
    // An unreadable parent can't be rewritten, so the attempt has to fail and say so instead of
    // leaving the old reference in silence.
    const RewriteResult refused =
        RewriteReferences(context, "roof.kdata", MoveFiles(context, {{"wood.tga", "oak.tga"}}));
    EXPECT_FALSE(refused.success);
    EXPECT_NE(refused.report.find("UNREADABLE"), std::string::npos) << refused.report;
}

// Such as the scene of a modelling application, from which several models were exported.
TEST(ParentLinks, LeadToAllThatNameASourceFile) {
    const TestWorkspace workspace{{"content/village/oak.kdata", "+trees.ma\n"},
                                  {"content/village/elm.kdata", "+trees.ma\n"},
                                  {"content/village/trees.ma", ""}};
    GetAssetsCache().UpdateCacheWithUI(nullptr);
    for (const char* chosen : {"trees.ma", "oak.kdata"}) {
        CCopyRename_LoadContext context(chosen);
        FinishLoading(context);
        CCopyRename_Base* source = context.GetRootHandler();
        // From trees.ma the root is the source itself; from oak.kdata it is the list's additional
        // file.
        if (!source->GetDirectAdditionalFiles().empty()) source = source->GetDirectAdditionalFiles()[0];
        source->m_nFileAction = FileOp::Move;
        context.UpdateParentLinks();
        std::set<std::string> names;
        for (const CCopyRename_Base* parent : source->m_Parents) names.insert(parent->m_sFileName);
        // Either way both lists must be parents, although at most one of them was chosen.
        EXPECT_EQ(names, (std::set<std::string>{"elm.kdata", "oak.kdata"})) << chosen;
    }
}

} // namespace
