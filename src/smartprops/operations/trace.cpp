// Operations that put an element on the surfaces around it.

#include "mathlib/geometry.h"
#include "smartprops/context.h"
#include "smartprops/frames.h"

// Puts an element on a surface found by a ray and records what was hit. The derived operations
// differ in how they get a direction and a length: each converts its input to world space and ends
// in PerformTrace, those with a target by way of TraceToPoint. A hit moves the element, may tilt
// it, and sets the surface normal and material in m_State, which the surface filters and the
// normal-saving operation read later. On a miss, m_nNoHitResult decides whether the element stays,
// moves along the ray or is discarded.
struct CSmartPropOperation_Trace : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_Trace)
    FIELD(CSmartPropAttributeVector, m_Origin, {},
          .help = "Specifies the origin point for the start of the trace. To trace from the current position, set to < "
                  "0, 0, 0 > and set the coordinate space to Element Space",
          .metadata = {{"MPropertyStartGroup", "+Origin"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_OriginSpace, SmartPropSpace_t::ELEMENT,
          .help = "Coordinate space the origin is specified in. Using Element space allows specifying a value relative "
                  "to the current position. However, world space should generally be used when for variable values.")
    FIELD(CSmartPropAttributeFloat, m_flOriginOffset, {},
          .help = "Offset to apply to the specified origin along the trace direction to compute the starting point of "
                  "the trace.")
    FIELD(CSmartPropAttributeFloat, m_flSurfaceUpInfluence, {},
          .help = "How much should the surface normal up direction influence the final orientation. [ 0, 1 ] where 0 = "
                  "don't modify the orientation, 1 = completely re-orient to match the surface.",
          .metadata = {{"MPropertyStartGroup", "+Result"}, {"MPropertySortPriority", -1}})
    FIELD(CSmartPropAttributeTraceNoHit, m_nNoHitResult, TraceNoHitResult_t::NOTHING, .label = "If No Surface Hit",
          .help = "Specifies the behavior when the trace does not hit a surface.",
          .metadata = {{"MPropertySortPriority", -1}})
    FIELD(CSmartPropAttributeBool, m_bIgnoreToolMaterials, true,
          .help = "Do not trace against tool materials (attribute 'tools.toolsmaterial').",
          .metadata = {{"MPropertyStartGroup", "Trace filtering"}, {"MPropertySortPriority", -2}})
    FIELD(CSmartPropAttributeBool, m_bIgnoreSky, true,
          .help = "Do not trace against sky materials (attribute 'mapbuilder.sky').",
          .metadata = {{"MPropertySortPriority", -2}})
    FIELD(CSmartPropAttributeBool, m_bIgnoreNoDraw, true,
          .help = "Do not trace against no draw materials (material attribute 'mapbuilder.nodraw').",
          .metadata = {{"MPropertySortPriority", -2}})
    FIELD(
        CSmartPropAttributeBool, m_bIgnoreTranslucent, {},
        .help = "Do not trace against translucent materials (materials with 'alphatest' or 'translucent' attributes).",
        .metadata = {{"MPropertySortPriority", -2}})
    FIELD(CSmartPropAttributeBool, m_bIgnoreModels, {},
          .help = "Do not trace against any models (only hit world geometry).",
          .metadata = {{"MPropertySortPriority", -2}})
    FIELD(CSmartPropAttributeBool, m_bIgnoreEntities, true,
          .help = "Do not trace against dynamic entities which may move in game.",
          .metadata = {{"MPropertySortPriority", -2}})
    FIELD(CSmartPropAttributeBool, m_bIgnoreDetailGeometry, {},
          .help = "Do not trace against detail geometry (materials with attribute 'mapbuilder.detail', or static props "
                  "with detail geometry flag set).",
          .metadata = {{"MPropertySortPriority", -2}})
    END_FIELDS

protected:
    // What Apply returns for a trace from `origin`, both in the world.
    bool PerformTrace(CSmartPropEvaluationContext& context, const Vector& origin, const Vector& direction,
                      float length) const;
    // From the origin to a point, or away from it.
    bool TraceToPoint(CSmartPropEvaluationContext& context, const Vector& origin, const Vector& target,
                      const CSmartPropAttributeBool& away, const CSmartPropAttributeFloat& awayLength) const;
};
CLASS(CSmartPropOperation_Trace, CSmartPropTransformOperation)

// Moves to the surface, and turns the up axis towards its normal by a part from 0 to 1.
static void AlignToSurface(CTransform& transform, const Vector& position, const Vector& normal, float influence) {
    transform.position = position;
    // With no influence the element moves but keeps its orientation. Written in the negative so
    // that a NaN ends here too and doesn't reach the orientation.
    if (!(influence > 0)) return;
    // Both axes are taken from the old orientation, before the last line overwrites it.
    const Vector forward = QuaternionForward(transform.orientation), left = QuaternionLeft(transform.orientation);
    // Mixes the old up with the normal and brings the result back to length 1. Up (0, 0, 1),
    // normal (1, 0, 0) and an influence of 0.5 give (0.5, 0, 0.5), normalised to about (0.707, 0,
    // 0.707), a tilt of 45 degrees.
    const Vector up = VectorNormalized((1 - influence) * QuaternionUp(transform.orientation) + influence * normal);
    // The axis that is further from the new one changes least.
    Vector newForward, newLeft;
    // An axis almost parallel to the new up would give a cross product near zero and no stable
    // direction, so the other one is used. If up tips over to (1, 0, 0) with forward (1, 0, 0) and
    // left (0, 1, 0), the products are 1 and 0: left is kept, and forward becomes (0, 0, -1).
    if (std::abs(DotProduct(up, forward)) >= std::abs(DotProduct(up, left))) {
        newForward = VectorNormalized(CrossProduct(left, up));
        // Needs no normalising, being the product of two perpendicular unit vectors. The order of
        // the operands keeps the handedness: up cross forward is left, left cross up is forward.
        newLeft = CrossProduct(up, newForward);
    } else {
        newLeft = VectorNormalized(CrossProduct(up, forward));
        newForward = CrossProduct(newLeft, up);
    }
    // Only the orientation is taken from the new basis; the position set above and the scale stay.
    transform.orientation = TransformFromBasis(newForward, newLeft, up, {}).orientation;
}

bool CSmartPropOperation_Trace::PerformTrace(CSmartPropEvaluationContext& context, const Vector& origin,
                                             const Vector& direction, float length) const {
    const float offset = m_flOriginOffset.GetFloat(context);
    SmartPropTraceRay_t ray;
    // Offset and length count in world units only if the direction has length 1. Callers may
    // therefore pass a vector of another length, as TraceToPoint does.
    ray.direction = VectorNormalized(direction);
    ray.start = origin + ray.direction * offset;
    // Shortened by as much as the start moved, so the far end stays in place. A length of 1000
    // with an offset of -50 starts 50 units behind the origin and runs 1050. An offset beyond the
    // length leaves a ray of length 0, not a negative one.
    ray.length = std::max(length - offset, 0.0f);
    // Pairs each filter attribute with its flag, so that the loop below can treat them alike. A
    // new filter attribute has no effect until it has a row here.
    const std::pair<const CSmartPropAttributeBool*, uint32_t> ignored[] = {
        {&m_bIgnoreToolMaterials, TRACE_IGNORE_TOOL_MATERIALS},
        {&m_bIgnoreSky, TRACE_IGNORE_SKY},
        {&m_bIgnoreNoDraw, TRACE_IGNORE_NO_DRAW},
        {&m_bIgnoreTranslucent, TRACE_IGNORE_TRANSLUCENT},
        {&m_bIgnoreModels, TRACE_IGNORE_MODELS},
        {&m_bIgnoreEntities, TRACE_IGNORE_ENTITIES},
        {&m_bIgnoreDetailGeometry, TRACE_IGNORE_DETAIL_GEOMETRY},
    };
    for (auto [isIgnored, flag] : ignored)
        if (isIgnored->GetBool(context)) ray.flags |= flag;

    SmartPropState_t& state = context.m_State;
    SmartPropTraceResult_t hit;
    if (context.Trace(ray, hit)) {
        // The influence is read only after a hit; a miss leaves the orientation alone.
        AlignToSurface(state.transform, hit.position, hit.normal, m_flSurfaceUpInfluence.GetFloat(context));
        // Surface data changes only on a hit. After a miss the state still describes the surface
        // from before, even if the element was moved along the ray.
        state.surfaceNormal = hit.normal;
        state.surfaceMaterial = hit.surfaceMaterial;
        return false;
    }
    switch (m_nNoHitResult.GetEnumValue(context)) {
    case TraceNoHitResult_t::NOTHING: break;
    // The one case in which a trace stops the element.
    case TraceNoHitResult_t::DISCARD: return true;
    // The start with the offset already applied, not the origin that was passed in.
    case TraceNoHitResult_t::MOVE_TO_START: state.transform.position = ray.start; break;
    // From (0, 0, 100) straight down with length 1000 and offset 10, the ray starts at z = 90,
    // runs 990 and puts the element at z = -900.
    case TraceNoHitResult_t::MOVE_TO_END: state.transform.position = ray.start + ray.direction * ray.length; break;
    }
    return false;
}

bool CSmartPropOperation_Trace::TraceToPoint(CSmartPropEvaluationContext& context, const Vector& origin,
                                             const Vector& target, const CSmartPropAttributeBool& away,
                                             const CSmartPropAttributeFloat& awayLength) const {
    const Vector way = target - origin;
    // The ray ends at the target, so a surface behind it isn't hit. awayLength isn't read in this
    // case.
    if (!away.GetBool(context)) return PerformTrace(context, origin, way, way.Length());
    // The distance to the target says nothing about how far to go the other way, so a length of
    // its own is needed. From (0, 0, 0), with the target at (10, 0, 0) and a length of 1000, the
    // ray runs to (-1000, 0, 0), before any offset.
    return PerformTrace(context, origin, -way, awayLength.GetFloat(context));
}

struct CSmartPropOperation_TraceInDirection : CSmartPropOperation_Trace {
    FIELDS(CSmartPropOperation_TraceInDirection)
    FIELD(CSmartPropAttributeVector, m_vTraceDirection, Vector(0, 0, -1),
          .metadata = {{"MPropertyStartGroup", "+Trace Direction"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_DirectionSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space the trace direction vector is specified in.")
    FIELD(CSmartPropAttributeFloat, m_flTraceLength, 1000,
          .help = "Maximum length of the trace. Surfaces beyond this distance will not be hit.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // The attributes are read one by one in a set order. Keep that order when changing this:
        // reading an attribute goes through the shared context, and a different order could give
        // other results if one of them draws a random number.
        const Vector direction = m_vTraceDirection.GetVector(context);
        const float length = m_flTraceLength.GetFloat(context);
        // As with the conversions, the target space comes first and the space of the attribute
        // second.
        const Vector origin = context.ReadPoint(SmartPropSpace_t::WORLD, m_OriginSpace, m_Origin);
        const SmartPropSpace_t space = m_DirectionSpace.GetEnumValue(context);
        // The length of the direction has no effect, as PerformTrace normalises it: (0, 0, -5)
        // reaches no further than (0, 0, -1). Only m_flTraceLength sets the distance.
        return PerformTrace(
            context, origin, context.ConvertDirection(SmartPropSpace_t::WORLD, space, direction), length);
    }
};
CLASS(CSmartPropOperation_TraceInDirection, CSmartPropOperation_Trace, .label = "Transform: Trace In Direction",
      .help = "Perform a trace in a direction from a specified origin and stop when a surface is hit.",
      .metadata = {{"MKDataClassGroup", "Transform"}})

struct CSmartPropOperation_TraceToPoint : CSmartPropOperation_Trace {
    FIELDS(CSmartPropOperation_TraceToPoint)
    FIELD(CSmartPropAttributeVector, m_TargetPoint, {}, .help = "The target point to trace to from the origin.",
          .metadata = {{"MPropertyStartGroup", "+Target Point"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_TargetPointSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space the target point is specified in.")
    FIELD(CSmartPropAttributeBool, m_bTraceAway, {}, .label = "Trace away from point",
          .help = "If enabled, instead of tracing from the origin to the target point, trace away from the target "
                  "point for the specified distance starting at the origin.",
          .metadata = {{"MPropertyStartGroup", "+Trace Away"}})
    FIELD(CSmartPropAttributeFloat, m_flTraceLength, 1000,
          .help = "Maximum length of the trace. Surfaces beyond this distance will not be hit.",
          .metadata = {{"MPropertyReadonlyExpr", "m_bTraceAway == false"}})
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Origin and target may be given in different spaces. Both are brought into the world
        // first, since TraceToPoint subtracts one from the other.
        const Vector origin = context.ReadPoint(SmartPropSpace_t::WORLD, m_OriginSpace, m_Origin);
        const Vector target = context.ReadPoint(SmartPropSpace_t::WORLD, m_TargetPointSpace, m_TargetPoint);
        // The last two are passed as attributes, not as values, so that TraceToPoint evaluates the
        // length only when it traces away.
        return TraceToPoint(context, origin, target, m_bTraceAway, m_flTraceLength);
    }
};
CLASS(CSmartPropOperation_TraceToPoint, CSmartPropOperation_Trace, .label = "Transform: Trace To Point",
      .help = "Perform a trace between the specified origin and a specified target point.",
      .metadata = {{"MKDataClassGroup", "Transform"}, {"MKDataExperimentalNodeSet", "smartprops"}})

struct CSmartPropOperation_TraceToLine : CSmartPropOperation_Trace {
    FIELDS(CSmartPropOperation_TraceToLine)
    FIELD(CSmartPropAttributeVector, m_EndPointA, {}, .help = "End point of the line to trace to.",
          .metadata = {{"MPropertyStartGroup", "+Line End Point A"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_EndPointSpaceA, SmartPropSpace_t::WORLD,
          .help = "Coordinate space the end point is specified in.")
    FIELD(CSmartPropAttributeVector, m_EndPointB, {}, .help = "End point of the line to trace to.",
          .metadata = {{"MPropertyStartGroup", "+Line End Point B"}})
    FIELD(CSmartPropAttributeCoordinateSpace, m_EndPointSpaceB, SmartPropSpace_t::WORLD,
          .help = "Coordinate space the end point is specified in.")
    FIELD(CSmartPropAttributeBool, m_bTraceAway, {}, .label = "Trace away from line",
          .help = "If enabled, instead of tracing from the origin to the line, trace away from the line for the "
                  "specified distance starting at the origin.",
          .metadata = {{"MPropertyStartGroup", "+Trace Away"}})
    FIELD(CSmartPropAttributeFloat, m_flTraceLength, 1000,
          .help = "Maximum length of the trace. Surfaces beyond this distance will not be hit.",
          .metadata = {{"MPropertyReadonlyExpr", "m_bTraceAway == false"}})
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // The end points are read before the origin, and each has a space of its own.
        const Vector a = context.ReadPoint(SmartPropSpace_t::WORLD, m_EndPointSpaceA, m_EndPointA);
        const Vector b = context.ReadPoint(SmartPropSpace_t::WORLD, m_EndPointSpaceB, m_EndPointB);
        const Vector origin = context.ReadPoint(SmartPropSpace_t::WORLD, m_OriginSpace, m_Origin);
        // The target is the nearest point between the ends, not on the endless line through them.
        // With a = (0, 0, 0) and b = (100, 0, 0), an origin of (30, 0, 50) gives (30, 0, 0), while
        // (150, 0, 50) gives b itself. Tracing away starts at the origin and heads directly away
        // from that same point.
        return TraceToPoint(context, origin, NearestPointOnSegment(a, b, origin), m_bTraceAway, m_flTraceLength);
    }
};
CLASS(CSmartPropOperation_TraceToLine, CSmartPropOperation_Trace, .label = "Transform: Trace To Line",
      .help = "Perform a trace from a specified origin point to a the closest point on a line.",
      .metadata = {{"MKDataClassGroup", "Transform"}, {"MKDataExperimentalNodeSet", "smartprops"}})
