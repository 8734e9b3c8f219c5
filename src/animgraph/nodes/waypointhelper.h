#pragma once
// Bends the rest of the child's motion so that it ends at the next point of the character's path, or at its goal.

#include "animgraph/updatenode.h"

struct WayPointHelperInstanceData {
    FIELDS(WayPointHelperInstanceData)
    FIELD(Vector, m_vMovement) // both are added to this update's motion
    FIELD(QAngle, m_vRotation)
    FIELD(Vector, m_vWaypointPosWS)
    FIELD(bool, m_bStopUpdatingWaypointPos) // the goal has changed: the animation still ends where it was to end
    FIELD(bool, m_bHasWaypointPos)          // since the reset
    END_FIELDS
};

class CWayPointHelperUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CWayPointHelperUpdateNode)
    FIELD(float, m_flStartCycle) // of the child: from nothing here,
    FIELD(float, m_flEndCycle)   // to the whole missing distance
    FIELD(bool, m_bOnlyGoals, true)
    FIELD(bool, m_bPreventOvershoot, true)
    FIELD(bool, m_bPreventUndershoot)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    CAnimInstanceRecord<WayPointHelperInstanceData> m_data;
};
