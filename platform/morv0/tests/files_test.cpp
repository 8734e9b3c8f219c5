/*
 * Tests the file functions on real folders: mapping between drive paths and native ones, reading,
 * writing, copying, removing and the trash. SetWorkspaceFolder makes c:/ stand for a temporary
 * folder, while z:/ stands for the root of the file system. Tests prepare files on the native
 * side, call the functions with drive paths, and then look at what is on the disk. Those that
 * change the effective user or the file size limit, which belong to the whole process, set them
 * back before they end.
 */
#include "morv0/files.h"

#include "temp_folder.h"

#include <csignal>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

// A new fixture is made for each test, so each one starts with two folders of its own and with c:/
// moved to the new workspace. The folders are members and thus exist before the constructor body
// uses them.
class Files : public testing::Test {
protected:
    TempFolder workspace, outside;
    Files() { SetWorkspaceFolder(workspace.path); }

    // Keeps the order of ListFolder, which the comparisons with fixed lists count on.
    std::vector<std::string> Names(const char* folder) {
        std::vector<std::string> names;
        for (const FolderEntry& entry : ListFolder(folder)) names.push_back(entry.name);
        return names;
    }
};

TEST_F(Files, PathsMapToNativeOnes) {
    workspace.Put("content/Core/Rock.kmat", "");
    workspace.Put("content/Core/rock.KMAT", "");
    const std::string& w = workspace.path;
    struct Case {
        std::string path, native;
    };
    // Existing names are matched without regard to case, and an exact match wins. If there is
    // none, ROCK.KMAT gives Rock.kmat, which sorts before rock.KMAT by bytes. Parts that don't
    // exist keep the spelling asked for. An empty result means that there is no native path: the
    // drive is unknown or missing, ".." climbs above the drive, with either kind of slash, or the
    // path holds a zero byte. The explicit length 6 keeps that byte in the string.
    const Case cases[] = {
        {"c:/content/Core/Rock.kmat", w + "/content/Core/Rock.kmat"},
        {"C:\\content\\Core\\rock.KMAT", w + "/content/Core/rock.KMAT"}, // the exact name comes first
        {"c:/CONTENT/core//ROCK.KMAT", w + "/content/Core/Rock.kmat"},
        {"c:/CONTENT/core/New/Moss.kmat", w + "/content/Core/New/Moss.kmat"},
        {"c:/content/./x/../Core", w + "/content/Core"},
        {"c:/", w},
        {"z:/usr/Share", "/usr/Share"},
        {"z:/", "/"},
        {"c:/../secret", ""},
        {"c:/content/..\\../secret", ""},
        {"z:/..", ""},
        {"d:/x", ""},
        {"c:x", ""},
        {"/usr", ""},
        {"content/Core", ""},
        {std::string("c:/a\0b", 6), ""},
    };
    for (const Case& c : cases) EXPECT_EQ(ToNativePath(c.path), c.native) << c.path;
}

TEST_F(Files, TheWorkspaceComesBackAsItsDriveHoweverItIsReached) {
    workspace.Put("maps/a.kmap", "");
    fs::create_symlink(workspace.path, outside.path + "/link");
    EXPECT_EQ(FromNativePath(workspace.path + "/maps/./a.kmap"), "c:/maps/a.kmap");
    // The link is followed although new.kmap itself doesn't exist.
    EXPECT_EQ(FromNativePath(outside.path + "/link/maps/new.kmap"), "c:/maps/new.kmap");
    EXPECT_EQ(FromNativePath(workspace.path), "c:/");
    // Shares the workspace's first characters but is a folder beside it, so comparing prefixes
    // alone would be wrong.
    EXPECT_EQ(FromNativePath(workspace.path + "2/a"), "z:" + workspace.path + "2/a");
}

TEST_F(Files, NewNamesAreFoundAtOnceWhateverTheirCase) {
    workspace.Put("a", "");
    for (int i = 0; i < 100; ++i) {
        std::string name = "file" + std::to_string(i);
        // Asking before the file exists means that any remembered list of names is out of date a
        // moment later. With a hundred quick rounds, several changes can fall within one time
        // stamp of the folder.
        EXPECT_FALSE(GetFileStatus("c:/FILE" + std::to_string(i)).exists);
        workspace.Put(name, "");
        EXPECT_TRUE(GetFileStatus("c:/FILE" + std::to_string(i)).exists) << i;
    }
    workspace.Put("File7", "");
    // Both File7 and file7 are there now, and the one that sorts first by bytes is taken.
    EXPECT_EQ(ToNativePath("c:/FILE7"), workspace.path + "/File7");
    fs::remove(workspace.path + "/File7");
    EXPECT_EQ(ToNativePath("c:/FILE7"), workspace.path + "/file7");
    fs::rename(workspace.path + "/file7", workspace.path + "/other");
    EXPECT_FALSE(GetFileStatus("c:/FILE7").exists);

    // A folder that takes another's place has names of its own.
    workspace.Put("old/a", "");
    workspace.Put("new/b", "");
    EXPECT_TRUE(GetFileStatus("c:/old/A").exists);
    // The old folder has to go first, as a rename can't replace a folder that isn't empty.
    fs::remove_all(workspace.path + "/old");
    fs::rename(workspace.path + "/new", workspace.path + "/old");
    EXPECT_FALSE(GetFileStatus("c:/old/A").exists);
    EXPECT_TRUE(GetFileStatus("c:/old/B").exists);
}

TEST_F(Files, WritingKeepsModeSpellingAndLinks) {
    workspace.Put("Real.txt", "old");
    fs::permissions(workspace.path + "/Real.txt", fs::perms(0640));
    fs::create_symlink("Real.txt", workspace.path + "/link.txt");
    // Putting a new file in the old one's place would by itself lose the link, the mode and the
    // spelling, so the checks below look at each. The list of names also shows that no temporary
    // file stays behind.
    EXPECT_TRUE(WriteWholeFile("c:/LINK.txt", "new"));
    EXPECT_TRUE(fs::is_symlink(workspace.path + "/link.txt"));
    EXPECT_EQ(workspace.Get("Real.txt"), "new");
    EXPECT_EQ(fs::status(workspace.path + "/Real.txt").permissions(), fs::perms(0640));
    EXPECT_EQ(Names("c:/"), (std::vector<std::string>{"Real.txt", "link.txt"}));
    EXPECT_EQ(ReadWholeFile("c:/real.TXT"), "new");
}

TEST_F(Files, AFailedWriteLeavesTheOldFile) {
    workspace.Put("a.txt", "old");
    std::string error;
    ASSERT_TRUE(SetFileWritable("c:/a.txt", false));
    EXPECT_FALSE(WriteWholeFile("c:/a.txt", "new", &error)); // also when root asks
    EXPECT_EQ(error, "Cannot write c:/a.txt: Permission denied");
    ASSERT_TRUE(SetFileWritable("c:/a.txt", true));

    // No file may grow beyond 64 KB, as on a disk that is nearly full.
    std::signal(SIGXFSZ, SIG_IGN);
    // With the signal ignored, a write beyond the limit returns an error instead of ending the
    // process. Only the soft limit is lowered, so it can be raised again without special rights.
    rlimit old, small;
    getrlimit(RLIMIT_FSIZE, &old);
    small = {65536, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // 200,000 bytes run into the limit of 65,536 partway through. The old limit is back before
    // anything is checked, so it can't disturb the output of the tests.
    bool isWritten = WriteWholeFile("c:/a.txt", std::string(200'000, 'x'), &error);
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_FALSE(isWritten);
    EXPECT_NE(error, "");

    EXPECT_FALSE(WriteWholeFile("c:/missing/a.txt", "new", &error));
    EXPECT_EQ(error, "Cannot write c:/missing/a.txt: No such file or directory");
    // Such a path has no native form, so the message has words of its own instead of the system's.
    EXPECT_FALSE(WriteWholeFile("c:/../a.txt", "new", &error));
    EXPECT_EQ(error, "Cannot write c:/../a.txt: not a path in the workspace or on z:/");
    {
        // The block ends the writer's life before the last two checks, which therefore see what an
        // uncommitted writer leaves: the old text and no second file.
        FileWriter writer("c:/a.txt"); // never committed
        EXPECT_TRUE(writer.Write("half"));
        EXPECT_EQ(Names("c:/"), std::vector<std::string>{"a.txt"}) << "a program that is killed now leaves nothing";
    }
    EXPECT_EQ(workspace.Get("a.txt"), "old");
    EXPECT_EQ(Names("c:/"), std::vector<std::string>{"a.txt"});
}

TEST_F(Files, RightsAreKnownBeforehand) {
    workspace.Put("shared/a", "");
    workspace.Put("locked/a", "");
    workspace.Put("mine/a", "");
    const auto allow = [&](const char* name, mode_t mode) { chmod((workspace.path + '/' + name).c_str(), mode); };
    allow("shared", 0777);
    allow("locked", 0555);
    allow("mine/a", 0444);
    std::string error;
    // A read-only file of one's own counts as writable here because its owner may change the mode
    // first; WriteWholeFile alone refuses it. A path whose folder is yet to be made counts as
    // well.
    for (const char* path : {"c:/mine/a", "c:/mine/new/file"}) {
        EXPECT_TRUE(CanWriteFile(path, &error)) << error;
        EXPECT_TRUE(CanRemoveFile(path, &error)) << error;
    }
    // "a" is a file, so no folder can be made in its place.
    EXPECT_FALSE(CanWriteFile("c:/mine/a/b", &error));
    EXPECT_EQ(error, "Cannot write c:/mine/a/b: Not a directory");
    EXPECT_FALSE(CanWriteFile("c:/../a"));

    const uid_t user = geteuid(), nobody = 65534;
    // Root passes the usual permission checks, so the test goes on as another user. That user must
    // first be able to enter the workspace. Only the effective user changes, which lets root come
    // back later.
    if (user == 0) {
        allow("", 0755);
        EXPECT_EQ(seteuid(nobody), 0);
    }
    if (GetFileStatus("c:/shared/a").exists) { // else temporary files are root's alone
        // Run as root, the file belongs to root and others may not write it, yet they may remove
        // it, since that takes rights on the folder only. Otherwise the user owns the file.
        EXPECT_EQ(CanWriteFile("c:/shared/a"), user != 0);
        EXPECT_TRUE(CanRemoveFile("c:/shared/a"));
        // What counts here is the folder: without write permission on it, neither an existing file
        // nor a new one can be written, even if both belong to the user.
        for (const char* path : {"c:/locked/a", "c:/locked/new"}) {
            EXPECT_FALSE(CanWriteFile(path, &error));
            EXPECT_EQ(error, std::string("Cannot write ") + path + ": Permission denied");
            EXPECT_FALSE(CanRemoveFile(path, &error));
        }
    }
    // Back to the owner, as no one else but root may change the mode in the next line.
    EXPECT_EQ(seteuid(user), 0);
    allow("shared/a", 0666);
    if (user == 0) {
        EXPECT_EQ(seteuid(nobody), 0);
        EXPECT_EQ(CanWriteFile("c:/shared/a"), GetFileStatus("c:/shared/a").exists);
        // The other user can't change the mode, but the file is writable for everyone already, so
        // there is nothing left to do and the call succeeds.
        EXPECT_EQ(SetFileWritable("c:/shared/a", true), GetFileStatus("c:/shared/a").exists);
        EXPECT_EQ(seteuid(user), 0);
    }
    // Files can't be removed from a folder without write permission, except by root, so clearing
    // up needs this.
    allow("locked", 0755);
}

// What `chattr` sets. Only the administrator may, and not on every disk.
TEST_F(Files, LockedFilesAreKnownBeforehand) {
    workspace.Put("a", "");
    const int file = open((workspace.path + "/a").c_str(), O_RDONLY | O_CLOEXEC);
    // Each call replaces the whole set of flags, so the last round, with 0, unlocks the file and
    // lets it be deleted afterwards. Where the first call is refused, the loop ends and nothing is
    // checked.
    for (const int lock : {FS_IMMUTABLE_FL, FS_APPEND_FL, 0}) {
        if (ioctl(file, FS_IOC_SETFLAGS, &lock) != 0) break;
        EXPECT_EQ(CanWriteFile("c:/a"), lock == 0);
        EXPECT_EQ(CanRemoveFile("c:/a"), lock == 0);
    }
    close(file);
}

// Archives and version control can bring links along.
TEST_F(Files, DevicesAndPipesAreNotRead) {
    fs::create_symlink("/dev/zero", workspace.path + "/zeros.fbx");
    ASSERT_EQ(mkfifo((workspace.path + "/pipe.fbx").c_str(), 0600), 0);
    // Reading /dev/zero would never end, and opening a pipe that has no writer would wait for one.
    // Both must be refused before any reading starts.
    for (const std::string path : {"c:/zeros.fbx", "c:/pipe.fbx"}) {
        std::string error;
        EXPECT_FALSE(ReadWholeFile(path, &error));
        EXPECT_EQ(error, "Cannot read " + path + ": Invalid argument");
        EXPECT_FALSE(CopyWholeFile(path, "c:/copy.fbx", false, &error));
    }
}

TEST_F(Files, CopyingRespectsWhatIsThere) {
    std::string large(3'000'000, 'x');
    workspace.Put("from", large);
    workspace.Put("To", "old");
    std::string error;
    // The flag forbids replacing a file, and "to" counts as there because "To" is.
    EXPECT_FALSE(CopyWholeFile("c:/from", "c:/to", true, &error));
    EXPECT_EQ(error, "Cannot write c:/to: File exists");
    EXPECT_FALSE(CopyWholeFile("c:/none", "c:/to", false, &error));
    EXPECT_EQ(error, "Cannot read c:/none: No such file or directory");
    // Replacing was allowed in the second call, but a source that can't be read must leave the
    // target alone.
    EXPECT_EQ(workspace.Get("To"), "old");
    EXPECT_TRUE(CopyWholeFile("c:/from", "c:/to", false));
    EXPECT_TRUE(CopyWholeFile("c:/from", "c:/new", true));
    // The copy goes into the existing "To" rather than a second file spelled "to".
    EXPECT_EQ(workspace.Get("To"), large);
    EXPECT_EQ(workspace.Get("new"), large);
}

TEST_F(Files, StatusFoldersAndRemoval) {
    EXPECT_TRUE(CreateFolders("c:/a/b"));
    EXPECT_TRUE(WriteWholeFile("c:/a/f", "12345"));
    FileStatus file = GetFileStatus("c:/a/f");
    EXPECT_TRUE(file.exists && file.isWritable && !file.isFolder);
    EXPECT_EQ(file.size, 5);
    EXPECT_GT(file.time, 1'700'000'000'000'000'000);
    EXPECT_TRUE(GetFileStatus("c:/a/b").isFolder);
    EXPECT_EQ(GetFileStatus("c:/none").time, 0);
    // Only files are removed this way; a folder is refused and stays.
    EXPECT_FALSE(Plat_RemoveFile("c:/a"));
    EXPECT_TRUE(Plat_RemoveFile("c:/a/f"));
    EXPECT_EQ(Names("c:/a"), std::vector<std::string>{"b"});
    EXPECT_FALSE(ReadWholeFile("c:/a"));
    EXPECT_FALSE(CreateFolders("c:/../x"));
}

TEST_F(Files, TheTrashKeepsEveryFile) {
    // Moves the user's trash into the test's own folder, so the real one isn't touched.
    setenv("XDG_DATA_HOME", (outside.path + "/data").c_str(), 1);
    for (const char* text : {"first", "second"}) {
        workspace.Put("my rock.kmat", text);
        std::string error;
        EXPECT_TRUE(Plat_SafeRemoveFile("c:/My Rock.kmat", &error)) << error;
        EXPECT_FALSE(GetFileStatus("c:/my rock.kmat").exists);
    }
    EXPECT_EQ(outside.Get("data/Trash/files/my rock.kmat"), "first");
    // A name that is taken gets a number from 2 on, and the file trashed earlier keeps its text.
    EXPECT_EQ(outside.Get("data/Trash/files/my rock.kmat.2"), "second");
    std::string info = outside.Get("data/Trash/info/my rock.kmat.2.trashinfo");
    // The path is noted as spelled on disk, not as asked for, with the space written as %20.
    // Position 0 means that the text starts this way; the rest of the date varies.
    EXPECT_EQ(info.find("[Trash Info]\nPath=" + workspace.path + "/my%20rock.kmat\nDeletionDate=20"), 0u) << info;

    workspace.Put("my rock.kmat", "changed");
    fs::permissions(workspace.path + "/my rock.kmat", fs::perms(0664));
    const std::string original = "original";
    // The trash gets the text passed in rather than "changed", the file's present one, but the
    // mode is that of the file.
    EXPECT_TRUE(Plat_SafeRemoveFile("c:/my rock.kmat", nullptr, &original));
    EXPECT_FALSE(GetFileStatus("c:/my rock.kmat").exists);
    EXPECT_EQ(outside.Get("data/Trash/files/my rock.kmat.3"), original);
    EXPECT_EQ(fs::status(outside.path + "/data/Trash/files/my rock.kmat.3").permissions(), fs::perms(0664));

    // Without a trash the file stays.
    outside.Put("file", "");
    // The data folder is now a plain file, so no trash folder can be made in it.
    setenv("XDG_DATA_HOME", (outside.path + "/file").c_str(), 1);
    workspace.Put("a", "");
    std::string error;
    EXPECT_FALSE(Plat_SafeRemoveFile("c:/a", &error, &original));
    EXPECT_TRUE(error.starts_with("Cannot move c:/a to the trash: ")) << error;
    EXPECT_TRUE(GetFileStatus("c:/a").exists);
    EXPECT_FALSE(Plat_SafeRemoveFile("c:/none"));
    // The environment belongs to the whole process, and later tests must not find this folder
    // there.
    unsetenv("XDG_DATA_HOME");
}

TEST_F(Files, TheTrashAtHomeTakesFilesOfDisksWithoutOne) {
    const fs::path temp = fs::path(workspace.path).parent_path();
    // Gives 0 for a path that can't be read, which differs from a real disk; then mkdtemp fails
    // below and the test is skipped.
    const auto getDisk = [](const fs::path& path) {
        struct stat status;
        return stat(path.c_str(), &status) == 0 ? status.st_dev : 0;
    };
    std::string home = "/dev/shm/home-XXXXXX";
    // mkdtemp comes last, so that a skip for one of the other reasons leaves no folder behind. It
    // writes the final name into the string.
    if (getDisk("/dev/shm") == getDisk(temp) || getDisk(temp) != getDisk("/") || !mkdtemp(home.data()))
        GTEST_SKIP() << "needs a second disk, and a first one whose top folder belongs to root";
    workspace.Put("a", "text");
    const uid_t user = geteuid(), nobody = 65534;
    // Root could make a trash at the top of the first disk. The other user can't, so the file has
    // to go to the one at home, on another disk, where a rename doesn't reach. Owning the file and
    // its folder gives that user the right to move it.
    if (user == 0) {
        for (const std::string& path : {home, workspace.path, workspace.path + "/a"})
            EXPECT_EQ(chown(path.c_str(), nobody, gid_t(-1)), 0);
        EXPECT_EQ(seteuid(nobody), 0);
    }
    setenv("XDG_DATA_HOME", home.c_str(), 1);
    const bool isReachable = GetFileStatus("c:/a").exists; // temporary files may be root's alone
    std::string error;
    EXPECT_EQ(Plat_SafeRemoveFile("c:/a", &error), isReachable) << error;
    // Holds in both cases: the file was moved, or this user couldn't see it to begin with.
    EXPECT_FALSE(GetFileStatus("c:/a").exists);
    EXPECT_EQ(ReadWholeFile("z:" + home + "/Trash/files/a").value_or(""), isReachable ? "text" : "");
    unsetenv("XDG_DATA_HOME");
    // Root's rights are needed again before the folder in /dev/shm is removed.
    EXPECT_EQ(seteuid(user), 0);
    fs::remove_all(home);
}
