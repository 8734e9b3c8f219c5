#pragma once
// What the instructions of Pulse graphs do, as a table.

#include "pulse/chunk.h"

class CPulseExecCursor;
class CPulseGraphDef;

// What an instruction refers to, and so what has to exist before a graph runs. Register and variable -1 are no register
// and no variable.
enum PulseOperands_t : uint32_t {
    OPERAND_REGISTER = 1,
    OPERAND_VARIABLE = 2,
    OPERAND_INSTRUCTION = 4, // m_nDestInstruction, in the instruction's own chunk or in m_nChunk
    OPERAND_CHUNK = 8,
    OPERAND_CALL_INFO = 16,
    OPERAND_CELL_FUNCTION = 32,
    OPERAND_LIBRARY_FUNCTION = 64,
};

struct PulseInstructionRow_t {
    PulseInstructionCode_t code;
    uint32_t operands;
    const char* text; // in dumps; graphdef_dump.cpp tells what the letters after $ stand for
    void (*run)(CPulseExecCursor& cursor, const PGDInstruction_t& instruction); // null: does nothing
};

// Null for codes that do nothing.
const PulseInstructionRow_t* FindInstructionRow(PulseInstructionCode_t code);
