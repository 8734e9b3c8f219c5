#pragma once
// Formulas of expression operators and flex rules over the values that an element knows by name.

#include "operatorexpression/operatorexpression.h"

// Nothing when the text is no formula.
template <class GetVariable> std::optional<float> EvaluateExpression(TextView text, GetVariable getVariable) {
    COperatorExpression expression(text);
    for (const CUtlString& name : expression.GetVariableNames()) expression.SetVariable(name, getVariable(name));
    return expression.Evaluate();
}
