// What is deleted together with an asset. Data definitions are lists of references here.

#include "shiftwell/deletereplace/deletemarks.h"

#include "copyrename/loadcontext.h"
#include "fresh_cache.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "lost_perforce.h"
#include "shiftwell/deletereplace/deleterun.h"
#include "shiftwell/deletereplace/handlergraph.h"
#include "shiftwell/deletereplace/referrerentries.h"
#include "shiftwell/deletereplace/replacerun.h"
#include "standin/p4.h"
#include "standin/resourcefile.h"
#include "standin/testworkspace.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

// The content of the mod "village"; all chosen files are marked.
struct Content : TestWorkspace {
    // The files are written before the cache is built, and the choice comes last because it looks
    // its assets up by name. Without withDepot the first operand is already true, so CreateDepot
    // isn't called.
    Content(const std::vector<File>& files, TextView chosen, FileOp mark, bool withDepot = false)
        : TestWorkspace({{"content/village/keep.txt", ""}}) {
        for (const auto& [name, text] : files) Write("content/village/" + name, text);
        CUtlString problem;
        EXPECT_TRUE(!withDepot || CreateDepot(NativePath(""), &problem)) << problem;
        Reopen();
        BuildFreshCache();
        Choose(chosen, mark);
    }
    // Starts over with a new context, so handlers obtained before this call must not be used
    // afterwards. The marks are emptied along with it, as their remap targets are keyed by the
    // addresses of the old handlers. Names are split at spaces and so can't contain any. The
    // action is set before loading starts.
    void Choose(TextView chosen, FileOp mark) {
        CUtlVector<IAsset*> assets;
        for (const CUtlString& name : K_SplitString(chosen, " "))
            assets.push_back(g_pAssetSystem->FindAsset(name.c_str()));
        context = std::make_unique<CCopyRename_LoadContext>(assets);
        marks = {};
        for (CCopyRename_Base* handler : Chosen()) handler->m_nFileAction = mark;
        Load();
    }
    // Loading goes on in steps on the main thread, and the parent links are updated only when all
    // of it is done. It has to be called again after handlers were added to the root, as
    // ReferrersCanBeMarkedLater does.
    void Load() {
        while (!context->IsLoadingDone()) context->ProcessLoadingMainThread();
        context->UpdateParentLinks();
    }

    CUtlVector<CCopyRename_Base*> Chosen() const { return GetChosenHandlers(*context); }
    // The name must be that of a file loaded in the current context, since the result is
    // dereferenced without a check.
    CCopyRename_Base& Handler(const char* name) const { return *context->FindHandler(name); }
    // Looks at all handlers and not just the chosen ones, so that files marked along with them
    // show up too. Each name is followed by a space, also the last one; the tests expect them in
    // alphabetical order.
    std::string Deleted() const {
        std::string names;
        for (const CCopyRename_Base* handler : context->GetAllHandlers())
            if (handler->GetFileAction() == FileOp::Delete) names += handler->m_sFileName + ' ';
        return names;
    }

    std::unique_ptr<CCopyRename_LoadContext> context;
    // Refers to handlers that the context owns, so it is only good for as long as that context is.
    AssetMarks_t marks;
};

TEST(DeleteMarks, OnlyWhatNobodyElseNeedsGoesAlong) {
    // In the case of the kept child, a names b and c, and b names c. Since other.kdata holds on to
    // b, b stays, and c has to stay with it although only a and b name it. In the circle, b is
    // named by nobody but a, which goes, so its own reference to a doesn't save it. The unreadable
    // file counts as a user of b.kdata because the name occurs in its text.
    const struct {
        const char* what;
        std::initializer_list<TestWorkspace::File> files;
        // Both are lists with spaces between the names; the expected one also ends with a space,
        // as Deleted() builds it.
        const char *chosen, *deleted;
    } cases[] = {
        {"used by nobody else",
         {{"a.kdata", "b.kdata"}, {"b.kdata", "c.tga"}, {"c.tga", ""}},
         "a.kdata",
         "a.kdata b.kdata c.tga "},
        {"shared with a file that isn't loaded",
         {{"a.kdata", "b.kdata"}, {"b.kdata", ""}, {"other.kdata", "b.kdata"}},
         "a.kdata",
         "a.kdata "},
        {"named by a file that can't be read",
         {{"a.kdata", "b.kdata"}, {"b.kdata", ""}, {"other.kdata", "<<<<<<< broken\nx = b.kdata;"}},
         "a.kdata",
         "a.kdata "},
        {"shared by the deleted",
         {{"a.kdata", "c.tga"}, {"b.kdata", "c.tga"}, {"c.tga", ""}},
         "a.kdata b.kdata",
         "a.kdata b.kdata c.tga "},
        {"needed by a kept child",
         {{"a.kdata", "b.kdata\nc.tga"}, {"b.kdata", "c.tga"}, {"c.tga", ""}, {"other.kdata", "b.kdata"}},
         "a.kdata",
         "a.kdata "},
        {"a circle", {{"a.kdata", "b.kdata"}, {"b.kdata", "a.kdata"}}, "a.kdata", "a.kdata b.kdata "},
        {"a model is the user's to delete", {{"a.kdata", "m.kmdl"}, {"m.kmdl", ""}}, "a.kdata", "a.kdata "},
        {"a missing file", {{"a.kdata", "gone.kdata"}}, "a.kdata", "a.kdata "},
    };
    for (const auto& c : cases) {
        // Every case gets a workspace and a cache of its own, so that no file of one case can
        // count as a user in the next.
        Content content(c.files, c.chosen, FileOp::Delete);
        MarkOrphans(content.Chosen(), content.marks);
        EXPECT_EQ(content.Deleted(), c.deleted) << c.what;
    }
}

// References in such blocks don't follow a move, so that only the host knows of them.
TEST(DeleteMarks, APictureStaysThatAMaterialNamesInABlockOfItsOwn) {
    const auto material = [](const char* keys) { return std::string("\"Layer0\"\n{\n") + keys + "\n}\n"; };
    // Both pictures are named by old.kmat. A second user of wood.png is new.kmat, which names it
    // inside the nested "Fallback" block, so it must stay. The only other mention of bark.png is
    // in a compiled file whose material no longer exists at that place, and this doesn't keep it.
    Content content({{"old.kmat", material("\"TextureColor\" \"wood.png\" \"TextureNormal\" \"bark.png\"")},
                     {"new.kmat", material("\"Fallback\" { \"TextureColor\" \"wood.png\" }")},
                     {"wood.png", ""},
                     {"bark.png", ""},
                     // of a material that has moved
                     {"../../game/village/moved.kmat_c",
                      WriteResourceFile(std::vector<ResourceBlock>{{RESOURCE_REFERENCES, {"bark.png", 9}}})}},
                    "old.kmat",
                    FileOp::Delete);
    MarkOrphans(content.Chosen(), content.marks);
    EXPECT_EQ(content.Deleted(), "bark.png old.kmat ");
    // A request is a preview unless bExecute is set, so the files are still there to be chosen
    // again below.
    CopyRenameRequest_t request;
    const CUtlString report = RunDelete(content.Chosen(), content.marks, request, nullptr).report;
    EXPECT_NE(report.find("wood.png stays, since new.kmat refers to it."), report.npos) << report;

    // With new.kmat chosen as well, the nested reference goes away too, and nothing holds wood.png
    // any longer.
    content.Choose("old.kmat new.kmat", FileOp::Delete);
    MarkOrphans(content.Chosen(), content.marks);
    EXPECT_EQ(content.Deleted(), "bark.png new.kmat old.kmat wood.png ");
}

TEST(DeleteMarks, UndoKeepsWhatTheFileNeeds) {
    Content content({{"a.kdata", "b.kdata"}, {"b.kdata", "c.tga"}, {"c.tga", ""}}, "a.kdata", FileOp::Delete);
    MarkOrphans(content.Chosen(), content.marks);
    // Marking went from a.kdata over b.kdata to c.tga, and keeping has to go the whole way back:
    // if c.tga stayed marked, b.kdata would be kept with a broken reference.
    KeepWithChildren(&content.Handler("a.kdata"), content.marks);
    EXPECT_EQ(content.Deleted(), "");
}

// Marking a referrer later makes it a chosen one, and not a reference of the first.
TEST(DeleteMarks, ReferrersCanBeMarkedLater) {
    Content content(
        {{"a.kdata", ""}, {"user.kdata", "a.kdata\nb.kdata\n"}, {"b.kdata", ""}}, "a.kdata", FileOp::Delete);
    // The handler exists already, because user.kdata was loaded as a referrer of a.kdata. The
    // context isn't replaced in this test, so the reference stays valid through the second Load.
    CCopyRename_Base& user = content.Handler("user.kdata");
    user.m_nFileAction = FileOp::Delete;
    content.context->AddHandlersToRoot({&user});
    content.Load();
    // Starts from the new choice alone. It finds b.kdata, which only user.kdata names; a.kdata
    // keeps the mark from the beginning.
    MarkOrphans({&user}, content.marks);
    EXPECT_EQ(content.Deleted(), "a.kdata b.kdata user.kdata ");
    // The referrer has to join the root beside a.kdata. As a child of it, it would turn the
    // reference round and would not be counted among the chosen, of which there must be two.
    EXPECT_TRUE(content.Handler("a.kdata").GetDirectChildren().empty());
    EXPECT_EQ(content.Chosen().size(), 2);
    CopyRenameRequest_t request;
    request.bExecute = true;
    RunDelete(content.Chosen(), content.marks, request, nullptr);
    EXPECT_FALSE(std::filesystem::exists(content.NativePath("content/village/b.kdata")));
}

// Such as the hall that places the room, when a house that has a hall takes the room's place.
TEST(ReplaceRun, NothingComesToContainItself) {
    Content content({{"room.kmap", ""}, {"hall.kmap", ""}, {"house.kmap", ""}}, "room.kmap", FileOp::Replace);
    const auto map = [](const char* inside) {
        return std::string("<!-- dmx encoding keyvalues2_noids 4 format kmap 35 -->\n\"CMapRootElement\"\n{\n"
                           "\t\"targetMapPath\" \"string\" \"") +
               inside + "\"\n}\n";
    };
    // The maps are created empty and get their text only now, so the cache has to be built a
    // second time to know who contains whom.
    content.Write("content/village/hall.kmap", map("room.kmap"));
    content.Write("content/village/house.kmap", map("hall.kmap"));
    BuildFreshCache();
    // The first argument is the map whose reference changes, the second the one put there. The
    // house contains the hall, so placing it in the hall closes a circle: hall, house, hall. The
    // room contains nothing, so the house can take it.
    EXPECT_TRUE(WouldContainItself("hall.kmap", "house.kmap"));
    EXPECT_FALSE(WouldContainItself("house.kmap", "room.kmap"));
}

TEST(DeleteGraph, OnlySomeReferrersAreShown) {
    // Up to 15 referrers get a box each, which makes 16 boxes with the one for old.kdata. Beyond
    // that a single box stands for the rest: 16 referrers give 1 + 15 + 1 = 17 boxes and one
    // additional reference, 20 give 17 boxes as well and 5 additional ones.
    for (const int count : {15, 16, 20}) {
        std::vector<TestWorkspace::File> files{{"old.kdata", ""}};
        for (int i = 0; i < count; ++i) files.emplace_back("user" + std::to_string(i) + ".kdata", "old.kdata\n");
        Content content(files, "old.kdata", FileOp::Delete);
        const HandlerGraph_t graph = MakeDeleteGraph(content.Chosen(), content.marks);
        EXPECT_EQ(graph.boxes.size(), count == 15 ? 16 : 17);
        // The names are sorted as text, so "user9" comes after "user14" and is the last box where
        // all are shown.
        EXPECT_EQ(graph.boxes.back().label,
                  count == 15   ? "user9.kdata"
                  : count == 16 ? "PLUS ONE ADDITIONAL REFERENCE"
                                : "PLUS 5 ADDITIONAL REFERENCES");
        CopyRenameRequest_t request;
        const CUtlString report = RunDelete(content.Chosen(), content.marks, request, nullptr).report;
        // The report cuts its list in the same way as the graph.
        EXPECT_EQ(report.find("&nbsp;&nbsp;PLUS 5 ADDITIONAL REFERENCES<br>") != report.npos, count == 20);
    }
}

// It means the file of its own mod once the other one has gone, wherever the references of others are led.
TEST(DeleteGraph, AHiddenFileThatFindsANamesakeStaysAsItIs) {
    Content content({{"wood.kdata", ""},
                     {"gate.kdata", "wood.kdata\n"},
                     {"new.kdata", ""},
                     {"../core/wood.kdata", ""},
                     {"../core/gate.kdata", "wood.kdata\n"}},
                    "wood.kdata",
                    FileOp::Delete);
    // Both gates name "wood.kdata". The one in village is led to new.kdata. The one in core will
    // find the wood.kdata of core once that of village is gone, so its link must not be shown as
    // led elsewhere, and it gets a warning instead of the edit icon.
    content.marks.remapTargets[&content.Handler("wood.kdata")] = "new.kdata";
    const HandlerGraph_t graph = MakeDeleteGraph(content.Chosen(), content.marks);
    std::string looks;
    for (const GraphLink_t& link : graph.links) {
        const GraphBox_t& box = graph.boxes[link.ends.from];
        // The file outside the mod is labelled with its full path, which tells the two gates
        // apart.
        looks += box.label + ' ' + K_FileBase(box.look.icon) + (link.color == 0xff0000ff ? " led elsewhere; " : "; ");
    }
    EXPECT_EQ(looks, "c:/content/core/gate.kdata icon_warning; gate.kdata edit led elsewhere; ");
}

// --- Runs ---

TEST(DeleteRun, ReferencesFollowBeforeTheFileGoes) {
    Content content(
        {{"old.kdata", ""}, {"new.kdata", ""}, {"user.kdata", "old.kdata\nmore.kdata\n"}, {"more.kdata", ""}},
        "old.kdata more.kdata",
        FileOp::Delete);
    // Only old.kdata has a replacement. The reference to more.kdata has nowhere to go, so it is
    // left in user.kdata and reported as dangling.
    content.marks.remapTargets[&content.Handler("old.kdata")] = "new.kdata";
    CopyRenameRequest_t preview, request;
    // The preview runs on the same handlers and marks as the real run after it, and must leave the
    // text of user.kdata alone.
    RunDelete(content.Chosen(), content.marks, preview, nullptr);
    EXPECT_EQ(content.Read("content/village/user.kdata"), "old.kdata\nmore.kdata\n");

    request.bExecute = true;
    const CUtlString report = RunDelete(content.Chosen(), content.marks, request, nullptr).report;
    EXPECT_EQ(content.Read("content/village/user.kdata"), "new.kdata\nmore.kdata\n") << report;
    EXPECT_FALSE(std::filesystem::exists(content.NativePath("content/village/old.kdata")));
    EXPECT_NE(report.find("dangling references in the following assets:<br>&nbsp;&nbsp;user.kdata<br>"), report.npos);
    // The three are the rewritten user.kdata and the two deleted files; the one warning is for the
    // dangling reference.
    EXPECT_NE(report.find("3 / 3 files processed"), report.npos) << report;
    EXPECT_NE(report.find("WARNING: 1 warnings reported"), report.npos);
}

TEST(DeleteRun, VersionControlSeesEveryStepInOneChangelist) {
    Content content(
        {{"old.kdata", ""}, {"new.kdata", ""}, {"user.kdata", "old.kdata\n"}}, "old.kdata", FileOp::Delete, true);
    content.marks.remapTargets[&content.Handler("old.kdata")] = "new.kdata";
    CopyRenameRequest_t request;
    request.bExecute = request.bUsePerforce = true;
    request.changelistDescription = "Clean up";
    // Setting up the workspace and its depot may leave entries of its own, so the journal is
    // emptied right before the run. What remains shows the order: the referrer is opened, then
    // written, and only then does the old file go, all under the same description.
    content.Host().GetJournal().Clear();
    const CUtlString report = RunDelete(content.Chosen(), content.marks, request, nullptr).report;
    EXPECT_EQ(content.Host().GetJournal().Text(),
              "edit c:/content/village/user.kdata in Clean up\n"
              "write c:/content/village/user.kdata\n"
              "delete c:/content/village/old.kdata in Clean up\n")
        << report;
}

// Where a run is stopped, what is left names no file that has gone.
TEST(DeleteRun, AFileGoesBeforeThoseThatItNames) {
    Content content(
        {{"a.kdata", "b.kdata"}, {"b.kdata", "c.kdata"}, {"c.kdata", ""}}, "c.kdata b.kdata a.kdata", FileOp::Delete);
    CopyRenameRequest_t request;
    // A preview is enough here, since it fills request.entries in the order in which the files
    // would go. They are chosen in the opposite order, so the result can only come from their
    // references.
    RunDelete(content.Chosen(), content.marks, request, nullptr);
    std::string names;
    for (const CopyRenameFileEntry_t& entry : request.entries) names += entry.sourceName + ' ';
    EXPECT_EQ(names, "a.kdata b.kdata c.kdata ");
}

// It is left with what names it, and can be deleted by the same choice.
TEST(DeleteRun, ACircleCanBeDeletedAgainAfterItWasStopped) {
    bool wasLost = true;
    // Each round starts with fresh files and gives LostPerforce a higher number, until a run gets
    // through without losing the connection. That covers an interruption at each step in turn.
    for (int calls = 0; wasLost; ++calls) {
        Content content(
            {{"a.kdata", "b.kdata"}, {"b.kdata", "c.kdata"}, {"c.kdata", "a.kdata"}}, "a.kdata", FileOp::Delete, true);
        // Marks the orphans anew at every call, so that the second attempt works with the files
        // that are left after the first. It reads content by reference and therefore uses the
        // context that Choose has made in between.
        const auto remove = [&] {
            CopyRenameRequest_t request;
            request.bExecute = request.bUsePerforce = true;
            MarkOrphans(content.Chosen(), content.marks);
            return RunDelete(content.Chosen(), content.marks, request, nullptr);
        };
        {
            // Lives only in this block, so that the second attempt below has version control
            // again.
            const LostPerforce perforce(calls);
            const bool isOk = remove().isOk;
            wasLost = perforce.WasLost();
            EXPECT_EQ(isOk, !wasLost);
        }
        // If a.kdata has gone, no second attempt is made, and the check below then demands that
        // b.kdata and c.kdata are gone as well. So the chosen file may not disappear while others
        // of the circle remain.
        if (std::filesystem::exists(content.NativePath("content/village/a.kdata"))) {
            content.Choose("a.kdata", FileOp::Delete);
            const AssetRunResult_t result = remove();
            EXPECT_TRUE(result.isOk) << result.report;
        }
        for (const char* name : {"a.kdata", "b.kdata", "c.kdata"})
            EXPECT_FALSE(std::filesystem::exists(content.NativePath(std::string("content/village/") + name)))
                << name << ' ' << calls;
    }
}

TEST(DeleteRun, AFileThatStaysIsNotCalledDeleted) {
    Content content({{"a.kdata", ""}, {"user.kdata", "a.kdata\n"}}, "a.kdata", FileOp::Delete);
    // Copied into a string, because setenv may invalidate what getenv points to. With the variable
    // naming a file, no trash folder can be made below it and the deletion fails.
    const std::string trash = getenv("XDG_DATA_HOME");
    setenv("XDG_DATA_HOME", content.NativePath("content/village/user.kdata").c_str(), 1); // no folder
    CopyRenameRequest_t request;
    request.bExecute = true;
    const CUtlString report = RunDelete(content.Chosen(), content.marks, request, nullptr).report;
    setenv("XDG_DATA_HOME", trash.c_str(), 1);
    EXPECT_NE(report.find("0 / 1 files processed"), report.npos) << report;
    // The file is still there, so the reference in user.kdata isn't broken and must not be
    // reported as such.
    EXPECT_EQ(report.find("dangling"), report.npos) << report;
}

TEST(DeleteRun, NothingChangesWhenTheRemapTargetGoesToo) {
    Content content({{"a.kdata", ""}, {"b.kdata", ""}, {"user.kdata", "a.kdata\n"}}, "a.kdata b.kdata", FileOp::Delete);
    // The replacement is itself to be deleted. Carrying this out would leave user.kdata with a
    // reference to a missing file, so the run has to refuse before its first step.
    content.marks.remapTargets[&content.Handler("a.kdata")] = "b.kdata";
    CopyRenameRequest_t request;
    request.bExecute = true;
    EXPECT_NE(RunDelete(content.Chosen(), content.marks, request, nullptr).report.find("ERRORS REPORTED!"),
              std::string::npos);
    EXPECT_EQ(content.Read("content/village/user.kdata"), "a.kdata\n");
    EXPECT_TRUE(std::filesystem::exists(content.NativePath("content/village/b.kdata")));
}

TEST(DeleteRun, NothingChangesWhenOneFileCantBeDeleted) {
    // Of the two, a.kdata could be deleted and b.kdata, in the core mod, could not. The check has
    // to cover all files before the first one goes, so a.kdata must survive as well.
    Content content({{"a.kdata", ""}, {"../core/b.kdata", ""}}, "a.kdata b.kdata", FileOp::Delete);
    CopyRenameRequest_t request;
    request.bExecute = true;
    const CUtlString report = RunDelete(content.Chosen(), content.marks, request, nullptr).report;
    EXPECT_NE(report.find("ERROR: File is in a read-only search path!"), report.npos) << report;
    EXPECT_NE(report.find("0 / 2 files processed"), report.npos);
    EXPECT_TRUE(std::filesystem::exists(content.NativePath("content/village/a.kdata")));
}

TEST(ReplaceRun, OnlyMarkedFilesChange) {
    Content content({{"old.kdata", ""},
                     {"new.kdata", "old.kdata\n"}, // built around the old one
                     {"marked.kdata", "old.kdata\n"},
                     {"other.kdata", "old.kdata\n"}},
                    "old.kdata",
                    FileOp::Replace);
    content.marks.remapTargets[&content.Handler("old.kdata")] = "new.kdata";
    // Both were loaded as referrers of old.kdata, so they have handlers. Marking new.kdata too
    // shows that the replacement is left alone even then: rewriting its reference would make it
    // name itself.
    for (const char* name : {"marked.kdata", "new.kdata"})
        content.Handler(name).m_nFileAction = FileOp::RemapReferences;
    CopyRenameRequest_t request;
    request.bExecute = true;
    const CUtlString report = RunReplace(content.Chosen(), content.marks, request, nullptr).report;
    EXPECT_EQ(content.Read("content/village/marked.kdata"), "new.kdata\n") << report;
    EXPECT_EQ(content.Read("content/village/other.kdata"), "old.kdata\n");
    EXPECT_EQ(content.Read("content/village/new.kdata"), "old.kdata\n");
    EXPECT_NE(report.find("2 / 2 files processed"), report.npos) << report;
}

} // namespace
