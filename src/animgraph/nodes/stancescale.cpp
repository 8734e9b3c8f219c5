/*
 * Multiplies the stance positions of the child's feet by a parameter. With a scale of 1.5, feet at
 * 10 and -10 to the sides come to stand at 15 and -15.
 */
#include "animgraph/nodes/stancescale.h"

#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CStanceScaleUpdateNode, CUnaryUpdateNode)

void CStanceScaleUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                           CFootMotionArray& feet) const {
    CUnaryUpdateNode::GetFootMotion(context, root, feet);
    if (!m_hParam.IsValid()) return;
    const float scale = context.GetParameterValue(m_hParam).Get<float>();
    for (CFootMotionState& foot : feet.Feet()) {
        // Both stances need the same scale, or a foot would step from a widened stance back into a
        // plain one.
        foot.m_vStancePosition *= scale;
        foot.m_vNextStancePosition *= scale;
    }
}
