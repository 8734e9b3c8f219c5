/*
 * Passes the value of a parameter to the child as its playback speed and converts the child's
 * times to match. Without a valid parameter the child is neither updated nor asked for a pose.
 */
#include "animgraph/nodes/speedscale.h"

#include "animgraph/updatecontext.h"

#include <cmath>

UPDATE_NODE_CLASS(CSpeedScaleUpdateNode, CUnaryUpdateNode)

float CSpeedScaleUpdateNode::GetScale(CAnimUpdateContext& context) const {
    return context.GetParameterValue(m_paramIndex).Get<float>();
}

void CSpeedScaleUpdateNode::Update(CAnimUpdateContext& context) const {
    if (m_paramIndex.IsValid()) context.UpdateChild(m_pChildNode, 1, GetScale(context));
}
void CSpeedScaleUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    if (m_paramIndex.IsValid()) CUnaryUpdateNode::UpdatePose(context);
}

float CSpeedScaleUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    const float duration = CUnaryUpdateNode::GetDuration(context);
    if (!m_pChildNode || !m_paramIndex.IsValid()) return duration;
    // The sign only sets the direction, so a child of 2 seconds lasts 1 second at scale -2 and 4
    // at 0.5. Zero and NaN both fail the comparison below and give FLT_MAX, with no division.
    const float scale = std::abs(GetScale(context));
    return scale > 0 ? duration / scale : FLT_MAX;
}
float CSpeedScaleUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    const float scale = GetScale(context);
    return m_pChildNode && (scale < 0 || scale > 0) ? m_pChildNode->GetTimeRemaining(context) / scale : FLT_MAX;
}
