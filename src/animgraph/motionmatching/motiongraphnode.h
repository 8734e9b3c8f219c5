#pragma once
// Shows one motion graph at the parameters and the cycle that a tool sets. It never moves by itself.

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/updatecontext.h"

struct MotionGraphInstanceData_t {
    FIELDS(MotionGraphInstanceData_t)
    FIELD(float[kMaxMotionParameters], m_Parameters)
    FIELD(float, m_flCycle)
    END_FIELDS
};

class CMotionGraphUpdateNode final : public CLeafUpdateNode {
public:
    FIELDS(CMotionGraphUpdateNode)
    FIELD(CSmartPtr<CMotionGraph>, m_pMotionGraph)
    END_FIELDS

    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;
    MotionGraphInstanceData_t& GetData(CAnimUpdateContext& context) const { return context.Get(m_data); }

private:
    CAnimInstanceRecord<MotionGraphInstanceData_t> m_data;
};

class CMotionGraphPreviewNodeInstance final : public CAnimNodeInstanceBase, public IMotionGraphPreviewNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CMotionGraphPreviewNodeInstance)
    END_FIELDS

    // For the next update. Parameters beyond the fourth are ignored; those that aren't given stay.
    void SetPreviewValues(std::span<const float> parameters, float cycle) override;
};
