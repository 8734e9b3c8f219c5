/*
 * Checks the day count from its zero on Oct 24 1996 across a leap day and to a year's end.
 */
#include "mapdoc/buildnumber.h"

#include <gtest/gtest.h>

TEST(BuildNumber, CountsDays) {
    const struct {
        // The day is padded with a space.
        const char* date;
        int32_t number;
    } cases[] = {{"Oct 24 1996", 0},
                 {"Jun  5 2023", 9720},
                 {"Feb 29 2024", 9989},
                 {"Mar  1 2024", 9990},
                 {"Dec 31 2024", 10295}};
    for (const auto& [date, number] : cases) EXPECT_EQ(BuildNumberOfDate(date), number) << date;
    EXPECT_GT(GetBuildNumber(), 9720);
}
