/*
 * Checks which listener a log message reaches, which messages are dropped, and how a fatal error
 * ends the process. Logging states form a stack: a listener joins the state on top, and a pop
 * brings back the one below. The tests that run in this process pop each state they push, because
 * the listeners are local objects that the logging system must not call later.
 */
#include "morv0/fatal.h"
#include "morv0/logging.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

// Puts the severity number before each message, so that one string shows order and level: "2"
// comes from Msg and "3" from Warning.
struct Capture : ILoggingListener {
    std::string text;
    void Log(const LoggingContext_t& context, const char* message) override {
        text += std::to_string(int(context.severity)) + message;
    }
};

} // namespace

TEST(Logging, AStateCatchesTheLogOfItsThreadAndOfItsHelpers) {
    Capture outer, inner, other;
    LoggingSystem_PushLoggingState();
    LoggingSystem_RegisterLoggingListener(&outer);
    Msg("%d assets;", 3);
    LoggingSystem_PushLoggingState();
    LoggingSystem_RegisterLoggingListener(&inner);
    Warning("missing;");
    // The new thread has no state of its own at first, so "helper;" goes to inner. After the push
    // with true, "own;" reaches only other. The join has to come before the pop, while inner is
    // still registered.
    std::thread([&] {
        Msg("helper;");
        LoggingSystem_PushLoggingState(true);
        LoggingSystem_RegisterLoggingListener(&other);
        Msg("own;");
        LoggingSystem_PopLoggingState();
    }).join();
    LoggingSystem_PopLoggingState();
    Msg("done;");
    LoggingSystem_PopLoggingState();
    EXPECT_EQ(outer.text, "23 assets;2done;");
    EXPECT_EQ(inner.text, "3missing;2helper;");
    EXPECT_EQ(other.text, "2own;");
}

TEST(Logging, ChannelsDropWhatIsBelowTheirLevel) {
    LoggingChannelID_t channel = LoggingSystem_RegisterLoggingChannel("Test", LogSeverity::Warning, 0xff0000ff);
    // A second registration returns the first id and leaves the level alone, since the loop below
    // still loses Detail and Message.
    EXPECT_EQ(LoggingSystem_RegisterLoggingChannel("Test"), channel);
    EXPECT_STREQ(LoggingSystem_GetChannelName(channel), "Test");
    LoggingSystem_AddTagToChannel(channel, "MapBuilder");
    EXPECT_TRUE(LoggingSystem_HasTag(channel, "MapBuilder"));
    EXPECT_FALSE(LoggingSystem_HasTag(LOG_GENERAL, "MapBuilder"));

    Capture capture;
    LoggingSystem_PushLoggingState();
    LoggingSystem_RegisterLoggingListener(&capture);
    // The text "%d;" is passed as an argument and must arrive as it stands, not be formatted a
    // second time.
    for (LogSeverity severity : {LogSeverity::Detail, LogSeverity::Message, LogSeverity::Warning, LogSeverity::Error})
        LoggingSystem_Log(channel, severity, "%s", "%d;");
    DevMsg("unseen");
    LoggingSystem_PopLoggingState();
    EXPECT_EQ(capture.text, "3%d;5%d;");
}

TEST(FatalDeathTest, LogsWritesACrashRecordWhenAskedForAndExitsWithOne) {
    // In this style the child process runs the test binary afresh instead of going on from a bare
    // fork, which matters once other tests have started threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(Plat_FatalErrorFunc("broken %d\n", 7), testing::ExitedWithCode(1), "^broken 7\n$");
    // The pushed state has no listener, yet the message must still reach stderr, which the pattern
    // is matched against.
    auto withCaughtLog = [] {
        LoggingSystem_PushLoggingState();
        Plat_FatalErrorFunc("broken\n");
    };
    EXPECT_EXIT(withCaughtLog(), testing::ExitedWithCode(1), "^broken\n$");
    auto withHandler = [] {
        // The pattern also fixes the order: the message is written first, then the handler runs,
        // and the exit code stays 1.
        Plat_SetMiniDumpHandler([](const char* comment) { std::fprintf(stderr, "record of an %s", comment); });
        Plat_FatalErrorFunc("broken\n");
    };
    EXPECT_EXIT(withHandler(), testing::ExitedWithCode(1), "^broken\nrecord of an error$");
}
