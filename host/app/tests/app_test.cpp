// Runs the host program as a user does.

#include "morv0/files.h"
#include "morv0/process.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace {

// Takes the arguments by value, since the program's path has to go in front of them.
ProcessResult RunHost(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), FromNativePath(PROGRAM));
    return RunProcess(arguments, std::chrono::seconds(60));
}

// The cases run in order and share a folder: the first --sample writes the workspace that later
// cases open, and the second must fail because it is there.
TEST(HostProgram, AnswersEachCommandWithAnExitCodeAndOneLine) {
    std::string folder = testing::TempDir() + "app-XXXXXX";
    // mkdtemp writes the real name over the X's, so the string can't be const.
    ASSERT_TRUE(mkdtemp(folder.data()));
    const std::string sample = folder + "/sample", missing = folder + "/missing", crate = "models/village/crate.kmdl";
    // The host inherits the environment. With a display, the case that gives only the folder would
    // open a window and wait for a user.
    for (const char* variable : {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"}) unsetenv(variable);

    const struct {
        std::vector<std::string> arguments;
        int exitCode;
        std::string output, errors; // parts of the text; "" when nothing is printed
    } cases[] = {
        {{"--help"}, 0, "shiftwell-host --sample ROOT", ""},
        {{}, 2, "", "which folder?"},
        {{"--unknown", sample}, 2, "", "unknown option --unknown"},
        {{"--sample", sample}, 0, "", ""},
        {{"--sample", sample}, 1, "", "exists already"},
        {{"--sample", sample + "/gameinfo.gi/new"}, 1, "", "can't create the folder"},
        {{sample}, 1, "", "there is no display"},
        {{missing}, 1, "", missing},
        {{missing, "copy", crate, "props"}, 1, "", missing},
        {{sample, "shuffle", crate, "props"}, 2, "", "unknown operation shuffle"},
        {{sample, "move", crate}, 2, "", "needs at least one asset and a destination"},
        {{sample, "--preview"}, 2, "", "only copy and move have these options"},
        {{sample, "copy", "models/nothing.kmdl", "props"}, 1, "", "there is no asset models/nothing.kmdl"},
        {{folder}, 1, "", "is no workspace"},
        {{sample + "/content/village", "copy", crate, "props"}, 1, "", "open " + sample},
        {{sample, "copy", crate, "../outside"}, 1, "", "../outside"},
        {{sample, "copy", crate, "/outside"}, 1, "", "/outside"},
    };
    for (const auto& c : cases) {
        const ProcessResult result = RunHost(c.arguments);
        const std::string words = testing::PrintToString(c.arguments);
        EXPECT_EQ(result.exitCode, c.exitCode) << words;
        // Finding "" always succeeds, so an expected "" proves nothing here; the comparison of
        // empty() below makes sure that nothing was printed.
        EXPECT_NE(result.output.find(c.output), std::string::npos) << words << result.output;
        EXPECT_NE(result.errors.find(c.errors), std::string::npos) << words << result.errors;
        EXPECT_EQ(result.output.empty(), c.output.empty()) << words << result.output;
        // Counting line ends holds the host to one line for each problem, and to none on success.
        EXPECT_EQ(std::ranges::count(result.errors, '\n'), c.errors.empty() ? 0 : 1) << words << result.errors;
    }
    std::filesystem::remove_all(folder);
}

// Follows one asset through several runs and checks after each what another file, the market, says
// about it.
TEST(HostProgram, MovesAssetsWithTheirReferences) {
    std::string folder = testing::TempDir() + "app-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    // Keeps recycled files out of the user's own trash; they go with the folder at the end.
    setenv("XDG_DATA_HOME", folder.c_str(), 1); // what is recycled
    // Asset names begin below content/village/, so smartprops/village/cargo.ksmart is the file
    // village/cargo.ksmart in props.
    const std::string sample = folder + "/sample", props = sample + "/content/village/smartprops/";
    const std::string cargo = "smartprops/village/cargo.ksmart", market = props + "village/market.ksmart";
    std::filesystem::create_directories(sample + ".depot"); // left by an earlier workspace
    ASSERT_EQ(RunHost({"--sample", sample}).exitCode, 0);
    // Each case starts from what the one before left. The preview, the refused move and the copy
    // must leave the market's reference alone; the fourth case moves the asset to smartprops/new,
    // and the last takes it from there, now without version control.
    const struct {
        std::vector<std::string> arguments;
        bool succeeds;
        std::string output;    // a part of the text
        std::string reference; // what the market refers to then
    } cases[] = {
        {{"move", "--preview", cargo, "smartprops/new"}, true, "(PREVIEW)", cargo},
        {{"move", cargo, "smartprops/village/fence_row.ksmart"},
         false,
         "ERROR: Destination path already exists",
         cargo},
        {{"copy", props + "village/cargo.ksmart", "smartprops/copies"}, true, "SUCCESS!", cargo},
        {{"move", cargo, "smartprops/new"}, true, "SUCCESS: P4 branch/copy and edit successful", "new/cargo.ksmart"},
        {{"move", "--no-vc", "smartprops/new/cargo.ksmart", "smartprops/load.ksmart"},
         true,
         "SUCCESS: Non-P4 file copy successful",
         "smartprops/load.ksmart"},
    };
    for (const auto& c : cases) {
        // The workspace comes first on every command line, so the table leaves it out.
        std::vector<std::string> arguments{sample};
        arguments.insert(arguments.end(), c.arguments.begin(), c.arguments.end());
        const ProcessResult result = RunHost(arguments);
        // A refused move ends with 1, not 2: the command line was right, and the report tells the
        // problem.
        EXPECT_EQ(result.exitCode, c.succeeds ? 0 : 1) << result.output << result.errors;
        EXPECT_NE(result.output.find(c.output), std::string::npos) << result.output;
        // The market is read anew after each run; if it can't be read, the empty text fails the
        // search below instead of ending the test.
        const std::string text = ReadWholeFile(FromNativePath(market)).value_or("");
        EXPECT_NE(text.find(c.reference), std::string::npos) << testing::PrintToString(c.arguments) << text;
    }
    // The asset was moved twice, so neither its first place nor the one in between may still hold
    // a file.
    EXPECT_FALSE(std::filesystem::exists(props + "village/cargo.ksmart"));
    EXPECT_FALSE(std::filesystem::exists(props + "new/cargo.ksmart"));
    std::filesystem::remove_all(folder);
}

} // namespace
