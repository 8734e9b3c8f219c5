#pragma once
// An operator that computes a number from a formula. Its variables are the float attributes that users add to it.

#include "movieobjects/operator.h"

class CDmeExpressionOperator : public CDmeOperator {
    FIELDS(CDmeExpressionOperator)
    FIELD(CDmMemberVar<float>, m_flResult, 0, .key = "result") // 0 when the text is no formula
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Expr, {}, .key = "expr")
    FIELD(CDmMemberVar<bool>, m_bSpewResult, false, .key = "spewresult") // prints each result
    END_FIELDS

    void Operate() override;
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;

private:
    CUtlSymbolLarge m_ReportedExpr; // the last one that was no formula
};
