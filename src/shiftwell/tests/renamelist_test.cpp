// What a copy or a move does with each file, without the window. Data definitions are lists of references here.

#include "shiftwell/rename/renamelist.h"

#include "copyrename/assetscache.h"
#include "copyrename/tests/list_handler.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "shiftwell/deletereplace/sparedpictures.h"
#include "shiftwell/rename/moveset.h"
#include "shiftwell/rename/renamecheck.h"
#include "shiftwell/rename/renamelook.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// Writes the given files, loads the chosen ones with what they refer to, and keeps the filter, the
// rules and the last list between calls. A test sets operations or rules and then calls List(),
// which builds the lines and their messages anew; until then they show the state before the
// change.
struct Files : TestWorkspace {
    // The files of the mod "village"; the chosen ones are named.
    Files(std::initializer_list<File> files, std::initializer_list<const char*> chosen)
        : TestWorkspace({{"content/village/other.txt", ""}}) {
        // The files have to be on disk before the workspace is reopened and the cache updated, and
        // both come before FindAsset(), which gets the chosen names without content/village/ in
        // front.
        for (const auto& [name, content] : files) Write("content/village/" + name, content);
        Reopen();
        GetAssetsCache().UpdateCacheWithUI(nullptr);
        CUtlVector<IAsset*> assets;
        for (const char* name : chosen) assets.push_back(g_pAssetSystem->FindAsset(name));
        context = std::make_unique<CCopyRename_LoadContext>(assets);
        FinishLoading(*context);
        // Files without an operation of their own are expected as Copy in the tests because the
        // root has it.
        context->GetRootHandler()->m_nFileAction = FileOp::Copy;
        // This folder takes the place of a file's own one: sub/a.kdata becomes new/a.kdata, not
        // new/sub/a.kdata.
        rules.bDestinationFolder = true;
        rules.sDestinationFolder = "new";
    }

    // The last list goes in again so that names typed in it survive. A test that wants to be rid
    // of them empties list first. isFilterNew belongs to the first call after the filter text has
    // changed.
    void List(bool isFilterNew = false) {
        list = ListFilesToRename(*context->GetRootHandler(), {.filter = filter, .isFilterNew = isFilterNew}, list);
        CheckRenameList(list, {.rules = rules});
    }
    // The file must be among the loaded ones, since its handler is used without a check.
    void SetOp(const char* name, FileOp operation) { context->FindHandler(name)->m_nFileAction = operation; }

    // A line for each file: its depth, what happens to it, and "*" before a duplicate.
    std::string Lines() const {
        std::string text;
        for (const AssetFileToRename_t& line : list.lines) {
            text += std::string(line.depth, ' ') + (line.isDuplicate ? "*" : "");
            // A line without a handler is a heading and has just its text. A duplicate at depth 2
            // becomes two spaces, the star, the name and the operation, as in "  *deep.kdata
            // Copy".
            text += line.handler ? line.handler->m_sFileName + ' ' + GetOperationName(line.GetOperation()) + '\n'
                                 : line.heading + '\n';
        }
        return text;
    }
    // Skips duplicates and headings. The name must be on a line that counts, since the result of
    // the search is dereferenced at once. The reference leads into list, so take it again after
    // the next List().
    const AssetFileToRename_t& Line(const char* name) const {
        return *std::ranges::find_if(list.lines, [&](const AssetFileToRename_t& line) {
            return line.Counts() && line.handler->m_sFileName == name;
        });
    }

    // A pointer, because the context can't be made before the constructor's body has written the
    // files and found the assets.
    std::unique_ptr<CCopyRename_LoadContext> context;
    NameFilter filter;
    CopyRenameRules_t rules;
    RenameList list;
};

// A bar separates alternatives, the words of one alternative must all occur, a minus forbids a
// word, and case doesn't matter. So rock_color.png fails both alternatives by its extension, and
// "props -.ktex" rejects rock.KTEX. Alternatives without a word let everything pass.
TEST(NameFilter, CombinesWords) {
    const struct {
        const char *filter, *name;
        bool passes;
    } cases[] = {
        {"_color .psd | _color .tga", "props/rock_color.psd", true},
        {"_color .psd | _color .tga", "a_color.tga", true},
        {"_color .psd | _color .tga", "rock_color.png", false},
        {"props -.ktex", "Props/ROCK.PSD", true},
        {"props -.ktex", "props/rock.KTEX", false},
        {"/props/ .fbx", "models/props/rock.fbx", true},
        {" |  ", "anything", true},
        {"a", "b", false},
    };
    for (const auto& c : cases) {
        NameFilter filter;
        // SetText() tells whether the text is another one than before, so the same text a second
        // time gives false.
        EXPECT_TRUE(filter.SetText(c.filter));
        EXPECT_FALSE(filter.SetText(c.filter));
        EXPECT_EQ(filter.Matches(c.name), c.passes) << c.filter << " on " << c.name;
    }
}

// A file counts where it is nearest to a chosen one, and its other lines are duplicates without
// children. Here deep.kdata is at depth 2 below a and b, but at depth 1 below c, so it counts
// there although that line comes later.
TEST(RenameList, ShowsAFileWhereItIsNeededFirst) {
    Files files({{"a.kdata", "b.kdata\nc.kdata\n"},
                 {"b.kdata", "deep.kdata\nc.kdata\n"},
                 {"c.kdata", "deep.kdata\n"},
                 {"deep.kdata", "a.kdata\n"}},
                {"a.kdata", "c.kdata"});
    files.List();
    // c is chosen itself, so its line there counts and lists what it refers to.
    EXPECT_EQ(files.Lines(),
              "a.kdata Copy\n b.kdata Copy\n  *deep.kdata Copy\n  *c.kdata Copy\n *c.kdata Copy\n"
              "c.kdata Copy\n deep.kdata Copy\n  *a.kdata Copy\n");
    EXPECT_EQ(files.list.lines[2].countingLine, 6);
    EXPECT_EQ(files.list.lines[2].duplicateGroup, files.list.lines[6].duplicateGroup);

    // What a kept file refers to isn't listed below it. With c out of the way, deep.kdata counts
    // below b, and its reference back to a.kdata appears there.
    files.SetOp("c.kdata", FileOp::Keep);
    files.List();
    EXPECT_EQ(files.Lines(),
              "a.kdata Copy\n b.kdata Copy\n  deep.kdata Copy\n   *a.kdata Copy\n  *c.kdata Keep\n *c.kdata Keep\n"
              "c.kdata Keep\n");
}

// Filtering replaces the operations in view without losing those set before: the texture shows
// Copy while the filter finds it, and has its Keep again once the filter is empty.
TEST(RenameList, FollowsTheFilter) {
    Files files(
        {{"a.kdata", "b.kdata\nx.kdata\n"}, {"b.kdata", "tex/stone.tga\n"}, {"x.kdata", ""}, {"tex/stone.tga", ""}},
        {"a.kdata"});
    files.SetOp("a.kdata", FileOp::Move);
    files.SetOp("tex/stone.tga", FileOp::Keep);
    files.List();
    const std::string unfiltered = files.Lines();
    // The text grows as if typed. The second List() has no new filter and must not take the
    // filtered state for the user's own choice.
    for (const char* typed : {"s", "st", "stone"}) { // "s" also matches what lies below tex/
        files.filter.SetText(typed);
        files.List(true);
        files.List();
    }
    // x.kdata is gone. The parents of the texture don't match either, but they stay to show the
    // way to it, without an operation.
    EXPECT_EQ(files.Lines(), "a.kdata <UNSET>\n b.kdata <UNSET>\n  tex/stone.tga Copy\n");
    EXPECT_EQ(files.list.lines[0].GetOperation(), FileOp::Untouched);
    // Untouched lines make no entry, which leaves the texture alone.
    EXPECT_EQ(MakeRenameRequest(files.list, {}).entries.size(), 1u);

    files.filter.SetText("");
    files.List(true);
    EXPECT_EQ(files.Lines(), unfiltered);
}

// The base name replaces what stands before a known ending such as _color. When a name is taken, a
// letter goes between the two: house_color, house_a_color, house_b_color. house.kdata and
// house.tga don't collide, since their extensions differ.
TEST(RenameList, TellsGeneratedNamesApart) {
    Files files({{"root.kdata", "rock_color.tga\nwall_color.tga\nsky_color.tga\nplain.tga\nsecond.tga\n"},
                 {"rock_color.tga", ""},
                 {"wall_color.tga", ""},
                 {"sky_color.tga", ""},
                 {"plain.tga", ""},
                 {"second.tga", ""}},
                {"root.kdata"});
    files.rules.bGenerateNames = true;
    files.rules.sBaseName = "house";
    files.List();
    std::string names;
    for (const AssetFileToRename_t& line : files.list.lines) names += line.destinationName + ' ';
    EXPECT_EQ(names,
              "new/house.kdata new/house_color.tga new/house_a_color.tga new/house_b_color.tga new/house.tga "
              "new/house_a.tga ");
}

TEST(RenameList, AMipImageGoesWhereItsImageGoes) {
    Files files({{"wall.kdata", "a_mip0.tga\na.tga\n"}, {"a.tga", ""}, {"a_mip0.tga", ""}}, {"wall.kdata"});
    // The rule changes a.tga to b.tga but doesn't fit a_mip0.tga, which has no "a." in it. Its new
    // name can therefore come from its image alone.
    files.rules.bReplace = true;
    files.rules.sReplaceFrom = "a.";
    files.rules.sReplaceTo = "b.";
    files.List();
    EXPECT_EQ(files.Line("a_mip0.tga").destinationName, "new/b_mip0.tga");
    EXPECT_TRUE(CanRun(files.list));
    // An image that stays gives its mip image no new name, so that one gets what the rules make of
    // its own. The request then has the material and the mip image.
    files.SetOp("a.tga", FileOp::Keep);
    files.List();
    EXPECT_EQ(files.Line("a_mip0.tga").destinationName, "new/a_mip0.tga");
    EXPECT_EQ(MakeRenameRequest(files.list, {}).entries.size(), 2u);

    // Also when the image has gone there before, and the run was stopped then.
    for (const char* name : {"a.tga", "a_mip0.tga"}) files.SetOp(name, FileOp::Move);
    // This leaves the state after a stopped run: the image is gone from its old place, and its
    // handler has no content path, but still the operation Move that names the goal.
    g_pFullFileSystem->RemoveFile("c:/content/village/a.tga");
    g_pAssetSystem->NotifyPathChanged("c:/content/village/a.tga");
    files.context->FindHandler("a.tga")->m_sContentPath.clear();
    files.List();
    EXPECT_EQ(files.Line("a_mip0.tga").destinationName, "new/b_mip0.tga");
    EXPECT_TRUE(files.Line("a_mip0.tga").IsMoved());
}

// own.kdata is needed by the house alone and goes along with own.tga. The barn holds the wall in
// place, and the wall in turn holds shared.tga. wall.tga isn't listed, since its parent stays.
TEST(MoveSet, TakesAlongWhatNoOtherFileNeeds) {
    Files files({{"house.kdata", "own.kdata\nwall.kdata\n"},
                 {"own.kdata", "own.tga\nshared.tga\n"},
                 {"wall.kdata", "shared.tga\nwall.tga\n"},
                 {"barn.kdata", "wall.kdata\n"}, // not chosen, and keeps the wall where it is
                 {"own.tga", ""},
                 {"shared.tga", ""},
                 {"wall.tga", ""}},
                {"house.kdata"});
    SelectInitialMoveSet(*files.context, files.filter);
    files.List();
    EXPECT_EQ(files.Lines(),
              "house.kdata Move\n own.kdata Move\n  own.tga Move\n  shared.tga Keep\n wall.kdata Keep\n");

    // The user moves the texture all the same: the wall's reference to it must follow.
    files.SetOp("shared.tga", FileOp::Move);
    // The links from files to their parents have to be up to date before AddReferringFiles() looks
    // for those that name a moved file.
    files.context->UpdateParentLinks();
    files.List();
    // Just the wall is added. own.kdata names the texture too, but it moves and is in the list
    // already.
    EXPECT_EQ(AddReferringFiles(files.list), 1);
    CheckRenameList(files.list, {.rules = files.rules});
    const CopyRenameRequest_t request = MakeRenameRequest(files.list, {});
    ASSERT_EQ(request.entries.size(), 5u);
    EXPECT_EQ(request.entries[4].sourceName, "wall.kdata");
    EXPECT_TRUE(request.entries[4].bEditOnly);
    // The entry has a handler of its own for the rewriting, so the wall in the context still says
    // Keep.
    EXPECT_EQ(request.entries[4].handler->GetFileAction(), FileOp::RemapReferences);
    EXPECT_EQ(files.context->FindHandler("wall.kdata")->GetFileAction(), FileOp::Keep);
}

// cheap.kmat names wood.png in a nested block, and that holds the picture even when cheap.kmat is
// chosen as well. The "bark.png" in tree.smd is the name of a node, not a reference, and holds
// nothing.
TEST(MoveSet, LeavesAPictureThatAMaterialNamesInABlockOfItsOwn) {
    const auto material = [](const char* keys) { return std::string("\"Layer0\"\n{\n") + keys + "\n}\n"; };
    // In the first round old.kmat is simply chosen twice.
    for (const bool areBothChosen : {false, true}) {
        Files files({{"old.kmat", material("\"TextureColor\" \"wood.png\" \"TextureNormal\" \"bark.png\"")},
                     {"cheap.kmat", material("\"Fallback\" { \"TextureColor\" \"wood.png\" }")},
                     {"tree.smd", "version 1\nnodes\n0 \"bark.png\" -1\nend\nskeleton\ntime 0\n0 0 0 0 0 0 0\nend\n"},
                     {"wood.png", ""},
                     {"bark.png", ""}},
                    {"old.kmat", areBothChosen ? "cheap.kmat" : "old.kmat"});
        SelectInitialMoveSet(*files.context, files.filter);
        files.List();
        EXPECT_TRUE(files.Lines().starts_with("old.kmat Move\n wood.png Keep\n bark.png Move\n")) << files.Lines();
        CBufferString report;
        ReportSparedPictures(MakeRenameRequest(files.list, {}), FileOp::Move, report);
        EXPECT_EQ(report, "&nbsp;&nbsp;wood.png stays, since cheap.kmat refers to it.<br>\n");
    }
}

// The copy of a.kdata gets the new name of b.kdata, but the original stays and names b.kdata too.
// It needs a third entry that leads to itself and changes just its references.
TEST(MoveSet, RewritesTheOriginalOfACopy) {
    Files files({{"a.kdata", "b.kdata\n"}, {"b.kdata", ""}}, {"a.kdata"});
    files.SetOp("a.kdata", FileOp::Copy);
    files.SetOp("b.kdata", FileOp::Move);
    files.context->UpdateParentLinks();
    files.List();
    EXPECT_EQ(AddReferringFiles(files.list), 1);
    CheckRenameList(files.list, {.rules = files.rules});
    std::string request;
    for (const CopyRenameFileEntry_t& entry : MakeRenameRequest(files.list, {}).entries)
        request += entry.sourceName + " > " + entry.destinationName + '\n';
    EXPECT_EQ(request, "a.kdata > new/a.kdata\nb.kdata > new/b.kdata\na.kdata > a.kdata\n");
}

TEST(MoveSet, LeavesCoreFilesAndThoseWithManyReferences) {
    Files files({{"a.kdata", "b.kdata\nmaterials/default/default.tga\n"},
                 {"b.kdata", ""},
                 {"materials/default/default.tga", ""}},
                {"a.kdata"});
    // These twenty and a.kdata make the 21 references in the message below. They come after the
    // context was loaded, so the workspace has to be reopened for them to count.
    for (int i = 0; i < 20; ++i) files.Write("content/village/user" + std::to_string(i) + ".kdata", "b.kdata");
    files.Reopen();
    // The result names the files that were left out, here the core texture, which keeps its place
    // although its parent moves.
    EXPECT_EQ(SetFileOpRecursive(*files.context->GetRootHandler(), FileOp::Move, files.filter),
              CUtlVector<CUtlString>{"default.tga"});
    EXPECT_EQ(KeepMuchReferencedFiles(*files.context),
              "<h3>More than 21 references exist for b.kdata. Setting to Keep, not Move.</h3>");
    files.List();
    EXPECT_EQ(files.Lines(), "a.kdata Move\n b.kdata Keep\n materials/default/default.tga Keep\n");
}

TEST(RenameCheck, SaysWhatStandsInTheWay) {
    Files files({{"a.kdata", "sub/a.kdata\n"}, {"sub/a.kdata", ""}, {"new/a.kdata", ""}, {"../core/core.kdata", ""}},
                {"a.kdata"});
    const struct {
        const char* typed; // "" leaves the rules to it
        bool overwrite;
        RenameProblem problem;
        bool isBlocked;
        const char* message; // its beginning
    } cases[] = {
        {"", false, RenameProblem::Error, true, "ERROR! Cannot overwrite existing file:\nc:/content/village/new/a.kd"},
        {"", true, RenameProblem::Warning, false, "NOTE: Will overwrite existing file:\n"},
        {"a.kdata", true, RenameProblem::Note, false, "NOTE: Will fixup references in existing file:\n"},
        {"free.kdata", false, RenameProblem::None, false, ""},
        {"c:/free.kdata", true, RenameProblem::Error, true, "ERROR! Cannot specify an absolute path:\nc:/free.kdata\n"},
        {"what?.kdata", true, RenameProblem::Error, true, "ERROR! No file can have this name:\n"},
        {"../b.kdata", true, RenameProblem::Error, true, "ERROR! No file can have this name:\n"},
        {"core.kdata",
         true,
         RenameProblem::Warning,
         false,
         "Warning! Hides the file of this name in another mod:\nc:/content/core/core.kdata"},
    };
    for (const auto& c : cases) {
        // A typed name would survive into the next case, so each one starts with an empty list.
        files.list = {};
        files.rules.bOverwrite = c.overwrite;
        // Otherwise sub/a.kdata would want new/a.kdata as well, and the cases would report that
        // conflict.
        files.SetOp("sub/a.kdata", FileOp::Keep);
        files.List();
        AssetFileToRename_t& line = files.list.lines[0];
        if (*c.typed) line.destinationName = c.typed, line.isNameTyped = true;
        files.List(); // the name that was typed stays
        // List() has replaced the lines, so the reference from before it can't be used here.
        const AssetFileToRename_t& checked = files.list.lines[0];
        EXPECT_EQ(checked.problem, c.problem) << c.typed;
        EXPECT_EQ(checked.isBlocked, c.isBlocked) << c.typed;
        EXPECT_EQ(checked.message.substr(0, strlen(c.message)), c.message);
        EXPECT_EQ(CanRun(files.list), !c.isBlocked);
    }

    // Both would become new/a.kdata.
    files.list = {};
    // Overwriting is still on from the last case, which lets the first file replace the existing
    // one. It doesn't let the second take the same name.
    files.SetOp("sub/a.kdata", FileOp::Copy);
    files.List();
    EXPECT_FALSE(files.list.lines[0].isBlocked);
    EXPECT_TRUE(files.list.lines[1].isBlocked);

    files.rules.bOverrideContentFolder = true;
    files.rules.sContentFolder = "/home/ann/castle/content/village";
    files.List();
    EXPECT_TRUE(files.list.lines[0].isBlocked);
    EXPECT_NE(files.list.lines[0].message.find("has to begin with c:/"), std::string::npos);
}

// A move that was stopped has led the old files to the new ones.
TEST(RenameCheck, OnlyLeftoversOfTheSameMoveAreReplaced) {
    // a.kdata already names new/b.kdata, and b.kdata would name new/a.kdata after the move, so
    // both files in new/ are what the move would write. One more line in new/a.kdata makes it a
    // file of somebody else's.
    for (const char* other : {"", "its own wall\n"}) {
        Files files({{"a.kdata", "new/b.kdata\n"},
                     {"b.kdata", "a.kdata\n"},
                     {"new/a.kdata", std::string("new/b.kdata\n") + other},
                     {"new/b.kdata", "new/a.kdata\n"}},
                    {"a.kdata", "b.kdata"});
        SelectInitialMoveSet(*files.context, files.filter);
        files.List();
        // Even leftovers need the permission to overwrite.
        EXPECT_FALSE(CanRun(files.list));
        files.rules.bOverwrite = true;
        files.List();
        EXPECT_EQ(CanRun(files.list), !*other);
        if (*other) continue;
        std::string request;
        for (const CopyRenameFileEntry_t& entry : MakeRenameRequest(files.list, {}).entries)
            request += entry.sourceName + " > " + entry.destinationName + '\n';
        EXPECT_EQ(request, "a.kdata > new/a.kdata\nb.kdata > new/b.kdata\n");

        // The names may also be typed. While a.kdata stays, b.kdata would go on naming it.
        files.rules.bDestinationFolder = false;
        files.List();
        for (const std::string name : {"b.kdata", "a.kdata"}) {
            for (AssetFileToRename_t& line : files.list.lines)
                if (line.Counts() && line.handler->m_sFileName == name)
                    line.isNameTyped = true, line.destinationName = "new/" + name;
            CheckRenameList(files.list, {.rules = files.rules});
            EXPECT_EQ(CanRun(files.list), name == "a.kdata");
        }
    }

    // The images are the same. What belongs to them may not be, or has moved already.
    const std::pair<Files::File, bool> texts[] = {
        {{"b.txt", "nolod 1"}, true}, {{"b.txt", ""}, false}, {{"other.txt", ""}, true}};
    for (const auto& [text, isLeftover] : texts) {
        Files images(
            {{"a.kdata", "b.tga\nnew/b.tga\n"}, {"b.tga", ""}, text, {"new/b.tga", ""}, {"new/b.txt", "nolod 1"}},
            {"a.kdata"});
        SelectInitialMoveSet(*images.context, images.filter);
        images.rules.bOverwrite = true;
        images.List();
        EXPECT_EQ(CanRun(images.list), isLeftover) << text.first << text.second;
        // Only the first case has content in its text and goes on.
        if (text.second.empty()) continue;
        g_pFullFileSystem->RemoveFile("c:/content/village/b.txt"); // the window that moved it still knows it
        g_pAssetSystem->NotifyPathChanged("c:/content/village/b.txt");
        images.context->FindHandler("b.txt")->m_sContentPath.clear();
        images.List();
        EXPECT_TRUE(CanRun(images.list));
    }

    Files files({{"a.kdata", "x/b.kdata\ny/b.kdata\n"}, {"x/b.kdata", ""}, {"y/b.kdata", ""}}, {"a.kdata"});
    files.SetOp("x/b.kdata", FileOp::Copy);
    files.SetOp("y/b.kdata", FileOp::Move);
    files.rules.bOverwrite = true;
    files.List();
    EXPECT_FALSE(CanRun(files.list)) << "both would become new/b.kdata, and the copy is no leftover";
}

TEST(RenameCheck, TellsOfWhatCantLeaveItsPlace) {
    Files files({{"a.tga", ""}, {"a_mip0.tga", ""}, {"../core/core.kdata", ""}}, {"a_mip0.tga", "core.kdata"});
    for (const char* name : {"a_mip0.tga", "core.kdata"}) files.SetOp(name, FileOp::Move);
    files.context->UpdateParentLinks();
    // The goal is in the village, so it is the place it comes from that blocks core.kdata.
    files.rules.bOverrideContentFolder = true;
    files.rules.sContentFolder = "c:/content/village";
    files.List();
    EXPECT_TRUE(files.Line("core.kdata").isBlocked) << "its mod is read-only";
    EXPECT_EQ(files.Line("a_mip0.tga").message, "Warning! It will be lost for this image:\na.tga");
    EXPECT_EQ(AddReferringFiles(files.list), 0) << "images can't be rewritten";
}

TEST(RenameLook, MarksDuplicatesAndWhatTheyStandFor) {
    Files files({{"a.kdata", "b.kdata\nc.kdata\n"}, {"b.kdata", "t.tga\n"}, {"c.kdata", "t.tga\n"}, {"t.tga", ""}},
                {"a.kdata"});
    // The lines are a, b, t, c and t again. The third is the original, hence "#3/5", and the
    // duplicate at index 4 points back to it with "#3".
    files.List();
    const RenameLook original = GetRenameLook(files.list, 2, files.filter, true);
    EXPECT_EQ(original.source, "t.tga #3/5 [D1] mod 'village'");
    EXPECT_EQ(original.destination, "new/t.tga");
    EXPECT_EQ(original.color, RenameLook::kOriginal);
    const RenameLook duplicate = GetRenameLook(files.list, 4, files.filter, true);
    EXPECT_EQ(duplicate.destination, "[DUPLICATE] #3 [Copy] new/t.tga");
    EXPECT_EQ(duplicate.color, RenameLook::kDuplicate);
    EXPECT_FALSE(duplicate.hasOperations);
    // The last argument turns the marking on; without it the duplicate looks like other lines.
    EXPECT_EQ(GetRenameLook(files.list, 4, files.filter, false).color, RenameLook::kPlain);
    EXPECT_TRUE(GetRenameLook(files.list, 0, files.filter, true).isSwitch);

    files.SetOp("b.kdata", FileOp::Keep);
    files.List();
    const RenameLook kept = GetRenameLook(files.list, 1, files.filter, true);
    EXPECT_EQ(kept.destination, "");
    EXPECT_STREQ(kept.icon, "dropdown_menu_right");
    EXPECT_EQ(kept.color, RenameLook::kStays);
}

} // namespace
