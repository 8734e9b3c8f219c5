#include "shiftwell/runs/fileoperations.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/p4.h"
#include "morv0/text.h"
#include "report_text.h"
#include "shiftwell/runs/report.h"
#include "standin/testworkspace.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

// Paths as the operations get them. To reach the same files through the standard library, the
// tests go through NativePath.
const std::string kFolder = "c:/content/village/";

// Of a material: a name, or a path below the content.
std::string PathOf(const std::string& name) {
    // "a" becomes "c:/content/village/materials/a.kmat", and "/core/materials/core" becomes
    // "c:/content/core/materials/core.kmat".
    return (name[0] == '/' ? "c:/content" + name : kFolder + "materials/" + name) + ".kmat";
}

// Both the settings and the file in one object, which is why the tests pass the same request twice
// to an operation.
struct Request : CopyRenameSettings_t, CopyRenameFileBase_t {
    // Flags: x execute, o overwrite, p with version control, m move.
    Request(std::string_view flags, const std::string& from, const std::string& to) {
        // A flag that isn't named is off, so an empty string means a preview of a plain copy
        // without version control.
        const auto has = [&](char flag) { return flags.find(flag) != flags.npos; };
        bExecute = has('x');
        bOverwrite = has('o');
        bUsePerforce = has('p');
        bMove = has('m');
        sourceName = "materials/" + from + ".kmat";
        sourcePath = PathOf(from);
        destinationPath = PathOf(to);
    }
};

// A workspace in which the depot knows a, b and c; a is opened and changed, "new" is unknown.
struct Workspace : TestWorkspace {
    Workspace()
        : TestWorkspace({{"content/village/materials/a.kmat", "a"},
                         {"content/village/materials/b.kmat", "b"},
                         {"content/village/materials/c.kmat", "c"},
                         {"game/village/materials/c.kmat_c", "compiled"},
                         {"content/core/materials/core.kmat", "core"}},
                        true) {
        // The file has to be opened before it is written, since files of the depot are read-only
        // until then. Its new text is therefore only on disk, and the depot still has "a".
        g_pP4->Edit((kFolder + "materials/a.kmat").c_str());
        Write("content/village/materials/a.kmat", "a changed");
        // Written after the depot was made, so it is unknown there and can be written to from the
        // start.
        Write("content/village/materials/new.kmat", "new");
        // A second path to b.kmat, for the cases in which source and destination turn out to be
        // one file. Files() doesn't list it.
        std::filesystem::create_symlink("b.kmat", NativePath("content/village/materials/link.kmat"));
        // Comes last, so that the journal holds only what the tested operation does.
        Host().GetJournal().Clear();
    }
    // "a.kmat=a changed b.kmat=b …"
    std::string Files() const {
        std::string files;
        // A fixed list in a fixed order, which the expected strings have to follow. Missing files
        // are left out, and so is everything else, such as the compiled c.kmat_c.
        for (const char* name : {"a", "b", "c", "new", "d"}) {
            const std::string path = std::string("content/village/materials/") + name + ".kmat";
            if (std::filesystem::exists(NativePath(path))) files += std::string(name) + "=" + Read(path) + " ";
        }
        return files;
    }
    // The order in which version control and the file system were asked.
    std::string Operations() const {
        std::string operations;
        for (const JournalEntry& entry : Host().GetJournal().Entries())
            operations += entry.operation + " " + K_FileBase(entry.path) + " ";
        return operations;
    }
};

// What Files() gives right after the workspace was made. There is no d, so a test that creates one
// can append to this.
const std::string kUntouched = "a=a changed b=b c=c new=new ";
// Ends with the separator that ReportMessages puts between messages, so that it can stand before
// the next one.
const std::string kOverwriting = "WARNING Destination path already exists - overwriting; ";
const std::string kReadOnly =
    " is in a read-only search path! (Run with -noreadonlyassets to allow, but local readonly "
    "database will not be updated.)";

// The operation is a plain function pointer, so the lambdas given to it can't capture anything and
// have to take all they need from the request.
void Check(const char* name, bool (*operation)(const Request&, CBufferString*), const Request& request, bool succeeds,
           const std::string& messages, const std::string& files, const std::string& operations) {
    // A table has many rows and they all fail in the same lines below; the trace names the flags
    // and paths of the row.
    SCOPED_TRACE(name + (" " + request.sourcePath + " " + request.destinationPath));
    const Workspace workspace;
    CBufferString report;
    EXPECT_EQ(operation(request, &report), succeeds);
    EXPECT_EQ(ReportMessages(report), messages);
    EXPECT_EQ(workspace.Files(), files);
    EXPECT_EQ(workspace.Operations(), operations);
}

TEST(FileOperations, CopyAndMoveKeepTheNewestContent) {
    // Copying a to d shows why a branch isn't enough: it brings the depot's "a", and the copy
    // after it puts "a changed" from the disk in its place. For "new" the depot has nothing to
    // branch or integrate, so the file is copied and added, or, over an existing b, the failed
    // integration is only a warning and edit and copy go on. Without version control b stays
    // read-only, so copying over it fails, and the source is kept.
    const struct {
        const char *flags, *from, *to;
        bool succeeds;
        std::string messages, files, operations;
    } cases[] = {
        {"", "b", "d", true, "PREVIEW Non-P4 file copy", kUntouched, ""},
        {"m", "b", "d", true, "PREVIEW Non-P4 file copy; PREVIEW Non-P4 recycle of source", kUntouched, ""},
        {"mp",
         "b",
         "d",
         true,
         "PREVIEW P4 branch/copy and edit destination; PREVIEW P4 delete of source",
         kUntouched,
         ""},
        {"p", "new", "d", true, "PREVIEW Non-p4 copy and p4 add destination", kUntouched, ""},
        {"op", "b", "c", true, kOverwriting + "PREVIEW P4 integrate (overwrite) and edit", kUntouched, ""},

        {"x", "b", "d", true, "SUCCESS Non-P4 file copy successful", kUntouched + "d=b ", "copy d "},
        {"xm",
         "b",
         "d",
         true,
         "SUCCESS Non-P4 file copy successful; SUCCESS Non-P4 recycle of source successful",
         "a=a changed c=c new=new d=b ",
         "copy d "},
        {"xmp",
         "a",
         "d",
         true,
         "SUCCESS P4 branch/copy and edit successful; SUCCESS P4 delete of source successful",
         "b=b c=c new=new d=a changed ",
         "branch d edit d copy d delete a "},
        {"xmp",
         "c",
         "d",
         true,
         "SUCCESS P4 branch/copy and edit successful; SUCCESS P4 delete of source successful; "
         "SUCCESS P4 Delete of GAME file",
         "a=a changed b=b new=new d=c ",
         "branch d edit d copy d delete c delete c "},
        {"xmp",
         "new",
         "d",
         true,
         "SUCCESS Non-p4 copy and p4 add successful; SUCCESS P4 delete of source successful",
         "a=a changed b=b c=c d=new ",
         "copy d add d "},

        {"xmop",
         "a",
         "b",
         true,
         kOverwriting + "SUCCESS P4 edit successful; SUCCESS P4 delete of source successful",
         "b=a changed c=c new=new ",
         "integrate b edit b copy b delete a "},
        {"xmop",
         "new",
         "b",
         true,
         kOverwriting + "WARNING Failed to p4 integrate; SUCCESS P4 edit successful; "
                        "SUCCESS P4 delete of source successful",
         "a=a changed b=new c=c ",
         "edit b copy b "},
        {"xmo",
         "b",
         "a",
         true,
         kOverwriting + "SUCCESS Non-P4 overwrite successful; SUCCESS Non-P4 recycle of source successful",
         "a=b c=c new=new ",
         "copy a "},
        {"xm", "b", "a", false, "ERROR Destination path already exists - skipping", kUntouched, ""},
        {"xmo", "a", "b", false, kOverwriting + "ERROR Failed to copy", kUntouched, ""}, // b is read-only

        // One file by two paths is neither copied onto itself nor removed.
        {"xmo", "b", "/village\\materials/b", true, "SUCCESS Non-P4 in-place edit successful", kUntouched, ""},
        {"xmop", "b", "link", true, "SUCCESS In-place P4 edit successful", kUntouched, "edit b "},

        {"xo", "b", "/core/materials/core", false, "ERROR Destination" + kReadOnly, kUntouched, ""},
        {"xo", "b", "bad|name", false, "ERROR Destination is invalid (Invalid Path) - skipping", kUntouched, ""},
        {"x", "gone", "d", false, "ERROR Failed to non-p4 copy", kUntouched, ""},
        // As a run leaves it that was killed before the depot heard of the copy.
        {"xop",
         "b",
         "new",
         true,
         kOverwriting + "SUCCESS Non-p4 copy and p4 add successful",
         "a=a changed b=b c=c new=b ",
         "copy new add new "},
    };
    for (const auto& c : cases)
        Check(
            c.flags,
            [](const Request& request, CBufferString* report) {
                // Has to be taken before the copy, as it is what the removal compares the source
                // with. The && makes sure that a source is removed only after its copy has
                // succeeded.
                const MovedFile_t before = ExamineMovedFile(request);
                return CopyContentFile(request, request, report) &&
                       (!request.bMove || RemoveMovedFile(request, request, before, report));
            },
            Request(c.flags, c.from, c.to),
            c.succeeds,
            c.messages,
            c.files,
            c.operations);
}

// The depot has an older version of the source, which nobody asked for.
TEST(FileOperations, ACopyThatFailsLeavesNothingOfTheDepotBehind) {
    // The source is missing on disk while the depot still knows it, so a branch or an integration
    // can work although the copy can't. Afterwards there must be no d with the old text, b must
    // have its own text again, and c, deleted beforehand, must not come back.
    const std::pair<const char*, const char*> cases[] = {
        {"d", "b=b c=c new=new "}, {"b", "b=b c=c new=new "}, {"c", "b=b new=new "}};
    for (const auto& [destination, files] : cases) {
        const Workspace workspace;
        // Only the third destination starts out as deleted in the depot; the other two are as the
        // workspace made them.
        if (*destination == 'c') g_pP4->Delete(PathOf("c").c_str()); // which a failure doesn't undo
        std::filesystem::remove(workspace.NativePath("content/village/materials/a.kmat"));
        const Request request("xop", "a", destination);
        CBufferString report;
        EXPECT_FALSE(CopyContentFile(request, request, &report));
        EXPECT_EQ(workspace.Files(), files) << workspace.Operations() << report;
    }
}

TEST(FileOperations, EditWorksWithoutVersionControlToo) {
    const struct {
        const char *flags, *path;
        bool succeeds;
        std::string messages, operations;
    } cases[] = {
        {"p", "b", true, "PREVIEW In-place P4 edit", ""},
        {"xp", "b", true, "SUCCESS In-place P4 edit successful", "edit b "},
        {"x", "b", true, "SUCCESS Non-P4 in-place edit successful", ""},
        {"xp", "new", true, "SUCCESS Non-P4 in-place edit successful", ""},
        {"xp", "gone", false, "ERROR Source File Does Not Exist", ""},
        {"xp", "/core/materials/core", false, "ERROR File" + kReadOnly, ""},
    };
    for (const auto& c : cases)
        Check(
            c.flags,
            [](const Request& request, CBufferString* report) {
                const bool succeeds = EditFileInPlace(request, request, report);
                // Success alone doesn't make a file writable, since a preview changes nothing and
                // leaves b read-only. The exception is new.kmat, which could be written to before.
                // Where the edit fails, the file is missing or lies in core, and neither is
                // writable.
                EXPECT_EQ(g_pFullFileSystem->IsFileWritable(request.sourcePath.c_str()),
                          succeeds && (request.bExecute || request.sourcePath.ends_with("new.kmat")));
                return succeeds;
            },
            Request(c.flags, c.path, c.path),
            c.succeeds,
            c.messages,
            kUntouched,
            c.operations);
}

// Other programs, and runs without version control, don't tell it what they do.
TEST(FileOperations, TheDepotMayBeBehindTheDisk) {
    const auto run = [](FileOperation_t operation, const Request& request) {
        CBufferString report;
        EXPECT_TRUE(operation(request, request, &report)) << report;
    };
    const Workspace workspace;
    // The depot now takes c for deleted while the disk has a new one. A plain edit doesn't fit
    // that state, yet the file must end up opened for edit with version control.
    EXPECT_TRUE(g_pP4->Delete(PathOf("c").c_str()));
    workspace.Write("content/village/materials/c.kmat", "c anew");
    run(EditFileInPlace, {"xp", "c", "c"});
    EXPECT_EQ(g_pP4->GetFileState(PathOf("c").c_str()), P4_STATE_EDIT);

    // Here the destination is gone from the disk but still known to the depot. No overwrite flag
    // is needed, since nothing is in the way on disk. The second round finds b already opened by
    // the first one, which must not matter either.
    for (const char* source : {"new", "a"}) { // unknown to the depot, and known
        std::filesystem::remove(workspace.NativePath("content/village/materials/b.kmat"));
        run(CopyContentFile, {"xp", source, "b"});
        EXPECT_EQ(g_pP4->GetFileState(PathOf("b").c_str()), P4_STATE_EDIT);
        EXPECT_EQ(workspace.Read("content/village/materials/b.kmat"),
                  workspace.Read(std::string("content/village/materials/") + source + ".kmat"));
    }
}

TEST(FileOperations, DeleteTakesTheCompiledFileAlong) {
    // Only c has a compiled file, which is deleted and reported before the content file. For the
    // others just the content is mentioned. A file that is already gone counts as deleted, whereas
    // one in a read-only search path is an error and stays.
    const struct {
        const char *flags, *path;
        bool succeeds;
        std::string messages, files, operations;
    } cases[] = {
        {"p", "c", true, "PREVIEW P4 Delete of GAME file; PREVIEW P4 delete of CONTENT file", kUntouched, ""},
        {"xp",
         "c",
         true,
         "SUCCESS P4 Delete of GAME file; SUCCESS P4 delete of CONTENT file successful",
         "a=a changed b=b new=new ",
         "delete c delete c "},
        {"x",
         "c",
         true,
         "SUCCESS Non-P4 Delete of GAME file; SUCCESS Non-P4 Delete of CONTENT file successful",
         "a=a changed b=b new=new ",
         ""},
        {"xp", "new", true, "SUCCESS P4 delete of CONTENT file successful", "a=a changed b=b c=c ", ""},
        {"xp",
         "gone",
         true,
         "SUCCESS Delete of CONTENT file<br>&nbsp;&nbsp;INFO: Source CONTENT File Does Not Exist",
         kUntouched,
         ""},
        {"x", "/core/materials/core", false, "ERROR File" + kReadOnly, kUntouched, ""},
    };
    for (const auto& c : cases)
        Check(
            c.flags,
            [](const Request& request, CBufferString* report) {
                return DeleteContentFile(request, request, report, "Clean up");
            },
            Request(c.flags, c.path, c.path),
            c.succeeds,
            c.messages,
            c.files,
            c.operations);
}

// The depot can't bring it back.
TEST(FileOperations, TheTrashGetsWhatWasNeverSubmitted) {
    const Workspace workspace;
    const std::string copy = kFolder + "materials/d.kmat";
    // Three ways to hold text the depot has never seen: a is opened and changed, d is branched and
    // then changed, and c is written anew after its deletion. Each reads as its name followed by "
    // changed", which the loop relies on.
    EXPECT_TRUE(g_pP4->BranchCopy((kFolder + "materials/b.kmat").c_str(), copy.c_str()) && g_pP4->Edit(copy.c_str()));
    workspace.Write("content/village/materials/d.kmat", "d changed");
    EXPECT_TRUE(g_pP4->Delete(PathOf("c").c_str()));
    workspace.Write("content/village/materials/c.kmat", "c changed"); // made anew
    const std::filesystem::path trash = std::string(getenv("XDG_DATA_HOME")) + "/Trash";
    for (const char* name : {"a", "c", "d"}) {
        // Emptied every time, so that the file found below can only come from this deletion and
        // has kept its plain name.
        std::filesystem::remove_all(trash);
        const Request request("xp", name, name);
        CBufferString report;
        EXPECT_TRUE(DeleteContentFile(request, request, &report, "Clean up")) << report;
        EXPECT_FALSE(std::filesystem::exists(workspace.NativePath("content/village/materials/") + name + ".kmat"));
        // The trash keeps the files themselves in its "files" folder. Reading the text back shows
        // that the version from the disk was put there and not the one from the depot.
        std::ifstream file(trash / "files" / (std::string(name) + ".kmat"));
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), std::string(name) + " changed");
    }
}

TEST(FileOperations, WhatWasSavedSinceItWasCopiedIsNotRemoved) {
    const Workspace workspace;
    const Request request("xm", "new", "d");
    const MovedFile_t before = ExamineMovedFile(request);
    CBufferString report;
    EXPECT_TRUE(CopyContentFile(request, request, &report));
    workspace.Write("content/village/materials/new.kmat", "newer");
    // Sets the time to the epoch of the file clock. The two writes can follow each other so
    // quickly that their times are equal; this way the time differs for certain.
    std::filesystem::last_write_time(workspace.NativePath("content/village/materials/new.kmat"), {});
    EXPECT_FALSE(RemoveMovedFile(request, request, before, &report));
    EXPECT_NE(report.find("it was changed meanwhile"), report.npos) << report;
    // Both stay: d has the text that was copied, and the source has the newer one, which would be
    // lost with it.
    EXPECT_EQ(workspace.Files(), "a=a changed b=b c=c new=newer d=new ");
}

TEST(FileOperations, AFileThatCantBeRecycledIsAnError) {
    const Workspace workspace;
    // Kept as a string of its own, since the pointer from getenv may not survive the setenv below.
    // Below a path that is a file no trash folder can be made.
    const std::string trash = getenv("XDG_DATA_HOME");
    setenv("XDG_DATA_HOME", workspace.NativePath("content/village/materials/a.kmat").c_str(), 1); // no folder
    const Request request("xm", "b", "d");
    const MovedFile_t before = ExamineMovedFile(request);
    CBufferString report;
    // The copy doesn't need the trash and succeeds, so the failure belongs to the removal alone.
    // Both b and its copy d are there at the end, and the attempt to delete b afterwards fails for
    // the same reason.
    EXPECT_TRUE(CopyContentFile(request, request, &report));
    EXPECT_FALSE(RemoveMovedFile(request, request, before, &report));
    EXPECT_FALSE(DeleteContentFile(request, request, &report, nullptr));
    EXPECT_EQ(
        ReportMessages(report),
        "SUCCESS Non-P4 file copy successful; ERROR Failed to recycle source; ERROR Failed to delete CONTENT file");
    EXPECT_EQ(workspace.Files(), kUntouched + "d=b ");
    setenv("XDG_DATA_HOME", trash.c_str(), 1);
}

TEST(FileOperations, ConflictsAreFoundBeforeTheFirstChange) {
    const Workspace workspace;
    // Makes "/village/also/x" and "x" the same place, although neither file exists yet. Conflicts
    // have to be found by where a path leads and not by its text.
    std::filesystem::create_directory_symlink("materials", workspace.NativePath("content/village/also"));
    using enum DestinationConflict;
    // A destination that an earlier file already has is Taken. One that is the source of a later
    // file is StillNeeded, in a copy as well as in a move: with b to c, a to b, c to d, the first
    // would overwrite c before it is copied. One that is the source of an earlier file is
    // LeftAtTheEnd in a move and no conflict in a copy. A file whose destination is its own source
    // has no conflict.
    const struct {
        const char* flags;
        std::vector<std::pair<const char*, const char*>> files;
        std::vector<DestinationConflict> conflicts;
    } cases[] = {
        {"m", {{"a", "x"}, {"b", "y"}, {"c", "c"}}, {None, None, None}},
        {"m", {{"a", "x"}, {"b", "x"}}, {None, Taken}},
        {"m", {{"a", "x"}, {"b", "/village/also/x"}}, {None, Taken}},
        {"m", {{"a", "b"}, {"b", "a"}}, {StillNeeded, LeftAtTheEnd}},
        {"m", {{"a", "link"}, {"b", "d"}}, {StillNeeded, None}},
        {"m", {{"c", "d"}, {"b", "c"}, {"a", "b"}}, {None, LeftAtTheEnd, LeftAtTheEnd}},
        {"", {{"b", "c"}, {"a", "b"}, {"c", "d"}}, {StillNeeded, None, None}},
        {"", {{"c", "d"}, {"b", "c"}, {"a", "b"}}, {None, None, None}}, // each is copied when its place is needed
    };
    for (const auto& c : cases) {
        std::vector<Request> requests;
        for (auto [from, to] : c.files) requests.emplace_back(c.flags, from, to);
        // The pointers are taken only when all requests are in place, because a growing vector
        // would move them.
        std::vector<const CopyRenameFileBase_t*> files(requests.size());
        std::ranges::transform(requests, files.begin(), [](const Request& request) { return &request; });
        EXPECT_EQ(FindDestinationConflicts(files), c.conflicts) << testing::PrintToString(c.files);
    }
}

TEST(Report, LinesAreHtml) {
    CBufferString report;
    // The percent sign has to come out as it went in, so the text must not be used as a format.
    // One path is put on a line of its own; two give a "From" and a "To" line.
    AddReportLine(report, ReportLine::Warning, "100% odd", "c:/a");
    AddReportLine(report, ReportLine::Error, "Failed to copy", "c:/a", "c:/b");
    EXPECT_EQ(report,
              "<font color = yellow>&nbsp;&nbsp;WARNING: 100% odd:<br>&nbsp;&nbsp;c:/a<br></font>\n"
              "<font color = red>&nbsp;&nbsp;ERROR: Failed to copy:<br>&nbsp;&nbspFrom: c:/a<br>"
              "&nbsp;&nbsp;&nbsp;&nbsp;To: c:/b<br></font>\n");
}

} // namespace
