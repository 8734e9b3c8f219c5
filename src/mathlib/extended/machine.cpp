/*
 * Runs the bytecode of an expression program on a stack of floats. Execute sets up a Machine and
 * calls Next, which finds the handler of the current byte in kInstructions; handlers check what
 * they need, do their work and call Next again, until the code ends or something is wrong. The two
 * uppermost values travel as arguments and the others lie in Machine::stack, so a handler that
 * moves `place` must keep all of them in step. Failure comes back as false, with its reason in the
 * Machine.
 */
#include "mathlib/extended/builtins.h"
#include "mathlib/extended/opcodes.h"
#include "mathlib/extended/program.h"
#include "morv0/parse.h"

#include <array>
#include <cmath>
#include <cstring>
#include <span>

namespace {

// A program that jumps back may never end.
constexpr int kMaxBackwardJumps = 1'000'000;

// The state of one run that handlers reach through a reference. It points into the program's code
// and the context's variables without owning them, so both must outlive the run.
struct Machine {
    Machine(CGenericExprEvalContext& context, const std::vector<uint8_t>& program)
        : context(context), code(program.data()), end(code + program.size()) {}

    CGenericExprEvalContext& context;
    const uint8_t* const code;
    const uint8_t* const end;
    std::span<void* const> variables = context.m_VariablePointers;
    const char* fault = nullptr; // what is wrong with the program
    int invalidInstruction = -1;
    int backwardJumps = 0;
    int returnDepth = 0;
    const uint8_t* returns[EXPR_MAX_STACK];
    float temps[EXPR_MAX_TEMPS];
    // Values start at stack[2]. With none or one on the stack, the arguments that stand for
    // missing values are still written out, and land in the first two entries; this spares Push a
    // branch.
    float stack[EXPR_MAX_STACK + 2]; // the first two entries are never values
    float* const empty = stack + 1;  // `place` when there are no values
};

// What changes with every instruction is handed from one to the next in registers: `at` is the instruction, `top` the
// top value, `second` the one below it, and `place` where the top value belongs in the stack. The stack itself holds
// only the values below those two: a sum that grew there would wait for the memory at each step.
#define STATE Machine &m, const uint8_t *at, float *place, float second, float top

// An instruction ends by calling the next one, which costs a jump. Returns whether the program came to its end.
using Instruction = bool (*)(STATE);
// Declared ahead of its definition because Next reads the table and the table names handlers that
// call Next.
extern const std::array<Instruction, 256> kInstructions;

bool End(STATE) {
    (void)at;
    // Execute reads the result from empty[1], the lowest value. With two values left that is
    // `second`, so both arguments have to be written back.
    if (place == m.empty) return m.fault = "it has no result", false;
    place[-1] = second;
    *place = top;
    return true;
}

// Running off the end of the code is a normal finish. `at` never passes m.end, since Check
// compares the operand's length with what is left and JumpTo limits its target. Unless the
// compiler turns these calls into jumps, the C++ stack grows with each instruction, so handlers
// should keep no object with a destructor alive across the call.
bool Next(STATE) { return at < m.end ? kInstructions[*at](m, at, place, second, top) : End(m, at, place, second, top); }

// --- What instructions have in common ---

template <class T> T Read(const void* from) {
    // Operands follow a single opcode byte and may be unaligned, so they are copied rather than
    // read through a cast pointer.
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <Opcode OPCODE> constexpr int kLength = 1 + OperandSize(kOpcodes[OPCODE].operand);

// Whether the operand and the values that the instruction takes are there, and a place for what it gives.
template <Opcode OPCODE> bool Check(Machine& m, const uint8_t* at, const float* place) {
    constexpr OpcodeInfo kInfo = kOpcodes[OPCODE];
    // The first > of >> closes the template arguments, so this asks whether kLength<OPCODE> is
    // greater than 1, that is, whether there is an operand. It has to precede the read of the
    // operand below.
    if (kLength < OPCODE >> 1 && m.end - at < kLength<OPCODE>) return m.fault = "its operand is cut off", false;
    if (kInfo.pops > 0 && place < m.empty + kInfo.pops) return m.fault = "a value is missing", false;
    // Only an instruction that leaves more values than it takes can overflow. `place` is m.empty
    // plus the number of values, so equality means a full stack.
    if (kInfo.pushes > kInfo.pops && place == m.empty + EXPR_MAX_STACK)
        return m.fault = "there are too many values", false;
    if (kInfo.operand == Operand::Temp && Read<uint16_t>(at + 1) >= EXPR_MAX_TEMPS)
        return m.fault = "there is no such temporary value", false;
    return true;
}

template <Opcode OPCODE> bool Push(STATE, float value) {
    // The old `second` moves to its place in memory, the old top becomes `second`, and the new
    // value is the top. Pushing 2 and then 3 leaves second = 2, top = 3 and place = empty + 2.
    place[-1] = second;
    return Next(m, at + kLength<OPCODE>, place + 1, top, value);
}

// Needs a successful Check first, as it reads the operand. An index out of range and a null
// pointer are both reported as an unbound variable.
void* FindVariable(Machine& m, const uint8_t* at) {
    const uint16_t index = Read<uint16_t>(at + 1);
    if (index < m.variables.size() && m.variables[index]) return m.variables[index];
    m.fault = "its variable isn't bound";
    return nullptr;
}

bool JumpTo(STATE, uint16_t offset) {
    // Offsets count from the start of the code. One beyond the end becomes the end, and so
    // finishes the program.
    const uint8_t* const target = m.code + std::min<size_t>(offset, m.end - m.code);
    // A jump to itself counts as backward too. Forward jumps are free, as they only bring the end
    // nearer.
    if (target <= at && ++m.backwardJumps > kMaxBackwardJumps) return m.fault = "the program doesn't end", false;
    return Next(m, target, place, second, top);
}

// --- The instructions ---

template <Opcode OPCODE, class T> bool Load(STATE) {
    if (!Check<OPCODE>(m, at, place)) return false;
    const void* const variable = FindVariable(m, at);
    // Every type becomes a float, so integers beyond 2^24 may be rounded.
    return variable && Push<OPCODE>(m, at, place, second, top, float(Read<T>(variable)));
}

bool LoadBool(STATE) {
    if (!Check<OP_LOAD_BOOL>(m, at, place)) return false;
    const void* const variable = FindVariable(m, at);
    // Reads a byte instead of a bool, because a byte other than 0 or 1 is no valid bool; here it
    // counts as true.
    return variable && Push<OP_LOAD_BOOL>(m, at, place, second, top, Read<uint8_t>(variable) != 0);
}

bool LoadComponent(STATE) {
    if (!Check<OP_LOAD_FLOAT_COMPONENT>(m, at, place)) return false;
    const auto variable = static_cast<const float*>(FindVariable(m, at));
    if (!variable) return false;
    // The component's number is the byte after the two of the variable's index. It counts floats,
    // so 2 reads 8 bytes into the variable.
    if (at[3] > 3) return m.fault = "variables have four components at most", false;
    return Push<OP_LOAD_FLOAT_COMPONENT>(m, at, place, second, top, Read<float>(variable + at[3]));
}

template <Opcode OPCODE, auto CONVERT> bool Store(STATE) {
    if (!Check<OPCODE>(m, at, place)) return false;
    void* const variable = FindVariable(m, at);
    if (!variable) return false;
    const auto value = CONVERT(top);
    // Writes exactly as many bytes as the converted type has, so the opcode must suit the bound
    // variable. What is stored stays stored even if the program fails later.
    std::memcpy(variable, &value, sizeof value);
    // This is how a value is dropped: `second` becomes the top, and the third value comes back
    // from memory at place[-2].
    return Next(m, at + kLength<OPCODE>, place - 1, place[-2], second);
}

template <Opcode OPCODE, auto FUNCTION> bool Replace(STATE) {
    return Check<OPCODE>(m, at, place) && Next(m, at + 1, place, second, FUNCTION(top));
}

template <Opcode OPCODE, auto FUNCTION> bool Combine(STATE) {
    // The lower value is the left operand: pushing 5, then 3, then subtracting gives 2.
    return Check<OPCODE>(m, at, place) && Next(m, at + 1, place - 1, place[-2], FUNCTION(second, top));
}

bool PushConstant(STATE) {
    return Check<OP_PUSH_CONST>(m, at, place) && Push<OP_PUSH_CONST>(m, at, place, second, top, Read<float>(at + 1));
}

bool LoadTemp(STATE) {
    return Check<OP_LOAD_TEMP>(m, at, place) &&
           Push<OP_LOAD_TEMP>(m, at, place, second, top, m.temps[Read<uint16_t>(at + 1)]);
}

bool StoreTemp(STATE) {
    if (!Check<OP_STORE_TEMP>(m, at, place)) return false;
    m.temps[Read<uint16_t>(at + 1)] = top;
    return Next(m, at + kLength<OP_STORE_TEMP>, place - 1, place[-2], second);
}

bool Jump(STATE) { return Check<OP_JUMP>(m, at, place) && JumpTo(m, at, place, second, top, Read<uint16_t>(at + 1)); }

// Drops the value, unless it is to stay where the jump leads.
template <Opcode OPCODE, bool WANTED, bool KEEP> bool JumpIf(STATE) {
    if (!Check<OPCODE>(m, at, place)) return false;
    const bool jumps = IsTrue(top) == WANTED;
    if (!jumps) return Next(m, at + kLength<OPCODE>, place - 1, place[-2], second);
    const uint16_t offset = Read<uint16_t>(at + 1);
    // With KEEP the deciding value itself is the result: in an "or" whose left side is 5, the jump
    // skips the right side and leaves 5, not 1. Without a jump the value is dropped above, and the
    // right side supplies the result.
    return KEEP ? JumpTo(m, at, place, second, top, offset) : JumpTo(m, at, place - 1, place[-2], second, offset);
}

bool CallSubroutine(STATE) {
    if (!Check<OP_CALL_SUB>(m, at, place)) return false;
    if (m.returnDepth == EXPR_MAX_STACK) return m.fault = "too many calls are open", false;
    // The return address lies behind the operand. Values stay on the stack across call and return,
    // so they can serve as arguments and results.
    m.returns[m.returnDepth++] = at + kLength<OP_CALL_SUB>;
    return JumpTo(m, at, place, second, top, Read<uint16_t>(at + 1));
}

bool ReturnFromSubroutine(STATE) {
    (void)at;
    if (m.returnDepth == 0) return m.fault = "it returns from no call", false;
    return Next(m, m.returns[--m.returnDepth], place, second, top);
}

bool CallFunction(STATE) {
    if (!Check<OP_CALL_FUNCTION>(m, at, place)) return false;
    const auto& functions = m.context.m_FunctionSlots;
    const uint16_t index = Read<uint16_t>(at + 1);
    // The number of arguments belongs to the slot and not to the opcode, so Check can't cover it
    // and the tests for missing values and a full stack are repeated here.
    if (index >= functions.size() || !functions[index].m_pFunction) return m.fault = "there is no such function", false;
    const auto [function, count] = functions[index];
    if (count < 0 || place - m.empty < count) return m.fault = "an argument is missing", false;
    if (count == 0 && place == m.empty + EXPR_MAX_STACK) return m.fault = "there are too many values", false;
    // The function gets its arguments as an array, so the two values held outside the stack must
    // be written to it first.
    place[-1] = second;
    *place = top;
    float* const arguments = place + 1 - count;
    const float value = function(&m.context, arguments, count);
    m.variables = m.context.m_VariablePointers; // the function may have bound others
    // The result takes the place of the first argument. With two arguments and place = empty + 2
    // it goes to empty + 1; with none it goes one above the old top, which arguments[-1] then
    // yields as `second`.
    return Next(m, at + kLength<OP_CALL_FUNCTION>, arguments, arguments[-1], value);
}

bool Invalid(STATE) {
    (void)place, (void)second, (void)top;
    // Leaves m.fault null, by which Execute knows that it has to report the opcode's number.
    return m.invalidInstruction = *at, false;
}

#define COMBINE(opcode, result) Combine<opcode, ([](float a, float b) -> float { return result; })>

// Next uses the opcode as index, so the order of this list must be that of the Opcode values; the
// template arguments only select lengths and checks. Equality allows a difference of 0.001, so 1
// and 1.0005 are equal. With NaN both == and != give 0.
constexpr std::array<Instruction, 256> MakeInstructions() {
    std::array<Instruction, 256> table = {
        End,
        Jump,
        JumpIf<OP_JUMP_IF_TRUE, true, false>,
        JumpIf<OP_JUMP_IF_FALSE, false, false>,
        JumpIf<OP_OR_JUMP, true, true>,
        JumpIf<OP_AND_JUMP, false, true>,
        CallSubroutine,
        ReturnFromSubroutine,
        CallFunction,
        PushConstant,
        LoadTemp,
        StoreTemp,
        LoadBool,
        Load<OP_LOAD_INT8, int8_t>,
        Load<OP_LOAD_INT16, int16_t>,
        Load<OP_LOAD_INT32, int32_t>,
        Load<OP_LOAD_UINT8, uint8_t>,
        Load<OP_LOAD_UINT16, uint16_t>,
        Load<OP_LOAD_UINT32, uint32_t>,
        Load<OP_LOAD_FLOAT, float>,
        LoadComponent,
        Store<OP_STORE_BOOL, [](float v) { return uint8_t(IsTrue(v)); }>,
        Store<OP_STORE_INT8, TruncateTo<int8_t>>,
        Store<OP_STORE_INT16, TruncateTo<int16_t>>,
        Store<OP_STORE_INT32, TruncateTo<int32_t>>,
        Store<OP_STORE_UINT8, TruncateTo<uint8_t>>,
        Store<OP_STORE_UINT16, TruncateTo<uint16_t>>,
        Store<OP_STORE_UINT32, TruncateTo<uint32_t>>,
        Store<OP_STORE_FLOAT, [](float v) { return v; }>,
        COMBINE(OP_OR, IsTrue(a) || IsTrue(b)),
        COMBINE(OP_AND, IsTrue(a) && IsTrue(b)),
        Replace<OP_NOT, [](float v) -> float { return !IsTrue(v); }>,
        COMBINE(OP_EQ, std::fabs(a - b) <= 0.001f),
        COMBINE(OP_NE, std::fabs(a - b) > 0.001f),
        COMBINE(OP_GT, a > b),
        COMBINE(OP_GTE, a >= b),
        COMBINE(OP_LT, a < b),
        COMBINE(OP_LTE, a <= b),
        COMBINE(OP_ADD, a + b),
        COMBINE(OP_SUB, a - b),
        COMBINE(OP_MUL, a * b),
        COMBINE(OP_DIV, a / b),
        COMBINE(OP_MOD, std::fmod(a, b)),
        Replace<OP_NEGATE, [](float v) { return -v; }>,
    };
    // Entries beyond the list are null until here, and calling one would crash.
    std::fill(table.begin() + OPCODE_COUNT, table.end(), Invalid);
    return table;
}
constexpr std::array<Instruction, 256> kInstructions = MakeInstructions();

} // namespace

CGenericExprEvalContext::CGenericExprEvalContext(const CGenericExprSymbolTable* symbols) : m_pSymbols(symbols) {
    for (int i = 0; i < symbols->GetFunctionCount(); ++i) {
        const GenericExprFunctionInfo_t& function = *symbols->GetFunction(i);
        // Slots are in the order of the symbol table, since OP_CALL_FUNCTION and m_nIndex below
        // both use the position as index.
        m_FunctionSlots.push_back({function.m_pFunction, function.m_nArgCount});
    }
    // Built-ins are matched by the hash of their names. Those the table doesn't declare are
    // skipped, and a match replaces only the function, not its argument count.
    if (!symbols->IsInitialized())
        for (const GenericExprBuiltin_t& builtin : std::span(GetGenericExprBuiltins(), GetGenericExprBuiltinCount()))
            if (const auto* function = symbols->FindFunction(CUtlStringToken(builtin.m_pszName).m_nHashCode))
                m_FunctionSlots[function->m_nIndex].m_pFunction = builtin.m_pFunction;
    SetVariableCount(symbols->GetVariableCount());
}

// Returns false on failure and then leaves *result alone; errorText may be null.
bool CGenericExprEvalContext::Execute(const CGenericExprProgram* program, float* result, CBufferString* errorText) {
    if (program->m_nTempCount > EXPR_MAX_TEMPS) {
        if (errorText)
            errorText->Format("Program uses more temp variables than are supported. Needs %i, max is %i",
                              program->m_nTempCount,
                              EXPR_MAX_TEMPS);
        return false;
    }
    Machine machine(*this, program->m_Code);
    // Clears all of them and not just m_nTempCount, because Check admits each index below
    // EXPR_MAX_TEMPS.
    if (program->m_nTempCount) std::fill(std::begin(machine.temps), std::end(machine.temps), 0.0f);
    // An empty program goes straight to End, and fails for want of a result.
    if (Next(machine, machine.code, machine.empty, 0, 0)) return *result = machine.empty[1], true;
    if (errorText && machine.fault) errorText->Format("Program is damaged: %s", machine.fault);
    if (errorText && !machine.fault)
        errorText->Format("Program has invalid instruction %i", machine.invalidInstruction);
    return false;
}
