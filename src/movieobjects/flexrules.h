#pragma once
// Rules that compute the weights of a mesh's delta states.
//
// CDmeFlexRules holds a rule and an input weight for each delta state. A rule drives the state that has its name.

#include "movieobjects/operator.h"

class CDmeFlexRules;

class CDmeFlexRuleBase : public CDmeOperator {
    FIELDS(CDmeFlexRuleBase)
    FIELD(CDmMemberVar<float>, m_flResult, 0, .key = "result")
    END_FIELDS

    void Operate() override {} // the result stays as it was set
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;

protected:
    const CDmeFlexRules* GetOwnerRules() const; // in the same file; null when there are none
};

// The input weight of its own state.
class CDmeFlexRulePassThrough : public CDmeFlexRuleBase {
    FIELDS(CDmeFlexRulePassThrough)
    END_FIELDS
    void Operate() override;
};

// A formula of the states' input weights, by name. The result stays when it is none.
class CDmeFlexRuleExpression : public CDmeFlexRuleBase {
    FIELDS(CDmeFlexRuleExpression)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Expr, {}, .key = "expr")
    END_FIELDS
    void Operate() override;
};

class CDmeFlexRuleLocalVar : public CDmeFlexRuleBase {
    FIELDS(CDmeFlexRuleLocalVar)
    END_FIELDS
};

class CDmeFlexRules : public CDmeOperator {
    FIELDS(CDmeFlexRules)
    FIELD(CDmMemberElementArray<CDmeFlexRuleBase>, m_DeltaStates, {}, .key = "deltaStates")
    FIELD(CDmMemberArray<Vector2D>, m_DeltaStateWeights, {}, .key = "deltaStateWeights")
    FIELD(CDmMemberElement<>, m_Target, {}, .key = "target") // a mesh, or whatever has delta states and weights
    END_FIELDS

    float GetInputWeight(std::string_view deltaState) const; // 0 when there is none of that very name

    void Operate() override;
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
};
