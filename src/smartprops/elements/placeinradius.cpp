/*
 * Draws a number of instances, computes a position for each around the element and evaluates the
 * children once per position. Evaluate draws the count first, then takes all positions from
 * GeneratePositions, and only then opens the scope of each instance. Count and positions come from
 * the same random stream, so changing the order of the draws changes where existing props place
 * their children.
 */
#include "smartprops/elements/placeinradius.h"

#include "smartprops/context.h"
#include "smartprops/elements/distributions.h"

CLASS(CSmartPropElement_PlaceInSphere, CSmartPropElement_Group, .label = "Place In Radius",
      .help = "An element which places multiple instances of its child elements within a radius.")

static constexpr int kMaxPositions = 1 << 20; // far more than a result can hold

// What has to turn right round does so about the plane's axis, as all others in a ring: they stay upright.
static Quaternion Align(const Vector& from, const Vector& to, const Quaternion& plane) {
    // Taking away the part along from, which has to be of length 1, leaves an axis perpendicular
    // to it, and a half turn about that leads from onto its opposite. With from (1, 0, 0) and up
    // (0, 0, 1) the axis is up itself. When from is parallel to up no axis is left, and the
    // general rotation serves.
    const Vector up = QuaternionRotate(plane, {0, 0, 1}), axis = up - from * DotProduct(from, up);
    const bool isOpposite = (from + to).LengthSqr() < 1e-6f;
    return isOpposite && axis.Length() > 0.01f ? AxisAngleQuaternion(180, VectorNormalized(axis))
                                               : RotationBetweenVectors(from, to);
}

void CSmartPropElement_PlaceInSphere::Evaluate(CSmartPropEvaluationContext& context,
                                               CSmartPropEvaluationResult& result) const {
    const int max = m_nCountMax.GetInt(context), min = m_nCountMin.GetInt(context);
    const int count = std::min(context.m_RandomStream.RandomInt(min, max), kMaxPositions);
    if (count <= 0) return;
    const Quaternion plane =
        RotationBetweenVectors({0, 0, 1}, VectorNormalized(m_vPlaneUpDirection.GetVector(context)));
    const std::vector<Vector> positions = GeneratePositions(context, plane, count);
    const bool isAligned = m_bAlignOrientation.GetBool(context);
    const Vector alignedAxis = VectorNormalized(m_vAlignDirection.GetVector(context));
    // A copy, because the loop overwrites the state's transform: each place is relative to the
    // element, not to the place before it.
    const CTransform center = context.m_State.transform;
    for (int i = 0; i < count; ++i) {
        const CSmartPropInstanceScope scope(context, i, i, count);
        CTransform local;
        local.position = positions[i];
        if (isAligned) local.orientation = Align(alignedAxis, VectorNormalized(positions[i]), plane);
        context.m_State.transform = ConcatCTransforms(center, local);
        CSmartPropElement_Group::Evaluate(context, result);
    }
}

std::vector<Vector> CSmartPropElement_PlaceInSphere::GeneratePositions(CSmartPropEvaluationContext& context,
                                                                       const Quaternion& plane, int count) const {
    CSmartPropRandomStream& stream = context.m_RandomStream;
    const float inner = m_flPositionRadiusInner.GetFloat(context), outer = m_flPositionRadiusOuter.GetFloat(context);
    const SmartPropDistributionMode_t distribution = m_DistributionMode.GetEnumValue(context);
    const bool isCircle = m_PlacementMode.GetEnumValue(context) == SmartPropRadiusPlacementMode_t::CIRCLE;
    if (distribution == SmartPropDistributionMode_t::REGULAR) {
        const RadialDistribution_t regular{inner, outer, m_flRandomness.GetFloat(context), count};
        return isCircle ? DistributeRegularInCircle(regular, plane, stream)
                        : DistributeRegularInSphere(regular, stream);
    }
    // Sized to count at once, since Evaluate reads that many by index.
    std::vector<Vector> positions(count);
    for (Vector& position : positions) {
        if (isCircle) {
            const Vector2D point = stream.RandomPointInCircle(inner, outer);
            // The point lies in the plane z = 0 until the rotation tilts it.
            position = QuaternionRotate(plane, {point.x, point.y, 0});
        } else {
            position = stream.RandomPointInSphere(inner, outer);
        }
    }
    return positions;
}
