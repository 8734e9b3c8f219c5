#pragma once
// Poses that come from the model's animations, or from the graph's file.

#include "animgraph/updatecontext.h"

// The bind pose for an animation that the model doesn't have.
void SampleSequence(CPoseEvaluationContext& context, CAnimPose& pose, int sequence, float cycle);

class CFetchCyclePoseOperation final : public CPoseOperation {
public:
    FIELDS(CFetchCyclePoseOperation)
    FIELD(int32_t, m_hSequence, -1, .published = "hsequence")
    FIELD(float, m_flCycle, 0, .published = "cycle")
    END_FIELDS
    CFetchCyclePoseOperation(int sequence, float cycle) : m_hSequence(sequence), m_flCycle(cycle) {}
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;
};

// For the UpdatePose of a node that plays an animation: who watches the graph sees it too.
CPoseHandle RecordSequence(CAnimUpdateContext& context, const CAnimUpdateNodeBase& node, int sequence,
                           const CycleStep& step);

// A pose of the graph's file, as the result of an operation.
class CSingleFramePoseOperation final : public CPoseOperation {
public:
    FIELDS(CSingleFramePoseOperation)
    END_FIELDS
    explicit CSingleFramePoseOperation(CPoseHandle pose) : m_hPose(pose) {}
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        return context.GetWritablePose({m_hPose.m_nIndex, PoseType_t::POSETYPE_STATIC});
    }

private:
    CPoseHandle m_hPose;
};

// For tools: the name of an animation of the model.
CUtlString GetSequenceLabel(const CAnimUpdateContext& context, int sequence);
