/*
 * Checks expressions from their text to their value, and the bytecode in between. One group of
 * tests compiles text with the fixture's symbols and compares values, errors or disassembled code.
 * Another hands handwritten bytes straight to an evaluation context, to reach stores, subroutines
 * and damaged code. Variables are reached through pointers whose order must match the order in
 * which the names were added.
 */
#include "genericexpr/compiler.h"
#include "genericexpr/opcodes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace {

using testing::ElementsAre;

// Supplies the symbols and the memory behind them. The slots are 0 for Speed, 1 for size, 2 for
// count and 3 for pi, and the tests' bytecode uses these numbers directly.
class ExpressionTest : public testing::Test {
protected:
    ExpressionTest() {
        m_Symbols.InitBuiltins();
        uint16_t index;
        m_Symbols.AddVariable(&index, "Speed", EXPR_TYPE_FLOAT, 1, 0);
        m_Symbols.AddVariable(&index, "size", EXPR_TYPE_FLOAT, 3, 0);
        m_Symbols.AddVariable(&index, "count", EXPR_TYPE_INT8, 1, 0);
        m_Symbols.AddVariable(&index, "pi", EXPR_TYPE_FLOAT, 1, 0); // the constant wins
        // Not foldable, so calls stay in the program even when their arguments are constants.
        m_Symbols.AddFunction(&index, "twice", 1, false, [](auto*, const float* a, int) { return 2 * a[0]; });
    }

    // The value, or the error in its words.
    std::string Evaluate(const char* text) {
        CGenericExprProgram program;
        CBufferString error;
        if (!CGenericExprCompiler().Compile(text, &m_Symbols, &program, &error)) return error;
        CGenericExprEvalContext context(&m_Symbols);
        // In slot order. Slot 3 points to the speed, so if the variable pi won over the constant,
        // rad2deg(pi) would be computed from 2 and not give 180.
        context.m_VariablePointers = {&m_flSpeed, m_Size, &m_nCount, &m_flSpeed};
        float value;
        if (!context.Execute(&program, &value, &error)) return error;
        char buffer[32];
        // %g drops trailing zeros, so the expected values can be written as "7" or "-0.5".
        std::snprintf(buffer, sizeof buffer, "%g", value);
        return buffer;
    }

    CGenericExprSymbolTable m_Symbols;
    float m_flSpeed = 2;
    float m_Size[3] = {10, 20, 30};
    int8_t m_nCount = -3;
};

TEST_F(ExpressionTest, HasAValueOrAnError) {
    // With speed 2, size 10, 20, 30 and count -3, "-count % 2" is 3 % 2 = 1, and the case with two
    // choices is 2 * 3 - 10 / 2 = 1. Comparison has a tolerance: a difference of 0.0005 counts as
    // equal, one of 0.002 doesn't. "2 && 3" gives 1 because it is folded, while the same operator
    // at run time gives the operand that decided.
    const std::pair<const char*, const char*> kCases[] = {
        {"1+2*3", "7"},
        {"speed + size.y * 2", "42"},
        {"size.x + size.G + size.b", "60"},
        {"-count % 2", "1"},
        {"2 && 3", "1"},           // a constant
        {"speed && size.x", "10"}, // the value that decided
        {"speed || size.x", "2"},
        {"!speed || size.z && 0", "0"},
        {"speed && count && 5", "5"},
        {"(speed && count) + 1", "-2"},
        {"speed > 1 ? twice(speed) : 0", "4"},
        {"speed * (count ? 3 : 4) - size.x / (speed || count)", "1"}, // values wait while others are chosen
        {"speed == 2.0005", "1"},
        {"speed != 2.002", "1"},
        {"1 ? 2 : speed", "2"},
        {"twice(twice(1)) / 8 - 1", "-0.5"},
        {"pi * 0 + cos(0)", "1"},
        {"clamp(speed, 3, 5)", "3"},
        {"size",
         "Variable \"size\" has 3 components, a specific component must be specified, for example use: "
         "\"size.x\""},
        {"size.w", "Invalid component specifier \".w\" used on variable \"size\""},
        {"size.xy", "Invalid component specifier \".xy\" used on variable \"size\""},
        {"speed.x", "Invalid component specifier \".x\" used on variable \"speed\""},
        {"e.x", "Unsupported use of property accessor \"Var( e ).x\", property accessors can only be used variables"},
        {"(speed+1).x",
         "Unsupported use of property accessor \"BinAdd.x\", property accessors can only be used variables"},
        {"distance", "Unknown variable \"distance\""},
        {"foo(1)", "Unknown function \"foo\""},
        {"min(1)", "Function \"min\" takes 2 parameters, but 1 were given"},
        {"speed + 'fast'", "Cannot parse fast: String Literals are not supported"},
    };
    for (auto [text, expected] : kCases) EXPECT_EQ(Evaluate(text), expected) << text;
}

// One instruction after the other: "3:LOAD_FLOAT 0" is at offset 3.
std::string Disassemble(const std::vector<uint8_t>& code) {
    std::string text;
    // An instruction is one opcode byte and its operand, so the table's operand sizes lead to the
    // next one. The code must consist of whole instructions with known opcodes.
    for (size_t at = 0; at < code.size(); at += 1 + OperandSize(kOpcodes[code[at]].operand)) {
        const OpcodeInfo& info = kOpcodes[code[at]];
        // Adding 3 to the name skips its "OP_".
        text +=
            (at ? " " : "") + std::to_string(at) + ":" + (info.name + 3) + (info.operand == Operand::None ? "" : " ");
        float constant = 0;
        // Copied bytewise because a constant can start at any offset, aligned or not.
        if (info.operand == Operand::Constant) std::memcpy(&constant, &code[at + 1], sizeof constant);
        if (info.operand == Operand::Constant)
            text += testing::PrintToString(constant);
        else if (info.operand != Operand::None)
            text += std::to_string(code[at + 1] | code[at + 2] << 8);
        // The component follows the two bytes of the variable's slot, so slot 1 and component 2
        // print as "1.2".
        if (info.operand == Operand::Component) text += "." + std::to_string(code[at + 3]);
    }
    return text;
}

TEST_F(ExpressionTest, CompilesToShortPrograms) {
    // Jump operands are absolute offsets, and a target may be the end of the code: in "speed &&
    // count && speed" the last load takes bytes 12 to 14, and both jumps go to 15. Component 0
    // needs no component instruction, which saves two bytes. The 25 after CALL_FUNCTION is the
    // position of max in the function table, so it changes if the functions before it do.
    const std::pair<const char*, const char*> kCases[] = {
        {"1 + sin(0)", "0:PUSH_CONST 1"},
        {"2*3 + speed", "0:PUSH_CONST 6 5:LOAD_FLOAT 0 8:ADD"},
        {"speed + 2*3", "0:LOAD_FLOAT 0 3:PUSH_CONST 2 8:PUSH_CONST 3 13:MUL 14:ADD"}, // nothing left of it is constant
        {"size.z - size.x", "0:LOAD_FLOAT_COMPONENT 1.2 5:LOAD_FLOAT 1 8:SUB"},
        {"speed && count && speed", "0:LOAD_FLOAT 0 3:AND_JUMP 15 6:LOAD_INT8 2 9:AND_JUMP 15 12:LOAD_FLOAT 0"},
        {"speed || count && 1", "0:LOAD_FLOAT 0 3:OR_JUMP 17 6:LOAD_INT8 2 9:AND_JUMP 17 12:PUSH_CONST 1"},
        {"1 ? speed : 0", "0:PUSH_CONST 1 5:JUMP_IF_FALSE 14 8:LOAD_FLOAT 0 11:JUMP 19 14:PUSH_CONST 0"},
        {"max(speed, 1)", "0:LOAD_FLOAT 0 3:PUSH_CONST 1 8:CALL_FUNCTION 25"},
    };
    CGenericExprProgram program;
    for (auto [text, code] : kCases) {
        ASSERT_TRUE(CGenericExprCompiler().Compile(text, &m_Symbols, &program)) << text;
        EXPECT_EQ(Disassemble(program.m_Code), code) << text;
    }
    ASSERT_TRUE(CGenericExprCompiler().Compile("count + speed * count", &m_Symbols, &program));
    // The code loads slots 2, 0 and 2, but the list is sorted and holds each slot once.
    EXPECT_THAT(program.m_ReadVariables, ElementsAre(0, 2));
    // A failure leaves the program as it was.
    EXPECT_FALSE(CGenericExprCompiler().Compile("speed + nothing", &m_Symbols, &program));
    EXPECT_EQ(Disassemble(program.m_Code), "0:LOAD_INT8 2 3:LOAD_FLOAT 0 6:LOAD_INT8 2 9:MUL 10:ADD");
}

// Tries the limits of the stack and of jump offsets, and shows that a long chain without jumps is
// still accepted.
TEST_F(ExpressionTest, RefusesWhatTheMachineCantHold) {
    std::string right = "speed", longJump = "speed ? 1 : 0 + speed";
    // Each left operand waits on the stack while the parentheses are computed, so 16 levels need
    // 17 values.
    for (int i = 0; i < 16; ++i) right = "speed + (" + right + ")";
    // Each "+speed" takes 4 bytes, a load of 3 and an ADD. The false branch thus grows to about
    // 80,000 bytes, and the jump over it can't be written in two bytes.
    for (int i = 0; i < 20'000; ++i) longJump += "+speed";
    EXPECT_EQ(Evaluate(right.c_str()), "The expression needs more than 16 values at once");
    EXPECT_EQ(Evaluate(longJump.c_str()).substr(0, 26), "The expression is too long");
    std::string chain = "speed";
    // About 400,000 bytes of code, but with no jumps and never more than two values on the stack.
    for (int i = 0; i < 50'000; ++i) chain += "-speed+speed";
    EXPECT_EQ(Evaluate(chain.c_str()), "2");
}

TEST_F(ExpressionTest, DamagedProgramsEndWithAnError) {
    // Among these are operands cut short, endless jumps, a return without a call, a variable slot
    // and a component that don't exist, and a jump into its own operand.
    const std::vector<uint8_t> kPrograms[] = {
        {},
        {44},
        {OP_ADD},
        {OP_JUMP, 0, 0},
        {OP_JUMP, 0xff},
        {OP_CALL_SUB, 0, 0},
        {OP_RETURN_SUB},
        {OP_LOAD_FLOAT, 9, 0},
        {OP_LOAD_TEMP, 16, 0},
        {OP_CALL_FUNCTION, 0xff, 0xff},
        {OP_CALL_FUNCTION, 23, 0},
        {OP_LOAD_TEMP, 0, 0, OP_JUMP, 0, 0},
        {OP_JUMP, 2, 0, OP_PUSH_CONST, 0, 0, 0, 0},
        {OP_LOAD_FLOAT_COMPONENT, 1, 0, 4, 0},
    };
    CGenericExprEvalContext context(&m_Symbols);
    context.m_VariablePointers = {&m_flSpeed, m_Size, &m_nCount, nullptr};
    for (const auto& code : kPrograms) {
        // Execute must leave the result alone when it fails, so it starts with a value that can be
        // recognized afterwards.
        float value = 5;
        CBufferString error;
        const CGenericExprProgram program{code, {}, {}, 0};
        EXPECT_FALSE(context.Execute(&program, &value, &error)) << testing::PrintToString(code);
        EXPECT_FALSE(error.empty());
        EXPECT_EQ(value, 5);
    }
    // The last field is the number of temp variables. The message is compared because OP_END with
    // an empty stack would be an error too.
    const CGenericExprProgram program{{{OP_END}}, {}, {}, 17};
    CBufferString error;
    float value;
    EXPECT_FALSE(context.Execute(&program, &value, &error));
    EXPECT_EQ(error, "Program uses more temp variables than are supported. Needs 17, max is 16");
}

TEST_F(ExpressionTest, EveryRunEnds) {
    // Nothing jumps back, but each of these subroutines calls the next one eight times.
    std::vector<uint8_t> code;
    // A block is 8 calls of 3 bytes and a return, 25 bytes in all, so the block called from here
    // starts at 25 * level. The low byte comes first: offset 275 would be written as 19, 1. Calls
    // nest only EXPR_MAX_STACK - 1 deep, yet their number grows eightfold with each level.
    for (int level = 1; level < EXPR_MAX_STACK; ++level) {
        for (int call = 0; call < 8; ++call)
            code.insert(code.end(), {OP_CALL_SUB, uint8_t(25 * level), uint8_t(25 * level >> 8)});
        code.push_back(OP_RETURN_SUB);
    }
    code.push_back(OP_RETURN_SUB);
    const CGenericExprProgram program{code, {}, {}, 0};
    float value;
    CBufferString error;
    EXPECT_FALSE(CGenericExprEvalContext(&m_Symbols).Execute(&program, &value, &error));
    EXPECT_EQ(error, "Program is damaged: it doesn't end");
}

// clang-format off
TEST_F(ExpressionTest, ProgramsFromFilesStoreAndCall) {
    CGenericExprEvalContext context(&m_Symbols);
    context.m_VariablePointers = {&m_flSpeed, m_Size, &m_nCount, nullptr};
    float value;
    // OP_END at offset 18 keeps the main path from running into the subroutine at 19. The
    // subroutine doubles temp 0, so two calls take it from -3 to -6 to -12.
    const CGenericExprProgram doublesTwice{{{
        OP_LOAD_INT8, 2, 0,
        OP_STORE_TEMP, 0, 0,
        OP_CALL_SUB, 19, 0,
        OP_CALL_SUB, 19, 0,
        OP_LOAD_TEMP, 0, 0,
        OP_STORE_INT8, 2, 0,
        OP_END,
        OP_LOAD_TEMP, 0, 0, // 19
        OP_LOAD_TEMP, 0, 0,
        OP_ADD,
        OP_STORE_TEMP, 0, 0,
        OP_RETURN_SUB}}, {}, {2}, 1};
    EXPECT_FALSE(context.Execute(&doublesTwice, &value)); // nothing is left on the stack
    // The store took effect although Execute returned false.
    EXPECT_EQ(m_nCount, -12);

    // Relies on the count of -12 left by the program before. The first load keeps the old speed of
    // 2 on the stack while the store changes the variable, so the sum is 2 + -12 = -10.
    const CGenericExprProgram addsOldValue{{{
        OP_LOAD_FLOAT, 0, 0,
        OP_LOAD_INT8, 2, 0,
        OP_STORE_FLOAT, 0, 0,
        OP_LOAD_FLOAT, 0, 0,
        OP_ADD}}, {}, {0}, 0};
    EXPECT_TRUE(context.Execute(&addsOldValue, &value));
    EXPECT_EQ(m_flSpeed, -12);
    EXPECT_EQ(value, 2 - 12);
}
// clang-format on

TEST(ExpressionSymbols, NamesIgnoreCaseAndAreTakenOnce) {
    CGenericExprSymbolTable symbols;
    uint16_t index;
    // Added without InitBuiltins, so SIN is function 0, the one that the program below calls.
    symbols.AddFunction(&index, "SIN", 1, true, nullptr);
    symbols.AddVariable(&index, "Speed", EXPR_TYPE_FLOAT, 1, 7);
    EXPECT_EQ(index, 0);
    EXPECT_EQ(symbols.FindVariable(CUtlStringToken("SPEED").m_nHashCode)->m_nFlags, 7);
    // Refused in turn for a name that is taken in other letter case, for several components that
    // aren't floats, and for having no components.
    for (auto [name, type, components] :
         {std::tuple("speed", EXPR_TYPE_FLOAT, 1), {"ints", EXPR_TYPE_INT32, 3}, {"none", EXPR_TYPE_FLOAT, 0}}) {
        symbols.AddVariable(&index, name, type, uint8_t(components), 0);
        EXPECT_EQ(index, EXPR_INVALID_INDEX) << name;
    }
    // Without an implementation in the table, the built-in one is called.
    const CGenericExprProgram program{{{OP_LOAD_FLOAT, 0, 0, OP_CALL_FUNCTION, 0, 0}}, {0}, {}, 0};
    CGenericExprEvalContext context(&symbols);
    float speed = 1, value = 0;
    context.m_VariablePointers[0] = &speed;
    EXPECT_TRUE(context.Execute(&program, &value));
    EXPECT_EQ(value, std::sin(1.0f));
    symbols.RemoveAllVariables();
    EXPECT_EQ(symbols.GetVariableCount(), 0);
    EXPECT_EQ(symbols.GetFunctionCount(), 1);
}

TEST_F(ExpressionTest, BuiltInFunctionsKeepTheirEdges) {
    // 0/0 makes a NaN, which min passes over and saturate turns into 0. With its limits reversed,
    // clamp tests the lower one first: 0.5 is below 1 and gives 1, while 2 isn't and drops to 0.
    // The ".0" of 3000000000.0 matters, as an integer literal would stop at 2147483647. ceil(-0.5)
    // must not be a negative zero, which would print as "-0".
    const std::pair<const char*, const char*> kCases[] = {
        {"frac(-0.25)", "0.75"},
        {"saturate(7)", "1"},
        {"saturate(0/0)", "0"},
        {"ceil(-0.5)", "0"},
        {"floor(-1.5)", "-2"},
        {"floor(3000000000.0)", "3e+09"},
        {"sign(-3)", "-1"},
        {"min(1, 0/0)", "1"},
        {"clamp(0.5, 1, 0)", "1"},
        {"clamp(2, 1, 0)", "0"},
        {"lerp(10, 20, 0.25)", "12.5"},
        {"smoothstep(1, 1, 1)", "0"},
        {"smoothstep(0, 1, 0.5)", "0.5"},
        {"length3d(1, 2, 2)", "3"},
        {"rad2deg(pi)", "180"},
        {"round(-2.5)", "-3"},
    };
    for (auto [text, expected] : kCases) EXPECT_EQ(Evaluate(text), expected) << text;
}

} // namespace
