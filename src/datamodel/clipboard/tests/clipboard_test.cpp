/*
 * Checks the clipboard against the system's one: the first tree's text goes out, emptying clears
 * both and tells the cleanup, and foreign text comes back when nothing was copied here.
 */
#include "datamodel/clipboard.h"

#include <gtest/gtest.h>

#include <QClipboard>
#include <QGuiApplication>

static KeyValues Tree(const char* text) {
    KeyValues tree("copied");
    tree.SetString("text", text);
    return tree;
}

TEST(Clipboard, OtherProgramsSeeTheFirstText) {
    int count = 1;
    char name[] = "test", *arguments[] = {name, nullptr};
    const QGuiApplication application(count, arguments);
    QClipboard* system = QGuiApplication::clipboard();
    struct Cleanup : IDmClipboardCleanup {
        void OnClipboardEmptied(const std::vector<KeyValues>& data) override { ++calls, lastCount = int(data.size()); }
        int calls = 0, lastCount = 0;
    } cleanup;

    CDmClipboard clipboard;
    clipboard.SetData({Tree("abc")}, &cleanup);
    clipboard.AddData(Tree("def"));
    EXPECT_EQ(system->text(), "abc");
    EXPECT_EQ(clipboard.GetData().size(), 2u);

    clipboard.Empty();
    // The one call comes from Empty: SetData clears before it stores the new cleanup, and AddData
    // doesn't clear.
    EXPECT_EQ(cleanup.calls, 1);
    // Both trees, abc and def, still exist during the call.
    EXPECT_EQ(cleanup.lastCount, 2);
    EXPECT_EQ(system->text(), "");
    EXPECT_TRUE(clipboard.GetData().empty());

    system->setText("from elsewhere");
    EXPECT_FALSE(clipboard.HasData());
    ASSERT_EQ(clipboard.GetData().size(), 1u);
    EXPECT_STREQ(clipboard.GetData()[0].GetName(), "ClipBoard");
    EXPECT_STREQ(clipboard.GetData()[0].GetString("text"), "from elsewhere");

    clipboard.SetData({KeyValues("without text")});
    // A first tree without text wipes what another program had put there.
    EXPECT_EQ(system->text(), "");
}
