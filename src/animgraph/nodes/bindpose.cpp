/*
 * Records an operation without inputs, so the node needs neither children nor instance data. The
 * pose itself is allocated only when the operation is executed with an evaluation context.
 */
#include "animgraph/nodes/bindpose.h"

#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CBindPoseUpdateNode, CLeafUpdateNode)

namespace {

class CBindPosePoseOperation final : public CPoseOperation {
public:
    FIELDS(CBindPosePoseOperation)
    END_FIELDS
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override { return context.AllocateBindPose(); }
};
CLASS(CBindPosePoseOperation, CPoseOperation)

} // namespace

void CBindPoseUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context, context.AddPoseOperation<CBindPosePoseOperation>(*this));
}
