/*
 * Records one pose operation with the node's fixed settings at each pose update, and keeps its
 * handle as the result.
 */
#include "animgraph/nodes/skeletalinput.h"

#include "animgraph/poses/skeletalinput.h"
#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CSkeletalInputUpdateNode, CLeafUpdateNode)

void CSkeletalInputUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context, context.AddPoseOperation<CSkeletalInputPoseOperation>(*this, m_fixedOpData));
}
