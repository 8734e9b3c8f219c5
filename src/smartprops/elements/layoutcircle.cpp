// Places children within a radius, and keeps them out of solid geometry.

#include "smartprops/context.h"
#include "smartprops/elements/distributions.h"
#include "smartprops/elements/placeinradius.h"

#include <algorithm>

// Holds the trace settings between the sphere element it extends and the circle element that reads
// them in GeneratePositions. GetClassInfo stays pure, so this struct can't be created on its own.
struct TracedPlacement : CSmartPropElement_PlaceInSphere {
    FIELDS(TracedPlacement)
    FIELD(CSmartPropAttributeBool, m_bTraceEnabled, {},
          .help = "Trace outwards from center to prevent children from penetrating solid scene geometry.")
    FIELD(CSmartPropAttributeFloat, m_flTraceHeightBias, 32, // not used
          .help = "Distance along the plane up direction by which the trace is offset.",
          .metadata = {{"MPropertySuppressExpr", "m_bTraceEnabled == false && m_PlacementMode == SPHERE"}})
    FIELD(CSmartPropAttributeFloat, m_flTraceOriginRadius, 16,
          .help = "Jitter Spread the trace origin to make it look more natural.",
          .metadata = {{"MPropertySuppressExpr", "m_bTraceEnabled == false && m_PlacementMode == SPHERE"}})
    FIELD(CSmartPropAttributeBool, m_bTraceAccumRetroFalloff, true,
          .help = "Apply a retro bias to accumulated, so that they fall away.",
          .metadata = {{"MPropertySuppressExpr", "m_bTraceEnabled == false"}})
    FIELD(CSmartPropAttributeFloat, m_flTraceAccumulateRetroBiasMin, {},
          .help = "Back off accumulated hits by at least this distance.",
          .metadata = {{"MPropertySuppressExpr", "m_bTraceAllowAccumulate == false && m_PlacementMode == SPHERE"}})
    FIELD(CSmartPropAttributeFloat, m_flTraceAccumulateRetroBiasMax, 32,
          .help = "Back off accumulated hits by at most this distance.",
          .metadata = {{"MPropertySuppressExpr", "m_bTraceAllowAccumulate == false && m_PlacementMode == SPHERE"}})
    DECL_END_FIELDS(const ClassInfo& GetClassInfo() const override = 0)
};

class CSmartPropElement_Layout2DCircle_experimental : public TracedPlacement {
public:
    // These fields are inherited, so the circle's defaults are set here, after the base has set
    // its own.
    CSmartPropElement_Layout2DCircle_experimental() {
        m_PlacementMode = SmartPropRadiusPlacementMode_t::CIRCLE;
        m_nCountMin = m_nCountMax = 32;
        m_flPositionRadiusOuter = 100;
    }
    static const ClassInfo s_classInfo;
    const ClassInfo& GetClassInfo() const override;

protected:
    // Returns count offsets in the element's local space. Regular distributions go to shared
    // helpers; otherwise one point is drawn per child and, with tracing on, moved to where a trace
    // meets geometry.
    std::vector<Vector> GeneratePositions(CSmartPropEvaluationContext& context, const Quaternion& plane,
                                          int count) const override;
};

// For editors all members are its own, and it is a group like the element that it shares them with.
template <> constexpr auto MakeFieldTable<CSmartPropElement_Layout2DCircle_experimental>() {
    constexpr auto placement = MakeFieldTable<CSmartPropElement_PlaceInSphere>();
    constexpr auto traces = MakeFieldTable<TracedPlacement>();
    std::array<FieldInfo, placement.size() + traces.size()> all;
    // The inner copy returns the end of what it wrote, which is where the trace fields begin.
    std::ranges::copy(traces, std::ranges::copy(placement, all.begin()).out);
    return all;
}
CLASS(CSmartPropElement_Layout2DCircle_experimental, CSmartPropElement_Group, .label = "Layout Circle (Test)",
      .help = "An element which places multiple instances of its child elements within a radius.",
      .metadata = {{"MKDataExperimentalNodeSet", "smartprops"}})

std::vector<Vector>
CSmartPropElement_Layout2DCircle_experimental::GeneratePositions(CSmartPropEvaluationContext& context,
                                                                 const Quaternion& plane, int count) const {
    // A reference, so draws advance the context's own stream. The number and order of draws below
    // decide the layout: one more in between would move the children after it.
    CSmartPropRandomStream& stream = context.m_RandomStream;
    const float inner = m_flPositionRadiusInner.GetFloat(context), outer = m_flPositionRadiusOuter.GetFloat(context);
    // The radii may come in either order: inner 150 and outer 100 give traces of 150.
    const float traceLength = std::max(inner, outer);
    const bool isTraced = m_bTraceEnabled.GetBool(context), backsOff = m_bTraceAccumRetroFalloff.GetBool(context);
    const float biasMin = m_flTraceAccumulateRetroBiasMin.GetFloat(context);
    const float biasMax = m_flTraceAccumulateRetroBiasMax.GetFloat(context);
    const float originRadius = m_flTraceOriginRadius.GetFloat(context);
    // Regular layouts return before any trace is made, so the trace settings don't touch them.
    if (m_DistributionMode.GetEnumValue(context) == SmartPropDistributionMode_t::REGULAR) {
        const RadialDistribution_t regular{inner, outer, m_flRandomness.GetFloat(context), count};
        return m_PlacementMode.GetEnumValue(context) == SmartPropRadiusPlacementMode_t::CIRCLE
                   ? DistributeRegularInCircle(regular, plane, stream)
                   : DistributeRegularInSphere(regular, stream);
    }

    // Positions are drawn and returned in local space, but traces run in world space: starts go
    // out through toWorld and hits come back through toLocal.
    const CTransform& toWorld = context.m_State.transform;
    const CTransform toLocal = InvertCTransform(toWorld);
    auto trace = [&](const Vector& start, const Vector& direction, SmartPropTraceResult_t& hit) {
        constexpr uint32_t flags = TRACE_IGNORE_TOOL_MATERIALS | TRACE_IGNORE_NO_DRAW | TRACE_IGNORE_DETAIL_GEOMETRY;
        return context.Trace({start, direction, traceLength, flags}, hit);
    };
    // Draws in the XY plane, then turns the point into the wanted one. Children and trace starts
    // both come from here, so they share a plane.
    auto drawInPlane = [&](float radiusA, float radiusB) {
        const Vector2D point = stream.RandomPointInCircle(radiusA, radiusB);
        return QuaternionRotate(plane, {point.x, point.y, 0});
    };
    std::vector<Vector> positions(count);
    for (Vector& position : positions) {
        SmartPropTraceResult_t hit;
        if (m_PlacementMode.GetEnumValue(context) != SmartPropRadiusPlacementMode_t::CIRCLE) {
            position = stream.RandomPointInSphere(inner, outer);
            if (!isTraced) continue;
            // The sphere traces from the drawn point towards the centre. A hit replaces the point
            // without any back-off; a miss keeps it.
            const Vector start = toWorld.TransformPoint(position);
            if (trace(start, VectorNormalized(toWorld.position - start), hit))
                position = toLocal.TransformPoint(hit.position);
            continue;
        }
        position = drawInPlane(inner, outer);
        if (!isTraced) continue;
        // Spreads the starts around the centre; a radius of 0 puts them all on it.
        const Vector start = toWorld.TransformPoint(drawInPlane(0, originRadius));
        const Vector way = toWorld.TransformPoint(position) - start, direction = VectorNormalized(way);
        // The trace may reach past the drawn point, so a hit counts only when it isn't farther
        // away. With the point 40 away, a hit at 25 moves it and a hit at 70 leaves it.
        if (!trace(start, direction, hit) || (hit.position - start).Length() > way.Length()) continue;
        // The bounds are sorted, so a minimum above the maximum still gives a range. The bias
        // pulls the child back towards the start: a hit at 50 with a bias of 20 ends at 30.
        const float bias = backsOff ? stream.RandomFloat(std::min(biasMin, biasMax), std::max(biasMin, biasMax)) : 0;
        position = toLocal.TransformPoint(hit.position - direction * bias);
    }
    return positions;
}
