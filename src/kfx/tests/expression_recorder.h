/*
 * Stands in for a real expression compiler in tests of the grammars. Compile connects a lexer and
 * a parser to this object and runs them; the parser's calls arrive in the overrides, which write
 * pieces into the same buffer as the codes of the base class. The resulting text therefore shows
 * both in the order they came.
 */
#pragma once
// Compiles an expression into a text that shows what its grammar called.

#include "common/recognizer.h"
#include "kfx/expressioncompiler.h"

#include <string>
#include <vector>

// Codes and labels are numbers as the program has them; pieces of the expression stand in brackets.
class ExpressionRecorder : public CExpressionCompiler {
public:
    // As a text buffer it takes numbers as digits, which can be read next to the pieces in
    // brackets.
    ExpressionRecorder() { m_Code.SetBufferType(true, false); }

    template <class Lexer, class Parser>
    std::string Compile(const std::string& text, Lexer* (*newLexer)(pANTLR3_INPUT_STREAM),
                        Parser* (*newParser)(pANTLR3_COMMON_TOKEN_STREAM)) {
        Recognizer run(text, "expression", newLexer, newParser);
        // The grammar's actions find their compiler through this pointer, so it must be set before
        // the parser runs.
        run.parser->pParser->rec->state->userp = this;
        run.parser->program(run.parser.get());
        // Copied because the recognizer and its counters are gone when the function returns.
        lexerErrors = run.lexer->pLexer->rec->state->errorCount;
        parserErrors = run.parser->pParser->rec->state->errorCount;
        return std::string(m_Code.View());
    }

    std::vector<std::string> messages;
    uint32_t lexerErrors = 0, parserErrors = 0;

private:
    void Finish() override { Put("finish"); }
    bool EmitIdentifier(TextView name) override { return Put(name); }
    bool EmitExists(TextView name) override { return Put("exists", name); }
    bool EmitFunctionCall(TextView name, int32_t count) override { return Put(name, std::to_string(count)); }
    bool EmitIntConstant(int32_t value) override { return Put(std::to_string(value)); }
    bool EmitFloatConstant(float value) override { return Put(NumberToString(value), "float"); }
    bool EmitBoolConstant(bool value) override { return Put(value ? "true" : "false"); }
    bool EmitMemberAccess(TextView member) override { return Put("member", member); }
    void ReportError(TextView message) override { messages.emplace_back(message); }

    // Refuses what is called "bad".
    bool Put(TextView a, TextView b = "") {
        const std::string piece = std::string(a) + (b.empty() ? "" : " ") + std::string(b);
        m_Code.Printf("[%s]", piece.c_str());
        // The piece is already written when it is refused, so a refused name still shows in the
        // text.
        return piece.find("bad") == std::string::npos;
    }
};
