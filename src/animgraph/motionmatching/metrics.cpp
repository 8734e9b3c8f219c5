/*
 * Turns the character's movement, path, goal and feet into the numbers by which motions are
 * matched. Queries come out in plain units and as the character sees them, with distances along
 * the path and to the goal brought to the model's scale. Stored samples come in normalized, so
 * code that needs true angles or lengths denormalizes them first. Where the playing motion is
 * turned or stretched by its selection, ComputeCurrentValue applies that to its sample, so that it
 * is judged by where it will really lead. Bounds are written only where a limit applies, so the
 * caller has to fill in open limits beforehand.
 */
#include "animgraph/motionmatching/metrics.h"

#include "animgraph/graph.h"
#include "animgraph/headings.h"
#include "animgraph/look.h"
#include "animgraph/motionmatching/livefeet.h"
#include "animgraph/movement/movement.h"
#include "animgraph/nodes/children.h"
#include "animgraph/updatecontext.h"
#include "mathlib/angles.h"

#include <algorithm>

using Reflection::CTypeInfo;
using namespace Attribute::MotionMatching;

// These attributes have to agree with the overrides: a class that has its own ComputeCurrentValue
// is registered with the first, and one that also has its own InterpolateSamples with both. Change
// them together.
static void ReflectCurrentValue(CTypeInfo& type) { type.AddAttribute(UsesCustomCurrentValue()); }
static void ReflectDirections(CTypeInfo& type) {
    type.AddAttribute(UsesCustomCurrentValue());
    type.AddAttribute(UsesCustomSampleInterpolation());
}

ENUM_ROWS(VelocityMetricMode, VELOCITY_METRIC_MODES)
#define METRIC(Class, label_, ...)                                                                                     \
    REFLECTED_CLASS(Class, CMotionMetricEvaluator, .label = label_ __VA_OPT__(, ) __VA_ARGS__)
METRIC(CCurrentVelocityMetricEvaluator, "Current Velocity")
METRIC(CCurrentRotationVelocityMetricEvaluator, "Current Rotation Velocity")
METRIC(CFutureVelocityMetricEvaluator, "Future Velocity", .reflect = ReflectDirections)
METRIC(CFutureFacingMetricEvaluator, "Future Facing", .reflect = ReflectDirections)
METRIC(CPathMetricEvaluator, "Path", .reflect = ReflectCurrentValue)
METRIC(CDistanceRemainingMetricEvaluator, "Distance Remaining", .reflect = ReflectCurrentValue)
METRIC(CStepsRemainingMetricEvaluator, "Steps Remaining")
METRIC(CTimeRemainingMetricEvaluator, "Time Remaining")
METRIC(CBlockSelectionMetricEvaluator, "Block Selection")
METRIC(CBonePositionMetricEvaluator, "Bone Position")
METRIC(CBoneVelocityMetricEvaluator, "Bone Velocity")
METRIC(CFootCycleMetricEvaluator, "Foot Cycle", .reflect = ReflectCurrentValue)
METRIC(CFootPositionMetricEvaluator, "Foot Position")

// --- What metrics ask -----------------------------------------------------------------------------------

static const CMovementComponentUpdater* FindMovement(const CAnimUpdateContext& context) {
    return context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
}

static const MovementPath_t* FindPath(CAnimUpdateContext& context) { // null when the character has nowhere to go
    const CMovementComponentUpdater* movement = FindMovement(context);
    return movement && !movement->GetPath(context).IsEmpty() ? &movement->GetPath(context) : nullptr;
}

// Keeps only position and yaw, so pitch and roll of the character don't tilt what is measured from
// here.
static PositionAndYaw_t GetPlace(const MotionMetricInput& input) {
    return TransformToPositionYaw(input.data.m_transform);
}

// The distance is that of the model, as animations have it. The path is in the world.
static PositionAndYaw_t GetPathPoint(const MotionMetricInput& input, const MovementPath_t& path, float distance) {
    // At a scale of 2, a model distance of 100 is sampled 200 units along the path in the world.
    const PositionAndYaw_t place = GetPlace(input);
    return path.Sample(place.Position(), place.yaw, distance * input.context.GetScale());
}

// Takes degrees and gives a vector of length 1: 0 is straight ahead, (1, 0).
static Vector GetDirection(float heading) { return PositionAndYaw_t(0, 0, 0, heading).GetHeading(); }

static void SetVector2D(std::span<float> out, const Vector& v) { out[0] = v.x, out[1] = v.y; }

// --- How it moves now -----------------------------------------------------------------------------------

bool CCurrentVelocityMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    // The velocity is in the world, so it is turned into the character's frame: running at 100 the
    // way it faces gives (100, 0), whatever its yaw.
    SetVector2D(out, RotateIntoFrame(input.data.m_transform.orientation, input.data.m_vecVelocity));
    return true;
}

bool CCurrentRotationVelocityMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input,
                                                                std::span<float> out) const {
    const float step = input.context.GetDeltaTime();
    const CTransform& before = input.context.GetSettings().m_startingLocalToWorld;
    // AngleDiff keeps the turn small across the wrap: from 175 to -175 degrees is a turn of 10,
    // not of -350. In a step of 0.1 seconds that makes 100 degrees a second.
    const float turn =
        AngleDiff(QuaternionAngles(input.data.m_transform.orientation).y, QuaternionAngles(before.orientation).y);
    // An update without any time passing would divide by 0, so it counts as no turning.
    out[0] = step > 0 ? turn / step : 0;
    return true;
}

// --- Future velocity ------------------------------------------------------------------------------------

bool CFutureVelocityMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    Vector velocity;
    if (const MovementPath_t* path = FindPath(input.context)) {
        // FindMovement needs no check here, since FindPath gives a path only if there is a
        // movement component. What remains is measured from the wanted point, not from the
        // character: with the goal 150 away and m_flDistance 100, it is 50.
        const float remaining = FindMovement(input.context)->GetGoalDistanceInModel(input.context) - m_flDistance;
        const float heading = GetPathPoint(input, *path, m_flDistance).yaw - GetPlace(input).yaw;
        // Within the stopping distance the speed eases down to 0 at the goal. With 50 of 100
        // remaining, a smooth step of 0.5 leaves half the target speed.
        const bool isStopping = remaining < m_flStoppingDistance;
        const float speed =
            isStopping ? m_flTargetSpeed * SmoothStep(remaining / m_flStoppingDistance) : m_flTargetSpeed;
        // Past the goal, or without a path, the velocity keeps its default value. The test also
        // covers a stopping distance of 0: the division above is then reached only with a negative
        // remainder, and its result is dropped here.
        if (remaining > 0) velocity = GetDirection(heading) * speed;
    }
    switch (m_eMode) {
    case VelocityMetricMode::DirectionOnly: SetVector2D(out, VectorNormalized(velocity)); break;
    case VelocityMetricMode::MagnitudeOnly: out[0] = velocity.Length(); break;
    case VelocityMetricMode::DirectionAndMagnitude: SetVector2D(out, velocity); break;
    }
    return true;
}

// The playing motion turns as its correction says; so its future direction does.
static Vector CorrectDirection(const Vector& direction, const RotationCorrection_t& correction, float distance,
                               float time) {
    // Distance and time are capped at those of the correction, because it is complete by then: a
    // point 150 ahead turns as far as one at 100 if the correction ends at 100.
    if (!correction.IsInForce()) return direction;
    return GetDirection(correction.Apply(
        GetHeading(direction), std::min(distance, correction.m_flDistance), std::min(time, correction.m_flTime)));
}

bool CFutureVelocityMetricEvaluator::ComputeCurrentValue(const MotionMetricInput& input,
                                                         std::span<float> values) const {
    // A turn doesn't change a speed, and in this mode there is only one value, so values[1] must
    // not be read.
    if (m_eMode == VelocityMetricMode::MagnitudeOnly) return false;
    // The sample comes in normalized but is written back in plain units, as ComputeQueryValue
    // writes its own.
    const Vector velocity(DenormalizeValue(0, values[0]), DenormalizeValue(1, values[1]), 0);
    // FLT_MAX leaves the time to the cap in CorrectDirection, so only the distance decides how
    // much of the turn has been made.
    const Vector direction =
        CorrectDirection(VectorNormalized(velocity), input.data.m_currentSelection.m_correction, m_flDistance, FLT_MAX);
    const bool hasLength = m_eMode == VelocityMetricMode::DirectionAndMagnitude;
    SetVector2D(values, hasLength ? direction * velocity.Length() : direction);
    return true;
}

// The shorter way round from one direction to the other.
static Vector InterpolateDirections(const Vector& a, const Vector& b, float t) {
    // Blending the components instead would cut the corner: halfway between two directions 90
    // degrees apart, the length would be only 0.71. Blending headings keeps it at 1, and from 170
    // to -170 the middle is 180, not 0.
    const float heading = GetHeading(a);
    return GetDirection(heading + AngleDiff(GetHeading(b), heading) * t);
}

void CFutureVelocityMetricEvaluator::InterpolateSamples(std::span<float> out, float t, FeatureView a,
                                                        FeatureView b) const {
    if (m_eMode == VelocityMetricMode::MagnitudeOnly) return CMotionMetricEvaluator::InterpolateSamples(out, t, a, b);
    // Each axis is denormalized by its own index first, since a heading taken from normalized
    // components would be skewed wherever the two are normalized differently.
    const Vector from(DenormalizeValue(0, a[0]), DenormalizeValue(1, a[1]), 0);
    const Vector to(DenormalizeValue(0, b[0]), DenormalizeValue(1, b[1]), 0);
    // Length and direction are blended apart, so a turn costs no speed: halfway between 100 and
    // 200 the length is 150, however far apart the directions are.
    const float length = from.Length() + (to.Length() - from.Length()) * t;
    const Vector velocity = InterpolateDirections(from, to, t) * length;
    out[0] = NormalizeValue(0, velocity.x);
    out[1] = NormalizeValue(1, velocity.y);
}

// --- Future facing --------------------------------------------------------------------------------------

// In the world.
static float GetWantedHeading(CAnimUpdateContext& context, FacingMode mode, const PositionAndYaw_t& place) {
    // For the path, place.yaw is the path's own heading at the point passed in. The look target is
    // seen from that point too, not from where the character stands now. In the other modes the
    // facing vector is relative to the character as it was when the update began, so that
    // orientation turns it into the world.
    switch (mode) {
    case FacingMode::FacingMode_Path: return place.yaw;
    case FacingMode::FacingMode_LookTarget: {
        const auto* look = context.GetGraph().FindComponentOfClass<CLookComponentUpdater>();
        return look ? GetHeading(look->GetLookTarget(context) - place.Position()) : 0;
    }
    default:
        return GetHeading(QuaternionRotate(context.GetSettings().m_startingLocalToWorld.orientation,
                                           context.GetVectorValue(AnimVectorSource::FacingDirection)));
    }
}

bool CFutureFacingMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    float turn = 0;
    if (const CMovementComponentUpdater* movement = FindMovement(input.context)) {
        const PositionAndYaw_t place = GetPlace(input);
        const MovementPath_t* path = FindPath(input.context);
        // Without a path the character is judged where it stands; path facing then wants no turn
        // at all.
        const PositionAndYaw_t ahead = path ? GetPathPoint(input, *path, m_flDistance) : place;
        const FacingMode mode = movement->GetData(input.context).m_eFacingMode;
        // The wanted heading is in the world, so the character's yaw is taken off: to face 100
        // degrees while standing at 70 asks for a turn of 30. Without a movement component the
        // turn stays 0, which means straight ahead.
        turn = WrapHeading(GetWantedHeading(input.context, mode, ahead) - place.yaw);
    }
    SetVector2D(out, GetDirection(turn));
    return true;
}

bool CFutureFacingMetricEvaluator::ComputeCurrentValue(const MotionMetricInput& input, std::span<float> values) const {
    const Vector direction(DenormalizeValue(0, values[0]), DenormalizeValue(1, values[1]), 0);
    // Unlike future velocity, this passes a real time as well, since a correction made without a
    // path runs by time instead of distance.
    SetVector2D(values,
                CorrectDirection(
                    VectorNormalized(direction), input.data.m_currentSelection.m_correction, m_flDistance, m_flTime));
    return true;
}

void CFutureFacingMetricEvaluator::InterpolateSamples(std::span<float> out, float t, FeatureView a,
                                                      FeatureView b) const {
    const Vector direction = InterpolateDirections({DenormalizeValue(0, a[0]), DenormalizeValue(1, a[1]), 0},
                                                   {DenormalizeValue(0, b[0]), DenormalizeValue(1, b[1]), 0},
                                                   t);
    out[0] = NormalizeValue(0, direction.x);
    out[1] = NormalizeValue(1, direction.y);
}

RotationCorrection_t CFutureFacingMetricEvaluator::ComputeCorrection(const MotionMetricInput& input,
                                                                     FeatureView selected, FeatureView query) const {
    RotationCorrection_t correction;
    // Both views are used as they are, so they have to be in plain units here, not normalized like
    // the samples in ComputeCurrentValue.
    const float wanted = GetHeading({query[0], query[1], 0});
    // The motion's own turn is expressed close to the wanted one, so that the ratio and the
    // difference below don't contain a full turn: for a wanted 170, an own turn of -170 counts as
    // 190.
    const float own = YawNearReference(GetHeading({selected[0], selected[1], 0}), wanted);
    // A motion that turns by itself has its turn scaled: 60 degrees where 90 are wanted gives 1.5.
    // One that goes straight has nothing to scale, and the division would fail, so the whole
    // difference becomes an offset.
    if (std::abs(own) > 0.001f)
        correction.m_flScale = wanted / own;
    else
        correction.m_flOffset = wanted - own;
    // When the motion already turns as wanted, neither distance nor time is set. Otherwise just
    // one of them is: the distance along a path, the time without one.
    if (std::abs(wanted - own) <= 0.001f) return correction;
    if (FindPath(input.context)) {
        correction.m_flDistance = m_flDistance;
        return correction;
    }
    correction.m_flTime = m_flTime;
    const MotionSelection& selection = input.data.m_currentSelection;
    const MotionClip clip = input.dataSet.FindClip(selection.m_nConfigIndex.Get());
    // A motion that doesn't loop has to finish the turn before it ends. At cycle 0.75 of a 2
    // second clip 0.5 seconds are left, so an m_flTime of 1 is cut to 0.5. A looping clip goes on
    // and keeps the full time.
    if (clip && !clip.IsLooping())
        correction.m_flTime = std::min(m_flTime, (1 - selection.GetCycle(clip)) * clip.GetDuration());
    return correction;
}

// --- Path -----------------------------------------------------------------------------------------------

CPathMetricEvaluator::CPathMetricEvaluator(CUtlVector<float> samples) : m_pathTimeSamples(std::move(samples)) {
    // Sample i fills values 2i and 2i + 1, so the order decides which value stands for which
    // point. Sorting makes it independent of the order in which the samples were given.
    std::ranges::sort(m_pathTimeSamples);
}

bool CPathMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    const MovementPath_t* path = FindPath(input.context);
    const PositionAndYaw_t place = GetPlace(input);
    for (size_t i = 0; i < out.size() / 2; ++i) {
        Vector point;
        // Without a path each point keeps its default value.
        if (path) {
            const PositionAndYaw_t ahead = GetPathPoint(input, *path, m_pathTimeSamples[i] * m_flDistance);
            // The point is found in the world, so it is first brought into the character's frame
            // and then divided by the scale, undoing what GetPathPoint multiplied in.
            point = place.InverseTransformPoint(ahead.Position()) * input.context.GetInverseScale();
        }
        SetVector2D(out.subspan(2 * i), point);
    }
    return true;
}

bool CPathMetricEvaluator::ComputeCurrentValue(const MotionMetricInput& input, std::span<float> values) const {
    const MotionSelection& selection = input.data.m_currentSelection;
    const RotationCorrection_t& correction = selection.m_correction;
    for (size_t i = 0; i < values.size() / 2; ++i) {
        Vector point(
            DenormalizeValue(int(2 * i), values[2 * i]), DenormalizeValue(int(2 * i + 1), values[2 * i + 1]), 0);
        const float distance = m_pathTimeSamples[i] * m_flDistance;
        // Only points ahead are changed; a correction can't move ground already covered. The
        // offset grows with the distance and then stays: with 30 degrees over 100 units, a point
        // at 50 is turned by 15 and one at 150 by 30.
        if (distance > 0) {
            point = selection.ScaleDistance(point);
            if (correction.m_flDistance > 0 && correction.m_flOffset != 0)
                point =
                    VectorYawRotate(point, correction.m_flOffset * std::min(distance / correction.m_flDistance, 1.0f));
        }
        SetVector2D(values.subspan(2 * i), point);
    }
    return true;
}

// --- What is left of the motion -------------------------------------------------------------------------

static float GetGoalDistance(CAnimUpdateContext& context) {
    return context.GetFloatValue(AnimValueSource::GoalDistance) * context.GetInverseScale();
}

void CDistanceRemainingMetricEvaluator::GetValueBounds(CAnimUpdateContext& context, std::span<float> lower,
                                                       std::span<float> upper) const {
    // Returning early leaves the caller's limits as they are: without a path nothing is bounded.
    if (!FindPath(context)) return;
    if (m_bFilterFixedMinDistance) lower[0] = m_flMinDistance;
    if (!m_bFilterGoalDistance) return;
    const float goal = GetGoalDistance(context);
    if (goal > m_flStartGoalFilterDistance) return;
    // Near the goal, the goal replaces the fixed minimum even if it is smaller, so short motions
    // can still be chosen there. With the goal at 80 and an overshoot scale of 1.2, the bounds are
    // 80 and 96.
    lower[0] = goal;
    if (m_bFilterGoalOvershoot) upper[0] = goal * m_flMaxGoalOvershootScale;
}

bool CDistanceRemainingMetricEvaluator::MayLoop(CAnimUpdateContext& context, FeatureView values) const {
    float lower = -FLT_MAX, upper = FLT_MAX;
    // The open limits are set beforehand because GetValueBounds may write nothing; a lower limit
    // still at -FLT_MAX then means that looping is free.
    GetValueBounds(context, {&lower, 1}, {&upper, 1});
    constexpr float kNear = 1; // samples aren't more exact
    // The sample is normalized, so the bound is normalized too before they are compared. With the
    // goal at 80, a motion with 79 left may loop and one with 78 may not.
    return lower == -FLT_MAX || values[0] >= NormalizeValue(0, lower - kNear);
}

bool CDistanceRemainingMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    // Beyond the cap goals look alike, so a far goal doesn't outweigh the other metrics.
    out[0] = std::min(m_flMaxDistance, GetGoalDistance(input.context));
    return true;
}

bool CDistanceRemainingMetricEvaluator::ComputeCurrentValue(const MotionMetricInput& input,
                                                            std::span<float> values) const {
    // ScaleDistance works on vectors, so the distance travels as the x of one and is read back
    // from there.
    values[0] = input.data.m_currentSelection.ScaleDistance({DenormalizeValue(0, values[0]), 0, 0}).x;
    return true;
}

void CStepsRemainingMetricEvaluator::GetValueBounds(CAnimUpdateContext& context, std::span<float> lower,
                                                    std::span<float>) const {
    // The minimum counts only while there is a path; a character with nowhere to go may enter a
    // motion with fewer steps left.
    if (FindPath(context)) lower[0] = m_flMinStepsRemaining;
}

void CTimeRemainingMetricEvaluator::GetValueBounds(CAnimUpdateContext&, std::span<float> lower,
                                                   std::span<float>) const {
    lower[0] = m_flMinTimeRemaining;
}

bool CTimeRemainingMetricEvaluator::ComputeQueryValue(const MotionMetricInput&, std::span<float> out) const {
    // The query is a constant, so samples match better the nearer their remaining time is to it.
    out[0] = m_flMaxTimeRemaining;
    return true;
}

void CBlockSelectionMetricEvaluator::GetValueBounds(CAnimUpdateContext&, std::span<float> lower,
                                                    std::span<float>) const {
    lower[0] = 0;
}

// --- The feet -------------------------------------------------------------------------------------------

bool CFootCycleMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    for (int i = 0; i < m_footIndices.Count(); ++i) {
        const int foot = m_footIndices[i];
        const float cycle = foot == -1 ? 0 : GetLiveFoot(input.context, foot).m_flCycle;
        // A cycle of 0.25 becomes 90 degrees, the point (0, 1). On the circle 0.95 and 0.05 lie
        // close together, as they do in a step, while as plain numbers they would be almost a
        // whole step apart. A missing foot gets cycle 0, so its two values are still filled.
        SetVector2D(out.subspan(size_t(2 * i)), GetDirection(cycle * 360));
    }
    return true;
}

bool CFootPositionMetricEvaluator::ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    if (!input.context.GetGraph().GetFootLockNode()) return false; // they are where the motion has them
    // Live feet are in the world, and the transform from the start of the update takes them into
    // the character's frame. It is the same for each foot, so it is inverted once.
    const CTransform toCharacter = InvertCTransform(input.context.GetSettings().m_startingLocalToWorld);
    for (int i = 0; i < m_footIndices.Count(); ++i) {
        Vector position;
        if (m_footIndices[i] != -1) {
            const LiveFoot_t foot = GetLiveFoot(input.context, m_footIndices[i]);
            position = toCharacter.TransformPoint(m_bIgnoreSlope ? foot.m_vPositionIgnoringSlope : foot.m_vPosition);
        }
        // A missing foot still takes its three values, so those of the feet after it stay in
        // place.
        for (int axis = 0; axis < 3; ++axis) out[size_t(3 * i + axis)] = position[axis];
    }
    return true;
}
