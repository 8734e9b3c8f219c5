/*
 * Checks the progress window in two layers. ProgressState is driven by hand, with the time passed
 * to Tick as a number, so its texts and repaints are tested without waiting. CProgressThread runs
 * against a virtual X server, where a second client looks at pixels and clicks, to show that it
 * paints and reacts while the application's thread handles no events.
 */
#include "copyrename/progress.h"

#include "copyrename/progress_state.h"
#include "virtual_display.h"

#include <QGuiApplication>

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

TEST(ProgressState, CountsAlwaysLeaveSomethingToDo) {
    // The total shown is at least 2, the count stays below it and the percentage is at least 1, so
    // 200 of 200 reads 199 of 200 (99%). In the last row, 40,000,000 times 100 exceeds a 32-bit
    // int.
    static constexpr struct {
        int done, total;
        const char* line;
    } kCases[] = {{0, 0, ""},
                  {0, 1, "0 of 2 (1%)"},
                  {1, 1, "1 of 2 (50%)"},
                  {50, 200, "50 of 200 (25%)"},
                  {200, 200, "199 of 200 (99%)"},
                  {40'000'000, 50'000'000, "40000000 of 50000000 (80%)"}};
    for (const auto& [done, total, line] : kCases) {
        ProgressState state;
        state.done = done;
        state.total = total;
        EXPECT_EQ(state.GetCountLine(), line);
    }
}

TEST(ProgressState, AStopIsAnswered) {
    ProgressState state;
    state.SetTitle("Update Dependencies");
    state.SetDetail("square.kmap");
    state.total = 5;
    EXPECT_EQ(state.GetStopLine(), "Stop Update Dependencies");
    state.isStopRequested = true;
    EXPECT_EQ(state.GetStopLine(), "Stopping...");
    EXPECT_EQ(state.GetCountLine(), "Stopping Update Dependencies");
    EXPECT_EQ(state.GetDetailLine(), "");
}

TEST(ProgressState, RepaintsAtOnceForTextsAndSeldomForCounts) {
    ProgressState state;
    state.SetDetail("a");
    const ProgressState::TickResult first = state.Tick(1000);
    EXPECT_TRUE(first.raise && first.repaint);
    EXPECT_FALSE(state.Tick(1010).repaint);
    state.SetText("square.kmap");
    state.SetText("Square.kmap");
    EXPECT_TRUE(state.Tick(1020).repaint);
    // The last repaint was at 1020. A new count is still held back 180 later and shown 210 later,
    // whereas the text above was shown at once.
    state.done = 3;
    EXPECT_FALSE(state.Tick(1200).repaint);
    EXPECT_TRUE(state.Tick(1230).repaint);
    EXPECT_TRUE(state.Tick(1401).raise);
    EXPECT_EQ(state.GetDetailLine(), "a");
    state.Tick(2040);
    EXPECT_EQ(state.GetDetailLine(), "a.");
}

bool Eventually(const auto& holds) {
    for (int i = 0; i < 200; ++i, std::this_thread::sleep_for(10ms))
        if (holds()) return true;
    return false;
}

TEST(ProgressThread, CanBeStoppedWhileTheUserInterfaceIsBusy) {
    // Comes first because it sets DISPLAY for the application and for User, and goes last because
    // locals end in reverse order.
    const VirtualDisplay display;
    ASSERT_TRUE(display.IsRunning());
    const char* arguments[] = {"test", "-platform", "xcb", nullptr};
    int count = 3;
    const QGuiApplication application(count, const_cast<char**>(arguments));

    // This thread is the user interface's, and it never gets to its events.
    CProgressThread progress("Update Dependencies");
    User user;
    const xcb_window_t window = user.FindWindow();
    ASSERT_TRUE(window);
    const uint32_t before = user.PixelSum(window);
    progress.SetText("square.kmap");
    EXPECT_TRUE(Eventually([&] { return user.PixelSum(window) != before; }));

    // A click beside the button must do nothing. The wait gives a wrong reaction time to show
    // before the real click.
    user.Click(window, 450, 20);
    std::this_thread::sleep_for(100ms);
    EXPECT_FALSE(progress.IsStopRequested());
    user.ClickStop();
    EXPECT_TRUE(Eventually([&] { return progress.IsStopRequested(); }));
}

TEST(ProgressThread, NeedsNoDisplay) {
    CProgressThread progress;
    progress.SetCounts(1, 2);
    EXPECT_FALSE(progress.IsStopRequested());
}

} // namespace
