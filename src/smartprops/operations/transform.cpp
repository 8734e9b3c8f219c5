// Operations that move, turn and scale an element.

#include "smartprops/context.h"
#include "smartprops/frames.h"

// Registers an operation with the shared base class, label prefix and class group. The prefix is
// joined to the name as adjacent string literals, so the name must be a literal too: "Scale" gives
// "Transform: Scale". __VA_OPT__ adds the comma only when further metadata pairs follow.
#define TRANSFORM_OPERATION(Class, name, description, ...)                                                             \
    CLASS(Class,                                                                                                       \
          CSmartPropTransformOperation,                                                                                \
          .label = "Transform: " name,                                                                                 \
          .help = description,                                                                                         \
          .metadata = {{"MKDataClassGroup", "Transform"} __VA_OPT__(, ) __VA_ARGS__})

struct CSmartPropOperation_SetPosition : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_SetPosition)
    FIELD(CSmartPropAttributeVector, m_vPosition, {},
          .help = "Local space position translation to apply to the current transform")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space of the specified position value.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Read as a point in world space, because the transform's position is in the world. A
        // direction would leave out where the chosen space has its origin.
        context.m_State.transform.position = context.ReadPoint(SmartPropSpace_t::WORLD, m_CoordinateSpace, m_vPosition);
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_SetPosition, "Set Position", "Set the position of the current transform.")

struct CSmartPropOperation_Translate : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_Translate)
    FIELD(CSmartPropAttributeVector, m_vPosition, {},
          .help = "Local space position translation to apply to the current transform")
    FIELD(CSmartPropAttributeCoordinateSpace, m_CoordinateSpace, SmartPropSpace_t::ELEMENT,
          .help = "Specifies the coordinate space of the specified position value.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Wanted in element space, since the next line carries it out again through the current
        // transform. An offset has no origin, hence a direction.
        const Vector offset = context.ReadDirection(SmartPropSpace_t::ELEMENT, m_CoordinateSpace, m_vPosition);
        // The offset follows the element's current axes, so a rotation applied earlier changes
        // where it leads. At (10, 0, 0), with a yaw of 90 degrees and scale 1, an element space
        // offset of (5, 0, 0) ends at (10, 5, 0).
        context.m_State.transform.position = context.m_State.transform.TransformPoint(offset);
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_Translate, "Translate", "Apply a position offset to the current transform.")

struct CSmartPropOperation_Rotate : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_Rotate)
    FIELD(CSmartPropAttributeAngles, m_vRotation, {},
          .help = "Local space rotation (in degrees) to apply to the current transform")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Position zero and scale 1 are neutral, so only the turn has an effect. Later offsets in
        // element space follow the turned axes.
        context.ApplyLocally({{}, 1, AngleQuaternion(m_vRotation.GetAngles(context))});
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_Rotate, "Rotate", "Apply a rotation to the current transform.")

struct CSmartPropOperation_Scale : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_Scale)
    FIELD(CSmartPropAttributeFloat, m_flScale, 1, .help = "Scale to apply to the current transform")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Multiplies instead of replacing: a scale of 2 followed by one of 1.5 leaves 3.
        context.m_State.transform.scale *= m_flScale.GetFloat(context);
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_Scale, "Scale", "Apply a scale to the current transform.")

// --- At random ------------------------------------------------------------------------------------------

// The last component is drawn first.
static Vector RandomVector(CSmartPropRandomStream& stream, const Vector& min, const Vector& max) {
    Vector result;
    // The test comes before the decrement, so i runs 2, 1, 0. With the same seed, another order
    // would hand the numbers to other components. A component whose minimum is not below its
    // maximum uses up no number: with (0, 0, 5) and (10, 10, 5), z is 5, y gets the first number
    // and x the second.
    for (int i = 3; i-- > 0;) result[i] = stream.RandomFloat(min[i], max[i]);
    return result;
}

// Each component is drawn on its own, so the offsets fill a box along the element's axes, not a
// ball. With both fields at their default nothing is drawn and the position stays.
struct CSmartPropOperation_RandomOffset : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_RandomOffset)
    FIELD(CSmartPropAttributeVector, m_vRandomPositionMin, {}, .help = "Minimum random position offset")
    FIELD(CSmartPropAttributeVector, m_vRandomPositionMax, {}, .help = "Maximum random position offset")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        const Vector min = m_vRandomPositionMin.GetVector(context), max = m_vRandomPositionMax.GetVector(context);
        const Vector offset = RandomVector(context.m_RandomStream, min, max);
        context.m_State.transform.position = context.m_State.transform.TransformPoint(offset);
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_RandomOffset, "Random Offset",
                    "Apply a random position offset to the current transform.")

struct CSmartPropOperation_RandomRotation : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_RandomRotation)
    FIELD(CSmartPropAttributeAngles, m_vRandomRotationMin, {}, .help = "Minimum rotation range")
    FIELD(CSmartPropAttributeAngles, m_vRandomRotationMax, {}, .help = "Maximum rotation range")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // The limits are read as vectors so that RandomVector can draw them by component. They are
        // plain degrees and don't wrap: a range across zero has to be written as -10 to 10, since
        // 350 to 10 has its minimum above its maximum and gives 350 each time.
        const Vector min = m_vRandomRotationMin.GetVector(context), max = m_vRandomRotationMax.GetVector(context);
        const Vector angles = RandomVector(context.m_RandomStream, min, max);
        context.ApplyLocally({{}, 1, AngleQuaternion({angles.x, angles.y, angles.z})});
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_RandomRotation, "Random Rotation",
                    "Apply a random rotation to the current transform.")

struct CSmartPropOperation_RandomScale : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_RandomScale)
    FIELD(CSmartPropAttributeFloat, m_flRandomScaleMin, 1, .help = "Minimum scale range")
    FIELD(CSmartPropAttributeFloat, m_flRandomScaleMax, 1, .help = "Maximum scale range")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        const float max = m_flRandomScaleMax.GetFloat(context), min = m_flRandomScaleMin.GetFloat(context);
        // The factor is spread evenly by value, not by ratio: from 0.5 to 2, a third of the draws
        // make the element smaller. Equal limits, such as the defaults, give that factor without
        // using up a number.
        context.m_State.transform.scale *= context.m_RandomStream.RandomFloat(min, max);
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_RandomScale, "Random Scale", "Apply a random scale to the current transform.")

// --- Without what the parents did -----------------------------------------------------------------------

struct CSmartPropOperation_ResetRotation : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_ResetRotation)
    FIELD(CSmartPropAttributeBool, m_bIgnoreObjectRotation, {},
          .help = "If enabled, the rotation will be reset to a world space instead of object space, meaning any "
                  "rotation applied to the object in Tolmer will be ignored.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Replaces the orientation, so turns made earlier by the element's own operations go as
        // well as those of its parents. The position stays where those turns have already led it.
        context.m_State.transform.orientation =
            m_bIgnoreObjectRotation.GetBool(context) ? Quaternion() : context.m_Input.objectTransform.orientation;
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_ResetRotation, "Reset Rotation",
                    "Reset the current rotation such the element only inherits the object level rotation, but does not "
                    "inherit the rotation applied to its parent.")

struct CSmartPropOperation_ResetScale : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_ResetScale)
    FIELD(CSmartPropAttributeBool, m_bIgnoreObjectScale, {},
          .help = "If enabled, the object level scale will be ignored, meaning any scale applied in Tolmer will have "
                  "no effect on the element or its children.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Sets the scale outright instead of dividing the parents' share out. With an object scale
        // of 2 and a current scale of 6, the result is 2, or 1 when the object's scale is ignored.
        context.m_State.transform.scale =
            m_bIgnoreObjectScale.GetBool(context) ? 1 : context.m_Input.objectTransform.scale;
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_ResetScale, "Reset Scale",
                    "Reset the current scale such the element only inherits the object level scale, but does not "
                    "inherit the scale applied to its parent.")

// --- Towards something ----------------------------------------------------------------------------------

struct CSmartPropOperation_SetOrientation : CSmartPropTransformOperation {
    FIELDS(CSmartPropOperation_SetOrientation)
    FIELD(CSmartPropAttributeVector, m_vForwardVector, Vector(1, 0, 0), .group = "+Forward")
    FIELD(CSmartPropAttributeCoordinateSpace, m_ForwardDirectionSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space the forward direction is being specified in", .group = "+Forward")
    FIELD(CSmartPropAttributeVector, m_vUpVector, Vector(0, 0, 1), .group = "+Up")
    FIELD(CSmartPropAttributeCoordinateSpace, m_UpDirectionSpace, SmartPropSpace_t::WORLD,
          .help = "Specifies the coordinate space the up direction is being specified in", .group = "+Up")
    FIELD(CSmartPropAttributeBool, m_bPrioritizeUp, {},
          .help = "If the specified vectors are not orthogonal, normally the up vector will be adjusted to make it "
                  "orthogonal to the forward vector. If prioritize up is true, then the forward vector will be "
                  "adjusted to be orthogonal to the specified up vector instead.")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override {
        // Both vectors are brought to world space, where the orientation is kept, though each may
        // be given in a space of its own. They have to be read before the orientation is
        // overwritten, since element space depends on it.
        const Vector forward =
            context.ReadDirection(SmartPropSpace_t::WORLD, m_ForwardDirectionSpace, m_vForwardVector);
        const Vector up = context.ReadDirection(SmartPropSpace_t::WORLD, m_UpDirectionSpace, m_vUpVector);
        context.m_State.transform.orientation = OrientationFromForwardUp(forward, up, m_bPrioritizeUp.GetBool(context));
        return false;
    }
};
TRANSFORM_OPERATION(CSmartPropOperation_SetOrientation, "Set Orientation",
                    "Set the current orientation from a specified forward and up vector.")

struct CSmartPropOperation_RotateTowards : CSmartPropTransformOperation {
    // Origin to target gives the forward direction, and origin to the up point tells which side is
    // up. The points only yield directions, so the element is not moved to any of them.
    FIELDS(CSmartPropOperation_RotateTowards)
    FIELD(CSmartPropAttributeVector, m_vOriginPos, {}, .help = "Position of origin point.")
    FIELD(CSmartPropAttributeVector, m_vTargetPos, Vector(1, 0, 0), .help = "position of target point.")
    FIELD(CSmartPropAttributeVector, m_vUpPos, Vector(0, 0, 1), .help = "position of up point.")
    FIELD(CSmartPropAttributeFloat, m_flWeight, 1, .help = "Coefficient to modulate the rotation")
    FIELD(CSmartPropAttributeCoordinateSpace, m_OriginSpace, SmartPropSpace_t::WORLD,
          .help = "Space in which the origin position is defined.", .group = "Input Coordinate Space")
    FIELD(CSmartPropAttributeCoordinateSpace, m_TargetSpace, SmartPropSpace_t::WORLD,
          .help = "Space in which the target position is defined.", .group = "Input Coordinate Space")
    FIELD(CSmartPropAttributeCoordinateSpace, m_UpSpace, SmartPropSpace_t::WORLD,
          .help = "Space in which the up target is defined.", .group = "Input Coordinate Space")
    END_FIELDS

    bool Apply(CSmartPropEvaluationContext& context) const override;
};
// The braces don't keep the preprocessor from splitting the last pair at its comma, but
// __VA_ARGS__ puts both halves back together with the comma between them.
TRANSFORM_OPERATION(CSmartPropOperation_RotateTowards, "Rotate Towards",
                    "Apply a rotation to the current transform according to the alignment of two points.",
                    {"MKDataExperimentalNodeSet", "smartprops"})

bool CSmartPropOperation_RotateTowards::Apply(CSmartPropEvaluationContext& context) const {
    // Points of the world are taken relative to the object, and those of the object relative to the element.
    auto readFrame = [&](const CSmartPropAttributeCoordinateSpace& space) {
        // An inverse carries a point from outside into the frame: for an unturned object at (100,
        // 0, 0) with scale 1, the world point (110, 0, 0) becomes (10, 0, 0). Points in a space
        // other than these two are used as given.
        switch (space.GetEnumValue(context)) {
        case SmartPropSpace_t::WORLD: return InvertCTransform(context.m_Input.objectTransform);
        case SmartPropSpace_t::OBJECT: return InvertCTransform(context.m_State.transform);
        default: return CTransform();
        }
    };
    const CTransform originFrame = readFrame(m_OriginSpace), targetFrame = readFrame(m_TargetSpace),
                     upFrame = readFrame(m_UpSpace);
    const Vector origin = originFrame.TransformPoint(m_vOriginPos.GetVector(context));
    const Vector target = targetFrame.TransformPoint(m_vTargetPos.GetVector(context));
    const Vector up = upFrame.TransformPoint(m_vUpPos.GetVector(context));

    const Vector forward = VectorNormalized(target - origin);
    // The order of the factors matters, as the other one would give right instead of left. With
    // forward (1, 0, 0) and up (0, 0, 1) the result is (0, 1, 0).
    const Vector left = CrossProduct(VectorNormalized(up - origin), forward);
    // Up is worked out anew from forward and left, which puts it at a right angle to forward even
    // when the up point is not. The empty position keeps the turn from moving the element.
    const CTransform turn = TransformFromBasis(forward, left, CrossProduct(forward, left), {});
    CTransform part;
    // Blends from no turn towards the full one: weight 0 leaves the element as it is, 0.5 makes
    // about half the turn. The result is then added to the current orientation, not put in its
    // place.
    CTransformSlerpApprox(part, CTransform(), turn, m_flWeight.GetFloat(context));
    context.ApplyLocally(part);
    return false;
}
