/*
 * Checks the ways between text and numbers: whole texts that must be a number, numbers at the
 * beginning of a longer text, floating-point values cut to integers, and numbers written as text.
 * For whole texts, Check sends tables of Case through StringToNumber, and a fresh Listener for
 * each case collects the reports. A result can be ok and still be reported, when the number was
 * read but did not fit its type.
 */
#include "morv0/parse.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {
struct Listener : IErrorListener {
    std::vector<ErrorRecord_t> errors;
    void ReportError(const ErrorRecord_t& error) override { errors.push_back(error); }
    bool GetContextPath(CBufferString&) override { return false; }
};

template <class T> struct Case {
    const char* text;
    T value; // -1 is the default that is passed
    bool ok;
    // Null means that nothing may be reported.
    const char* report = nullptr;
};

// The size is deduced from the braces at the call, but T has to be named there.
template <class T, size_t N> void Check(const Case<T> (&cases)[N]) {
    for (const Case<T>& c : cases) {
        Listener listener;
        // Starts as the opposite of what is expected, so a conversion that leaves it unwritten
        // fails.
        bool ok = !c.ok;
        EXPECT_EQ(StringToNumber<T>()(c.text, T(-1), &ok, PARSE_NUMBER, &listener), c.value) << c.text;
        EXPECT_EQ(ok, c.ok) << c.text;
        // Compares the count with 0 or 1. It has to be an ASSERT, because errors[0] is read below.
        ASSERT_EQ(listener.errors.size(), c.report != nullptr) << c.text;
        if (!c.report) continue;
        EXPECT_EQ(listener.errors[0].m_Message, c.report);
        EXPECT_EQ(listener.errors[0].m_nSeverity, SEVERITY_WARNING);
    }
}
} // namespace

TEST(Parse, WholeTextsToNumbers) {
    // Overflow shows in two ways: 1e10 becomes INT32_MIN, while 4294967295 keeps its low 32 bits,
    // which are -1. That -1 is a result and not the default, and only ok tells them apart.
    Check<int32_t>({
        {" 42 ", 42, true},
        {"+42", 42, true},
        {"-0x10", -16, true},
        {"1e3", 1000, true},
        {"3.7", 3, true, "Cast of 3.7 loses value information (returning 3)\n"},
        {"1e10", INT32_MIN, true, "Cast of 1e10 loses value information (returning -2147483648)\n"},
        {"4294967295", -1, true, "Cast of 4294967295 loses value information (returning -1)\n"},
        {"12 apples", -1, false, "'12 apples' is not a number (returning -1)\n"},
        {"", -1, false, "'' is not a number (returning -1)\n"},
    });
    // 300 - 256 = 44.
    Check<uint8_t>({{"255", 255, true}, {"300", 44, true, "Cast of 300 loses value information (returning 44)\n"}});
    Check<int64_t>({{"-9223372036854775808", INT64_MIN, true}});
    // This number needs 64 bits and a double has 53, so a detour through double would change it.
    Check<uint64_t>({{"18446744073709551615", UINT64_MAX, true},
                     {"99999999999999999999",
                      UINT64_MAX,
                      true,
                      "Cast of 99999999999999999999 loses value information (returning 18446744073709551615)\n"}});
    // Values too small or too large for a float become 0 or infinity without a report.
    Check<float>({{"1.5", 1.5f, true}, {".5", .5f, true}, {"1e-60", 0, true}, {"-1e60", -HUGE_VALF, true}});
    Check<bool>({{"True", true, true}, {" false", false, true}, {"0.0", false, true}, {"1.0", true, true}});
    EXPECT_EQ(K_StringToInt32(nullptr, 7), 7);
}

TEST(Parse, NumbersAtTheBeginningOfATextToo) {
    EXPECT_EQ(K_atoi(" 12 apples"), 12);
    EXPECT_EQ(K_atoi("apples"), 0);
    // An exponent without digits is not part of the number.
    EXPECT_EQ(K_atof("1.5e"), 1.5);
    // The sevens show which elements stay unwritten. Reading stops at the first text that is no
    // number, or when the array is full.
    float v[3]{7, 7, 7};
    EXPECT_EQ(ScanFloats("1 -2.5\n x", v), 2);
    EXPECT_EQ(v[1], -2.5f);
    EXPECT_EQ(v[2], 7);
    EXPECT_EQ(ScanFloats("1 2 3 4", v), 3);

    double number = 0;
    // Returns how many characters were used: 4 for "-inf", with the bracket left over.
    EXPECT_EQ(ScanNumber("-inf)", number), 4u);
    EXPECT_EQ(number, -HUGE_VAL);
    // A word that merely begins like inf or nan uses nothing, and neither does a second sign.
    for (const char* word : {"info", "nanny", "-", "+-1", "--1", "."}) EXPECT_EQ(ScanNumber(word, number), 0u) << word;

    for (const char* text : {"-1.5e3", "0x1f", "7 "}) EXPECT_TRUE(K_AppearsToBeANumber(text)) << text;
    for (const char* text : {"", "1a", "nan", "1 2"}) EXPECT_FALSE(K_AppearsToBeANumber(text)) << text;
}

TEST(Parse, FloatsBecomeIntegersInADefinedWay) {
    // In C++ a plain cast of an out-of-range value is undefined, so these results are fixed here.
    // This one is in range, as cutting the fraction gives exactly INT32_MIN.
    EXPECT_EQ(TruncateTo<int32_t>(-2147483648.9), INT32_MIN);
    EXPECT_EQ(TruncateTo<int32_t>(2147483648.0), INT32_MIN);
    EXPECT_EQ(TruncateTo<int32_t>(NAN), INT32_MIN);
    EXPECT_EQ(TruncateTo<uint8_t>(300.5), 44);
    EXPECT_EQ(TruncateTo<uint32_t>(4294967295.5), UINT32_MAX);
    // 1.5 * 2^63 is above the range of int64_t but fits uint64_t, where it equals 3 * 2^62.
    EXPECT_EQ(TruncateTo<uint64_t>(0x1.8p63), uint64_t(3) << 62);
    EXPECT_EQ(TruncateTo<int64_t>(0x1p63), INT64_MIN);
}

TEST(Parse, NumbersToTheShortestTextThatReadsBack) {
    // As a float, "0.1" is enough to read the same value back. Widened to double, that value needs
    // 17 digits.
    EXPECT_EQ(NumberToString(0.1f), "0.1");
    EXPECT_EQ(NumberToString(0.1), "0.1");
    EXPECT_EQ(NumberToString(double(0.1f)), "0.10000000149011612");
    // uint8_t is a character type, but must be written as a number.
    EXPECT_EQ(NumberToString(uint8_t(200)), "200");
}
