/*
 * Supplies an identity pose without needing any input pose. UpdatePose only registers the
 * operation; the pose itself is allocated and filled when that operation is executed.
 */
#include "animgraph/nodes/zeropose.h"

#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CZeroPoseUpdateNode, CLeafUpdateNode)

namespace {

class CZeroPosePoseOperation final : public CPoseOperation {
public:
    FIELDS(CZeroPosePoseOperation)
    END_FIELDS
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose = context.AllocatePose();
        pose->SetToIdentity();
        return pose;
    }
};
CLASS(CZeroPosePoseOperation, CPoseOperation)

} // namespace

void CZeroPoseUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context, context.AddPoseOperation<CZeroPosePoseOperation>(*this));
}
