/*
 * Resets the child to the wanted cycle ahead of its update, whenever this node evaluates logic.
 */
#include "animgraph/nodes/cyclecontrol.h"

#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CCycleControlUpdateNode, CUnaryUpdateNode)

void CCycleControlUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    if (m_pChildNode && ShouldEvaluateLogic(context)) m_pChildNode->Reset(context, GetCycle(context));
}

void CCycleControlUpdateNode::Update(CAnimUpdateContext& context) const { context.UpdateChild(m_pChildNode, 1, 0); }

float CCycleControlUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const float value = context.GetFloatValue(m_valueSource, m_paramIndex);
    // Exactly 1 stays 1, so the end can be shown; 2.25 becomes 0.25, and negative values pass
    // unchanged.
    return value > 1 ? value - std::trunc(value) : value;
}
