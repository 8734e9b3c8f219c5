/*
 * Keeps a character's movement state and path and publishes them as graph parameters.
 * AllocateInstanceData creates both and picks the fields that are networked. PreUpdate then takes
 * the speed of the movement mode, lets the active motor change state and path where logic is
 * evaluated, works out goal and facing, and publishes last, since publishing reads what the
 * earlier steps wrote. State is held in world space, while directions and headings are published
 * relative to the character. Nodes ask by value source, and two tables map those sources to the
 * published parameters.
 */
#include "animgraph/movement/movement.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/graph.h"
#include "animgraph/headings.h"
#include "animgraph/look.h"

static constexpr EnumRow kPublishedModes[] = {{0, "Manual"}, {1, "Face Down Path"}, {2, "Face Look Target"}};
ENUM_ROWS(FacingMode, FACING_MODES, .published = kPublishedModes)
static void ReflectMode(Reflection::CTypeInfo& type) { type.AddAttribute(Attribute::UI::AutoExpand()); }
CLASS(CMovementMode, void, .label = "Movement Mode", .elementLabel = CALL(CMovementMode::GetElementLabel),
      .reflect = ReflectMode)
CLASS(MovementData_t, void, .name = "MoveData")
static void ReflectUpdater(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::ReplayInputProvider());
}
REFLECTED_CLASS(CMovementComponentUpdater, CAnimComponentUpdater, .reflect = ReflectUpdater)

// --- What it remembers ----------------------------------------------------------------------------------

void CMovementComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimComponentUpdater::AllocateInstanceData(builder);
    m_data = builder.Add<MovementData_t>();
    m_path = builder.Add<MovementPath_t>();
    // PreUpdate returns at once when move variables are disabled, so the path isn't networked then
    // either.
    if (m_bNetworkPath && !m_bMoveVarsDisabled) {
        CPathPointRing::AddNetVars(builder, PartOf(m_path, &MovementPath_t::m_ahead));
        CPathPointRing::AddNetVars(builder, PartOf(m_path, &MovementPath_t::m_trail));
    }
    // Ends as the index of the last motor marked default, or -1 if there is none, which
    // GetActiveMotor turns into null. Empty slots are skipped but still count, so the index fits
    // m_motors.
    int active = -1;
    for (int i = 0; i < m_motors.Count(); ++i) {
        if (!m_motors[i]) continue;
        m_motors[i]->AllocateInstanceData(builder);
        if (m_motors[i]->m_bDefault) active = i;
    }
    builder.Get(m_data).m_nActiveMotorIndex = active;
    builder.Get(m_data).m_eFacingMode = m_eDefaultFacingMode;
    if (!m_bMoveVarsDisabled) AddNetVars(builder);
}

// Only what some other machine needs.
void CMovementComponentUpdater::AddNetVars(CAnimInstanceDataBuilder& builder) {
    using Data = MovementData_t;
    using enum MovementParam;
    // True if at least one listed parameter is found, referenced and has networking requested. In
    // ClientSimulate mode it is false for everything, which leaves only the fields that are added
    // without asking.
    const auto isWanted = [&](std::initializer_list<MovementParam> params) {
        return m_networkMode != AnimNodeNetworkMode::ClientSimulate && builder.m_Graph.m_pParamListUpdater &&
               std::ranges::any_of(params, [&](MovementParam param) {
                   auto* parameter = builder.m_Graph.m_pParamListUpdater->FindParameter(m_paramHandles[int(param)]);
                   return parameter && parameter->m_bIsReferenced && parameter->m_bNetworkingRequested;
               });
    };
    constexpr AnimNetVarOptions kInterpolated{.readOption1 = true};
    builder.AddNetVar(m_data, &Data::m_nMovementMode, "Active MoveMode Index");
    builder.AddNetVar(m_data, &Data::m_nActiveMotorIndex, "Active Motor Index");
    builder.AddNetVar(m_data, &Data::m_bForceFacing, "Force Facing");
    if (isWanted({BoundaryRadius}))
        builder.AddNetVar(m_data, &Data::m_flBoundaryRadius, "Boundary Radius", {}, kInterpolated);
    if (isWanted({IsOnGround})) builder.AddNetVar(m_data, &Data::m_bOnGround, "On Ground");
    if (m_motors.IsEmpty()) return;
    // A field is needed by every parameter computed from it. ForwardSpeed is the direction's x
    // times the current speed, so it is listed both here and for the speed.
    if (isWanted({MoveVector, MoveVelocity, MoveHeading, ForwardSpeed, StrafeSpeed, VerticalSpeed}))
        builder.AddNetVar(
            m_data,
            &Data::m_vMoveDir,
            "Move:m_vMoveDir",
            [this](CAnimUpdateContext& context, const Vector& direction) {
                // Restores unit length before storing; the speed travels in its own field, so the
                // length of this vector carries no information.
                context.Set(context.Get(m_data).m_vMoveDir, VectorNormalized(direction));
            },
            kInterpolated);
    if (isWanted({Acceleration, AccelerationHeading, AccelerationMagnitude, AccelerationForward, AccelerationSideways}))
        builder.AddNetVar(m_data, &Data::m_vAcceleration, "Move:m_vAcceleration", {}, kInterpolated);
    if (isWanted({MoveSpeed, ForwardSpeed, StrafeSpeed, VerticalSpeed}))
        builder.AddNetVar(m_data, &Data::m_flCurrentMoveSpeed, "Move:m_flCurrentMoveSpeed", {}, kInterpolated);
    if (isWanted({TargetMoveSpeed}))
        builder.AddNetVar(m_data, &Data::m_flTargetMoveSpeed, "Move:m_flTargetMoveSpeed", {}, kInterpolated);
    // Remembered because PreUpdate must know whether the heading arrives from elsewhere, in which
    // case a machine that doesn't evaluate logic may not overwrite it.
    m_bIsFacingSent = m_bNetworkFacing && isWanted({FacingVector, FacingHeading});
    if (m_bIsFacingSent) builder.AddNetVar(m_data, &Data::m_flFacingHeading, "Move:m_flFacingHeading");
    // UpdateGoal uses this flag in the same way for the distance.
    m_bIsGoalDistanceSent = isWanted({GoalDistance});
    if (m_bIsGoalDistanceSent)
        builder.AddNetVar(m_data, &Data::m_flGoalDistance, "Move:m_flGoalDistance", {}, kInterpolated);
    if (isWanted({HasPath})) builder.AddNetVar(m_data, &Data::m_bHasPath, "HasPath", {}, kInterpolated);
}

MovementData_t& CMovementComponentUpdater::GetData(CAnimUpdateContext& context) const { return context.Get(m_data); }
MovementPath_t& CMovementComponentUpdater::GetPath(CAnimUpdateContext& context) const { return context.Get(m_path); }

// Returns null for -1, for an index outside the list and for an empty slot, so callers have to
// check.
const CAnimMotorUpdaterBase* CMovementComponentUpdater::GetActiveMotor(CAnimUpdateContext& context) const {
    const int active = GetData(context).m_nActiveMotorIndex;
    return m_motors.IsValidIndex(active) ? m_motors[active].Get() : nullptr;
}

static const Vector& GetPosition(const CAnimUpdateContext& context) {
    return context.GetSettings().m_startingLocalToWorld.position;
}

// With an empty path this is the character's own position, which becomes the origin in character
// space.
Vector CMovementComponentUpdater::GetNextWayPointPosition(CAnimUpdateContext& context) const {
    const MovementPath_t& path = GetPath(context);
    return path.IsEmpty() ? GetPosition(context) : path.m_ahead.First();
}

// The stored distance is in world units; the inverse scale converts it to the model's. With an
// inverse scale of 0.5, 100 becomes 50.
float CMovementComponentUpdater::GetGoalDistanceInModel(CAnimUpdateContext& context) const {
    return GetData(context).m_flGoalDistance * context.GetInverseScale();
}

// --- The update -----------------------------------------------------------------------------------------

void CMovementComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    if (m_bMoveVarsDisabled) return;
    MovementData_t& data = GetData(context);
    // A valid mode rewrites the target speed on every update. An index of -1 leaves the speed
    // alone, which is how a speed set by the game survives.
    if (m_movementModes.IsValidIndex(data.m_nMovementMode))
        context.Set(data.m_flTargetMoveSpeed, m_movementModes[data.m_nMovementMode].m_flSpeed);
    // Motors change state and path, so they run only where logic is evaluated. It has to happen
    // before the goal, the facing and the publishing, which all read the result.
    if (ShouldEvaluateLogic(context)) {
        if (const CAnimMotorUpdaterBase* motor = GetActiveMotor(context))
            motor->Update(context, data, GetPath(context));
    }
    // A machine with neither the logic nor the networked path would see an empty path here and
    // overwrite a received value with false.
    if (ShouldEvaluateLogic(context) || m_bNetworkPath) // clients have the path, too
        context.Set(data.m_bHasPath, !GetPath(context).IsEmpty());
    UpdateGoal(context);
    // If the heading isn't sent, each machine works it out for itself; if it is, only those that
    // evaluate logic do.
    if (!m_bIsFacingSent || ShouldEvaluateLogic(context)) UpdateFacing(context);
    PublishMovement(context);
    PublishPath(context);
    PublishRootMotion(context);
}

void CMovementComponentUpdater::ModifyRootMotion(CAnimUpdateContext& context, CRootMotion& motion) const {
    const PerTickSettings_t& settings = context.GetSettings();
    const CAnimMotorUpdaterBase* motor = GetActiveMotor(context);
    // A client that doesn't predict leaves the root motion as it is; the server and predicting
    // clients let the motor adjust it.
    if (motor && !m_bMoveVarsDisabled && (!settings.m_bIsClient || settings.m_bIsPredicted))
        motor->ModifyRootMotion(context, GetPath(context), motion);
}

void CMovementComponentUpdater::UpdateGoal(CAnimUpdateContext& context) const {
    MovementData_t& data = GetData(context);
    const MovementPath_t& path = GetPath(context);
    // Cleared first, so a change is reported for a single update, and an update without a path
    // reports none.
    data.m_bGoalChanged = false;
    if (!path.IsEmpty()) {
        constexpr float kSameGoal = 2;
        // Compared with the goal of the last update that had a path. Losing the path and getting
        // another to the same place is therefore no change.
        const Vector change = data.m_goalWayPointPos - path.GetGoal();
        // Each horizontal axis is tested by itself and height is ignored: a shift of (1.5, 1.5) is
        // no change, one of (3, 0) is.
        data.m_bGoalChanged = std::abs(change.x) > kSameGoal || std::abs(change.y) > kSameGoal;
        data.m_goalWayPointPos = path.GetGoal();
    }
    // Same rule as for facing: a received distance may not be replaced by one measured along a
    // path this machine might not have.
    if (!m_bIsGoalDistanceSent || ShouldEvaluateLogic(context))
        context.Set(data.m_flGoalDistance, path.GetLengthFrom(GetPosition(context)));
}

// --- Facing ---------------------------------------------------------------------------------------------

static float GetYaw(const Quaternion& rotation) { return GetHeading(QuaternionForward(rotation)); }
static Quaternion MakeYaw(float yaw) { return AxisAngleQuaternion(yaw, {0, 0, 1}); }

// Gives the wanted heading in world space; UpdateFacing makes it relative to the character.
float CMovementComponentUpdater::GetTargetHeading(CAnimUpdateContext& context) const {
    const MovementData_t& data = GetData(context);
    switch (data.m_eFacingMode) {
    case FacingMode::FacingMode_Path:
        // Without a path the target is the character's current yaw, so the turn comes out as zero
        // and it keeps its facing.
        return GetPath(context).IsEmpty() ? GetYaw(context.GetSettings().m_startingLocalToWorld.orientation)
                                          : GetHeading(data.m_vMoveDir);
    case FacingMode::FacingMode_LookTarget: {
        const auto* look = context.GetGraph().FindComponentOfClass<CLookComponentUpdater>();
        // Only the direction to the target counts here, not its distance. A graph without a look
        // component yields heading 0.
        return look ? GetHeading(look->GetLookTarget(context) - GetPosition(context)) : 0;
    }
    // Covers manual facing and any mode without a case of its own.
    default: return data.m_flManualFacingHeading;
    }
}

// Damps the turn and not the heading, so the seam between -180 and 180 does no harm. At yaw 170
// with a target of -170, the turn is 20 and not -340; if the damping lets 5 of it through, the
// stored heading is 175.
void CMovementComponentUpdater::UpdateFacing(CAnimUpdateContext& context) const {
    const Quaternion& rotation = context.GetSettings().m_startingLocalToWorld.orientation;
    // Position zero and scale 1 make the inverse a pure rotation.
    const Quaternion inverse = InvertCTransform({{}, 1, rotation}).orientation;
    const float turn = WrapHeading(GetYaw(QuaternionMultiply(inverse, MakeYaw(GetTargetHeading(context)))));
    // Starts from 0, which stands for the current orientation, so each update damps from where the
    // character really faces and not from the previous result.
    const float damped = m_facingDamping.GetDampedValue(0, turn, context.GetDeltaTime(), context.GetTimeScale());
    context.Set(GetData(context).m_flFacingHeading, GetYaw(QuaternionMultiply(rotation, MakeYaw(damped))));
}

// --- What the graph hears -------------------------------------------------------------------------------

void CMovementComponentUpdater::Publish(CAnimUpdateContext& context, MovementParam param,
                                        const CAnimVariant& value) const {
    // The enum's value is the index into m_paramHandles, so the two must keep the same order.
    SetParameterValue(context, m_paramHandles[int(param)], value);
}

// Reads the parameter back from the graph, so the result is the value last set there and not the
// one in MovementData_t.
CAnimVariant CMovementComponentUpdater::GetParamValue(CAnimUpdateContext& context, MovementParam param) const {
    return context.GetParameterValue(m_paramHandles[int(param)]);
}

void CMovementComponentUpdater::PublishMovement(CAnimUpdateContext& context) const {
    using enum MovementParam;
    const MovementData_t& data = GetData(context);
    const CTransform& world = context.GetSettings().m_startingLocalToWorld;
    const Quaternion toCharacter = InvertCTransform({{}, 1, world.orientation}).orientation;

    // World to character space. A character with yaw 90 that moves along world y gets (1, 0, 0):
    // all its speed is forward and none sideways.
    const Vector direction = VectorNormalized(QuaternionRotate(toCharacter, data.m_vMoveDir));
    const Vector velocity = direction * data.m_flCurrentMoveSpeed;
    Publish(context, MoveVector, direction);
    Publish(context, MoveVelocity, velocity);
    Publish(context, MoveHeading, GetHeading(direction));
    Publish(context, MoveSpeed, data.m_flCurrentMoveSpeed.Get());
    // Falls to zero without a path, while TopMoveSpeed keeps the set value: with 200 set and no
    // path, the graph hears 0 and 200.
    Publish(context, TargetMoveSpeed, data.m_bHasPath ? data.m_flTargetMoveSpeed.Get() : 0.0f);
    Publish(context, TopMoveSpeed, data.m_flTargetMoveSpeed.Get());
    Publish(context, ForwardSpeed, velocity.x);
    Publish(context, StrafeSpeed, velocity.y);
    Publish(context, VerticalSpeed, velocity.z);
    // Without a look component LookRelativeMoveHeading isn't written at all.
    if (const auto* look = context.GetGraph().FindComponentOfClass<CLookComponentUpdater>()) {
        const Vector lookDirection = QuaternionRotate(toCharacter, look->GetLookTarget(context) - world.position);
        // Both headings are in character space, but their raw difference can exceed half a turn,
        // hence the wrap.
        Publish(context, LookRelativeMoveHeading, WrapHeading(GetHeading(direction) - GetHeading(lookDirection)));
    }

    // The stored heading is a world heading, so it goes through a vector to be rotated. Facing 100
    // with the character at yaw 90 is published as 10.
    const Vector facing = QuaternionRotate(toCharacter, QuaternionForward(MakeYaw(data.m_flFacingHeading)));
    Publish(context, FacingVector, facing);
    Publish(context, FacingHeading, GetHeading(facing));
    Publish(context, ForceFacing, data.m_bForceFacing.Get());

    const Vector acceleration = QuaternionRotate(toCharacter, data.m_vAcceleration);
    const float magnitude = acceleration.Length();
    Publish(context, Acceleration, acceleration);
    // A vector this short has no meaningful direction, and its heading would jump about from
    // noise.
    Publish(context, AccelerationHeading, magnitude > 0.001f ? GetHeading(acceleration) : 0);
    Publish(context, AccelerationMagnitude, magnitude);
    Publish(context, AccelerationForward, acceleration.x);
    Publish(context, AccelerationSideways, acceleration.y);
    Publish(context, BoundaryRadius, data.m_flBoundaryRadius.Get());
    Publish(context, IsOnGround, data.m_bOnGround.Get());
}

void CMovementComponentUpdater::PublishPath(CAnimUpdateContext& context) const {
    using enum MovementParam;
    const MovementData_t& data = GetData(context);
    const CTransform toCharacter = InvertCTransform(context.GetSettings().m_startingLocalToWorld);
    Vector waypoint, goal;
    // The flag can be true while the local path is empty, when only the flag was received. The
    // waypoint is then the character's own position and the goal keeps its initial value.
    if (data.m_bHasPath) {
        waypoint = toCharacter.TransformPoint(GetNextWayPointPosition(context));
        if (!GetPath(context).IsEmpty()) goal = toCharacter.TransformPoint(GetPath(context).GetGoal());
    }
    Publish(context, WaypointPosition, waypoint);
    Publish(context, WaypointHeading, GetHeading(waypoint));
    Publish(context, GoalPosition, goal);
    Publish(context, GoalDistance, data.m_flGoalDistance.Get());
    Publish(context, HasPath, data.m_bHasPath.Get());
    Publish(context, GoalHasChanged, data.m_bGoalChanged);
}

// Of the last update.
void CMovementComponentUpdater::PublishRootMotion(CAnimUpdateContext& context) const {
    using enum MovementParam;
    const PerTickSettings_t& settings = context.GetSettings();
    // Converts a change over the last step to a rate, with 0 when that step had no length. 5 units
    // in 0.05 seconds give 100.
    const auto perSecond = [&](float value) {
        return settings.m_flLastTimeStep > 0 ? value / settings.m_flLastTimeStep : 0;
    };
    // The inverse of the earlier orientation, multiplied by the current one, leaves just the
    // rotation made between the two.
    const Quaternion before = InvertCTransform({{}, 1, settings.m_prevLocalToWorld.orientation}).orientation;
    Quaternion turn = QuaternionMultiply(settings.m_startingLocalToWorld.orientation, before);
    // A quaternion and its negative describe the same rotation. With w at or above zero the angle
    // is at most 180, so 350 degrees one way count as 10 the other way.
    if (turn.w < 0) turn = -turn; // the shorter way
    // w is the cosine of half the angle. Rounding can push it slightly above 1, where acos gives
    // NaN, so it is capped; the flip above already rules out values below zero. A w of 0.9659
    // gives about 30 degrees.
    const float degrees = 2 * std::acos(std::min(turn.w, 1.0f)) * 57.295776f;
    // The angle has no sign, so the rotation axis supplies it: a negative z makes the speed
    // negative.
    Publish(context, TurnSpeed, perSecond(turn.z < 0 ? -degrees : degrees));
    const CRootMotion& motion = settings.m_rootMotion;
    // Passed on undivided, unlike the two values below, which are changes over the whole step.
    Publish(context, RootMotionVelocity, motion.m_vVelocityMS);
    Publish(context, RootMotionSpeed, perSecond(motion.m_deltaTransform.Position().Length()));
    Publish(context, RootMotionTurnSpeed, perSecond(motion.m_deltaTransform.yaw));
}

// --- What nodes ask -------------------------------------------------------------------------------------

template <class Source> struct Answer {
    Source source;
    MovementParam param;
};
// Several sources may share a parameter, as MoveHeading and TargetMoveHeading do. A source that
// isn't listed gets no answer from this component.
static constexpr Answer<AnimValueSource> kFloatAnswers[] = {
    {AnimValueSource::MoveHeading, MovementParam::MoveHeading},
    {AnimValueSource::MoveSpeed, MovementParam::MoveSpeed},
    {AnimValueSource::ForwardSpeed, MovementParam::ForwardSpeed},
    {AnimValueSource::StrafeSpeed, MovementParam::StrafeSpeed},
    {AnimValueSource::FacingHeading, MovementParam::FacingHeading},
    {AnimValueSource::WayPointHeading, MovementParam::WaypointHeading},
    {AnimValueSource::BoundaryRadius, MovementParam::BoundaryRadius},
    {AnimValueSource::TargetMoveHeading, MovementParam::MoveHeading},
    {AnimValueSource::TargetMoveSpeed, MovementParam::TargetMoveSpeed},
    {AnimValueSource::AccelerationHeading, MovementParam::AccelerationHeading},
    {AnimValueSource::AccelerationSpeed, MovementParam::AccelerationMagnitude},
    {AnimValueSource::GoalDistance, MovementParam::GoalDistance},
    {AnimValueSource::AccelerationLeftRight, MovementParam::AccelerationSideways},
    {AnimValueSource::AccelerationFrontBack, MovementParam::AccelerationForward},
    {AnimValueSource::RootMotionSpeed, MovementParam::RootMotionSpeed},
    {AnimValueSource::RootMotionTurnSpeed, MovementParam::RootMotionTurnSpeed},
    {AnimValueSource::MoveHeadingRelativeToLookHeading, MovementParam::LookRelativeMoveHeading},
    {AnimValueSource::MaxMoveSpeed, MovementParam::TopMoveSpeed},
};
static constexpr Answer<AnimVectorSource> kVectorAnswers[] = {
    {AnimVectorSource::MoveDirection, MovementParam::MoveVector},
    {AnimVectorSource::FacingDirection, MovementParam::FacingVector},
    {AnimVectorSource::Acceleration, MovementParam::Acceleration},
    {AnimVectorSource::WayPointPosition, MovementParam::WaypointPosition},
    {AnimVectorSource::RootMotionVelocity, MovementParam::RootMotionVelocity},
};

// Looks the source up in the table and takes the handle at the parameter's index. Null covers both
// a source that isn't listed and a parameter whose handle isn't valid, so callers need only one
// check.
template <class Source, size_t N>
static const CAnimParamHandle* FindAnswer(const Answer<Source> (&answers)[N], Source source,
                                          const CAnimParamHandle* handles) {
    const auto found = std::ranges::find(answers, source, &Answer<Source>::source);
    const CAnimParamHandle* handle = found != std::end(answers) ? &handles[int(found->param)] : nullptr;
    return handle && handle->IsValid() ? handle : nullptr;
}

const CAnimParamHandle* CMovementComponentUpdater::FindOutput(AnimValueSource source) const {
    return FindAnswer(kFloatAnswers, source, m_paramHandles);
}
const CAnimParamHandle* CMovementComponentUpdater::FindOutput(AnimVectorSource source) const {
    return FindAnswer(kVectorAnswers, source, m_paramHandles);
}

// Answers come from the published parameter, so nodes get the same value as anything else that
// reads it.
bool CMovementComponentUpdater::GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const {
    return AnswerFloat(context, FindOutput(source), value);
}
bool CMovementComponentUpdater::GetVectorValue(CAnimUpdateContext& context, AnimVectorSource source,
                                               Vector& value) const {
    return AnswerVector(context, FindOutput(source), value);
}
