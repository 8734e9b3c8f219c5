/*
 * Checks how references in list files follow renamed files, and when a rewrite is refused or
 * fails. The tests load a root file into a context, turn pairs of old and new names into a request
 * with Moves, and run Fixup on one handler. Loading has to finish first, because both helpers look
 * up handlers in the context.
 */
#include "copyrename/visitor.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "list_handler.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// A request that moves files, given as pairs of names.
CopyRenameRequest_t Moves(CCopyRename_LoadContext& context, bool execute,
                          std::initializer_list<std::pair<const char*, const char*>> files) {
    CopyRenameRequest_t request;
    request.bExecute = execute;
    for (const auto& [from, to] : files) {
        CopyRenameFileEntry_t entry;
        entry.sourceName = from;
        entry.destinationName = to;
        entry.handler = context.FindHandler(from);
        request.entries.push_back(entry);
    }
    return request;
}

// Rewrites the file where it is.
bool Fixup(CCopyRename_LoadContext& context, const char* name, const CopyRenameRequest_t& request,
           CBufferString* report) {
    CopyRenameFileEntry_t file;
    // The handler is used unchecked below, so the context has to know the name: as its root or
    // through a reference, even to a file that doesn't exist, like missing.kdata.
    file.handler = context.FindHandler(name);
    file.sourceName = file.destinationName = name;
    file.sourcePath = file.destinationPath = file.handler->m_sContentPath;
    return file.handler->DoFixup(request, file, *report);
}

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

    // The first pair for tex/b.tga wins, so art/second.tga never shows up. TEX/stays.tga differs
    // from the old name only in case and counts as no change, and x matches no line.
    CopyRenameRequest_t request = Moves(
        context,
        false,
        {{"tex/b.tga", "art/c.tga"}, {"tex/b.tga", "art/second.tga"}, {"tex/stays.tga", "TEX/stays.tga"}, {"x", "y"}});
    CBufferString preview, report;
    EXPECT_TRUE(Fixup(context, "lists/a.kdata", request, &preview));
    EXPECT_EQ(workspace.Read("content/village/lists/a.kdata"), before);
    request.bExecute = true;
    EXPECT_TRUE(Fixup(context, "lists/a.kdata", request, &report));
    EXPECT_EQ(workspace.Read("content/village/lists/a.kdata"),
              "ref://art/c.tga\nart/c.tga\ntex/stays.tga\nart/c.tga\nart/c.tga\n+tools/x.lua\n");

    const std::string changes = "Fixing lists/a.kdata\n<br>&nbsp;&nbsp;Remap references:<br>"
                                "&nbsp;&nbsp;&nbsp;&nbsp;4 Instances:<br>"
                                "&nbsp;&nbsp;&nbsp;&nbsp;Map: tex/b.tga<br> &nbsp;&nbsp;&nbsp;&nbsp;&nbsp;To: "
                                "art/c.tga<br><br>\n";
    EXPECT_EQ(preview, changes + "PREVIEW c:/content/village/lists/a.kdata\n");
    EXPECT_EQ(report, changes + "SAVED c:/content/village/lists/a.kdata\n");
}

TEST(Fixup, SaysWhyAFileStaysAsItIs) {
    const TestWorkspace workspace{{"content/village/a.kdata", "b.tga\nmissing.kdata\nbad.kdata\nscene.dds\n"},
                                  {"content/village/b.tga", ""},
                                  {"content/village/bad.kdata", "broken"}};
    CCopyRename_LoadContext context("a.kdata");
    FinishLoading(context);
    const CopyRenameRequest_t request = Moves(context, true, {{"b.tga", "c.tga"}});
    CBufferString report;
    // A file that isn't there earns a warning and still counts as success, whereas bad.kdata
    // exists, can't be read as a list, and fails without being written.
    EXPECT_TRUE(Fixup(context, "missing.kdata", request, &report));
    EXPECT_EQ(report,
              "<font color = yellow>&nbsp;&nbsp; WARNING: Asset content file does not exist missing.kdata<br>"
              "</font>\n");
    report.clear();
    EXPECT_FALSE(Fixup(context, "bad.kdata", request, &report));
    EXPECT_EQ(report, "Fixing bad.kdata\nUNREADABLE\n");
    EXPECT_EQ(workspace.Read("content/village/bad.kdata"), "broken");

    // The handler was made while the file existed, so removing it now makes the read fail instead
    // of giving the warning for missing files.
    g_pFullFileSystem->RemoveFile("c:/content/village/a.kdata");
    report.clear();
    EXPECT_FALSE(Fixup(context, "a.kdata", request, &report));
    EXPECT_NE(report.find("ERROR: Failed to read file."), std::string::npos);
}

TEST(Fixup, IsRefusedBeforehandWhenItsLibraryIsMissing) {
    const TestWorkspace workspace{{"content/village/a.kdata", "b.tga\nc.tga\n"}, {"content/village/b.tga", ""}};
    CCopyRename_LoadContext context("a.kdata");
    FinishLoading(context);
    g_bListsCanBeRewritten = false;
    CBufferString report;
    // Neither pair alters the list: a.kdata doesn't name itself, and B.tga is only a change of
    // case. So rewriting isn't needed, and both calls succeed with an empty report.
    const CopyRenameRequest_t harmless = Moves(context, true, {{"a.kdata", "d.kdata"}, {"b.tga", "B.tga"}});
    EXPECT_TRUE(context.GetRootHandler()->CanFixup(harmless, report));
    EXPECT_TRUE(Fixup(context, "a.kdata", harmless, &report)) << "nothing in it would change";
    EXPECT_EQ(report, "");
    const CopyRenameRequest_t moves = Moves(context, true, {{"b.tga", "new/b.tga"}});
    EXPECT_FALSE(context.GetRootHandler()->CanFixup(moves, report));
    EXPECT_FALSE(Fixup(context, "a.kdata", moves, &report));
    EXPECT_NE(report.find("a.kdata refers to b.tga"), std::string::npos) << report;
    EXPECT_EQ(workspace.Read("content/village/a.kdata"), "b.tga\nc.tga\n");
    // The flag is global and outlives the test. The checks above are EXPECT, which carry on after
    // a failure, so this line is still reached.
    g_bListsCanBeRewritten = true;
}

TEST(Fixup, OfAFileOutsideTheOperationOnlyFollowsWhatMoves) {
    const TestWorkspace workspace{
        {"content/village/a.kdata", "b.tga\nc.tga\n"}, {"content/village/b.tga", ""}, {"content/village/c.tga", ""}};
    CCopyRename_LoadContext context("a.kdata"), copies("");
    FinishLoading(context);
    context.FindHandler("b.tga")->m_nFileAction = FileOp::Move;
    // The clone lives in copies, so Fixup gets that context below and finds the pruned handler,
    // not the original.
    CCopyRename_Base* copy = copies.CloneHandler(*context.GetRootHandler());
    // Both files are offered, but only b.tga was marked as Move, so c.tga drops out. Its line
    // therefore stays as it is, although the request renames it.
    copy->PruneToMovedChildren({context.FindHandler("b.tga"), context.FindHandler("c.tga")});
    EXPECT_EQ(copy->GetFileAction(), FileOp::RemapReferences);

    const CopyRenameRequest_t request = Moves(context, true, {{"b.tga", "new/b.tga"}, {"c.tga", "new/c.tga"}});
    CBufferString report;
    EXPECT_TRUE(Fixup(copies, "a.kdata", request, &report));
    EXPECT_EQ(workspace.Read("content/village/a.kdata"), "new/b.tga\nc.tga\n");
}

} // namespace
