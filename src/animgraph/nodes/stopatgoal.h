#pragma once
// Stretches or shortens a stopping animation so that it ends at the goal of the character's path.

#include "animgraph/movement/damping.h"
#include "animgraph/updatenode.h"

struct StopAtGoalInstanceData {
    FIELDS(StopAtGoalInstanceData)
    FIELD(float, m_flScale, 1) // of the way
    FIELD(float, m_flWeight)
    END_FIELDS
};

class CStopAtGoalUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CStopAtGoalUpdateNode)
    FIELD(float, m_flOuterRadius) // begins to count this close to the goal,
    FIELD(float, m_flInnerRadius) // and counts fully here
    FIELD(float, m_flMaxScale)
    FIELD(float, m_flMinScale)
    FIELD(CAnimInputDamping, m_damping) // back to the animated way, when the goal is gone
    END_FIELDS

    void PostUpdate(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    void ScaleWay(CAnimUpdateContext& context, PositionAndYaw_t& motion) const;

    CAnimInstanceRecord<StopAtGoalInstanceData> m_data;
};
