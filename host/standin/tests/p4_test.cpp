#include "iface/p4.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

constexpr const char* kFile = "c:/content/village/a.kmat";
constexpr const char* kOther = "c:/content/village/b.kmat";

// The true asks for a depot. Both files are known to it from the start and closed.
TestWorkspace MakeWorkspace() {
    return TestWorkspace({{"content/village/a.kmat", "a"}, {"content/village/b.kmat", "b"}}, true);
}

void Write(const char* path, const char* text) {
    EXPECT_TRUE(g_pFullFileSystem->WriteFile(path, nullptr, CUtlBuffer::Reading(text))) << path;
}

// One letter an operation on a.kmat, and w to write "new" to it.
bool Perform(char operation) {
    switch (operation) {
    case 'a': return g_pP4->Add(kFile);
    case 'e': return g_pP4->Edit(kFile);
    case 'd': return g_pP4->Delete(kFile);
    case 'r': return g_pP4->Revert(kFile);
    case 'i': return g_pP4->Integrate(kOther, kFile);
    case 'b': return g_pP4->BranchCopy(kOther, kFile);
    case 'x': return g_pFullFileSystem->RemoveFile(kFile);
    default: Write(kFile, "new"); return true;
    }
}

// Add on a deleted file that was written again leads to edit, not add, because the depot already
// has the file. Delete normally removes the file from disk, but leaves it there when it was
// changed after Edit. Integrate and BranchCopy bring in the text of b.kmat and leave it read-only,
// so "iew" has to edit before it can write.
TEST(VersionControl, OperationsLeadFromStateToState) {
    // Capital letters are operations that must fail. The text is that on disk afterwards; "" when there is no file.
    struct {
        const char* operations;
        P4FileState_t state;
        const char* text;
        bool writable;
    } cases[] = {
        {"", P4_STATE_CLOSED, "a", false},
        {"AB", P4_STATE_CLOSED, "a", false},
        {"ee", P4_STATE_EDIT, "a", true},
        {"ewr", P4_STATE_CLOSED, "a", false},
        {"dd", P4_STATE_DELETE, "", false},
        {"dr", P4_STATE_CLOSED, "a", false},
        {"dE", P4_STATE_DELETE, "", false},
        {"dwa", P4_STATE_EDIT, "new", true},
        {"dwar", P4_STATE_CLOSED, "a", false},
        {"ewd", P4_STATE_DELETE, "new", true}, // work that only the disk has
        {"ewdxr", P4_STATE_CLOSED, "a", false},
        {"i", P4_STATE_INTEGRATE, "b", false},
        {"iew", P4_STATE_INTEGRATE, "new", true},
        {"iewr", P4_STATE_CLOSED, "a", false},
        {"eI", P4_STATE_EDIT, "a", true},
        {"db", P4_STATE_INTEGRATE, "b", false},
    };
    for (const auto& [operations, state, text, writable] : cases) {
        TestWorkspace workspace = MakeWorkspace();
        // Setting bit 0x20 makes a letter small: 'A' is 0x41 and becomes 0x61, 'a'. The letter as
        // written in the table tells whether success is expected.
        for (const char* c = operations; *c; ++c)
            EXPECT_EQ(Perform(char(*c | 0x20)), *c >= 'a') << operations << " " << *c;
        // The second round reads the same values after Reopen, so the state has to be kept outside
        // the running host.
        for (const char* when : {"at once", "after the next start"}) {
            EXPECT_EQ(g_pP4->GetFileState(kFile), state) << operations << " " << when;
            EXPECT_EQ(workspace.Read("content/village/a.kmat"), text) << operations;
            EXPECT_EQ(g_pFullFileSystem->IsFileWritable(kFile), writable) << operations;
            workspace.Reopen();
        }
    }
}

TEST(VersionControl, NewFilesAreAddedOrBranched) {
    TestWorkspace workspace = MakeWorkspace();
    const char* path = "c:/content/village/new/c.kmat";
    EXPECT_EQ(g_pP4->GetFileStatus(path), P4_STATUS_UNKNOWN);
    EXPECT_FALSE(g_pP4->Edit(path));
    EXPECT_FALSE(g_pP4->Add(path)) << "there is no file";
    // Integrate needs a target that is already known. BranchCopy is the one that makes a new file.
    EXPECT_FALSE(g_pP4->Integrate(kFile, path));

    ASSERT_TRUE(g_pP4->BranchCopy(kFile, path));
    EXPECT_EQ(g_pP4->GetFileStatus(path), P4_STATUS_CLOSED);
    ASSERT_TRUE(g_pP4->Edit(path));
    EXPECT_EQ(g_pP4->GetFileStatus(path), P4_STATUS_OPENED);
    EXPECT_EQ(g_pP4->GetFileState(path), P4_STATE_BRANCH);
    ASSERT_TRUE(g_pP4->Revert(path));
    // Revert takes away the file that the branch had made, as there is no earlier text to go back
    // to.
    EXPECT_FALSE(g_pFullFileSystem->FileExists(path));
    EXPECT_FALSE(g_pP4->IsFileKnown(path));

    Write(path, "own work");
    ASSERT_TRUE(g_pP4->Add(path));
    EXPECT_EQ(g_pP4->GetFileState(path), P4_STATE_ADD);
    ASSERT_TRUE(g_pP4->Delete(path));
    EXPECT_FALSE(g_pP4->IsFileKnown(path));
    EXPECT_TRUE(g_pFullFileSystem->FileExists(path)) << "nobody else has it";
}

TEST(VersionControl, AMoveLandsInItsChangelist) {
    TestWorkspace workspace = MakeWorkspace();
    const char* moved = "c:/content/village/moved/a.kmat";
    g_pP4->SetChangelistDescription("Move a");
    ASSERT_TRUE(g_pP4->BranchCopy(kFile, moved));
    // The branched file is read-only, so it must be edited before CopyFile can replace it. The
    // false lets the copy overwrite.
    ASSERT_TRUE(g_pP4->Edit(moved));
    ASSERT_TRUE(g_pFullFileSystem->CopyFile(kFile, nullptr, moved, false));
    ASSERT_TRUE(g_pP4->Delete(kFile));
    // Clearing the description ends the changelist for later operations: the edit of b.kmat has no
    // "in Move a".
    g_pP4->SetChangelistDescription(nullptr);
    ASSERT_TRUE(g_pP4->Edit(kOther));
    EXPECT_EQ(workspace.Host().GetJournal().Text(),
              "branch c:/content/village/moved/a.kmat from c:/content/village/a.kmat in Move a\n"
              "edit c:/content/village/moved/a.kmat in Move a\n"
              "copy c:/content/village/moved/a.kmat from c:/content/village/a.kmat\n"
              "delete c:/content/village/a.kmat in Move a\n"
              "edit c:/content/village/b.kmat\n");

    std::string records;
    // The folder's own entries are listed, not those further down: moved appears as a name with
    // state 0, without its a.kmat. The 6 is the deleted file and the 2 the edited one.
    for (const P4FileRecord_t& record : g_pP4->GetFileRecords("c:/content/village"))
        records += record.name + ' ' + std::to_string(record.state) + '|';
    EXPECT_EQ(records, "a.kmat 6|b.kmat 2|moved 0|");
}

TEST(VersionControl, IsThereOnlyWithADepot) {
    TestWorkspace workspace({{"content/village/a.kmat", "a"}});
    // Without a depot there is no interface at all, so users of g_pP4 have to check it for null.
    EXPECT_EQ(g_pP4, nullptr);
    EXPECT_TRUE(g_pFullFileSystem->IsFileWritable(kFile));
}

} // namespace
