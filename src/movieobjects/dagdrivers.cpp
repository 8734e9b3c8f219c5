// What moves a node: the channels and operators that write its transform.

#include "movieobjects/channel.h"
#include "movieobjects/dag.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/rigconstraint.h"
#include "movieobjects/transformcontrol.h"

#include <unordered_set>

// Channels that refer to the node's transform come first, then those that refer to a constraint
// slave of the node. One channel may be listed several times.
CUtlVector<CDmeChannel*> CDmeDag::FindDrivingChannels() const {
    CUtlVector<CDmeChannel*> channels;
    if (const CDmeTransform* transform = m_Transform) channels = FindReferrers<CDmeChannel>(*transform);
    for (const CDmeConstraintSlave* slave : FindReferrers<CDmeConstraintSlave>(*this))
        for (CDmeChannel* channel : FindReferrers<CDmeChannel>(*slave)) channels.push_back(channel);
    return channels;
}

CDmeTransformControl* CDmeDag::FindTransformControl() const {
    // The order above decides: a control behind a channel of the transform wins over one behind a
    // slave.
    for (const CDmeChannel* channel : FindDrivingChannels())
        if (auto* control = ElementCast<CDmeTransformControl>(channel->m_FromElement)) return control;
    return nullptr;
}

struct GatheredNodes {
    std::unordered_set<const CDmeDag*> nodes;
};

void CDmeDag::GatherOperators(CUtlVector<CDmeOperator*>& operators) const {
    // The turn ends circles that lead back to this node; the shared set, which lives as long as
    // the outermost call, stops a second visit by another way, as when the parent is also the
    // override parent.
    const CTurn turn(m_bIsInTurn);
    const CSharedInCall<GatheredNodes> gathered;
    if (!turn || !gathered.Get()->nodes.insert(this).second) return;
    // Ancestors go first, so their operators are appended before those of this node.
    if (const CDmeDag* other = GetOverrideParent()) other->GatherOperators(operators);
    if (const CDmeDag* parent = GetParent()) parent->GatherOperators(operators);
    if (const CDmeTransform* transform = m_Transform) CDmeOperator::GatherOperatorsReferencing(*transform, operators);
    for (const CDmeConstraintSlave* slave : FindReferrers<CDmeConstraintSlave>(*this))
        if (auto* constraint = FindReferrer<CDmeRigBaseConstraintOperator>(*slave))
            constraint->GatherWithInputs(operators);
}
