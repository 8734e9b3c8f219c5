/*
 * Appends opcodes with one-byte or two-byte operands straight to the caller's buffer. Two side
 * tables grow with the code: one has the offset of each label once it is bound, the other the
 * places where label numbers were written, so that a later pass can put offsets there. A label can
 * therefore be used before it is bound.
 */
#include "kfx/expressionprogram.h"

#include <algorithm>

namespace {

enum Opcode : uint8_t { OP_JUMP = 2, OP_BRANCH = 4, OP_VARIABLE = 8, OP_FIRST_OPERATOR = 10 };

// In the order of their opcodes.
constexpr std::string_view kOperators[] = {"||", "&&", "!", "==", "!=", ">", ">=", "<", "<=", "+", "-", "*", "/", "%"};

constexpr size_t kMaxVariables = 256; // an index is one byte

} // namespace

uint16_t ExpressionProgramWriter::NewLabel() {
    m_Labels.push_back(UNBOUND);
    return uint16_t(m_Labels.size() - 1);
}

void ExpressionProgramWriter::BindLabel(uint16_t label) { m_Labels[label] = uint32_t(m_Out.TellPut()); }

void ExpressionProgramWriter::EmitLabel(uint16_t label) {
    m_LabelOperands.push_back(uint32_t(m_Out.TellPut()));
    m_Out.PutUnsignedShort(label);
}

void ExpressionProgramWriter::EmitJump(uint16_t label) {
    m_Out.PutUnsignedChar(OP_JUMP);
    EmitLabel(label);
}

void ExpressionProgramWriter::EmitBranch(uint16_t trueLabel, uint16_t falseLabel) {
    m_Out.PutUnsignedChar(OP_BRANCH);
    EmitLabel(trueLabel);
    EmitLabel(falseLabel);
}

bool ExpressionProgramWriter::EmitOperator(std::string_view op) {
    const auto found = std::ranges::find(kOperators, op);
    if (found == std::end(kOperators)) return false;
    // "+" stands at index 9 and becomes opcode 19.
    m_Out.PutUnsignedChar(uint8_t(OP_FIRST_OPERATOR + (found - kOperators)));
    return true;
}

bool ExpressionProgramWriter::EmitVariable(std::string_view name) {
    const CUtlStringToken token(name);
    const size_t index = std::ranges::find(m_Variables, token) - m_Variables.begin();
    // An unknown name gets the table's size as its index, so only a 257th distinct name is
    // refused.
    if (index == kMaxVariables) return false;
    if (index == m_Variables.size()) m_Variables.push_back(token);
    m_Out.PutUnsignedChar(OP_VARIABLE);
    m_Out.PutUnsignedChar(uint8_t(index));
    return true;
}
