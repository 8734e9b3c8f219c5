#pragma once
// What games reach of the components of a running graph (igraphinstance.h), without linking anything of the library.
//
//     IAnimComponentInstance* found =
//     guard->GetComponentManager().FindComponentByType(TypeID("IMovementComponentInstance")); auto* movement =
//     static_cast<IMovementComponentInstance*>(found->CastTo(TypeID("IMovementComponentInstance")));
//     movement->GetPath().SetPath(points);

#include "animgraph/ids.h"
#include "animgraph/interface.h"
#include "mathlib/transform.h"

class CAnimPose;
class IVRInputSource;
enum class FacingMode : int32_t;
enum class RagdollPoseControl : int32_t;
struct CMovementMode;

class IAnimComponentInstance : public Reflection::Object {
public:
    FIELDS(IAnimComponentInstance)
    END_FIELDS
    virtual AnimComponentID GetComponentID() const = 0;
    virtual bool IsEnabled() const = 0;
    virtual void SetEnabled(const bool& enabled) = 0;
};

// --- Movement -------------------------------------------------------------------------------------------------

struct PathPoint {
    Vector position;
    float radius = -1; // around it
};

class IAnimPath {
public:
    virtual bool IsEmpty() const = 0;
    virtual int GetPointCount() const = 0;
    virtual Vector GetPoint(int index) const = 0; // the origin, or a radius of 0, for a point that doesn't exist
    virtual float GetPointRadius(int index) const = 0;
    virtual int GetTrailCount() const = 0;
    virtual Vector GetTrailPoint(int index) const = 0; // the oldest first
    virtual void ClearPath() = 0;
    // The way from here on. Nobody takes out what the character has passed: most motors head for the first point, so
    // games set the path again and again, without the points behind the character.
    virtual void SetPath(std::span<const PathPoint> points) = 0;

protected:
    ~IAnimPath() = default;
};

class IAnimMotorInstance : public Reflection::Object {
public:
    FIELDS(IAnimMotorInstance)
    END_FIELDS
    virtual const CUtlString& GetName() const = 0;
    virtual bool IsDefault() const = 0;
};

class IPathAnimMotorInstance { // has nothing of its own: the path is the component's
    ANIM_INTERFACE(IPathAnimMotorInstance)
};

// Values stay until they are set again. Vectors are in the world, and ignored when they aren't finite.
class IPlayerInputAnimMotorInstance {
    ANIM_INTERFACE(IPlayerInputAnimMotorInstance)
    virtual void SetInputVectorWS(const Vector& input) = 0; // length 1: full speed
    virtual void SetUseVelocityWS(bool use) = 0;
    virtual void SetVelocityWS(const Vector& velocity) = 0;
    virtual void SetUseAccelerationWS(bool use) = 0;
    virtual void SetAccelerationWS(const Vector& acceleration) = 0;
    virtual void SetDisablePathPrediction(bool disable) = 0;
    virtual std::span<const float> GetSampleTimes() const = 0;
};

// Numbers that aren't finite, and indices that don't exist, are ignored.
class IMovementComponentInstance {
    ANIM_INTERFACE(IMovementComponentInstance)
    virtual int GetMotorCount() const = 0;
    virtual IAnimMotorInstance* GetMotor(int index) const = 0; // these three may be null
    virtual IAnimMotorInstance* GetDefaultMotor() const = 0;
    virtual IAnimMotorInstance* GetActiveMotor() const = 0;
    virtual void SetActiveMotorIndex(int32_t index) = 0; // -1: none
    virtual void SetActiveMotor(const IAnimMotorInstance* motor) = 0;
    virtual IAnimPath& GetPath() = 0;
    virtual float GetTargetMoveSpeed() const = 0;
    virtual void SetTargetMoveSpeed(float speed) = 0; // instead of that of a mode
    virtual int GetMovementModeCount() const = 0;
    virtual const CMovementMode* GetMovementMode(int index) const = 0; // may be null
    virtual int32_t GetActiveMovementModeIndex() const = 0;
    virtual void SetActiveMovementModeIndex(int32_t index) = 0;
    virtual float GetManualFacingHeading() const = 0;
    virtual void SetManualFacingHeading(float heading) = 0;
    virtual FacingMode GetFacingMode() const = 0;
    virtual void SetFacingMode(FacingMode mode) = 0;
    virtual bool GetForceFacing() const = 0;
    virtual void SetForceFacing(bool force) = 0;
    virtual bool IsOnGround() const = 0;
    virtual void SetOnGround(bool onGround) = 0;
    virtual Vector GetMoveDirection() const = 0;
    virtual float GetCurrentMoveSpeed() const = 0;
    virtual float GetFacingHeading() const = 0;
    virtual Vector GetAcceleration() const = 0;
    virtual Vector GetGoalWayPointPosition() const = 0;
    virtual float GetGoalDistance() const = 0;
    virtual float GetBoundaryRadius() const = 0;
    virtual void SetBoundaryRadius(float radius) = 0;
};

// --- The others -----------------------------------------------------------------------------------------------

class ILookComponentInstance {
    ANIM_INTERFACE(ILookComponentInstance)
    virtual Vector GetLookTarget() const = 0; // in the world
    virtual void SetLookTarget(const Vector& target) = 0;
};

class IVRInputComponentInstance {
    ANIM_INTERFACE(IVRInputComponentInstance)
    virtual IVRInputSource* GetVRInputSource() const = 0;
    virtual void SetVRInputSource(IVRInputSource* source) = 0; // has to live until another one is set, or null
};

class IRagdollComponentInstance {
    ANIM_INTERFACE(IRagdollComponentInstance)
    virtual int GetWeightCount() const = 0;
    virtual std::span<const float> GetWeights() const = 0; // of each body
    virtual int GetBoneIndex(int body) const = 0;
    virtual float GetSpringFrequencyMin() const = 0;
    virtual float GetSpringFrequencyMax() const = 0;
    virtual RagdollPoseControl GetPoseControl() const = 0;
    // The pose that physics has made of the one of that time. False when that isn't remembered.
    virtual bool UpdatePoseHistory(float time, const CAnimPose& pose, const CTransform& transform) = 0;
};

class ISlopeComponentInstance {
    ANIM_INTERFACE(ISlopeComponentInstance)
    virtual Vector GetSlopeNormal() const = 0; // in the world
    virtual void SetSlopeNormal(const Vector& normal) = 0;
    virtual float GetTraceDistance() const = 0; // how far the game looks for the ground
};

// Of a node or of a component.
class IAnimStateMachineInstance {
    ANIM_INTERFACE(IAnimStateMachineInstance)
    virtual int GetStateCount() const = 0;
    virtual int GetCurrentStateIndex() const = 0; // -1: none
    // The way into the current state: the state that it leads out of, and its place among the ways out of that. False
    // in the start state.
    virtual bool GetLastTransition(int& slot, int& state) const = 0;
};
