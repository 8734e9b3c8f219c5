/*
 * Checks the bytes that ExpressionProgramWriter produces, together with its table of labels, and
 * the limits at which it refuses. The expected values are written out in full, so a change to the
 * encoding shows here.
 */
#include "kfx/expressionprogram.h"

#include <gtest/gtest.h>

TEST(ExpressionProgram, WritesAConditional) {
    CUtlBuffer out;
    ExpressionProgramWriter program(out);
    program.EmitVariable("Quality");
    const uint16_t ifTrue = program.NewLabel(), ifFalse = program.NewLabel(), end = program.NewLabel();
    program.EmitBranch(ifTrue, ifFalse);
    program.BindLabel(ifTrue);
    program.EmitVariable("steps");
    program.EmitJump(end);
    program.BindLabel(ifFalse);
    program.EmitVariable("QUALITY");
    EXPECT_TRUE(program.EmitOperator("!"));
    program.BindLabel(end);

    // The branch at 2 holds labels 0 and 1 as two bytes each, at 3 and 5; the jump at 9 holds
    // label 2 at 10. "QUALITY" gets index 0 again, since case is ignored.
    const uint8_t expected[] = {8, 0, 4, 0, 0, 1, 0, 8, 1, 2, 2, 0, 8, 0, 12};
    EXPECT_EQ(out.View(), std::string_view(reinterpret_cast<const char*>(expected), sizeof(expected)));
    EXPECT_EQ(program.GetLabels(), (std::vector<uint32_t>{7, 12, 15}));
    EXPECT_EQ(program.GetLabelOperands(), (std::vector<uint32_t>{3, 5, 10}));
}

TEST(ExpressionProgram, RefusesWhatItHasNoCodeFor) {
    CUtlBuffer out;
    ExpressionProgramWriter program(out);
    for (const char* op : {"=>", "<>", "", "!=="}) EXPECT_FALSE(program.EmitOperator(op)) << op;
    // A refused operator must leave nothing behind in the program.
    EXPECT_EQ(out.Size(), 0);
    EXPECT_TRUE(program.EmitOperator("<="));
    EXPECT_EQ(out.View(), "\x12");

    // A variable's index is one byte, so 256 names fit. A name that is already known must still
    // work when the table is full.
    for (int i = 0; i < 256; ++i) EXPECT_TRUE(program.EmitVariable(std::to_string(i)));
    EXPECT_FALSE(program.EmitVariable("one too many"));
    EXPECT_TRUE(program.EmitVariable("255"));
}
