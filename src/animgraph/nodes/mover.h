#pragma once
// Moves and turns the character as parameters say, instead of or in addition to the child's animation.

#include "animgraph/movement/damping.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

struct MoverInstanceData {
    FIELDS(MoverInstanceData)
    FIELD(float, m_dampedValue)
    FIELD(Vector, m_vMovement)        // of this update
    FIELD(float, m_rotation)          // of this update; all angles are degrees
    FIELD(float, m_targetOrientation) // the way that the child's motion is turned to
    FIELD(Vector, m_vVelocity)
    FIELD(float, m_flFacing) // that the character turns to, seen from it
    FIELD(float, m_flPrevFacing)
    END_FIELDS
};

class CMoverUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CMoverUpdateNode)
    FIELD(CAnimInputDamping, m_damping) // of turns
    FIELD(AnimValueSource, m_facingTarget)
    FIELD(CAnimParamHandle, m_hMoveVecParam) // a velocity
    FIELD(CAnimParamHandle, m_hMoveHeadingParam)
    FIELD(CAnimParamHandle, m_hTurnToFaceParam)
    FIELD(float, m_flTurnToFaceOffset)
    FIELD(float, m_flTurnToFaceLimit, 180) // the character never faces farther away from its target
    FIELD(bool, m_bAdditive)               // what the node applies is added to the child's
    FIELD(bool, m_bApplyMovement)
    FIELD(bool, m_bOrientMovement)
    FIELD(bool, m_bApplyRotation)
    FIELD(bool, m_bLimitOnly) // turns only as far as the limit demands
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    Vector GetWantedVelocity(CAnimUpdateContext& context) const;
    float GetFacingInput(CAnimUpdateContext& context) const;
    float GetFacing(CAnimUpdateContext& context) const; // from -180 up to 180
    float LimitTurn(MoverInstanceData& data, float turn) const;

    CAnimInstanceRecord<MoverInstanceData> m_data;
};
