#pragma once
// Adds to a turning animation what it lacks to face a target.
//
// The turn is planned when the node is reset, and then spread evenly over a window of time.

#include "animgraph/progress.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

struct TurnHelperInstanceData {
    FIELDS(TurnHelperInstanceData)
    FIELD(float, m_turnAmount)   // degrees
    FIELD(CAnimProgress, m_turn) // below 0 until it begins
    FIELD(float, m_duration, 1)  // seconds
    END_FIELDS
};

class CTurnHelperUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CTurnHelperUpdateNode)
    FIELD(AnimValueSource, m_facingTarget)
    FIELD(float, m_turnStartTimeOffset) // after the reset, in seconds
    FIELD(float, m_turnDuration, 1)
    FIELD(bool, m_bMatchChildDuration, true)
    FIELD(float, m_manualTurnOffset) // how far the animation turns, when that isn't measured
    FIELD(bool, m_bUseManualTurnOffset)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void PostUpdate(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;

private:
    float GetTurn(CAnimUpdateContext& context, float from, float to) const; // between two seconds of the turn

    CAnimInstanceRecord<TurnHelperInstanceData> m_data;
};
