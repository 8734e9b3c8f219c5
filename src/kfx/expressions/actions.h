#pragma once
// What the grammars' actions write a program with.

#include "common/recognizer.h"
#include "kfx/expressioncompiler.h"

template <class Context> CExpressionCompiler& Compiler(Context* context) {
    return *static_cast<CExpressionCompiler*>(context->pParser->rec->state->userp);
}
template <class Context> ExpressionProgramWriter& Program(Context* context) { return Compiler(context).m_Program; }

void EmitEnd(CExpressionCompiler& compiler);
void EmitNegate(CExpressionCompiler& compiler);
void EmitAssignment(CExpressionCompiler& compiler, TextView variable);
int32_t HexValue(TextView text);

// Code of which only one of two parts runs, depending on the value before it.
class Choice {
public:
    // The first part follows, which runs when the value is `when`.
    void Begin(CExpressionCompiler& compiler, bool when);
    void EndFirst() { m_pCompiler->m_Program.EmitJump(m_nEnd); }
    void BeginSecond() { m_pCompiler->m_Program.BindLabel(m_nSecond); }
    void End() { m_pCompiler->m_Program.BindLabel(m_nEnd); }

    // "||" and "&&": the value itself is the result, or the second part is.
    void BeginShortCircuit(CExpressionCompiler& compiler, bool result);

private:
    CExpressionCompiler* m_pCompiler;
    uint16_t m_nSecond, m_nEnd;
};

// --- Errors ---

// The rule that calls it ends with this error.
void RaiseError(pANTLR3_BASE_RECOGNIZER recognizer, pANTLR3_COMMON_TOKEN token, const char* message);

// False, and an error at the token, for what the compiler refused.
template <class Context> bool Accept(Context* context, pANTLR3_COMMON_TOKEN token, bool isAccepted) {
    if (!isAccepted) RaiseError(context->pParser->rec, token, Compiler(context).m_LastError.c_str());
    return isAccepted;
}

// The parser recurses for each parenthesis, about twelve rules deep, and for each prefix.
template <class Context> bool CheckNesting(Context* context) {
    constexpr ANTLR3_UINT32 kMaxRules = 500 * 12;
    const pANTLR3_BASE_RECOGNIZER recognizer = context->pParser->rec;
    if (recognizer->state->following->size(recognizer->state->following) <= kMaxRules) return true;
    const pANTLR3_TOKEN_STREAM tokens = context->pParser->tstream;
    RaiseError(recognizer, tokens->_LT(tokens, 1), "The expression is nested too deeply");
    return false;
}

// Hands the recognizer's error to the compiler.
void DisplayExpressionError(pANTLR3_BASE_RECOGNIZER recognizer, pANTLR3_UINT8* tokenNames);
