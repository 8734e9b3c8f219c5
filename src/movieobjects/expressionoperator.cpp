/*
 * Evaluates a formula with the operator's own float attributes as variables and stores the number
 * in m_flResult. Variables are looked up at each run, so attributes added later count too. The
 * result is neither a variable nor an input, or the operator would depend on its own output.
 */
#include "movieobjects/expressionoperator.h"

#include "morv0/logging.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/expression.h"

ELEMENT_CLASS(CDmeExpressionOperator, CDmeOperator)

void CDmeExpressionOperator::Operate() {
    const std::optional<float> value = EvaluateExpression(m_Expr->String(), [&](std::string_view name) {
        // Case doesn't matter, and a name without an attribute counts as 0: "a + b" with only a =
        // 2 gives 2.
        for (CDmAttribute* variable = FirstAttribute(); variable; variable = variable->NextAttribute())
            if (variable->GetType() == DmAttributeType_t::Float && variable != m_flResult.GetAttribute() &&
                K_stricmp_fast(variable->GetName(), name) == 0)
                return variable->GetValue<float>();
        return 0.0f;
    });
    // Remembers the formula it warned about, so a bad one isn't reported again at each run.
    if (!value && m_Expr->IsValid() && m_ReportedExpr != m_Expr) {
        Warning("The expression \"%.200s\" of '%s' can't be evaluated\n", m_Expr->String(), GetName());
        m_ReportedExpr = m_Expr;
    }
    m_flResult = value.value_or(0);
    if (m_bSpewResult) Msg("%s = '%f'\n", GetName(), m_flResult.Get());
}

void CDmeExpressionOperator::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    for (CDmAttribute* attribute = FirstAttribute(); attribute; attribute = attribute->NextAttribute())
        if (attribute->GetType() == DmAttributeType_t::Float && attribute != m_flResult.GetAttribute())
            attributes.push_back(attribute);
    attributes.push_back(m_Expr.GetAttribute());
}

void CDmeExpressionOperator::GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    attributes.push_back(m_flResult.GetAttribute());
}
