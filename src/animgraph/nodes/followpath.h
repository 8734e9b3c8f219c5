#pragma once
// Bends the motion of the child, and its steps, onto the path of the movement component.

#include "animgraph/movement/damping.h"
#include "animgraph/movement/movement.h"

#include <optional>

struct FollowPathInstanceData {
    FIELDS(FollowPathInstanceData)
    FIELD(float, m_dampedTurnValue) // of this update, in degrees
    FIELD(float, m_flTurnAmount)
    FIELD(CAnimNetVar<float>, m_flPredictionScale, 1.0f) // of what the child does
    FIELD(AnimMoment_t, m_flLastPathTime, -1e6f)         // when there was a path; long ago: never
    END_FIELDS
};

class CFollowPathUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CFollowPathUpdateNode)
    FIELD(float, m_flBlendOutTime, 0.3f) // of steps onto a path that has ended
    FIELD(bool, m_bBlockNonPathMovement)
    FIELD(bool, m_bStopFeetAtGoal, true)
    FIELD(bool, m_bScaleSpeed)                 // it goes slower while the steps lead away from the path:
    FIELD(float, m_flScale, 1)                 // so much, from
    FIELD(float, m_flMinAngle)                 // this angle on, and
    FIELD(float, m_flMaxAngle, 180)            // fully from here on
    FIELD(float, m_flSpeedScaleBlending, 0.2f) // seconds from standing still to full speed
    FIELD(CAnimInputDamping, m_turnDamping)
    FIELD(AnimValueSource, m_facingTarget)
    FIELD(CAnimParamHandle, m_hParam)
    FIELD(float, m_flTurnToFaceOffset)
    FIELD(bool, m_bTurnToFace)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void PostUpdate(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    // Where a step of that length ends on the path, as the root sees it.
    PositionAndYaw_t FindStep(CAnimUpdateContext& context, const CMovementComponentUpdater& movement,
                              const PositionAndYaw_t& root, const CFootMotionState& foot) const;
    std::optional<float> FindFacing(CAnimUpdateContext& context, const CMovementComponentUpdater& movement,
                                    const PositionAndYaw_t& root, const PositionAndYaw_t& onPath,
                                    const PositionAndYaw_t& step) const;
    float GetScaleForAngle(float angle) const;
    float GetScaleForSteps(CAnimUpdateContext& context, const CMovementComponentUpdater& movement) const;

    CAnimInstanceRecord<FollowPathInstanceData> m_data;
    CAnimInstanceArray<PositionAndYaw_t> m_lastSteps; // of each foot
};
