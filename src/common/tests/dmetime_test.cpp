/*
 * Checks time arithmetic in ticks of a ten-thousandth of a second, and the conversion between
 * ticks and frames.
 */
#include "common/dmetime.h"

#include <gtest/gtest.h>

namespace {

TEST(DmeTime, RoundsToTheNearestTick) {
    // 10000 / 12 = 833.33. Half a tick below zero gives 0, and a time too large for the ticks
    // gives INT32_MIN.
    EXPECT_EQ(DmeTime_t::FromSeconds(1 / 12.0f).m_nTicks, 833);
    EXPECT_EQ(DmeTime_t::FromSeconds(-0.00005).m_nTicks, 0);
    EXPECT_EQ(DmeTime_t::FromSeconds(1e9).m_nTicks, INT32_MIN);
    DmeTime_t time{5};
    // 2.5 becomes 3, then 1.5 becomes 2.
    EXPECT_EQ((time *= 0.5f).m_nTicks, 3);
    EXPECT_EQ((time /= 2).m_nTicks, 2);

    const DmeTime_t start{100}, end{200};
    EXPECT_EQ(DmeTime_t{150}.GetFractionBetween(start, end, false), 0.5f);
    EXPECT_EQ(DmeTime_t{300}.GetFractionBetween(start, end, false), 2);
    EXPECT_EQ(DmeTime_t{300}.GetFractionBetween(start, end, true), 1);
    EXPECT_EQ(DmeTime_t{50}.GetFractionBetween(start, end, true), 0);
    // An empty range gives 0 instead of a division by zero.
    EXPECT_EQ(DmeTime_t{50}.GetFractionBetween(start, start, false), 0);
    EXPECT_TRUE(start.IsInRange(start, end));
    EXPECT_FALSE(end.IsInRange(start, end));
}

TEST(DmeTime, CountsFrames) {
    const DmeFramerate_t film{24, 10000};
    const struct {
        int ticks;
        int64_t frames[5]; // by way of rounding
    } cases[] = {
        {0, {0, 0, 0, 0, 0}},
        {416, {1, 1, 1, 1, 0}}, // 0.9984
        {417, {1, 1, 1, 1, 1}}, // 1.0008
        {-417, {-1, -1, -1, -1, -1}},
        {-300, {-1, -1, 0, 0, 0}},
    };
    // Frame 1 starts at tick 416.67, so 417 counts as frame 1 in all five roundings, although
    // 1.0008 is above 1.
    for (const auto& [ticks, frames] : cases)
        for (int rounding = 0; rounding < 5; ++rounding)
            EXPECT_EQ(DmeTime_t{ticks}.CurrentFrame(film, rounding), frames[rounding]) << ticks << ' ' << rounding;
    EXPECT_EQ(DmeTime_t{-1}.CurrentFrame({1, 2}, 1), -1);
    // Frame 2 starts at 833.33.
    EXPECT_EQ(DmeTime_t{417}.NextFrameTime(film).m_nTicks, 833);
}

} // namespace
