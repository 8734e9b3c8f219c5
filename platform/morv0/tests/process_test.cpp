/*
 * Runs small Unix tools through RunProcess and checks what comes back: both output streams, the
 * exit code and a failure text. Further tests cover the lookup of command line switches, facts
 * about the running process and the log of slow scopes. The process tests need a shell and the
 * usual tools on the machine, and their time limits assume that it is not heavily loaded.
 */
#include "morv0/commandline.h"
#include "morv0/files.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "morv0/process.h"
#include "morv0/profile.h"

#include "temp_folder.h"

#include <thread>

using namespace std::chrono_literals;

TEST(Process, ArgumentsArriveAsTheyStand) {
    // printf repeats its format until the arguments are used up, so a bar closes each one and the
    // empty one shows as a bar alone. A shell in between would have changed $HOME and the quotes.
    std::vector<std::string> command = {"printf", "%s|", "a b", "$HOME; rm x", "\"'`", ""};
    ProcessResult result = RunProcess(command);
    EXPECT_TRUE(result.Succeeded()) << result.failure;
    EXPECT_EQ(result.output, "a b|$HOME; rm x|\"'`||");
}

TEST(Process, TellsHowItEnded) {
    TempFolder workspace;
    // Has to come before the run, because c:/Tool is looked up below this folder, and without
    // regard to case.
    SetWorkspaceFolder(workspace.path);
    workspace.Put("tool", "#!/bin/sh\n" + std::string("echo $SHIFTWELL_WORKSPACE; echo bad >&2; exit 3\n"));
    std::filesystem::permissions(workspace.path + "/tool", std::filesystem::perms(0755));
    ProcessResult result = RunProcess(std::vector<std::string>{"c:/Tool"});
    EXPECT_EQ(result.exitCode, 3);
    EXPECT_EQ(result.output, workspace.path + "\n");
    // The variable is set for the child alone and must not appear in this process.
    EXPECT_FALSE(std::getenv("SHIFTWELL_WORKSPACE"));
    EXPECT_EQ(result.errors, "bad\n");
    EXPECT_FALSE(result.Succeeded());

    EXPECT_EQ(RunProcess(std::vector<std::string>{workspace.path + "/tool"}).exitCode, 3);

    result = RunProcess(std::vector<std::string>{"c:/none"});
    EXPECT_EQ(result.failure, "Cannot run c:/none: No such file or directory");
    // $$ is the shell's own process id, so the shell kills itself.
    result = RunProcess(std::vector<std::string>{"sh", "-c", "kill -9 $$"});
    EXPECT_EQ(result.failure, "sh was stopped by signal 9");
}

TEST(Process, ATimeoutStopsTheToolWithAllThatItStarted) {
    auto start = std::chrono::steady_clock::now();
    // The two sleeps hold the output pipe open, so stopping sh alone would leave the reader
    // waiting for a minute. What was written before the timeout is kept.
    ProcessResult result = RunProcess(std::vector<std::string>{"sh", "-c", "echo begun; sleep 60 | sleep 60"}, 200ms);
    EXPECT_EQ(result.output, "begun\n");
    EXPECT_EQ(result.failure, "Stopped sh, which took longer than 200 ms");
    // One that leaves a process behind is not waited for longer than itself.
    result = RunProcess(std::vector<std::string>{"sh", "-c", "echo done; sleep 5 &"});
    EXPECT_EQ(result.output, "done\n");
    // Covers both runs. The sleep left behind by the second also inherits the output, so waiting
    // for the end of that output would take 5 seconds and break the limit.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
}

TEST(Process, LargeOutputOnBothStreams) {
    // Both amounts exceed the usual 64 KiB of a Linux pipe. A reader that emptied one stream to
    // its end before it turned to the other would block here, with the script stuck writing to
    // stderr.
    std::string script = "head -c 300000 /dev/zero; head -c 300000 /dev/zero >&2";
    ProcessResult result = RunProcess(std::vector<std::string>{"sh", "-c", script});
    EXPECT_EQ(result.output.size(), 300'000u);
    EXPECT_EQ(result.errors.size(), 300'000u);
}

TEST(CommandLine, SwitchesAndTheirValues) {
    CCommandLine line({"tool", "-Tools", "-game", "core", "-last"});
    EXPECT_TRUE(line.HasParm("-tools"));
    // Case is ignored, but the dash belongs to the name.
    EXPECT_FALSE(line.HasParm("tools"));
    EXPECT_EQ(line.ParmValue("-game"), "core");
    // The next argument, "-game", is a switch itself and so not a value. "-last" has nothing
    // behind it, and both give the default.
    EXPECT_EQ(line.ParmValue("-tools", "none"), "none");
    EXPECT_EQ(line.ParmValue("-last", "none"), "none");
}

TEST(Platform, KnowsItsProcess) {
    EXPECT_TRUE(GetFileStatus(Plat_GetExecutablePathUTF8()).exists);
    EXPECT_TRUE(Plat_GetExecutablePathUTF8().ends_with("morv0_test"));
    EXPECT_GE(GetCPUInformation().logicalProcessors, 1);
    EXPECT_TRUE(GetCPUInformation().sse2);
    EXPECT_FALSE(Plat_IsInTestMode());
    EXPECT_TRUE(Plat_IsRunningOnCustomerMachine());
    TempFolder folder;
    folder.Put("a", "");
    // Holds only if file times and Plat_GetTime share their unit and starting point.
    EXPECT_NEAR(double(GetFileStatus(FromNativePath(folder.path + "/a")).time), double(Plat_GetTime()), 5e9);

    int error = 0;
    EXPECT_EQ(Plat_LoadModule("no_such_module.dll", &error), nullptr);
    EXPECT_NE(error, 0);
}

TEST(Profile, StallsAreLogged) {
    struct Capture : ILoggingListener {
        std::string text;
        void Log(const LoggingContext_t&, const char* message) override { text += message; }
    } capture;
    LoggingSystem_PushLoggingState();
    LoggingSystem_RegisterLoggingListener(&capture);
    { ToolsStallMonitorScope quick("Quick.", 10s); }
    {
        // sleep_for waits at least 2 ms, so the limit of 1 ms is surely passed. The message comes
        // when the scope ends, which must be before the state is popped.
        ToolsStallMonitorScope slow("Slow.", 1ms);
        std::this_thread::sleep_for(2ms);
    }
    LoggingSystem_PopLoggingState();
    EXPECT_TRUE(capture.text.starts_with("Slow. took ")) << capture.text;
    // Equal names must give the same counter object, not an equal copy.
    EXPECT_EQ(&FindOrCreateCounter("Animation/AccumulatePose"), &FindOrCreateCounter("Animation/AccumulatePose"));
}
