#pragma once
// Cells that give a value.

#include "genericexpr/syntaxtree.h"
#include "pulse/cells/cell.h"

// Computes a value from registers: "x > 0 ? x : 0".
class CPulseCell_Value_Expression : public CPulseCell_BaseValue {
    FIELDS(CPulseCell_Value_Expression)
    FIELD(CUtlString, m_ExprText)
    FIELD(KeyValues3, m_varRegisters) // a table: the register of each variable, in the order of the expression
    END_FIELDS

    // These are the words of graph dumps, which leave the expression out.
    CUtlString GetDescription() const override { return "Expr: [ TODO ] --> expression_value"; }
    const KeyValues3& GetReadRegisters() const override { return m_varRegisters; }
    void Prepare() override; // reads the expression
    KeyValues3 Eval(PulseCall_t& call) const;

private:
    CGenericExprParseTree m_Expression;
};

class CPulseCell_Value_RandomInt : public CPulseCell_BaseValue {
    FIELDS(CPulseCell_Value_RandomInt)
    END_FIELDS

    int32_t Eval(PulseCall_t& call, int32_t min, int32_t max) const;
};

class CPulseCell_Value_TestValue50 : public CPulseCell_BaseValue {
    FIELDS(CPulseCell_Value_TestValue50)
    END_FIELDS

    int32_t Eval(PulseCall_t&) const { return 50; }
};
