/*
 * Writes the facing mode into the movement component's data, which other nodes can write too.
 * Nothing here puts the old mode back afterwards.
 */
#include "animgraph/nodes/setfacing.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CSetFacingUpdateNode, CUnaryUpdateNode)

void CSetFacingUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    if (context.IsWaning()) return; // what blends in decides
    if (const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>())
        movement->GetData(context).m_eFacingMode = m_facingMode;
}

void CSetFacingUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    // Without m_bResetChild the child plays on from where it was.
    if (m_pChildNode && m_bResetChild) m_pChildNode->Reset(context, startCycle);
}
