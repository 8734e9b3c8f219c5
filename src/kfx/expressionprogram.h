#pragma once
// Writes the small programs that shader files hold for their conditions.
//
// An operator follows its operands. For `a ? b : c`:
//
//     program.EmitVariable("a");
//     uint16_t ifTrue = program.NewLabel(), ifFalse = program.NewLabel(), end = program.NewLabel();
//     program.EmitBranch(ifTrue, ifFalse);
//     program.BindLabel(ifTrue), program.EmitVariable("b"), program.EmitJump(end);
//     program.BindLabel(ifFalse), program.EmitVariable("c");
//     program.BindLabel(end);
//
// Jumps hold the numbers of their labels. Whoever finishes the program puts the labels' offsets in their place.

#include "morv0/buffer.h"
#include "morv0/stringtoken.h"

#include <string_view>
#include <vector>

class ExpressionProgramWriter {
public:
    static constexpr uint32_t UNBOUND = uint32_t(-1);

    explicit ExpressionProgramWriter(CUtlBuffer& out) : m_Out(out) {}

    uint16_t NewLabel();
    void BindLabel(uint16_t label); // here

    void EmitJump(uint16_t label);
    void EmitBranch(uint16_t trueLabel, uint16_t falseLabel);
    // "||", "+" and so on. Any other text writes nothing and gives false.
    bool EmitOperator(std::string_view op);
    // Variables are numbered in the order of their first use, whatever their letter case. False for one too many.
    bool EmitVariable(std::string_view name);

    const std::vector<uint32_t>& GetLabels() const { return m_Labels; }               // their offsets, or UNBOUND
    const std::vector<uint32_t>& GetLabelOperands() const { return m_LabelOperands; } // where labels are used
    const std::vector<CUtlStringToken>& GetVariables() const { return m_Variables; }

private:
    void EmitLabel(uint16_t label);

    CUtlBuffer& m_Out;
    std::vector<uint32_t> m_Labels;
    std::vector<uint32_t> m_LabelOperands;
    std::vector<CUtlStringToken> m_Variables;
};
