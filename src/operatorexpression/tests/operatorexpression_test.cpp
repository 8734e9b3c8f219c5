/*
 * Checks formulas from text to result: which values come out, which variable names are reported,
 * and how very long input ends. Each case builds a COperatorExpression from a string, sets
 * variables where needed and compares the optional float that Evaluate returns. The expected
 * values are the specification of the parser's habits, several of which differ from C++, so a
 * change to the grammar shows up here first.
 */
#include "operatorexpression/operatorexpression.h"

#include <cmath>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

// Operators of one rank group from the right: 10 - 3 - 2 is 10 - (3 - 2) = 9. A formula that
// breaks off keeps the part that was complete, so "1 + " gives 1, while one without a usable
// beginning gives no value.
TEST(OperatorExpression, Values) {
    const struct {
        const char* text;
        std::optional<float> value;
    } cases[] = {
        {"10 - 3 - 2", 9},
        {"8 / 4 / 2", 4},
        {"2 * 3 + 4", 10},
        {"-2 * 3", -6},
        {"7 % 4 >= 3 && !0", 1},
        {"0 ? 1 : 0 ? 2 : 3", 3},
        {"1 ? 2", 1},
        {"0 ? 1 : 5 ? 7 : 0 ? 8 : 9", 7},
        {"0 ? 1 : 5 ? 7 : ", 5},
        {"1 2", 1},
        {"1 + min(1)", 1},
        {"1 + ", 1},
        {"a\n- 2", -1.5f},
        {"A + b", 0.5f},
        {"info", 0},
        {"nan == 5", 1},
        {"!nan", 1},
        {"nan < 5", 1},
        {"nan > 5", 0},
        {"", {}},
        {"+", {}},
        {")", {}},
        {"min(1, 2, 3)", {}},
        {"1 $ 2", {}},
        {".5 + 1e1", 10.5f},
        {"SQRT(9) + abs(-1) + sqr(2)", 8},
        {"round(-1.5) + floor(-0.5) + ceiling(0.2) + sign(0)", 0},
        {"rtod(acos(0) + asin(1) + atan2(0, 1))", 180},
        {"sin(dtor(90)) + cos(0) + tan(0) + log(exp(2)) + pow(2, 3)", 12},
        {"max(1, 2) + inrange(2, 1, 2) + clamp(5, 0, 3) + clamp(nan, 4, 5)", 10},
        {"ramp(3, 1, 2) + cramp(3, 1, 2) + lerp(2, 1, 2) + clerp(2, 1, 2) + elerp(0.5, 0, 4)", 10},
        {"rescale(3, 1, 2, 10, 20) + crescale(3, 1, 2, 10, 20)", 50},
        {"noise(1, 2, 3)", 0},
        {"noise(3.14, 42, 7)", 0.13691995878400012f}, // as the reference implementation of Perlin's noise gives it
    };
    // An empty result and 0 look alike to EXPECT_NEAR because of value_or(0), so has_value is
    // compared separately.
    for (const auto& test : cases) {
        COperatorExpression expression(test.text);
        expression.SetVariable("a", 0.5f);
        expression.SetVariable("nan", NAN);
        const std::optional<float> value = expression.Evaluate();
        EXPECT_EQ(value.has_value(), test.value.has_value()) << test.text;
        EXPECT_NEAR(value.value_or(0), test.value.value_or(0), 1e-5f) << test.text;
    }
}

// Names are matched without regard to case and listed once, in their first spelling; function
// names such as sin are left out. A value outlives Parse: smile is still 2 and brow counts as 0,
// hence 2.
TEST(OperatorExpression, ListsItsVariables) {
    COperatorExpression expression("smile * sin(Blink) + SMILE");
    EXPECT_THAT(expression.GetVariableNames(), testing::ElementsAre("smile", "Blink"));
    expression.SetVariable("smile", 2);
    expression.Parse("smile + brow");
    EXPECT_THAT(expression.GetVariableNames(), testing::ElementsAre("smile", "brow"));
    EXPECT_EQ(expression.Evaluate(), 2);
}

TEST(OperatorExpression, SurvivesEndlessNestingAndLongChains) {
    const auto repeated = [](const char* text, const char* end) {
        std::string formula;
        for (int i = 0; i < 100000; ++i) formula += text;
        return formula + end;
    };
    // The sum of 100000 ones and the last one, 100001, is exact in a float, so EXPECT_EQ will do.
    const struct {
        const char *text, *end;
        std::optional<float> value;
    } cases[] = {
        {"(", "", {}},
        {"-", "1", {}},
        {"1 ? ", "1", {}},
        {"1 + (", "1", {}}, // and not the 1 that it begins with
        {"1 + ", "1", 100001},
        {"0 ? 2 : ", "1", 1},
        {"0 ? 2 : ", "", 0},
    };
    for (const auto& [text, end, value] : cases)
        EXPECT_EQ(COperatorExpression(repeated(text, end)).Evaluate(), value) << text << end;
}
