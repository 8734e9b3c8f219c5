/*
 * Runs the same conversions under a German and a Turkish locale and expects the results of the "C"
 * locale both times. The fixture changes the locale of the whole process before each run and puts
 * "C" back afterwards, so that later tests in the same binary do not inherit it.
 */
#include "morv0/buffer.h"
#include "morv0/parse.h"

#include <clocale>
#include <cmath>
#include <gtest/gtest.h>

class InLocale : public testing::TestWithParam<const char*> {
protected:
    // setlocale returns null for a locale that is not installed, so the test stops here.
    void SetUp() override { ASSERT_TRUE(setlocale(LC_ALL, GetParam())) << "./dev installs it"; }
    void TearDown() override { setlocale(LC_ALL, "C"); }
};

TEST_P(InLocale, NumbersAndLettersStayTheSame) {
    char plain[16];
    snprintf(plain, sizeof(plain), "%g", 1.5);
    ASSERT_STREQ(plain, "1,5"); // else this test shows nothing

    EXPECT_EQ(CUtlString::CreateFormatted("%g %.10f %.2e", 1.5, 0.1, 1234.5), "1.5 0.1000000000 1.23e+03");
    EXPECT_EQ(NumberToString(1.5), "1.5");
    EXPECT_EQ(K_StringToFloat64("1.5"), 1.5);
    EXPECT_EQ(K_StringToFloat64("1e999"), HUGE_VAL);
    float number = 0;
    EXPECT_EQ(K_sscanf("x 1.5", "x %f", &number), 1);
    EXPECT_EQ(number, 1.5f);

    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    buffer.PutFloat(1.5f);
    EXPECT_EQ(buffer.View(), "1.5");
    EXPECT_EQ(buffer.GetFloat(), 1.5f);

    EXPECT_EQ(LowerText("TITLE"), "title");
    EXPECT_EQ(UpperText("title"), "TITLE");
    EXPECT_EQ(K_stricmp_fast("TITLE", "title"), 0);
}

INSTANTIATE_TEST_SUITE_P(, InLocale, testing::Values("de_DE.UTF-8", "tr_TR.UTF-8"));
