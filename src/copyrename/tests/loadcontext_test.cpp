/*
 * Tests how a context loads everything that can be reached from one or more assets. Workers and
 * the main thread share the loading, and FinishLoading drives it until nothing is left. The tests
 * look at the handlers that result, at their order and states, and at contexts that are stopped,
 * reset or filled with copies of another. Cycles and a graph with a huge number of paths make sure
 * that each file gets one handler and loading comes to an end.
 */
#include "copyrename/loadcontext.h"

#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "list_handler.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

TEST(LoadContext, LoadsAllThatAnAssetRefersTo) {
    // Spellings with capitals, backslashes or ./ must lead to the same handler, so tex/c.tga
    // appears once. The list b.kdata names itself too but doesn't become its own child. One list
    // calls missing.kdata optional and the other doesn't, which makes it required.
    const TestWorkspace workspace{{"content/village/a.kdata", "B.kdata\n?missing.kdata\ntex/c.tga\n\\tex\\C.tga\n"},
                                  {"content/village/b.kdata", "a.kdata\nb.kdata\nmissing.kdata\n./tex/c.tga\n"},
                                  {"content/village/tex/c.tga", "image"}};
    CCopyRename_LoadContext context("A.kdata");
    FinishLoading(context);
    EXPECT_EQ(Names(context.GetAllHandlers()), "a.kdata b.kdata missing.kdata tex/c.tga ");
    EXPECT_EQ(Names(context.FindHandler("a.kdata")->GetDirectChildren()), "b.kdata missing.kdata tex/c.tga ");
    EXPECT_EQ(Names(context.FindHandler("b.kdata")->GetDirectChildren()), "a.kdata missing.kdata tex/c.tga ");
    EXPECT_EQ(context.GetRootHandler()->m_sModName, "village");
    const CCopyRename_Base* missing = context.FindHandler("missing.kdata");
    EXPECT_EQ(missing->m_sModName, "<unknown>");
    EXPECT_EQ(missing->m_nReferenceKind, EReferenceKind::Required) << "whoever needs it decides";
    for (const CCopyRename_Base* handler : context.GetAllHandlers())
        EXPECT_EQ(handler->m_nState, ECopyRenameState::Complete) << handler->m_sFileName;
}

TEST(LoadContext, HoldsSeveralAssetsBelowAPlaceholder) {
    const TestWorkspace workspace{{"content/village/a.kdata", "b.kdata"}, {"content/village/b.kdata", ""}};
    // The children of the placeholder keep the order in which the assets were given. That a.kdata
    // refers to b.kdata as well makes no difference.
    CCopyRename_LoadContext context({g_pAssetSystem->FindAsset("b.kdata"), g_pAssetSystem->FindAsset("a.kdata")});
    FinishLoading(context);
    EXPECT_TRUE(context.GetRootHandler()->IsPlaceholder());
    EXPECT_EQ(Names(context.GetRootHandler()->GetDirectChildren()), "b.kdata a.kdata ");
    // Without any asset there is still a root handler, which is named <error>.
    CCopyRename_LoadContext empty(CUtlVector<IAsset*>{});
    FinishLoading(empty);
    EXPECT_EQ(empty.GetRootHandler()->m_sFileName, "<error>");
}

// Every list names the next two, so that there are 2^60 ways to the last one, which names the first.
struct DiamondWorkspace : TestWorkspace {
    DiamondWorkspace() : TestWorkspace{{"content/village/image.tga", ""}, {"content/village/image_mip1.tga", ""}} {
        // The numbers wrap around after 60 files: number 58 names 1000 and 1059, and number 59
        // names 1001 and 1000. Starting at 1000 keeps all names equally long.
        const auto name = [](int i) { return std::to_string(1000 + i % 60) + ".kdata"; };
        for (int i = 0; i < 60; ++i)
            Write("content/village/" + name(i), "?" + name(i + 2) + "\n" + name(i + 1) + "\nimage.tga\n");
        // The lists were written after the base class had set up the workspace, so it is opened
        // again.
        Reopen();
    }
};

// Writes down each handler with its state, action and reference kind as numbers, followed by its
// children. Comparing two such texts also compares the order of handlers and children.
std::string Describe(const CCopyRename_LoadContext& context) {
    std::string text;
    for (const CCopyRename_Base* handler : context.GetAllHandlers())
        text += handler->m_sFileName + ' ' + std::to_string(int(handler->m_nState.load())) +
                std::to_string(int(handler->m_nFileAction.load())) +
                std::to_string(int(handler->m_nReferenceKind.load())) + ": " + Names(handler->GetDirectChildren()) +
                '\n';
    return text;
}

TEST(LoadContext, FindsTheSameWithAnyNumberOfWorkers) {
    const DiamondWorkspace workspace;
    // With a single worker the lists are loaded one at a time, which gives the result that sixteen
    // have to match.
    CThreadPool one(1, "one"), sixteen(16, "sixteen");
    CCopyRename_LoadContext first("1000.kdata", &one);
    FinishLoading(first);
    const std::string expected = Describe(first);
    // The digits 800 are state 8, action 0 and reference kind 0. The children are those of the
    // last list, whose numbers have wrapped around.
    EXPECT_NE(expected.find("1059.kdata 800: 1001.kdata 1000.kdata image.tga"), std::string::npos) << expected;
    EXPECT_EQ(first.GetRootHandler()->GetChildren().Count(), 3);
    // A race between workers doesn't show each time, hence the repetition. ASSERT ends the test at
    // the first difference.
    for (int turn = 0; turn < 20; ++turn) {
        CCopyRename_LoadContext second("1000.kdata", &sixteen);
        FinishLoading(second);
        ASSERT_EQ(Describe(second), expected);
    }
}

TEST(LoadContext, LetsDocumentsThatNameEachOtherNotWaitForEver) {
    const TestWorkspace workspace{{"content/village/doc1.kdata", "doc2.kdata\ndoc3.kdata"},
                                  {"content/village/doc2.kdata", "doc1.kdata"},
                                  {"content/village/doc3.kdata", ""}};
    // The counter is shared by all tests, so it has to start from zero here. Three documents, each
    // listed by a worker and again by the main thread, make 6.
    g_nFilesListed = 0;
    CCopyRename_LoadContext context("doc1.kdata");
    FinishLoading(context);
    EXPECT_EQ(g_nFilesListed, 6) << "each by a worker and by the main thread";
    EXPECT_EQ(Names(context.GetRootHandler()->GetDirectChildren()), "doc2.kdata doc3.kdata ");
}

TEST(LoadContext, CanBeStoppedAndUsedAgain) {
    const DiamondWorkspace workspace;
    CCopyRename_LoadContext context("1000.kdata");
    // One step starts the loading but can't finish 60 lists that wait for one another, so the stop
    // comes in the middle.
    context.ProcessLoadingMainThread();
    context.StopLoading();
    EXPECT_TRUE(context.IsAborted());
    // Stopping drops the handlers too, so pointers to them must not be used afterwards. Only the
    // reset takes back the aborted state.
    EXPECT_FALSE(context.GetRootHandler());
    context.ResetLoadContext();
    EXPECT_FALSE(context.IsAborted());
    EXPECT_TRUE(context.GetAllHandlers().empty());
}

TEST(LoadContext, CopiesATreeOfAnotherOne) {
    const DiamondWorkspace workspace;
    CCopyRename_LoadContext context("1000.kdata"), copies("");
    EXPECT_TRUE(copies.GetAllHandlers().empty()) << "and so no job reads what its user sets first";
    FinishLoading(context);
    // Cloning the root brings along all that it refers to, so both contexts hold equally many
    // handlers in the end.
    const CCopyRename_Base* copy = copies.CloneHandler(*context.GetRootHandler());
    EXPECT_NE(copy, context.GetRootHandler());
    EXPECT_EQ(copy->m_sContentPath, context.GetRootHandler()->m_sContentPath);
    EXPECT_EQ(copies.GetAllHandlers().Count(), context.GetAllHandlers().Count());
    // Cloning a file again, or a handler that is already in this context, returns the one that is
    // there and creates nothing new.
    EXPECT_EQ(copies.CloneHandler(*context.GetRootHandler()), copy);
    EXPECT_EQ(copies.CloneHandler(*copy), copy);
    EXPECT_TRUE(copies.FindHandler("image_mip1.tga")->IsLinked());
}

} // namespace
