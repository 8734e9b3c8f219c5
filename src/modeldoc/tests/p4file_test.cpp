/*
 * Checks that CP4File takes the letter case of its path from the disk, and how its calls answer
 * when there is no version control. The first test needs its workspace alive throughout; the
 * second asserts that g_pP4 is null, so no earlier test may leave one behind.
 */
#include "modeldoc/p4file.h"

#include "iface/globals.h"
#include "iface/p4.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

TEST(P4File, ForwardsItsPathAsItIsOnDisk) {
    TestWorkspace workspace({{"content/village/Script", ""}, {"content/village/Walls.kmat", ""}}, true);
    CP4File file("c:/content/village/walls.kmat");
    EXPECT_EQ(file.GetPath(), "c:/content/village/Walls.kmat");
    // No such file exists, so there is no other spelling to take and the given one stays.
    EXPECT_EQ(CP4File("c:/content/village/NEW.kmat").GetPath(), "c:/content/village/NEW.kmat");

    EXPECT_EQ(file.GetStatus(), P4_STATUS_CLOSED);
    EXPECT_TRUE(file.IsKnown());
    EXPECT_FALSE(file.Query());
    EXPECT_TRUE(file.FileAction());
    EXPECT_EQ(g_pP4->GetFileState(file.GetPath().Get()), P4_STATE_EDIT);

    CUtlVector<CUtlString> names;
    EXPECT_EQ(CP4File("c:/content/village").ListFileNames(&names), 1);
    EXPECT_EQ(names, (std::vector<CUtlString>{"Walls.kmat"}));
    EXPECT_EQ(CP4File("c:/content/village").ListFileNames(&names, -1, true), 3);
}

TEST(P4File, SucceedsWithoutVersionControl) {
    ASSERT_EQ(g_pP4, nullptr);
    CP4File file("c:/a.kmat");
    CUtlVector<CUtlString> names;
    // Calls that give a number answer -1 here, while those that give a bool succeed.
    EXPECT_EQ(file.GetStatus(), -1);
    EXPECT_EQ(file.ListFileNames(&names), -1);
    EXPECT_TRUE(file.Add() && file.Edit() && file.FileAction() && file.IntegrateFrom("b") && file.IsKnown() &&
                file.Query());
}
