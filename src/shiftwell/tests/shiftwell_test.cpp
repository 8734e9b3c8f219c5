#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/schemasystem.h"
#include "morv0/files.h"
#include "morv0/logging.h"
#include "morv0/process.h"
#include "morv0/tests/temp_folder.h"
#include "morv0/text.h"
#include "shiftwell/ishiftwellsystem.h"
#include "standin/testworkspace.h"

#include <dlfcn.h>
#include <functional>
#include <gtest/gtest.h>
#include <QApplication>
#include <QDeadlineTimer>
#include <QPushButton>
#include <QTimer>
#include <QWidget>
#include <set>
#include <span>
#include <thread>

namespace {

// Looks a function up by its unmangled name. The handle is kept and not closed, so the library's
// state lasts from test to test. RTLD_LOCAL keeps its symbols from resolving references of
// libraries loaded later, and RTLD_NOW makes a missing symbol fail here instead of at a first
// call.
template <class Function> Function* Export(const char* name) {
    static void* library = dlopen(LIBRARY, RTLD_NOW | RTLD_LOCAL);
    EXPECT_TRUE(library) << dlerror();
    return reinterpret_cast<Function*>(dlsym(library, name));
}

void* Create(const char* versionName, int* returnCode) {
    return Export<void*(const char*, int*)>("CreateInterface")(versionName, returnCode);
}

// Asks the factory again on each call and relies on getting the same object, which the next test
// confirms. It needs no connected host.
IShiftwellSystem& System() {
    return *static_cast<IShiftwellSystem*>(Create(SHIFTWELLSYSTEM_INTERFACE_VERSION, nullptr));
}

TEST(Library, OffersItsInterfaceByExactName) {
    // Starts at -1 so that both the 0 for success and the 1 for failure prove that the library
    // wrote the code.
    int code = -1;
    EXPECT_EQ(Create("ShiftwellSystem_001", &code), &System());
    EXPECT_EQ(code, 0);
    EXPECT_EQ(Create("shiftwellsystem_001", &code), nullptr);
    EXPECT_EQ(code, 1);
}

TEST(Library, AnswersBuildProperties) {
    // Has to match the memory layout the library writes to: eight bytes for either a pointer or an
    // integer, then the kind. The checks below show kind 0 with a text and kind 1 with an integer.
    struct Value {
        union {
            const char* text;
            int64_t integer;
        };
        int kind;
    };
    auto* get = Export<bool(int, Value*)>("BinaryProperties_GetValue");
    // 77 and 5 are marks that the library would not write itself, so an index out of range that
    // still touched the value would show.
    Value value{{.integer = 77}, 5};
    EXPECT_FALSE(get(8, &value));
    EXPECT_FALSE(get(-1, &value));
    EXPECT_EQ(value.integer, 77);
    EXPECT_TRUE(get(3, &value));
    EXPECT_STREQ(value.text, "shiftwell");
    EXPECT_EQ(value.kind, 0);
    EXPECT_TRUE(get(7, &value));
    EXPECT_EQ(value.integer, 2);
    EXPECT_EQ(value.kind, 1);
}

// Anything else could clash with what the host has of the same name.
TEST(Library, ExportsWhatHostsCallAndItsLog) {
    // nm lists the dynamic symbols (-D) with readable C++ names (-C), and --defined-only leaves
    // out what the library merely imports.
    const ProcessResult symbols = RunProcess(std::vector<std::string>{"nm", "-DC", "--defined-only", LIBRARY});
    ASSERT_TRUE(symbols.Succeeded()) << symbols.failure << symbols.errors;
    std::vector<std::string> functions;
    for (const CUtlString& line : K_SplitString(symbols.output, "\n")) {
        // A line reads "address type name", as in "00001234 T Msg(char const*, ...)". Cutting
        // after the second space keeps the whole name, including the spaces inside its parameter
        // list.
        const std::string name = line.substr(line.find(' ', line.find(' ') + 1) + 1);
        if (!name.starts_with("LoggingSystem_") && !name.ends_with("ILoggingListener")) functions.push_back(name);
    }
    // Strings compare by bytes here, so capitals come before small letters: "Warning" stands
    // before "compiletargetexprLexerNew" in the expected list. A new export must be put in at that
    // place.
    std::ranges::sort(functions);
    EXPECT_EQ(functions,
              (std::vector<std::string>{"Assimp::aiAssertViolation(char const*, char const*, int)",
                                        "BinaryProperties_GetValue",
                                        "CreateInterface",
                                        "DevMsg(char const*, ...)",
                                        "GetResourceManifestCount",
                                        "GetResourceManifests",
                                        "InstallSchemaBindings",
                                        "Msg(char const*, ...)",
                                        "Warning(char const*, ...)",
                                        "compiletargetexprLexerNew",
                                        "compiletargetexprLexerNewSSD",
                                        "compiletargetexprParserNew",
                                        "compiletargetexprParserNewSSD",
                                        "generic_exprLexerNew",
                                        "generic_exprLexerNewSSD",
                                        "generic_exprParserNew",
                                        "generic_exprParserNewSSD",
                                        "kfxexprLexerNew",
                                        "kfxexprLexerNewSSD",
                                        "kfxexprParserNew",
                                        "kfxexprParserNewSSD"}));
}

// The first connect of the process installs them, so this test runs before all others that connect.
TEST(Library, DescribesItsClassesAndResourcesToTheHost) {
    TestWorkspace workspace({});
    EXPECT_EQ(Export<int()>("GetResourceManifestCount")(), 6);
    // An unsuccessful call must not get in the way of the bindings, which are looked up after
    // Connect below.
    EXPECT_FALSE(Export<bool(const char*, ISchemaSystem*)>("InstallSchemaBindings")("SchemaSystem_002", nullptr));
    System().Connect(&StandInHost::CreateInterface);
    ISchemaSystemTypeScope* scope = g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    EXPECT_TRUE(scope->FindClass("CEntityIdentity"));
    EXPECT_TRUE(scope->FindEnum("PulseValueType_t"));
    System().Disconnect();
}

// Runs the full cycle twice on one system object. The mod's name comes from the folder under
// content, so anything kept from the first round would show as "village" where "castle" is due.
TEST(ShiftwellSystem, StartsAndEndsTwice) {
    for (const char* mod : {"village", "castle"}) {
        TestWorkspace workspace{{std::string("content/") + mod + "/a.kmat", ""}};
        ASSERT_TRUE(System().Connect(&StandInHost::CreateInterface));
        EXPECT_EQ(System().Init(), 1);
        CUtlString name;
        System().GetModName(&name);
        EXPECT_EQ(name, mod);
        System().Shutdown();
        System().Disconnect();
    }
}

// --- Other hosts ----------------------------------------------------------------------------------------

// A host that has only what the library can't do without.
void* OfferThreeInterfaces(const char* name, int* returnCode) {
    // Relies on GetDependencies listing the indispensable interfaces first. For any other name the
    // result is null and the return code stays as it was.
    for (const auto& needed : std::span(System().GetDependencies(), 3))
        if (!std::strcmp(needed.interfaceVersion, name)) return StandInHost::CreateInterface(name, returnCode);
    return nullptr;
}

// Gives a particle file in KeyValues3 text with a single resource reference. Moving the file named
// by child must change that reference, which makes fixups visible by comparing whole files.
std::string Particles(const std::string& child) {
    return "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
           "format:kpcf57:version{4f75132e-4f5d-493c-958e-3bb4328089ba} -->\n{\n\tm_hChild = resource:\"" +
           child + "\"\n}\n";
}

// Moves one file of the village mod and returns the success flag with the report. The batch comes
// by value, so callers can preset other settings; only bExecute and bCompile are overwritten. For
// "leaf.kpcf" the source path becomes "c:/content/village/leaf.kpcf".
std::pair<bool, std::string> MoveParticles(const std::string& from, const std::string& to,
                                           CopyRenameBatch_t batch = {}) {
    batch.bExecute = batch.bCompile = true;
    CopyRenameFileBase_t& file = *batch.entries.emplace(batch.entries.end());
    file.sourceName = from;
    file.destinationName = to;
    file.sourcePath = "c:/content/village/" + from;
    file.destinationPath = "c:/content/village/" + to;
    file.bMove = true;
    CBufferString report;
    // The result only points to the report, so the report is declared first and copied into the
    // returned pair.
    CopyRenameResult_t result{.report = &report};
    System().CopyOrMoveAssets(&batch, &result);
    return {result.bSuccess, report};
}
std::pair<bool, std::string> MoveLeaf(CopyRenameBatch_t batch = {}) {
    return MoveParticles("leaf.kpcf", "autumn/leaf.kpcf", std::move(batch));
}

// Both have files of the same names, but only in the second one does the tree refer to the leaf.
TEST(Workspaces, ShareNothing) {
    const TempFolder first, second;
    for (const TempFolder* folder : {&first, &second}) {
        // The leaf refers to its own temporary folder's path. This makes the two leaves differ, so
        // a file taken from the wrong workspace can be recognized by its content.
        folder->Put("content/village/leaf.kpcf", Particles(folder->path));
        folder->Put("content/village/tree.kpcf", Particles(folder == &first ? "" : "leaf.kpcf"));
        folder->Put("game/village/readme.txt", "");
    }
    for (const TempFolder* folder : {&first, &second}) {
        CUtlString error;
        // Lives for one pass and is declared before Connect, so it ends after the Disconnect at
        // the bottom of the loop.
        const std::unique_ptr<StandInHost> host = StandInHost::Open(folder->path, {}, &error);
        ASSERT_TRUE(host) << error;
        ASSERT_TRUE(System().Connect(&OfferThreeInterfaces));
        EXPECT_EQ(System().Init(), 1);
        const auto [succeeded, report] = MoveLeaf();
        EXPECT_TRUE(succeeded) << report;
        // With three interfaces there is no compiler and no way to start tools. The move succeeds
        // nevertheless, but the report must say what was left out.
        for (const char* missing : {"no resource compiler", "starts no tools"})
            EXPECT_NE(report.find(missing), report.npos) << report;
        EXPECT_EQ(folder->Get("content/village/autumn/leaf.kpcf"), Particles(folder->path));
        EXPECT_FALSE(std::filesystem::exists(folder->path + "/content/village/leaf.kpcf"));
        // Only the first pass can check this, as the second one moves that leaf itself.
        if (folder == &first) {
            EXPECT_EQ(second.Get("content/village/leaf.kpcf"), Particles(second.path));
        }
        System().Shutdown();
        System().Disconnect();
    }
    // The first tree had no reference to the leaf and must be unchanged, though the second one has
    // the same name and is rewritten.
    EXPECT_EQ(first.Get("content/village/tree.kpcf"), Particles(""));
    EXPECT_EQ(second.Get("content/village/tree.kpcf"), Particles("autumn/leaf.kpcf"));
    // An environment variable would last for the whole process and so reach the tests that follow.
    EXPECT_FALSE(std::getenv("SHIFTWELL_WORKSPACE"));
}

// Its file system and its asset system stay the same. At first it has none open.
TEST(Workspaces, AreFollowedWhenTheHostOpensAnotherOne) {
    const TempFolder first, second;
    for (const TempFolder* folder : {&first, &second}) {
        folder->Put("content/village/leaf.kpcf", Particles(folder->path));
        folder->Put("content/village/tree.kpcf", Particles(folder == &first ? "" : "leaf.kpcf"));
    }
    CUtlString error;
    const std::unique_ptr<StandInHost> host = StandInHost::Open(first.path, {}, &error);
    ASSERT_TRUE(host) << error;
    SetWorkspaceFolder("");
    ASSERT_TRUE(System().Connect(&OfferThreeInterfaces));
    EXPECT_EQ(System().Init(), 1);
    // The first leaf goes to autumn, then the second one to winter, then the first one back from
    // autumn. The third move only works if the library sees the first workspace as the first move
    // left it, not the state of the second.
    const struct {
        const TempFolder* folder;
        const char *from, *to;
        std::string firstLeaf, secondLeaf; // where they are then
    } moves[] = {
        {&first, "leaf.kpcf", "autumn/leaf.kpcf", "autumn/leaf.kpcf", "leaf.kpcf"},
        {&second, "leaf.kpcf", "winter/leaf.kpcf", "autumn/leaf.kpcf", "winter/leaf.kpcf"},
        {&first, "autumn/leaf.kpcf", "leaf.kpcf", "leaf.kpcf", "winter/leaf.kpcf"},
    };
    for (const auto& move : moves) {
        SetWorkspaceFolder(move.folder->path); // as the host's, not as the library's
        // The connection stays open between the moves, so this notice is what tells of the new
        // content. It has to come after the folder was set, or the old folder would be read again.
        host->Get<IAssetSystem>()->NotifyPathChanged("c:/content");
        const auto [succeeded, report] = MoveParticles(move.from, move.to);
        EXPECT_TRUE(succeeded) << report;
        // Looks at all three places in both workspaces after each move, so a leaf that was copied,
        // lost or moved in the wrong workspace is noticed at once. For a place without a file, Get
        // is expected to return an empty text.
        for (const char* place : {"leaf.kpcf", "autumn/leaf.kpcf", "winter/leaf.kpcf"}) {
            const std::string path = std::string("content/village/") + place;
            EXPECT_EQ(first.Get(path), place == move.firstLeaf ? Particles(first.path) : "") << place;
            EXPECT_EQ(second.Get(path), place == move.secondLeaf ? Particles(second.path) : "") << place;
        }
    }
    EXPECT_EQ(first.Get("content/village/tree.kpcf"), Particles(""));
    // Only the second tree follows its leaf; the first keeps its text through two moves of the
    // leaf beside it.
    EXPECT_EQ(second.Get("content/village/tree.kpcf"), Particles("winter/leaf.kpcf"));
    System().Shutdown();
    System().Disconnect();
}

// Without the folder behind c:/ there is no trash, which shows before the first change.
TEST(Workspaces, AMoveNeedsToKnowTheFolder) {
    const TestWorkspace workspace({{"content/village/leaf.kpcf", Particles("")}}, false, {.namesFolder = false});
    System().Connect(&OfferThreeInterfaces);
    const auto [succeeded, report] = MoveLeaf();
    EXPECT_FALSE(succeeded);
    EXPECT_NE(report.find("There is no trash for this file"), report.npos) << report;
    // Both ends are read, as a refused move must neither remove the source nor leave a destination
    // behind.
    EXPECT_EQ(workspace.Read("content/village/leaf.kpcf"), Particles(""));
    EXPECT_EQ(workspace.Read("content/village/autumn/leaf.kpcf"), "");
    System().Disconnect();
}

// The factory is passed as a plain function pointer and can't capture anything, so the name to
// withhold and the names given out are kept in these two variables.
const char* s_pLeftOut = "";
std::set<std::string> s_Offered;
void* OfferAllOthers(const char* name, int* returnCode) {
    void* const offer = TextView(name) == s_pLeftOut ? nullptr : StandInHost::CreateInterface(name, returnCode);
    if (offer) s_Offered.insert(name);
    return offer;
}

// Calls the seven window functions in turn. Tests also use it where no window may come up: without
// a connection, without a QApplication and from another thread.
void OpenAllWindows(const CUtlVector<IAsset*>& assets) {
    System().OpenMoveDialog(assets);
    System().OpenMoveUnusedDialog(assets);
    System().OpenCopyDialog(assets);
    System().OpenDeleteDialog(assets);
    System().OpenReplaceDialog(assets);
    System().OpenStatsDialog(assets);
    System().OpenReferenceGraph(assets);
}

// The first connection records which interfaces the library asks for. Then each of them is
// withheld once, and the library must either work without it or refuse until it is supplied.
TEST(Workspaces, NeedFilesAndAssetsAlone) {
    // The outputs are filled beforehand, so a refusal that leaves them alone would fail: bSuccess
    // has to turn from true to false, and the names "a", "b" and "c" have to become empty.
    const auto expectRefusal = [] {
        EXPECT_NE(MoveLeaf().second.find("Nothing was changed"), std::string::npos);
        CopyRenameBatch_t batch;
        CopyRenameResult_t result{.bSuccess = true};
        System().CopyFixupAndCompile(&batch, &result);
        EXPECT_FALSE(result.bSuccess);
        CUtlString name = "a", from = "b", to = "c";
        System().ComposeDestinationName({}, "leaf.kpcf", "", &name, &from, &to);
        EXPECT_EQ(name + from + to, "");
        // The assignment gives back the string itself, so this refills it and passes its address
        // in one step.
        System().GetModName(&(name = "a"));
        System().GetFirstContentSearchPath(&(from = "b"));
        EXPECT_EQ(name + from, "");
        OpenAllWindows({});
    };
    {
        const TestWorkspace workspace({});
        System().Connect(&OfferAllOthers);
        System().Disconnect();
    }
    // A copy, because s_Offered goes on being filled by the connections made in the loop.
    const std::set<std::string> names = s_Offered;
    // Without this, an empty set would let the loop below pass without having tested anything.
    EXPECT_GT(names.size(), 10u);
    for (const std::string& name : names) {
        SCOPED_TRACE(name);
        // Points into the string held by names, which stays unchanged until the loop is over.
        s_pLeftOut = name.c_str();
        const TestWorkspace workspace{{"content/village/leaf.kpcf", Particles("")},
                                      {"content/village/tree.kpcf", Particles("leaf.kpcf")}};
        const bool isNeeded = name == "KFileSystem017" || name == "AssetSystem001";
        // Connect succeeds even when one of the two needed interfaces is absent. Only Init tells,
        // by returning 0 instead of 1.
        EXPECT_TRUE(System().Connect(&OfferAllOthers));
        EXPECT_EQ(System().Init(), isNeeded ? 0 : 1);
        if (isNeeded) {
            expectRefusal();
            // Supplies just the missing interface, from the factory that withholds nothing. After
            // it Init succeeds, and the rest of the pass is the same as for the interfaces that
            // aren't needed.
            System().Reconnect(&StandInHost::CreateInterface, s_pLeftOut);
            EXPECT_EQ(System().Init(), 1);
        }
        OpenAllWindows({g_pAssetSystem->FindAsset("leaf.kpcf")}); // without a QApplication
        const auto [succeeded, report] = MoveLeaf();
        EXPECT_TRUE(succeeded) << report;
        EXPECT_EQ(workspace.Read("content/village/tree.kpcf"), Particles("autumn/leaf.kpcf"));
        System().Shutdown();
        System().Disconnect();
        // Once disconnected, the library must refuse again, whichever interface was missing
        // before.
        expectRefusal();
    }
}

TEST(Workspaces, AreNotChangedByRequestsThatOnlyTheLibraryMakes) {
    const TestWorkspace workspace{{"content/village/leaf.kpcf", Particles("")}};
    System().Connect(&OfferThreeInterfaces);
    // MoveParticles leaves these two flags alone, so the batch asks for execution and for a mere
    // list or fixup at once. The library must refuse such a batch as a whole and leave the leaf in
    // place.
    for (const CopyRenameSettings_t& settings : {CopyRenameSettings_t{.bListOnly = true}, {.bFixupOnly = true}}) {
        const auto [succeeded, report] = MoveLeaf({settings, {}});
        EXPECT_FALSE(succeeded);
        EXPECT_NE(report.find("Nothing was changed"), report.npos) << report;
        EXPECT_EQ(workspace.Read("content/village/leaf.kpcf"), Particles(""));
    }
    System().Disconnect();
}

TEST(Workspaces, WindowsCloseWithTheConnection) {
    int argc = 0;
    QApplication application(argc, nullptr);
    QTimer boxes; // confirms what the windows have to say
    // A modal box runs an event loop of its own, and this timer fires in there too. Without it, a
    // call that shows such a box would wait for a user forever.
    QObject::connect(&boxes, &QTimer::timeout, [] {
        if (QWidget* box = QApplication::activeModalWidget()) box->close();
    });
    boxes.start(0);
    const TestWorkspace workspace{{"content/village/leaf.kpcf", Particles("")},
                                  {"content/village/tree.kpcf", Particles("leaf.kpcf")}};
    ASSERT_TRUE(System().Connect(&OfferThreeInterfaces));
    EXPECT_EQ(System().Init(), 1);
    IAsset* leaf = g_pAssetSystem->FindAsset("leaf.kpcf");
    // Widgets belong to the thread of the QApplication, so calls from another one must open
    // nothing. The join makes sure that all seven calls have returned before the check.
    std::thread(OpenAllWindows, CUtlVector<IAsset*>{leaf}).join();
    EXPECT_TRUE(QApplication::topLevelWidgets().empty()) << "from another thread";
    // Null entries must be skipped. With the leaf beside the null all seven windows open; with the
    // null alone the list counts as empty, and three remain.
    for (const CUtlVector<IAsset*>& assets : {CUtlVector<IAsset*>{nullptr, leaf}, CUtlVector<IAsset*>{nullptr}}) {
        const int windows = assets.Count() == 2 ? 7 : 3; // delete, replace and statistics open without assets
        OpenAllWindows(assets);
        EXPECT_EQ(std::ranges::count_if(QApplication::topLevelWidgets(), &QWidget::isVisible), windows);
        for (const QWidget* window : QApplication::topLevelWidgets()) {
            if (!window->isVisible()) continue; // menus
            EXPECT_LT(window->palette().color(QPalette::Base).lightness(), 128) << "our texts are light";
        }
        // Gives the windows time to start their work, so that Shutdown and Disconnect meet windows
        // in use, not just new ones. The same number of rounds afterwards lets the closing finish.
        for (int i = 0; i < 20; ++i) QApplication::processEvents();
        System().Shutdown();
        System().Disconnect();
        for (int i = 0; i < 20; ++i) QApplication::processEvents();
        EXPECT_TRUE(QApplication::topLevelWidgets().empty());
        // Connects for the next pass; after the last pass the Disconnect below the loop ends this
        // connection.
        System().Connect(&OfferThreeInterfaces);
    }
    System().Disconnect();
}

// Their code comes to its end without it, also when the host is back by then or has opened another workspace.
TEST(Workspaces, AHostMayLeaveWhileAWindowWaitsForTheUser) {
    int argc = 0;
    QApplication application(argc, nullptr);
    // Each case opens a window and names the box at which the host is to change. Where a button is
    // given, it has to be clicked before that box appears.
    const struct {
        const char* name;
        std::function<void(IAsset* leaf)> open;
        const char* button;
        const char* box; // the title, or the class
    } cases[] = {
        {"note", [](IAsset* leaf) { System().OpenMoveUnusedDialog({leaf}); }, "", "Loaded File Info"},
        {"note of a call",
         [](IAsset* leaf) {
             // A particle file and a material file are of different types, which brings up the box
             // about the mismatch.
             System().OpenReplaceDialog({leaf, g_pAssetSystem->FindAsset("tree.kmat")});
         },
         "",
         "Mismatched Assets"},
        {"loaded files", [](IAsset* leaf) { System().OpenMoveDialog({leaf}); }, "", "Moved Asset References"},
        {"deletion", [](IAsset* leaf) { System().OpenDeleteDialog({leaf}); }, "Go!", "QProgressDialog"},
    };
    // Has a leaf of the same name. A deletion that began in the first workspace must not reach
    // this file after the switch, which is checked at the end of each case.
    const TempFolder other;
    other.Put("content/village/leaf.kpcf", "");
    enum class Change { Leaves, ComesBack, OpensAnotherWorkspace };
    // Three changes times four cases make twelve runs, each with a fresh workspace and connection.
    // The trace joins name and number, so "deletion2" is the deletion while another workspace
    // opens.
    for (const Change change : {Change::Leaves, Change::ComesBack, Change::OpensAnotherWorkspace})
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name + std::to_string(int(change)));
            const TestWorkspace workspace{{"content/village/leaf.kpcf", Particles("")},
                                          {"content/village/tree.kpcf", Particles("leaf.kpcf")},
                                          {"content/village/tree.kmat", ""}};
            ASSERT_TRUE(System().Connect(&OfferThreeInterfaces));
            EXPECT_EQ(System().Init(), 1);
            bool hasChanged = false;
            std::string boxes;
            // Plays the host. It fires inside the event loop of the modal box, so the host leaves
            // while the code that opened the box is still waiting further down the call stack.
            QTimer host;
            QObject::connect(&host, &QTimer::timeout, [&] {
                QWidget* box = QApplication::activeModalWidget();
                // The host changes only once. After that the box is left alone, since the library
                // itself has to bring it to an end.
                if (!box || hasChanged) return;
                boxes += box->windowTitle().toStdString() + " (" + box->metaObject()->className() + ")\n";
                const int background = box->palette().color(QPalette::Window).lightness();
                // Applies to message boxes only; other kinds pass by the first half of the
                // condition.
                EXPECT_TRUE(!box->inherits("QMessageBox") || background < 128) << "our texts are light";
                // Boxes that come before the expected one are closed to let the code go on. Their
                // titles are in boxes already and appear if the expected one never comes.
                if (box->windowTitle() != c.box && !box->inherits(c.box)) return void(box->close());
                // Set before the calls below, so that a timer event handled during them returns
                // early and doesn't disconnect a second time.
                hasChanged = true;
                if (change == Change::OpensAnotherWorkspace) return SetWorkspaceFolder(other.path);
                System().Shutdown();
                System().Disconnect();
                if (change == Change::Leaves) return;
                System().Connect(&OfferThreeInterfaces);
                System().Init();
            });
            host.start(0);
            // May return only after a modal box has closed, so the change can have happened before
            // the loop below begins.
            c.open(g_pAssetSystem->FindAsset("leaf.kpcf"));
            for (int i = 0; i < 1000 && !hasChanged; ++i) {
                QApplication::processEvents();
                // Only the deletion has a button to press, "Go!". Its click can run the whole wait
                // for the progress box, so hasChanged is looked at again before each further
                // click.
                for (QWidget* window : QApplication::topLevelWidgets())
                    for (auto* button : window->findChildren<QPushButton*>())
                        if (*c.button && button->text() == c.button && !hasChanged) button->click();
            }
            EXPECT_TRUE(hasChanged) << boxes;
            // Ends the wait after five seconds, so a window that stays open fails the check below
            // instead of hanging the test.
            const QDeadlineTimer patience(5000);
            while (!QApplication::topLevelWidgets().empty() && !patience.hasExpired()) {
                QApplication::processEvents();
                // processEvents doesn't handle deferred deletions, so widgets given to deleteLater
                // would stay in the list if these events weren't sent explicitly.
                QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
            }
            EXPECT_TRUE(QApplication::topLevelWidgets().empty());
            EXPECT_TRUE(std::filesystem::exists(other.path + "/content/village/leaf.kpcf"));
            // A host that left has shut down and disconnected already. In the other cases, and
            // when the expected box never came, the connection is still there and has to be ended.
            if (hasChanged && change == Change::Leaves) continue;
            System().Shutdown();
            System().Disconnect();
        }
}

// The workspace is a member, so it is built before the constructor's body connects and destroyed
// after the destructor's body has disconnected. Init isn't called here; a test that needs it calls
// it and then Shutdown.
class Connected : public testing::Test {
protected:
    Connected() { System().Connect(&StandInHost::CreateInterface); }
    ~Connected() override { System().Disconnect(); }

    TestWorkspace m_Workspace{{"content/mymod/models/crate.kmdl", ""}, {"content/mymod/top.kmat", ""}};
};

TEST_F(Connected, ComposesDestinations) {
    // The text to replace is found whatever its case, so "CRATE" turns "models\\crate.kmdl" into
    // "models/box.kmdl", with slashes. A generated name is base name, suffix and the old
    // extension: "barrel", "_3" and ".kmdl". A destination folder takes the place of "models/". An
    // unknown source or a content folder without a full path still yields a name but no path.
    const struct {
        CopyRenameRules_t rules;
        const char *source, *suffix, *name, *path;
    } cases[] = {
        {{}, "models/crate.kmdl", "", "models/crate.kmdl", "c:/content/mymod/models/crate.kmdl"},
        {{.bReplace = true, .sReplaceFrom = "CRATE", .sReplaceTo = "box"},
         "models\\crate.kmdl",
         "",
         "models/box.kmdl",
         "c:/content/mymod/models/box.kmdl"},
        {{.bReplace = true, .sReplaceTo = "x"},
         "models/crate.kmdl",
         "",
         "models/crate.kmdl",
         "c:/content/mymod/models/crate.kmdl"},
        {{.bDestinationFolder = true, .sDestinationFolder = "props/new/"},
         "models/crate.kmdl",
         "",
         "props/new/crate.kmdl",
         "c:/content/mymod/props/new/crate.kmdl"},
        {{.bGenerateNames = true, .sBaseName = "barrel"},
         "models/crate.kmdl",
         "_3",
         "models/barrel_3.kmdl",
         "c:/content/mymod/models/barrel_3.kmdl"},
        {{.bGenerateNames = true, .sBaseName = "wood"}, "top.kmat", "", "wood.kmat", "c:/content/mymod/wood.kmat"},
        {{.bDestinationFolder = true, .bOverrideContentFolder = true, .sContentFolder = "c:\\content\\other"},
         "models/crate.kmdl",
         "",
         "crate.kmdl",
         "c:/content/other/crate.kmdl"},
        {{}, "models/missing.kmdl", "", "models/missing.kmdl", ""},
        {{.bOverrideContentFolder = true, .sContentFolder = "other"}, "top.kmat", "", "top.kmat", ""},
    };
    for (const auto& c : cases) {
        CUtlString name, from, to;
        System().ComposeDestinationName(c.rules, c.source, c.suffix, &name, &from, &to);
        EXPECT_EQ(name, c.name);
        EXPECT_EQ(to, c.path) << c.name;
    }
}

TEST_F(Connected, SharesItsLogWithTheHost) {
    struct Listener : ILoggingListener {
        void Log(const LoggingContext_t&, const char* message) override { text += message; }
        std::string text;
    } listener;
    // The listener lives on the stack, so it is registered in a pushed state, which is popped
    // again before the listener goes.
    LoggingSystem_PushLoggingState();
    LoggingSystem_RegisterLoggingListener(&listener);
    EXPECT_EQ(System().Init(), 1);
    LoggingSystem_PopLoggingState();
    EXPECT_NE(listener.text.find("gameinfo.gi"), std::string::npos) << listener.text;

    // What the host's compiler says stands in the report.
    m_Workspace.Write("content/mymod/tree.kpcf", Particles("missing.kpcf"));
    CopyRenameBatch_t batch;
    batch.bExecute = batch.bCompile = true;
    // The tree refers to missing.kpcf, which isn't in the workspace, so compiling its copy
    // oak.kpcf has something to complain about. That complaint must arrive in the report.
    CopyRenameFileBase_t& file = *batch.entries.emplace(batch.entries.end());
    file.sourceName = "tree.kpcf";
    file.destinationName = "oak.kpcf";
    file.sourcePath = "c:/content/mymod/tree.kpcf";
    file.destinationPath = "c:/content/mymod/oak.kpcf";
    CBufferString report;
    CopyRenameResult_t result{.report = &report};
    System().CopyFixupAndCompile(&batch, &result);
    EXPECT_NE(report.find("oak.kpcf: refers to "), std::string::npos) << report;
    System().Shutdown();
}

// Neither entries nor bExecute are set, so this is a preview of an empty batch. It counts as a
// success, and the report has the compile step as its only line.
TEST_F(Connected, RunsABatch) {
    CBufferString report;
    CopyRenameBatch_t batch;
    batch.bCompile = true;
    CopyRenameResult_t result{.report = &report};
    System().CopyFixupAndCompile(&batch, &result);
    EXPECT_TRUE(result.bSuccess);
    EXPECT_EQ(report, "Would compile resulting files. [PREVIEW]<br>\n");
}

} // namespace
