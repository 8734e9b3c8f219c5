/*
 * Checks how the clock judges a step from one time to another, given the span it has played: as
 * the next one, as a return after Leave, or as a break. The table is run on a clock that stayed
 * and on a copy that left.
 */
#include "animgraph/characterclock.h"

#include <gtest/gtest.h>

// The character has played from 10 to 15.
TEST(CharacterClock, TellsBreaksFromSteps) {
    struct Case {
        const char* name;
        float from, to;
        ClockStep step, afterRecording;
    };
    using enum ClockStep;
    const Case cases[] = {
        {"the next step", 15, 15.1f, Next, Return},
        {"off by a little", 14.99f, 15.1f, Next, Break},
        {"a short pause", 15.9f, 16, Next, Break},
        {"a pause", 16, 16.1f, Break, Break},
        {"a pause in one step", 15, 16, Break, Break},
        {"a preview that goes back", 12, 12.1f, Next, Break},
        {"a clock that starts anew", 0, 0.1f, Break, Break},
    };
    for (const Case& c : cases) {
        CCharacterClock clock;
        clock.Seek(10);
        EXPECT_EQ(clock.TakeStep(10, 10.5f), Next);
        clock.PlayUntil(15);
        // Both have the same history up to 15, but only the copy leaves. It then takes 15 to 15.1
        // as a return, and 14.99 to 15.1 as a break.
        CCharacterClock elsewhere = clock;
        elsewhere.Leave();
        EXPECT_EQ(clock.TakeStep(c.from, c.to), c.step) << c.name;
        EXPECT_EQ(elsewhere.TakeStep(c.from, c.to), c.afterRecording) << c.name;
        EXPECT_EQ(elsewhere.TakeStep(15, 15.1f), Next) << c.name << ": it is back";
    }
}

TEST(CharacterClock, SeekingIsNoBreak) {
    CCharacterClock clock;
    clock.Seek(100);
    EXPECT_EQ(clock.TakeStep(100, 100.1f), ClockStep::Next);
    clock.Load(100);
    clock.Seek(3); // the data stays where it is
    EXPECT_EQ(clock.TakeStep(3, 3.1f), ClockStep::Break);
}
