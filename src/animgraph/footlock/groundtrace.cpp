// Finds the ground under a foot.

#include "animgraph/components/slope.h"
#include "animgraph/convars.h"
#include "animgraph/footlock/footlocknode.h"
#include "animgraph/graph.h"
#include "animgraph/nodes/directions.h"
#include "animgraph/poses/rotations.h"
#include "animgraph/tracequery.h"

// Straight up in the world: the direction a sweep leans away from, and the ground's normal where
// nothing says otherwise.
static const Vector kUp(0, 0, 1);

// Without a slope component in the graph the ground counts as level.
Vector GetSlopeNormal(CAnimUpdateContext& context) {
    const auto* slope = context.GetGraph().FindComponentOfClass<CSlopeComponentUpdater>();
    return slope ? slope->GetSlopeNormal(context) : kUp;
}

namespace {

struct GroundHit {
    AnimGraphTraceResult_t trace;
    bool isGround = false;
    float Height() const { return trace.m_vPosition.z; }
};

} // namespace

// Sweeps a box from one trace height above the point to one below it, along `up`. With a height of
// 10, a point at z 5 finds ground between 15 and -5. The box reaches from 0 to twice its radius
// above the swept point, so it's the bottom that follows the line.
static GroundHit TracePoint(CAnimUpdateContext& context, const TraceSettings_t& settings, const Vector& point,
                            const Vector& up) {
    const float radius = settings.m_flTraceRadius * context.GetScale(),
                height = settings.m_flTraceHeight * context.GetScale();
    const Vector top = point + up * height, bottom = point - up * height;
    GroundHit hit;
    hit.trace = context.m_pTraceQuery->TraceBox({-radius, -radius, 0}, {radius, radius, 2 * radius}, top, bottom);
    // A box that starts inside something has met no surface to stand on. The trace keeps its hit
    // flag, which still matters when only the heel finds ground.
    hit.isGround = hit.trace.m_bHit && !hit.trace.m_bStartedInside;
    if (ik_debug_groundtraces.GetOrDefault())
        DrawGroundTrace(*context.m_pVisualization, top, bottom, radius, hit.isGround ? &hit.trace : nullptr);
    return hit;
}

// A foot between two such places stands on the higher one instead of on the slope between them.
static bool IsEdge(const GroundHit& toe, const GroundHit& heel, float footLength) {
    if (toe.trace.m_bIsStep || heel.trace.m_bIsStep) return true;
    // That is 1 / cos(65°): with a foot of 4, hits more than about 9.46 apart lie on an edge.
    constexpr float kSteepest = 2.3662016f; // a foot reaches that many times its length at 65 degrees
    if (animgraph_footlock_auto_ledge_detection.GetOrDefault() &&
        (toe.trace.m_vPosition - heel.trace.m_vPosition).Length() > footLength * kSteepest)
        return true;
    // Within 0.01 of upright is a tilt of about 8 degrees. A slope that rises as much as a stair
    // has tilted normals and isn't taken for one.
    const auto isFlat = [](const GroundHit& hit) { return std::abs(hit.trace.m_vNormal.z - 1) <= 0.01f; };
    return animgraph_footlock_auto_stair_detection.GetOrDefault() && isFlat(toe) && isFlat(heel) &&
           std::abs(toe.Height() - heel.Height()) >= 5;
}

bool TraceGround(CAnimUpdateContext& context, const FootFixedSettings& settings, FootPlacement& placement, bool rotate,
                 bool force) {
    // `force` overrides the setting only, not a missing trace query or the console variable. The
    // placement stays untouched.
    if (!context.m_pTraceQuery || (!settings.m_bEnableTracing && !force) ||
        !animgraph_footlock_trace_ground_enabled.GetOrDefault())
        return false;
    const Quaternion slope =
        BlendRotations({}, RotationBetweenVectors(kUp, GetSlopeNormal(context)), settings.m_flTraceAngleBlend);
    const Vector up = VectorNormalized(QuaternionRotate(slope, kUp));
    const float footLength = settings.m_flFootBaseLength * context.GetScale();
    const Vector heelToToe = HeadingToDirection(placement.GetYaw()) * footLength;
    // The placement's position is the toe; the heel lies a foot's length behind it, against the
    // yaw.
    Vector toePoint = placement.position, heelPoint = toePoint - heelToToe;
    // Turned around the root, points far from the character rise or sink with the slope before the
    // sweep begins.
    if (rotate) {
        const Vector root = placement.root.Position();
        toePoint = root + QuaternionRotate(slope, toePoint - root);
        heelPoint = root + QuaternionRotate(slope, heelPoint - root);
    }

    GroundHit toe = TracePoint(context, settings.m_traceSettings, toePoint, up);
    GroundHit heel;
    // A foot without length has no heel of its own: `heel` stays without ground, and the toe
    // decides alone.
    if (heelToToe.Length() > 0.001f) heel = TracePoint(context, settings.m_traceSettings, heelPoint, up);
    if (toe.isGround && heel.isGround && IsEdge(toe, heel, footLength))
        (toe.Height() >= heel.Height() ? heel : toe).isGround = false;

    if (toe.isGround && heel.isGround) { // the foot lies on both
        const Vector way = heel.trace.m_vPosition - toe.trace.m_vPosition, axis = VectorNormalized(way);
        // This normal stands upright on the line from toe to heel, so it carries the pitch only.
        // For a way of (-4, 0, -4) it is (-0.707, 0, 0.707). The roll around that line comes from
        // the mean of both traced normals.
        const Vector normal = VectorNormalized(CrossProduct(way, CrossProduct(kUp, way)));
        const float roll = SignedAngleAroundAxis(normal, (toe.trace.m_vNormal + heel.trace.m_vNormal) * 0.5f, axis);
        placement.position = toe.trace.m_vPosition;
        placement.normal = QuaternionRotate(AxisAngleQuaternion(roll * kRadiansToDegrees, axis), normal);
    } else if (toe.isGround) {
        placement.position = toe.trace.m_vPosition;
        placement.normal = toe.trace.m_vNormal;
    } else if (heel.isGround) {
        // The foot keeps its toe's place and takes the heel's height. A toe hit that was dropped
        // as the lower side of an edge still gives x and y, which differ from the toe point's when
        // the sweep leans.
        const Vector over = toe.trace.m_bHit ? toe.trace.m_vPosition : toePoint;
        placement.position = {over.x, over.y, heel.Height()};
        placement.normal = heel.trace.m_vNormal;
    }
    // With no ground on either end, position and normal are still those the caller passed in.
    return toe.isGround || heel.isGround;
}
