/*
 * Splits a character's movement between updaters, whose methods work on a context that is passed
 * in, and the data of one character, which lies in records found through that context.
 * CMovementComponentUpdater holds the modes, the motors and the handles of the parameters;
 * MovementData_t and MovementPath_t hold what changes from one update to the next. The game talks
 * to CMovementComponentInstance and CAnimPathInstance, which keep no copy of that state but look
 * up the same records as the updater. Modes and motors are chosen by index, with -1 for none, so
 * their order in the lists matters.
 */
#pragma once
// The component that knows how a character moves: where its path leads, how fast it goes, where it faces. It tells the
// graph by parameters. One of its motors decides, and the game says what it wants through the component's instance.

#include "animgraph/component.h"
#include "animgraph/movement/damping.h"
#include "animgraph/movement/movementpath.h"
#include "reflection/attributes.h"

// Declared ahead because the motor and its instance refer to each other: the one creates the
// other, which keeps a reference back.
class CAnimMotorInstance;
struct MovementData_t;

// A mode has no identity but its place in m_movementModes, which m_nMovementMode refers to.
// Reordering the list changes which mode an index means.
struct CMovementMode {
    FIELDS(CMovementMode)
    FIELD(CUtlString, m_name, {}, .label = "Name", .published = "m_name")
    FIELD(float, m_flSpeed, 0, .label = "Top Speed", .published = "m_flSpeed")
    END_FIELDS
    void GetElementLabel(CUtlString& label) const {
        // %g drops trailing zeros, so a mode "Run" is shown as "Run (200)" at a speed of 200 and
        // as "Run (87.5)" at 87.5.
        label = CUtlString::CreateFormatted("%s (%g)", m_name.Get(), m_flSpeed);
    }
};

// The numbers are written out, so moving a row doesn't change the value that a mode has.
#define FACING_MODES(ROW)                                                                                              \
    ROW(FacingMode_Manual, 0, "Manual") ROW(FacingMode_Path, 1, "Path") ROW(FacingMode_LookTarget, 2, "Look Target")
ENUM(FacingMode, int32_t, FACING_MODES)

// --- Motors ---------------------------------------------------------------------------------------------

class CAnimMotorUpdaterBase : public CRefMT {
public:
    FIELDS(CAnimMotorUpdaterBase)
    FIELD(CUtlString, m_name)
    FIELD(bool, m_bDefault) // active from the start
    END_ROOT

    virtual CSmartPtr<CAnimMotorInstance> CreateInstance(CAnimUpdateContext& context) const;
    // The update methods are const and can't keep state in the motor. A motor that needs some for
    // each character overrides this to reserve it; by default nothing is reserved.
    virtual void AllocateInstanceData(CAnimInstanceDataBuilder&) {}
    // While it is the active motor.
    virtual void Update(CAnimUpdateContext&, MovementData_t&, MovementPath_t&) const {}
    // The path is const here, unlike in Update, so a motor has to make its changes to the path
    // there. Both do nothing by default, and a motor overrides what it needs.
    virtual void ModifyRootMotion(CAnimUpdateContext&, const MovementPath_t&, CRootMotion&) const {}

protected:
    // No method is pure, so the protected constructor is what keeps others from creating a bare
    // motor that does nothing.
    CAnimMotorUpdaterBase() = default;
};

class CAnimMotorInstance : public IAnimMotorInstance, public CRefMT {
public:
    CAnimMotorInstance(const CAnimMotorUpdaterBase& motor, CAnimUpdateContext& context);
    ~CAnimMotorInstance() override;
    FIELDS(CAnimMotorInstance)
    END_FIELDS
    const CUtlString& GetName() const override { return m_Motor.m_name; }
    bool IsDefault() const override { return m_Motor.m_bDefault; }

    // A plain reference that isn't counted: the motor has to live longer than this instance, which
    // reads its name and default flag on each call.
    const CAnimMotorUpdaterBase& m_Motor;
    // Counted, unlike the motor, so the context stays alive as long as this instance does.
    const CSmartPtr<CAnimUpdateContext> m_pContext;
};

// --- The component --------------------------------------------------------------------------------------

// Vectors are in the world.
struct MovementData_t {
    // The defaults describe a character that stands on the ground without a path or an active
    // motor. Its goal distance is -1 and not 0, because 0 would mean that it has arrived. The move
    // direction starts as a unit vector, so there is a direction even before the first movement.
    FIELDS(MovementData_t)
    FIELD(Vector, m_goalWayPointPos)
    FIELD(CAnimNetVar<Vector>, m_vMoveDir, Vector(1, 0, 0))
    FIELD(CAnimNetVar<Vector>, m_vAcceleration)
    FIELD(CAnimNetVar<float>, m_flCurrentMoveSpeed)
    FIELD(CAnimNetVar<float>, m_flTargetMoveSpeed)
    FIELD(float, m_flManualFacingHeading)
    FIELD(CAnimNetVar<float>, m_flFacingHeading)
    FIELD(CAnimNetVar<float>, m_flGoalDistance, -1.0f) // along the path
    FIELD(CAnimNetVar<int32_t>, m_nActiveMotorIndex, -1)
    FIELD(FacingMode, m_eFacingMode)
    FIELD(bool, m_bGoalChanged) // in this update
    FIELD(CAnimNetVar<bool>, m_bHasPath)
    FIELD(CAnimNetVar<bool>, m_bOnGround, true)
    FIELD(CAnimNetVar<bool>, m_bForceFacing)
    FIELD(CAnimNetVar<float>, m_flBoundaryRadius, 100.0f)
    FIELD(CAnimNetVar<int32_t>, m_nMovementMode) // -1: the game sets the speed
    END_FIELDS
};

// What the component tells the graph. Directions and places are relative to the character.
enum class MovementParam {
    // The values are places in m_paramHandles. A new one in the middle shifts the handles of those
    // after it, so data that was saved with the old order would no longer fit.
    MoveVector,
    MoveVelocity,
    MoveHeading,
    MoveSpeed,
    TargetMoveSpeed,
    TopMoveSpeed,
    ForwardSpeed,
    StrafeSpeed,
    LookRelativeMoveHeading,
    FacingVector,
    FacingHeading,
    ForceFacing,
    WaypointPosition,
    WaypointHeading,
    GoalDistance,
    HasPath,
    GoalHasChanged,
    Acceleration,
    AccelerationHeading,
    AccelerationMagnitude,
    AccelerationForward,
    AccelerationSideways,
    RootMotionVelocity,
    RootMotionSpeed,
    RootMotionTurnSpeed,
    IsOnGround,
    BoundaryRadius,
    TurnSpeed,
    VerticalSpeed,
    GoalPosition,
    // Has to stay last, because it gives m_paramHandles its size: each value above it then has a
    // place in the array.
    Count
};

class CMovementComponentUpdater : public CAnimComponentUpdater {
public:
    // Null motors stay in the list because the default and the active motor are indices into it.
    // With A, null and B, index 2 means B; if the null were dropped, it would mean nothing.
    FIELDS(CMovementComponentUpdater)
    FIELD(CUtlVector<CMovementMode>, m_movementModes)
    FIELD(CUtlVector<CSmartPtr<CAnimMotorUpdaterBase>>, m_motors) // null where the class isn't known: places count
    FIELD(CAnimInputDamping, m_facingDamping)
    FIELD(FacingMode, m_eDefaultFacingMode) // until the game or a node sets another one
    FIELD(int32_t, m_nDefaultMotorIndex, -1)
    FIELD(bool, m_bMoveVarsDisabled) // it does nothing
    FIELD(bool, m_bNetworkPath, true)
    FIELD(bool, m_bNetworkFacing, true)
    FIELD(CAnimParamHandle[int(MovementParam::Count)], m_paramHandles)
    END_FIELDS

    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void ModifyRootMotion(CAnimUpdateContext& context, CRootMotion& motion) const override;
    bool GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const override;
    bool GetVectorValue(CAnimUpdateContext& context, AnimVectorSource source, Vector& value) const override;
    // The parameter that has the answer to these; null when there is none.
    const CAnimParamHandle* FindOutput(AnimValueSource source) const;
    const CAnimParamHandle* FindOutput(AnimVectorSource source) const;
    // Not const, unlike the update methods: m_data and m_path are members that say where a
    // character's records lie, and they must be set before GetData or GetPath can find them.
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;

    // A const method may hand out data that can be changed, because the data belongs to the
    // context and not to the updater.
    MovementData_t& GetData(CAnimUpdateContext& context) const;
    MovementPath_t& GetPath(CAnimUpdateContext& context) const;
    // Besides an index of -1, a null entry in m_motors leaves no motor to return, so callers have
    // to check even when an index is set.
    const CAnimMotorUpdaterBase* GetActiveMotor(CAnimUpdateContext& context) const; // null when there is none
    // The next point of the path, or where the character is.
    Vector GetNextWayPointPosition(CAnimUpdateContext& context) const;
    // How far the goal is for the model, along the path; below 0 when that isn't known.
    float GetGoalDistanceInModel(CAnimUpdateContext& context) const;
    // A variant, because the parameters differ in type: some are flags such as HasPath, others are
    // numbers or vectors.
    CAnimVariant GetParamValue(CAnimUpdateContext& context, MovementParam param) const;

private:
    void AddNetVars(CAnimInstanceDataBuilder& builder);
    void UpdateGoal(CAnimUpdateContext& context) const;
    void UpdateFacing(CAnimUpdateContext& context) const;
    float GetTargetHeading(CAnimUpdateContext& context) const;
    void Publish(CAnimUpdateContext& context, MovementParam param, const CAnimVariant& value) const;
    void PublishMovement(CAnimUpdateContext& context) const;
    void PublishPath(CAnimUpdateContext& context) const;
    void PublishRootMotion(CAnimUpdateContext& context) const;

    // A place within the instance data and not the data itself, so one updater can serve many
    // characters, each with its own context.
    CAnimInstanceRecord<MovementData_t> m_data;
    CAnimInstanceRecord<MovementPath_t> m_path;
    // Kept in the updater and not in the instance data, so both hold for each character that
    // shares it.
    bool m_bIsFacingSent = false, m_bIsGoalDistanceSent = false; // else clients work them out
};

// --- For the game ---------------------------------------------------------------------------------------

class CAnimPathInstance final : public IAnimPath {
public:
    // Keeps only references. The updater and the context have to outlive this object, and creating
    // it doesn't touch the path.
    CAnimPathInstance(const CMovementComponentUpdater& updater, CAnimUpdateContext& context)
        : m_Updater(updater), m_Context(context) {}

    bool IsEmpty() const override { return Get().IsEmpty(); }
    int GetPointCount() const override { return Get().m_ahead.Count(); }
    Vector GetPoint(int index) const override; // the origin, or a radius of 0, for a point that doesn't exist
    float GetPointRadius(int index) const override;
    int GetTrailCount() const override { return Get().m_trail.Count(); }
    Vector GetTrailPoint(int index) const override; // the oldest first
    // Only the points ahead go. IsEmpty is true afterwards, while GetTrailCount still returns what
    // it did before.
    void ClearPath() override { Get().Clear(m_Context); }
    void SetPath(std::span<const PathPoint> points) override;

private:
    // Looked up on each call and never cached, so the answers follow changes that motors make to
    // the path. ClearPath writes through the same reference.
    MovementPath_t& Get() const { return m_Updater.GetPath(m_Context); }
    const CMovementComponentUpdater& m_Updater;
    CAnimUpdateContext& m_Context; // of the component instance that holds this
};

// Numbers that aren't finite, and indices that don't exist, are ignored.
class CMovementComponentInstance final : public CAnimComponentInstance, public IMovementComponentInstance {
public:
    CMovementComponentInstance(const CMovementComponentUpdater& updater, CAnimUpdateContext& context);
    ~CMovementComponentInstance() override;
    // The properties go through the same getters and setters that the game calls, so a value that
    // is set by way of a property meets the same checks.
    FIELDS(CMovementComponentInstance)
    FIELD(CUtlVector<CSmartPtr<CAnimMotorInstance>>, m_motors, {}, .published = "Motors")
    PROP(int32_t, "Movement Mode", GetActiveMovementModeIndex, SetActiveMovementModeIndex, .published = "Movement Mode")
    PROP(int32_t, "Active Motor", GetActiveMotorIndex, SetActiveMotorIndex, .published = "Active Motor")
    PROP(FacingMode, "Facing Mode", GetFacingMode, SetFacingMode, .published = "Facing Mode")
    PROP(float, "Manual Facing Direction", GetManualFacingHeading, SetManualFacingHeading, .min = -180, .max = 180,
         .published = "Manual Facing Direction")
    PROP(float, "Boundary Radius", GetBoundaryRadius, SetBoundaryRadius, .min = 0, .max = 1500,
         .published = "Boundary Radius")
    END_FIELDS

    int GetMotorCount() const override { return m_motors.Count(); }
    CAnimMotorInstance* GetMotor(int index) const override; // these three may be null
    CAnimMotorInstance* GetDefaultMotor() const override;
    // Without an active motor, -1 goes to GetMotor as it is, so GetMotor has to accept indices
    // that are outside the list.
    CAnimMotorInstance* GetActiveMotor() const override { return GetMotor(GetActiveMotorIndex()); }
    int32_t GetActiveMotorIndex() const { return Data().m_nActiveMotorIndex; }
    void SetActiveMotorIndex(int32_t index) override; // -1: none
    void SetActiveMotor(const IAnimMotorInstance* motor) override;
    // The reference is to a member, so it is valid only as long as this instance lives.
    CAnimPathInstance& GetPath() override { return m_Path; }

    float GetTargetMoveSpeed() const override { return Data().m_flTargetMoveSpeed; }
    void SetTargetMoveSpeed(float speed) override; // instead of that of a mode
    int GetMovementModeCount() const override { return Updater().m_movementModes.Count(); }
    const CMovementMode* GetMovementMode(int index) const override; // may be null
    int32_t GetActiveMovementModeIndex() const override { return Data().m_nMovementMode; }
    void SetActiveMovementModeIndex(int32_t index) override;

    float GetManualFacingHeading() const override { return Data().m_flManualFacingHeading; }
    void SetManualFacingHeading(float heading) override;
    FacingMode GetFacingMode() const override { return Data().m_eFacingMode; }
    // The mode is a plain field and not a CAnimNetVar, so a bare assignment does.
    void SetFacingMode(FacingMode mode) override { Data().m_eFacingMode = mode; }
    bool GetForceFacing() const override { return Data().m_bForceFacing; }
    void SetForceFacing(bool force) override;
    bool IsOnGround() const override { return Data().m_bOnGround; }
    void SetOnGround(bool onGround) override;
    float GetBoundaryRadius() const override { return Data().m_flBoundaryRadius; }
    void SetBoundaryRadius(float radius) override;

    Vector GetMoveDirection() const override { return Data().m_vMoveDir; }
    float GetCurrentMoveSpeed() const override { return Data().m_flCurrentMoveSpeed; }
    float GetFacingHeading() const override { return Data().m_flFacingHeading; }
    Vector GetAcceleration() const override { return Data().m_vAcceleration; }
    Vector GetGoalWayPointPosition() const override { return Data().m_goalWayPointPos; }
    float GetGoalDistance() const override { return Data().m_flGoalDistance; }

    CUtlVector<Attribute::UI::Choice_t> GetMovementModeChoices() const;
    CUtlVector<Attribute::UI::Choice_t> GetMotorChoices() const;

private:
    // The base keeps the updater under a more general type. The cast isn't checked; it holds
    // because the constructor takes nothing but a CMovementComponentUpdater.
    const CMovementComponentUpdater& Updater() const {
        return static_cast<const CMovementComponentUpdater&>(m_Updater);
    }
    // The getters and setters above end up here, in the record that the updater works on, so
    // nothing has to be copied between game and graph.
    MovementData_t& Data() const { return Updater().GetData(*m_pContext); }
    // Refers to the context that the base holds. Bases are constructed before members and
    // destroyed after them, so the context is there for this object's whole life.
    CAnimPathInstance m_Path;
};
