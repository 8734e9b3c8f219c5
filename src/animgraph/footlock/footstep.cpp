#include "animgraph/footlock/footstep.h"

#include "animgraph/cycles.h"
#include "animgraph/footlock/footlocknode.h"
#include "animgraph/graph.h"
#include "animgraph/headings.h"
#include "animgraph/movement/carriedway.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/directions.h"
#include "animgraph/poses/rotations.h"

static const Vector kUp(0, 0, 1);

static float Lerp(float a, float b, float t) { return a + (b - a) * t; }
static Vector Lerp(const Vector& a, const Vector& b, float t) { return a + (b - a) * t; }
static Vector ProjectOntoLine(const Vector& point, const Vector& a, const Vector& b) {
    const Vector way = b - a;
    const float length = way.LengthSqr();
    return length > 0 ? a + way * (DotProduct(point - a, way) / length) : a;
}
bool IsOtherPlace(const Vector& a, const Vector& b) {
    const Vector way = a - b;
    return std::max({std::abs(way.x), std::abs(way.y), std::abs(way.z)}) > 0.001f;
}
// Along the ground, and as long as that.
static Vector GetDirectionOnGround(float yaw, const Vector& normal, float length) {
    const Vector direction = HeadingToDirection(yaw);
    return VectorNormalized(CrossProduct(normal, CrossProduct(direction, normal))) * length;
}

Vector FootPlacement::GetHeelToToe(float length) const { return GetDirectionOnGround(GetYaw(), normal, length); }

CFootStepper::CFootStepper(const CFootLockUpdateNode& node, CAnimUpdateContext& context, int foot)
    : m_Node(node), m_Context(context), m_Settings(node.m_footSettings[foot]), m_Foot(node.GetStep(context, foot)),
      m_Shown(node.GetShownFoot(context, foot)), m_Root(m_Foot.m_root) {}

// --- Where a foot is on its way -------------------------------------------------------------------------

CFootTrajectory CFootStepper::GetInterpolatedStep() const {
    const CFootTrajectory &from = m_Foot.m_step, &to = m_Foot.m_nextStep;
    if (!(to.m_flProgression > from.m_flProgression)) return from;
    const float duration = m_Foot.m_flBlendEnd - m_Foot.m_flBlendStart;
    const float elapsed = m_Context.GetTime() - m_Foot.m_flBlendStart;
    const float t = duration > 0 ? std::clamp(elapsed / duration, 0.0f, 1.0f) : 1;
    CFootTrajectory step;
    step.m_vOffset = Lerp(from.m_vOffset, to.m_vOffset, t);
    step.m_flRotationOffset = Lerp(from.m_flRotationOffset, to.m_flRotationOffset, t);
    step.m_flProgression = Lerp(from.m_flProgression, to.m_flProgression, t);
    return step;
}

// How much is left of what was seen before the last change of lock.
float CFootStepper::GetFade() const {
    return 1 - CalcCycleFromTime(m_Foot.m_flOffsetStart, m_Context.GetTime(), 1, m_Node.m_flBlendTime, false);
}

float CFootStepper::GetYaw(const CFootTrajectory& step) const {
    return Lerp(m_Foot.m_previous.GetYaw(), m_Foot.m_lock.GetYaw(), step.m_flProgression) + step.m_flRotationOffset +
           m_Foot.m_flYawOffset * GetFade();
}

Vector CFootStepper::GetNormal(const CFootTrajectory& step) const {
    const Quaternion turn = RotationBetweenVectors(m_Foot.m_previous.normal, m_Foot.m_lock.normal);
    return QuaternionRotate(BlendRotations({}, turn, step.m_flProgression), m_Foot.m_previous.normal);
}

Vector CFootStepper::GetHeelToToe(const CFootTrajectory& step, const PositionAndYaw_t& root) const {
    float yaw = GetYaw(step);
    if (m_Node.m_bApplyFootRotationLimits) {
        const float resting = root.yaw + GetRestingYaw(m_Context.GetModel(), m_Settings.m_nFootIndex);
        yaw = resting + std::max(std::min(std::remainder(yaw - resting, 360.0f), m_Settings.m_flMaxRotationLeft),
                                 -m_Settings.m_flMaxRotationRight);
    }
    return GetDirectionOnGround(yaw, GetNormal(step), m_Settings.m_flFootBaseLength * m_Context.GetScale());
}

static Vector GetPointBetween(const PositionAndYaw_t& root, const CFootTrajectory& step, const Vector& a,
                              const Vector& b) {
    return GetPointOfStride(root, step, {a, 0}, {b, 0}).Position();
}

// The height above a, straight up from there, at which a slope that goes through b is.
static float GetHeightOfSlope(const Vector& from, const Vector& through, const Vector& normal) {
    return normal.z != 0 ? DotProduct(through - from, normal) / normal.z : 0;
}

// How far the way is lifted in its middle, to get over the edge between two slopes.
float CFootStepper::GetArcHeight(const FootPlacement& start, const FootPlacement& end) const {
    const Vector middle = (start.position + end.position) * 0.5f;
    const float height = std::max(GetHeightOfSlope(middle, start.position, start.normal),
                                  GetHeightOfSlope(middle, end.position, end.normal));
    return height * 0.63661975f * m_Node.GetPoseData(m_Context).m_vTiltPlaneNormal.z;
}

Vector CFootStepper::GetPosition(CFootTrajectory step, const PositionAndYaw_t& root, const FootPlacement& start,
                                 const FootPlacement& end) const {
    const Vector from = start.position, to = end.position;
    const float length = (to - from).Length(), animatedLength = m_Foot.m_vToStrideStart.Length();
    if (m_Node.m_bModulateStepHeight && animatedLength > 0.5f) {
        const float ratio = length / animatedLength;
        if (ratio > 1)
            step.m_vOffset.z *= 1 + ratio * m_Node.m_flStepHeightIncreaseScale;
        else if (m_Node.m_flStepHeightDecreaseScale > 0)
            step.m_vOffset *= ratio / m_Node.m_flStepHeightDecreaseScale;
    }
    Vector position = GetPointBetween(root, step, from, to);
    const float arc = std::sin(std::clamp(step.m_flProgression, 0.0f, 1.0f) * 3.1415927f);

    if (m_Node.m_flStrideCurveScale > 0) { // round the standing leg, as the animation does
        const Vector midpoint = root.TransformPoint(m_Foot.m_vMidpoint);
        Vector side =
            (midpoint - ProjectOntoLine(midpoint, from, to)) - (position - ProjectOntoLine(position, from, to));
        side = Vector(side.x, side.y, 0) * arc;
        const float limit = length * m_Node.m_flStrideCurveLimitScale;
        if (side.Length() > limit) side = VectorNormalized(side) * limit;
        position += side * m_Node.m_flStrideCurveScale;
    }
    if (m_Node.m_bEnableVerticalCurvedPaths) position.z += arc * GetArcHeight(start, end);
    return position + m_Foot.m_vPositionOffset * GetFade();
}

CFootStepper::Seen CFootStepper::GetSeen() const {
    const CFootTrajectory& before = m_Foot.m_step;
    const CFootTrajectory now = GetInterpolatedStep();
    const Vector from = m_Foot.m_previous.position, to = m_Foot.m_lock.position;
    Seen seen{m_Shown.m_footBase.m_vToePosition, GetYaw(now), before.m_flProgression};
    if (std::abs(before.m_flProgression - now.m_flProgression) < 0.5f) {
        seen.position += GetPointBetween(m_Root, now, from, to) - GetPointBetween(m_Root, before, from, to);
        seen.progress = now.m_flProgression;
    }
    return seen;
}

// --- Changes of the lock --------------------------------------------------------------------------------

// Who runs on stairs steps too far above or below himself. The ground halfway then says where to look.
void CFootStepper::FindGroundAhead(FootPlacement& next) const {
    if (TraceGround(m_Context, m_Settings, next, true, false)) return;
    FootPlacement halfway = next, farther = next;
    halfway.position = (m_Root.Position() + next.position) * 0.5f;
    if (!TraceGround(m_Context, m_Settings, halfway, true, false)) return;
    farther.position.z += 2 * (halfway.position.z - m_Root.z);
    if (TraceGround(m_Context, m_Settings, farther, true, false)) next = farther;
}

// Where the animation steps next, on the ground.
void CFootStepper::FollowAnimation(const CFootMotionState& animated, bool isGroundKnown) {
    FootPlacement& current = m_Foot.m_current;
    current.root = ConcatPositionYaw(m_Root, animated.m_toNextStance);
    current.yawOffset = animated.m_flNextStanceDirection;
    const Vector position = current.root.TransformPoint(animated.m_vNextStancePosition);
    const Vector way = position - current.position;
    if (isGroundKnown && std::abs(way.x) <= 0.01f && std::abs(way.y) <= 0.01f) return;
    current.position = position;
    FindGroundAhead(current);
    m_Foot.m_height.target = current.position.z;
    m_Foot.m_normal.target = current.normal;
}

// A lift takes along who stands on it. Where nobody looks for the ground, it is as high as the character.
void CFootStepper::FollowGround(float rootRise, const CFootMotionState& animated) {
    FootPlacement &lock = m_Foot.m_lock, &previous = m_Foot.m_previous;
    const auto getRise = [&](const FootPlacement& placement, float height) {
        if (!m_Settings.FindsGround(m_Context))
            return animated.IsValid() ? 0 : rootRise; // a foot that walks up a slope stays where it stands
        FootPlacement below = placement;
        TraceGround(m_Context, m_Settings, below, false, false);
        return below.position.z - height;
    };
    const float carried = getRise(previous, previous.position.z);
    previous.position.z += carried;
    // So does what is seen, but not farther than the character: the ground may also differ from where it was found.
    m_Shown.m_footBase.m_vToePosition.z += std::clamp(carried, std::min(rootRise, 0.0f), std::max(rootRise, 0.0f));
    const bool stands = m_Foot.m_bPlanted || m_Foot.m_bHold; // in the air, the spring is on its way to the ground
    const float rise = getRise(lock, stands ? lock.position.z : m_Foot.m_height.target);
    lock.position.z += rise;
    m_Foot.m_height.value += rise;
}

// What moves the character takes along where he merely stands.
void CFootStepper::CarryAlong() {
    const CarriedWay_t way = GetCarriedWay(m_Context, m_Node.m_pChildNode.Get(), m_Foot.m_root);
    const auto carry = [&](Vector& place) {
        const Vector there = way.CarryPoint(place);
        place = {there.x, there.y, place.z}; // FollowGround knows the height
    };
    for (FootPlacement* placement : {&m_Foot.m_lock, &m_Foot.m_previous}) {
        carry(placement->position);
        placement->root.yaw += way.turn;
    }
    carry(m_Shown.m_footBase.m_vToePosition);
}

void CFootStepper::SnapSprings() {
    m_Foot.m_height.Snap(m_Foot.m_current.position.z);
    m_Foot.m_normal.current = m_Foot.m_normal.target = m_Foot.m_current.normal;
    m_Foot.m_normal.velocity = {};
}

void CFootStepper::CopyStride(const CFootMotionState& animated) {
    m_Foot.m_vMidpoint = animated.m_vMidpointPosition;
    m_Foot.m_vToStrideStart = animated.m_vToStrideStartPos;
}

void CFootStepper::StandOn(const FootPlacement& placement) {
    m_Foot.m_previous = m_Foot.m_lock = placement;
    m_Foot.m_step = {};
    m_Foot.m_step.m_flProgression = 1;
}

// Yaws add up without wrapping: all of them have to stay within the same turn.
void CFootStepper::AlignRoots(const CFootMotionState& animated) {
    float& yaw = m_Foot.m_previous.root.yaw;
    const float shift = WrapYaw(yaw) - yaw;
    yaw += shift;
    m_Foot.m_lock.root.yaw += shift;
    m_Root = m_Foot.m_root = m_Root.WithYawNearReference(m_Foot.m_previous.root);
    FollowAnimation(animated);
}

// The foot stays where it was seen, and goes from there to where the step has it.
void CFootStepper::FadeFrom(const Vector& position, float yaw, const CFootTrajectory& step) {
    m_Foot.m_vPositionOffset = {};
    m_Foot.m_flYawOffset = 0;
    m_Foot.m_vPositionOffset = position - GetPosition(step, m_Root);
    m_Foot.m_flYawOffset = WrapHeading(yaw - m_Root.yaw) - WrapHeading(GetYaw(step) - m_Root.yaw);
    m_Foot.m_flOffsetStart = m_Context.GetTime();
}

// Turns the beginning of the step so that the foot has that yaw now.
void CFootStepper::BeginAt(float yaw, const CFootMotionState& animated) {
    const float progress = animated.m_trajectory.m_flProgression;
    if (progress == 1) return;
    m_Foot.m_previous.yawOffset = (yaw - m_Foot.m_current.GetYaw() * progress) / (1 - progress) -
                                  animated.m_trajectory.m_flRotationOffset - m_Foot.m_previous.root.yaw;
}

// Nothing of the past counts: the foot is where the animation has it.
void CFootStepper::Snap(const CFootMotionState& animated, bool reset) {
    FootPlacement placement;
    placement.root = m_Root;
    placement.root.yaw = WrapYaw(m_Root.yaw);
    placement.position = GetPointBetween(m_Root,
                                         animated.m_trajectory,
                                         m_Root.TransformPoint(animated.m_vStancePosition),
                                         m_Root.TransformPoint(animated.m_vNextStancePosition));
    placement.position.z = m_Root.z;
    placement.yawOffset =
        Lerp(animated.m_flStanceDirection, animated.m_flNextStanceDirection, animated.m_trajectory.m_flProgression);
    TraceGround(m_Context, m_Settings, placement, true, true);
    StandOn(placement);
    CopyStride(animated);
    m_Foot.m_vPositionOffset = {};
    m_Foot.m_flYawOffset = 0;
    m_Foot.m_flOffsetStart = m_Context.GetTime();
    AlignRoots(animated);
    SnapSprings();
    if (!reset) return;
    m_Shown.m_footBase = {m_Foot.m_previous.position, GetHeelToToe(m_Foot.m_step, m_Root), m_Foot.m_previous.normal, 1};
    m_Shown.m_flLockWeight = 1;
}

// After a fall that was too short to let go of the foot, what is left of where it stood fades.
void CFootStepper::Land(const CFootMotionState& animated) {
    const Vector position = m_Shown.m_footBase.m_vToePosition;
    const float yaw = GetYaw(m_Foot.m_step);
    Snap(animated, false);
    FadeFrom(position, yaw, m_Foot.m_step);
}

// The character has stopped in the middle of a step.
void CFootStepper::PlantInPlace(const CFootMotionState& animated) {
    const Seen seen = GetSeen();
    TraceGround(m_Context, m_Settings, m_Foot.m_current, true, false);
    StandOn(m_Foot.m_current);
    CopyStride(animated);
    SnapSprings();
    m_Foot.m_nPhase = FootPhase::Stance;
    m_Foot.m_bPlanted = true;
    AlignRoots(animated);
    m_Foot.m_bHold = false;
    FadeFrom(seen.position, seen.yaw, m_Foot.m_step);
}

// The animation goes somewhere else than the foot did.
void CFootStepper::TakeNewLock(const CFootMotionState& animated) {
    const Seen seen = GetSeen();
    const CFootTrajectory& step = animated.m_trajectory;
    const float progress = step.m_flProgression;
    const auto isAtEnd = [](float t) { return std::abs(t) <= 0.02f || std::abs(t - 1) <= 0.02f; };
    const Vector from = m_Foot.m_previous.position, to = m_Foot.m_lock.position;
    const Vector onLine = ProjectOntoLine(seen.position, from, to);
    if (std::abs(progress - 1) <= 0.02f || (isAtEnd(progress) && isAtEnd(seen.progress))) { // on the ground
        FootPlacement placement;
        placement.root = m_Root;
        placement.root.yaw = WrapYaw(m_Root.yaw);
        placement.position = {seen.position.x, seen.position.y, IsOtherPlace(from, to) ? onLine.z : from.z};
        placement.yawOffset = seen.yaw - step.m_flRotationOffset - m_Root.yaw;
        TraceGround(m_Context, m_Settings, placement, false, false);
        StandOn(placement);
        CopyStride(animated);
        m_Foot.m_nPhase = FootPhase::Stance;
        AlignRoots(animated);
        FadeFrom(seen.position, seen.yaw, step);
        m_Foot.m_bHold = true;
    } else { // in the air: the step began where it would have to, to be here now
        const Vector end = m_Foot.m_current.position;
        const Vector way = (onLine - end * progress) / (1 - progress) - end;
        const float longest = animated.m_vToStrideStartPos.Length();
        m_Foot.m_previous.position = end + (way.Length() > longest ? VectorNormalized(way) * longest : way);
        BeginAt(seen.yaw, animated);
        m_Foot.m_lock = m_Foot.m_current;
        CopyStride(animated);
        FadeFrom(seen.position, seen.yaw, step);
        AlignRoots(animated);
    }
    SnapSprings();
}

// The foot was lifted for its next step.
void CFootStepper::Advance(const CFootMotionState& animated) {
    const Vector seen = m_Shown.m_footBase.m_vToePosition;
    const float yaw = GetYaw(m_Foot.m_step);
    m_Foot.m_previous = m_Foot.m_lock;
    m_Foot.m_lock = m_Foot.m_current;
    BeginAt(yaw, animated);
    CopyStride(animated);
    if (m_Foot.m_bHold) FadeFrom(seen, yaw, animated.m_trajectory);
    m_Foot.m_bHold = false;
    AlignRoots(animated);
    SnapSprings();
}

// --- The update -----------------------------------------------------------------------------------------

// Blends go back and forth between the end of one stride and the beginning of the next. A foot that stands there hasn't
// stepped, unless the update was long enough for a whole step.
CFootMotionState CFootStepper::StayInStride(CFootMotionState animated) const {
    constexpr float kStands = 0.02f, kShortestStep = 0.25f; // of a stride
    // The context's own difference ends at 0.2 seconds.
    const float strides = (m_Context.GetTime() - m_Context.GetPreviousTime()) * animated.m_flStrideRate;
    if (strides >= kShortestStep) return animated;
    const bool beginsStride = m_Foot.m_bPlanted && !m_Foot.m_bHold && m_Foot.m_step.m_flProgression <= kStands;
    float& progress = animated.m_trajectory.m_flProgression;
    if (beginsStride && progress >= 1 - kStands) progress = 0;
    return animated;
}

void CFootStepper::Update(const PositionAndYaw_t& root, const CFootMotionState& given, bool snap, bool reset) {
    const CFootMotionState animated = StayInStride(given);
    const float step = m_Context.GetDeltaTime();
    FootPlacement &current = m_Foot.m_current, &lock = m_Foot.m_lock, &previous = m_Foot.m_previous;
    const float rise = root.z - m_Foot.m_root.z;
    if (!animated.IsValid() && m_Foot.m_nPhase != FootPhase::None) CarryAlong();
    m_Root = m_Foot.m_root = root.WithYawNearReference(m_Foot.m_root);
    if (rise != 0) FollowGround(rise, animated);
    FollowAnimation(animated, rise == 0);
    if (m_Settings.m_footstepLandedTagIndex != -1 && animated.m_nPhase != FootPhase::Off &&
        animated.m_nPhase != FootPhase::None)
        m_Context.ActivateTag(m_Settings.m_footstepLandedTagIndex, m_Context.GetTime());

    const bool turnsBack = DotProduct(current.position - lock.position, previous.position - lock.position) > 0;
    if (reset || snap) {
        Snap(animated, reset);
    } else if (m_Foot.m_nPhase == FootPhase::None) {
        Land(animated);
    } else if (!animated.IsValid() && lock.root != previous.root) {
        PlantInPlace(animated);
    } else if (turnsBack || (!m_Foot.m_bHold && animated.m_bFlag)) {
        TakeNewLock(animated);
    } else if (animated.IsValid() && m_Foot.m_step.m_flProgression - animated.m_trajectory.m_flProgression > 0.5f) {
        Advance(animated);
    } else {
        auto& height = m_Foot.m_height;
        height.Update(step);
        // A foot in the air reaches its ground when it lands, also when that has changed on the way.
        if (!m_Foot.m_bPlanted && !m_Foot.m_bHold && m_Settings.FindsGround(m_Context)) {
            const float before = m_Foot.m_step.m_flProgression, now = animated.m_trajectory.m_flProgression;
            const float share = before < 1 ? std::clamp((now - before) / (1 - before), 0.0f, 1.0f) : 1;
            height.value = Lerp(height.value, height.target, share);
        }
        current.position.z = height.value;
        current.normal = m_Foot.m_normal.Update(step);
    }

    if (!m_Foot.m_bHold) {
        if (animated.m_nPhase != FootPhase::None)
            m_Foot.m_bPlanted = animated.m_nPhase == FootPhase::Stance || animated.m_nPhase == FootPhase::Strike;
        if (!m_Foot.m_bPlanted) {
            lock = current;
            CopyStride(animated);
        }
        m_Foot.m_step = animated.m_trajectory;
    }
    const float progress = std::clamp(m_Foot.m_step.m_flProgression, 0.0f, 1.0f);
    FootBase_t& shown = m_Shown.m_footBase;
    const bool beginsStride = !animated.IsValid() || shown.m_flPhase - m_Foot.m_step.m_flProgression > 0.5f;
    // Uphill, the lock breaks at each push-off. The foot still has to find the ground in the same stride.
    const bool looksForGround = !m_Foot.m_bPlanted && m_Settings.FindsGround(m_Context);
    m_Shown.m_bCanLock = m_Shown.m_bCanLock || beginsStride || looksForGround;
    shown = {
        GetPosition(m_Foot.m_step, m_Root), GetHeelToToe(m_Foot.m_step, m_Root), GetNormal(m_Foot.m_step), progress};
    m_Foot.m_nPhase = animated.m_nPhase;
    DrawDebug();
    if (!(step > 0)) return;
    m_Foot.m_nextStep = animated.m_nextTrajectory;
    m_Foot.m_flBlendStart = m_Context.GetTime();
    m_Foot.m_flBlendEnd = m_Foot.m_flBlendStart + step;
}
