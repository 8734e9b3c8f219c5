// Evaluates its children along a path of the map.

#include "mathlib/bezierpath.h"
#include "smartprops/context.h"
#include "smartprops/elements/pathpositions.h"

// Finds places along a path and evaluates the children at those their path criterion allows.
// Evaluate takes the path from the shape supplied under m_PathName or from default points, gathers
// space, up direction, spacing and offsets in one sampling, and has the places computed from it.
// PlaceChildren then runs twice, first over the spaced places and then over the path's nodes, and
// Allows sorts the children between the two runs. The transforms found replace the state's, so the
// element's own one matters only where a setting asks for element space.
class CSmartPropElement_PlaceOnPath : public CSmartPropElement_Group {
public:
    // m_PathName serves twice: GetPathInput reports it, and Evaluate looks up the input shape by
    // it, so both have to use the same field.
    FIELDS(CSmartPropElement_PlaceOnPath)
    FIELD(CUtlString, m_PathName, {},
          .help = "Name of the path to use. This path name will show up in the property editor when selecting a "
                  "placement of this smart prop in Tolmer, allowing selection of a path object in the map to use.")
    FIELD(CSmartPropAttributeFloat, m_flSpacing, 1, .help = "Spacing between points on the path")
    FIELD(CSmartPropAttributeFloat, m_flOffsetAlongPath, {},
          .help = "Offset from the start of the path to place the first point.")
    FIELD(CSmartPropAttributeVector2D, m_vPathOffset, {}, .label = "Offset from path",
          .help = "Offset to apply to the path, specifies a horizontal and vertical offset to apply relative to the up "
                  "direction.")
    FIELD(CSmartPropAttributeCoordinateSpace, m_PathSpace, SmartPropSpace_t::WORLD, .label = "Path Evaluation Space",
          .help = "Specifies the space in which the provided input path is to be evalauted.<br><br><b>World Space</b>: "
                  "The input path will be evaluated in world space, such that child elements will be placed directly "
                  "on the target path regardless of the transform of the smart prop object. <br><b>Object Space</b>: "
                  "The world space transform of the input path will be ignored and instead the path will be evaluated "
                  "relative to the transform of the smart prop object. <br><b>Element Space</b>: The world space "
                  "transform of the input path will be ignored and instead the path will be evaluated relative to the "
                  "transform of the current element within the smart prop. ")
    FIELD(CSmartPropAttributeBool, m_bUseFixedUpDirection, {},
          .help = "If true, treat the specified up direction as fixed up direction to apply to all elements placed on "
                  "the path. If false the up direction is just an initial direction.")
    FIELD(CSmartPropAttributeBool, m_bUseProjectedDistance, {},
          .help = "Compute the spacing distance in the 2d plane defined by the up direction. Most useful when using a "
                  "fixed up direction, if maintaining a distance in the 2d plane is more important than maintaing "
                  "distance along the path.")
    FIELD(CSmartPropAttributeVector, m_vUpDirection, Vector(0, 0, 1),
          .help = "If not using a fixed up direction, provides an initial up direction which will be used to determine "
                  "the orientation of first element on the path, after that the elements will incrementally update to "
                  "follow the path and may not match this direction. If Use Fixed Up direction is specified, then all "
                  "elements will use this direction to deterime their up direction.")
    FIELD(CSmartPropAttributeCoordinateSpace, m_UpDirectionSpace, SmartPropSpace_t::WORLD,
          .help = "Space in which the up direction is defined.")
    FIELD(CUtlVector<Vector>, m_DefaultPath, {},
          .help = "A set of points defining a path to use when an external path isn't specified. This will be used in "
                  "the preview and thumbnail for the smart prop. It will also be used when the smart prop is placed in "
                  "Tolmer before a path is selected.")
    END_FIELDS

    const char* GetPathInput() const override { return m_PathName.Get(); }
    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override;

private:
    // The placements are only viewed, so they have to outlive the call. atNodes tells which of the
    // two kinds of places they are.
    void PlaceChildren(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result, bool atNodes,
                       std::span<const PathPlacement_t> placements) const;
};
CLASS(CSmartPropElement_PlaceOnPath, CSmartPropElement_Group, .label = "Place on Path",
      .help = "An element which places an instance of its child elements at a specified interval along a path.")

#define HIDDEN_UNLESS_NTH                                                                                              \
    .metadata = {{"MPropertySuppressExpr",                                                                             \
                  "( m_PlaceAtPositions == ALL ) || ( m_PlaceAtPositions == START_AND_END ) || "                       \
                  "( m_PlaceAtPositions == CONTROL_POINTS )"}}

class CSmartPropSelectionCriteria_PathPosition : public CSmartPropSelectionCriteria {
public:
    // The conditions add up: the switches for start and end can only take away places that
    // m_PlaceAtPositions would give.
    FIELDS(CSmartPropSelectionCriteria_PathPosition)
    FIELD(
        CSmartPropAttributePathPositions, m_PlaceAtPositions, SmartPropPathPositions_t::ALL,
        .help =
            "Specifies the method to use to determine which positions this element should be placed at along the path.")
    FIELD(CSmartPropAttributeInt, m_nPlaceEveryNthPosition, 2,
          .help = "Specifies the spacing between positions. For example, a value of 1 will place the element at very "
                  "position, 2 every other position, 3 every third position",
          HIDDEN_UNLESS_NTH)
    FIELD(CSmartPropAttributeInt, m_nNthPositionIndexOffset, {},
          .help = "Specifies an offset to use when determining the Nth position to place an element at. For example if "
                  "placing at every third position with an offset of 0, an element will appear at positions 1, 4, 7, "
                  "and so on. But if an offset of 2 is set instead of 0, then an element will appear at positions 3, "
                  "6, and 9 and so on.",
          HIDDEN_UNLESS_NTH)
    FIELD(CSmartPropAttributeBool, m_bAllowAtStart, true,
          .help = "Should this element be placed at the first positions on the path")
    FIELD(CSmartPropAttributeBool, m_bAllowAtEnd, true,
          .help = "Should this element be placed at the last positions on the path")
    END_FIELDS

    // Whether the child stands at the i-th of `count` places, which are the path's nodes or those between them.
    bool Allows(CSmartPropEvaluationContext& context, bool atNodes, int i, int count) const;
};
CLASS(CSmartPropSelectionCriteria_PathPosition, CSmartPropSelectionCriteria, .label = "Valid Path Positions",
      .help = "Specifies the path positions at which this element may appear.",
      .metadata = {{"MKDataValidGrandParent", "CSmartPropElement_PlaceOnPath"}})

bool CSmartPropSelectionCriteria_PathPosition::Allows(CSmartPropEvaluationContext& context, bool atNodes, int i,
                                                      int count) const {
    const SmartPropPathPositions_t positions = m_PlaceAtPositions.GetEnumValue(context);
    // Each child belongs to one of the two runs: with CONTROL_POINTS it is refused at the spaced
    // places, with another value at the nodes. Without this test a child set to ALL would also
    // appear at the nodes.
    if (atNodes != (positions == SmartPropPathPositions_t::CONTROL_POINTS)) return false;
    // A single place is start and end at once, so switching off either one keeps the child away
    // from it.
    const bool isStart = i == 0, isEnd = i == count - 1;
    if (!m_bAllowAtStart.GetBool(context) && isStart) return false;
    if (!m_bAllowAtEnd.GetBool(context) && isEnd) return false;
    switch (positions) {
    case SmartPropPathPositions_t::ALL:
    case SmartPropPathPositions_t::CONTROL_POINTS: return true;
    case SmartPropPathPositions_t::START_AND_END: return isStart || isEnd;
    case SmartPropPathPositions_t::NTH: {
        // At least 1, as a remainder by 0 is undefined. The 64 bits keep the sum of offset and i
        // from overflowing.
        const int64_t every = std::max(m_nPlaceEveryNthPosition.GetInt(context), 1);
        // With every = 3 and no offset, i = 0, 3 and 6 pass. A negative sum works too, since a
        // multiple leaves the remainder 0 whatever its sign.
        return (int64_t(m_nNthPositionIndexOffset.GetInt(context)) + i) % every == 0;
    }
    }
    // Reached only by a value that has no case above; such a child is placed nowhere.
    return false;
}

void CSmartPropElement_PlaceOnPath::PlaceChildren(CSmartPropEvaluationContext& context,
                                                  CSmartPropEvaluationResult& result, bool atNodes,
                                                  std::span<const PathPlacement_t> placements) const {
    const int count = int(placements.size());
    for (int i = 0; i < count; ++i) {
        // Index and count belong to the current run, so nodes are numbered from 0 among
        // themselves, apart from the spaced places.
        const CSmartPropInstanceScope scope(context, i, i, count);
        context.m_InstanceInfo.pathParameter = placements[i].parameter;
        // Assigned rather than joined with the old transform: sampling.pathTransform has already
        // led the placement to the world.
        context.m_State.transform = placements[i].transform;
        // Several children may be allowed at the same place. They are evaluated place by place,
        // not child by child.
        for (const auto& child : m_Children)
            if (child &&
                child->GetCriterion<CSmartPropSelectionCriteria_PathPosition>().Allows(context, atNodes, i, count))
                context.EvaluateElement(*child, result);
    }
}

void CSmartPropElement_PlaceOnPath::Evaluate(CSmartPropEvaluationContext& context,
                                             CSmartPropEvaluationResult& result) const {
    // The & belongs to object alone; element is a copy of the transform with which this element
    // was reached.
    const CTransform &object = context.m_Input.objectTransform, element = context.m_State.transform;
    PathSampling_t sampling;
    CBezierPath defaultPath;
    // Points either to the local path or to one owned by the host's shape, so it must not be kept
    // beyond this call.
    const CBezierPath* path = &defaultPath;
    const SmartPropInputShape_t* input = context.FindInputShape(m_PathName);
    // The type is checked before GetPath is called. A missing shape or one of another type leads
    // to the default path instead of placing nothing.
    if (input && input->shape && input->shape->GetShapeType() == SmartPropShapeType_t::Path) {
        path = &input->shape->GetPath();
        sampling.pathTransform = input->transform;
    } else {
        static const CUtlVector<Vector> line{{-100, 0, 0}, {100, 0, 0}};
        const CUtlVector<Vector>& points = m_DefaultPath.IsEmpty() ? line : m_DefaultPath;
        // If no path can be built from the points, the element places nothing.
        if (!defaultPath.BuildFromPoints(points, BezierTangent_t::Spline)) return;
        sampling.pathTransform = object;
    }
    // WORLD keeps the transform set above: the shape's own for a path of the map, but the object's
    // for the default path, which therefore moves with the prop. The other cases replace it for
    // both.
    switch (m_PathSpace.GetEnumValue(context)) {
    case SmartPropSpace_t::WORLD: break;
    case SmartPropSpace_t::OBJECT: sampling.pathTransform = object; break;
    case SmartPropSpace_t::ELEMENT: sampling.pathTransform = element; break;
    // With the identity, the path's coordinates are taken as world coordinates.
    default: sampling.pathTransform = {}; break;
    }
    sampling.up = VectorNormalized(m_vUpDirection.GetVector(context));
    // A direction is only rotated, never moved or scaled, so it keeps the length it was normalized
    // to. The sampling works in the world, hence WORLD needs no change, while an unlisted space
    // discards the chosen direction for the z axis.
    switch (m_UpDirectionSpace.GetEnumValue(context)) {
    case SmartPropSpace_t::WORLD: break;
    case SmartPropSpace_t::OBJECT: sampling.up = QuaternionRotate(object.orientation, sampling.up); break;
    case SmartPropSpace_t::ELEMENT: sampling.up = QuaternionRotate(element.orientation, sampling.up); break;
    default: sampling.up = Vector(0, 0, 1); break;
    }
    sampling.isUpFixed = m_bUseFixedUpDirection.GetBool(context);
    sampling.sideOffset = m_vPathOffset.GetVector2D(context);
    sampling.isSpacingLevel = m_bUseProjectedDistance.GetBool(context);
    sampling.spacing = m_flSpacing.GetFloat(context);
    sampling.startOffset = m_flOffsetAlongPath.GetFloat(context);

    // The number of points depends on the settings in sampling, so this has to come after all of
    // them are filled in. It is reported before the places are computed.
    context.AddPathSamples(CountPathSamples(*path, sampling));
    // The returned vector lives until the end of the statement, which is long enough for the span
    // that PlaceChildren takes.
    PlaceChildren(context, result, false, SamplePathPositions(*path, sampling));
    // Nodes don't depend on the spacing: with a spacing of 0 the run above gets no places, while
    // children at CONTROL_POINTS still get theirs.
    PlaceChildren(context, result, true, GetPathNodePositions(*path, sampling));
}
