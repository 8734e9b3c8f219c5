/*
 * Gives each instruction code a row with its operands, its display text and the function that
 * carries it out on a cursor. Those functions take operands from the instruction, registers from
 * the cursor's current frame, and variables from the instance. Small templates turn one function
 * into several, so that conditional jumps and literals fit the same signature as the rest.
 * FindInstructionRow is the way into the table from outside.
 */
#include "pulse/instructions.h"

#include "pulse/cursor.h"
#include "pulse/graphdef.h"

// --- What they do ---------------------------------------------------------------------------------------

using Instruction = const PGDInstruction_t&;

static void Halt(CPulseExecCursor& cursor, Instruction) { cursor.Halt(); }
static void Return(CPulseExecCursor& cursor, Instruction) { cursor.Return(); }
static void ReturnValue(CPulseExecCursor& cursor, Instruction instruction) {
    PulseCursorFrame_t& frame = cursor.GetFrame();
    // Return takes no value, so it has to stand in the frame beforehand. If the operand names no
    // register of the frame, m_ReturnValue stays as it was.
    if (frame.IsRegister(instruction.m_nReg0)) frame.m_ReturnValue = frame.GetRegister(instruction.m_nReg0);
    cursor.Return();
}

static void Jump(CPulseExecCursor& cursor, Instruction instruction) {
    // A jump stays in the current chunk and changes the instruction; a leap goes to instruction 0
    // of another chunk.
    cursor.JumpOrLeap(cursor.GetFrame().m_nChunk, instruction.m_nDestInstruction);
}
static void Leap(CPulseExecCursor& cursor, Instruction instruction) { cursor.JumpOrLeap(instruction.m_nChunk, 0); }
// The action is a template argument, so that If<Jump> and If<Leap> can stand in the table like any
// other function. When the register is false the cursor isn't moved.
template <auto Run> static void If(CPulseExecCursor& cursor, Instruction instruction) {
    if (cursor.GetFrame().GetRegister(instruction.m_nReg0).GetBool()) Run(cursor, instruction);
}

// Stays on the same cursor. The call info index is what sets this apart from a plain leap.
static void Call(CPulseExecCursor& cursor, Instruction instruction) {
    cursor.JumpOrLeap(instruction.m_nChunk, instruction.m_nDestInstruction, instruction.m_nCallInfoIndex);
}
// Starts the method on a cursor of its own and collects no result from it. The caller's registers
// are read before the other cursor is created, so what the caller changes later doesn't reach the
// arguments.
static void CallAsync(CPulseExecCursor& cursor, Instruction instruction) {
    const CPulseGraphDef& definition = *cursor.GetInstance().GetDefinition();
    const CPulse_CallInfo* callInfo = definition.GetCallInfo(instruction.m_nCallInfoIndex);
    const CPulseCell_Inflow_Method* method = callInfo ? definition.FindCalledMethod(*callInfo) : nullptr;
    // Without call info or a matching method the instruction has no effect, and the caller carries
    // on.
    if (!method) return;
    KeyValues3 arguments;
    // Two maps are involved: the call's inparams name registers of the caller, and the method's
    // outparams name registers of the new cursor.
    cursor.GetFrame().GatherRegisters(callInfo->m_RegisterMap.m_Inparams, arguments);
    std::unique_ptr<CPulseExecCursor> other = cursor.GetInstance().CreateCursor(&cursor);
    other->Run(instruction.m_nChunk,
               instruction.m_nDestInstruction,
               {.arguments = &arguments, .registerMap = &method->m_RegisterMap.m_Outparams});
    // Ownership passes on here, as it does for entry points called by the host.
    CPulseExecCursor::EndRun(std::move(other));
}

// Shared by cell and library functions; the cell is null for the latter. The binding index must be
// valid and m_pFunction set, as neither is tested here.
static void CallFunction(CPulseExecCursor& cursor, Instruction instruction, const CPulseCell_Base* cell) {
    const CPulseGraphDef& definition = *cursor.GetInstance().GetDefinition();
    const PulseRegisterMap_t& map = definition.GetInvokeBinding(instruction.m_nInvokeBindingIndex)->m_RegisterMap;
    KeyValues3 arguments, results;
    cursor.GetFrame().GatherRegisters(map.m_Inparams, arguments);
    PulseCall_t call{cursor.GetInstance(), cursor, cell, arguments, results};
    instruction.m_pFunction->call(call);
    // The function may have shut down the instance, and then neither the frame nor the map, which
    // lives in the definition, may be touched. In any other state, waiting included, the results
    // go into the registers right away.
    if (cursor.GetState() == PULSE_CURSOR_FINISHED) return; // perhaps together with the graph
    cursor.GetFrame().ScatterRegisters(map.m_Outparams, results);
}
static void InvokeCell(CPulseExecCursor& cursor, Instruction instruction) {
    const CPulseGraphDef& definition = *cursor.GetInstance().GetDefinition();
    const CPulse_InvokeBinding& binding = *definition.GetInvokeBinding(instruction.m_nInvokeBindingIndex);
    // A binding whose cell can't be found halts the cursor, whereas CallAsync carries on when it
    // has no method.
    if (const CPulseCell_Base* cell = definition.GetCell(binding.m_nCellIndex))
        CallFunction(cursor, instruction, cell);
    else
        cursor.Halt();
}
static void InvokeLibrary(CPulseExecCursor& cursor, Instruction instruction) {
    CallFunction(cursor, instruction, nullptr);
}

// One function serves all six SET_VAR codes, because the instance converts by the variable's own
// type. The type in the code shows up in the display text alone.
static void SetVariable(CPulseExecCursor& cursor, Instruction instruction) {
    cursor.GetInstance().SetVariableValue(instruction.m_nVar, cursor.GetFrame().GetRegister(instruction.m_nReg0));
}
static void GetVariable(CPulseExecCursor& cursor, Instruction instruction) {
    // Starts out empty, so a variable index out of range puts an empty value into the register
    // instead of leaving the old one there.
    KeyValues3 value;
    cursor.GetInstance().GetVariableValue(instruction.m_nVar, value);
    cursor.GetFrame().SetRegister(instruction.m_nReg0, value);
}

// Set fills a fresh value from whichever literal field it knows, and the register is written here,
// in one place. A new kind of literal needs just a small setter and a row.
template <auto Set> static void SetLiteral(CPulseExecCursor& cursor, Instruction instruction) {
    KeyValues3 value;
    Set(value, instruction);
    cursor.GetFrame().SetRegister(instruction.m_nReg0, value);
}
static void SetBool(KeyValues3& value, Instruction instruction) { value.SetBool(instruction.m_bLiteralBool); }
static void SetInt(KeyValues3& value, Instruction instruction) {
    // Marked as Int32, the same specific type with which indices are saved.
    value.SetInt(instruction.m_nLiteralInt, KV3SpecificType::Int32);
}
static void SetFloat(KeyValues3& value, Instruction instruction) { value.SetFloat(instruction.m_flLiteralFloat); }
static void SetString(KeyValues3& value, Instruction instruction) { value.SetString(instruction.m_LiteralString); }
static void SetNoEntity(KeyValues3& value, Instruction) { SetInvalidEntityHandle(value); }
static void SetVector(KeyValues3& value, Instruction instruction) {
    const Vector& v = instruction.m_vLiteralVec3;
    // The Vector mark keeps the three floats recognisable as a vector rather than an ordinary
    // array.
    value.SetFloatArray({{v.x, v.y, v.z}}, KV3SpecificType::Vector);
}
static void SetDomainValue(CPulseExecCursor& cursor, Instruction instruction) {
    KeyValues3 value;
    // Whether the domain knows the name isn't checked. The base class offers no values and leaves
    // this one empty, and the empty value then goes into the register.
    cursor.GetInstance().GetDomainValue(instruction.m_LiteralString.c_str(), value);
    cursor.GetFrame().SetRegister(instruction.m_nReg0, value);
}

// --- The table ------------------------------------------------------------------------------------------

using enum PulseInstructionCode_t;

// Flags are joined with |, so PULSE_CALL_SYNC asks for a chunk, an instruction and a call info.
// INVALID and NOP have rows without a function, so whoever runs a row has to test for null first.
static constexpr uint32_t kRegister = OPERAND_REGISTER, kVariable = OPERAND_REGISTER | OPERAND_VARIABLE,
                          kMethod = OPERAND_CHUNK | OPERAND_INSTRUCTION;

// Sound events have no values here, so that their codes are missing.
static constexpr PulseInstructionRow_t kRows[] = {
    {INVALID, 0, "[INVALID]", nullptr},
    {IMMEDIATE_HALT, 0, "[IMMEDIATE_HALT]", Halt},
    {RETURN_VOID, 0, "[RETURN]", Return},
    {RETURN_VALUE, kRegister, "[RETURN $R]", ReturnValue},
    {NOP, 0, "[NOP]", nullptr},
    {JUMP, OPERAND_INSTRUCTION, "Jump to Instr $I", Jump},
    {JUMP_COND, kRegister | OPERAND_INSTRUCTION, "If ($R) Jump to Instr $I", If<Jump>},
    {CHUNK_LEAP, OPERAND_CHUNK, "Leap to Chunk $C", Leap},
    {CHUNK_LEAP_COND, kRegister | OPERAND_CHUNK, "If ($R) Leap to Chunk $C", If<Leap>},
    {PULSE_CALL_SYNC, kMethod | OPERAND_CALL_INFO, "Call $C:$I ($c)", Call},
    {PULSE_CALL_ASYNC_FIRE, kMethod, "Async Fire $C:$I", CallAsync},
    {CELL_INVOKE, OPERAND_CELL_FUNCTION, "Invoke $m::$b", InvokeCell},
    {LIBRARY_INVOKE, OPERAND_LIBRARY_FUNCTION, "Invoke Lib $b", InvokeLibrary},
    {SET_VAR_REG_BOOL, kVariable, "SetVar $V ($n) <- Bool $R", SetVariable},
    {SET_VAR_REG_INT, kVariable, "SetVar $V ($n) <- Int $R", SetVariable},
    {SET_VAR_REG_FLOAT, kVariable, "SetVar $V ($n) <- Float $R", SetVariable},
    {SET_VAR_REG_STR, kVariable, "SetVar $V ($n) <- Str $R", SetVariable},
    {SET_VAR_REG_EHANDLE, kVariable, "SetVar $V ($n) <- EHandle $R", SetVariable},
    {SET_VAR_REG_VEC3, kVariable, "SetVar $V ($n) <- Vec3 $R", SetVariable},
    {GET_VAR_REG_BOOL, kVariable, "GetVar $R <- Bool $V ($n)", GetVariable},
    {GET_VAR_REG_INT, kVariable, "GetVar $R <- Int $V ($n)", GetVariable},
    {GET_VAR_REG_FLOAT, kVariable, "GetVar $R <- Float $V ($n)", GetVariable},
    {GET_VAR_REG_STR, kVariable, "GetVar $R <- Str $V ($n)", GetVariable},
    {GET_VAR_REG_EHANDLE, kVariable, "GetVar $R <- EHandle $V ($n)", GetVariable},
    {GET_VAR_REG_VEC3, kVariable, "GetVar $R <- Vec3 $V ($n)", GetVariable},
    {SET_REGISTER_LIT_BOOL, kRegister, "SetReg $R <- Bool $t", SetLiteral<SetBool>},
    {SET_REGISTER_LIT_INT, kRegister, "SetReg $R <- Int $i", SetLiteral<SetInt>},
    {SET_REGISTER_LIT_FLOAT, kRegister, "SetReg $R <- Float $f", SetLiteral<SetFloat>},
    {SET_REGISTER_LIT_STR, kRegister, "SetReg $R <- Str \"$s\"", SetLiteral<SetString>},
    {SET_REGISTER_LIT_INVAL_EHANDLE, kRegister, "SetReg $R <- INVALID_EHANDLE", SetLiteral<SetNoEntity>},
    {SET_REGISTER_LIT_VEC3, kRegister, "SetReg $R <- Vec3 ( $v )", SetLiteral<SetVector>},
    {SET_REGISTER_DOMAIN_VALUE, kRegister, "SetReg $R <- LoadDomainValue( '$s' )", SetDomainValue},
};

// Gives null both for codes beyond the table and for codes that have no row, so a caller can't
// assume a row for every enumerator.
const PulseInstructionRow_t* FindInstructionRow(PulseInstructionCode_t code) {
    // Built at compile time, so a lookup is a single index whatever the order of the rows. A row
    // whose code isn't below COUNT would fail to compile, but of two rows with the same code the
    // later one silently wins.
    static constexpr auto rowsByCode = [] {
        std::array<const PulseInstructionRow_t*, size_t(COUNT)> rows{};
        for (const PulseInstructionRow_t& row : kRows) rows[size_t(row.code)] = &row;
        return rows;
    }();
    // The cast turns a negative code into a huge number, so one comparison covers both ends of the
    // range.
    return size_t(code) < rowsByCode.size() ? rowsByCode[size_t(code)] : nullptr;
}
