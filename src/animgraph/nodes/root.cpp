#include "animgraph/nodes/root.h"

#include "animgraph/updatecontext.h"

UPDATE_NODE_CLASS(CRootUpdateNode, CUnaryUpdateNode)

namespace {

class CResultPoseOperation final : public CPoseOperation {
public:
    FIELDS(CResultPoseOperation)
    END_FIELDS
    CResultPoseOperation(CPoseRecipe& recipe, CPoseHandle pose) : m_hPose(pose) { recipe.Use(pose); }
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        return context.GetWritablePose(m_hPose);
    }

private:
    CPoseHandle m_hPose;
};
CLASS(CResultPoseOperation, CPoseOperation)

} // namespace

void CRootUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    CUnaryUpdateNode::UpdatePose(context);
    const CPoseHandle pose = GetPoseHandle(context);
    if (!pose.IsValid()) return;
    // The character gets what the last operation makes. That isn't the child's pose when this is one of the graph's
    // file, or when another node has made a pose since then that only its feet are wanted of.
    const size_t count = context.GetPoseRecipe().GetSteps().size();
    const bool isLast = pose.m_eType == PoseType_t::POSETYPE_DYNAMIC && pose.m_nIndex + size_t(1) == count;
    if (!isLast) context.AddPoseOperation<CResultPoseOperation>(*this, pose);
}
