#include "animgraph/nodes/bindpose.h"

#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CBindPoseUpdateNode, CLeafUpdateNode)

namespace {

class CBindPosePoseOperation final : public CPoseOperation {
public:
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override { return context.AllocateBindPose(); }
};

} // namespace

void CBindPoseUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context, context.AddPoseOperation<CBindPosePoseOperation>(*this));
}
