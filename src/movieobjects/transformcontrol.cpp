/*
 * Finds the node that a control moves by following its position channel, or its orientation
 * channel when there is no other, to a transform.
 */
#include "movieobjects/transformcontrol.h"

#include "movieobjects/channel.h"
#include "movieobjects/dag.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/rigconstraint.h"

ELEMENT_CLASS(CDmeTransformControl, CDmElement)

CDmeDag* CDmeTransformControl::GetControlledDag() const {
    const CDmeChannel* channel = m_PositionChannel ? m_PositionChannel : m_OrientationChannel;
    CDmElement* target = channel ? channel->m_ToElement.Get() : nullptr;
    const auto* transform = ElementCast<CDmeTransform>(target);
    // A channel may feed a constraint slave, whose target then supplies the transform.
    if (const auto* slave = ElementCast<CDmeConstraintSlave>(target))
        if (const CDmeDag* dag = slave->m_Target) transform = dag->m_Transform;
    return transform ? transform->GetDag() : nullptr;
}
