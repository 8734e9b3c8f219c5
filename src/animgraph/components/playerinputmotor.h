/*
 * Declares the motor and the handle through which the game steers it. The motor holds the settings
 * and is const while it updates; what changes per character sits in one record of instance data.
 * The game writes to that record through the instance, and the next update reads it.
 */
#pragma once
// Moves a character as its player wants.

#include "animgraph/movement/movement.h"

// Shared by the game and the motor. In MoveAtOnce the velocity is an input while m_bUseVelocity is
// set, and is computed from the input vector otherwise. MoveSmoothly starts each frame from the
// values that the last one left.
struct PlayerInputMotorInstanceData {
    FIELDS(PlayerInputMotorInstanceData)
    FIELD(Vector, m_vInputVectorWS) // length 1: full speed
    FIELD(Vector, m_vVelocityWS)
    FIELD(Vector, m_vAccelerationWS)
    FIELD(bool, m_bUseVelocity) // these two: the game sets it
    FIELD(bool, m_bUseAcceleration)
    FIELD(bool, m_bDisablePathPrediction)
    END_FIELDS
};

class CPlayerInputAnimMotorUpdater : public CAnimMotorUpdaterBase {
public:
    FIELDS(CPlayerInputAnimMotorUpdater)
    FIELD(CUtlVector<float>, m_sampleTimes, {1.0f}) // at which the path is predicted, in seconds from now
    FIELD(float, m_flSpringConstant, 10)
    FIELD(float, m_flAnticipationDistance)
    FIELD(CAnimParamHandle, m_hAnticipationPosParam)
    FIELD(CAnimParamHandle, m_hAnticipationHeadingParam)
    FIELD(bool, m_bUseAcceleration) // speeds up and slows down smoothly
    END_FIELDS

    CSmartPtr<CAnimMotorInstance> CreateInstance(CAnimUpdateContext& context) const override;
    // Has to run before GetData, which finds the record through m_data.
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Update(CAnimUpdateContext& context, MovementData_t& data, MovementPath_t& path) const override;
    PlayerInputMotorInstanceData& GetData(CAnimUpdateContext& context) const;

private:
    void MoveAtOnce(CAnimUpdateContext& context, MovementData_t& data, MovementPath_t& path) const;
    void MoveSmoothly(CAnimUpdateContext& context, MovementData_t& data, MovementPath_t& path) const;
    // This one assumes that the velocity stays as it is, PredictSmoothly that it is damped towards
    // the target.
    void PredictAtSpeed(CAnimUpdateContext& context, const Vector& velocity, MovementPath_t& path) const;
    void PredictSmoothly(CAnimUpdateContext& context, const Vector& target, MovementPath_t& path) const;

    CAnimInstanceRecord<PlayerInputMotorInstanceData> m_data;
};

// For the game. Values stay until they are set again.
class CPlayerInputAnimMotorInstance final : public CAnimMotorInstance, public IPlayerInputAnimMotorInstance {
public:
    using CAnimMotorInstance::CAnimMotorInstance;
    FIELDS(CPlayerInputAnimMotorInstance)
    END_FIELDS

    PlayerInputMotorInstanceData& GetInstanceData() const { return Motor().GetData(*m_pContext); }
    // These ignore what isn't finite.
    void SetInputVectorWS(const Vector& input) override { SetVector(GetInstanceData().m_vInputVectorWS, input); }
    void SetUseVelocityWS(bool use) override;
    void SetVelocityWS(const Vector& velocity) override { SetVector(GetInstanceData().m_vVelocityWS, velocity); }
    // Unlike the motor's setting of that name, this keeps the update from overwriting the given
    // acceleration.
    void SetUseAccelerationWS(bool use) override { GetInstanceData().m_bUseAcceleration = use; }
    void SetAccelerationWS(const Vector& acceleration) override {
        SetVector(GetInstanceData().m_vAccelerationWS, acceleration);
    }
    void SetDisablePathPrediction(bool disable) override { GetInstanceData().m_bDisablePathPrediction = disable; }
    std::span<const float> GetSampleTimes() const override { return Motor().m_sampleTimes; }

private:
    static void SetVector(Vector& vector, const Vector& value) {
        // One bad component rejects the whole vector and the old value stays. A NaN let in would
        // carry over from frame to frame.
        if (std::isfinite(value.x) && std::isfinite(value.y) && std::isfinite(value.z)) vector = value;
    }
    // The cast holds because CPlayerInputAnimMotorUpdater::CreateInstance passes itself as the
    // motor.
    const CPlayerInputAnimMotorUpdater& Motor() const {
        return static_cast<const CPlayerInputAnimMotorUpdater&>(m_Motor);
    }
};
