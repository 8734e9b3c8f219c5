/*
 * Declares a node with one child whose settings are shared, while the aim itself lives in a record
 * per instance. The node's methods are const and reach that record through m_data and the context.
 */
#pragma once
// Aims at a target with poses for several directions.

#include "animgraph/parameters/variant.h"
#include "animgraph/poses/aim.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

// What differs between running graphs: the aim, and a count whose change tells another machine of
// a reset.
struct AimMatrixInstanceData {
    FIELDS(AimMatrixInstanceData)
    FIELD(AimState_t, m_aim)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    END_FIELDS
};

class CAimMatrixUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CAimMatrixUpdateNode)
    FIELD(AimMatrixOpFixedSettings_t, m_opFixedSettings)
    FIELD(AnimVectorSource, m_target, AnimVectorSource::VectorParameter)
    FIELD(CAnimParamHandle, m_paramIndex)
    FIELD(int32_t, m_hSequence, -1) // that the poses are from
    FIELD(bool, m_bResetChild)
    FIELD(bool, m_bLockWhenWaning)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    // Copies the target into the instance record, from where the pose operation reads it.
    void FindTarget(CAnimUpdateContext& context) const;

    // Assigned in AllocateInstanceData, which must run before a method uses it.
    CAnimInstanceRecord<AimMatrixInstanceData> m_data;
};
