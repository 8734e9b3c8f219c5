/*
 * Supplies the helpers that turn grammar actions into program code and recognizer errors into
 * messages. Operands are already written when EmitNegate or Choice::Begin is called, and a Choice
 * then runs through Begin, the first part, EndFirst, BeginSecond, the second part and End. Errors
 * travel through the recognizer's exception, which RaiseError fills and DisplayExpressionError
 * formats for the compiler.
 */
#include "kfx/expressions/actions.h"

#include "morv0/parse.h"

namespace {

enum Opcode : uint8_t { OP_END = 0, OP_NEGATE = 24 };

} // namespace

void EmitEnd(CExpressionCompiler& compiler) {
    constexpr size_t kMaxLabels = 1 << 16; // the program numbers them in two bytes
    // Numbers 0 to 65535 fit, so 65536 labels are still good; one more would wrap to 0.
    if (compiler.m_Program.GetLabels().size() > kMaxLabels)
        compiler.ReportError("The expression has too many conditions");
    compiler.m_Code.PutUnsignedChar(OP_END);
    compiler.Finish();
}

void EmitNegate(CExpressionCompiler& compiler) { compiler.m_Code.PutUnsignedChar(OP_NEGATE); }

void EmitAssignment(CExpressionCompiler& compiler, TextView variable) {
    if (!compiler.m_Program.EmitVariable(variable)) compiler.ReportError("The expression has too many variables");
}

int32_t HexValue(TextView text) {
    // Unsigned, so that "ffffffff" can be read and returned as -1.
    uint32_t value = 0;
    K_sscanf(text.data(), "%x", &value);
    return int32_t(value);
}

void Choice::Begin(CExpressionCompiler& compiler, bool when) {
    m_pCompiler = &compiler;
    ExpressionProgramWriter& program = compiler.m_Program;
    const uint16_t first = program.NewLabel();
    m_nSecond = program.NewLabel();
    m_nEnd = program.NewLabel();
    program.EmitBranch(when ? first : m_nSecond, when ? m_nSecond : first);
    program.BindLabel(first);
}

// For `a || b`, `result` is true: a true `a` yields the constant and jumps to the end, otherwise
// `b` runs. The caller writes `b` and then calls End.
void Choice::BeginShortCircuit(CExpressionCompiler& compiler, bool result) {
    Begin(compiler, result);
    compiler.EmitBoolConstant(result);
    EndFirst();
    BeginSecond();
}

void RaiseError(pANTLR3_BASE_RECOGNIZER recognizer, pANTLR3_COMMON_TOKEN token, const char* message) {
    recognizer->exConstruct(recognizer);
    ANTLR3_EXCEPTION& error = *recognizer->state->exception;
    error.line = token->getLine(token);
    error.charPositionInLine = token->getCharPositionInLine(token);
    // Only the pointer is kept, so the text must live until the error is displayed.
    error.message = error.custom = const_cast<char*>(message);
}

void DisplayExpressionError(pANTLR3_BASE_RECOGNIZER recognizer, pANTLR3_UINT8* tokenNames) {
    CExpressionCompiler& compiler = *static_cast<CExpressionCompiler*>(recognizer->state->userp);
    const ANTLR3_EXCEPTION& error = *recognizer->state->exception;
    CBufferString message;
    message.Format("%s[line %d:%d] ",
                   compiler.m_ContextName.empty() ? "Expression Parser - " : "",
                   int(error.line),
                   error.charPositionInLine + 1);
    if (error.type == ANTLR3_UNWANTED_TOKEN_EXCEPTION || error.type == ANTLR3_MISSING_TOKEN_EXCEPTION) {
        // The type of the end token is no index into tokenNames.
        const bool isEnd = error.expecting == ANTLR3_TOKEN_EOF;
        message.AppendFormat("Expecting %s", isEnd ? "???" : reinterpret_cast<char*>(tokenNames[error.expecting]));
    } else if (error.custom) {
        message.Append(static_cast<const char*>(error.custom));
    } else {
        const bool hasNoRule = error.type == ANTLR3_NO_VIABLE_ALT_EXCEPTION;
        message.Append(hasNoRule ? "Mismatched Token Exception" : "Recognition Exception: Unexpected token");
    }
    compiler.ReportError(message);
}
