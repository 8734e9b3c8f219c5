/*
 * Compiles short expressions and compares what an ExpressionRecorder wrote down with an expected
 * string. Operands stand there in brackets, operation codes and their arguments as bare numbers
 * run together. Besides the code, the tests look at label positions, error messages with their
 * line and column, and the sizes at which the compiler gives up. Each text gets a recorder of its
 * own, so that counts and messages are those of this text alone.
 */
#include "expression_recorder.h"
#include "kfxexprLexer.h"
#include "kfxexprParser.h"

#include <gtest/gtest.h>

namespace {

std::string Compile(ExpressionRecorder& recorder, const std::string& text) {
    return recorder.Compile(text, kfxexprLexerNew, kfxexprParserNew);
}

TEST(KfxExpression, OperandsComeBeforeTheirOperators) {
    // In the third case 80 is an 8 with the variable's number 0, and 1981 is the 19 of the plus,
    // then 8 and 1 for b. Branches read alike: 401 is a 4 with labels 0 and 1, and 22 a 2 that
    // goes on to label 2. For && it is 410, because the false constant comes first in the code and
    // has label 0.
    const std::pair<const char*, const char*> cases[] = {
        {"return x;", "[x]0[finish]"},
        {"x", "[x]0[finish]"},
        {"a = 1; b = a + 2; b * 3", "[1]80[a][2]1981[b][3]210[finish]"},
        {"a + b * c - d", "[a][b][c]2119[d]200[finish]"},
        {"(a + b) / c % d", "[a][b]19[c]22[d]230[finish]"},
        {"a < b == c >= d != e", "[a][b]17[c][d]1613[e]140[finish]"},
        {"-x + +!!y", "[x]24[y]1212190[finish]"},
        {"c ? a : b", "[c]401[a]22[b]0[finish]"},
        {"a || b || c", "[a]401[true]22[b]434[true]25[c]0[finish]"},
        {"a && b", "[a]410[false]22[b]0[finish]"},
        {"a ? b : (c ? d : e)", "[a]401[b]22[c]434[d]25[e]0[finish]"},
        {"f() + f(a, g(b), c).x.y", "[f 0][a][b][g 1][c][f 3][member x][member y]190[finish]"},
        {"exists(name) // why\n", "[exists name]0[finish]"},
        {"exists2 + returned + true_ + $true + True", "[exists2][returned]19[true_]19[$true]19[True]190[finish]"},
        {"f(true, false, 12, 0x1F)", "[true][false][12][31][f 4]0[finish]"},
        {"f(1., .5, 1.5e-3f, .f) /* all of them */", "[1 float][0.5 float][0.0015 float][0 float][f 4]0[finish]"},
    };
    for (const auto& [text, code] : cases) {
        ExpressionRecorder recorder;
        EXPECT_EQ(Compile(recorder, text), code) << text;
        EXPECT_EQ(recorder.lexerErrors + recorder.parserErrors + recorder.messages.size(), 0u) << text;
    }
}

TEST(KfxExpression, LabelsStandWhereTheirCodeBegins) {
    ExpressionRecorder recorder;
    // An operand takes 3 places, the branch with its two labels 3 and the jump with its one label
    // 2. So a begins at 3 + 3 = 6, b at 6 + 3 + 2 = 11, and what follows both at 11 + 3 = 14.
    Compile(recorder, "c ? a : b"); // [c]401[a]22[b]0
    EXPECT_EQ(recorder.m_Program.GetLabels(), (std::vector<uint32_t>{6, 11, 14}));
}

TEST(KfxExpression, ErrorsSayWhereTheyAre) {
    const struct {
        const char *text, *message, *code;
    } cases[] = {
        {"", "[line 1:1] Mismatched Token Exception", "0[finish]"},
        {"a = 1;", "Mismatched Token Exception", "[1]800[finish]"},
        {"a = 1", "Recognition Exception: Unexpected token", "[1]80"},
        {"x + (a", "Expecting ')'", "[x][a]190[finish]"},
        {"5f", "[line 1:2] Expecting ???", "[5]0[finish]"},
        {"0X1F", "[line 1:2] Expecting ???", "[0]0[finish]"},
        {"a ? b : c ? d : e", "[line 1:11] Recognition Exception: Unexpected token", "[a]401[b]22[c]0[finish]"},
        {"exists(1)", "[line 1:8] Recognition Exception: Unexpected token", "0[finish]"},
        {"v.f", "[line 1:1] Mismatched Token Exception", "0[finish]"},
        {"bad", "Expression Parser - [line 1:1] no such thing", "[bad]0[finish]"},
        {"1 +\n  bad\n", "[line 2:3] no such thing", "[1][bad]190[finish]"},
        {"x.bad.y", "[line 1:3] no such thing", "[x][member bad]0[finish]"},
        {"x * bad(1)", "[line 1:5] no such thing", "[x][1][bad 1]210[finish]"},
    };
    for (const auto& [text, message, code] : cases) {
        ExpressionRecorder recorder;
        // Ends the messages about names with bad in them; syntax errors bring their own text.
        recorder.m_LastError = "no such thing";
        EXPECT_EQ(Compile(recorder, text), code) << text;
        ASSERT_EQ(recorder.messages.size(), 1u) << text;
        EXPECT_TRUE(recorder.messages[0].ends_with(message)) << text << ": " << recorder.messages[0];
        EXPECT_EQ(recorder.parserErrors, 1u) << text;
    }
    ExpressionRecorder recorder;
    // With a context name the message loses its Expression Parser prefix, and as no error text is
    // set here nothing follows the position.
    recorder.m_ContextName = "g_vColor";
    Compile(recorder, "bad");
    EXPECT_EQ(recorder.messages, std::vector<std::string>{"[line 1:1] "});
}

TEST(KfxExpression, WhatIsNoWordIsAnErrorOfTheLexer) {
    for (const char* text : {"0x", "a // open", "a /* open", "a | b", "a & b", "a # b"}) {
        ExpressionRecorder recorder;
        Compile(recorder, text);
        EXPECT_EQ(recorder.lexerErrors, 1u) << text;
    }
}

TEST(KfxExpression, HugeExpressionsAreCompiledOrRefused) {
    const auto repeat = [](int count, const std::string& part) {
        std::string text;
        for (int i = 0; i < count; ++i) text += part;
        return text;
    };
    // Depth is refused rather than length: 100'000 nested parentheses, calls or signs fail, while
    // as many additions in a row compile. Each || uses three labels, so 20'000 of them need 60'000
    // and 22'000 need 66'000, on either side of 65'536.
    const std::pair<std::string, bool> cases[] = {
        {repeat(400, "(") + "a" + repeat(400, ")"), true},
        {repeat(100'000, "(") + "a" + repeat(100'000, ")"), false},
        {repeat(100'000, "f(") + "a", false},
        {repeat(100'000, "-") + "a", false},
        {repeat(100'000, "a + ") + "a", true},
        {repeat(20'000, "a || ") + "a", true},
        {repeat(22'000, "a || ") + "a", false}, // more labels than a program can name
        {repeat(256, "a = 1; ") + "a", true},
    };
    for (const auto& [text, isCompiled] : cases) {
        ExpressionRecorder recorder;
        Compile(recorder, text);
        EXPECT_EQ(recorder.messages.empty(), isCompiled) << text.substr(0, 10);
    }
    std::string variables;
    // The names differ, so that each needs a number of its own, 0 to 256, the last of which is too
    // large for a byte.
    for (int i = 0; i < 257; ++i) variables += "v" + std::to_string(i) + " = 1; ";
    ExpressionRecorder recorder;
    Compile(recorder, variables + "1");
    EXPECT_EQ(recorder.messages, std::vector<std::string>{"The expression has too many variables"});
}

} // namespace
