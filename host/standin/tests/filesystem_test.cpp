/*
 * Checks the file system on real files in a temporary set of mods: how names are looked up in the
 * search paths, how files are written, copied and removed, and which paths are read-only or
 * invalid. Calls go through g_pFullFileSystem with paths on a c: drive, while workspace.Read and
 * NativePath look at the same files from outside. That shows what has reached the disk, apart from
 * what the file system says of itself.
 */
#include "iface/filesystem.h"

#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/logging.h"
#include "standin/testworkspace.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

// Both mods have a plaster.kmat, with different case, so a lookup shows which mod comes first.
// error.kmat is in core alone, and the tower is a mod inside an addons folder.
const std::initializer_list<TestWorkspace::File> kTwoMods = {
    {"content/village/materials/Plaster.kmat", "village"},
    {"content/core/materials/plaster.kmat", "core"},
    {"content/core/materials/error.kmat", "core"},
    {"game/core/tools/icon.png", "icon"},
    {"content/castle_addons/tower/models/tower.kmdl", "tower"},
};

// A failed lookup gives "none, " and whatever is left in the buffer, so the cases also check that
// the name comes back as it was passed.
std::string FullPath(const char* name, const char* pathID) {
    CBufferString out;
    return g_pFullFileSystem->RelativePathToFullPath(name, pathID, &out) ? out : "none, " + out;
}

TEST(FileSystem, FindsFilesInTheSearchPathsWhateverTheirCase) {
    TestWorkspace workspace(kTwoMods);
    CBufferString folders;
    g_pFullFileSystem->GetSearchPath("CONTENT", false, &folders);
    EXPECT_EQ(folders, "c:/content/castle_addons/tower/;c:/content/village/;c:/content/core/");

    // The path found keeps the spelling and the slashes of the request, not those on disk. Without
    // a path ID the icon is found under game. A relative name with .. is refused even though the
    // folder next to village has that file, and so is a full path that climbs above the drive.
    struct {
        const char *name, *pathID, *fullPath;
    } cases[] = {
        {"materials/plaster.kmat", "CONTENT", "c:/content/village/materials/plaster.kmat"},
        {"materials\\error.kmat", "CONTENT", "c:/content/core/materials\\error.kmat"},
        {"models/tower.kmdl", "CONTENT", "c:/content/castle_addons/tower/models/tower.kmdl"},
        {"materials/error.kmat", "GAME", "none, materials/error.kmat"},
        {"tools/icon.png", nullptr, "c:/game/core/tools/icon.png"},
        {"../core/materials/error.kmat", "CONTENT", "none, ../core/materials/error.kmat"},
        {"c:/content/core/materials/error.kmat", nullptr, "c:/content/core/materials/error.kmat"},
        {"c:/../etc/passwd", nullptr, "none, c:/../etc/passwd"},
    };
    for (const auto& [name, pathID, fullPath] : cases) EXPECT_EQ(FullPath(name, pathID), fullPath) << name;

    CBufferString relative;
    // This is work on the text alone: no a.kmat exists in core.
    EXPECT_TRUE(
        g_pFullFileSystem->FullPathToRelativePath("C:\\content\\core\\materials\\a.kmat", "CONTENT", &relative));
    EXPECT_EQ(relative, "materials\\a.kmat");
    EXPECT_FALSE(g_pFullFileSystem->FullPathToRelativePath("z:/tmp/a.kmat", "CONTENT", &relative));
}

TEST(FileSystem, WritesWholeFilesAndLeavesReadOnlyOnesAlone) {
    TestWorkspace workspace(kTwoMods);
    IFileSystem& files = *g_pFullFileSystem;
    const char* path = "c:/content/village/new/folder/a.txt";
    ASSERT_TRUE(files.WriteFile(path, nullptr, CUtlBuffer::Reading("first")));
    // A time above 0 shows that the file is there, and that WriteFile has made the two missing
    // folders.
    EXPECT_GT(files.GetFileTime("new/folder/a.txt", "CONTENT"), 0);
    EXPECT_FALSE(files.CopyFile("c:/content/core/materials/error.kmat", nullptr, path, true)) << "it exists";

    ASSERT_TRUE(files.SetFileWritable(path, false));
    EXPECT_FALSE(files.WriteFile(path, nullptr, CUtlBuffer::Reading("second")));
    EXPECT_EQ(workspace.Read("content/village/new/folder/a.txt"), "first");
    ASSERT_TRUE(files.SetFileWritable(path, true));
    ASSERT_TRUE(files.CopyFile("materials/error.kmat", "CONTENT", path, false));
    EXPECT_EQ(workspace.Read("content/village/new/folder/a.txt"), "core");
    ASSERT_TRUE(files.RemoveFile(path));
    EXPECT_EQ(files.GetFileTime(path), 0);
    // The journal has just the three calls that changed a file. The refused copy, the refused
    // write and the changes of the writable flag leave no line.
    EXPECT_EQ(workspace.Host().GetJournal().Text(),
              "write c:/content/village/new/folder/a.txt\n"
              "copy c:/content/village/new/folder/a.txt from c:/content/core/materials/error.kmat\n"
              "remove c:/content/village/new/folder/a.txt\n");
}

TEST(FileSystem, TellsTheLogWhyAFileIsNotWritten) {
    // The listener is registered in a pushed logging state, so popping that state in the
    // destructor is enough to take it off before it is gone.
    struct LogCapture final : ILoggingListener {
        LogCapture() { LoggingSystem_PushLoggingState(), LoggingSystem_RegisterLoggingListener(this); }
        ~LogCapture() override { LoggingSystem_PopLoggingState(); }
        void Log(const LoggingContext_t&, const char* message) override { text += message; }
        std::string text;
    };
    // "file" is an ordinary file, so no folder of that name can be made for b.txt.
    TestWorkspace workspace({{"content/village/a.txt", "a"}, {"content/village/file", ""}});
    IFileSystem& files = *g_pFullFileSystem;
    LogCapture log;
    EXPECT_FALSE(files.WriteFile("file/b.txt", "CONTENT", CUtlBuffer::Reading("b")));
    ASSERT_TRUE(files.SetFileWritable("a.txt", false, "CONTENT"));
    EXPECT_FALSE(files.CopyFile("file", "CONTENT", "a.txt", false));
    EXPECT_EQ(log.text,
              "Cannot create the folder c:/content/village/file\n"
              "Cannot write c:/content/village/a.txt: Permission denied\n");
}

TEST(FileSystem, OpenFilesReplaceTheOldOneWhenTheyAreClosed) {
    TestWorkspace workspace({{"content/village/notes.txt", "old text"}});
    IFileSystem& files = *g_pFullFileSystem;
    FileHandle_t file = files.Open("notes.txt", "wb", 0, "CONTENT");
    ASSERT_TRUE(file);
    EXPECT_EQ(files.Write("one\r\ntwo.....", 13, file), 13);
    // The first write has 13 bytes, the last five of them dots. Going back to 8 and writing 7
    // bytes replaces the dots and ends at 15.
    files.Seek(file, 8);
    EXPECT_EQ(files.Write("\nthree\n", 7, file), 7);
    EXPECT_EQ(files.Tell(file), 15);
    // Until Close, readers still see the old file whole.
    EXPECT_EQ(workspace.Read("content/village/notes.txt"), "old text");
    ASSERT_TRUE(files.Close(file));

    file = files.Open("notes.txt", "r", 0, "CONTENT");
    ASSERT_TRUE(file);
    EXPECT_EQ(files.Size(file), 15);
    std::string lines;
    // ReadLine drops both kinds of line end, and the newline at the end of the file doesn't give
    // an empty fourth line.
    for (CBufferString line; files.ReadLine(&line, file);) lines += line + '|';
    EXPECT_EQ(lines, "one|two|three|");
    files.Close(file);
    CUtlBuffer part;
    // Reads 3 bytes from offset 5, just after "one\r\n".
    EXPECT_TRUE(files.ReadFile("notes.txt", "CONTENT", part, 3, 5));
    EXPECT_EQ(part.View(), "two");
    // The link leads to a device that never ends, so Open has to refuse it rather than try to read
    // it whole.
    std::filesystem::create_symlink("/dev/zero", workspace.NativePath("content/village/endless.txt"));
    for (const char* name : {"missing.txt", "endless.txt"}) EXPECT_FALSE(files.Open(name, "r", 0, "CONTENT")) << name;
}

TEST(FileSystem, CoreIsReadOnlyUnlessAskedOtherwise) {
    TestWorkspace workspace(kTwoMods);
    EXPECT_TRUE(g_pFullFileSystem->IsFileInReadOnlySearchPath("C:\\Content\\core\\materials\\new.kmat"));
    EXPECT_TRUE(g_pFullFileSystem->IsFileInReadOnlySearchPath("materials/error.kmat", "CONTENT"));
    // The name leads to village's plaster first, so core's read-only one doesn't matter.
    EXPECT_FALSE(g_pFullFileSystem->IsFileInReadOnlySearchPath("materials/plaster.kmat", "CONTENT"));
    // core2 begins like core but is another folder, so comparing the start of the path isn't
    // enough.
    EXPECT_FALSE(g_pFullFileSystem->IsFileInReadOnlySearchPath("c:/content/core2/a.kmat"));
    workspace.Reopen({.readOnlyMods = false});
    EXPECT_FALSE(g_pFullFileSystem->IsFileInReadOnlySearchPath("materials/error.kmat", "CONTENT"));
}

TEST(FileSystem, KnowsOneFileByItsNames) {
    TestWorkspace workspace(kTwoMods);
    std::filesystem::create_directory_symlink(workspace.NativePath("content/village/materials"),
                                              workspace.NativePath("content/village/link"));
    IFileSystem& files = *g_pFullFileSystem;
    EXPECT_TRUE(files.IsSameFile("c:/content/village/link/PLASTER.kmat", "c:/content/village/materials/plaster.kmat"));
    EXPECT_FALSE(files.IsSameFile("c:/content/core/materials/plaster.kmat", "c:/content/village/link/plaster.kmat"));
    // A file that doesn't exist is not the same as itself.
    EXPECT_FALSE(files.IsSameFile("c:/missing", "c:/missing"));
}

TEST(FileSystem, RefusesPathsThatNoFileCanHave) {
    TestWorkspace workspace(kTwoMods);
    for (const char* path : {"a\nb.kmat", "c:/content/a?.kmat", "ab:c.kmat", "\"a\".kmat"})
        EXPECT_TRUE(g_pFullFileSystem->IsPathInvalid(path)) << path;
    // The longest path allowed has 259 characters.
    EXPECT_TRUE(g_pFullFileSystem->IsPathInvalid(std::string(260, 'a').c_str()));
    EXPECT_FALSE(g_pFullFileSystem->IsPathInvalid(std::string(259, 'a').c_str()));
    EXPECT_FALSE(g_pFullFileSystem->IsPathInvalid("C:\\content\\village\\Plaster 2.kmat"));
}

} // namespace
