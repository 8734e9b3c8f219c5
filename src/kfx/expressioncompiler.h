#pragma once
// Receives an expression of a shader file, piece by piece, and makes a program of it.
//
// The grammars kfxexpr (a shader's values) and compiletargetexpr (conditions for compile targets) read the text. Others
// reach them through kfxexprLexerNew, kfxexprParserNew and so on. Their user pointer is the compiler:
//
//     Recognizer run(text, "expression", kfxexprLexerNew, kfxexprParserNew);
//     run.parser->pParser->rec->state->userp = &compiler;
//     run.parser->program(run.parser.get());
//
// Operands come before their operators. The expression is good when ReportError wasn't called and the recognizer
// counted no errors.

#include "kfx/expressionprogram.h"

class CExpressionCompiler {
public:
    CExpressionCompiler() = default;
    CExpressionCompiler(const CExpressionCompiler&) = delete;
    virtual ~CExpressionCompiler() = default;

    // The program is complete, and jumps still hold the numbers of their labels.
    virtual void Finish() = 0;

    // False refuses the piece, and m_LastError says why.
    virtual bool EmitIdentifier(TextView name) = 0;
    virtual bool EmitExists(TextView name) = 0; // whether there is such an identifier
    virtual bool EmitFunctionCall(TextView name, int32_t argumentCount) = 0;
    virtual bool EmitIntConstant(int32_t value) = 0;
    virtual bool EmitFloatConstant(float value) = 0;
    virtual bool EmitBoolConstant(bool value) = 0;
    virtual bool EmitMemberAccess(TextView member) = 0;

    virtual void ReportError(TextView message) = 0;

    CUtlBuffer m_Code; // binary, or a text of decimal numbers
    ExpressionProgramWriter m_Program{m_Code};
    std::string m_ContextName; // what is being compiled, if messages name it elsewhere
    std::string m_LastError;
};
