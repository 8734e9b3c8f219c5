/*
 * Hands out a cached pose as it is, runs its actions at each update that evaluates logic, and
 * samples the feet from the animation.
 */
#include "animgraph/nodes/singleframe.h"

#include "animgraph/movement/sequencemotion.h"
#include "animgraph/updatecontext.h"
#include "modeldata/model.h"

UPDATE_NODE_CLASS(CSingleFrameUpdateNode, CLeafUpdateNode)

void CSingleFrameUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    if (ShouldEvaluateLogic(context)) ExecuteActions(m_actions, context);
}

void CSingleFrameUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                           CFootMotionArray& feet) const {
    const CModel* model = context.GetModel();
    // Both ends of the step are m_flCycle, so no time passes in the animation between them.
    if (model && m_hSequence != -1)
        SampleFeet(model->GetSequence(m_hSequence), feet, root, {m_flCycle, m_flCycle}, GetDuration(context), false);
}
