/*
 * Hands the child's pose and the fixed settings to an IK operation, together with the target
 * position and rotation, which are read from graph parameters at update time.
 */
#include "animgraph/nodes/twoboneik.h"

#include "animgraph/nodes/children.h"

UPDATE_NODE_CLASS(CTwoBoneIKUpdateNode, CUnaryUpdateNode)

void CTwoBoneIKUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context,
                  context.AddPoseOperation<CTwoBoneIKPoseOperation>(
                      *this,
                      GetPoseOf(m_pChildNode, context),
                      m_opFixedData,
                      context.GetParameterValue(m_opFixedData.m_hPositionParam).Get<Vector>(),
                      context.GetParameterValue(m_opFixedData.m_hRotationParam).Get<Quaternion>()));
}
