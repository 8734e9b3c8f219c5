// Mods with files of the same names. Data definitions are lists of references here.

#include "shiftwell/runs/namesakes.h"

#include "copyrename/tests/list_handler.h"
#include "fresh_cache.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/deleterun.h"
#include "shiftwell/rename/moveset.h"
#include "shiftwell/rename/renamecheck.h"
#include "shiftwell/rename/renamerun.h"
#include "standin/testworkspace.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>

namespace {

// Names are looked for in `village` first, then in `extra`, `third` and `core`, which can't be changed.
struct Mods : TestWorkspace {
    // The order of the mods in gameinfo.gi is the order of the search. File names are given below
    // `content/`, starting with the mod.
    explicit Mods(const std::vector<File>& files)
        : TestWorkspace(
              {{"gameinfo.gi", R"("GameInfo" { "mods" { "village" "" "extra" "" "third" "" "core" "readonly" } })"}}) {
        for (const auto& [name, content] : files) Write("content/" + name, content);
        // A mod without files still needs its folder, since moves may lead there.
        for (const char* mod : {"village", "extra", "third", "core"})
            std::filesystem::create_directories(NativePath(std::string("content/") + mod));
        // The files were written after the base class had set up the workspace. It is opened anew
        // first, and the cache is then built from what it finds.
        Reopen();
        BuildFreshCache();
    }

    // Takes names separated by blanks. When several mods have a file of that name, the name stands
    // for the one in the first of them, so a hidden file can't be chosen this way.
    static CUtlVector<IAsset*> Find(TextView names) {
        CUtlVector<IAsset*> assets;
        for (const CUtlString& name : K_SplitString(names, " "))
            assets.push_back(g_pAssetSystem->FindAsset(name.c_str()));
        return assets;
    }

    // As the windows do it by themselves.
    static AssetRunResult_t Delete(TextView names) {
        // The random test runs several actions on one workspace, so the cache has to learn what
        // the last one changed.
        GetAssetsCache().UpdateCacheWithUI(nullptr);
        CCopyRename_LoadContext context(Find(names));
        const CUtlVector<CCopyRename_Base*> chosen = GetChosenHandlers(context);
        // The chosen files are marked before the rest is loaded. The links to the referrers must
        // be up to date before MarkOrphans, which adds the files that nobody else needs.
        for (CCopyRename_Base* file : chosen) file->m_nFileAction = FileOp::Delete;
        FinishLoading(context);
        context.UpdateParentLinks();
        AssetMarks_t marks;
        MarkOrphans(chosen, marks);
        CopyRenameRequest_t request;
        request.bExecute = true;
        return RunDelete(chosen, marks, request, nullptr);
    }
    static AssetRunResult_t Move(TextView names, const CopyRenameRules_t& rules) {
        // Moves the files through the steps of the rename window without its user interface. A
        // refused move returns the messages of its lines as the report. A move that is carried out
        // gets them appended to its own, so tests can look for a message in either case.
        GetAssetsCache().UpdateCacheWithUI(nullptr);
        CCopyRename_LoadContext context(Find(names));
        FinishLoading(context);
        const NameFilter filter;
        SelectInitialMoveSet(context, filter);
        context.UpdateParentLinks();
        RenameList list = ListFilesToRename(*context.GetRootHandler(), {.filter = filter}, {});
        // Checked twice: the second check covers the lines of the referring files, which are added
        // only after the first one.
        CheckRenameList(list, {.rules = rules});
        AddReferringFiles(list);
        CheckRenameList(list, {.rules = rules});
        std::string messages;
        for (const AssetFileToRename_t& line : list.lines) messages += line.message;
        if (!CanRun(list)) return {false, messages};
        CopyRenameSettings_t settings;
        settings.bExecute = true;
        CopyRenameRequest_t request = MakeRenameRequest(list, settings);
        CAssetRun run(AssetRunKind::Move, request, nullptr);
        ProcessRenameRequest(run, request);
        AssetRunResult_t result = run.Finish();
        result.report += messages;
        return result;
    }

    // All files with what they name: "extra/a.kdata(b.tga) village/b.tga ".
    std::string List() const {
        std::vector<std::string> files;
        const std::string root = NativePath("content/");
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
            if (!entry.is_regular_file()) continue;
            const std::string name = entry.path().string().substr(root.size());
            std::string content = Read("content/" + name);
            std::ranges::replace(content, '\n', ' ');
            // Line ends have become blanks, and the last one is cut off: "b.tga\n" turns into
            // "(b.tga)". Files with content therefore have to end with a line end. Empty files get
            // no brackets.
            if (!content.empty()) content = '(' + content.substr(0, content.size() - 1) + ')';
            files.push_back(name + content + ' ');
        }
        // A directory is walked in no particular order, so the names are sorted to make the text
        // comparable.
        std::ranges::sort(files);
        std::string text;
        for (const std::string& file : files) text += file;
        return text;
    }
};

CopyRenameRules_t ToFolder(const char* folder, const char* contentFolder = nullptr) {
    CopyRenameRules_t rules;
    // An empty folder leaves the folder part of the names as it is, and a null contentFolder keeps
    // the files in their mod. Only a pointer that is set moves them to another mod.
    rules.bDestinationFolder = *folder;
    rules.sDestinationFolder = folder;
    rules.bOverrideContentFolder = contentFolder;
    rules.sContentFolder = contentFolder ? contentFolder : "";
    return rules;
}

// A file may use files that it finds in another mod or shares with others. Deleting or moving it
// must leave those where they are. Where a moved image needs settings beside it, it gets a copy:
// rock.png takes rock.txt along to `new`, while rock.tga keeps the old one. Only when both images
// are chosen does the shared file go with them.
TEST(Namesakes, NothingOfAnotherModGoesAlong) {
    using Files = std::vector<TestWorkspace::File>;
    const struct {
        const char* what;
        Files files;
        const char *chosen, *deleted, *moved; // what is there afterwards
    } cases[] = {
        {"a promoted copy uses the original's image",
         {{"village/only.kdata", "only.tga\n"}, {"extra/only.kdata", "only.tga\n"}, {"extra/only.tga", ""}},
         "only.kdata",
         "extra/only.kdata(only.tga) extra/only.tga ",
         "extra/only.kdata(only.tga) extra/only.tga village/new/only.kdata(only.tga) "},
        {"the original uses the copy's image",
         {{"village/only.kdata", "only.tga\n"}, {"extra/only.kdata", "only.tga\n"}, {"village/only.tga", ""}},
         "only.kdata",
         "extra/only.kdata(only.tga) village/only.tga ",
         "extra/only.kdata(only.tga) village/new/only.kdata(only.tga) village/only.tga "},
        {"each has its own",
         {{"village/only.kdata", "only.tga\n"},
          {"extra/only.kdata", "only.tga\n"},
          {"village/only.tga", ""},
          {"extra/only.tga", ""}},
         "only.kdata",
         "extra/only.kdata(only.tga) extra/only.tga ",
         "extra/only.kdata(only.tga) extra/only.tga village/new/only.kdata(new/only.tga) village/new/only.tga "},
        {"settings of the original",
         {{"village/rock.png", ""}, {"extra/rock.png", ""}, {"extra/rock.txt", ""}, {"extra/rock_mip1.png", ""}},
         "rock.png",
         "extra/rock.png extra/rock.txt extra/rock_mip1.png ",
         "extra/rock.png extra/rock.txt extra/rock_mip1.png village/new/rock.png village/new/rock.txt "
         "village/new/rock_mip1.png "},
        {"settings that can't be changed",
         {{"village/rock.png", ""}, {"core/rock.txt", ""}},
         "rock.png",
         "core/rock.txt ",
         "core/rock.txt village/new/rock.png village/new/rock.txt "},
        {"settings of two images",
         {{"village/rock.png", ""}, {"village/rock.tga", ""}, {"village/rock.txt", ""}},
         "rock.png",
         "village/rock.tga village/rock.txt ",
         "village/new/rock.png village/new/rock.txt village/rock.tga village/rock.txt "},
        {"both of them",
         {{"village/rock.png", ""}, {"village/rock.tga", ""}, {"village/rock.txt", ""}},
         "rock.png rock.tga",
         "",
         "village/new/rock.png village/new/rock.tga village/new/rock.txt "},
    };
    for (const auto& c : cases) {
        {
            // The inner block ends the first workspace before the second is made. Deletion and
            // move thus both start from the same untouched files.
            const Mods mods(c.files);
            EXPECT_EQ(Mods::Delete(c.chosen).report.find("dangling"), std::string::npos) << c.what;
            EXPECT_EQ(mods.List(), c.deleted) << c.what;
        }
        const Mods mods(c.files);
        const AssetRunResult_t result = Mods::Move(c.chosen, ToFolder("new"));
        EXPECT_TRUE(result.isOk) << c.what << result.report;
        EXPECT_EQ(mods.List(), c.moved) << c.what;
    }
}

// Since mods are searched in order, a move can make a name lead to a different file without
// touching any reference. Such moves are refused, as are moves out of the game for files that
// others refer to. With a.kdata in `village` and `extra`, moving the first to `third` would leave
// the name to the one in `extra`.
TEST(Namesakes, NoMoveLeadsANameElsewhere) {
    constexpr char kOther[] = "References would lead to the file of this name in another mod";
    constexpr char kNowhere[] = "since this folder is no mod of the game";
    const struct {
        std::vector<TestWorkspace::File> files;
        const char *chosen, *folder, *contentFolder, *message;
        // Otherwise the whole workspace afterwards, in the form of List().
        const char* left; // "" when nothing moves
    } cases[] = {
        // Both would get one name, in whichever order they come.
        {{{"village/v/a.kdata", ""}, {"extra/e/a.kdata", ""}}, "v/a.kdata e/a.kdata", "new", nullptr, kOther, ""},
        {{{"village/v/a.kdata", ""}, {"extra/e/a.kdata", ""}}, "e/a.kdata v/a.kdata", "new", nullptr, kOther, ""},
        {{{"village/a.kdata", ""}, {"extra/a.kdata", ""}}, "a.kdata", "", "c:/content/third", kOther, ""},
        {{{"village/a.kdata", ""}, {"village/b.kdata", "a.kdata\n"}}, "a.kdata", "", "c:/content/other", kNowhere, ""},
        {{{"village/a.kdata", ""}, {"village/b.kdata", "a.kdata\n"}},
         "a.kdata",
         "",
         "c:/content/village/x",
         kNowhere,
         ""},
        {{{"village/a.kdata", ""}}, "a.kdata", "", "c:/content/other", kNowhere, "other/a.kdata "},
        // On purpose. Nobody has to be opened for it.
        {{{"extra/a.kdata", ""}, {"third/a.kdata", ""}, {"core/b.kdata", "a.kdata\n"}},
         "a.kdata",
         "",
         "c:/content/village",
         "",
         "core/b.kdata(a.kdata) third/a.kdata village/a.kdata "},
        {{{"village/a.kdata", ""}, {"core/b.kdata", "a.kdata\n"}},
         "a.kdata",
         "",
         "c:/content/third",
         "",
         "core/b.kdata(a.kdata) third/a.kdata "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.chosen) + " to " + (c.contentFolder ? c.contentFolder : c.folder));
        const Mods mods(c.files);
        const std::string before = mods.List();
        const AssetRunResult_t result = Mods::Move(c.chosen, ToFolder(c.folder, c.contentFolder));
        EXPECT_NE(result.report.find(c.message), std::string::npos) << result.report;
        // A move must succeed exactly when the case expects a changed workspace. A refused one has
        // to leave everything as it was.
        EXPECT_EQ(result.isOk, *c.left != 0) << result.report;
        EXPECT_EQ(mods.List(), *c.left ? c.left : before);
        // The name stays the same in the moves that are allowed, so no referring file needs an
        // edit. This is why b.kdata in `core`, which can't be written, doesn't stand in their way.
        EXPECT_EQ(result.report.find("Edit: "), std::string::npos) << result.report;
    }
}

// --- Random moves and deletions ---

// What a workspace holds. The first line of each file tells which one it is, wherever it goes.
class Snapshot {
public:
    explicit Snapshot(const Mods& mods) {
        const std::string root = mods.NativePath("content/");
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
            if (!entry.is_regular_file()) continue;
            const std::string path = entry.path().string().substr(root.size());
            std::vector<CUtlString> lines = K_SplitString(mods.Read("content/" + path), "\n");
            // The first line becomes the id and the rest the references, so each file must have at
            // least its id line.
            m_Files[path] = {lines.front(), {lines.begin() + 1, lines.end()}};
            m_Paths[lines.front()] = path;
        }
    }
    // The file that a name leads to, in all mods or only one; "" for none.
    std::string Find(const std::string& name, const std::string& onlyMod = "") const {
        // The list has the order of the search in gameinfo.gi, so the first hit is the file the
        // game would use. Files below `other/` are never found, because that folder is no mod.
        for (const char* mod : kMods)
            if (onlyMod.empty() || onlyMod == mod)
                if (const auto found = m_Files.find(std::string(mod) + '/' + name); found != m_Files.end())
                    return found->second.id;
        return "";
    }
    // Takes the mod off the path and sees where the bare name leads. extra/a/x.kdata is hidden as
    // soon as village/a/x.kdata exists.
    bool IsHidden(const std::string& path) const {
        return Find(path.substr(path.find('/') + 1)) != m_Files.at(path).id;
    }

    static constexpr const char* kMods[] = {"village", "extra", "third", "core"};
    struct File {
        std::string id;
        std::vector<std::string> references;
    };
    std::map<std::string, File> m_Files;        // by their paths
    std::map<std::string, std::string> m_Paths; // by id
};

// Follows each file by its id from its old place to its new one and compares where its names led
// before and lead now. The result has a line for each reference that went wrong and is empty when
// all is well. `chosen` holds the ids the user picked.
std::string FindLostReferences(const Snapshot& before, const Snapshot& after, const std::set<std::string>& chosen) {
    std::string lost;
    for (const auto& [oldPath, file] : before.m_Files) {
        const auto place = after.m_Paths.find(file.id);
        if (place == after.m_Paths.end() || place->second.starts_with("other/")) continue; // it left the game
        const std::string& path = place->second;
        const std::vector<std::string>& references = after.m_Files.at(path).references;
        const std::string mod = oldPath.substr(0, oldPath.find('/'));
        // A run may rewrite references but not add, drop or reorder them, so the same index stands
        // for the same reference before and after.
        for (size_t i = 0; i < references.size(); ++i) {
            // Both are ids and not names, so a reference that was rewritten correctly compares
            // equal.
            const std::string meant = before.Find(file.references[i]), found = after.Find(references[i]);
            const auto target = after.m_Paths.find(meant);
            // A file may hide others, and the window says so. Hidden files and those of the game find the next one.
            const bool mayDiffer = mod == "core" || before.IsHidden(oldPath) || target == after.m_Paths.end() ||
                                   after.IsHidden(target->second);
            // Names that led nowhere before don't count. A name that leads nowhere now is right
            // only if its file was deleted and the user had picked it: an orphan that is still
            // needed must not go. A name that leads to another file is wrong unless one of the
            // reasons above allows it.
            const bool isWrong =
                !meant.empty() && (found.empty() ? target != after.m_Paths.end() || !chosen.contains(meant)
                                                 : found != meant && !mayDiffer);
            // What a hidden file finds in its own mod alone.
            const auto own = after.m_Paths.find(before.Find(file.references[i], mod));
            // A hidden file may be used with its own mod alone. If its target is still in that
            // mod, the name must be found there without the help of other mods.
            const bool isLostInMod = before.IsHidden(oldPath) && own != after.m_Paths.end() &&
                                     own->second.starts_with(mod + '/') && after.Find(references[i], mod).empty();
            if (isWrong || isLostInMod)
                lost += oldPath + " > " + path + ": " + file.references[i] + " (" + meant + ") > " + references[i] +
                        " (" + found + ")\n";
        }
    }
    return lost;
}

// Makes small random games, then deletes and moves files in them and checks each reference after
// each step. The seed is part of the message of a failure and repeats the same sequence of random
// numbers.
TEST(Namesakes, EveryNameLeadsToTheFileThatItMeant) {
    int done = 0;
    for (int seed = 1; seed <= 40; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto pick = [&](const auto& list) { return *std::next(std::begin(list), random() % std::size(list)); };
        // There are only twelve possible names for twelve files in four mods, so namesakes and
        // hidden files are common. The doubled entry makes files with references twice as likely
        // as images.
        const auto pickName = [&] {
            return std::string(pick(std::vector{"a/", "b/"})) + pick(std::vector{"x", "y", "z"}) +
                   pick(std::vector{".kdata", ".kdata", ".tga"});
        };
        // The paths are the keys, so one that is drawn again adds nothing and the loop goes on
        // until there are twelve different ones. The contents follow only then, because a
        // reference may lead to any of the files, even to the file itself.
        std::map<std::string, std::string> files;
        while (files.size() < 12) files[std::string(pick(Snapshot::kMods)) + '/' + pickName()];
        int number = 0;
        for (auto& [path, content] : files) {
            content = "id" + std::to_string(++number) + '\n';
            if (path.ends_with(".kdata"))
                for (int i = 0; i < 3; ++i) {
                    const std::string target = pick(files).first;
                    if (path.starts_with("core/") && !target.starts_with("core/")) continue; // it knows no mod
                    // Only the name is written, without the mod. It may thus lead to a namesake in
                    // an earlier mod and not to the file that was drawn.
                    content += target.substr(target.find('/') + 1) + '\n';
                }
        }
        const Mods mods({files.begin(), files.end()});
        // The turns share one workspace, so later ones start from what earlier ones left: moved
        // files, gaps and newly hidden files.
        for (int turn = 0; turn < 3; ++turn) {
            const Snapshot before(mods);
            std::vector<std::string> names;
            // Files are chosen by name, so only those that their name really leads to can be
            // picked, and none that can't be changed.
            for (const auto& [path, file] : before.m_Files)
                if (!path.starts_with("core/") && !before.IsHidden(path))
                    names.push_back(path.substr(path.find('/') + 1));
            if (names.empty()) break;
            std::string chosen = pick(names);
            if (const std::string second = pick(names); second != chosen) chosen += ' ' + second;
            // The ids are looked up before the run, as the names may lead elsewhere afterwards.
            std::set<std::string> ids;
            for (const CUtlString& name : K_SplitString(chosen, " ")) ids.insert(before.Find(name));
            AssetRunResult_t result;
            std::string action = "delete " + chosen;
            if (random() % 3 == 0) {
                result = Mods::Delete(chosen);
            } else {
                const char* folder = pick(std::vector{"a", "b", "new", ""});
                // Null stands twice to make moves within the mod more frequent. The last folder
                // belongs to no mod, so files can leave the game as well.
                const char* content = pick(std::vector<const char*>{nullptr,
                                                                    nullptr,
                                                                    "c:/content/village",
                                                                    "c:/content/extra",
                                                                    "c:/content/third",
                                                                    "c:/content/other"});
                result = Mods::Move(chosen, ToFolder(folder, content));
                action = "move " + chosen + " to " + (content ? content : "") + ' ' + folder;
            }
            // Refused runs aren't counted but are still checked, since they must not break a
            // reference either.
            done += result.isOk;
            const Snapshot after(mods);
            const std::string lost = FindLostReferences(before, after, ids);
            ASSERT_EQ(lost, "") << action << '\n' << result.report;
        }
    }
    // At most 120 runs are made, 40 seeds with three turns. Were nearly all refused, no reference
    // could break and the test would prove nothing, so more than half must succeed.
    EXPECT_GT(done, 60);
}

} // namespace
