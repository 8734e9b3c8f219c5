#include "animgraph/poses/sampling.h"

void SampleSequence(CPoseEvaluationContext& context, CAnimPose& pose, int sequence, float cycle) {
    const CModel* model = context.GetModel();
    pose.SetToBindPose(); // for bones and morphs that the animation leaves alone
    if (!model || !model->IsValidSequence(sequence)) return;
    const std::span<float> morphs = context.AreMorphsWanted() ? pose.WriteMorphWeights() : std::span<float>();
    if (!model->GetSequence(sequence).Sample(*model, cycle, pose.WriteLocalTransforms(), morphs)) pose.SetToBindPose();
}

CSmartPtr<CAnimPose> CFetchCyclePoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.AllocatePose();
    SampleSequence(context, *pose, m_nSequence, m_flCycle);
    return pose;
}

CPoseHandle RecordSequence(CAnimUpdateContext& context, const CAnimUpdateNodeBase& node, int sequence, float cycle,
                           float previousCycle) {
    if (sequence != -1) context.AddSequenceLayer(sequence, cycle, previousCycle);
    return context.AddPoseOperation<CFetchCyclePoseOperation>(node, sequence, cycle);
}
