#pragma once
// What a program is made of when it runs: decode.cpp makes these steps of its byte code, once.
//
// A step takes its operands from where they are: "a * 2" loads a, pushes 2 and multiplies as byte code, and is one
// step. Steps form blocks, which are only entered at their beginning. Programs may come from files, so nothing in them
// is trusted: decoding checks what can be known beforehand, and a block's first step checks that the values which the
// block takes are there, and a place for those that it makes.

#include "genericexpr/opcodes.h"
#include "genericexpr/program.h"

#include <cstring>
#include <iterator>

namespace GenericExpr {

// How a run ends.
enum class Outcome : int32_t {
    Result,
    Pause, // the caller goes on with Machine::next
    InvalidInstruction,
    CutOff,
    ValueMissing,
    TooManyValues,
    NoResult,
    NoTemp,
    NoComponent,
    NotBound,
    NoFunction,
    BadJump,
    TooManyCalls,
    NoCall,
};

struct Step;

struct Machine {
    CGenericExprEvalContext& context;
    const size_t variableCount; // so many must be bound
    void* const* variables = context.m_VariablePointers.data();
    int stepsLeft = 0; // before the next pause
    int returnDepth = 0;
    const Step* next; // after a pause
    float* top;       // for `next`
    int invalidInstruction = 0;
    float stack[EXPR_MAX_STACK];
    float temps[EXPR_MAX_TEMPS];
    const Step* returns[EXPR_MAX_STACK];

    Machine(CGenericExprEvalContext& context, size_t variableCount) : context(context), variableCount(variableCount) {}
};

enum class Source : uint8_t { Last, Stack, Constant, Variable };
union Input {
    int32_t number; // a place in the stack, or what the step says
    float constant;
    struct {
        uint16_t index;
        uint16_t component;
    } variable;
};

// Each step calls the next one, which costs a jump. `top` is where the values ended when the block began, which places
// in the stack are counted from. `last` is the last step's result: it is on the stack, too, but takes longer from
// there.
#define STEP                                                                                                           \
    [[maybe_unused]] const Step *step, [[maybe_unused]] Machine &m, [[maybe_unused]] float *top,                       \
        [[maybe_unused]] float last

struct Step {
    using Function = Outcome (*)(STEP);
    Function run;
    Input a, b;
    int32_t place; // where the result goes; in a block's last step, where the values end
};

// --- Inside a block ---

inline Outcome Next(STEP) { return step[1].run(step + 1, m, top, last); }

template <class T> T Read(const void* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <Source SOURCE> bool Get(Input input, const Machine& m, const float* top, float last, float& value) {
    if (SOURCE == Source::Last) return value = last, true;
    if (SOURCE == Source::Stack) return value = top[input.number], true;
    if (SOURCE == Source::Constant) return value = input.constant, true;
    const void* const variable = m.variables[input.variable.index];
    if (!variable) return false;
    value = Read<float>(static_cast<const float*>(variable) + input.variable.component);
    return true;
}

template <auto FUNCTION, Source A> Outcome Replace(STEP) {
    float a;
    if (!Get<A>(step->a, m, top, last, a)) return Outcome::NotBound;
    return Next(step, m, top, top[step->place] = FUNCTION(a));
}

template <auto FUNCTION, Source A, Source B> Outcome Combine(STEP) {
    float a, b;
    if (!Get<A>(step->a, m, top, last, a) || !Get<B>(step->b, m, top, last, b)) return Outcome::NotBound;
    return Next(step, m, top, top[step->place] = FUNCTION(a, b));
}

template <auto CONVERT> Outcome Load(STEP) {
    const void* const variable = m.variables[step->a.variable.index];
    if (!variable) return Outcome::NotBound;
    return Next(step, m, top, top[step->place] = CONVERT(variable));
}

template <auto CONVERT> Outcome Store(STEP) {
    void* const variable = m.variables[step->a.variable.index];
    if (!variable) return Outcome::NotBound;
    const auto value = CONVERT(top[step->place]);
    std::memcpy(variable, &value, sizeof value);
    return Next(step, m, top, last);
}

inline Outcome LoadTemp(STEP) { return Next(step, m, top, top[step->place] = m.temps[step->a.number]); }

inline Outcome StoreTemp(STEP) {
    m.temps[step->a.number] = top[step->place];
    return Next(step, m, top, last);
}

// --- From block to block. `a` tells how far a jump leads; the next block follows the last step of this one. ---

// A block's first step. It takes `a` values, and has at most `b` more than there were; `place` is the number of steps.
inline Outcome Enter(STEP) {
    const int depth = int(top - m.stack);
    if (depth < step->a.number) return Outcome::ValueMissing;
    if (depth + step->b.number > EXPR_MAX_STACK) return Outcome::TooManyValues;
    if ((m.stepsLeft -= step->place) < 0) return m.next = step, m.top = top, Outcome::Pause;
    return Next(step, m, top, last);
}

inline Outcome End(STEP) { return top + step->place > m.stack ? Outcome::Result : Outcome::NoResult; }

inline Outcome Jump(STEP) { return Enter(step + step->a.number, m, top + step->place, last); }

// Drops the value, unless it is to stay where the jump leads.
template <bool WANTED, bool KEEP> Outcome JumpIf(STEP) {
    top += step->place;
    return IsTrue(*top) == WANTED ? Enter(step + step->a.number, m, top + KEEP, last) : Enter(step + 1, m, top, last);
}

inline Outcome CallSubroutine(STEP) {
    if (m.returnDepth == EXPR_MAX_STACK) return Outcome::TooManyCalls;
    m.returns[m.returnDepth++] = step + 1;
    return Jump(step, m, top, last);
}

inline Outcome ReturnFromSubroutine(STEP) {
    if (m.returnDepth == 0) return Outcome::NoCall;
    return Enter(m.returns[--m.returnDepth], m, top + step->place, last);
}

inline Outcome CallFunction(STEP) {
    top += step->place;
    const auto& functions = m.context.m_FunctionSlots;
    const size_t index = size_t(step->a.number);
    if (index >= functions.size() || !functions[index].m_pFunction) return Outcome::NoFunction;
    const auto [function, count] = functions[index];
    if (count < 0 || top - m.stack < count) return Outcome::ValueMissing;
    if (count == 0 && top == std::end(m.stack)) return Outcome::TooManyValues;
    top -= count;
    *top = function(&m.context, top, count);
    // The function may have bound others.
    m.variables = m.context.m_VariablePointers.data();
    if (m.context.m_VariablePointers.size() < m.variableCount) return Outcome::NotBound;
    return Enter(step + 1, m, top + 1, last);
}

// Stands for what can't be decoded.
inline Outcome Damaged(STEP) {
    m.invalidInstruction = step->b.number;
    return Outcome(step->a.number);
}

#undef STEP

} // namespace GenericExpr

struct ExprSteps {
    std::vector<GenericExpr::Step> steps;
    size_t variableCount = 0;
    bool usesTemps = false;
};
