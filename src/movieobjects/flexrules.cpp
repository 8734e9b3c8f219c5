/*
 * Computes the weights of delta states in two steps. Each rule sets its result, mostly from the
 * input weights of the CDmeFlexRules that lists it; that one then copies the results to the
 * target's weights, matching rules and states by name. Rules therefore have to run before their
 * owner, and the attribute lists show this: the rules' results are among the owner's inputs.
 */
#include "movieobjects/flexrules.h"

#include "movieobjects/elementlinks.h"
#include "movieobjects/expression.h"

#include <unordered_map>

ELEMENT_CLASS(CDmeFlexRuleBase, CDmeOperator)
ELEMENT_CLASS(CDmeFlexRulePassThrough, CDmeFlexRuleBase)
ELEMENT_CLASS(CDmeFlexRuleExpression, CDmeFlexRuleBase)
ELEMENT_CLASS(CDmeFlexRuleLocalVar, CDmeFlexRuleBase)
ELEMENT_CLASS(CDmeFlexRules, CDmeOperator)

// --- Rules ----------------------------------------------------------------------------------------------

const CDmeFlexRules* CDmeFlexRuleBase::GetOwnerRules() const {
    // A rule has no link to its owner, so it is found backwards, through the "deltaStates" array
    // that lists the rule.
    return FindReferrer<CDmeFlexRules>(*this, {.attribute = "deltaStates", .sameFileOnly = true});
}

void CDmeFlexRuleBase::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    if (const CDmeFlexRules* rules = GetOwnerRules()) attributes.push_back(rules->m_DeltaStateWeights.GetAttribute());
}

void CDmeFlexRuleBase::GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    attributes.push_back(m_flResult.GetAttribute());
}

void CDmeFlexRulePassThrough::Operate() {
    // Without an owner the last result stays.
    if (const CDmeFlexRules* rules = GetOwnerRules()) m_flResult = rules->GetInputWeight(GetName());
}

void CDmeFlexRuleExpression::Operate() {
    const CDmeFlexRules* rules = GetOwnerRules();
    // A state that the owner doesn't know counts as 0, and so does every name when there is no
    // owner.
    const std::optional<float> value = EvaluateExpression(
        m_Expr->String(), [&](std::string_view name) { return rules ? rules->GetInputWeight(name) : 0; });
    if (value) m_flResult = *value;
}

// --- CDmeFlexRules --------------------------------------------------------------------------------------

float CDmeFlexRules::GetInputWeight(std::string_view deltaState) const {
    // A rule and its weight have the same index. The first rule of that name decides, even if the
    // weights end before it: with three rules and two weights, the third gets 0. Only x is read.
    for (int i = 0; i < m_DeltaStates.Count(); ++i)
        if (const CDmeFlexRuleBase* rule = m_DeltaStates.GetElement(i); rule && rule->GetName() == deltaState)
            return i < m_DeltaStateWeights.Count() ? m_DeltaStateWeights[i].x : 0;
    return 0;
}

void CDmeFlexRules::Operate() {
    CDmElement* target = m_Target;
    if (!target) return;
    std::unordered_map<std::string_view, int> states;
    int index = 0;
    // The index also counts repeated names, so it stays the place in the target's array: for "a",
    // "b", "a", "c" the map holds a = 0, b = 1, c = 3.
    for (const DmElementHandle_t state : target->GetArray<DmElementHandle_t>("deltaStates"))
        states.emplace(g_pDataModel->GetElementName(state), index++); // the first of equal names
    CDmArrayRef<Vector2D> weights(target, "deltaStateWeights");
    for (int i = 0; i < m_DeltaStates.Count(); ++i) {
        const CDmeFlexRuleBase* rule = m_DeltaStates.GetElement(i);
        const auto state = rule ? states.find(rule->GetName()) : states.end();
        // Rules without a state of their name are passed over, as are states beyond the end of the
        // weights, which aren't extended here.
        if (state == states.end() || state->second >= weights.Count()) continue;
        // Left and right get the same weight.
        weights.Set(state->second, {rule->m_flResult, rule->m_flResult});
    }
}

void CDmeFlexRules::GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    attributes.push_back(m_DeltaStates.GetAttribute());
    attributes.push_back(m_DeltaStateWeights.GetAttribute());
    for (int i = 0; i < m_DeltaStates.Count(); ++i)
        if (CDmeFlexRuleBase* rule = m_DeltaStates.GetElement(i)) rule->GetOutputAttributes(attributes);
}

void CDmeFlexRules::GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) {
    const CDmElement* target = m_Target;
    CDmAttribute* weights = target ? target->GetAttribute("deltaStateWeights") : nullptr;
    if (weights) attributes.push_back(weights);
}
