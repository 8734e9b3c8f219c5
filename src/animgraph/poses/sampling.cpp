/*
 * Fills poses from the model's sequences. RecordSequence stores a sequence and its wrapped cycle
 * in an operation during the update; when that is executed, it allocates a pose and has
 * SampleSequence fill it.
 */
#include "animgraph/poses/sampling.h"

#include "animgraph/bonesetup/bonesetup.h"

REFLECTED_CLASS(CFetchCyclePoseOperation, CPoseOperation)
REFLECTED_CLASS(CSingleFramePoseOperation, CPoseOperation)

void SampleSequence(CPoseEvaluationContext& context, CAnimPose& pose, int sequence, float cycle) {
    // The bind pose goes in first, so that a missing model or an invalid sequence still leaves a
    // complete pose.
    pose.SetToBindPose();
    const CModel* model = context.GetModel();
    if (!model || !model->IsValidSequence(sequence)) return;
    const std::span<float> morphs = context.AreMorphsWanted() ? pose.WriteMorphWeights() : std::span<float>();
    SampleSequence(*model, sequence, cycle, pose.WriteLocalTransforms(), morphs);
}

CSmartPtr<CAnimPose> CFetchCyclePoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.AllocatePose();
    SampleSequence(context, *pose, m_hSequence, m_flCycle);
    return pose;
}

CPoseHandle RecordSequence(CAnimUpdateContext& context, const CAnimUpdateNodeBase& node, int sequence,
                           const CycleStep& step) {
    // A sequence of -1 adds no layer, but the operation is recorded all the same, so the caller
    // gets a handle either way.
    if (sequence != -1) context.AddSequenceLayer(sequence, step);
    return context.AddPoseOperation<CFetchCyclePoseOperation>(node, sequence, WrapCycle(step.to));
}

CUtlString GetSequenceLabel(const CAnimUpdateContext& context, int sequence) {
    const CModel* model = context.GetModel();
    const char* name = model ? model->GetSequence(sequence).GetName() : "";
    return *name ? name : "<unknown>";
}
