#pragma once
// Shows an animation at the cycle that a value gives.

#include "animgraph/cycles.h"
#include "animgraph/inodes.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/tags/tags.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"
#include "modeldata/sequence.h"

struct CycleClipInstanceData {
    FIELDS(CycleClipInstanceData)
    FIELD(CAnimNetVar<float>, m_flCycle)
    FIELD(CAnimNetVar<float>, m_flPrevCycle)
    FIELD(float, m_flRate)     // cycles a second in this update,
    FIELD(float, m_flPrevRate) // and in the one before
    END_FIELDS
    CycleStep GetStep() const { return {m_flPrevCycle, m_flCycle}; } // it goes back instead of round
    float GetSteadyRate() const;                                     // a value that jumps doesn't count
};

class CCycleControlClipUpdateNode : public CLeafUpdateNode, public IAnimVarBindingAdditionalContextLabelHelper {
public:
    FIELDS(CCycleControlClipUpdateNode)
    FIELD(CUtlVector<TagSpan_t>, m_tags)
    FIELD(int32_t, m_hSequence, -1)
    FIELD(float, m_duration) // seconds
    FIELD(AnimValueSource, m_valueSource, AnimValueSource::Parameter)
    FIELD(CAnimParamHandle, m_paramIndex)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    CUtlString GetAdditionalContextLabel(const CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float) const override; // always from now
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float) const override;

private:
    const ISequence* GetSequence(const CAnimUpdateContext& context) const; // null when the model has none

    CAnimInstanceRecord<CycleClipInstanceData> m_data;
};
