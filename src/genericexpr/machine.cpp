/*
 * Runs expression programs that were decoded into steps, and puts failures into words. The
 * constructor makes a function slot for each function of the symbol table; the caller then binds
 * variables and may call Execute repeatedly. Execute makes the checks that concern the whole
 * program and enters the first step, after which the steps call one another until one returns an
 * Outcome. On a Pause the Machine holds the position, and GoOn continues from there, round by
 * round.
 */
#include "genericexpr/builtins.h"
#include "genericexpr/steps.h"

#include <span>

using namespace GenericExpr;

CGenericExprEvalContext::CGenericExprEvalContext(const CGenericExprSymbolTable* symbols) : m_pSymbols(symbols) {
    for (int i = 0; i < symbols->GetFunctionCount(); ++i) {
        const GenericExprFunctionInfo_t& function = *symbols->GetFunction(i);
        m_FunctionSlots.push_back({function.m_pFunction, function.m_nArgCount});
    }
    // `m_nIndex` picks one of the slots filled above, so it must be the position that GetFunction
    // counts by. Only the pointer is replaced; the argument count stays the table's.
    if (!symbols->IsInitialized())
        for (const GenericExprBuiltin_t& builtin : std::span(GetGenericExprBuiltins(), GetGenericExprBuiltinCount()))
            if (const auto* function = symbols->FindFunction(CUtlStringToken(builtin.m_pszName).m_nHashCode))
                m_FunctionSlots[function->m_nIndex].m_pFunction = builtin.m_pFunction;
    SetVariableCount(symbols->GetVariableCount());
}

// Functions call one another for each step, and not every compiler makes jumps of that.
constexpr int kStepsPerRound = 256;
constexpr int kMaxRounds = 100'000;

static const char* Describe(Outcome outcome) {
    switch (outcome) {
    case Outcome::Result:
    case Outcome::InvalidInstruction: break; // has a message of its own
    case Outcome::Pause: return "it doesn't end";
    case Outcome::CutOff: return "its last instruction is cut off";
    case Outcome::ValueMissing: return "a value is missing";
    case Outcome::TooManyValues: return "there are too many values";
    case Outcome::NoResult: return "it has no result";
    case Outcome::NoTemp: return "there is no such temporary value";
    case Outcome::NoComponent: return "variables have four components at most";
    case Outcome::NotBound: return "its variable isn't bound";
    case Outcome::NoFunction: return "there is no such function";
    case Outcome::BadJump: return "it jumps to where no instruction is";
    case Outcome::TooManyCalls: return "too many calls are open";
    case Outcome::NoCall: return "it returns from no call";
    }
    return "";
}

// Inlined, what is rare would slow down every run.
[[gnu::noinline]] static Outcome GoOn(Machine& machine) {
    Outcome outcome = Outcome::Pause;
    // Starts at 1 because Execute ran the first round. 100,000 rounds of 256 steps limit a run to
    // 25,600,000 steps; what still pauses then is reported as not ending.
    for (int round = 1; outcome == Outcome::Pause && round < kMaxRounds; ++round) {
        // Set anew, not added to: a block of more than 256 steps would pause in every round and
        // never run.
        machine.stepsLeft = kStepsPerRound;
        outcome = Enter(machine.next, machine, machine.top, 0);
    }
    return outcome;
}

[[gnu::noinline]] static bool Refuse(Outcome outcome, CBufferString* errorText, int invalidInstruction = 0) {
    if (errorText && outcome == Outcome::InvalidInstruction)
        errorText->Format("Program has invalid instruction %i", invalidInstruction);
    else if (errorText)
        errorText->Format("Program is damaged: %s", Describe(outcome));
    return false;
}

bool CGenericExprEvalContext::Execute(const CGenericExprProgram* program, float* result, CBufferString* errorText) {
    if (program->m_nTempCount > EXPR_MAX_TEMPS) {
        if (errorText)
            errorText->Format("Program uses more temp variables than are supported. Needs %i, max is %i",
                              program->m_nTempCount,
                              EXPR_MAX_TEMPS);
        return false;
    }
    const ExprSteps* const code = program->m_Code.m_pSteps.get();
    if (!code) return Refuse(Outcome::NoResult, errorText);
    // Steps index the pointers without checking the range, so the count must be tested before the
    // first one runs.
    if (m_VariablePointers.size() < code->variableCount) return Refuse(Outcome::NotBound, errorText);
    Machine machine(*this, code->variableCount);
    // Machine leaves its arrays unset. Cleared, a temp that is read before it is stored gives 0.
    if (code->usesTemps) std::fill(std::begin(machine.temps), std::end(machine.temps), 0.0f);
    machine.stepsLeft = kStepsPerRound;
    Outcome outcome = Enter(code->steps.data(), machine, machine.stack, 0);
    if (outcome == Outcome::Pause) outcome = GoOn(machine);
    // The lowest value on the stack is the result. End returns Result only if at least one value
    // is there.
    if (outcome == Outcome::Result) return *result = machine.stack[0], true;
    return Refuse(outcome, errorText, machine.invalidInstruction);
}
