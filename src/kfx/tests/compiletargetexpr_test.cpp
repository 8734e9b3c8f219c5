/*
 * Runs the grammar for compile target expressions through an ExpressionRecorder and compares the
 * recorded calls and codes as text. Numbers stand there without separators, so "1210110" is 12,
 * 10, 11 and 0. Operands come before their operator.
 */
#include "compiletargetexprLexer.h"
#include "compiletargetexprParser.h"
#include "expression_recorder.h"

#include <gtest/gtest.h>

TEST(CompileTargetExpression, ComputesBothSidesOfEveryOperator) {
    const struct {
        const char *text, *code;
        // Zero unless a case says otherwise, so the cases with just two texts must compile without
        // errors.
        uint32_t lexerErrors = 0, parserErrors = 0;
    } cases[] = {
        {"A && (B || !C)", "[A][B][C]1210110[finish]"},
        {"A == 2 != (2 < A)", "[A][2]13[2][A]17140[finish]"},
        {"A <= 1 && B >= 1 && C > 1 /* newer */", "[A][1]18[B][1]1611[C][1]15110[finish]"},
        {"!(!A)", "[A]12120[finish]"},
        {"bad", "[bad]0[finish]"}, // refusals are the compiler's own business
        {"!!A", "120[finish]", 0, 1},
        {"", "0[finish]", 0, 1},
        {"$A", "[A]0[finish]", 1, 0},
        {"A/B", "[A]0[finish]", 1, 1},
        {"0x10", "[0]0[finish]", 0, 1},
        {"A // open", "[A]0[finish]", 1, 0},
    };
    for (const auto& [text, code, lexerErrors, parserErrors] : cases) {
        // A new one each time, as the recorder doesn't clear its code between runs.
        ExpressionRecorder recorder;
        EXPECT_EQ(recorder.Compile(text, compiletargetexprLexerNew, compiletargetexprParserNew), code);
        EXPECT_EQ(recorder.lexerErrors, lexerErrors) << text;
        EXPECT_EQ(recorder.parserErrors, parserErrors) << text;
        EXPECT_TRUE(recorder.messages.empty());
    }

    ExpressionRecorder recorder;
    // The parser has to give up with a single error instead of following the nesting to its end.
    recorder.Compile(std::string(100'000, '('), compiletargetexprLexerNew, compiletargetexprParserNew);
    EXPECT_EQ(recorder.parserErrors, 1u) << "nested too deeply";
}
