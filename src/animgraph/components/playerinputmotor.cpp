/*
 * Turns the player's input into a velocity, a move direction and a predicted path. Update picks
 * one of two ways: MoveAtOnce takes on the wanted velocity in the same frame, MoveSmoothly damps
 * towards it. Both leave velocity and acceleration in the instance data, from which Update then
 * publishes them, so they have to run first. The goal and the anticipated place are read from the
 * path that results.
 */
#include "animgraph/components/playerinputmotor.h"

#include "animgraph/components/anticipation.h"
#include "animgraph/components/motion.h"
#include "animgraph/graph.h"
#include "mathlib/springs.h"

CLASS(PlayerInputMotorInstanceData, void, .name = "PlayerInputAnimMotorInstance")
CLASS(CPlayerInputAnimMotorUpdater, CAnimMotorUpdaterBase)
CLASS(IPlayerInputAnimMotorInstance, void)
REFLECTED_CLASS(CPlayerInputAnimMotorInstance, CAnimMotorInstance,
                .bases = BASES(CPlayerInputAnimMotorInstance, CAnimMotorInstance, IPlayerInputAnimMotorInstance))

static constexpr float kPathRadius = 100;

CSmartPtr<CAnimMotorInstance> CPlayerInputAnimMotorUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CPlayerInputAnimMotorInstance(*this, context);
}
void CPlayerInputAnimMotorUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    m_data = builder.Add<PlayerInputMotorInstanceData>();
}
PlayerInputMotorInstanceData& CPlayerInputAnimMotorUpdater::GetData(CAnimUpdateContext& context) const {
    return context.Get(m_data);
}

// Tests each axis alone, so it is a box and not a distance. NaN is never within.
static bool IsWithin(const Vector& v, float limit) {
    return std::abs(v.x) <= limit && std::abs(v.y) <= limit && std::abs(v.z) <= limit;
}
static const Vector& GetPosition(const CAnimUpdateContext& context) {
    return context.GetSettings().m_startingLocalToWorld.position;
}

void CPlayerInputAnimMotorUpdater::Update(CAnimUpdateContext& context, MovementData_t& data,
                                          MovementPath_t& path) const {
    const PlayerInputMotorInstanceData& own = GetData(context);
    // This flag is the motor's own setting. The one of the same name in the instance data says
    // that the game supplies the acceleration. Turning prediction off also turns the smoothing
    // off.
    if (m_bUseAcceleration && !own.m_bDisablePathPrediction)
        MoveSmoothly(context, data, path);
    else
        MoveAtOnce(context, data, path);
    context.Set(data.m_flCurrentMoveSpeed, own.m_vVelocityWS.Length());
    context.Set(data.m_vAcceleration, own.m_vAccelerationWS);
    data.m_goalWayPointPos = path.IsEmpty() ? GetPosition(context) : path.GetGoal();
    if (m_flAnticipationDistance > 0 && !path.IsEmpty())
        PublishAnticipation(context,
                            path.GetPositionAt(GetPosition(context), m_flAnticipationDistance),
                            m_hAnticipationPosParam,
                            m_hAnticipationHeadingParam);
}

void CPlayerInputAnimMotorUpdater::MoveAtOnce(CAnimUpdateContext& context, MovementData_t& data,
                                              MovementPath_t& path) const {
    PlayerInputMotorInstanceData& own = GetData(context);
    Vector direction = own.m_vVelocityWS;
    // With a velocity from the game, the input is ignored and the path left alone.
    if (!own.m_bUseVelocity) {
        own.m_vVelocityWS = own.m_vInputVectorWS * data.m_flTargetMoveSpeed;
        // Input at a target speed of 0 is no movement, so it doesn't turn the character: the last
        // direction stays.
        direction = IsWithin(own.m_vVelocityWS, 0.001f) ? Vector() : own.m_vInputVectorWS;
        if (!own.m_bDisablePathPrediction) PredictAtSpeed(context, own.m_vVelocityWS, path);
    }
    if (!own.m_bUseAcceleration) own.m_vAccelerationWS = {};
    context.Set(data.m_vMoveDir, VectorNormalized(direction == Vector() ? data.m_vMoveDir.Get() : direction));
}

void CPlayerInputAnimMotorUpdater::PredictAtSpeed(CAnimUpdateContext& context, const Vector& velocity,
                                                  MovementPath_t& path) const {
    // Without movement the points would all fall on one spot.
    if (IsWithin(velocity, 0.001f)) {
        path.ClearWithTrail(context);
        return;
    }
    PathPoint points[CPathPointRing::kMaxCount];
    // Sample times beyond the ring's capacity are dropped. At 200 units/s a time of 0.5 gives a
    // point 100 ahead.
    const size_t count = std::min(std::size(points), m_sampleTimes.size());
    for (size_t i = 0; i < count; ++i) points[i] = {GetPosition(context) + velocity * m_sampleTimes[i], kPathRadius};
    path.Clear(context);
    path.Set(context, {points, count}, {GetPosition(context), kPathRadius});
}

void CPlayerInputAnimMotorUpdater::MoveSmoothly(CAnimUpdateContext& context, MovementData_t& data,
                                                MovementPath_t& path) const {
    PlayerInputMotorInstanceData& own = GetData(context);
    const Vector target = own.m_vInputVectorWS * data.m_flTargetMoveSpeed;
    constexpr float kSlow = 5;
    const bool isAtRest = IsWithin(target, 0.001f) && IsWithin(own.m_vVelocityWS, kSlow);
    // Has to come before the velocity changes below, as the sample times count from this frame's
    // start.
    if (isAtRest)
        path.ClearWithTrail(context);
    else
        PredictSmoothly(context, target, path);

    Vector velocity = own.m_vVelocityWS, acceleration = own.m_vAccelerationWS;
    SmoothDampToTargetVector(target, velocity, acceleration, context.GetDeltaTime(), m_flSpringConstant);
    // Damping only nears its target; this ends it once no axis is faster than kSlow.
    if (isAtRest) velocity = {};
    if (velocity != Vector()) context.Set(data.m_vMoveDir, VectorNormalized(velocity));
    own.m_vVelocityWS = velocity;
    // An acceleration from the game stays as the start of the next frame's damping; otherwise the
    // damped one does.
    if (!own.m_bUseAcceleration) own.m_vAccelerationWS = acceleration;
}

void CPlayerInputAnimMotorUpdater::PredictSmoothly(CAnimUpdateContext& context, const Vector& target,
                                                   MovementPath_t& path) const {
    const PlayerInputMotorInstanceData& own = GetData(context);
    PathPoint points[CPathPointRing::kMaxCount];
    size_t count = 0;
    Vector place = GetPosition(context);
    SmoothMotion motion{own.m_vVelocityWS, own.m_vAccelerationWS, {}};
    float before = 0;
    for (float time : m_sampleTimes) {
        if (count == std::size(points)) break;
        const float step = time - before;
        // Times have to rise: of 0.5, 0.5 and 1 the second is passed over.
        if (!(step > 0)) continue;
        Vector velocity = own.m_vVelocityWS, acceleration = own.m_vAccelerationWS;
        // Damps from now to the sample in one go, not from the sample before. The jerk then joins
        // the velocities of the two samples, and its displacement carries the place on.
        SmoothDampToTargetVector(target, velocity, acceleration, time, m_flSpringConstant);
        motion.jerk = GetJerkToVelocity(motion, velocity, step);
        const Vector way = motion.DisplacementAt(step);
        // Nothing is moved on here, so the next sample covers this stretch as well.
        if (IsWithin(way, 0.001f)) continue;
        place += way;
        points[count++] = {place, kPathRadius};
        motion = {velocity, acceleration, {}};
        before = time;
    }
    path.Clear(context);
    path.Set(context, {points, count}, {GetPosition(context), kPathRadius});
}

void CPlayerInputAnimMotorInstance::SetUseVelocityWS(bool use) {
    PlayerInputMotorInstanceData& data = GetInstanceData();
    const auto* movement = m_pContext->GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    // Reads the flag before it changes below, so setting it twice clears nothing the second time.
    // While another motor is active, the path isn't touched.
    const bool predictsPath = !data.m_bUseVelocity && !data.m_bDisablePathPrediction && movement &&
                              movement->GetActiveMotor(*m_pContext) == &Motor();
    // The last prediction would stay for good. From now on the path is the game's.
    if (use && predictsPath) movement->GetPath(*m_pContext).ClearWithTrail(*m_pContext);
    data.m_bUseVelocity = use;
}
