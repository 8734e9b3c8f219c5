#pragma once
// Motors that follow the path of the movement component.

#include "animgraph/movement/movement.h"

class CPathAnimMotorUpdaterBase : public CAnimMotorUpdaterBase {
public:
    FIELDS(CPathAnimMotorUpdaterBase)
    FIELD(bool, m_bLockToPath) // the animation moves the character as far as it does, but along the path
    END_FIELDS
    CSmartPtr<CAnimMotorInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void ModifyRootMotion(CAnimUpdateContext& context, const MovementPath_t& path, CRootMotion& motion) const override;

protected:
    CPathAnimMotorUpdaterBase() = default;
};

class CPathAnimMotorInstance final : public CAnimMotorInstance, public IPathAnimMotorInstance {
public:
    using CAnimMotorInstance::CAnimMotorInstance;
    FIELDS(CPathAnimMotorInstance)
    END_FIELDS
};

// Straight to the next point, at full speed.
class CPathAnimMotorUpdater : public CPathAnimMotorUpdaterBase {
public:
    FIELDS(CPathAnimMotorUpdater)
    END_FIELDS
    void Update(CAnimUpdateContext& context, MovementData_t& data, MovementPath_t& path) const override;
};

struct DampedPathMotorInstanceData {
    FIELDS(DampedPathMotorInstanceData)
    FIELD(Vector, m_vVelocity)
    FIELD(Vector, m_vAcceleration)
    FIELD(bool, m_bStopping) // at the end of the path
    END_FIELDS
};

// Speeds up, slows down and turns smoothly, and tells the graph where the character will be.
class CDampedPathAnimMotorUpdater : public CPathAnimMotorUpdaterBase {
public:
    FIELDS(CDampedPathAnimMotorUpdater)
    FIELD(float, m_flAnticipationTime, 1) // how far it looks ahead, in seconds
    FIELD(float, m_flMinSpeedScale, 0.25f)
    FIELD(CAnimParamHandle, m_hAnticipationPosParam)
    FIELD(CAnimParamHandle, m_hAnticipationHeadingParam)
    FIELD(float, m_flSpringConstant, 10)
    FIELD(float, m_flMinSpringTension, 1)
    FIELD(float, m_flMaxSpringTension, 100)
    END_FIELDS
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Update(CAnimUpdateContext& context, MovementData_t& data, MovementPath_t& path) const override;

private:
    // Both return where the character will be.
    Vector Stop(CAnimUpdateContext& context, MovementData_t& data) const;
    Vector Follow(CAnimUpdateContext& context, MovementData_t& data, const MovementPath_t& path) const;
    Vector GetSpringVelocity(const Vector& position, Vector velocity, const Vector& target, float elapsed) const;

    CAnimInstanceRecord<DampedPathMotorInstanceData> m_data;
};
