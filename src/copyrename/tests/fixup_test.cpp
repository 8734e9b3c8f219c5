/*
 * Tests how a file's references are rewritten when other files move, mostly with lists that hold
 * one reference a line. The usual path is to fill a workspace, load a context to the end, build a
 * request from pairs of old and new names, pass both to RewriteReferences and compare the report
 * and the file. Two tests call FixupFile and FixupDocument themselves, to change the file on disk
 * between reading and saving. Others take away a file or the library after loading, so that the
 * failure falls into the rewrite and not into the loading.
 */
#include "copyrename/fixup.h"

#include "copyrename/visitor.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "list_handler.h"
#include "moves.h"
#include "standin/testworkspace.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

TEST(Fixup, LeadsReferencesToTheNewNames) {
    const TestWorkspace workspace{
        {"content/village/lists/a.kdata",
         "ref://tex/b.tga\nTEX\\b.tga\ntex/stays.tga\n../tex/b.tga\ntex/b.tga\n+tools/x.lua\n"},
        {"content/village/tex/b.tga", ""},
        {"content/village/tex/stays.tga", ""},
        {"content/village/tools/x.lua", ""}};
    CCopyRename_LoadContext context("lists/a.kdata");
    FinishLoading(context);
    const std::string before = workspace.Read("content/village/lists/a.kdata");

    // Of two moves of the same file the first one counts, so art/second.tga must not appear. A new
    // name that differs only in case changes nothing in the text, and x isn't loaded at all.
    CopyRenameRequest_t request = MoveFiles(
        context,
        {{"tex/b.tga", "art/c.tga"}, {"tex/b.tga", "art/second.tga"}, {"tex/stays.tga", "TEX/stays.tga"}, {"x", "y"}},
        false);
    const RewriteResult preview = RewriteReferences(context, "lists/a.kdata", request);
    EXPECT_EQ(workspace.Read("content/village/lists/a.kdata"), before);
    // The same request now runs for real, which shows that the preview hasn't used it up or
    // changed it.
    request.bExecute = true;
    const RewriteResult result = RewriteReferences(context, "lists/a.kdata", request);
    EXPECT_EQ(workspace.Read("content/village/lists/a.kdata"),
              "ref://art/c.tga\nart/c.tga\ntex/stays.tga\nart/c.tga\nart/c.tga\n+tools/x.lua\n");

    // Both runs have to report the same changes and differ only in the last line. The move of
    // tex/stays.tga isn't mentioned, as no text changes for it.
    const std::string changes = "Fixing lists/a.kdata\n<br>&nbsp;&nbsp;Remap references:<br>"
                                "&nbsp;&nbsp;&nbsp;&nbsp;4 Instances:<br>"
                                "&nbsp;&nbsp;&nbsp;&nbsp;Map: tex/b.tga<br> &nbsp;&nbsp;&nbsp;&nbsp;&nbsp;To: "
                                "art/c.tga<br><br>\n";
    EXPECT_EQ(preview.report, changes + "PREVIEW c:/content/village/lists/a.kdata\n");
    EXPECT_EQ(result.report, changes + "SAVED c:/content/village/lists/a.kdata\n");
}

// The report is HTML, where this name would hide all that follows, errors included.
TEST(Fixup, ShowsNamesAsTheyAreWritten) {
    const TestWorkspace workspace{{"content/village/a.kdata", "<!--&.tga\n"}, {"content/village/<!--&.tga", ""}};
    CCopyRename_LoadContext context("a.kdata");
    FinishLoading(context);
    const RewriteResult result = RewriteReferences(context, "a.kdata", MoveFiles(context, {{"<!--&.tga", "<b>.tga"}}));
    EXPECT_NE(result.report.find("Map: &lt;!--&amp;.tga<br>"), result.report.npos) << result.report;
    EXPECT_NE(result.report.find("To: &lt;b&gt;.tga<br>"), result.report.npos) << result.report;
}

TEST(Fixup, SaysWhyAFileStaysAsItIs) {
    // Three ways to fail: missing.kdata never existed, bad.kdata exists but its handler refuses
    // the text, and a.kdata is removed below.
    const TestWorkspace workspace{{"content/village/a.kdata", "b.tga\nmissing.kdata\nbad.kdata\nscene.dds\n"},
                                  {"content/village/b.tga", ""},
                                  {"content/village/bad.kdata", "broken"}};
    CCopyRename_LoadContext context("a.kdata");
    FinishLoading(context);
    // This has to wait until loading is done. The handler then knows the file, and only the
    // reading for the rewrite fails.
    g_pFullFileSystem->RemoveFile("c:/content/village/a.kdata");
    static constexpr struct {
        // A file that doesn't exist has nothing to rewrite, so it is a success with a warning. One
        // that exists but can't be read is a failure.
        const char* file;
        bool success;
        const char* report;
    } kCases[] = {
        {"missing.kdata", true, "WARNING: Asset content file does not exist missing.kdata<br></font>\n"},
        {"bad.kdata", false, "Fixing bad.kdata\nUNREADABLE\n"},
        {"a.kdata", false, "ERROR: Failed to read file.</font><br>\n"},
    };
    for (const auto& c : kCases) {
        const RewriteResult result = RewriteReferences(context, c.file, MoveFiles(context, {{"b.tga", "c.tga"}}));
        EXPECT_EQ(result.success, c.success) << c.file;
        EXPECT_TRUE(result.report.ends_with(c.report)) << result.report;
    }
    EXPECT_EQ(workspace.Read("content/village/bad.kdata"), "broken");
}

// A file whose reference has to follow a move.
struct EditedFile {
    // Moving a.kdata to its own name gives it an entry in the request, the second one. The test
    // works on a copy of that entry, marked as edit only, so the request itself keeps the unmarked
    // one.
    EditedFile() {
        FinishLoading(context);
        request = MoveFiles(context, {{"b.tga", "c.tga"}, {"a.kdata", "a.kdata"}});
        entry = request.entries[1];
        entry.bEditOnly = true;
    }
    // Setting the write time to the zero point of the file clock makes it differ from the one
    // before, even if both writes fall into the same tick.
    void SaveAsSomebodyElse() const {
        workspace.Write("content/village/a.kdata", "saved");
        std::filesystem::last_write_time(workspace.NativePath("content/village/a.kdata"), {});
    }
    std::string Read() const { return workspace.Read("content/village/a.kdata"); }

    // The order of these members matters: they are initialized from top to bottom, and the context
    // needs the files of the workspace. On the way out the context goes first.
    const TestWorkspace workspace{{"content/village/a.kdata", "b.tga\n"}, {"content/village/b.tga", ""}};
    CCopyRename_LoadContext context{"a.kdata"};
    CopyRenameRequest_t request;
    CopyRenameFileEntry_t entry;
};

TEST(Fixup, KeepsWhatSomebodySavesMeanwhile) {
    const EditedFile file;
    CBufferString report;
    CReferenceVisitor visit(*file.entry.handler, file.request, file.entry, report);
    // The callback runs after the file was read and before the result is written, so the other
    // save falls right between them. It returns true to ask for its text to be written, and
    // FixupFile still has to refuse.
    EXPECT_FALSE(FixupFile(visit, {}, [&](std::string& content, CBufferString&) {
        file.SaveAsSomebodyElse();
        content = "rewritten";
        return true;
    }));
    EXPECT_EQ(file.Read(), "saved");
    EXPECT_NE(report.find("Somebody has saved c:/content/village/a.kdata meanwhile"), report.npos) << report;
}

// Putting a large document together takes as long as reading it.
TEST(Fixup, KeepsWhatSomebodySavesWhileADocumentIsWritten) {
    // A local class can't use the automatic variables of the function around it, but it can use
    // static ones.
    static const EditedFile* s_pFile;
    struct SlowDocument : IReferenceDocument {
        bool Load(const char*, CUtlString*) override { return true; }
        bool VisitReferences(CReferenceVisitor&) override { return true; }
        // The other save happens while the new content is being put together. A check made before
        // this call would miss it, and "rewritten" would replace "saved".
        bool Save(CUtlBuffer& content, CUtlString*) override {
            s_pFile->SaveAsSomebodyElse();
            content.Printf("rewritten");
            return true;
        }
    };
    const EditedFile file;
    s_pFile = &file;
    CBufferString report;
    CReferenceVisitor visit(*file.entry.handler, file.request, file.entry, report);
    EXPECT_FALSE(FixupDocument(
        visit, {}, []() -> std::unique_ptr<IReferenceDocument> { return std::make_unique<SlowDocument>(); }));
    EXPECT_EQ(file.Read(), "saved");
}

TEST(Fixup, IsRefusedBeforehandWhenItsLibraryIsMissing) {
    const TestWorkspace workspace{{"content/village/a.kdata", "b.tga\nc.tga\n"}, {"content/village/b.tga", ""}};
    CCopyRename_LoadContext context("a.kdata");
    FinishLoading(context);
    // From here on ListHandler::CanRewrite returns false. The variable is global, so the last line
    // has to restore it for the tests that follow. The checks between use EXPECT, which doesn't
    // leave the function when it fails.
    g_bListsCanBeRewritten = false;
    // The list moves within its folder and b.tga changes only in case, so no line of it would
    // become different.
    const RewriteResult harmless =
        RewriteReferences(context, "a.kdata", MoveFiles(context, {{"a.kdata", "d.kdata"}, {"b.tga", "B.tga"}}));
    EXPECT_TRUE(harmless.success) << "nothing in it would change";
    EXPECT_EQ(harmless.report, "");
    // This move would change a line. The refusal names the file and the reference and leaves the
    // text alone.
    const RewriteResult refused = RewriteReferences(context, "a.kdata", MoveFiles(context, {{"b.tga", "new/b.tga"}}));
    EXPECT_FALSE(refused.success);
    EXPECT_NE(refused.report.find("a.kdata refers to b.tga"), std::string::npos) << refused.report;
    EXPECT_EQ(workspace.Read("content/village/a.kdata"), "b.tga\nc.tga\n");
    g_bListsCanBeRewritten = true;
}

TEST(Fixup, OfAFileOutsideTheOperationOnlyFollowsWhatMoves) {
    const TestWorkspace workspace{
        {"content/village/a.kdata", "b.tga\nc.tga\n"}, {"content/village/b.tga", ""}, {"content/village/c.tga", ""}};
    CCopyRename_LoadContext context("a.kdata"), copies("");
    FinishLoading(context);
    // Only b.tga is marked as moving. The pruning below is offered c.tga too, but must not keep it
    // as a reference to follow.
    context.FindHandler("b.tga")->m_nFileAction = FileOp::Move;
    CCopyRename_Base* copy = copies.CloneHandler(*context.GetRootHandler());
    copy->PruneToMovedChildren({context.FindHandler("b.tga"), context.FindHandler("c.tga")});
    EXPECT_EQ(copy->GetFileAction(), FileOp::RemapReferences);

    // The request moves both files, yet only the line of b.tga changes, because the pruned copy
    // decides what is followed.
    const CopyRenameRequest_t request = MoveFiles(context, {{"b.tga", "new/b.tga"}, {"c.tga", "new/c.tga"}});
    EXPECT_TRUE(RewriteReferences(copies, "a.kdata", request).success);
    EXPECT_EQ(workspace.Read("content/village/a.kdata"), "new/b.tga\nc.tga\n");
}

TEST(Fixup, RelativeNamesLeadToTheSameFilesAfterwards) {
    // In the second case the list goes from art/walls to new. There ../up.tga would mean up.tga,
    // so it becomes art/up.tga, while ../top.tga now leads to top.tga and can stay. In the third
    // case the list and near.tga move together, so ./near.tga remains right. The pair x and y only
    // fills the second place.
    static constexpr struct {
        std::pair<const char*, const char*> moves[2];
        const char* content;
    } kCases[] = {
        {{{"art/walls/near.tga", "new/near.tga"}, {"x", "y"}}, "new/near.tga\n../up.tga\n../top.tga\n"},
        {{{"art/walls/a.kdata", "new/a.kdata"}, {"x", "y"}}, "art/walls/near.tga\nart/up.tga\n../top.tga\n"},
        {{{"art/walls/a.kdata", "art/roofs/a.kdata"}, {"art/walls/near.tga", "art/roofs/near.tga"}},
         "./near.tga\n../up.tga\ntop.tga\n"},
    };
    for (const auto& [moves, content] : kCases) {
        const TestWorkspace workspace{{"content/village/art/walls/a.kdata", "./near.tga\n../up.tga\n../top.tga\n"},
                                      {"content/village/art/walls/near.tga", ""},
                                      {"content/village/art/up.tga", ""},
                                      {"content/village/top.tga", ""}};
        CCopyRename_LoadContext context("art/walls/a.kdata");
        FinishLoading(context);
        // Whatever was moved before it isn't in its old place any more.
        g_pFullFileSystem->RemoveFile("c:/content/village/art/walls/near.tga");
        EXPECT_TRUE(RewriteReferences(context, "art/walls/a.kdata", MoveFiles(context, {moves[0], moves[1]})).success);
        // The text is still at the old path, even where the list itself is moved:
        // RewriteReferences edits the file where it is and moves nothing.
        EXPECT_EQ(workspace.Read("content/village/art/walls/a.kdata"), content);
    }
}

} // namespace
