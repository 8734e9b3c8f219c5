/*
 * Works out how a character moves along its path: which way, how fast and with what acceleration.
 * One motor heads for the next point at the target speed and remembers nothing. The damped one
 * fits a motion of constant jerk to its stored velocity and acceleration, takes one frame of it
 * and hands on the place it expects to reach. That state is instance data, so AllocateInstanceData
 * has to run before its Update. Both motors share ModifyRootMotion, which can bend an animation's
 * own movement onto the path.
 */
#include "animgraph/components/pathmotor.h"

#include "animgraph/components/anticipation.h"
#include "animgraph/components/motion.h"
#include "mathlib/roots.h"
#include "mathlib/springs.h"

CLASS(CAnimMotorUpdaterBase, void)
CLASS(CPathAnimMotorUpdaterBase, CAnimMotorUpdaterBase)
CLASS(IPathAnimMotorInstance, void)
REFLECTED_CLASS(CPathAnimMotorInstance, CAnimMotorInstance,
                .bases = BASES(CPathAnimMotorInstance, CAnimMotorInstance, IPathAnimMotorInstance))
CLASS(CPathAnimMotorUpdater, CPathAnimMotorUpdaterBase)
CLASS(DampedPathMotorInstanceData, void, .name = "DampedPathAnimMotorInstance")
CLASS(CDampedPathAnimMotorUpdater, CPathAnimMotorUpdaterBase)

CSmartPtr<CAnimMotorInstance> CPathAnimMotorUpdaterBase::CreateInstance(CAnimUpdateContext& context) const {
    return new CPathAnimMotorInstance(*this, context);
}

// --- Root motion on the path ----------------------------------------------------------------------------

void CPathAnimMotorUpdaterBase::ModifyRootMotion(CAnimUpdateContext& context, const MovementPath_t& path,
                                                 CRootMotion& motion) const {
    if (!m_bLockToPath || path.IsEmpty()) return;
    const CTransform& world = context.GetSettings().m_startingLocalToWorld;
    // Only the length of the animation's step counts, in world units; its direction is replaced by
    // the path's.
    const float length =
        (QuaternionRotate(world.orientation, motion.m_deltaTransform.Position()) * world.scale).Length();
    const Vector toNext = path.m_ahead.First() - world.position;
    constexpr float kAround = 0.5f; // a corner isn't cut for less
    // With the next point 10 away, a step of 10.4 goes straight on, while one of 10.6 is measured
    // along the path and rounds the corner.
    const Vector way = length <= toNext.Length() + kAround
                           ? VectorNormalized(toNext) * length
                           : path.GetPositionAt(world.position, length) - world.position;
    motion.m_deltaTransform = {InvertCTransform(world).TransformPoint(world.position + way),
                               motion.m_deltaTransform.yaw};
}

// --- Straight on ----------------------------------------------------------------------------------------

void CPathAnimMotorUpdater::Update(CAnimUpdateContext& context, MovementData_t& data, MovementPath_t& path) const {
    Vector direction =
        path.IsEmpty() ? Vector() : path.m_ahead.First() - context.GetSettings().m_startingLocalToWorld.position;
    // VectorNormalize returns the length from before, so this is false right on the point. The
    // last direction then stays and only the speed drops to 0.
    const bool moves = VectorNormalize(direction) > 0;
    if (moves) context.Set(data.m_vMoveDir, direction);
    context.Set(data.m_flCurrentMoveSpeed, moves ? data.m_flTargetMoveSpeed.Get() : 0);
    context.Set(data.m_vAcceleration, Vector());
}

// --- Smoothly -------------------------------------------------------------------------------------------

void CDampedPathAnimMotorUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    m_data = builder.Add<DampedPathMotorInstanceData>();
}

void CDampedPathAnimMotorUpdater::Update(CAnimUpdateContext& context, MovementData_t& data,
                                         MovementPath_t& path) const {
    // An empty path must not reach Follow, which indexes m_ahead.
    const bool stops = path.IsEmpty() || data.m_flTargetMoveSpeed <= 0;
    PublishAnticipation(context,
                        stops ? Stop(context, data) : Follow(context, data, path),
                        m_hAnticipationPosParam,
                        m_hAnticipationHeadingParam);
}

Vector CDampedPathAnimMotorUpdater::Stop(CAnimUpdateContext& context, MovementData_t& data) const {
    DampedPathMotorInstanceData& own = context.Get(m_data);
    const float elapsed = context.GetDeltaTime();
    SmoothMotion motion{own.m_vVelocity, own.m_vAcceleration, {}};
    // This jerk would bring the displacement over the whole time to zero, which brakes the motion.
    // From 100 units/s without acceleration and with 1 s it is -600, so after 0.1 s the speed is
    // 97.
    if (m_flAnticipationTime > 0)
        motion.jerk = GetJerkToDisplacement(motion, {}, m_flAnticipationTime);
    else
        motion = {}; // at once
    motion = {motion.VelocityAt(elapsed), motion.AccelerationAt(elapsed), motion.jerk};
    constexpr float kStandsStill = 0.01f;
    if (motion.velocity.Length() <= kStandsStill) motion.velocity = {};
    // Clears the brake of Follow too, so that a later path starts without it.
    own = {motion.velocity, motion.acceleration, false};
    context.Set(data.m_flCurrentMoveSpeed, motion.velocity.Length());
    context.Set(data.m_vAcceleration, motion.acceleration);
    return context.GetSettings().m_startingLocalToWorld.position + motion.DisplacementAt(elapsed);
}

// When the motion has the velocity that it is going for.
static float GetTimeToVelocity(const SmoothMotion& motion, const Vector& velocity) {
    const Vector direction = VectorNormalized(velocity == Vector() ? motion.velocity : velocity);
    if (direction == Vector()) return 0;
    float a, b;
    if (!SolveQuadratic(DotProduct(direction, motion.jerk),
                        DotProduct(direction, motion.acceleration),
                        DotProduct(direction, motion.velocity - velocity),
                        a,
                        b))
        return FLT_MAX;
    // The earlier crossing that isn't in the past. When both are, the result is negative, which
    // Follow treats like no crossing.
    return std::min(a, b) >= 0 ? std::min(a, b) : std::max(a, b);
}

namespace {

struct PlaceAhead {
    Vector position;
    bool turnsBack = false; // the path does, before it gets there
};

} // namespace

// Spends the distance piece by piece. With points 10 and 30 ahead in a line and a distance of 15,
// the first piece takes 10 and the place is 5/20 into the second. A path that is too short gives
// its last point unchanged.
static PlaceAhead FindPlaceAhead(const MovementPath_t& path, int next, const Vector& start, float distance) {
    const Vector first = path.m_ahead[next].position - start;
    Vector place = start;
    for (int i = next; distance > 0 && i < path.m_ahead.Count(); ++i) {
        const Vector piece = path.m_ahead[i].position - place;
        constexpr int kFirstTurn = 3; // the next points may well lie behind each other
        // Back means against the first piece, not the one before. The walk ends at the last point
        // before the turn.
        if (DotProduct(piece, first) < 0 && i >= kFirstTurn) return {place, true};
        const float length = piece.Length();
        if (length >= distance && length > 0) return {place + piece * (distance / length)};
        place = path.m_ahead[i].position;
        distance -= length;
    }
    return {place};
}

// The velocity that a spring to the target gives. Its tension is limited, however far the target is.
Vector CDampedPathAnimMotorUpdater::GetSpringVelocity(const Vector& position, Vector velocity, const Vector& target,
                                                      float elapsed) const {
    Vector offset = position - target;
    const float length = VectorNormalize(offset);
    // By default a target 250 away pulls like one at 100, and one 0.2 away like one at 1.
    offset *= std::max(std::min(length, m_flMaxSpringTension), m_flMinSpringTension);
    CriticallyDampedSpringVector(offset, velocity, elapsed, m_flSpringConstant);
    return velocity;
}

Vector CDampedPathAnimMotorUpdater::Follow(CAnimUpdateContext& context, MovementData_t& data,
                                           const MovementPath_t& path) const {
    DampedPathMotorInstanceData& own = context.Get(m_data);
    const Vector& position = context.GetSettings().m_startingLocalToWorld.position;
    const float horizon = m_flAnticipationTime, elapsed = context.GetDeltaTime(), topSpeed = data.m_flTargetMoveSpeed;
    if (horizon <= 0) return position;
    const int next = path.FindNextPoint(position);
    const Vector direction = VectorNormalized(path.m_ahead[next].position - position);
    // A new goal releases the brake, which otherwise holds from frame to frame.
    if (data.m_bGoalChanged) own.m_bStopping = false;

    // How far it gets while it speeds up towards the next point, and where that is on the path.
    SmoothMotion motion{own.m_vVelocity, own.m_vAcceleration, {}};
    const Vector wanted = direction * topSpeed;
    motion.jerk = GetJerkToVelocity(motion, wanted, horizon);
    const float speedUp = GetTimeToVelocity(motion, wanted);
    // With 1 s to look ahead, a top speed of 200 and that speed reached after 0.4 s, the other 0.6
    // s add 120. Without a crossing in that span, the fitted motion alone counts.
    const float distance = speedUp > 0 && speedUp < horizon
                               ? motion.DisplacementAt(speedUp).Length() + topSpeed * (horizon - speedUp)
                               : motion.DisplacementAt(horizon).Length();
    const PlaceAhead ahead = FindPlaceAhead(path, next, position, std::min(distance, horizon * topSpeed));

    // The first jerk only served to find the place. This one aims to be there when the time is up,
    // and gives this frame's velocity.
    motion.jerk = GetJerkToDisplacement(motion, ahead.position - position, horizon);
    Vector velocity = motion.VelocityAt(elapsed);
    const Vector acceleration = motion.AccelerationAt(elapsed);
    constexpr float kSlowest = 0.25f; // of the top speed
    // Keeps a start from crawling: at a top speed of 200 it begins with 50. The brake comes later
    // and may go below.
    if (velocity.Length() < kSlowest * topSpeed) velocity = VectorNormalized(velocity) * (kSlowest * topSpeed);

    // Where the path ends or turns back, a spring brakes.
    const Vector braked = GetSpringVelocity(position, motion.velocity, ahead.position, elapsed);
    const bool isTooFast = velocity.Length() > braked.Length();
    const Vector goal = path.GetGoal();
    // The exact comparison can hold since FindPlaceAhead returns an end point as it is. The brake
    // also waits until the motion itself is slowing down towards that point.
    if (goal.x == ahead.position.x && goal.y == ahead.position.y && !data.m_bGoalChanged && isTooFast &&
        DotProduct(ahead.position - position, acceleration + motion.jerk * elapsed) < 0)
        own.m_bStopping = true;
    if (own.m_bStopping || (ahead.turnsBack && isTooFast)) velocity = braked;
    float speed = velocity.Length();
    // A turn is passed at some speed, but a stop must be able to reach 0.
    if (ahead.turnsBack && !own.m_bStopping) speed = std::max(speed, m_flMinSpeedScale * topSpeed);
    const float left = path.GetLengthFrom(position);
    // With 4 units left and a frame of 0.05 s, 200 becomes 80, so the end isn't overshot.
    if (speed * elapsed > left) speed = left / elapsed;

    context.Set(data.m_vMoveDir, direction);
    context.Set(data.m_flCurrentMoveSpeed, speed);
    context.Set(data.m_vAcceleration, acceleration);
    // The next update starts from the speed as limited here, turned towards the next point, not
    // from the fitted velocity.
    own.m_vVelocity = direction * speed;
    own.m_vAcceleration = acceleration;
    return ahead.position;
}
