#include "movieobjects/expressionoperator.h"

#include "morv0/logging.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/expression.h"

ELEMENT_CLASS(CDmeExpressionOperator, CDmeOperator)

void CDmeExpressionOperator::Operate() {
    const std::optional<float> value = EvaluateExpression(m_Expr->String(), [&](std::string_view name) {
        const CDmAttribute* variable = name == "result" ? nullptr : GetAttribute(name);
        return variable && variable->GetType() == DmAttributeType_t::Float ? variable->GetValue<float>() : 0;
    });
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
