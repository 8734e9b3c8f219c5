#pragma once
// The instructions of compiled expressions: a byte each, then the operand. 16-bit numbers have their low byte first.

#include <cstdint>

enum Opcode : uint8_t {
    OP_END,
    OP_JUMP,
    OP_JUMP_IF_TRUE,
    OP_JUMP_IF_FALSE,
    OP_OR_JUMP,  // leaves a true value where it jumps to, and drops any other
    OP_AND_JUMP, // the other way round
    OP_CALL_SUB,
    OP_RETURN_SUB,
    OP_CALL_FUNCTION,
    OP_PUSH_CONST,
    OP_LOAD_TEMP,
    OP_STORE_TEMP,
    OP_LOAD_BOOL,
    OP_LOAD_INT8,
    OP_LOAD_INT16,
    OP_LOAD_INT32,
    OP_LOAD_UINT8,
    OP_LOAD_UINT16,
    OP_LOAD_UINT32,
    OP_LOAD_FLOAT,
    OP_LOAD_FLOAT_COMPONENT,
    OP_STORE_BOOL,
    OP_STORE_INT8,
    OP_STORE_INT16,
    OP_STORE_INT32,
    OP_STORE_UINT8,
    OP_STORE_UINT16,
    OP_STORE_UINT32,
    OP_STORE_FLOAT,
    OP_OR,
    OP_AND,
    OP_NOT,
    OP_EQ,
    OP_NE,
    OP_GT,
    OP_GTE,
    OP_LT,
    OP_LTE,
    OP_ADD,
    OP_SUB,
    OP_MUL,
    OP_DIV,
    OP_MOD,
    OP_NEGATE,
    OPCODE_COUNT,
};

enum class Operand : uint8_t {
    None,
    Offset,    // 16 bits, from the beginning of the code
    Temp,      // 16 bits
    Function,  // 16 bits
    Variable,  // 16 bits
    Component, // 16 bits for the variable, 8 for the component, 8 unused
    Constant,  // a float
};

struct OpcodeInfo {
    const char* name;
    Operand operand;
    uint8_t pops; // what a function takes and gives isn't counted
    uint8_t pushes;
};

constexpr OpcodeInfo kOpcodes[OPCODE_COUNT] = {
    {"OP_END", Operand::None, 0, 0},
    {"OP_JUMP", Operand::Offset, 0, 0},
    {"OP_JUMP_IF_TRUE", Operand::Offset, 1, 0},
    {"OP_JUMP_IF_FALSE", Operand::Offset, 1, 0},
    {"OP_OR_JUMP", Operand::Offset, 1, 0},
    {"OP_AND_JUMP", Operand::Offset, 1, 0},
    {"OP_CALL_SUB", Operand::Offset, 0, 0},
    {"OP_RETURN_SUB", Operand::None, 0, 0},
    {"OP_CALL_FUNCTION", Operand::Function, 0, 0},
    {"OP_PUSH_CONST", Operand::Constant, 0, 1},
    {"OP_LOAD_TEMP", Operand::Temp, 0, 1},
    {"OP_STORE_TEMP", Operand::Temp, 1, 0},
    {"OP_LOAD_BOOL", Operand::Variable, 0, 1},
    {"OP_LOAD_INT8", Operand::Variable, 0, 1},
    {"OP_LOAD_INT16", Operand::Variable, 0, 1},
    {"OP_LOAD_INT32", Operand::Variable, 0, 1},
    {"OP_LOAD_UINT8", Operand::Variable, 0, 1},
    {"OP_LOAD_UINT16", Operand::Variable, 0, 1},
    {"OP_LOAD_UINT32", Operand::Variable, 0, 1},
    {"OP_LOAD_FLOAT", Operand::Variable, 0, 1},
    {"OP_LOAD_FLOAT_COMPONENT", Operand::Component, 0, 1},
    {"OP_STORE_BOOL", Operand::Variable, 1, 0},
    {"OP_STORE_INT8", Operand::Variable, 1, 0},
    {"OP_STORE_INT16", Operand::Variable, 1, 0},
    {"OP_STORE_INT32", Operand::Variable, 1, 0},
    {"OP_STORE_UINT8", Operand::Variable, 1, 0},
    {"OP_STORE_UINT16", Operand::Variable, 1, 0},
    {"OP_STORE_UINT32", Operand::Variable, 1, 0},
    {"OP_STORE_FLOAT", Operand::Variable, 1, 0},
    {"OP_OR", Operand::None, 2, 1},
    {"OP_AND", Operand::None, 2, 1},
    {"OP_NOT", Operand::None, 1, 1},
    {"OP_EQ", Operand::None, 2, 1},
    {"OP_NE", Operand::None, 2, 1},
    {"OP_GT", Operand::None, 2, 1},
    {"OP_GTE", Operand::None, 2, 1},
    {"OP_LT", Operand::None, 2, 1},
    {"OP_LTE", Operand::None, 2, 1},
    {"OP_ADD", Operand::None, 2, 1},
    {"OP_SUB", Operand::None, 2, 1},
    {"OP_MUL", Operand::None, 2, 1},
    {"OP_DIV", Operand::None, 2, 1},
    {"OP_MOD", Operand::None, 2, 1},
    {"OP_NEGATE", Operand::None, 1, 1},
};

constexpr int OperandSize(Operand operand) {
    return operand == Operand::None ? 0 : operand == Operand::Component || operand == Operand::Constant ? 4 : 2;
}

// Neither zero nor NaN.
constexpr bool IsTrue(float value) { return value < 0 || value > 0; }
